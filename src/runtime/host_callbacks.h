#pragma once

#include <h264out/host_functions.h>

namespace h264out {

// The functions that the host offers to the library, fetched by name when the host calls in. Every member can
// be called: a function that the host does not have is replaced. No lock may be held during a call, except of
// malloc and free.
struct HostCallbacks {
  // What replaces err_printf, wrn_printf and inf_printf if the host does not have them.
  enum class MissingPrinters { kPrintToStandardOutput, kAreSilent };

  // `get_rc` may be null.
  explicit HostCallbacks(HostGetRc get_rc, MissingPrinters missing = MissingPrinters::kPrintToStandardOutput);

  HostPrinter err_printf;
  HostPrinter wrn_printf;
  HostPrinter inf_printf;
  HostPrinter prg_printf;
  HostDebugPrinter dbg_printf;
  HostMalloc malloc;  // both are the host's, or both the C library's
  HostFree free;
  HostGetRc get_rc;
};

}  // namespace h264out
