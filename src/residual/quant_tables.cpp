/*
 * Precomputes the multipliers and rounding offsets that quantise residual blocks, by QP and
 * coefficient position, and hands out pointers to the rows a block needs. The constructor fills
 * every table from the scaling lists; afterwards the select methods only read them. They split QP'
 * into a remainder, which picks the multiplier row, and a quotient, which goes into QuantParams.
 * Those pointers are valid only while the QuantTables object lives.
 */
#include "residual/quant_tables.h"

#include <algorithm>
#include <array>

#include "h264/quant_constants.h"

namespace h264out {
namespace {

// These are the multipliers for flat scaling lists, by QP' % 6 and class of position. A level is the
// coefficient times its multiplier, shifted right by 15 + QP' / 6 (4x4) or 16 + QP' / 6 (8x8).
constexpr uint16_t kFlat4x4[6][3] = {{13107, 5243, 8066}, {11916, 4660, 7490}, {10082, 4194, 6554},
                                     {9362, 3647, 5825},  {8192, 3355, 5243},  {7282, 2893, 4559}};
// Columns: both coordinates multiples of 4; both odd; both 2 modulo 4; odd with a multiple of 4; 2
// modulo 4 with a multiple of 4; odd with 2 modulo 4.
constexpr uint16_t kFlat8x8[6][6] = {
    {13107, 11428, 20972, 12222, 16777, 15481}, {11916, 10826, 19174, 11058, 14980, 14290},
    {10082, 8943, 15978, 9675, 12710, 11985},   {9362, 8228, 14913, 8931, 11984, 11259},
    {8192, 7346, 13159, 7740, 10486, 9777},     {7282, 6428, 11570, 6830, 9118, 8640}};

// Very small weights ask for multipliers beyond 16 bits. This limit also keeps the product with the largest
// coefficient (64 * 1023) and its rounding offset within 32 bits.
constexpr int kMaxMultiplier = 0xF000;

template <int N>
int flat_multiplier(int rem, int x, int y) {
  const int odd = x % 2 + y % 2;
  if (N == 4) return kFlat4x4[rem][odd == 0 ? 0 : odd == 2 ? 1 : 2];
  // The row counts odd coordinates, the column those that are 2 modulo 4. So x = 2, y = 1 gives
  // class 5, which is 15481 for rem 0.
  constexpr int kClass[3][3] = {{0, 4, 2}, {3, 5}, {1}};
  return kFlat8x8[rem][kClass[odd][(x % 4 == 2) + (y % 4 == 2)]];
}

// Returns what is added to a level before its fraction is dropped, in 1 / 32768: for intra blocks of I
// slices, intra blocks of P and B slices, inter blocks of P slices, inter blocks of B slices.
template <int N>
std::array<uint16_t, 4> round_offsets(int qp, int x, int y, int quant_optimization) {
  constexpr int kOne = 32768, kThird = kOne * 341 / 1024, kSixth = kThird / 2;
  if (quant_optimization != 2) return {kThird, kSixth, kSixth, kSixth};
  const int gain = qp + (N == 4 ? 38 : 100);
  // The 24 keeps the divisor above zero. In a 4x4 block at QP 24 the offset is 62 * 5456 / 24 =
  // 14094 at (0, 0), but 62 * 5456 / 81 = 4176 at (3, 3).
  const int offset = gain * kSixth / ((x + y) * qp * 2 / 5 + 24);
  const auto capped = [offset](int cap) { return static_cast<uint16_t>(std::min(offset, cap)); };
  // The order must match the enum Rounding, because fill() copies by index. At QP 24 the last two
  // caps are 8192 and 4096.
  return {kThird, capped(kOne / 4), capped(kOne / 2 >> qp / 24), capped(kOne / 4 >> qp / 24)};
}

}  // namespace

template <int N>
void QuantTables::fill(Multipliers<N>& multipliers, const uint8_t* weights) {
  for (int rem = 0; rem < 6; ++rem) {
    for (int i = 0; i < N * N; ++i) {
      // The tables run down columns, the weights along rows: for N = 4, i = 1 is x = 0, y = 1 and
      // reads weights[4].
      const int x = i / N, y = i % N, raster = N * y + x;
      const int norm = N == 4 ? h264::kNormAdjust4x4[rem][raster] : h264::kNormAdjust8x8[rem][raster];
      // Weight 16 keeps the flat multiplier, and no weight may be 0. Weight 1 would turn 13107
      // into 209712, which is cut to 61440.
      const int quant = std::min(flat_multiplier<N>(rem, x, y) * 16 / weights[raster], kMaxMultiplier);
      multipliers.quant[rem][i] = static_cast<uint16_t>(quant);
      multipliers.half_quant[rem][i] = static_cast<uint16_t>(quant / 2);
      multipliers.dequant[rem][i] = static_cast<uint16_t>(weights[raster] * norm);
    }
  }
}

template <int N>
void QuantTables::fill(Offsets<N>& offsets, int quant_optimization) {
  for (int qp = 0; qp <= kMaxQp; ++qp) {
    for (int i = 0; i < N * N; ++i) {
      const auto values = round_offsets<N>(qp, i / N, i % N, quant_optimization);
      for (int r = 0; r < kRoundings; ++r) offsets[r][qp][i] = values[r];
    }
  }
}

QuantTables::QuantTables(const ScalingMatrix& lists, int bit_depth_luma, int bit_depth_chroma,
                         int quant_optimization)
    : depth_luma_(bit_depth_luma), depth_chroma_(bit_depth_chroma) {
  for (int set = 0; set < 2; ++set) {
    fill(luma4x4_[set], lists.list4x4[3 * set].data());
    fill(luma8x8_[set], lists.list8x8[set].data());
    for (int c = 0; c < 2; ++c) fill(chroma_[c][set], lists.list4x4[3 * set + 1 + c].data());
  }
  // N is spelled out because it cannot be deduced from an array bound of N * N.
  fill<4>(offsets4x4_, quant_optimization);
  fill<8>(offsets8x8_, quant_optimization);
}

const uint16_t* QuantTables::offsets_of(const auto& offsets, int set, QuantSlice slice, int qp) {
  const Rounding intra = slice == QuantSlice::i ? kIntraInI : kIntraInPB;
  const Rounding inter = slice == QuantSlice::b ? kInterInB : kInterInP;
  return offsets[set == 0 ? intra : inter][qp];
}

void QuantTables::select_luma(QuantParams& quant, const auto& multipliers, const auto& offsets, int qp,
                              QuantSlice slice) const {
  // For 10-bit samples and QP 30, QP' is 42, so qp_per is 7 and rem 0. The offsets are still
  // looked up by the plain QP.
  const int qp_prime = qp + 6 * (depth_luma_ - 8), rem = qp_prime % 6;
  quant.qp_per = qp_prime / 6;
  quant.max_sample = static_cast<uint16_t>((1 << depth_luma_) - 1);
  for (int set = 0; set < 2; ++set) {
    quant.set[set] = {multipliers[set].quant[rem], offsets_of(offsets, set, slice, qp),
                      multipliers[set].dequant[rem]};
  }
}

void QuantTables::select_luma4x4(QuantParams& quant, int qp, QuantSlice slice) const {
  select_luma(quant, luma4x4_, offsets4x4_, qp, slice);
}

void QuantTables::select_luma8x8(QuantParams& quant, int qp, QuantSlice slice) const {
  select_luma(quant, luma8x8_, offsets8x8_, qp, slice);
}

void QuantTables::select_chroma(QuantParams& quant, int component, int qpc, QuantSlice slice,
                                bool coarse) const {
  const int qp_prime = qpc + 6 * (depth_chroma_ - 8), rem = qp_prime % 6;
  // DC uses a QP higher by 3, which can change both parts: QP' 28 gives 4 and remainder 4, but 31
  // gives 5 and remainder 1.
  const int qp_dc = qp_prime + 3, rem_dc = qp_dc % 6;
  quant.qp_per = qp_prime / 6;
  quant.qp_per_dc = qp_dc / 6;
  quant.max_sample = static_cast<uint16_t>((1 << depth_chroma_) - 1);
  for (int set = 0; set < 2; ++set) {
    const Multipliers<4>& multipliers = chroma_[component][set];
    // A negative QPC would index before the table, so it shares the offsets of QP 0.
    const uint16_t* offsets = offsets_of(offsets4x4_, set, slice, std::max(qpc, 0));
    // Only this multiplier is halved; set_dc and both dequant rows stay the same.
    quant.set[set] = {coarse ? multipliers.half_quant[rem] : multipliers.quant[rem], offsets,
                      multipliers.dequant[rem]};
    quant.set_dc[set] = {multipliers.quant[rem_dc], offsets, multipliers.dequant[rem_dc]};
  }
}

}  // namespace h264out
