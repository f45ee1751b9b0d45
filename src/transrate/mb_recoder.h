#pragma once

#include <cstdint>

#include "reader/stream_picture.h"
#include "residual/intra_edge.h"
#include "residual/kernels.h"
#include "transrate/frame_pool.h"
#include "transrate/prediction.h"
#include "transrate/scale_tables.h"

namespace h264out {

// What the macroblocks of a slice are coded with.
struct RecodeRules {
  int drift_allowance = 128;      // see PictureTargets
  int16_t max_level = kMaxLevel;  // that the output can code
};

// Rebuilds macroblocks in both sets of planes, and finds new levels for them.
template <class Pixel>
class MbRecoder {
 public:
  MbRecoder(const PixelKernels<Pixel>& pixel, const ResidualKernels<Pixel>& residual, const FramePool& pool)
      : pixel_(pixel), residual_(residual), pool_(pool), inter_(pixel, pool) {}

  void begin_picture(StreamPicture& picture);
  void begin_slice(const StreamSlice& slice, const ScaleTables& scales, const RecodeRules& rules);

  // Rebuilds a macroblock of an I or P slice in both sets. It may get new levels, at the QP `new_qp` or at
  // its own. Returns whether it did. mb.cbp then says that all blocks may have levels.
  bool recode(int32_t address, int new_qp);

  // Rebuilds a macroblock in one set from the levels that it has.
  void rebuild(int32_t address, PlaneSet set);

 private:
  struct Target {  // the macroblock in a set of planes
    Pixel* first[3];
    ptrdiff_t step[2];
  };

  void begin_macroblock(int32_t address);
  void find_intra_neighbours();
  bool usable(int x, int y) const;
  bool is(uint32_t flags) const { return (mb_->flags & flags) != 0; }

  void predict(PlaneSet set);
  void predict_whole_intra(PlaneSet set);
  void predict_chroma_intra(PlaneSet set);
  template <int N>
  void predict_block(PlaneSet set, int i, const Pixel* recon, Pixel* prediction);

  void complete_levels();
  void rebuild_from_levels(PlaneSet set, const MbScales& scales);
  void rebuild_luma(Pixel* dst, const Pixel* pred, const MbLevels& levels, const MbScales& scales);
  void rebuild_chroma(int c, Pixel* dst, const Pixel* pred, const MbLevels& levels, bool any_dc, bool any_ac,
                      const MbScales& scales);
  template <int N>
  void rebuild_blocks(PlaneSet set, const MbScales& scales);
  template <int N>
  void finish_block(Pixel* dst, const Pixel* prediction, const int16_t* levels, const MbScales& scales);
  void place_samples();
  void store(PlaneSet set, const MbSamples<Pixel>& samples);

  void code(const MbScales& scales);
  void code_luma(const MbScales& scales);
  void code_chroma(int c, const MbScales& scales);
  template <int N>
  void code_blocks(const MbScales& scales);

  uint32_t difference(const MbSamples<Pixel>& output) const;
  uint32_t size_of(const MbLevels& levels, const uint32_t (&coded)[3]) const;
  bool is_worth_it(uint32_t drift) const;
  int allowed_qp(int qp) const;

  int chroma_rows() const { return 8 * chroma_format_; }

  const PixelKernels<Pixel>& pixel_;
  const ResidualKernels<Pixel>& residual_;
  const FramePool& pool_;
  InterPredictor<Pixel> inter_;

  StreamPicture* picture_ = nullptr;
  const ScaleTables* scales_ = nullptr;
  RecodeRules rules_;
  bool constrained_intra_ = false;
  int chroma_format_ = 1;
  int max_[2] = {};           // largest luma and chroma sample
  int first_whole_type_ = 1;  // mb_type of the first I_16x16 type in the slice
  PlaneView<Pixel> planes_[kPlaneSets][3];

  // --- The current macroblock
  int32_t address_ = 0;
  MbInfo* mb_ = nullptr;
  MbLevels* levels_ = nullptr;
  MbPlace place_;
  IntraAvailability around_;
  Target target_[kPlaneSets];
  MbSamples<Pixel> prediction_[kPlaneSets];
  MbSamples<Pixel> samples_[kPlaneSets];  // as they are rebuilt
  MbSamples<Pixel> trial_;                // output samples with the levels of `trial_levels_`
  MbLevels trial_levels_;
  alignas(64) Coefficient<Pixel> coefficients_[256];
};

}  // namespace h264out
