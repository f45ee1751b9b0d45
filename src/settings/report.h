#pragma once

#include <cstddef>
#include <cstdint>
#include <type_traits>

#include "runtime/host_callbacks.h"

namespace h264out {

// A printf format that the compiler has checked against its arguments.
template <class... Args>
class MessageFormat {
 public:
  consteval MessageFormat(const char* text) : text_(text) {
    constexpr char kConversions[] = {conversion<Args>()..., '\0'};
    size_t used = 0;
    for (const char* c = text; *c != '\0'; ++c) {
      if (*c != '%') continue;
      while (*++c == '.' || (*c >= '0' && *c <= '9')) {
      }
      if (used == sizeof...(Args) || *c != kConversions[used++]) throw "conversion and argument differ";
    }
    if (used != sizeof...(Args)) throw "an argument is not printed";
  }

  const char* text() const { return text_; }

 private:
  template <class Arg>
  static consteval char conversion() {
    if (std::is_same_v<Arg, const char*>) return 's';
    return std::is_same_v<Arg, double> ? 'f' : 'd';
  }

  const char* text_;
};

// What a check found in a host's settings. It tells the host, counts, and says what is to be repaired.
class Report {
 public:
  // With `adjust` violated rules are repaired.
  Report(const HostCallbacks& host, bool adjust) : host_(host), adjust_(adjust) {}

  bool adjusts() const { return adjust_; }
  int32_t errors() const { return errors_; }

  // Reports a violated rule. Returns whether to repair it; the message then ends in `note`, else in a point.
  template <class... Args>
  [[nodiscard]] bool violated(const char* note,
                              MessageFormat<std::type_identity_t<Args>..., const char*> format,
                              Args... args) {
    ++errors_;
    host_.err_printf(format.text(), args..., adjust_ ? note : ".");
    return adjust_;
  }

  // Reports a violated rule that cannot be repaired.
  template <class... Args>
  void failed(MessageFormat<std::type_identity_t<Args>...> format, Args... args) {
    ++errors_;
    host_.err_printf(format.text(), args...);
  }

  // The rest is not counted: errors that are tolerated or have been repaired for good, warnings, information.
  template <class... Args>
  void tolerated(MessageFormat<std::type_identity_t<Args>...> format, Args... args) const {
    host_.err_printf(format.text(), args...);
  }
  template <class... Args>
  void warned(MessageFormat<std::type_identity_t<Args>...> format, Args... args) const {
    host_.wrn_printf(format.text(), args...);
  }
  template <class... Args>
  void informed(MessageFormat<std::type_identity_t<Args>...> format, Args... args) const {
    host_.inf_printf(format.text(), args...);
  }

 private:
  const HostCallbacks& host_;
  bool adjust_;
  int32_t errors_ = 0;
};

}  // namespace h264out
