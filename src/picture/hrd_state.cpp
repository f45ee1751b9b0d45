#include "picture/hrd_state.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "settings/video_types.h"

namespace h264out {
namespace {

constexpr int32_t kClock = 90000;
// The buffer shall stay so far from being empty or full.
constexpr int64_t kGuardBits = 160;
constexpr int64_t kSmallestFiller = 80;

int64_t whole_bytes(int64_t bits) {
  return std::max((bits + 7) & ~int64_t{7}, kSmallestFiller);
}

}  // namespace

HrdState::HrdState(const CodingParams& params)
    : enabled_(params.settings.uses_hrd()),
      cbr_(params.settings.RCMode == kConstantRate),
      fullness_units_(params.settings.CpbFullnessUnits),
      tick_rate_(2.0 * params.settings.TimeScale / params.settings.NumUnitsInTick) {
  const InternalSettings& settings = params.settings;
  std::copy(settings.MaxFrameSize.begin(), settings.MaxFrameSize.end(), max_picture_bits_);
  if (const int32_t peak = video_type_peak_bit_rate(settings.VideoType); peak > 0)
    std::fill(std::begin(max_picture_bits_), std::end(max_picture_bits_),
              static_cast<int32_t>(2 / tick_rate_ * peak));
  if (!enabled_) return;
  const HrdParams& hrd = params.seq.vui.nal_hrd;  // the same as those of the VCL
  cpb_size_ = hrd.cpb_size();
  bit_rate_ = hrd.bit_rate();
  max_initial_delay_ = static_cast<uint32_t>(cpb_size_ * kClock / bit_rate_);
  if (video_type_has(settings.VideoType, kTypeShortInitialDelay))
    max_initial_delay_ = std::min<uint32_t>(max_initial_delay_, kClock);
  target_fullness_ = in_bits(settings.CpbFullnessTarget);
  fullness_ = in_bits(settings.CpbFullness);
  t_.rn_bp = static_cast<double>(fullness_) / rate();
}

int64_t HrdState::in_bits(int32_t fullness) const {
  const int64_t bits = fullness_units_ == H264OUT_BUFFER_PERCENT ? fullness * cpb_size_ / 100
                       : fullness_units_ == H264OUT_BUFFER_BITS  ? fullness
                                                                 : fullness * bit_rate_ / kClock;
  return std::clamp(bits, int64_t{0}, cpb_size_);
}

uint32_t HrdState::initial_cpb_removal_delay(uint32_t ticks) const {
  if (!enabled_) return 0;
  const double removal = t_.rn_bp + (t_.begun ? ticks / tick_rate_ : 0);
  const double delay = (removal - t_.af) * kClock + 0.499999;
  return static_cast<uint32_t>(std::clamp(delay, 1.0, static_cast<double>(max_initial_delay_)));
}

uint32_t HrdState::initial_cpb_removal_delay_offset(uint32_t ticks) const {
  return enabled_ ? max_initial_delay_ - initial_cpb_removal_delay(ticks) : 0;
}

void HrdState::add_picture(const RemovalTime& removal, int64_t bits, int64_t margin) {
  filler_bits_ = deficit_bits_ = 0;
  if (!enabled_) return;
  const double delay = initial_cpb_removal_delay(removal.ticks) / static_cast<double>(kClock);
  t_.rn_prev = t_.rn;
  t_.rn = t_.begun ? t_.rn_bp + removal.ticks / tick_rate_ : delay;
  t_.rn_next = t_.rn + removal.duration / tick_rate_;
  if (removal.begins_period || !t_.begun) {
    t_.rn_bp = t_.rn;
    t_.bp_delay = delay;
    t_.bp_offset = static_cast<double>(max_initial_delay_) / kClock - delay;
  }
  // A stream of variable rate arrives no earlier than the decoder's delay allows (C.1.1).
  const double earliest = t_.rn - t_.bp_delay - (removal.begins_period ? 0 : t_.bp_offset);
  t_.ai = cbr_ ? t_.af : std::max(t_.af, earliest);
  t_.begun = true;

  const double arrived = (t_.rn - t_.ai) * rate();
  note_fullness(arrived);
  fullness_ = static_cast<int64_t>(arrived < 0 ? std::floor(arrived) : std::ceil(arrived)) - bits;
  t_.before = t_.rn - t_.af;
  t_.af = t_.ai + static_cast<double>(bits) / rate();
  t_.after = t_.rn - t_.af;

  if (fullness_ < margin + kGuardBits) {
    deficit_bits_ = margin - fullness_ + kGuardBits;
  } else if (cbr_) {
    const auto next = static_cast<int64_t>(std::ceil((t_.rn_next - t_.af) * rate()));
    if (next > cpb_size_ - kGuardBits) add_filler(whole_bytes(next - cpb_size_ + kGuardBits));
  }
}

void HrdState::add_final_filler() {
  if (!enabled_ || !cbr_ || target_fullness_ <= 0 || fullness_ <= target_fullness_) return;
  add_filler(whole_bytes(filler_bits_ + fullness_ - target_fullness_) - filler_bits_);
}

void HrdState::add_filler(int64_t bits) {
  filler_bits_ += bits;
  fullness_ -= bits;
  t_.af += static_cast<double>(bits) / rate();
  t_.after -= static_cast<double>(bits) / rate();
}

void HrdState::note_fullness(double bits) {
  if (t_.rn - t_.peak_begin > full_time()) {
    t_.earlier_peak = std::exchange(t_.peak, 0);
    t_.peak_begin = t_.rn;
  }
  t_.peak = std::max(t_.peak, bits);
}

void HrdState::fullness_around_removal(uint32_t& before, uint32_t& after) const {
  before = after = 0;
  if (!enabled_) return;
  const auto size = static_cast<double>(cpb_size_);
  const double unit = fullness_units_ == H264OUT_BUFFER_PERCENT ? 100 * rate() / size
                      : fullness_units_ == H264OUT_BUFFER_BITS  ? rate()
                                                                : kClock;
  const double full = std::floor(size / rate() * unit + 1e-6);
  before = static_cast<uint32_t>(std::clamp(std::ceil(t_.before * unit), 0.0, full));
  after = static_cast<uint32_t>(std::max(std::floor(t_.after * unit), 0.0));
}

double HrdState::adjusted_qscale(double qscale, double predicted_bits, PictureType type, bool planned,
                                 int32_t distance) const {
  if (!enabled_ || type == kPictureI) return qscale;
  const auto size = static_cast<double>(cpb_size_), fullness = static_cast<double>(fullness_);
  const double target = ending_ ? static_cast<double>(target_fullness_) : 0;
  const bool has_target = target > 0;
  double q = qscale;
  // With a constant rate, a buffer that is nearly full would overflow, so the picture is coded finer.
  if (cbr_ && fullness > 0.75 * size) q /= std::min(fullness / (0.75 * size), 1.5);
  const double least = q;
  // Predictions are uncertain, so a picture shall stay a quarter below its limit.
  const double largest = max_picture_bits_[type];
  if (largest > 0 && predicted_bits > 0.75 * largest) q *= 1.5 * predicted_bits / largest;
  if (!planned) {
    // The further the buffer is below its half, the coarser the picture, by up to twice.
    if (fullness < 0.5 * size) q /= std::max(2 * fullness / size, 0.5);
    // A quarter of the buffer stays in reserve, or what is wanted at the end.
    const double room = std::max(fullness - std::max(0.25 * size, target), 1.0);
    const double bits = least * predicted_bits / q;
    q *= std::clamp(bits / room, 1.0, has_target ? 4.0 : 1.5);
    // A picture that takes less than half of what arrives meanwhile need not be coarser.
    const double arriving = rate() / tick_rate_;
    if (bits < 0.5 * arriving) q *= 2 * bits / arriving;
  }
  // All of this raises the scale by 1.75 times at most. Right behind an I picture it is less, since the
  // quality would visibly jump.
  double ceiling = 1.75;
  if (has_target)
    ceiling = 5;
  else if (type == kPictureP && distance > 0)
    ceiling = 1 + std::min(distance / 10.0, 0.75);
  return std::clamp(q, least, ceiling * least);
}

// Returns how long the first picture after a change of the settings may be in the buffer. Until the last
// picture before the change leaves it, the pictures that still wait share the buffer with bits that arrive at
// the new rate, and the larger of the two buffer sizes holds (C.1.1). At the old rate the buffer would stay
// below its recent peak, so only what is free above that peak may arrive in addition.
double HrdState::longest_delay_after(const HrdState& other) const {
  const Timeline& t = other.t_;
  const auto size = static_cast<double>(std::max(cpb_size_, other.cpb_size_));
  const double free = std::max(size - std::max(t.peak, t.earlier_peak), 0.0);
  if ((rate() - other.rate()) * t.after <= free) return full_time();
  return std::min((other.rate() * t.after + free) / rate() + t.rn_next - t.rn, full_time());
}

void HrdState::take_over_from(const HrdState& other) {
  if (!enabled_ || !other.t_.begun) return;
  t_ = other.t_;
  if (const double longest = longest_delay_after(other); t_.rn_next - t_.af > longest)
    t_.af = t_.rn_next - std::min<double>(std::floor(longest * kClock), max_initial_delay_) / kClock;
  const double arrived = std::max(t_.rn - t_.af, 0.0) * rate();
  fullness_ = std::min<int64_t>(std::llround(arrived), cpb_size_);
}

}  // namespace h264out
