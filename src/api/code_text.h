#pragma once

#include <cstdint>

namespace h264out {

// Makes a text of a FourCC, for messages.
struct CodeText {
  explicit CodeText(uint32_t fourcc)
      : text{static_cast<char>(fourcc), static_cast<char>(fourcc >> 8), static_cast<char>(fourcc >> 16),
             static_cast<char>(fourcc >> 24), 0} {}
  char text[5];
};

}  // namespace h264out
