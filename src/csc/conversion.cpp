/*
 * Turns a planned stage into the Conversion that a row kernel works from: formats, units per
 * plane, steps and numbers. make() describes the rows and chooses the steps before set_numbers()
 * derives the constants from the component states on both sides. Changes of standard and changes
 * within one colour model return early from there. Stages that touch CIE XYZ go on to a function
 * of their own, which reads limits and scales that set_numbers() has already stored, so that order
 * matters.
 */
#include "csc/conversion.h"

#include <algorithm>

#include "csc/colour.h"
#include "csc/pairs.h"

namespace h264out {
namespace {

// Fills `units` from its first entry on, even where the planes of the stage don't begin with plane
// 0.
void set_units(RowUnit units[3], const PlannedStage& planned, const PictureState& picture) {
  const CscFormatInfo& info = csc_format_info(picture.format);
  // The length of a row counts samples of luma, or of chroma where only chroma is converted.
  const uint32_t pixels = is_for_chroma_alone(planned) ? info.chroma_h : info.luma_h;
  const PlaneSpan planes = planes_of(planned, picture);
  for (uint32_t plane = planes.first; plane < planes.end; plane++) {
    // A unit that covers 2 pixels counts as 2 samples where luma_h is 1, but as 1 where chroma
    // with a chroma_h of 2 is converted alone. The lower bound of 1 keeps the division from giving
    // 0.
    const CscFormatInfo::Unit unit = info.unit(plane);
    *units++ = {unit.bytes, static_cast<uint8_t>(std::max(1u, unit.pixels / pixels))};
  }
}

}  // namespace

Conversion ConversionMaker::make(const PlannedStage& planned) const {
  const bool in_float = (options.option_bits & kCscOptionFloat) != 0;
  Conversion conversion;
  conversion.from = planned.before.format;
  conversion.to = planned.after.format;
  conversion.chroma = is_for_chroma_alone(planned);
  set_units(conversion.from_unit, planned, planned.before);
  set_units(conversion.to_unit, planned, planned.after);
  conversion.largest = static_cast<uint16_t>(planned.before.components[0].largest_code());
  choose_steps(conversion, in_float);
  // This has to follow choose_steps(), so that the main part is empty whatever was chosen there;
  // whole rows are then rounded as their ends are.
  if ((options.option_bits & kCscOptionNoSse2) != 0) conversion.main_pixels = 0;
  set_numbers(conversion.numbers, planned, in_float);
  return conversion;
}

void ConversionMaker::set_numbers(ConversionNumbers& numbers, const PlannedStage& planned,
                                  bool in_float) const {
  const PictureState& before = planned.before;
  const PictureState& after = planned.after;
  const ComponentState& luma = after.components[0];
  const ComponentState& chroma = after.components[1];
  const bool deep = luma.has_words();
  const int32_t largest = luma.largest_code();
  // The middle code, 128 for 8 bits, around which chroma lies.
  numbers.centre = 1 << (luma.depth - 1);
  numbers.ycc_low = static_cast<int32_t>(luma.black);
  numbers.luma_high = static_cast<int32_t>(luma.white);
  numbers.chroma_high = static_cast<int32_t>(chroma.white);
  numbers.rgb_high = largest;
  numbers.scale = numbers.tail_scale = static_cast<float>(largest);
  if (planned.kind == StageKind::kChangeStandard) {
    // No component of RGB is centred on a middle code, so nothing may be taken off or added around
    // the matrix.
    if (after.model == CscModel::kRgb) numbers.centre = 0;
    return set_standard_change(numbers, source, destination, after.model, deep);
  }
  // Only range or depth changes here, so black and span are enough. Chroma limits of 16 and 240
  // give a centre of 128 and a span of 224.
  if (before.model == after.model) {
    numbers.luma_black = static_cast<float>(luma.black);
    numbers.luma_span = static_cast<float>(luma.white - luma.black);
    numbers.chroma_centre = static_cast<float>(chroma.black + chroma.white) / 2;
    numbers.chroma_span = static_cast<float>(chroma.white - chroma.black);
    return;
  }
  if (after.model == CscModel::kYcc) {
    numbers.to_ycc = rgb_to_ycc_numbers(source, destination, deep);
  }
  if (before.model == CscModel::kYcc) {
    numbers.to_rgb = ycc_to_rgb_numbers(source, destination, deep);
  }
  // Narrows the full range set above to that of the destination. set_numbers_from_xyz() reads both
  // limits, so they are stored before it is called.
  if (after.model == CscModel::kRgb) {
    numbers.rgb_low = static_cast<int32_t>(luma.black);
    numbers.rgb_high = static_cast<int32_t>(luma.white);
  }
  if (before.model == CscModel::kXyz) set_numbers_from_xyz(numbers, planned, in_float);
  if (after.model == CscModel::kXyz) set_numbers_to_xyz(numbers, planned, in_float);
}

// CIE XYZ becomes linear light, then RGB, and then perhaps Y'CbCr.
void ConversionMaker::set_numbers_from_xyz(ConversionNumbers& numbers, const PlannedStage& planned,
                                           bool in_float) const {
  const ComponentState& before = planned.before.components[0];
  const auto largest = static_cast<float>(before.largest_code());
  const bool to_ycc = planned.after.model == CscModel::kYcc;
  // Decides whether the table of encoded RGB yields codes or reals from 0 to 1. On the way to
  // Y'CbCr it yields codes only in fixed point with samples of up to 8 bits; for RGB it does so
  // unless the result is float.
  const bool to_codes = to_ycc ? !in_float && !before.has_words() : planned.after.format != CscFormat::kB32F;
  const float scale = to_codes ? largest : 1;
  // RGB has the full range where it is only a step on the way to Y'CbCr.
  const float low = to_ycc ? 0 : static_cast<float>(numbers.rgb_low);
  const float high = to_ycc ? largest : static_cast<float>(numbers.rgb_high);
  set_xyz_to_rgb(numbers);
  numbers.decoded = tables.xyz_to_linear(before.depth, white());
  // The limits are brought to the scale of the table: for Y'CbCr made from reals, a `high` of 255
  // with a `largest` of 255 becomes 1.
  numbers.encoded =
      tables.linear_to_rgb(scale, low * scale / largest, high * scale / largest, options.gamma22);
}

void ConversionMaker::set_numbers_to_xyz(ConversionNumbers& numbers, const PlannedStage& planned,
                                         bool in_float) const {
  const uint32_t depth = planned.after.components[0].depth;
  const bool from_ycc = planned.before.model == CscModel::kYcc;
  const bool from_reals =
      planned.before.format == CscFormat::kB32F || planned.before.format == CscFormat::kY32F;
  set_rgb_to_xyz(numbers);
  // Fixed point needs just two tables. Y'CbCr with more than 8 bits takes the float path below
  // even if float wasn't asked for.
  if (!in_float && !(from_ycc && depth > 8)) {
    numbers.fixed_linear = tables.rgb_to_linear_fixed(1u << depth, options.gamma22);
    numbers.fixed_encoded = tables.linear_to_xyz_fixed(depth, white());
    return;
  }
  numbers.encoded = tables.linear_to_xyz(depth, white());
  if (!from_ycc && !from_reals) {
    numbers.decoded = tables.rgb_to_linear(1u << depth, options.gamma22);
    return;
  }
  // Here RGB is computed or real rather than a code, so it is first scaled to 0 to 65535 to find
  // its place in a table of 65536 steps.
  numbers.linear = tables.rgb_to_linear(65536, options.gamma22);
  // numbers.scale still holds the largest code when it is read: 10 bits give 65535 / 1023, about
  // 64.06. Reals reach 1 and take 65535 itself.
  numbers.scale = numbers.tail_scale = from_reals ? 65535 : 65535 / numbers.scale;
  // 65535 / 255 is 257, but the main part of 8-bit rows takes 256.
  if (!from_reals && depth == 8) numbers.scale = 256;
}

}  // namespace h264out
