#pragma once

#include <cstdint>

// Rounding by rate: a level is worth sending only if it takes away more error than its bits cost.
namespace h264out {

// Fractions of a level and of a bit.
inline constexpr int kLevelUnitBits = 8;
inline constexpr int kLevelUnit = 1 << kLevelUnitBits;
inline constexpr int kBitUnit = 256;

// A block whose coefficients are all smaller is left empty without a closer look.
inline constexpr int kLeastWorthALevel = kLevelUnit * 3 / 5;

// What the levels of a block cost in the binarisation of CABAC (9.3.2.3), in 1 / kBitUnit.
struct BlockRates {
  struct {
    int32_t level;  // to announce a level here in place of a 0
    int32_t end;    // to end the block here, with zeros in all places so far
  } position[64];   // in scan order

  // By the levels that are sent before: 0 to 3 ones and nothing larger, then 1 to 4 larger ones.
  static constexpr int kStates = 8;
  struct Magnitude {
    int32_t one, two, each_more;  // with the sign
  } magnitude[kStates];
};

struct LevelRates {
  enum Kind { kLumaAc, kLuma4x4, kChromaAc, kLuma8x8, kKinds };
  BlockRates of[kKinds];
};

// Chooses the levels of a block that give the lowest sum of squared error and `lambda` / kLevelUnit for each
// bit. `values` are its coefficients in scan order, in 1 / kLevelUnit of a level; `candidates` has the bits
// of those that reach half a level. The level of values[i] goes to levels[scan[i]], where the caller has put
// zeros.
void choose_levels(int16_t* levels, const uint8_t* scan, const int16_t* values, uint64_t candidates,
                   const BlockRates& rates, int lambda);

}  // namespace h264out
