/*
 * Runs the steps of the 4x4 block coder one at a time over a macroblock, so that each can be timed
 * alone. Between the steps the values rest in Bands, in memory, where forward_bands,
 * quantise_bands and reconstruct_bands pick them up in this order. Each works through four bands
 * of 64 samples, which are four rows of 16.
 */
#include "steps.h"

#include "residual/transform.inl"

namespace h264out::H264OUT_LEVEL {
namespace {

constexpr Steps kInMacroblock = {16, 0};

// `at` counts numbers of type T, not of int32_t: with a 16-bit T a macroblock fills just the first
// half of the array. store_band has to use the same T and spacing.
template <typename T>
H264OUT_INLINE void load_band(Lanes<T> (&rows)[4], const int32_t* numbers, int at) {
  for (int y = 0; y < 4; ++y) rows[y] = load(reinterpret_cast<const T*>(numbers) + at + 16 * y);
}

template <typename T>
H264OUT_INLINE void store_band(int32_t* numbers, int at, const Lanes<T> (&rows)[4]) {
  for (int y = 0; y < 4; ++y) store(reinterpret_cast<T*>(numbers) + at + 16 * y, rows[y]);
}

template <typename Pixel>
void forward_bands(Bands& bands, const Pixel* src, const Pixel* pred) {
  for (int at = 0; at < 256; at += 64) {
    Wide<Pixel> c[4];
    forward<16>(c, src + at, kInMacroblock, pred + at, kInMacroblock);
    store_band(bands.coefficients, at, c);
  }
}

template <typename Pixel>
void quantise_bands(Bands& bands, const QuantParams& quant) {
  for (int at = 0; at < 256; at += 64) {
    Wide<Pixel> c[4];
    I16 levels[4];
    load_band(c, bands.coefficients, at);
    quantise<4>(levels, c, quant.set[1], quant.qp_per);
    for (int u = 0; u < 4; ++u) store(bands.levels + at + 16 * u, levels[u]);
    // Overwrites `c` but not the stored coefficients, so the step can be repeated on the same
    // input.
    dequantise(c, levels, quant.set[1], quant.qp_per);
    store_band(bands.dequantised, at, c);
  }
}

template <typename Pixel>
void reconstruct_bands(Pixel* recon, const Pixel* pred, const Bands& bands, int max) {
  for (int at = 0; at < 256; at += 64) {
    Wide<Pixel> c[4];
    load_band(c, bands.dequantised, at);
    reconstruct<16>(recon + at, kInMacroblock, pred + at, kInMacroblock, c, max);
  }
}

}  // namespace

// A const table would otherwise risk internal linkage, and `extern` lets other files link to the
// instantiations below.
template <typename Pixel>
extern constexpr CodingSteps<Pixel> kCodingSteps = {forward_bands<Pixel>, quantise_bands<Pixel>,
                                                    reconstruct_bands<Pixel>};

template const CodingSteps<uint8_t> kCodingSteps<uint8_t>;
template const CodingSteps<uint16_t> kCodingSteps<uint16_t>;

}  // namespace h264out::H264OUT_LEVEL
