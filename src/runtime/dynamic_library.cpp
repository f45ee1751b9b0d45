/*
 * Loads an optional shared object from the folder of this library's own file and looks up
 * functions in it. Failures leave a null result and a text in error_.
 */
#include "runtime/dynamic_library.h"

#include <dlfcn.h>

#include <filesystem>

namespace h264out {
namespace {

// Returns the folder that this library was loaded from.
const std::filesystem::path& own_folder() {
  // Worked out once, so a later change of the working directory cannot alter a relative path's
  // result.
  static const std::filesystem::path folder = [] {
    Dl_info library{};
    dladdr(reinterpret_cast<const void*>(&own_folder), &library);
    return std::filesystem::absolute(library.dli_fname).parent_path();
  }();
  return folder;
}

}  // namespace

DynamicLibrary::DynamicLibrary(std::string_view name) {
  const std::filesystem::path file = own_folder() / (std::string(name) + ".so");
  // RTLD_NOW makes unresolved functions fail here instead of at their first call.
  module_.reset(dlopen(file.c_str(), RTLD_NOW | RTLD_LOCAL));
  if (!loaded()) error_ = dlerror();
}

void* DynamicLibrary::find(const char* function) {
  if (!loaded()) return nullptr;
  void* const address = dlsym(module_.get(), function);
  if (address == nullptr) error_ = std::string("no function ") + function;
  return address;
}

void DynamicLibrary::Close::operator()(void* module) const {
  dlclose(module);
}

}  // namespace h264out
