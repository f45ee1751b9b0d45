#pragma once

#include <cstdint>

#include "residual/kernels.h"
#include "settings/coding_params.h"

namespace h264out {

// How much levels are rounded up depends on the kind of slice.
enum class QuantSlice : uint8_t { i, p, b };

// Multipliers and rounding offsets of the quantiser for every QP. Large (40 KB) and built once for a picture
// parameter set, then only read: QuantParams point into it.
class QuantTables {
 public:
  // `quant_optimization` 2 rounds high frequencies down more than low ones, and the more so the higher the
  // QP.
  QuantTables(const ScalingMatrix& lists, int bit_depth_luma, int bit_depth_chroma, int quant_optimization);

  // Set the fields of QuantParams that depend on the QP. `qp` is QPY, 0 to 51.
  void select_luma4x4(QuantParams& quant, int qp, QuantSlice slice) const;
  void select_luma8x8(QuantParams& quant, int qp, QuantSlice slice) const;
  // `qpc` is the QPC of the component (0 Cb, 1 Cr), which is below 0 for some deep samples. `coarse` halves
  // the levels, for pictures that are too large even at QP 51.
  void select_chroma(QuantParams& quant, int component, int qpc, QuantSlice slice, bool coarse) const;

 private:
  // By QP' % 6.
  template <int Size>
  struct Multipliers {
    uint16_t quant[6][Size], dequant[6][Size];
  };

  // By list set (and what it codes) and QP.
  enum Rounding { kIntraInI, kIntraInPB, kInterInP, kInterInB, kRoundings };
  static Rounding rounding(int set, QuantSlice slice);

  int depth_luma_, depth_chroma_;
  alignas(64) Multipliers<16> mul4x4_[2][3];  // by list set and component
  alignas(64) Multipliers<64> mul8x8_[2];
  alignas(64) uint16_t half_quant_[2][2][6][16];  // of Cb and Cr
  alignas(64) uint16_t round_off4x4_[kRoundings][52][16];
  alignas(64) uint16_t round_off8x8_[kRoundings][52][64];
};

}  // namespace h264out
