#pragma once

#include <array>
#include <cstdint>

#include "bitstream/bit_writer.h"

// The arithmetic coder of clause 9.3.4, and its twin that only adds up what the bins would cost. The
// macroblock writers are templates over the two.
namespace h264out {

// Context variables by ctxIdx, each 2 x pStateIdx + valMPS. Profiles with separate contexts for Cb and Cr
// (ctxIdx 460 and above) are not coded.
using CabacContexts = std::array<uint8_t, 460>;

// Clause 9.3.1.1. The index counts in P and B slices only.
CabacContexts cabac_init_contexts(bool intra_slice, int slice_qp, int cabac_init_idc = 0);

// coeff_abs_level_minus1 is unary up to this value.
inline constexpr int kLevelPrefixLimit = 14;

struct CabacTables {
  CabacTables();
  uint32_t lps_ranges[128];  // the row of Table 9-44, in bytes
  uint8_t next[2][128];      // context variable after a bin
  uint32_t cost[2][128];     // of a bin, in units of 2^-16 bits
  // Both for all bins but the first of a unary level, by its value.
  uint8_t next_after_level[kLevelPrefixLimit + 1][128];
  uint32_t cost_of_level[kLevelPrefixLimit + 1][128];
};
extern const CabacTables kCabac;

// The bits that have left the arithmetic coder. A later carry can change the last word and runs of ones
// behind it, so they wait.
class CabacOutput {
 public:
  // Starts on a byte boundary of the writer.
  explicit CabacOutput(BitWriter& writer) : writer_(&writer) {}

  // 32 bits, with a carry above them.
  void put_word(uint64_t word);
  // The last `n` bits, with a carry above them, and zeros up to the next byte boundary.
  void flush(uint64_t bits, int n);

  BitWriter& writer() const { return *writer_; }
  size_t bits_written() const { return writer_->bits_written() + 32 * (has_word_ + ones_); }

 private:
  void release(bool carry);

  uint32_t word_ = 0;
  uint32_t has_word_ = 0;
  uint32_t ones_ = 0;
  BitWriter* writer_;
};

// Both engines are a few numbers that refer to their contexts. Loops work on a copy, which can stay in
// registers: to the compiler, a store to a context might change the original.
class CabacEncoder {
 public:
  static constexpr bool kKeepsOrder = true;  // of bins with different contexts

  // The output's writer receives everything by the end of finish().
  CabacEncoder(CabacContexts& contexts, CabacOutput& output) : contexts_(contexts.data()), output_(&output) {}

  [[gnu::always_inline]] void decision(int ctx_idx, bool bin) {
    const uint32_t state = contexts_[ctx_idx];
    const uint32_t lps = kCabac.lps_ranges[state] >> (range_ >> 3 & 24) & 0xff;
    const uint32_t mps = range_ - lps;
    // Without a branch: which symbol comes cannot be predicted.
    const uint32_t is_lps = (state ^ bin) & 1;
    low_ += mps & -is_lps;
    range_ = __builtin_expect_with_probability(is_lps, 1, 0.5) ? lps : mps;
    contexts_[ctx_idx] = kCabac.next[bin][state];
    renormalize();
    ++bins_;
  }

  // All bins but the first of a unary level.
  void rest_of_level(int ctx_idx, int value) {
    for (int bin = 1; bin <= value && bin < kLevelPrefixLimit; ++bin) decision(ctx_idx, value > bin);
  }

  // The n low bits of value as equiprobable bins, n <= 16.
  void bypass(uint32_t value, int n) {
    low_ = (low_ << n) + uint64_t{value} * range_;
    bins_ += n;
    shifted(n);
  }

  // end_of_slice_flag 0, and the bin that tells I_16x16 from I_PCM.
  void terminate_not() {
    range_ -= 2;
    renormalize();
    ++bins_;
  }

  // A terminate bin of 1 and the flush that goes with it, up to the next byte boundary. The last bit written
  // is the stop bit of a slice. The coder then starts anew.
  void finish();

  // Between finish() and the next bin: bits that are not arithmetically coded, whole bytes in the end.
  void raw_bits(uint32_t value, int n) { bits_put(output_->writer(), value, n); }

  uint64_t bins() const { return bins_; }
  // In the whole writer, with the bits that still wait in the coder.
  size_t bits_written() const { return output_->bits_written() + queued_; }

 private:
  void renormalize() {
    const int shift = 8 - (31 ^ __builtin_clz(range_));
    range_ <<= shift;
    low_ <<= shift;
    shifted(shift);
  }
  void shifted(int n) {
    queued_ += n;
    if (queued_ < 32) [[likely]]
      return;
    queued_ -= 32;
    const int below = 10 + queued_;
    output_->put_word(low_ >> below);
    low_ &= (uint64_t{1} << below) - 1;
  }

  // codILow has ten bits; those that left it stand above them, `queued_` of them, with the carry on top. The
  // first bit to leave is always zero and not written.
  uint64_t low_ = 0;
  uint64_t bins_ = 0;
  uint8_t* contexts_;
  CabacOutput* output_;
  uint32_t range_ = 510;
  int32_t queued_ = -1;
};

class CabacCost {
 public:
  static constexpr bool kKeepsOrder = false;

  explicit CabacCost(CabacContexts& contexts) : contexts_(contexts.data()) {}

  void decision(int ctx_idx, bool bin) {
    const uint32_t state = contexts_[ctx_idx];
    cost_ += kCabac.cost[bin][state];
    contexts_[ctx_idx] = kCabac.next[bin][state];
  }
  void rest_of_level(int ctx_idx, int value) {
    const uint32_t state = contexts_[ctx_idx];
    const int limited = value < kLevelPrefixLimit ? value : kLevelPrefixLimit;
    cost_ += kCabac.cost_of_level[limited][state];
    contexts_[ctx_idx] = kCabac.next_after_level[limited][state];
  }
  void bypass(uint32_t, int n) { cost_ += n * kBit; }
  void terminate_not() { cost_ += kCabac.cost[0][kTerminateState]; }
  void finish() { cost_ += kCabac.cost[1][kTerminateState]; }
  void raw_bits(uint32_t, int n) { cost_ += n * kBit; }

  // In 1 / unit.
  uint32_t bits_written(uint32_t unit = 1) const { return (cost_ + kBit / unit / 2) / (kBit / unit); }

 private:
  static constexpr uint32_t kBit = 1 << 16;
  static constexpr int kTerminateState = 2 * 61;  // about as probable as the end of a slice
  uint8_t* contexts_;
  uint32_t cost_ = 0;
};

}  // namespace h264out
