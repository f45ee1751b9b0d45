#pragma once

#include <cstdint>

#include "residual/kernels.h"
#include "settings/coding_params.h"

namespace h264out {

// How the levels of a macroblock are scaled at one QP. The same factors divide coefficients into levels.
struct MbScales {
  LevelScales luma4x4, luma8x8;
  LevelScales chroma[2];
  // The scale of DC levels that are coded apart: LevelScale4x4 of the first position times 2^(QP' / 6). In
  // 4:2:2, those of chroma have a QP of their own, which is 3 higher (8.5.11.2).
  int32_t luma_dc, chroma_dc[2];
};

// The factors of a picture parameter set for every QP.
class ScaleTables {
 public:
  static constexpr int kLowestQp = -12;  // of 10-bit luma

  ScaleTables() = default;
  ScaleTables(const ScaleTables&) = delete;
  ScaleTables& operator=(const ScaleTables&) = delete;

  // Computes the factors, unless they are the same as for the last parameter sets.
  void build(const SeqParams& seq, const PicParams& pic);

  const MbScales& at(int qp, bool intra) const { return rows_[!intra][qp - kLowestQp]; }

  // See dc_scale_is_safe().
  bool whole_intra_is_safe(int qp) const {
    return dc_scale_is_safe(at(qp, true).luma_dc, (1 << source_.bit_depth[0]) - 1);
  }

  // QPC of a component (0 Cb, 1 Cr) for a luma QP (clause 8.5.8).
  int chroma_qp(int component, int qp) const { return chroma_qp_[component][qp - kLowestQp]; }

 private:
  static constexpr int kQps = kMaxQp + 1 - kLowestQp;

  struct Source {
    ScalingLists4x4 list4x4;
    ScalingLists8x8 list8x8;
    int chroma_offset[2], bit_depth[2], chroma_format_idc;

    friend bool operator==(const Source&, const Source&) = default;
  };

  void fill_factors();
  MbScales scales_at(int qp, int set) const;

  bool built_ = false;
  Source source_ = {};
  alignas(64) uint16_t factors4x4_[6][6][16];  // by list and QP' % 6
  alignas(64) uint16_t factors8x8_[2][6][64];
  int8_t chroma_qp_[2][kQps];
  MbScales rows_[2][kQps];  // intra lists, inter lists
};

}  // namespace h264out
