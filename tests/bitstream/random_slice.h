#pragma once

#include <cstdint>
#include <random>
#include <vector>

#include "bitstream/mb_syntax_context.h"
#include "mb_grid.h"

// A slice full of random macroblocks that a decoder accepts, as the analysis of a picture would leave them.
namespace h264out::test {

struct SliceOptions {
  const char* name = "";
  SliceType type = kSliceI;
  bool mbaff = false;
  bool field_picture = false;
  bool transform_8x8 = false;
  int chroma_format = kChroma420;
  int depth = 8;
  int depth_chroma = 8;
  bool pcm = false;
  int first_mb = 0;
  int refs = 2;        // active entries of each list
  int level_bits = 4;  // how large levels become

  // These are for streams that are decoded.
  int width = 7, height = 6;  // of the frame, in macroblocks
  int end_mb = 0;             // 0: that of the picture
  int refs1 = 0;              // active entries of list 1, if not as in list 0
  int qp = 28;
  bool small_parts = false;  // sub-macroblocks of all types, with their differences in SliceSyntax::parts
  bool direct_8x8_inference = true;
  bool constrained_intra = false;
  bool bounded = false;  // no level leads beyond 16 bits
};

class RandomSlice {
 public:
  // The same seed gives the same macroblocks for CAVLC and CABAC.
  RandomSlice(const SliceOptions& options, bool cabac, uint32_t seed);

  const SliceSyntax& syntax() const { return syntax_; }
  const MbGrid& grid() const { return grid_; }
  const std::vector<MbInfo>& mbs() const { return mbs_; }
  // Levels of a macroblock in the coefficient stream.
  const std::vector<int16_t>& levels(int mb) const { return levels_[mb]; }

 private:
  int random(int count) { return static_cast<int>(random_() % static_cast<uint32_t>(count)); }
  bool chance(int percent) { return random(100) < percent; }

  int end_mb() const { return options_.end_mb != 0 ? options_.end_mb : static_cast<int>(mbs_.size()); }
  int refs(int list) const { return list == 1 && options_.refs1 != 0 ? options_.refs1 : options_.refs; }
  int refs_of(int mb, int list) const;  // what its reference indices count
  uint32_t random_kind();
  void make_macroblock(int mb, uint32_t kind);
  void make_intra_modes(int mb);
  bool predicts_from(int mb, int x, int y, int size) const;
  bool may_predict(int mb, int mode, int x, int y, int size) const;
  int random_intra_mode(int mb, int x, int y, int size);
  void make_motion(int mb);
  MotionVector random_difference();
  void make_small_parts(int mb);
  bool may_transform_8x8(int mb) const;
  void make_residual(int mb);
  void make_samples(int mb);
  std::vector<int16_t> random_block(int size, bool may_be_empty);
  void limit(std::vector<int16_t>& block) const;
  uint8_t add_levels(int mb, const std::vector<int16_t>& block);
  void add_luma(int mb, int quadrant);
  void set_mb_type(int mb);

  SliceOptions options_;
  SliceSyntax syntax_;
  MbGrid grid_;
  std::vector<MbInfo> mbs_;
  std::vector<MbParts> parts_;
  std::vector<std::vector<int16_t>> levels_;
  int qp_ = 0;  // of the current macroblock
  std::mt19937 random_;
};

}  // namespace h264out::test
