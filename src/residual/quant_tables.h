#pragma once

#include <cstdint>

#include "residual/kernels.h"
#include "settings/coding_params.h"

namespace h264out {

// How much levels are rounded up depends on the kind of slice.
enum class QuantSlice : uint8_t { i, p, b };

// The multipliers and rounding offsets of the quantiser for every QP. The object is large (40 KB) and built
// once for a picture parameter set; QuantParams point into it.
class QuantTables {
 public:
  // `quant_optimization` 2 rounds high frequencies down more than low ones, and the more so the higher the
  // QP.
  QuantTables(const ScalingMatrix& lists, int bit_depth_luma, int bit_depth_chroma, int quant_optimization);

  // Set the fields of QuantParams that depend on the QP. `qp` is QPY, 0 to kMaxQp.
  void select_luma4x4(QuantParams& quant, int qp, QuantSlice slice) const;
  void select_luma8x8(QuantParams& quant, int qp, QuantSlice slice) const;
  // `qpc` is the QPC of the component (0 Cb, 1 Cr), which is below 0 for some deep samples. `coarse` halves
  // the levels, for pictures that are too large even at kMaxQp.
  void select_chroma(QuantParams& quant, int component, int qpc, QuantSlice slice, bool coarse) const;

 private:
  // The multipliers of one scaling list, by QP' % 6.
  template <int N>
  struct Multipliers {
    uint16_t quant[6][N * N], half_quant[6][N * N], dequant[6][N * N];
  };
  // The rounding offsets, by list set and kind of slice, and by QP.
  enum Rounding { kIntraInI, kIntraInPB, kInterInP, kInterInB, kRoundings };
  template <int N>
  using Offsets = uint16_t[kRoundings][kMaxQp + 1][N * N];

  template <int N>
  static void fill(Multipliers<N>& multipliers, const uint8_t* weights);
  template <int N>
  static void fill(Offsets<N>& offsets, int quant_optimization);
  static const uint16_t* offsets_of(const auto& offsets, int set, QuantSlice slice, int qp);
  void select_luma(QuantParams& quant, const auto& multipliers, const auto& offsets, int qp,
                   QuantSlice slice) const;

  int depth_luma_, depth_chroma_;
  alignas(64) Multipliers<4> luma4x4_[2];  // by list set
  alignas(64) Multipliers<8> luma8x8_[2];
  alignas(64) Multipliers<4> chroma_[2][2];  // Cb and Cr first
  alignas(64) Offsets<4> offsets4x4_;
  alignas(64) Offsets<8> offsets8x8_;
};

}  // namespace h264out
