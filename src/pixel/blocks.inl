#pragma once

// These kernels copy, average and weight blocks and rows of samples.

#include "pixel/kernels.h"
#include "pixel/vec.h"

namespace h264out::H264OUT_LEVEL {
namespace {

template <int W, typename Pixel>
void copy_packed(Pixel* dst, const Pixel* src) {
  std::memcpy(dst, src, W * W * sizeof(Pixel));
}

template <int W, typename Pixel>
void copy_strided(Pixel* dst, const Pixel* src, ptrdiff_t dst_stride, ptrdiff_t src_stride, int height) {
  for (int y = 0; y < height; y += 4, dst += 4 * dst_stride, src += 4 * src_stride) {
#pragma GCC unroll 4
    for (int i = 0; i < 4; ++i) std::memcpy(dst + i * dst_stride, src + i * src_stride, W * sizeof(Pixel));
  }
}

template <int W, typename Pixel>
void average_blocks(Pixel* dst, const Pixel* a, const Pixel* b, ptrdiff_t dst_stride, ptrdiff_t src_stride,
                    int height) {
  for (int y = 0; y < height; y += kLanes / W) {
    const ptrdiff_t at = y * src_stride;
    store<W>(dst + y * dst_stride, dst_stride,
             average(load<W>(a + at, src_stride), load<W>(b + at, src_stride)));
  }
}

template <typename Pixel>
constexpr BlockCopy<Pixel> kBlockCopy = {
    {copy_packed<4, Pixel>, copy_packed<8, Pixel>, copy_packed<16, Pixel>},
    {copy_strided<4, Pixel>, copy_strided<8, Pixel>, copy_strided<16, Pixel>},
    {average_blocks<4, Pixel>, average_blocks<8, Pixel>, average_blocks<16, Pixel>},
};

// Weights samples of one prediction as clause 8.4.2.3.2 says. With 8-bit samples, the limits on weights keep
// the products within 16 bits.
template <typename Pixel>
H264OUT_INLINE Narrow<Pixel> weight(const Narrow<Pixel>& samples, PredWeight w, int log2_denom, int max) {
  const int rounding = log2_denom > 0 ? 1 << (log2_denom - 1) : 0;
  return to_samples(((widen(samples) * w.weight + rounding) >> log2_denom) + w.offset, max);
}

template <int W, typename Pixel>
void weight_uni(Pixel* block, ptrdiff_t stride, int height, PredWeight w, int log2_denom, int max) {
  for (int y = 0; y < height; y += kLanes / W) {
    Pixel* rows = block + y * stride;
    store<W>(rows, stride, weight<Pixel>(load<W>(rows, stride), w, log2_denom, max));
  }
}

// Combines two weighted predictions as the same clause says.
template <int W, typename Pixel>
void weight_bi(Pixel* dst, const Pixel* a, const Pixel* b, ptrdiff_t stride, int height, PredWeight wa,
               PredWeight wb, int log2_denom, int max) {
  const int offset = (wa.offset + wb.offset + 1) >> 1;
  for (int y = 0; y < height; y += kLanes / W) {
    const ptrdiff_t at = y * stride;
    const Wide<Pixel> sum =
        widen(load<W>(a + at, stride)) * wa.weight + widen(load<W>(b + at, stride)) * wb.weight;
    store<W>(dst + at, stride, to_samples(((sum + (1 << log2_denom)) >> (log2_denom + 1)) + offset, max));
  }
}

template <typename Pixel>
void weight_row(Pixel* dst, const Pixel* src, int count, PredWeight w, int log2_denom, int max) {
  for (int x = 0; x < count; x += kLanes) {
    // The last samples are weighted together with some before them, which are weighted twice.
    const int at = x + kLanes <= count ? x : count - kLanes;
    store<16>(dst + at, 0, weight<Pixel>(load<16>(src + at, 0), w, log2_denom, max));
  }
}

}  // namespace
}  // namespace h264out::H264OUT_LEVEL
