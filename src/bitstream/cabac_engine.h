#pragma once

#include <array>
#include <cstdint>

#include "bitstream/bit_writer.h"

// CabacEncoder is the arithmetic coder of clause 9.3.4. CabacCost has the same functions, but only adds up
// what the bins would cost. The macroblock writers are templates that take either.
namespace h264out {

// The context variables by ctxIdx. Each is 2 x pStateIdx + valMPS. Contexts from 460 on belong to profiles
// that code Cb and Cr like luma, and are not used here.
using CabacContexts = std::array<uint8_t, 460>;

// Returns the context variables at the beginning of a slice (clause 9.3.1.1). cabac_init_idc only matters in
// P and B slices.
CabacContexts initial_cabac_contexts(bool intra_slice, int slice_qp, int cabac_init_idc = 0);

// coeff_abs_level_minus1 is coded in unary up to this value; what exceeds it follows as an Exp-Golomb code.
inline constexpr int kLevelPrefixLimit = 14;

// Everything that follows from a context variable, which is the last index of each table.
struct CabacTables {
  CabacTables();
  uint32_t lps_ranges[128];  // the four values of rangeTabLPS (Table 9-44), one in each byte
  uint8_t next[2][128];      // the context variable after a bin of 0 or 1
  uint32_t cost[2][128];     // what a bin of 0 or 1 takes, in units of 2^-16 bits
  // The same for all bins of a unary level but the first, by the value of coeff_abs_level_minus1.
  uint8_t next_after_level[kLevelPrefixLimit + 1][128];
  uint32_t cost_of_level[kLevelPrefixLimit + 1][128];
};
extern const CabacTables kCabac;

// Takes the bits that leave the arithmetic coder. A later carry can still change the last word, and any words
// of ones behind it, so these wait until the next word is known.
class CabacOutput {
 public:
  // Starts on a byte boundary of the writer.
  explicit CabacOutput(BitWriter& writer) : writer_(&writer) {}

  // Takes 32 bits. Bit 32 is the carry into what was put before.
  void put_word(uint64_t word);
  // Takes the last `n` bits, with the carry above them, and adds zeros up to the next byte boundary.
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

// Both engines are a few numbers and a pointer to their contexts. Loops work on a copy of the engine, which
// can stay in registers: the compiler has to assume that a store to a context changes the original.
class CabacEncoder {
 public:
  static constexpr bool kKeepsOrder = true;  // bins with different contexts must not change places

  // The output's writer receives everything by the end of finish().
  CabacEncoder(CabacContexts& contexts, CabacOutput& output) : contexts_(contexts.data()), output_(&output) {}

  [[gnu::always_inline]] void decision(int ctx_idx, bool bin) {
    code(ctx_idx, bin);
    ++bins_;
  }

  // Codes several bins, each with its context as 2 x ctxIdx + bin.
  [[gnu::always_inline]] void decisions(const uint16_t* bins, const uint16_t* end) {
    bins_ += static_cast<uint64_t>(end - bins);
    for (; bins != end; ++bins) code(*bins >> 1, (*bins & 1) != 0);
  }

  // Codes all bins but the first of a unary level.
  void rest_of_level(int ctx_idx, int value) {
    for (int bin = 1; bin <= value && bin < kLevelPrefixLimit; ++bin) decision(ctx_idx, value > bin);
  }

  // Codes the n low bits of value, n <= 16, as bins that are 0 or 1 with the same probability.
  void bypass(uint32_t value, int n) {
    low_ = (low_ << n) + uint64_t{value} * range_;
    bins_ += n;
    shifted(n);
  }

  // Codes a terminate bin of 0: an end_of_slice_flag, or the bin that tells I_16x16 from I_PCM.
  void terminate_not() {
    range_ -= 2;
    renormalize();
    ++bins_;
  }

  // Codes a terminate bin of 1 and writes all that is left, up to the next byte boundary. At the end of a
  // slice, the last bit written is the stop bit of its RBSP. The coder then starts anew.
  void finish();

  // Writes bits as they are. This is possible between finish() and the next bin, and has to end on a byte
  // boundary.
  void raw_bits(uint32_t value, int n) { put_bits(output_->writer(), value, n); }

  uint64_t bins() const { return bins_; }
  // Returns the bits of the whole writer, including those that still wait in the coder.
  size_t bits_written() const { return output_->bits_written() + queued_; }

 private:
  [[gnu::always_inline]] void code(int ctx_idx, bool bin) {
    const uint32_t state = contexts_[ctx_idx];
    const uint32_t lps = kCabac.lps_ranges[state] >> (range_ >> 3 & 24) & 0xff;
    const uint32_t mps = range_ - lps;
    // Without a branch: which symbol comes cannot be predicted.
    const uint32_t is_lps = (state ^ bin) & 1;
    low_ += mps & -is_lps;
    range_ = __builtin_expect_with_probability(is_lps, 1, 0.5) ? lps : mps;
    contexts_[ctx_idx] = kCabac.next[bin][state];
    renormalize();
  }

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

  // The ten lowest bits are codILow. Above them stand the `queued_` bits that have left it, and the carry on
  // top. The first bit that leaves is always zero and is not written, so the count begins at -1.
  uint64_t low_ = 0;
  uint64_t bins_ = 0;
  uint8_t* contexts_;
  CabacOutput* output_;
  uint32_t range_ = 510;
  int32_t queued_ = -1;
};

// Counts what bins would take. The contexts change as they would when coding.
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

  // Returns the bits so far, rounded to parts of 1 / unit.
  uint32_t bits_written(uint32_t unit = 1) const { return (cost_ + kBit / unit / 2) / (kBit / unit); }

 private:
  static constexpr uint32_t kBit = 1 << 16;
  static constexpr int kTerminateState = 2 * 61;  // this state finds a 1 about as rare as the end of a slice
  uint8_t* contexts_;
  uint32_t cost_ = 0;
};

}  // namespace h264out
