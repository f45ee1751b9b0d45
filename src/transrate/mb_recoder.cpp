/*
 * Turns the levels of macroblocks into samples, and codes macroblocks anew at a coarser QP or to
 * bring the output back to the input. After begin_picture and begin_slice, each macroblock goes
 * through rebuild or recode, which first set up its place, levels and neighbours in
 * begin_macroblock. recode decodes the input, then either measures the drift of the output with
 * the old levels or goes straight to new ones, and stores what it chooses. Intra prediction reads
 * neighbours back from the planes, so macroblocks must come in decoding order and before the loop
 * filter.
 */
#include "transrate/mb_recoder.h"

#include <emmintrin.h>

#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <utility>

#include "h264/mbaff_neighbours.h"
#include "transrate/dc_levels.h"
#include "transrate/requantise.h"

namespace h264out {
namespace {

// Column and row of a 4x4 block by decoding order.
constexpr int block_x(int i) {
  return decoded_block(i) & 3;
}
constexpr int block_y(int i) {
  return decoded_block(i) >> 2;
}

// Where a block begins in the luma samples of the macroblock.
template <int N>
constexpr int block_offset(int i) {
  return N == 4 ? 64 * block_y(i) + 4 * block_x(i) : 128 * (i / 2) + 8 * (i % 2);
}

// `count` is a multiple of 16.
bool any_level(const int16_t* levels, int count) {
  __m128i all = {};
  for (int i = 0; i < count; i += 8)
    all = _mm_or_si128(all, _mm_loadu_si128(reinterpret_cast<const __m128i*>(levels + i)));
  return _mm_movemask_epi8(_mm_cmpeq_epi8(all, __m128i{})) != 0xffff;
}

// Damaged streams may predict from neighbours that constrained intra prediction hides. Such samples count as
// the middle of their range.
template <class Pixel>
void fill_hidden(IntraEdge<Pixel>& edge, uint32_t available, int max) {
  Pixel* const corner = &edge.corner();
  const auto middle = static_cast<Pixel>((max + 1) / 2);
  if ((available & kEdgeLeft) == 0) std::fill(edge.run, corner, middle);
  if ((available & kEdgeCorner) == 0) *corner = middle;
  if ((available & kEdgeTop) == 0) std::fill(corner + 1, std::end(edge.run), middle);
}

uint32_t sum_of_sizes(const int16_t* levels, int count) {
  uint32_t sum = 0;
  for (int i = 0; i < count; ++i) sum += static_cast<uint32_t>(std::abs(levels[i]));
  return sum;
}

}  // namespace

template <class Pixel>
void MbRecoder<Pixel>::begin_picture(StreamPicture& picture) {
  picture_ = &picture;
  for (const PlaneSet set : {kInputPlanes, kOutputPlanes})
    for (int c = 0; c < 3; ++c)
      planes_[set][c] = pool_.template plane<Pixel>(picture.frame->planes, set, c, picture.structure);
}

template <class Pixel>
void MbRecoder<Pixel>::begin_slice(const StreamSlice& slice, const ScaleTables& scales,
                                   const RecodeRules& rules) {
  // The tables are kept by address and must outlive the slice, while the rules are copied.
  scales_ = &scales;
  rules_ = rules;
  constrained_intra_ = slice.pic->constrained_intra_pred_flag;
  chroma_format_ = slice.seq->chroma_format_idc;
  max_[0] = (1 << (slice.seq->bit_depth_luma_minus8 + 8)) - 1;
  max_[1] = (1 << (slice.seq->bit_depth_chroma_minus8 + 8)) - 1;
  const SliceType type = slice.header.slice_type;
  first_whole_type_ = type == kSliceI ? 1 : type == kSliceP ? 7 : 24;
  inter_.begin_slice(*picture_, slice);
}

// --- The macroblock and its neighbours

template <class Pixel>
void MbRecoder<Pixel>::begin_macroblock(int32_t address) {
  address_ = address;
  mb_ = &picture_->mbs[static_cast<size_t>(address)];
  levels_ = &picture_->levels[static_cast<size_t>(address)];
  const int32_t cell = picture_->mbaff ? address / 2 : address, bottom = picture_->mbaff ? address % 2 : 0;
  const int32_t column = cell % picture_->width, row = cell / picture_->width;
  const bool field = picture_->mbaff && is(kMbField);
  // The first line in the picture, and in the field for a field macroblock of a frame.
  const int32_t line = !picture_->mbaff ? 16 * row : field ? 32 * row + bottom : 32 * row + 16 * bottom;
  place_ = {16 * column, field ? 16 * row : line, field, field ? bottom != 0 : picture_->is_bottom()};
  const int32_t chroma_line = chroma_format_ == kChroma422 ? line : field ? 16 * row + bottom : line / 2;
  for (const PlaneSet set : {kInputPlanes, kOutputPlanes}) {
    const auto& planes = planes_[set];
    Target& target = target_[set];
    for (int c = 0; c < 3; ++c)
      target.first[c] =
          planes[c].first + (c == 0 ? line : chroma_line) * planes[c].stride + (c == 0 ? 16 : 8) * column;
    // Field macroblocks of a frame use every second line. In field pictures the stride is doubled
    // already, and `field` is false.
    for (int c = 0; c < 2; ++c) target.step[c] = planes[c].stride << field;
  }
  if (is(kMbIntra)) find_intra_neighbours();
}

// Whether intra prediction may use the macroblock that holds a luma sample beside the current one.
template <class Pixel>
bool MbRecoder<Pixel>::usable(int x, int y) const {
  const int32_t width = picture_->width;
  const bool left = x < 0, above = y < 0;
  const bool right = x >= 16;
  int32_t at;
  if (!picture_->mbaff) {
    const uint32_t flag = !above ? kMbHasA : left ? kMbHasD : right ? kMbHasC : kMbHasB;
    if (!is(flag)) return false;
    at = address_ - left + right - (above ? width : 0);
  } else {
    using h264::MbaffPair;
    const bool bottom = address_ % 2 != 0;
    const int32_t top = address_ & ~1;
    const MbaffPair which = h264::mbaff_pair(place_.mbaff_field, bottom, x, y, 16, 16);
    if (which == MbaffPair::none) return false;
    static constexpr uint32_t kFlags[] = {0, kMbHasA, kMbHasB, kMbHasC, kMbHasD};
    const int32_t pairs[] = {top, top - 2, top - 2 * width, top - 2 * width + 2, top - 2 * width - 2};
    // This must come before the lookup in mbs, as the address of a pair outside the picture can be
    // negative.
    if (which != MbaffPair::current && !is(kFlags[static_cast<int>(which)])) return false;
    const int32_t pair = pairs[static_cast<int>(which)];
    const bool pair_field = (picture_->mbs[static_cast<size_t>(pair)].flags & kMbField) != 0;
    at = pair + h264::mbaff_location(place_.mbaff_field, bottom, pair_field, which, y, 16).bottom;
  }
  return !constrained_intra_ || (picture_->mbs[static_cast<size_t>(at)].flags & kMbIntra) != 0;
}

template <class Pixel>
void MbRecoder<Pixel>::find_intra_neighbours() {
  around_ = {};
  if (usable(0, -1)) around_.parts |= kEdgeTop;
  if (usable(-1, -1)) around_.parts |= kEdgeCorner;
  // If one of two neighbouring pairs is coded as fields and the other one as frames, the lines to the left
  // belong to both macroblocks of their pair: in turn if it is a field pair, and half by half if it is a
  // frame pair.
  bool upper = usable(-1, 0), lower = upper;
  if (picture_->mbaff) {
    lower = usable(-1, 15);
    if (!place_.mbaff_field) upper = lower = upper && lower && usable(-1, 1);
  }
  if (upper) around_.parts |= kEdgeLeftUpper;
  if (lower) around_.parts |= kEdgeLeftLower;
  around_.above_right = usable(16, -1);
}

// --- Prediction

template <class Pixel>
void MbRecoder<Pixel>::predict(PlaneSet set) {
  // For inter macroblocks, this one call has to supply luma and chroma. For I_NxN, only chroma is
  // predicted here, since each luma block needs the finished samples of those before it.
  if (!is(kMbIntra))
    return inter_.predict(place_, picture_->parts[static_cast<size_t>(address_)], set, prediction_[set]);
  if (is(kMbI16x16)) predict_whole_intra(set);
  predict_chroma_intra(set);
}

template <class Pixel>
void MbRecoder<Pixel>::predict_whole_intra(PlaneSet set) {
  IntraEdge<Pixel> edge;
  // The edge consists of what store has written for the neighbours in the same set, so the loop
  // filter must not have changed them yet.
  load_edge(target_[set].first[0], target_[set].step[0], 16, 16, around_.parts, edge);
  if (constrained_intra_) fill_hidden(edge, around_.parts, max_[0]);
  const int mode = (mb_->mb_type - first_whole_type_) % 4;  // Table 7-11
  residual_.predict_16x16(prediction_[set].plane[0], mode, edge, around_.parts, max_[0]);
}

template <class Pixel>
void MbRecoder<Pixel>::predict_chroma_intra(PlaneSet set) {
  for (int c = 1; c < 3; ++c) {
    IntraEdge<Pixel> edge;
    load_edge(target_[set].first[c], target_[set].step[1], 8, chroma_rows(), around_.parts, edge);
    if (constrained_intra_) fill_hidden(edge, around_.parts, max_[1]);
    residual_.predict_chroma[chroma_format_ - 1](prediction_[set].plane[c], mb_->chroma_pred_mode, edge,
                                                 around_.parts, max_[1]);
  }
}

// --- From levels to samples

// Sets luma levels that the stream has left out to 0. Until then they are not defined (see MbLevels).
template <class Pixel>
void MbRecoder<Pixel>::complete_levels() {
  // Later steps read all luma levels without asking cbp again. A cbp of 5 keeps quadrants 0 and 2
  // and clears the 64 levels each of 1 and 3. Chroma isn't cleared: coded_bits tell there what may
  // be read.
  if ((mb_->coded_bits[0] & 1) == 0) std::memset(levels_->luma_dc, 0, sizeof(levels_->luma_dc));
  for (int q = 0; q < 4; ++q)
    if ((mb_->cbp >> q & 1) == 0) std::memset(levels_->luma + 64 * q, 0, 64 * sizeof(int16_t));
}

template <class Pixel>
void MbRecoder<Pixel>::rebuild_luma(Pixel* dst, const Pixel* pred, const MbLevels& levels,
                                    const MbScales& scales) {
  int32_t dc[16] = {};
  bool any_dc = false;
  if (is(kMbI16x16)) {
    any_dc = any_level(levels.luma_dc, 16);
    if (any_dc) scale_luma_dc(dc, levels.luma_dc, is(kMbField), scales.luma_dc, sizeof(Pixel) > 1);
  }
  if (is(kMbTransform8x8)) {
    // Samples stand 16 to a row and levels 64 to a block, so 128 is both eight rows and two 8x8
    // blocks, and one offset serves for samples and levels.
    for (int at = 0; at < 256; at += 128) {
      if (any_level(levels.luma + at, 128))
        residual_.rebuild[kLumaHalf](dst + at, pred + at, levels.luma + at, nullptr, scales.luma8x8, max_[0]);
      else
        std::copy_n(pred + at, 128, dst + at);
    }
    return;
  }
  for (int q = 0; q < 4; ++q) {
    const int at = q / 2 * 128 + q % 2 * 8;
    // The transform spreads a DC level over all 16 blocks, so if there are any, no quadrant may be
    // skipped even if its own levels are zero.
    if (any_dc || any_level(levels.luma + 64 * q, 64))
      residual_.rebuild[kLumaQuadrant](dst + at, pred + at, levels.luma + 64 * q,
                                       any_dc ? dc + 4 * q : nullptr, scales.luma4x4, max_[0]);
    else
      pixel_.copy.strided[kWidth8](dst + at, pred + at, 16, 16, 8);
  }
}

template <class Pixel>
void MbRecoder<Pixel>::rebuild_chroma(int c, Pixel* dst, const Pixel* pred, const MbLevels& levels,
                                      bool any_dc, bool any_ac, const MbScales& scales) {
  // Takes the place of chroma levels that the stream has left out, as their memory isn't defined
  // then.
  static constexpr int16_t kNoLevels[64] = {};
  int32_t dc[8] = {};
  if (any_dc) scale_chroma_dc(dc, levels.chroma_dc[c], chroma_format_, scales.chroma_dc[c]);
  for (int half = 0; half < chroma_format_; ++half) {
    if (!any_dc && !any_ac) {
      std::copy_n(pred + 64 * half, 64, dst + 64 * half);
      continue;
    }
    residual_.rebuild[kChromaQuadrant](dst + 64 * half, pred + 64 * half,
                                       any_ac ? levels.chroma[c][4 * half] : kNoLevels, dc + 4 * half,
                                       scales.chroma[c], max_[1]);
  }
}

template <class Pixel>
template <int N>
void MbRecoder<Pixel>::predict_block(PlaneSet set, int i, const Pixel* recon, Pixel* prediction) {
  const int x = N == 4 ? block_x(i) : i % 2, y = N == 4 ? block_y(i) : i / 2;
  IntraEdge<Pixel> edge;
  const uint32_t available =
      load_block_edge<N>(target_[set].first[0], target_[set].step[0], around_, recon, x, y, edge);
  if (constrained_intra_) fill_hidden(edge, available, max_[0]);
  // Modes are stored by 4x4 block, so 8x8 block 1, at x = 1, reads the mode in column 1 * 8 / 4 =
  // 2.
  const int mode = mb_->intra_mode[block_index(x * N / 4, y * N / 4)];
  (N == 4 ? residual_.predict_4x4 : residual_.predict_8x8)(prediction, mode, edge, available, max_[0]);
}

// Rebuilds the luma of an I_NxN macroblock, in which each block is predicted from those before it.
template <class Pixel>
template <int N>
void MbRecoder<Pixel>::rebuild_blocks(PlaneSet set, const MbScales& scales) {
  constexpr int kSize = N * N;
  Pixel* const recon = samples_[set].plane[0];
  for (int i = 0; i < 256 / kSize; ++i) {
    alignas(64) Pixel prediction[kSize];
    predict_block<N>(set, i, recon, prediction);
    finish_block<N>(recon + block_offset<N>(i), prediction, levels_->luma + kSize * i, scales);
  }
}

template <class Pixel>
template <int N>
void MbRecoder<Pixel>::finish_block(Pixel* dst, const Pixel* prediction, const int16_t* levels,
                                    const MbScales& scales) {
  if (any_level(levels, N * N))
    return residual_.rebuild[N == 4 ? kBlock4x4 : kBlock8x8](
        dst, prediction, levels, nullptr, N == 4 ? scales.luma4x4 : scales.luma8x8, max_[0]);
  // Without levels, the prediction is the result. It is packed with N samples to a row while `dst`
  // has 16, so it is copied by rows.
  for (int y = 0; y < N; ++y) std::copy_n(prediction + N * y, N, dst + 16 * y);
}

template <class Pixel>
void MbRecoder<Pixel>::rebuild_from_levels(PlaneSet set, const MbScales& scales) {
  predict(set);
  MbSamples<Pixel>& out = samples_[set];
  if (!is(kMbINxN))
    rebuild_luma(out.plane[0], prediction_[set].plane[0], *levels_, scales);
  else if (is(kMbTransform8x8))
    rebuild_blocks<8>(set, scales);
  else
    rebuild_blocks<4>(set, scales);
  // Bit 0 of a chroma component's coded_bits stands for its DC levels and the bits above it for
  // the blocks' other levels, so a value of 1 means DC alone.
  for (int c = 0; c < 2; ++c)
    rebuild_chroma(c, out.plane[c + 1], prediction_[set].plane[c + 1], *levels_,
                   (mb_->coded_bits[c + 1] & 1) != 0, mb_->coded_bits[c + 1] > 1, scales);
}

template <class Pixel>
void MbRecoder<Pixel>::store(PlaneSet set, const MbSamples<Pixel>& samples) {
  const Target& target = target_[set];
  pixel_.copy.strided[kWidth16](target.first[0], samples.plane[0], target.step[0], 16, 16);
  for (int c = 1; c < 3; ++c)
    pixel_.copy.strided[kWidth8](target.first[c], samples.plane[c], target.step[1], 8, chroma_rows());
}

template <class Pixel>
void MbRecoder<Pixel>::rebuild(int32_t address, PlaneSet set) {
  begin_macroblock(address);
  if (is(kMbIPcm)) {
    place_samples();
  } else {
    complete_levels();
    rebuild_from_levels(set, scales_->at(mb_->qp, is(kMbIntra)));
  }
  store(set, samples_[set]);
}

// Takes the samples of an I_PCM macroblock as they were sent.
template <class Pixel>
void MbRecoder<Pixel>::place_samples() {
  // For I_PCM, the level arrays hold the samples themselves, row by row. Both sets get them,
  // whichever the caller stores.
  for (MbSamples<Pixel>& samples : samples_) {
    std::copy_n(levels_->luma, 256, samples.plane[0]);
    for (int c = 0; c < 2; ++c) std::copy_n(levels_->chroma[c][0], 8 * chroma_rows(), samples.plane[c + 1]);
  }
}

// --- From samples to levels

template <class Pixel>
void MbRecoder<Pixel>::code_luma(const MbScales& scales) {
  // The source is the decoded input, but the prediction is the output's own. Their difference
  // includes the drift so far, so coding it takes the drift out again as far as the quantiser
  // allows.
  const Pixel *const src = samples_[kInputPlanes].plane[0], *const pred = prediction_[kOutputPlanes].plane[0];
  if (is(kMbTransform8x8)) {
    for (int at = 0; at < 256; at += 128)
      residual_.transform[kLumaHalf](coefficients_ + at, src + at, pred + at);
    residual_.divide[1](trial_levels_.luma, coefficients_, 4, scales.luma8x8);
  } else {
    for (int q = 0; q < 4; ++q) {
      const int at = q / 2 * 128 + q % 2 * 8;
      residual_.transform[kLumaQuadrant](coefficients_ + 64 * q, src + at, pred + at);
    }
    if (is(kMbI16x16)) {
      int32_t dc[16];
      // Takes the first coefficient out of each block and leaves 0 there, so that divide makes no
      // level of it: DC levels are sent apart.
      for (int i = 0; i < 16; ++i) dc[i] = std::exchange(coefficients_[16 * i], 0);
      find_luma_dc(trial_levels_.luma_dc, dc, is(kMbField), scales.luma_dc, rules_.max_level);
    }
    residual_.divide[0](trial_levels_.luma, coefficients_, 16, scales.luma4x4);
  }
  rebuild_luma(trial_.plane[0], pred, trial_levels_, scales);
}

template <class Pixel>
void MbRecoder<Pixel>::code_chroma(int c, const MbScales& scales) {
  const Pixel* const src = samples_[kInputPlanes].plane[c + 1];
  const Pixel* const pred = prediction_[kOutputPlanes].plane[c + 1];
  const int blocks = 4 * chroma_format_;
  for (int at = 0; at < 16 * blocks; at += 64)
    residual_.transform[kChromaQuadrant](coefficients_ + at, src + at, pred + at);
  int32_t dc[8];
  for (int i = 0; i < blocks; ++i) dc[i] = std::exchange(coefficients_[16 * i], 0);
  find_chroma_dc(trial_levels_.chroma_dc[c], dc, chroma_format_, scales.chroma_dc[c], rules_.max_level);
  residual_.divide[0](trial_levels_.chroma[c][0], coefficients_, blocks, scales.chroma[c]);
  // All chroma levels have just been written, zeros included, so both flags can be set without a
  // test.
  rebuild_chroma(c, trial_.plane[c + 1], pred, trial_levels_, true, true, scales);
}

template <class Pixel>
template <int N>
void MbRecoder<Pixel>::code_blocks(const MbScales& scales) {
  constexpr int kSize = N * N;
  constexpr BlockArea kArea = N == 4 ? kBlock4x4 : kBlock8x8;
  Pixel* const recon = trial_.plane[0];
  for (int i = 0; i < 256 / kSize; ++i) {
    alignas(64) Pixel prediction[kSize];
    // Predicts from the earlier blocks of the trial, as a decoder of the new stream will, and not
    // from those rebuilt with the old levels. Each block must therefore be finished before the
    // next one.
    predict_block<N>(kOutputPlanes, i, recon, prediction);
    int16_t* const levels = trial_levels_.luma + kSize * i;
    residual_.transform[kArea](coefficients_, samples_[kInputPlanes].plane[0] + block_offset<N>(i),
                               prediction);
    residual_.divide[N / 8](levels, coefficients_, 1, N == 4 ? scales.luma4x4 : scales.luma8x8);
    finish_block<N>(recon + block_offset<N>(i), prediction, levels, scales);
  }
}

// Needs prediction_ of the output planes, from predict or rebuild_from_levels, and leaves its
// result in trial_levels_ and trial_. The macroblock's own levels and samples stay as they are, so
// that the caller can still reject the trial.
template <class Pixel>
void MbRecoder<Pixel>::code(const MbScales& scales) {
  if (!is(kMbINxN))
    code_luma(scales);
  else if (is(kMbTransform8x8))
    code_blocks<8>(scales);
  else
    code_blocks<4>(scales);
  for (int c = 0; c < 2; ++c) code_chroma(c, scales);
}

// --- Decisions

// The sum of absolute differences between input and output. Each chroma component counts as much as luma,
// although it has fewer samples.
template <class Pixel>
uint32_t MbRecoder<Pixel>::difference(const MbSamples<Pixel>& output) const {
  const MbSamples<Pixel>& input = samples_[kInputPlanes];
  uint32_t sum = pixel_.sad.packed[kWidth16](output.plane[0], input.plane[0]);
  // The weight evens out the number of samples: 64 * 4 in 4:2:0 and 128 * 2 in 4:2:2 both give the
  // 256 of luma.
  for (int c = 1; c < 3; ++c)
    sum += static_cast<uint32_t>(4 / chroma_format_) *
           pixel_.sad.strided[kWidth8](output.plane[c], input.plane[c], 8, 8, chroma_rows());
  return sum;
}

// The sum of the sizes of all levels. DC levels count as if each block had its own (see luma_dc_size).
template <class Pixel>
uint32_t MbRecoder<Pixel>::size_of(const MbLevels& levels, const uint32_t (&coded)[3]) const {
  uint32_t size = 0;
  if (coded[0] != 0) size += sum_of_sizes(levels.luma, 256);
  if ((coded[0] & 1) != 0) size += luma_dc_size(levels.luma_dc, is(kMbField));
  for (int c = 0; c < 2; ++c) {
    if (coded[c + 1] > 1) size += sum_of_sizes(levels.chroma[c][0], 64);
    if ((coded[c + 1] & 1) != 0) size += chroma_dc_size(levels.chroma_dc[c], chroma_format_);
  }
  return size;
}

// At the same QP, new levels must bring the output nearer to the input, or be smaller without losing much:
// one unit of size is worth 8 of difference.
template <class Pixel>
bool MbRecoder<Pixel>::is_worth_it(uint32_t drift) const {
  const uint32_t limit = static_cast<uint32_t>(rules_.drift_allowance >> 1) + !is(kMbIntra);
  const uint32_t trial = difference(trial_);
  if (trial >= limit) return false;
  // New levels are all defined, so all bits are set to count them. Only the luma DC bit is cleared
  // for macroblocks other than I_16x16, as code writes no such levels for them.
  const uint32_t whole[3] = {is(kMbI16x16) ? ~0u : ~1u, ~0u, ~0u};
  const auto size = static_cast<int64_t>(size_of(trial_levels_, whole));
  const auto old_size = static_cast<int64_t>(size_of(*levels_, mb_->coded_bits));
  if (trial < drift && size - ((drift - trial) >> 3) <= old_size) return true;
  return size < old_size && trial + 8 * (size - old_size) <= drift;
}

// Lowers the QP of an I_16x16 macroblock until the scales accept it, but not below its own QP,
// which isn't tested: asked for 30 with an own QP of 27, it tests 30, 29 and 28 at most.
template <class Pixel>
int MbRecoder<Pixel>::allowed_qp(int qp) const {
  if (!is(kMbI16x16)) return qp;
  while (qp > mb_->qp && !scales_->whole_intra_is_safe(qp)) --qp;
  return qp;
}

// Returns true if the macroblock has taken new levels, and false if it keeps the old ones, which
// may have been limited. Both sets of planes are stored in either case.
template <class Pixel>
bool MbRecoder<Pixel>::recode(int32_t address, int new_qp) {
  begin_macroblock(address);
  if (is(kMbIPcm)) {
    place_samples();
    for (const PlaneSet set : {kInputPlanes, kOutputPlanes}) store(set, samples_[set]);
    return false;
  }
  complete_levels();
  const MbScales& old_scales = scales_->at(mb_->qp, is(kMbIntra));
  rebuild_from_levels(kInputPlanes, old_scales);
  store(kInputPlanes, samples_[kInputPlanes]);
  // This has to wait until the input is rebuilt, which needs the levels as they were sent. If the
  // output is rebuilt from the limited ones below, the loss shows up as drift.
  if (rules_.max_level < kMaxLevel) limit_levels(*levels_, rules_.max_level);

  new_qp = allowed_qp(new_qp);
  const bool coarser = new_qp > mb_->qp;
  uint32_t drift = 0;
  // Luma levels made for the old QP don't fit a coarser one, so new ones are made without
  // measuring drift. A macroblock without luma levels may stay as it is even if a coarser QP is
  // wanted.
  if (coarser && mb_->coded_bits[0] != 0) {
    predict(kOutputPlanes);
  } else {
    rebuild_from_levels(kOutputPlanes, old_scales);
    drift = difference(samples_[kOutputPlanes]);
    // An allowance of 9 is halved to 4, and inter macroblocks get one more, so they pass with a
    // drift of up to 5.
    const uint32_t allowance = static_cast<uint32_t>(rules_.drift_allowance >> 1) + !is(kMbIntra);
    if (is(kMbSkip) || drift <= allowance) {
      store(kOutputPlanes, samples_[kOutputPlanes]);
      return false;
    }
  }
  code(scales_->at(coarser ? new_qp : mb_->qp, is(kMbIntra)));
  if (!coarser && !is_worth_it(drift)) {
    // code has written its samples to trial_, so samples_ still holds the output with the old
    // levels.
    store(kOutputPlanes, samples_[kOutputPlanes]);
    return false;
  }
  store(kOutputPlanes, trial_);
  *levels_ = trial_levels_;
  // 47 is 15 for the four luma quadrants plus 2 * 16 for chroma with DC and AC levels: all of
  // these are defined now, even where they are zero.
  mb_->cbp = 47;
  // The QP never falls. If new_qp is below the old one, the trial was coded at the old one, which
  // the maximum keeps.
  mb_->qp = static_cast<int8_t>(std::max<int>(new_qp, mb_->qp));
  return true;
}

template class MbRecoder<uint8_t>;
template class MbRecoder<uint16_t>;

}  // namespace h264out
