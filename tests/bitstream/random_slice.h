#pragma once

#include <cstdint>
#include <random>
#include <vector>

#include "bitstream/mb_context.h"
#include "mb_grid.h"

// A slice full of random macroblocks that a decoder accepts, as the analysis of a picture would leave them.
namespace h264out::test {

struct SliceOptions {
  const char* name = "";
  SliceType type = kSliceI;
  bool mbaff = false;
  bool field_picture = false;
  bool transform_8x8 = false;
  int chroma_format = 1;
  int depth = 8;
  int depth_chroma = 8;
  bool pcm = false;
  int first_mb = 0;
  int refs = 2;        // active entries of each list
  int level_bits = 4;  // how large levels become
};

class RandomSlice {
 public:
  static constexpr int kWidth = 7, kHeight = 6;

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

  uint32_t random_kind();
  void make_macroblock(int mb, uint32_t kind);
  void make_intra_modes(int mb);
  void make_motion(int mb);
  void make_residual(int mb);
  void make_samples(int mb);
  std::vector<int16_t> random_block(int size, bool may_be_empty);
  uint8_t add_levels(int mb, const std::vector<int16_t>& block);
  void add_luma(int mb, int quadrant);
  void set_mb_type(int mb);

  SliceOptions options_;
  SliceSyntax syntax_;
  MbGrid grid_;
  std::vector<MbInfo> mbs_;
  std::vector<std::vector<int16_t>> levels_;
  std::mt19937 random_;
};

}  // namespace h264out::test
