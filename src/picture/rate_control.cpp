#include "picture/rate_control.h"

#include <algorithm>
#include <cmath>

#include "picture/rc_const.h"
#include "settings/video_types.h"

namespace h264out {
namespace {

constexpr int32_t kMaxQp = 51;

// Samples of a picture as they are, in bits (RawMbBits of A.3.1).
int64_t raw_picture_bits(const CodingParams& params, bool as_420) {
  static constexpr int kChromaSamples[4] = {0, 128, 256, 512};
  const InternalSettings& settings = params.settings;
  const int64_t mb = as_420 ? 3072
                            : 256 * settings.BitDepthLuma +
                                  kChromaSamples[params.seq.chroma_format_idc] * settings.BitDepthChroma;
  return mb * params.mb_map.area;
}

}  // namespace

Owned<RateControl> RateControl::create(std::shared_ptr<const CodingParams> params, StatsStore*,
                                       std::pmr::memory_resource* memory) {
  return make_owned<ConstQ_RC>(memory, std::move(params));
}

RateControl::RateControl(std::shared_ptr<const CodingParams> params)
    : params_(std::move(params)), hrd_(*params_) {}

int32_t RateControl::StartPicture(const EncPicture&, bool) {
  started_ = true;
  giveup_flag = false;
  return -1;
}

void RateControl::ResetPictureStats(int32_t) {
  sums_ = {};
}

void RateControl::AddSliceStats(const RcSliceStats& slice) {
  sums_.residual_bits += slice.residual_bits;
  sums_.header_bits += slice.header_bits;
  sums_.intra_mbs += slice.intra_mbs;
  sums_.coded_mbs += slice.coded_mbs;
  sums_.empty_mbs += slice.empty_mbs;
  sums_.qp_sum += slice.qp_sum;
}

int32_t RateControl::CheckPictureSize(const EncPicture& picture, const PictureSize& size,
                                      SizeChecks& checks) {
  checks.filler_bytes = 0;
  const InternalSettings& settings = params_->settings;
  const bool as_420 = picture.type != kPictureI && video_type_has(settings.VideoType, kTypeRawBitsLimit);
  const int32_t denominator = params_->seq.vui.max_bytes_per_pic_denom;
  const int64_t limit = denominator > 0 ? raw_picture_bits(*params_, as_420) / denominator : 0;
  const auto type = static_cast<size_t>(picture.type);
  int64_t excess = limit > 0 ? std::max<int64_t>(size.slice_bits - limit, 0) : 0;
  if (settings.MaxSliceSize > 0)
    excess = std::max(excess, static_cast<int64_t>(picture.largest_slice_bits) - settings.MaxSliceSize);
  if (settings.MaxFrameSize[type] > 0)
    excess = std::max(excess, size.total_bits - settings.MaxFrameSize[type]);
  if (excess <= 0 && size.total_bits < settings.MinFrameSize[type])
    excess = size.total_bits - settings.MinFrameSize[type];
  return static_cast<int32_t>(std::clamp<int64_t>(excess, INT32_MIN, INT32_MAX));
}

void RateControl::ReencodeStep(const EncPicture& picture, int32_t& qp, const PictureSize& size,
                               SizeChecks& checks) {
  const bool live = params_->settings.LiveMode != 0;
  if (checks.excess > 0) {
    if (qp >= kMaxQp) {
      qp = kMaxQp + 1;
      return;
    }
    // What a step of the QP saves; an excess above the whole size needs all of them.
    const double step = std::log(live ? 1.12 : 1.2);
    const auto bits = static_cast<double>(size.slice_bits);
    const double steps = bits > checks.excess ? std::log(bits / (bits - checks.excess)) / step + 0.9 : kMaxQp;
    qp = std::min(qp + std::max(2, static_cast<int32_t>(std::min<double>(steps, kMaxQp))), kMaxQp);
  } else if (checks.excess < 0) {
    if (qp > 0 && !live && !checks.qp_rose) {
      --qp;
      checks.excess = 1;
      return;
    }
    checks.extra_bits += params_->settings.MinFrameSize[static_cast<size_t>(picture.type)] -
                         static_cast<int32_t>(size.total_bits);
  }
}

void RateControl::EndPicture(const EncPicture&, const PictureSize&, bool) {}

void RateControl::CopyState(const RateControl& other) {
  hrd_ = other.hrd_;
  sums_ = other.sums_;
  total_bits_ = other.total_bits_;
  total_target_bits_ = other.total_target_bits_;
  giveup_flag = other.giveup_flag;
}

void RateControl::TakeOverFrom(const RateControl& other) {
  hrd_.TakeOverFrom(other.hrd_);
  total_bits_ = other.total_bits_;
}

uint32_t RateControl::GetInitialCpbRemovalDelay(const EncPicture&) const {
  return 45000;
}
uint32_t RateControl::GetInitialCpbRemovalDelayOffset(const EncPicture&) const {
  return 0;
}

void RateControl::GetBufferFullness(uint32_t& before, uint32_t& after) const {
  before = after = static_cast<uint32_t>(params_->settings.CpbFullness);
}

int32_t ConstQ_RC::StartPicture(const EncPicture& picture, bool replay) {
  RateControl::StartPicture(picture, replay);
  const InternalSettings& settings = params_->settings;
  return picture.type == kPictureI   ? settings.QuantI
         : picture.type == kPictureB ? settings.QuantB
                                     : settings.QuantP;
}

}  // namespace h264out
