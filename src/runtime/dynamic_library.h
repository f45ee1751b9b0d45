#pragma once

#include <memory>
#include <string>
#include <string_view>

namespace h264out {

// An optional shared object that the library loads at run time. It is looked for only in the folder of the
// library's own file, so that nobody can slip in another one through a search path.
class DynamicLibrary {
 public:
  DynamicLibrary() = default;
  // `name` has no folder and no ".so". A missing module is no failure: ask loaded().
  explicit DynamicLibrary(std::string_view name);

  bool loaded() const { return module_ != nullptr; }
  // Returns the address of an exported function, or null.
  void* find(const char* function);
  // Says why the last load or search failed.
  const std::string& error() const { return error_; }

 private:
  struct Close {
    void operator()(void* module) const;
  };
  std::unique_ptr<void, Close> module_;
  std::string error_;
};

}  // namespace h264out
