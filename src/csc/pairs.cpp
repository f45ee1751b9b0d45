/*
 * Knows which layouts are converted into each other in one stage, and which arithmetic steps such
 * a stage takes. The table of pairs is built at compile time and read by is_direct_pair.
 * choose_steps compares the colour models of the two layouts and passes the conversion to one
 * helper, which writes the steps of the main part and the tail. It doesn't consult the table
 * itself, so the caller must set `from` and `to` to a direct pair, or to the same layout twice,
 * beforehand.
 */
#include "csc/pairs.h"

#include <algorithm>
#include <array>
#include <initializer_list>

namespace h264out {
namespace {

using F = CscFormat;
using S = ConversionStep;
using Formats = std::initializer_list<CscFormat>;

// A square table with a flag for each ordered pair of layouts; that a way exists says nothing
// about the way back.
class Pairs {
 public:
  constexpr void one_way(Formats from, Formats to) {
    for (const F a : from) {
      for (const F b : to) {
        // Layouts are not paired with themselves, so a list can be given on both sides: the nine
        // layouts of rgb8 make 72 pairs.
        if (a != b) direct_[index(a, b)] = true;
      }
    }
  }
  constexpr void both_ways(Formats some, Formats others) {
    one_way(some, others);
    one_way(others, some);
  }
  constexpr bool contains(CscFormat from, CscFormat to) const {
    // kNone equals kCscFormatCount and must be sorted out before indexing: as `to` beside layout 0
    // it would hit the entry of layouts 1 and 0.
    return from != F::kNone && to != F::kNone && direct_[index(from, to)];
  }

 private:
  static constexpr size_t index(CscFormat from, CscFormat to) {
    return static_cast<size_t>(from) * kCscFormatCount + static_cast<size_t>(to);
  }
  std::array<bool, size_t{kCscFormatCount} * kCscFormatCount> direct_{};
};

constexpr CscFormat next_depth(CscFormat format) {
  // Relies on CscFormat listing the depths of a family one after the other. Inserting a value
  // between them would silently pair the wrong layouts in the loop below.
  return static_cast<CscFormat>(static_cast<uint32_t>(format) + 1);
}

// Evaluated by the compiler, so an index outside the table would be a compile error.
constexpr Pairs kPairs = [] {
  Pairs pairs;
  // Pairs of RGB layouts.
  const Formats rgb8 = {F::kBGRA, F::kARGB, F::kRGBA, F::kBGR4, F::kRGB3,
                        F::kBGR3, F::kR555, F::kR565, F::kR24P};
  pairs.one_way(rgb8, rgb8);
  pairs.both_ways({F::kR24P}, {F::kB32F});
  pairs.both_ways({F::kR30P}, {F::kAR10, F::kAB10, F::kDPX10});
  pairs.both_ways({F::kR48P}, {F::kB64A, F::kARGB64BE});
  // Pairs of Y'CbCr layouts.
  const Formats ycc_444 = {F::kVUYA, F::kAYUV, F::kI444};
  const Formats ycc_422 = {F::kUYVY, F::kYUY2, F::kYVYU, F::kVYUY, F::kI422};
  const Formats ycc_411 = {F::kY41P, F::kCLJR, F::k411P};
  for (const Formats& same : {ycc_444, ycc_422, ycc_411}) pairs.one_way(same, same);
  pairs.both_ways({F::kI444}, {F::kY32F, F::kNV24});
  pairs.both_ways({F::kY211}, {F::k211P});
  pairs.both_ways({F::kX410}, {F::kY410});
  pairs.both_ways({F::kX416}, {F::kY416});
  pairs.both_ways({F::kX210}, {F::kY210, F::kV210});
  pairs.both_ways({F::kX216}, {F::kY216, F::kV216, F::kP210, F::kP216});
  pairs.both_ways({F::kI420}, {F::kNV12, F::kNV21});
  pairs.both_ways({F::kX016}, {F::kP010, F::kP016});
  // These three go one way only. They are the pairs for which is_same_memory is true, so the two
  // lists belong together.
  pairs.one_way({F::kY216}, {F::kY210});
  pairs.one_way({F::kP216}, {F::kP210});
  pairs.one_way({F::kP016}, {F::kP010});
  // Pairs of CIE XYZ layouts.
  pairs.both_ways({F::kXYZ8}, {F::kPXY8});
  pairs.both_ways({F::kXYZ12}, {F::kPXY12});
  // Pairs between RGB and Y'CbCr.
  pairs.both_ways({F::kVUYA, F::kAYUV}, {F::kBGRA, F::kARGB});
  pairs.both_ways({F::kI444}, rgb8);
  pairs.both_ways({F::kI444}, {F::kB32F});
  pairs.both_ways({F::kX410}, {F::kDPX10});
  // Pairs with CIE XYZ on one side.
  pairs.one_way({F::kXYZ8}, {F::kBGRA, F::kBGR3, F::kBGR4, F::kR24P});
  pairs.one_way({F::kPXY8}, {F::kBGRA, F::kARGB, F::kBGR4, F::kBGR3, F::kR555, F::kR565, F::kR24P, F::kB32F});
  pairs.one_way({F::kPXY10}, {F::kDPX10});
  pairs.one_way({F::kBGR3, F::kR24P}, {F::kXYZ8});
  pairs.one_way({F::kBGRA, F::kARGB, F::kBGR4, F::kRGB3, F::kBGR3, F::kR555, F::kR565, F::kR24P, F::kB32F},
                {F::kPXY8});
  pairs.both_ways({F::kI444}, {F::kXYZ8});
  pairs.one_way({F::kVUYA}, {F::kXYZ8});
  pairs.both_ways({F::kVUYA, F::kAYUV, F::kI444, F::kY32F}, {F::kPXY8});
  // Families with a layout for each depth: the layouts of one depth are converted directly.
  F grey = F::kGRAY, ycc422 = F::kI422, ycc444 = F::kI444, rgb = F::kR24P, xyz = F::kPXY8;
  pairs.both_ways({grey}, {ycc422});
  for (int depth = 9; depth <= 16; depth++) {
    // The families advance before they are paired, so the first pass joins the layouts of 9 bits.
    // Those of 8 bits are paired above.
    for (F* family : {&grey, &ycc422, &ycc444, &rgb, &xyz}) *family = next_depth(*family);
    pairs.both_ways({grey}, {ycc422});
    pairs.both_ways({ycc444}, {rgb, xyz});
    pairs.both_ways({rgb}, {xyz});
  }
  return pairs;
}();

// A row's tail takes the steps of the main part, unless it is given its own.
void set_steps(Conversion& conversion, uint8_t main_pixels, std::initializer_list<ConversionStep> main,
               std::initializer_list<ConversionStep> tail = {}) {
  conversion.main_pixels = main_pixels;
  // Copying leaves the remaining entries as they were, so the conversion must be fresh, with kEnd
  // in all of them. The longest list here has nine steps, which leaves one kEnd at the end.
  std::ranges::copy(main, conversion.main);
  std::ranges::copy(tail.size() != 0 ? tail : main, conversion.tail);
}

void change_standard(Conversion& c, bool in_float, bool deep) {
  if (in_float) return set_steps(c, 8, {S::kToCentredReals, S::kMix, S::kToYccCodes});
  set_steps(c, 1, {deep ? S::kChangeStandardDeep : S::kChangeStandard});
}

void stay_in_model(Conversion& c) {
  // Main part and tail round differently: a scaled value of 99.6 becomes 100 in the main part and
  // 99 in the tail.
  if (c.from == F::kB32F) return set_steps(c, 4, {S::kScale, S::kToCodes}, {S::kScale, S::kCutToCodes});
  if (c.to == F::kB32F) return set_steps(c, 1, {S::kToReals, S::kDivideBy255});
  if (c.from == F::kY32F) return set_steps(c, 1, {S::kLevelsToCodes});
  if (c.to == F::kY32F) return set_steps(c, 1, {S::kToLevels});
  // Without steps the samples just change places.
  set_steps(c, 1, {});
}

void rgb_to_ycc(Conversion& c, bool in_float, bool deep) {
  if (c.from == F::kB32F) {
    // The floats become whole codes before luma and chroma are computed from them, so RGB is
    // rounded here as well as the result.
    return set_steps(c, 4, {S::kScale, S::kToCodes, S::kToReals, S::kRgbToYccReals, S::kToYccCodes});
  }
  if (in_float) return set_steps(c, 4, {S::kToReals, S::kRgbToYccReals, S::kToYccCodes});
  set_steps(c, 1, {deep ? S::kRgbToYccDeep : S::kRgbToYcc});
}

void ycc_to_rgb(Conversion& c, bool in_float, bool deep) {
  if (c.to == F::kB32F) {
    // No step to codes follows that could limit the values, so kBound does it while they are still
    // on the scale of codes.
    return set_steps(c, 4, {S::kToCentredReals, S::kYccToRgbReals, S::kBound, S::kDivideBy255});
  }
  if (in_float) return set_steps(c, 4, {S::kToCentredReals, S::kYccToRgbReals, S::kToCodes});
  set_steps(c, 1, {deep ? S::kYccToRgbDeep : S::kYccToRgb});
}

// There is no choice of fixed point here: codes are decoded to linear light, mixed, and encoded
// again through tables of reals. For kB32F the encoded reals are the result already.
void xyz_to_rgb(Conversion& c) {
  if (c.to == F::kB32F) return set_steps(c, 4, {S::kDecode, S::kMix, S::kToIndices, S::kEncode});
  set_steps(c, 4, {S::kDecode, S::kMix, S::kToIndices, S::kEncode, S::kToCodes});
}

void xyz_to_ycc(Conversion& c, bool in_float, bool deep) {
  if (deep) {
    // The main part scales the encoded fractions before the matrix and rounds to codes after it.
    // The tail applies the matrix to the fractions and scales them in its last step, so equal
    // pixels may round differently in the two.
    return set_steps(
        c, 4, {S::kDecode, S::kMix, S::kToIndices, S::kEncode, S::kScale, S::kRgbToYccReals, S::kToYccCodes},
        {S::kDecode, S::kMix, S::kToIndices, S::kEncode, S::kRgbToYccReals, S::kFractionToYccCodes});
  }
  const bool to_reals = c.to == F::kY32F;
  if (in_float) {
    return set_steps(c, 4,
                     {S::kDecode, S::kMix, S::kToIndices, S::kEncode, S::kRgbToYccReals,
                      to_reals ? S::kBoundYccFraction : S::kFractionToYccCodes});
  }
  // Only the way from XYZ to RGB codes is in reals here; luma and chroma follow in fixed point.
  // For integer layouts the last entry is kEnd, which adds no step.
  set_steps(c, 16,
            {S::kDecode, S::kMix, S::kToIndices, S::kEncode, S::kToCodes, S::kRgbToYcc,
             to_reals ? S::kToYccFraction : S::kEnd});
}

void rgb_to_xyz(Conversion& c, bool in_float) {
  if (in_float && c.from == F::kB32F) {
    // Floats can't index `decoded` as codes do. They are turned into indices of `linear` first,
    // and meet the other way at kMix.
    return set_steps(
        c, 4, {S::kScale, S::kToIndices, S::kLinearise, S::kMix, S::kToHighIndices, S::kEncode, S::kToCodes});
  }
  // Mixing to XYZ can give a Z above the luminance of white, so the indices may run past 65535, up
  // to the end of the tables at 71501.
  if (in_float) return set_steps(c, 4, {S::kDecode, S::kMix, S::kToHighIndices, S::kEncode, S::kToCodes});
  if (c.from == F::kB32F) return set_steps(c, 8, {S::kScale, S::kToCodes, S::kRgbToXyz});
  set_steps(c, 1, {S::kRgbToXyz});
}

void ycc_to_xyz(Conversion& c, bool in_float) {
  const bool from_reals = c.from == F::kY32F;
  if (in_float && from_reals) {
    return set_steps(c, 4,
                     {S::kYccToRgbReals, S::kScale, S::kToIndices, S::kLinearise, S::kMix, S::kToHighIndices,
                      S::kEncode, S::kToCodes});
  }
  if (in_float) {
    return set_steps(c, 4,
                     {S::kToCentredReals, S::kYccToRgbReals, S::kScale, S::kToIndices, S::kLinearise, S::kMix,
                      S::kToHighIndices, S::kEncode, S::kToCodes});
  }
  // The fixed-point ways pass through RGB codes, where values are rounded once more than in the
  // float ways.
  if (from_reals) return set_steps(c, 16, {S::kFloatToYccCodes, S::kYccToRgb, S::kRgbToXyz});
  set_steps(c, 1, {S::kYccToRgb, S::kRgbToXyz});
}

}  // namespace

bool is_direct_pair(CscFormat from, CscFormat to) {
  return kPairs.contains(from, to);
}

bool is_same_memory(CscFormat from, CscFormat to) {
  // The order of the arguments matters: a 16-bit layout may be taken for the 10-bit one, but not
  // the reverse.
  return (from == F::kY216 && to == F::kY210) || (from == F::kP216 && to == F::kP210) ||
         (from == F::kP016 && to == F::kP010);
}

void choose_steps(Conversion& conversion, bool in_float) {
  const CscFormatInfo& from = csc_format_info(conversion.from);
  const CscModel to = csc_format_info(conversion.to).model;
  const bool deep = from.depth > 8;
  // Must come before the comparison of models, which are equal here too and would lead to a list
  // without steps.
  if (conversion.from == conversion.to) return change_standard(conversion, in_float, deep);
  if (from.model == to) return stay_in_model(conversion);
  switch (from.model) {
    case CscModel::kYcc:
      // Deep Y'CbCr goes to XYZ in float whatever the caller asks, since the fixed-point list has
      // just the steps for 8 bits.
      return to == CscModel::kRgb ? ycc_to_rgb(conversion, in_float, deep)
                                  : ycc_to_xyz(conversion, in_float || deep);
    case CscModel::kRgb:
      return to == CscModel::kYcc ? rgb_to_ycc(conversion, in_float, deep) : rgb_to_xyz(conversion, in_float);
    case CscModel::kXyz:
      return to == CscModel::kRgb ? xyz_to_rgb(conversion) : xyz_to_ycc(conversion, in_float, deep);
  }
}

}  // namespace h264out
