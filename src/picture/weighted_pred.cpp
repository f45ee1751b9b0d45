/*
 * Turns the measured brightness of a picture and its reference into explicit prediction weights,
 * and makes the weighted luma plane that goes with them. Both pictures must have been measured
 * first, because estimate() compares picture.source_stats with reference.stats. It stores the
 * rounded result in picture.weights, and weigh() reads it from there, so a plane can be made again
 * without a new estimate. The sample width is looked up at run time and selects the template that
 * does the work.
 */
#include "picture/weighted_pred.h"

#include <algorithm>
#include <cstdlib>

#include "input/plane_stats.h"
#include "pixel/kernels.h"

namespace h264out {
namespace {

// Returns an offset that a slice header can express: it has steps of 8-bit samples.
int32_t coded_offset(int32_t difference, int depth_minus8) {
  // The difference is rounded to whole 8-bit steps before it is limited. With 10-bit samples, 21
  // becomes 5 steps and comes back as 20.
  return std::clamp(rounded_quotient(difference, 1 << depth_minus8), -128, 127) << depth_minus8;
}

PredWeight coded_luma_weight(const EncoderPicture& picture, const DpbPicture& reference) {
  // A pair of weights may add up to 128 at most (8.4.2.3), and direct macroblocks use any pair.
  const int32_t largest = picture.type == kPictureP ? INT32_MAX : 64;
  const PredWeight exact = luma_weight(picture.source_stats[0], reference.stats[0], largest);
  // A slice header takes luma weights up to 127. This limit matters for P pictures, which are
  // given no other one above.
  return {std::min(exact.weight, 127), coded_offset(exact.offset, picture.params->seq.bit_depth_luma_minus8)};
}

}  // namespace

void WeightEstimator::measure(const Planes& planes, const CodingParams& params, bool field,
                              PlaneStats stats[3]) const {
  if (has_wide_samples(params))
    measure<uint16_t>(planes, params, field, stats);
  else
    measure<uint8_t>(planes, params, field, stats);
}

template <class Pixel>
void WeightEstimator::measure(const Planes& planes, const CodingParams& params, bool field,
                              PlaneStats stats[3]) const {
  const PixelKernels<Pixel>& kernels = pixel_kernels<Pixel>(level_);
  stats[0] = plane_stats(kernels, planes.plane<Pixel>(0), params.luma, field, 4);
  // For monochrome pictures, stats[1] and stats[2] stay as they were.
  for (int c = 1; c < 3 && params.seq.chroma_format_idc != kChroma400; ++c)
    stats[c] = plane_stats(kernels, planes.plane<Pixel>(c), params.chroma, field, 2);
}

void WeightEstimator::estimate(EncoderPicture& picture, int list, int index) const {
  const CodingParams& params = *picture.params;
  const DpbPicture& reference = *picture.refs[picture.is_field()].list[list][index];
  WeightTables& weights = picture.weights;
  const bool fade = picture.source->type_request == kRequestWeighted;
  const PredWeight luma = fade ? coded_luma_weight(picture, reference) : PredWeight{kNeutralWeight, 0};
  weights.luma_weight[list][index] = static_cast<int16_t>(luma.weight);
  weights.luma_offset[list][index] = static_cast<int16_t>(luma.offset);
  // The flag is only raised here, so a single entry that is not neutral marks the tables of the
  // whole picture.
  weights.used |= !is_neutral(luma);
  // This must follow the stores above, since weigh() takes the weight from picture.weights.
  weigh(picture, list, index);

  for (int c = 0; c < 2; ++c) {
    const int shift = params.seq.bit_depth_chroma_minus8;
    const PlaneStats &now = picture.source_stats[c + 1], &then = reference.stats[c + 1];
    // A plane counts as grey if its mean is no further from the middle than its deviation. With
    // 8-bit samples and a deviation of 5, a mean of 131 is grey and one of 140 is not.
    const bool grey = std::abs(now.mean - (128 << shift)) <= now.deviation;
    const bool tinted =
        fade && params.seq.chroma_format_idc != kChroma400 && (has_wide_samples(params) || !grey);
    // Chroma is only shifted, by the difference of the means; its weight stays 1.
    const int32_t offset = tinted ? coded_offset(now.mean - then.mean, shift) : 0;
    weights.chroma_weight[c][list][index] = 1;
    weights.chroma_offset[c][list][index] = static_cast<int16_t>(offset);
    weights.used |= offset != 0;
  }
}

void WeightEstimator::weigh(const EncoderPicture& picture, int list, int index) const {
  const DpbPicture& reference = *picture.refs[picture.is_field()].list[list][index];
  const PredWeight luma = {picture.weights.luma_weight[list][index],
                           picture.weights.luma_offset[list][index]};
  // A neutral weight leaves weighted_y unwritten, so its contents mean nothing for such an entry.
  if (is_neutral(luma)) return;
  if (has_wide_samples(*picture.params))
    weight_plane<uint16_t>(picture, reference, luma);
  else
    weight_plane<uint8_t>(picture, reference, luma);
}

// Makes the weighted luma plane of a reference. The motion search also reads the margins, so they are
// weighted, too.
template <class Pixel>
void WeightEstimator::weight_plane(const EncoderPicture& picture, const DpbPicture& reference,
                                   PredWeight weight) const {
  const CodingParams& params = *picture.params;
  const bool field = picture.is_field();
  const PlaneGeometry& luma = params.luma;
  // The rows of a field are every second row of the frame, hence the doubled step here and the
  // halved height below.
  const ptrdiff_t step = ptrdiff_t{luma.stride} << field;
  const int max = (256 << params.seq.bit_depth_luma_minus8) - 1;
  const Pixel* from = reference.planes.plane<Pixel>(0) - luma.margin;
  Pixel* to = static_cast<Pixel*>(reference.weighted_y) - luma.margin;
  for (int y = -luma.margin; y < (luma.aligned_height >> field) + luma.margin; ++y)
    pixel_kernels<Pixel>(level_).weight_row(to + y * step, from + y * step,
                                            luma.aligned_width + 2 * luma.margin, weight, kWeightShift, max);
}

}  // namespace h264out
