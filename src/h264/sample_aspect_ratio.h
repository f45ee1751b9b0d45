#pragma once

#include <cstdint>

namespace h264out::h264 {

struct SampleAspectRatio {
  uint8_t width, height;
};

// Table E-1, by aspect_ratio_idc. Index 0 is "unspecified"; 255 (Extended_SAR) has no entry.
inline constexpr SampleAspectRatio kSampleAspectRatio[17] = {
    {0, 1},   {1, 1},   {12, 11}, {10, 11}, {16, 11},  {40, 33}, {24, 11}, {20, 11}, {32, 11},
    {80, 33}, {18, 11}, {15, 11}, {64, 33}, {160, 99}, {4, 3},   {3, 2},   {2, 1}};

}  // namespace h264out::h264
