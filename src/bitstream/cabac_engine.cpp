/*
 * Builds the tables shared by coding and cost counting, sets the contexts for a new slice, and
 * settles carries on the way to the bit writer. put_word() holds back the newest word and any ones
 * behind it until the next word shows whether a carry reaches them. finish() empties the coder and
 * these waiting words, then resets the coder for a new start.
 */
#include "bitstream/cabac_engine.h"

#include <algorithm>
#include <cmath>
#include <cstring>

#include "h264/cabac_tables.h"
#include "settings/internal_settings.h"

namespace h264out {

const CabacTables kCabac;

CabacTables::CabacTables() {
  constexpr double kLeastProbable = 0.01875;  // the probability of the less probable symbol in state 63
  for (int state = 0; state < 64; ++state) {
    const double lps = 0.5 * std::pow(kLeastProbable / 0.5, state / 63.0);
    for (int mps = 0; mps < 2; ++mps) {
      const int context = 2 * state + mps;
      std::memcpy(&lps_ranges[context], h264::kRangeTabLps[state], sizeof(uint32_t));
      // In state 0 a less probable bin swaps the two symbols, as the state cannot go lower.
      const int next_mps = state == 0 ? 1 - mps : mps;
      next[mps][context] = 2 * (state < 62 ? state + 1 : state) + mps;
      next[1 - mps][context] = 2 * h264::kTransIdxLps[state] + next_mps;
      cost[mps][context] = std::lround(-65536 * std::log2(1 - lps));
      cost[1 - mps][context] = std::lround(-65536 * std::log2(lps));
    }
  }
  for (int value = 0; value <= kLevelPrefixLimit; ++value) {
    for (int before = 0; before < 128; ++before) {
      uint32_t& sum = cost_of_level[value][before] = 0;
      uint8_t& context = next_after_level[value][before] = before;
      // A value of 3 adds the bins 1 1 0 here. At the limit of 14 there are 13 ones and no closing
      // 0.
      for (int bin = 1; bin <= value && bin < kLevelPrefixLimit; ++bin) {
        sum += cost[value > bin][context];
        context = next[value > bin][context];
      }
    }
  }
}

CabacContexts initial_cabac_contexts(bool intra_slice, int slice_qp, int cabac_init_idc) {
  const int qp = std::clamp(slice_qp, 0, kMaxQp);
  CabacContexts contexts;
  for (size_t i = 0; i < contexts.size(); ++i) {
    const h264::CabacInit init = h264::kCabacInit[intra_slice ? 0 : 1 + cabac_init_idc][i];
    const int state = std::clamp((init.m * qp >> 4) + init.n, 1, 126);
    // 63 gives 0 and 64 gives 1: both are pStateIdx 0, with opposite valMPS.
    contexts[i] = state < 64 ? 2 * (63 - state) : 2 * (state - 64) + 1;
  }
  return contexts;
}

void CabacOutput::put_word(uint64_t word) {
  if (word == 0xFFFFFFFF) {
    ++ones_;
    return;
  }
  release(word >> 32 != 0);
  word_ = static_cast<uint32_t>(word);
  has_word_ = 1;
}

void CabacOutput::flush(uint64_t bits, int n) {
  release(bits >> n != 0);
  put_bits(*writer_, bits, n);
  flush_bits(*writer_);
}

void CabacOutput::release(bool carry) {
  if (has_word_) put_bits(*writer_, word_ + carry, 32);
  // The carry runs through the ones, which become zeros, into the word before them.
  for (; ones_ > 0; --ones_) put_bits(*writer_, carry ? 0 : 0xFFFFFFFF, 32);
  has_word_ = 0;
}

void CabacEncoder::finish() {
  range_ -= 2;
  low_ += range_;
  range_ = 2;
  renormalize();
  ++bins_;
  // The top three of codILow's ten bits follow the queued ones, and the lowest of the three is
  // forced to 1.
  output_->flush(low_ >> 7 | 1, queued_ + 3);
  low_ = 0;
  range_ = 510;
  queued_ = -1;
}

}  // namespace h264out
