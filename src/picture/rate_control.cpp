/*
 * Picks the rate control for the mode and holds what the modes share: sums over slices, size
 * checks and a model of the decoder's buffer. start_picture returns a QP, slices add their sums,
 * and check_picture_size tells by how many bits the result misses its limits. prepare_next_pass
 * turns such an excess, by its sign, into another QP or filler bits. Sizes are tried on a copy of
 * hrd_; end_picture enters the final one in hrd_ itself.
 */
#include "picture/rate_control.h"

#include <algorithm>
#include <cmath>

#include "picture/average_rate_control.h"
#include "picture/constant_qp_control.h"
#include "picture/intra_rate_control.h"
#include "picture/qp_ratio_control.h"
#include "settings/video_types.h"

namespace h264out {
namespace {

constexpr int32_t kSmallestFiller = 48;  // bits of a filler unit without payload

}  // namespace

Owned<RateControl> RateControl::create(std::shared_ptr<const CodingParams> params, StatsStore* stats,
                                       std::pmr::memory_resource* memory) {
  switch (params->settings.RCMode) {
    case kVariableRate:
    case kConstantRate:
      return make_owned<AverageRateControl>(memory, std::move(params), stats, memory);
    case kQuantiserRatio:
      return make_owned<QpRatioControl>(memory, std::move(params));
    case kIntraSize:
      return make_owned<IntraRateControl>(memory, std::move(params));
    default:
      return make_owned<ConstantQpControl>(memory, std::move(params));
  }
}

// hrd_ is built from params_, as the argument has been moved from by then, so params_ must stay
// declared before hrd_.
RateControl::RateControl(std::shared_ptr<const CodingParams> params)
    : params_(std::move(params)), hrd_(*params_) {}

int32_t RateControl::start_picture(const EncoderPicture& picture, bool replay) {
  started_ = true;
  const SourceFrame& frame = *picture.source;
  // A negative target leaves the earlier one in force.
  if (frame.fullness_target >= 0) hrd_.set_target_fullness(frame.fullness_target);
  hrd_.set_frames_left(frame.more_follow ? INT32_MAX : 1 + static_cast<int32_t>(frame.following.size()));
  // A picture coded in several passes is observed once, or its cost would enter the averages again
  // with each pass.
  if (observed_ != picture.coding_number) observe(picture);
  observed_ = picture.coding_number;
  return decide_qp(picture, replay);
}

// Without this, the sums of an earlier pass would be counted into average_qp().
void RateControl::reset_picture_stats(int32_t) {
  sums_ = {};
}

void RateControl::add_slice_stats(const SliceStats& slice) {
  sums_.residual_bits += slice.residual_bits;
  sums_.header_bits += slice.header_bits;
  sums_.intra_mbs += slice.intra_mbs;
  sums_.coded_mbs += slice.coded_mbs;
  sums_.empty_mbs += slice.empty_mbs;
  sums_.qp_sum += slice.qp_sum;
}

// Rounds to the nearest QP: 100 macroblocks with a sum of 2650 give (50 + 2650) / 100 = 27. A
// field has half the macroblocks of the frame.
int32_t RateControl::average_qp(const EncoderPicture& picture) const {
  const int32_t mbs = params_->mb_map.area >> picture.is_field();
  return (mbs / 2 + static_cast<int32_t>(sums_.qp_sum)) / mbs;
}

// Returns the bits above the tightest limit, 0 if the size fits, or minus the bits that are
// missing from the smallest size. Too large goes before too small.
int32_t RateControl::check_picture_size(const EncoderPicture& picture, const PictureSize& size) const {
  int64_t excess = std::max(format_excess(picture, size), buffer_excess(picture, size));
  if (excess == 0) excess = std::min<int64_t>(size.total_bits - smallest_size(picture), 0);
  return static_cast<int32_t>(std::min<int64_t>(excess, INT32_MAX));
}

int64_t RateControl::format_excess(const EncoderPicture& picture, const PictureSize& size) const {
  int64_t excess = 0;
  if (const int32_t denominator = params_->seq.vui.max_bytes_per_pic_denom; denominator > 0) {
    const bool as_420 = picture.type != kPictureI && video_type_has(settings().VideoType, kTypeRawBitsLimit);
    const int64_t mbs = params_->mb_map.area >> picture.is_field();
    // A denominator of 2, for example, lets the slices take half the bits of the raw macroblocks.
    excess = size.slice_bits - (as_420 ? kRawMbBits420 : raw_mb_bits(params_->seq)) * mbs / denominator;
  }
  if (settings().MaxSliceSize > 0)
    excess = std::max(excess, static_cast<int64_t>(picture.largest_slice_bits) - settings().MaxSliceSize);
  if (const int32_t largest = settings().MaxFrameSize[static_cast<size_t>(picture.type)]; largest > 0)
    excess = std::max(excess, size.total_bits - largest);
  return std::max<int64_t>(excess, 0);
}

int64_t RateControl::buffer_excess(const EncoderPicture& picture, const PictureSize& size) const {
  if (!hrd_.is_enabled()) return 0;
  // Towards the end of the stream, more and more of the fullness that is wanted there has to stay in the
  // buffer.
  const bool ending = !size.more_follow && size.frames_known < HrdState::kApproach;
  // With 3 more frames known, a quarter of the target must stay; with none, all of it.
  const int64_t margin = ending ? hrd_.target_fullness() / (size.frames_known + 1) : 0;
  HrdState after = hrd_;
  after.add_picture(RemovalTime::of(picture), size.total_bits, margin);
  return std::max(after.deficit_bits(), level_excess(picture, size, after.time_between_removals()));
}

// Returns the bits over the limit of the level, which depends on the time since the picture before (A.3.1).
int64_t RateControl::level_excess(const EncoderPicture& picture, const PictureSize& size, double time) const {
  const LevelLimitsRow& level = *params_->level_row;
  const int32_t min_cr =
      std::max(level.MinCR, video_type_min_cr(settings().VideoType, level.level_idc, params_->frame.Height));
  double mbs = level.MaxMBPS * time;
  if (picture.coding_number == 0)
    mbs = std::max(static_cast<double>(params_->mb_map.area >> picture.is_field()),
                   level.MaxMBPS / (picture.is_field() ? 344.0 : 172.0));
  // A macroblock counts as 384 bytes. At 245760 macroblocks per second, 1/30 s and a min_cr of 4,
  // the limit is 3072 * 8192 / 4 = 6291456 bits.
  return std::max<int64_t>(size.total_bits - static_cast<int64_t>(8 * 384 * mbs / min_cr), 0);
}

// Reads hrd_ as it stands, so end_picture must have added this picture before. The first limit
// that is broken gives the reason.
const char* RateControl::broken_limit(const EncoderPicture& picture, const PictureSize& size) const {
  if (hrd_.is_enabled() && hrd_.fullness_bits() < 0) return "the buffer runs empty";
  if (format_excess(picture, size) > 0) return "it is larger than the settings or the format allow";
  if (hrd_.is_enabled() && level_excess(picture, size, hrd_.time_between_removals()) > 0)
    return "it is larger than the level allows";
  if (size.total_bits < smallest_size(picture)) return "the buffer has no room for its smallest size";
  return nullptr;
}

void RateControl::prepare_next_pass(const EncoderPicture& picture, int32_t& qp, const PictureSize& size,
                                    SizeChecks& checks) const {
  const bool live = settings().LiveMode != 0;
  if (checks.excess > 0) {
    if (qp >= kMaxQp) {
      qp = kMaxQp + 1;
      return;
    }
    // Each step of the QP divides the size by about `step`, of which this is the logarithm. If the excess is
    // larger than the slices, even the highest QP may not be enough, so it is tried at once.
    const bool intra = settings().RCMode == kIntraSize;
    const double step = std::log(live && !intra ? 1.12 : 1.2);
    const auto bits = static_cast<double>(size.slice_bits);
    // The 0.9 rounds most fractions up. 200000 bits with an excess of 80000 must shrink 1.67
    // times: 2.8 steps of 1.2, plus 0.9, raise the QP by 3.
    const double steps = bits > checks.excess ? std::log(bits / (bits - checks.excess)) / step + 0.9 : kMaxQp;
    const int32_t least = intra ? 1 : 2, most = intra ? kMaxQp + 1 : kMaxQp;
    qp = std::min(qp + std::max(least, static_cast<int32_t>(std::min<double>(steps, kMaxQp))), most);
  } else if (checks.excess < 0) {
    if (qp > 0 && !live && !checks.qp_rose) {
      --qp;
      checks.excess = 1;
    } else {
      // Rounds up to whole bytes: an excess of -17 asks for 3.
      const int32_t missing_bytes = (-1 - checks.excess) / 8 + 1;
      const int32_t padding = std::max(checks.extra_bits + missing_bytes * 8, kSmallestFiller);
      PictureSize padded = size;
      padded.total_bits += padding - checks.extra_bits;
      // Filler must not overfill the buffer model's limits in turn: 88 bits with an excess of 10
      // become 78, then 72 in whole bytes. Below the smallest filler unit, extra_bits stays as it
      // was.
      const int64_t fitting = (padding - buffer_excess(picture, padded)) & ~int64_t{7};
      if (fitting >= kSmallestFiller) checks.extra_bits = static_cast<int32_t>(fitting);
    }
  }
}

void RateControl::end_picture(const EncoderPicture& picture, const PictureSize& size, bool) {
  hrd_.add_picture(RemovalTime::of(picture), size.total_bits, 0);
  // After a first field, the second is still to come, so the stream hasn't ended.
  if (!size.more_follow && size.frames_known == 0 && !picture.is(kPicFirstField)) hrd_.add_final_filler();
}

uint32_t RateControl::initial_cpb_removal_delay(const EncoderPicture& picture) const {
  return hrd_.initial_cpb_removal_delay(picture.ticks_since_bp);
}
uint32_t RateControl::initial_cpb_removal_delay_offset(const EncoderPicture& picture) const {
  return hrd_.initial_cpb_removal_delay_offset(picture.ticks_since_bp);
}

void RateControl::buffer_fullness(uint32_t& before, uint32_t& after) const {
  // The other two modes report the fullness from the settings, the same before and after.
  const bool models_buffer = settings().RCMode != kConstantQp && settings().RCMode != kIntraSize;
  if (models_buffer)
    hrd_.fullness_around_removal(before, after);
  else
    before = after = static_cast<uint32_t>(settings().CpbFullness);
}

}  // namespace h264out
