#pragma once

#include <cstddef>
#include <cstdint>

#include "csc/format_names.h"
#include "runtime/cpu_level.h"

namespace h264out {

// The kernels that rows pass through on their way from one frame to another. What holds for all of them:
//
// - Samples of up to 8 bits are bytes, deeper ones 16-bit words with the value in the low bits.
// - Rows need no alignment, and nothing outside of them is read or written.
// - Source and destination don't overlap.

// ---- From one layout to another

// The arithmetic on the way, in steps. Each turns three components into three others: codes as they are
// stored, or reals. Names with "fraction" mean reals from 0 to 1, chroma from -0.5 to 0.5.
//
// Steps marked with a star differ a little between the main part of a row, where halves are rounded to the
// even number, and its tail, where they are rounded upwards.
enum class ConversionStep : uint8_t {
  kEnd,
  // Codes to codes, in fixed point. Deep ones are for more than 8 bits.
  kRgbToYcc,
  kRgbToYccDeep,
  kYccToRgb,
  kYccToRgbDeep,
  kChangeStandard,
  kChangeStandardDeep,
  kRgbToXyz,
  // Codes to reals.
  kToReals,
  kToCentredReals,  // chroma around 0
  kDecode,          // through the table `decoded`
  kToLevels,        // Y'CbCr fraction of the range from black to white
  kToYccFraction,   // Y'CbCr fraction of the largest code *
  // Reals to reals.
  kScale,
  kDivideBy255,
  kBound,  // within the codes of RGB
  kMix,    // by the matrix `mix`
  kRgbToYccReals,
  kYccToRgbReals,     // *
  kBoundYccFraction,  // *
  // Reals to the indices of a table, and from there to reals.
  kToIndices,      // up to 65535 *
  kToHighIndices,  // up to the end of kLinearEntries *
  kLinearise,      // indices to reals through `linear`
  kEncode,         // indices to reals through `encoded`
  // Reals to codes.
  kToCodes,             // *
  kCutToCodes,          // rounds downwards
  kToYccCodes,          // chroma around 0 *
  kFractionToYccCodes,  // *
  kFloatToYccCodes,     // the same, but chroma is moved after scaling *
  kLevelsToCodes,
};
inline constexpr int kConversionStepCount = static_cast<int>(ConversionStep::kLevelsToCodes) + 1;

// A factor in fixed point. Its product with x is the upper half of (x << lift) * factor, in words of 16 or 32
// bits.
struct FixedFactor {
  int32_t factor = 0;
  int32_t lift = 0;
};

struct RgbToYccNumbers {
  float red = 0, green = 0, blue = 0;  // weights in luma
  float cr = 0, cb = 0;                // factors of R - Y and B - Y
  FixedFactor fixed_red, fixed_green, fixed_blue, fixed_cr, fixed_cb;
  int32_t luma_shift = 0, chroma_shift = 0;
};

struct YccToRgbNumbers {
  float red_cr = 0, green_cb = 0, green_cr = 0, blue_cb = 0;
  FixedFactor fixed_red_cr, fixed_green_cb, fixed_green_cr, fixed_blue_cb;
  int32_t red_shift = 0, green_shift = 0, blue_shift = 0;
};

// Entries of the tables of linear light. There are more than 65536, as the Z of white is larger than its
// luminance.
inline constexpr int32_t kLinearEntries = 71502;

// What the steps of one conversion read.
struct ConversionNumbers {
  int32_t centre = 128;  // neutral chroma
  int32_t ycc_low = 0, luma_high = 255, chroma_high = 255;
  int32_t rgb_low = 0, rgb_high = 255;  // also for CIE XYZ
  RgbToYccNumbers to_ycc;
  YccToRgbNumbers to_rgb;
  float mix[3][3] = {};  // a row for each component of the result
  FixedFactor fixed_mix[3][3];
  int32_t mix_shift[3][3] = {};
  float scale = 1;
  float tail_scale = 1;
  // For kToLevels and kLevelsToCodes: black and its distance to white, centre and width of the range of
  // chroma.
  float luma_black = 0, luma_span = 255, chroma_centre = 127.5f, chroma_span = 255;
  const float* decoded = nullptr;
  const float* linear = nullptr;
  const float* encoded = nullptr;
  const uint16_t* fixed_linear = nullptr;
  const uint16_t* fixed_encoded = nullptr;
};

// A row has `bytes` for every group of `pixels`; an incomplete group at its end takes as many.
struct RowUnit {
  uint8_t bytes = 0;
  uint8_t pixels = 1;
};

// A pair of layouts that is converted row by row.
struct Conversion {
  CscFormat from = CscFormat::kNone;
  CscFormat to = CscFormat::kNone;
  // Only chroma is converted, as between semi-planar layouts and their planar twins. Its samples then count
  // as pixels.
  bool chroma = false;
  RowUnit from_unit[3];
  RowUnit to_unit[3];
  uint16_t largest = 255;  // sample of a planar source; larger ones of a host are lowered to it
  // The main part of a row ends at a multiple of this; the rest is its tail. With 0 the whole row is.
  uint8_t main_pixels = 1;
  ConversionStep main[10] = {};
  ConversionStep tail[10] = {};
  ConversionNumbers numbers;
};

// ---- Within a plane

// An output sample is made of four in a row or column: (sum of taps * samples + half) >> shift, within
// low..high.
struct FilterTaps {
  int32_t first = 0;  // sample of the cycle under the first tap
  int16_t taps[4] = {};
};
struct FilterRounding {
  int32_t shift = 0;
  int32_t low = 0;
  int32_t high = 0;
};
// The taps repeat after a cycle, which makes `phases` samples out of `step`.
struct FilterCycle {
  const FilterTaps* taps = nullptr;
  int32_t phases = 1;
  int32_t step = 1;
  FilterRounding rounding;
};
// The taps of a FilterCycle, written out for every output sample of a row.
struct RowFilter {
  const int32_t* first = nullptr;      // sample of the source under the first tap
  const int16_t* even_taps = nullptr;  // two for each output sample: taps 0 and 2
  const int16_t* odd_taps = nullptr;   // taps 1 and 3
  FilterRounding rounding;
};

inline constexpr int32_t kFilterMargin = 16;  // samples

// Changes range and depth of a sample x:
// ((max(x - black_in, 0) * gain + rounding) >> shift) + black_out, but at most white_out.
struct RangeChange {
  uint32_t black_in = 0;
  uint32_t black_out = 0;
  uint32_t white_out = 0;
  uint32_t gain = 0;
  uint32_t rounding = 0;
  int32_t shift = 0;
};

struct CscKernels {
  void (*convert)(const Conversion& conversion, uint8_t* const to[3], const uint8_t* const from[3],
                  int32_t width);

  // Indexed by whether samples are words. Rows are given in bytes, widths in samples.

  // Makes a row at position `phase` of the cycle from the four rows under its taps.
  void (*filter_columns[2])(const FilterCycle& cycle, int32_t phase, uint8_t* to,
                            const uint8_t* const from[4], int32_t width);
  // Makes a row of `to_width` samples. Beyond its ends the source repeats its outermost samples: `scratch`
  // has room for the source and kFilterMargin samples on each side, and is aligned to words.
  void (*filter_row[2])(const RowFilter& filter, uint8_t* to, int32_t to_width, const uint8_t* from,
                        int32_t from_width, uint8_t* scratch);

  // Indexed by [from words][to words].
  void (*change_range[2][2])(const RangeChange& change, uint8_t* to, const uint8_t* from, int32_t width);

  void (*add[2])(int32_t offset, int32_t largest, uint8_t* to, const uint8_t* from, int32_t width);
  // Adds gain / 256 of its differences from the eight neighbours to each sample of the middle row. `scratch`
  // has room for width + 2 numbers.
  void (*sharpen[2])(int32_t gain, int32_t largest, uint8_t* to, const uint8_t* const from[3], int32_t width,
                     int32_t* scratch);
  // Copies words, and lowers those above `largest` to it.
  void (*copy_words)(int32_t largest, uint8_t* to, const uint8_t* from, int32_t width);
};

const CscKernels& csc_kernels(CpuLevel level);

}  // namespace h264out
