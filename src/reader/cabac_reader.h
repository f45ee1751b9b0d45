#pragma once

#include <algorithm>
#include <cstdint>
#include <span>

#include "bitstream/cabac_contexts.h"
#include "bitstream/cabac_engine.h"
#include "reader/rbsp_reader.h"

namespace h264out {

// The arithmetic decoder of clause 9.3.3.2. Beyond the end of its bytes it reads zeros.
class CabacDecoder {
 public:
  explicit CabacDecoder(uint8_t* contexts) : contexts_(contexts) {}

  void start(std::span<const uint8_t> bytes) {
    begin_ = next_ = bytes.data();
    end_ = begin_ + bytes.size();
    range_ = 510;
    value_ = 0;
    below_ = -9;
    beyond_end_ = 0;
    refill();
  }

  [[gnu::always_inline]] bool decision(int ctx_idx) {
    const uint32_t state = contexts_[ctx_idx];
    const uint32_t lps = kCabac.lps_ranges[state] >> (range_ >> 3 & 24) & 0xff;
    const uint32_t mps = range_ - lps;
    const uint64_t limit = uint64_t{mps} << below_;
    const bool is_lps = value_ >= limit;
    value_ -= is_lps ? limit : 0;
    range_ = is_lps ? lps : mps;
    const bool bin = (state & 1) != is_lps;
    contexts_[ctx_idx] = kCabac.next[bin][state];
    renormalize();
    return bin;
  }

  [[gnu::always_inline]] bool bypass() {
    --below_;
    const uint64_t limit = uint64_t{range_} << below_;
    const bool bin = value_ >= limit;
    value_ -= bin ? limit : 0;
    if (below_ < kLeast) refill();
    return bin;
  }

  // After a bin of 1 the decoder has read the last bit that belongs to it.
  bool terminate() {
    range_ -= 2;
    if (value_ >= uint64_t{range_} << below_) return true;
    renormalize();
    return false;
  }

  // How many bits it has read since start().
  int64_t position() const { return 8 * (next_ - begin_ + beyond_end_) - below_; }
  bool failed() const { return position() > 8 * (end_ - begin_); }
  // The bytes behind the one that holds the last bit read.
  std::span<const uint8_t> rest() const {
    return {begin_ + std::min((position() + 7) / 8, end_ - begin_), end_};
  }

 private:
  static constexpr int kLeast = 8;  // a decision takes up to 8 bits

  void renormalize() {
    const int shift = __builtin_clz(range_) - 23;
    range_ <<= shift;
    below_ -= shift;
    if (below_ < kLeast) refill();
  }

  void refill() {
    if (end_ - next_ >= 4) [[likely]] {
      uint32_t word;
      std::memcpy(&word, next_, sizeof(word));
      value_ = value_ << 32 | __builtin_bswap32(word);
      next_ += 4;
    } else {
      for (int i = 0; i < 4; ++i) {
        value_ = value_ << 8 | (next_ < end_ ? *next_ : 0);
        next_ < end_ ? void(++next_) : void(++beyond_end_);
      }
    }
    below_ += 32;
  }

  uint64_t value_ = 0;  // codIOffset, with the next bits below it
  uint32_t range_ = 0;
  int32_t below_ = 0;  // the number of those bits
  uint8_t* contexts_;
  const uint8_t* next_ = nullptr;
  const uint8_t* end_ = nullptr;
  const uint8_t* begin_ = nullptr;
  int32_t beyond_end_ = 0;
};

// Reads the elements of slice_data() as CabacMb writes them. What it needs of a macroblock must stand in its
// records already. Values can be out of range in damaged streams.
class CabacReader {
 public:
  static constexpr bool kWhole8x8Blocks = true;

  // `bytes` are those of slice_data() behind the last cabac_alignment_one_bit.
  CabacReader(const SliceSyntax& slice, std::span<const uint8_t> bytes)
      : contexts_(initial_cabac_contexts(slice.type == kSliceI, slice.qp, slice.cabac_init_idc)),
        decoder_(contexts_.data()) {
    decoder_.start(bytes);
  }
  CabacReader(const CabacReader&) = delete;

  bool failed() const { return failed_ || decoder_.failed(); }
  bool end_of_slice() { return decoder_.terminate(); }

  bool skip_flag(const MbContext& c, bool field_known) {
    return decoder_.decision(cabac::skip_flag(c, field_known));
  }
  bool field_decoding_flag(const MbContext& c) { return decoder_.decision(cabac::field_decoding_flag(c)); }
  int mb_type(const MbContext& c);
  int sub_mb_type(const MbContext& c);
  bool transform_size_8x8_flag(const MbContext& c) {
    return decoder_.decision(cabac::transform_size_8x8_flag(c));
  }
  int rem_intra_pred_mode();  // -1 for the predicted mode
  int intra_chroma_pred_mode(const MbContext& c);
  void coded_block_pattern(const MbContext& c, MbInfo& mb);
  int qp_delta(int delta_before);
  int ref_idx(const MbContext& c, int list, int quadrant);
  void mvd(const MbContext& c, int list, int block, int32_t (&difference)[2]);

  void begin_samples() { samples_ = RbspReader(decoder_.rest()); }
  int sample(int bit_depth) { return static_cast<int>(samples_.u(bit_depth)); }
  void end_samples();

  // Each reads a block of up to `size` levels to levels[scan[i]], which must be 0, and returns how many are
  // not 0. begin_blocks() comes in front of the blocks of a plane other than DC and 8x8 blocks.
  int dc_block(const MbContext& c, BlockKind kind, int plane, int size, const uint8_t* scan,
               int16_t* levels) {
    return decoder_.decision(cabac::coded_dc_flag(c, kind, plane)) ? coded_block(c, kind, size, scan, levels)
                                                                   : 0;
  }
  void begin_blocks(const MbContext& c, const BlockGrid& grid) { coded_ = cabac::coded_neighbours(c, grid); }
  int block(const MbContext& c, BlockKind kind, int block, const uint8_t* scan, int16_t* levels) {
    const int ctx_idx = cabac::coded_block_flag(kind, coded_.left >> block, coded_.above >> block);
    if (!decoder_.decision(ctx_idx)) return 0;
    coded_.left |= 2u << block & 0xeeee;
    coded_.above |= 16u << block;
    return coded_block(c, kind, kBlockSize[kind], scan, levels);
  }
  int block8x8(const MbContext& c, const uint8_t* scan, int16_t* levels) {
    return coded_block(c, kLuma8x8, kBlockSize[kLuma8x8], scan, levels);
  }

 private:
  int intra_type(const cabac::IntraTypeContexts& contexts);
  int mvd_component(int component, int neighbours);
  static int exp_golomb(CabacDecoder& decoder, int k);
  int coded_block(const MbContext& c, BlockKind kind, int size, const uint8_t* scan, int16_t* levels);

  CabacContexts contexts_;
  CabacDecoder decoder_;
  RbspReader samples_;
  cabac::CodedNeighbours coded_ = {};
  bool failed_ = false;
};

}  // namespace h264out
