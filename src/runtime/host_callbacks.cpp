#include "runtime/host_callbacks.h"

#include <cstdarg>
#include <cstdio>
#include <cstdlib>

namespace h264out {
namespace {

void print_line(const char* format, ...) {
  char text[512];
  va_list arguments;
  va_start(arguments, format);
  std::vsnprintf(text, sizeof(text), format, arguments);
  va_end(arguments);
  // Longer messages are cut to 511 characters; puts adds the line break.
  std::puts(text);
}

void print_nothing(const char*, ...) {}
void print_no_debug(EncoderInstance*, int32_t, const char*, ...) {}

template <class Function>
Function fetch(HostGetRc get_rc, const char* name, Function stand_in) {
  // A host without a lookup function is treated like one that knows none of the names.
  const HostFunction function = get_rc != nullptr ? get_rc(name) : nullptr;
  return function != nullptr ? reinterpret_cast<Function>(function) : stand_in;
}

}  // namespace

HostCallbacks::HostCallbacks(HostGetRc host_get_rc, MissingPrinters missing) : get_rc(host_get_rc) {
  const HostPrinter stand_in = missing == MissingPrinters::kAreSilent ? print_nothing : print_line;
  err_printf = fetch(get_rc, "err_printf", stand_in);
  wrn_printf = fetch(get_rc, "wrn_printf", stand_in);
  inf_printf = fetch(get_rc, "inf_printf", stand_in);
  prg_printf = fetch<HostPrinter>(get_rc, "prg_printf", print_nothing);
  dbg_printf = fetch<HostDebugPrinter>(get_rc, "dbg_printf", print_no_debug);
  malloc = fetch<HostMalloc>(get_rc, "malloc", nullptr);
  free = fetch<HostFree>(get_rc, "free", nullptr);
  // One missing function replaces both, since a block from one allocator must not go to the
  // other's free.
  if (malloc == nullptr || free == nullptr) {
    malloc = std::malloc;
    free = std::free;
  }
}

}  // namespace h264out
