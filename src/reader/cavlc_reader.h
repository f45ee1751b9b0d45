#pragma once

#include <cstdint>

#include "bitstream/macroblock_layer.h"
#include "reader/rbsp_reader.h"

namespace h264out {

// Reads the elements of slice_data() as CavlcMb writes them. Values can be out of range in damaged streams.
class CavlcReader {
 public:
  static constexpr bool kWhole8x8Blocks = false;

  // `reader` stands at the beginning of slice_data().
  explicit CavlcReader(const RbspReader& reader) : in_(reader), end_(reader.stop_bit()) {}

  bool failed() const { return in_.failed() || failed_; }
  bool end_of_slice() const { return skip_run_ <= 0 && in_.position() >= end_; }

  bool skip_flag(const MbContext& c, bool field_known);
  bool field_decoding_flag(const MbContext&) { return in_.flag(); }
  int mb_type(const MbContext&) { return element(in_.ue()); }
  int sub_mb_type(const MbContext&) { return element(in_.ue()); }
  bool transform_size_8x8_flag(const MbContext&) { return in_.flag(); }
  // -1: the predicted mode.
  int rem_intra_pred_mode() { return in_.flag() ? -1 : static_cast<int>(in_.u(3)); }
  int intra_chroma_pred_mode(const MbContext&) { return element(in_.ue()); }
  void coded_block_pattern(const MbContext& c, MbInfo& mb);
  int qp_delta(int) { return in_.se(); }
  int ref_idx(const MbContext& c, int list, int) {
    return c.num_ref_idx_active(list) == 2 ? !in_.flag() : element(in_.ue());
  }
  void mvd(const MbContext&, int, int, int32_t (&difference)[2]) {
    difference[0] = in_.se();
    difference[1] = in_.se();
  }

  void begin_samples() { in_.skip(-in_.position() & 7); }
  int sample(int bit_depth) { return static_cast<int>(in_.u(bit_depth)); }
  void end_samples() {}

  // Each reads a block of up to `size` levels to levels[scan[i]], which must be 0, and returns how many are
  // not 0. begin_blocks() comes in front of the blocks of a plane other than chroma DC.
  int dc_block(const MbContext& c, BlockKind kind, int plane, int size, const uint8_t* scan, int16_t* levels);
  void begin_blocks(const MbContext&, const BlockGrid& grid) { grid_ = grid; }
  int block(const MbContext& c, BlockKind kind, int block, const uint8_t* scan, int16_t* levels) {
    return coded_block(token_class(c, block), kBlockSize[kind], scan, levels);
  }

 private:
  // Limits a value, so that one that is too large does not look like a small one as an int.
  static int element(uint32_t value) { return value < 0x10000 ? static_cast<int>(value) : 0x10000; }
  int token_class(const MbContext& c, int block) const;
  int coded_block(int token_class, int size, const uint8_t* scan, int16_t* levels);
  void read_levels(int16_t* found, int count, int ones);
  int read_level(int suffix_length);

  RbspReader in_;
  size_t end_;
  int32_t skip_run_ = -1;  // skipped macroblocks to come; -1: the next element is mb_skip_run
  BlockGrid grid_ = {};
  bool failed_ = false;
};

}  // namespace h264out
