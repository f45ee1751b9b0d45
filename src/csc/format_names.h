#pragma once

#include <cstdint>

// These names have a header without functions, because the kernels may not include any (design.md, Pixels).
namespace h264out {

// A memory layout. Six families have one layout for each depth from 8 to 16 bits, in this order.
// clang-format off
enum class CscFormat : uint32_t {
  // Planar Y'CbCr 4:4:4, 4:2:2 and 4:2:0, RGB and CIE XYZ; luma alone.
  kI444, kX409, kX410, kX411, kX412, kX413, kX414, kX415, kX416,
  kI422, kX209, kX210, kX211, kX212, kX213, kX214, kX215, kX216,
  kI420, kX009, kX010, kX011, kX012, kX013, kX014, kX015, kX016,
  kR24P, kR27P, kR30P, kR33P, kR36P, kR39P, kR42P, kR45P, kR48P,
  kPXY8, kPXY9, kPXY10, kPXY11, kPXY12, kPXY13, kPXY14, kPXY15, kPXY16,
  kGRAY, kY09, kY10, kY11, kY12, kY13, kY14, kY15, kY16,
  // Planar Y'CbCr with quartered chroma.
  k410P, k411P, k211P, kYUV9,
  // Luma, and both chroma components in one plane.
  kNV12, kNV21, kNV24, kP010, kP016, kP210, kP216,
  // Packed Y'CbCr: 4:4:4, 4:2:2, quartered chroma.
  kVUYA, kAYUV, kY410, kY416, kY32F,
  kUYVY, kYUY2, kYVYU, kVYUY, kY210, kY216, kV216, kV210,
  kY41P, kCLJR, kY211,
  // Packed RGB, packed CIE XYZ.
  kBGRA, kARGB, kRGBA, kBGR4, kRGB3, kBGR3, kR555, kR565, kAR10, kAB10, kDPX10, kB64A, kARGB64BE, kB32F,
  kXYZ8, kXYZ12,
  kNone,  // as a number, how many there are
};
// clang-format on

}  // namespace h264out
