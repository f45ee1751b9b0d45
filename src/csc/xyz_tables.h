#pragma once

#include <array>
#include <memory_resource>

#include "runtime/memory.h"

namespace h264out {

// The curves between codes and linear light, as tables. Each is kept until it is wanted for other values, and
// pointers to it are valid as long. Linear light of 65535 is the white of RGB and the luminance `white` (in
// cd/m2) of CIE XYZ. Functions throw std::bad_alloc.
class XyzTables {
 public:
  explicit XyzTables(std::pmr::memory_resource* memory);

  // CIE XYZ codes to linear light, and back from linear light of 16 or 15 bits and what lies above white.
  const float* xyz_to_linear(uint32_t depth, float white);
  const float* linear_to_xyz(uint32_t depth, float white);
  const uint16_t* linear_to_xyz_fixed(uint32_t depth, float white);

  // RGB to linear light, from as many equal steps between black and white.
  const float* rgb_to_linear(uint32_t steps, bool gamma22);
  const uint16_t* rgb_to_linear_fixed(uint32_t steps, bool gamma22);
  // Linear light to RGB: white is `scale`, and the result lies within low..high.
  const float* linear_to_rgb(float scale, float low, float high, bool gamma22);

 private:
  template <typename Entry>
  struct Table {
    explicit Table(std::pmr::memory_resource* memory) : entries(memory) {}
    template <typename Curve>
    const Entry* fill(size_t count, const std::array<float, 4>& wanted, Curve curve);

    AlignedVector<Entry> entries;
    std::array<float, 4> values{};  // that it was made for
  };

  Table<float> xyz_to_linear_;
  Table<float> linear_to_xyz_;
  Table<uint16_t> linear_to_xyz_fixed_;
  Table<float> rgb_to_linear_;
  Table<uint16_t> rgb_to_linear_fixed_;
  Table<float> linear_to_rgb_;
};

}  // namespace h264out
