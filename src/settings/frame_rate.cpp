/*
 * Converts between frame rates in hundredths, timing fields and television systems. set_frame_rate
 * chooses the timing first, from the table or by division, then derives frame_rate from it, and
 * from that the system. Everything therefore follows from the timing that is really stored, not
 * from the rounded number that was asked for.
 */
#include "settings/frame_rate.h"

#include <algorithm>
#include <cmath>
#include <iterator>

namespace h264out {
namespace {

struct Timing {
  int32_t rate;
  int32_t time_scale;
  int32_t num_units_in_tick;
};

constexpr Timing kTimings[] = {
    {499, 5000, 1001},   {500, 5, 1},           {1198, 12000, 1001}, {1199, 12000, 1001},
    {1498, 15000, 1001}, {1499, 15000, 1001},   {1500, 15, 1},       {2397, 24000, 1001},
    {2398, 24000, 1001}, {2400, 24, 1},         {2500, 25, 1},       {2997, 30000, 1001},
    {3000, 30, 1},       {5000, 50, 1},         {5994, 60000, 1001}, {6000, 60, 1},
    {10000, 100, 1},     {11988, 120000, 1001}, {20000, 200, 1},     {23976, 240000, 1001},
};

// The television system that broadcasts at this rate.
TvSystem tv_system_of_rate(int64_t rate) {
  switch (rate) {
    case 2500:
    case 5000:
      return kPal;
    case 2397:
    case 2398:
    case 2997:
    case 3000:
    case 5994:
    case 6000:
      return kNtsc;
    default:
      return kUnspecifiedSystem;
  }
}

// Does the same, and also knows rates that are fractions or multiples of those of a system.
TvSystem tv_system_of_related_rate(int64_t rate) {
  if (rate == 500 || rate == 10000) return kPal;
  // 1498 is not needed here: 15000/1001 is 14.98501, which rounds to 1499.
  if (rate == 1499 || rate == 11988) return kNtsc;
  return tv_system_of_rate(rate);
}

void set_timing(EncoderSettings& settings, int64_t rate) {
  const auto* timing = std::ranges::find(kTimings, rate, &Timing::rate);
  if (timing != std::end(kTimings)) {
    settings.time_scale = timing->time_scale;
    settings.num_units_in_tick = timing->num_units_in_tick;
    return;
  }
  settings.time_scale = kMaxTimeScale;
  // This reads the frame_rate from before the call, which is finer than hundredths: 12.5 gives
  // 2160000 units. Below 1.0 the rate argument decides, and its minimum of 100 limits the units to
  // 27000000. The product needs 64 bits, as 2700000000 exceeds int32_t.
  settings.num_units_in_tick = settings.frame_rate >= 1.0
                                   ? static_cast<int32_t>(kMaxTimeScale / settings.frame_rate + 0.5)
                                   : static_cast<int32_t>(int64_t{kMaxTimeScale} * 100 / rate);
}

}  // namespace

int64_t rate_times_100(double frame_rate) {
  if (!(std::abs(frame_rate) <= kMaxTimeScale)) return -1;  // NaN too
  return static_cast<int64_t>(std::floor(frame_rate * 100 + 0.5));
}

int64_t timing_times_100(const EncoderSettings& settings) {
  // Avoids a division by zero; 0 also differs from any rate that set_frame_rate accepts, so new
  // timing gets written.
  if (settings.num_units_in_tick < 1) return 0;
  return rate_times_100(static_cast<double>(settings.time_scale) / settings.num_units_in_tick);
}

TvSystem tv_system_of_picture(const EncoderSettings& settings) {
  // The rate outweighs the height: 25 with 480 lines is kPal, while 24 with 576 lines is kPal only
  // by its height.
  const TvSystem system = tv_system_of_rate(rate_times_100(settings.frame_rate));
  if (system != kUnspecifiedSystem) return system;
  if (settings.height == 288 || settings.height == 576) return kPal;
  return settings.height == 240 || settings.height == 480 ? kNtsc : kUnspecifiedSystem;
}

void set_frame_rate(EncoderSettings& settings, int64_t rate) {
  if (timing_times_100(settings) != rate) set_timing(settings, rate);
  // Asked for 2997, this stores 30000/1001 = 29.97003, not 29.97.
  settings.frame_rate = static_cast<double>(settings.time_scale) / settings.num_units_in_tick;
  settings.video_format = tv_system_of_related_rate(rate_times_100(settings.frame_rate));
  settings.timestamp_flag = settings.video_format == kPal ? 0 : 1;
}

}  // namespace h264out
