#pragma once

#include "residual/kernels.h"

namespace h264out {

// A macroblock between the steps, in the layout of the processor level.
struct Bands {
  alignas(64) int32_t coefficients[256], dequantised[256];
  alignas(64) int16_t levels[256];
};

// The steps of the 4x4 block coders, each for a whole macroblock. The library only has them in one piece.
template <typename Pixel>
struct CodingSteps {
  void (*forward)(Bands& bands, const Pixel* src, const Pixel* pred);
  void (*quantise_and_dequantise)(Bands& bands, const QuantParams& quant);
  void (*reconstruct)(Pixel* recon, const Pixel* pred, const Bands& bands, int max);
};

}  // namespace h264out
