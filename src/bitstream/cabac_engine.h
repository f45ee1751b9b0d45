#pragma once

#include <array>
#include <bit>
#include <cstdint>

#include "bitstream/bit_writer.h"

// The arithmetic coder of clause 9.3.4, and its twin that only adds up what the bins would cost. The
// macroblock writers are templates over the two.
namespace h264out {

// Context variables by ctxIdx, each 2 x pStateIdx + valMPS. Profiles with separate contexts for Cb and Cr
// (ctxIdx 460 and above) are not coded.
using CabacContexts = std::array<uint8_t, 460>;

// Clause 9.3.1.1, with cabac_init_idc 0 for P and B slices.
CabacContexts cabac_init_contexts(bool intra_slice, int slice_qp);

struct CabacTables {
  CabacTables();
  uint8_t lps_range[64][4];  // Table 9-44
  uint8_t next[2][128];      // context variable after a bin
  uint32_t cost[2][128];     // of a bin, in units of 2^-16 bits
};
extern const CabacTables kCabac;

class CabacEncoder {
 public:
  // Starts on a byte boundary of the writer, which receives everything by the end of finish().
  explicit CabacEncoder(BitWriter& writer) : writer_(&writer) {}

  CabacContexts contexts;

  void decision(int ctx_idx, bool bin) {
    uint8_t& state = contexts[ctx_idx];
    const uint32_t lps = kCabac.lps_range[state >> 1][range_ >> 6 & 3];
    const uint32_t mps = range_ - lps;
    // Without a branch: which symbol comes cannot be predicted.
    const uint32_t is_lps = -static_cast<uint32_t>(bin != (state & 1));
    low_ += mps & is_lps;
    range_ = mps + ((lps - mps) & is_lps);
    state = kCabac.next[bin][state];
    renormalize();
    ++bins_;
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
  void raw_bits(uint32_t value, int n) { bits_put(*writer_, value, n); }

  uint64_t bins() const { return bins_; }
  // In the whole writer, with the bits that still wait in the coder.
  size_t bits_written() const { return writer_->bits_written() + 32 * (has_word_ + ones_) + queued_; }

 private:
  void renormalize() {
    const int shift = std::countl_zero(range_) - 23;
    range_ <<= shift;
    low_ <<= shift;
    shifted(shift);
  }
  void shifted(int n) {
    queued_ += n;
    if (queued_ >= 32) put_word();
  }
  void put_word();
  void release(bool carry);

  // codILow has ten bits; those that left it stand above them, `queued_` of them, with the carry on top. The
  // first bit to leave is always zero and not written.
  uint64_t low_ = 0;
  uint32_t range_ = 510;
  int32_t queued_ = -1;
  // A later carry can change the last word and runs of ones behind it, so they wait.
  uint32_t word_ = 0;
  uint32_t has_word_ = 0;
  uint32_t ones_ = 0;
  uint64_t bins_ = 0;
  BitWriter* writer_;
};

class CabacCost {
 public:
  explicit CabacCost(CabacContexts& contexts) : contexts_(contexts) {}

  void decision(int ctx_idx, bool bin) {
    uint8_t& state = contexts_[ctx_idx];
    cost_ += kCabac.cost[bin][state];
    state = kCabac.next[bin][state];
  }
  void bypass(uint32_t, int n) { cost_ += n * kBit; }
  void terminate_not() { cost_ += kCabac.cost[0][kTerminateState]; }
  void finish() { cost_ += kCabac.cost[1][kTerminateState]; }
  void raw_bits(uint32_t, int n) { cost_ += n * kBit; }

  size_t bits_written() const { return (cost_ + kBit / 2) / kBit; }

 private:
  static constexpr uint32_t kBit = 1 << 16;
  static constexpr int kTerminateState = 2 * 61;  // about as probable as the end of a slice
  CabacContexts& contexts_;
  uint32_t cost_ = 0;
};

}  // namespace h264out
