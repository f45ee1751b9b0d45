#pragma once

// Converts a row from one layout to another, block by block.

#include <cstring>

#include "csc/kernels/layouts.inl"
#include "csc/kernels/steps.inl"

namespace h264out::H264OUT_LEVEL {
namespace {

constexpr int kMostBytesPerPixel = 16;

// A copy of the incomplete block at the end of a run, filled up with zeros.
struct PaddedRows {
  alignas(64) uint8_t bytes[3][kBlock * kMostBytesPerPixel];
  uint8_t* rows[3] = {bytes[0], bytes[1], bytes[2]};
};

inline size_t bytes_of(const RowUnit& unit, int32_t pixels) {
  return static_cast<size_t>((pixels + unit.pixels - 1) / unit.pixels) * unit.bytes;
}

class RowConverter {
 public:
  RowConverter(const Conversion& conversion, uint8_t* const to[3], const uint8_t* const from[3])
      : conversion_(conversion),
        source_(codec_of(conversion.from, conversion.chroma)),
        target_(codec_of(conversion.to, conversion.chroma)),
        to_(to),
        from_(from) {
    // Components that the source doesn't have stay as they are here: opaque alpha and neutral chroma.
    for (int i = 0; i < kBlock; i++) {
      block_.codes[3][i] = 0xFFFF;
      block_.codes[1][i] = block_.codes[2][i] = static_cast<uint16_t>(conversion.numbers.centre);
    }
  }

  void run(const ConversionStep* steps, Step* const* functions, int32_t begin, int32_t end) {
    for (int32_t x = begin; x < end; x += kBlock) {
      const uint8_t* from[3];
      uint8_t* to[3];
      for (int i = 0; i < 3; i++) {
        from[i] = from_[i] + bytes_of(conversion_.from_unit[i], x);
        to[i] = to_[i] + bytes_of(conversion_.to_unit[i], x);
      }
      if (end - x >= kBlock) {
        convert_block(steps, functions, to, from);
      } else {
        convert_rest(steps, functions, to, from, end - x);
      }
    }
  }

 private:
  void convert_block(const ConversionStep* steps, Step* const* functions, uint8_t* const to[3],
                     const uint8_t* const from[3]) {
    source_.load(block_, from, conversion_.largest);
    for (; *steps != ConversionStep::kEnd; steps++) {
      functions[static_cast<int>(*steps)](block_, conversion_.numbers);
    }
    target_.store(block_, to);
  }

  void convert_rest(const ConversionStep* steps, Step* const* functions, uint8_t* const to[3],
                    const uint8_t* const from[3], int32_t pixels) {
    PaddedRows source, target;
    for (int i = 0; i < 3 && conversion_.from_unit[i].bytes != 0; i++) {
      const size_t bytes = bytes_of(conversion_.from_unit[i], pixels);
      std::memcpy(source.bytes[i], from[i], bytes);
      std::memset(source.bytes[i] + bytes, 0, bytes_of(conversion_.from_unit[i], kBlock) - bytes);
    }
    convert_block(steps, functions, target.rows, source.rows);
    for (int i = 0; i < 3 && conversion_.to_unit[i].bytes != 0; i++) {
      std::memcpy(to[i], target.bytes[i], bytes_of(conversion_.to_unit[i], pixels));
    }
  }

  const Conversion& conversion_;
  const Codec source_;
  const Codec target_;
  uint8_t* const* const to_;
  const uint8_t* const* const from_;
  Block block_;
};

void convert(const Conversion& conversion, uint8_t* const to[3], const uint8_t* const from[3],
             int32_t width) {
  RowConverter converter(conversion, to, from);
  const int32_t main = conversion.main_pixels == 0 ? 0 : width - width % conversion.main_pixels;
  converter.run(conversion.main, kSteps<false>, 0, main);
  converter.run(conversion.tail, kSteps<true>, main, width);
}

}  // namespace
}  // namespace h264out::H264OUT_LEVEL
