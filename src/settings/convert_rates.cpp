/*
 * Brings the host's frame rate and timing fields into agreement, and derives a class code from
 * rate, frame size and scan. normalise_frame_rate moves a 1seg rate to the nearest permitted one,
 * makes rounded rates exact, and recomputes timing only where it differs in hundredths.
 * format_class_code reads frame_rate but not the timing, so a record that gives only timing has to
 * be normalised first.
 */
#include <algorithm>
#include <cmath>
#include <cstdint>
#include <iterator>

#include "settings/convert.h"
#include "settings/frame_rate.h"
#include "settings/video_types.h"

namespace h264out {
namespace {

struct Timing {
  int32_t time_scale, num_units_in_tick;

  double rate() const { return static_cast<double>(time_scale) / num_units_in_tick; }
};

// 1seg knows only 15000/1001 and 12000/1001 pictures a second and fractions of them.
Timing one_seg_timing(double frame_rate) {
  // Leaves out 12000/9009 (1.33) and 12000/10010 (1.20), so the slowest rate that can be chosen is
  // 1.4985.
  constexpr double kLowestRate = 1.43;
  constexpr double kCloseEnough = 0.01;
  Timing nearest = {15000, 1001};
  double smallest_distance = 1000;
  for (int32_t units = 1001; units <= 10010; units += 1001) {
    for (const Timing timing : {Timing{15000, units}, Timing{12000, units}}) {
      const double distance = std::abs(timing.rate() - frame_rate);
      // The negated test also skips a distance that is NaN, so a NaN rate ends as 15000/1001. On a
      // tie the earlier candidate stays: 0 gives 12000/8008, not the equal 15000/10010.
      if (timing.rate() <= kLowestRate || !(distance < smallest_distance)) continue;
      nearest = timing;
      smallest_distance = distance;
      if (distance < kCloseEnough) return nearest;
    }
  }
  return nearest;
}

// The exact rate that a rounded one stands for.
double exact_rate(double frame_rate) {
  struct Rounded {
    int32_t lowest, highest;  // times 100, cut off
    double exact;
  };
  constexpr Rounded kRates[] = {{1198, 1199, 12000.0 / 1001},
                                {1498, 1499, 15000.0 / 1001},
                                {2397, 2398, 24000.0 / 1001},
                                {2400, 2400, 24},
                                {2500, 2500, 25},
                                {2997, 2997, 30000.0 / 1001},
                                {3000, 3000, 30},
                                {5000, 5000, 50},
                                {5994, 5994, 60000.0 / 1001},
                                {6000, 6000, 60}};
  // 23.976 cuts to 2397 and 23.985 to 2398; both become 24000/1001.
  const auto cut = static_cast<int64_t>(frame_rate * 100);
  const auto* rate = std::ranges::find_if(
      kRates, [cut](const Rounded& rounded) { return cut >= rounded.lowest && cut <= rounded.highest; });
  return rate != std::end(kRates) ? rate->exact : frame_rate;
}

void take_timing_of_rate(EncoderSettings& host) {
  const double rate = host.frame_rate;
  // Above 5 the scale is fixed: 25 gives 27000000 / 25 = 1080000 units. From 5 down it shrinks
  // with the rate, which keeps the units near 2700000. The rate must be positive; for tiny ones
  // the scale stops at 1 and the units at INT32_MAX.
  host.time_scale = rate > 5.0 ? kMaxTimeScale : std::max(static_cast<int32_t>(rate * 2'700'000 + 0.5), 1);
  const double units = host.time_scale / rate + 0.5;
  host.num_units_in_tick = static_cast<int32_t>(std::min<double>(units, INT32_MAX));
}

}  // namespace

void normalise_frame_rate(EncoderSettings& host) {
  // This has to precede the range check, because it replaces even NaN by a positive rate.
  if (video_type_has(video_type_from_code(host.video_type), kTypeOneSeg)) {
    const Timing timing = one_seg_timing(host.frame_rate);
    host.time_scale = timing.time_scale;
    host.num_units_in_tick = timing.num_units_in_tick;
    host.frame_rate = timing.rate();
  }
  // Larger values, and those that are not numbers, are left to the checks, which refuse them.
  if (!(host.frame_rate <= kMaxTimeScale)) return;
  if (host.frame_rate > 0) {
    host.frame_rate = exact_rate(host.frame_rate);
    // Timing that agrees to the hundredth is kept, as 50/2 is for 25.
    if (rate_times_100(host.frame_rate) != timing_times_100(host)) take_timing_of_rate(host);
  } else if (host.num_units_in_tick > 0) {
    host.frame_rate = static_cast<double>(host.time_scale) / host.num_units_in_tick;
  } else {
    host.frame_rate = 25;
    host.time_scale = 25;
    host.num_units_in_tick = 1;
  }
}

int32_t format_class_code(const EncoderSettings& host) {
  const int32_t type = video_type_from_code(host.video_type);
  const double scaled = host.frame_rate * 100 + 0.4999;
  // NaN and values out of range count as 0, which keeps the cast within int32_t.
  const int32_t rate = scaled >= 0 && scaled <= INT32_MAX ? static_cast<int32_t>(scaled) : 0;
  const bool hd_720 = host.height == 720;

  if (video_type_has(type, kTypeAvcIntra)) {
    const int32_t of_25_hz = rate == 2500 || rate == 5000 ? 1 : 0;
    return (host.width == 4096 ? 148 : host.width == 3840 ? 150 : 144) + of_25_hz;
  }
  if (video_type_has(type, kTypeLongG)) {
    const bool fields = host.interlace_mode == H264OUT_INTERLACED;
    // Interlaced 4:2:2 at 29.97 gives 1 + 128 = 129. A rate that matches no line leaves the base
    // alone.
    int32_t code = 0;
    if (rate == 2397 || rate == 2398) code = 3;
    if (rate == 2500) code = fields ? 2 : 4;
    if (rate == 2997) code = fields ? 1 : 3;
    if (rate == 5000) code = hd_720 ? 9 : 6;
    if (rate == 5994) code = hd_720 ? 8 : 5;
    return code + (host.chroma_format == H264OUT_CHROMA_422 ? 128 : 160);
  }
  if (video_type_has(type, kTypeP2Intra)) {
    const bool fields = host.interlace_mode == H264OUT_MBAFF;
    int32_t code = 0;
    if (rate == 2397 || rate == 2398 || rate == 5994) code = hd_720 ? 8 : 3;
    // Height 720 is tested before the scan, so it gives 9 here whatever interlace_mode says.
    if (rate == 2500) code = hd_720 ? 9 : fields ? 2 : 4;
    if (rate == 2997) code = hd_720 ? 8 : fields ? 1 : 3;
    if (rate == 5000) code = hd_720 ? 9 : 4;
    return code + video_type_class_code_offset(type);
  }
  return 0;
}

}  // namespace h264out
