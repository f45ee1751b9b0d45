#include "residual/quant_tables.h"

#include <algorithm>
#include <array>

#include "h264/quant_constants.h"

namespace h264out {
namespace {

// Multipliers for flat lists, by QP' % 6 and class of position. A level is the coefficient times its
// multiplier, shifted right by 15 + QP' / 6 (4x4) or 16 + QP' / 6 (8x8).
constexpr uint16_t kFlat4x4[6][3] = {{13107, 5243, 8066}, {11916, 4660, 7490}, {10082, 4194, 6554},
                                     {9362, 3647, 5825},  {8192, 3355, 5243},  {7282, 2893, 4559}};
constexpr uint16_t kFlat8x8[6][6] = {
    {13107, 11428, 20972, 12222, 16777, 15481}, {11916, 10826, 19174, 11058, 14980, 14290},
    {10082, 8943, 15978, 9675, 12710, 11985},   {9362, 8228, 14913, 8931, 11984, 11259},
    {8192, 7346, 13159, 7740, 10486, 9777},     {7282, 6428, 11570, 6830, 9118, 8640}};

// Very small weights ask for multipliers beyond 16 bits. This limit also keeps the product with the largest
// coefficient (64 * 1023) and its rounding offset within 32 bits.
constexpr int kMaxMultiplier = 0xF000;

int flat4x4(int rem, int x, int y) {
  return kFlat4x4[rem][(x | y) % 2 == 0 ? 0 : x % 2 && y % 2 ? 1 : 2];
}

int flat8x8(int rem, int x, int y) {
  constexpr int kClass[3][3] = {{0, 4, 2}, {3, 5}, {1}};
  const int odd = x % 2 + y % 2;
  const int twos = (x % 4 == 2) + (y % 4 == 2);
  return kFlat8x8[rem][kClass[odd][twos]];
}

uint16_t multiplier(int flat, int weight) {
  return static_cast<uint16_t>(std::min(flat * 16 / weight, kMaxMultiplier));
}

// What is added to a level before its fraction is dropped, in 1 / 32768, for intra blocks of I slices, intra
// blocks of P and B slices, inter blocks of P slices, inter blocks of B slices. `size` is that of the
// transform.
std::array<uint16_t, 4> round_offsets(int size, int qp, int x, int y, int quant_optimization) {
  constexpr int kOne = 32768, kThird = kOne * 341 / 1024, kSixth = kThird / 2;
  if (quant_optimization != 2) return {kThird, kSixth, kSixth, kSixth};
  const int gain = qp + (size == 4 ? 38 : 100);
  const int offset = gain * kSixth / ((x + y) * qp * 2 / 5 + 24);
  const auto capped = [offset](int cap) { return static_cast<uint16_t>(std::min(offset, cap)); };
  return {kThird, capped(kOne / 4), capped(kOne / 2 >> qp / 24), capped(kOne / 4 >> qp / 24)};
}

}  // namespace

QuantTables::QuantTables(const ScalingMatrix& lists, int bit_depth_luma, int bit_depth_chroma,
                         int quant_optimization)
    : depth_luma_(bit_depth_luma), depth_chroma_(bit_depth_chroma) {
  for (int x = 0; x < 4; ++x) {
    for (int y = 0; y < 4; ++y) {
      const int entry = 4 * x + y, raster = 4 * y + x;
      for (int rem = 0; rem < 6; ++rem) {
        for (int list = 0; list < 6; ++list) {
          const int weight = lists.list4x4[list][raster];
          Multipliers<16>& mul = mul4x4_[list / 3][list % 3];
          mul.quant[rem][entry] = multiplier(flat4x4(rem, x, y), weight);
          mul.dequant[rem][entry] = static_cast<uint16_t>(weight * h264::kNormAdjust4x4[rem][raster]);
          if (list % 3) half_quant_[list / 3][list % 3 - 1][rem][entry] = mul.quant[rem][entry] / 2;
        }
      }
      for (int qp = 0; qp < 52; ++qp) {
        const auto offsets = round_offsets(4, qp, x, y, quant_optimization);
        for (int r = 0; r < kRoundings; ++r) round_off4x4_[r][qp][entry] = offsets[r];
      }
    }
  }
  for (int x = 0; x < 8; ++x) {
    for (int y = 0; y < 8; ++y) {
      const int entry = 8 * x + y, raster = 8 * y + x;
      for (int rem = 0; rem < 6; ++rem) {
        for (int set = 0; set < 2; ++set) {
          const int weight = lists.list8x8[set][raster];
          mul8x8_[set].quant[rem][entry] = multiplier(flat8x8(rem, x, y), weight);
          mul8x8_[set].dequant[rem][entry] =
              static_cast<uint16_t>(weight * h264::kNormAdjust8x8[rem][raster]);
        }
      }
      for (int qp = 0; qp < 52; ++qp) {
        const auto offsets = round_offsets(8, qp, x, y, quant_optimization);
        for (int r = 0; r < kRoundings; ++r) round_off8x8_[r][qp][entry] = offsets[r];
      }
    }
  }
}

QuantTables::Rounding QuantTables::rounding(int set, QuantSlice slice) {
  if (set == 0) return slice == QuantSlice::i ? kIntraInI : kIntraInPB;
  return slice == QuantSlice::b ? kInterInB : kInterInP;
}

void QuantTables::select_luma4x4(QuantParams& quant, int qp, QuantSlice slice) const {
  const int qp_prime = qp + 6 * (depth_luma_ - 8);
  quant.qp_per = qp_prime / 6;
  quant.max_sample = static_cast<uint16_t>((1 << depth_luma_) - 1);
  for (int set = 0; set < 2; ++set) {
    const Multipliers<16>& mul = mul4x4_[set][0];
    quant.set[set] = {mul.quant[qp_prime % 6], round_off4x4_[rounding(set, slice)][qp],
                      mul.dequant[qp_prime % 6]};
  }
}

void QuantTables::select_luma8x8(QuantParams& quant, int qp, QuantSlice slice) const {
  const int qp_prime = qp + 6 * (depth_luma_ - 8);
  quant.qp_per = qp_prime / 6;
  quant.max_sample = static_cast<uint16_t>((1 << depth_luma_) - 1);
  for (int set = 0; set < 2; ++set) {
    const Multipliers<64>& mul = mul8x8_[set];
    quant.set[set] = {mul.quant[qp_prime % 6], round_off8x8_[rounding(set, slice)][qp],
                      mul.dequant[qp_prime % 6]};
  }
}

void QuantTables::select_chroma(QuantParams& quant, int component, int qpc, QuantSlice slice,
                                bool coarse) const {
  const int qp_prime = qpc + 6 * (depth_chroma_ - 8);
  const int qp_dc = qp_prime + 3;
  quant.qp_per = qp_prime / 6;
  quant.qp_per_dc = qp_dc / 6;
  quant.max_sample = static_cast<uint16_t>((1 << depth_chroma_) - 1);
  for (int set = 0; set < 2; ++set) {
    const Multipliers<16>& mul = mul4x4_[set][1 + component];
    const uint16_t* quant_mul = (coarse ? half_quant_[set][component] : mul.quant)[qp_prime % 6];
    const uint16_t* round_off = round_off4x4_[rounding(set, slice)][std::max(qpc, 0)];
    quant.set[set] = {quant_mul, round_off, mul.dequant[qp_prime % 6]};
    quant.set_dc[set] = {mul.quant[qp_dc % 6], round_off, mul.dequant[qp_dc % 6]};
  }
}

}  // namespace h264out
