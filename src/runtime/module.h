#pragma once

#include <memory>
#include <string>
#include <string_view>

namespace h264out {

// An optional module: a shared object in the folder of the library's own file, and nowhere else.
class DynLibrary {
 public:
  DynLibrary() = default;
  // `name` comes without folder and ".so". A module that is missing is no failure: ask loaded().
  explicit DynLibrary(std::string_view name);

  bool loaded() const { return module_ != nullptr; }
  // An exported function, or null.
  void* find(const char* function);
  // Why the last load or search failed.
  const std::string& error() const { return error_; }

 private:
  struct Close {
    void operator()(void* module) const;
  };
  std::unique_ptr<void, Close> module_;
  std::string error_;
};

}  // namespace h264out
