#pragma once

#include <h264out/host_functions.h>

namespace h264out {

// The functions that a host lends to the library, fetched by name when it calls in. Every member can be
// called: what the host does not offer has a stand-in. No lock may be held during a call, except of malloc
// and free.
struct HostCallbacks {
  // What stands in for err_printf, wrn_printf and inf_printf.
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
