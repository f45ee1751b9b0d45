#include "picture/lookahead_plan.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <utility>

namespace h264out {
namespace {

constexpr size_t kMostFrames = 256;  // that are looked at

// Seconds behind the look-ahead that share in making up for a surplus. Where the stream ends there are none,
// but to miss the rate a little is better than to spoil the last pictures.
constexpr double kUnseenSeconds = 4, kSecondsAtEnd = 1;

// Bits of a frame at scale 1, as ordinary video takes them. Those of predicted frames grow slower than their
// costs, which come from whole samples.
double usual_size(const SrcPictureInfo& frame, const CodingParams& params) {
  const double mbs = params.mb_map.area, depth = 1 << params.seq.bit_depth_luma_minus8;
  const double cost = frame.sums.best_cost / mbs;
  constexpr double kFlatIntraCost = 256;
  if (frame.type == kPictureI) return mbs * 0.6 * std::max((cost - kFlatIntraCost) / depth, 10.0);
  return mbs * (frame.type == kPictureP ? 270 : 130) * std::pow(cost / depth / 500, 0.7);
}

// The share of a frame that is copied from its references.
double inherited(const SrcPictureInfo& frame) {
  if (frame.type == kPictureI) return 0;
  return 1 - std::pow(std::min(frame.sums.best_cost / (frame.sums.intra_cost + 1.0), 1.0), 0.7);
}

// Of a picture that is seen `importance` times, in itself and in others: 7 QPs finer at most.
double relative_scale(double importance) {
  return std::pow(std::min(importance, 10.0), -0.35);
}

}  // namespace

bool LookaheadPlan::suits(const InternalSettings& settings) {
  return settings.RCMode == kVariableRate && settings.VBVPreview != 0 && settings.EncodingBuffering > 0 &&
         settings.DetachThreads != 0;
}

std::span<LookaheadPlan::Frame> LookaheadPlan::survey(const EncPicture& picture,
                                                      std::span<Frame> frames) const {
  const SourceFrame& source = *picture.source;
  const CodingParams& params = *picture.params;
  frames = frames.first(std::min(frames.size(), source.following.size() + 1));
  // From the last frame to the first. B frames take half from the anchor on either side.
  double to_next_anchor = 0, to_b_frames = 0;
  for (size_t i = frames.size(); i-- > 0;) {
    const SrcPictureInfo info = i == 0 ? source.info() : source.following[i - 1];
    const double share = inherited(info);
    double importance = 1;
    if (info.type == kPictureB) {
      if (info.reference) importance += 1.5 * share;
      to_b_frames += share / 2;
    } else {
      importance += to_next_anchor + to_b_frames;
      to_next_anchor = share * importance + std::exchange(to_b_frames, 0);
    }
    const bool intra = info.type == kPictureI;
    const double scale = relative_scale(importance) * (intra ? pulse_factor(params.settings) : 1);
    // Pictures of next to no cost teach nothing about the others.
    const double doubt = 100.0 * params.mb_map.area;
    const double size = usual_size(info, params) * bits_per_size_[info.type].value(doubt);
    frames[i] = {static_cast<double>(info.field_count), scale, size / scale, intra};
  }
  if (!picture.is_first()) {
    frames[0].ticks /= 2;
    frames[0].bits /= 2;
  }
  return frames;
}

double LookaheadPlan::level_for_rate(const EncPicture& picture, std::span<const Frame> frames, double surplus,
                                     double tick_rate) const {
  const bool ends = !picture.source->more_follow && frames.size() > picture.source->following.size();
  // Whole groups, or the level would swing with the number of I pictures in sight.
  for (size_t i = frames.size() - 1; !ends && i > frames.size() / 3; --i) {
    if (!frames[i].intra) continue;
    frames = frames.first(i);
    break;
  }
  double bits = 0, ticks = 0;
  for (const Frame& frame : frames) {
    bits += frame.bits;
    ticks += frame.ticks;
  }
  const double usual = (bits_per_tick_.above + bits) / (bits_per_tick_.below + ticks);
  const double unseen = (ends ? kSecondsAtEnd : kUnseenSeconds) * tick_rate;
  const double wanted = (ticks + unseen) * picture.params->settings.AvgBitrate / tick_rate;
  return (bits + unseen * usual) / std::clamp(wanted - surplus, wanted / 3, 2 * wanted);
}

bool LookaheadPlan::keeps_buffer(std::span<const Frame> frames, double level, const HRD_State& buffer) {
  const auto size = static_cast<double>(buffer.GetCpbSize());
  auto fullness = static_cast<double>(buffer.GetFullnessBits());
  const double per_tick = static_cast<double>(buffer.GetBitRate()) / buffer.GetTickRate();
  const double least = std::min(0.25 * size, fullness / 2);  // for what was not foreseen
  for (const Frame& frame : frames) {
    fullness += frame.ticks * per_tick;
    // Behind a full buffer nothing is left of what is saved now.
    if (fullness > size && &frame != frames.data()) return true;
    fullness = std::min(fullness, size) - frame.bits / level;
    if (fullness < least) return false;
  }
  return true;
}

double LookaheadPlan::qscale(const EncPicture& picture, double surplus, const HRD_State& buffer) const {
  std::array<Frame, kMostFrames> room;
  const std::span<const Frame> frames = survey(picture, room);
  double level = std::max(level_for_rate(picture, frames, surplus, buffer.GetTickRate()), 0.1);
  const double highest = qscale_from_qp(kPictureP, 51) / frames[0].scale;
  while (buffer.IsEnabled() && level < highest && !keeps_buffer(frames, level, buffer)) level *= 1.06;
  return level * frames[0].scale;
}

void LookaheadPlan::learn(const EncPicture& picture, double qscale, double bits) {
  // I pictures are rare, and the next one may show another scene.
  constexpr double kKept[3] = {0.5, 0.92, 0.95}, kKeptOfAll = 0.998;
  if (picture.skip_picture) return;
  const SrcPictureInfo info = picture.source->info();
  const double size = usual_size(info, *picture.params) / (picture.is_field() ? 2 : 1);
  bits_per_size_[info.type].add(bits * qscale, size, kKept[info.type]);
  std::array<Frame, kMostFrames> room;
  bits_per_tick_.add(bits * qscale / survey(picture, room)[0].scale, picture.duration_ticks, kKeptOfAll);
}

}  // namespace h264out
