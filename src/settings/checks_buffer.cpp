/*
 * Fits bit rates, buffer, frame size, frame rate and reference count to the buffer model and to
 * the limits of a level. check_hrd() comes first and rounds rates and buffer to what the stream
 * can express. Then either check_fixed_level() cuts the settings down to the chosen level, or
 * check_needed_level() looks for a level that has room for them. Frame sizes are compared in
 * macroblocks and buffers in bits, whatever unit the host uses. The order of the steps matters,
 * since later limits are computed from values that earlier steps may have changed.
 */
#include <h264out/video_types.h>

#include <algorithm>
#include <cmath>
#include <cstdint>

#include "settings/checks.h"
#include "settings/convert.h"
#include "settings/frame_rate.h"
#include "settings/host_fields.h"
#include "settings/hrd_scale.h"
#include "settings/levels.h"

// Rules of the buffer model and of the H.264 levels.
namespace h264out {
namespace {

constexpr int64_t kLargestBuffer = 1'000'000'000;  // bits

int32_t saturated(double value) {
  // Clamped first, because converting a double that int32_t cannot hold is undefined.
  return static_cast<int32_t>(std::clamp(value, double{INT32_MIN}, double{INT32_MAX}));
}

bool models_buffer(const EncoderSettings& s) {
  return s.hrd_maintain != 0 && s.bit_rate_mode != H264OUT_RATE_CONSTANT_QUANT &&
         s.bit_rate_mode != H264OUT_RATE_INTRA;
}

int32_t buffer_bits(const EncoderSettings& s) {
  if (s.vbv_buffer_units != H264OUT_BUFFER_PERCENT) return s.bit_rate_buffer_size;
  // In this unit the field counts bytes. The product is formed in 64 bits and capped: 300,000,000
  // bytes would be 2,400,000,000 bits, too many for int32_t, and give 1,000,000,000.
  return static_cast<int32_t>(std::min(int64_t{s.bit_rate_buffer_size} * 8, kLargestBuffer));
}

void set_buffer_bits(EncoderSettings& s, int32_t bits) {
  // The division drops up to 7 bits: 1,001 bits are stored as 125 bytes and read back as 1,000.
  s.bit_rate_buffer_size = s.vbv_buffer_units == H264OUT_BUFFER_PERCENT ? bits / 8 : bits;
}

void scale_bit_rates(EncoderSettings& s, const Report& report) {
  const int32_t old = s.max_bit_rate;
  // A scale of 0 is replaced in the settings even if the rate needs no rounding and the function
  // returns early.
  const int32_t scaled = scale_for_stream(old, kBitRateShift, s.bit_rate_scale);
  if (scaled == old) return;
  const bool both = s.bit_rate == old;
  report.informed("%s was scaled to %d in order to write value in a stream.",
                  both ? "Bitrate and max bitrate" : "Max bitrate", scaled);
  // Equal rates stay equal, and an average between the old and the new maximum comes down with it:
  // if 1,000,100 is scaled to 1,000,064, an average of 1,000,080 becomes 1,000,064, too.
  if (both || (s.bit_rate < old && s.bit_rate > scaled)) s.bit_rate = scaled;
  s.max_bit_rate = scaled;
}

void check_buffer_size(EncoderSettings& s, Report& report) {
  // Bits per frame at the maximum rate: 6,000,000 bit/s with a time scale of 30,000 and 1,001
  // units per tick give 200,200.
  const double frame = std::floor(static_cast<double>(s.max_bit_rate) / s.time_scale * s.num_units_in_tick);
  // A variable of its own, so that finding the minimum leaves the host's cpb_size_scale alone.
  int32_t smallest_scale = 0;
  const int32_t smallest =
      scale_for_stream(saturated(kFramesInBuffer * frame), kCpbSizeShift, smallest_scale);

  int32_t bits = buffer_bits(s);
  if (bits < smallest) {
    if (report.violated(
            ". Adjusted.",
            "Encoder restriction E%d(incorrect value %d bits): illegal bit rate, frame rate and CPB size "
            "combination. CPB should be able to hold at least 4 frames (%d bits)%s",
            fields::bit_rate_buffer_size.number, bits, smallest)) {
      bits = smallest;
    }
    s.cpb_size_scale = smallest_scale;
  } else {
    int32_t scaled = scale_for_stream(bits, kCpbSizeShift, s.cpb_size_scale);
    if (scaled < smallest) {  // rounded down, it would hold a frame less
      scaled = smallest;
      s.cpb_size_scale = smallest_scale;
    }
    if (scaled != bits) report.informed("CPB size was adjusted to %d bits.", scaled);
    bits = scaled;
  }
  set_buffer_bits(s, bits);
}

void check_fullness(EncoderSettings& s, Report& report) {
  int32_t limit = 100;
  const char* unit = "percent";
  if (s.vbv_buffer_units == H264OUT_BUFFER_BITS) {
    limit = buffer_bits(s);
    unit = "bits";
  } else if (s.vbv_buffer_units == H264OUT_BUFFER_90KHZ) {
    // The time in which the whole buffer arrives at the maximum rate, in 90 kHz ticks: 2,000,000
    // bits at 4,000,000 bit/s take 0.5 s, which is 45,000.
    limit = saturated(std::floor(buffer_bits(s) * 90'000.0 / s.max_bit_rate + 0.5));
    unit = "(90kHz)";
  }
  // The formats have six places for the five values passed here; the last %s takes the suffix
  // about the adjustment.
  const auto check = [&](const Field& field, auto format) {
    int32_t& value = s.*field.member;
    if (value > limit && report.violated(". Adjusted", format, field.number, value, 0, limit, unit))
      value = limit;
  };
  using Format = MessageFormat<int32_t, int32_t, int32_t, int32_t, const char*, const char*>;
  check(
      fields::vbv_buffer_fullness,
      Format("General restriction E%d(incorrect value %d): initial buffer fullness must be between %d and %d "
             "%s%s"));
  check(
      fields::vbv_buffer_fullness_trg,
      Format("General restriction E%d(incorrect value %d): target buffer fullness must be between %d and %d "
             "%s%s"));
}

// What levels limit. Messages call a limit by its number.
struct LevelLimit {
  int32_t number;
  const char* name;
  const char* unit;
};
constexpr LevelLimit kRateLimit = {1, "macroblock processing rate", "macroblocks/s"};
constexpr LevelLimit kSizeLimit = {2, "frame_size", "macroblocks"};
constexpr LevelLimit kReferencesLimit = {3, "decoded picture buffer", "frames"};
constexpr LevelLimit kBitRateLimit = {4, "max_bit_rate", "bits"};
constexpr LevelLimit kBufferLimit = {5, "bit_rate_buffer_size", "bits"};
constexpr LevelLimit kSearchLimit = {6, "search_range", "pixels"};

int32_t frame_mbs(const EncoderSettings& s) {
  return level_frame_size_mbs(s.width, s.height, s.interlace_mode == H264OUT_PROGRESSIVE);
}

int32_t mbs_per_second(int32_t mbs, const EncoderSettings& s) {
  // Rounded to the nearest: 8,160 macroblocks at 29.97 frames/s are 244,555.2, so 244,555.
  return saturated(std::floor(mbs * s.frame_rate + 0.5));
}

bool uses_vcl_factors(const EncoderSettings& s) {
  return (s.vui_presentation & H264OUT_VUI_VCL_HRD) != 0;
}

// Holds a value to its limit at a fixed level. Returns whether it was cut. There is nothing above the
// highest level that a host could choose instead, so there the stream may leave the standard.
bool cut_to_level(const LevelLimit& limit, int32_t level, int32_t maximum, int32_t& value, Report& report) {
  if (value <= maximum) return false;
  if (level == kHighestLevel) {
    report.tolerated(
        "Level restriction L%d(incorrect value %d): Level 5.2 (the highest possible level) does not allow %s "
        "be greater than %d %s. Encoded stream won't be H.264/AVC Standard comformant.",
        limit.number, value, limit.name, maximum, limit.unit);
    return false;
  }
  // Without a repair the value stays and the result is false, so callers change related settings
  // only after a real cut.
  if (!report.violated(
          ". Adjusted.",
          "Level restriction L%d(incorrect value %d): Level %.1f does not allow %s be greater than %d %s%s",
          limit.number, value, level / 10.0, limit.name, maximum, limit.unit)) {
    return false;
  }
  value = maximum;
  return true;
}

// The largest frame of about the same shape that has at most `mbs` macroblocks.
void shrink_frame(EncoderSettings& s, int32_t mbs) {
  const bool progressive = s.interlace_mode == H264OUT_PROGRESSIVE;
  // From columns * rows = mbs and columns / rows = width / height. For 1920x1080 and 1,620
  // macroblocks the root of 2,880 gives 53 columns, then 1,620 / 53 gives 30 rows: 848x480.
  const int32_t wanted = saturated(std::sqrt(static_cast<double>(s.width) * mbs / s.height));
  // With fields, a row gets at most half of the macroblocks. That leaves two rows or more, so the
  // height, a multiple of 32, does not become 0.
  const int32_t columns = std::clamp(wanted, 1, progressive ? mbs : mbs / 2);
  const int32_t rows = mbs / columns;
  s.width = 16 * columns;
  s.height = progressive ? 16 * rows : 32 * (rows / 2);
}

// Tries mbps / mbs first and then 1% less each time, until both the macroblock rate and the rate
// of the clock fit, or the next try would be below 1 frame/s. Each try sets all three fields anew,
// since normalise_frame_rate() may have changed them. `mbs` must not be 0.
void lower_frame_rate(EncoderSettings& s, int32_t mbps, int32_t mbs) {
  // The nearest rate that the type or the clock can have may be too high again.
  double rate = static_cast<double>(mbps) / mbs;
  do {
    s.time_scale = kMaxTimeScale;
    s.frame_rate = rate;
    s.num_units_in_tick = static_cast<int32_t>(kMaxTimeScale / rate + 0.5);
    normalise_frame_rate(s);
    rate *= 0.99;
  } while (rate >= 1 &&
           (mbs_per_second(mbs, s) > mbps || timing_times_100(s) > rate_times_100(s.frame_rate)));
}

// Lets the scale be chosen anew if it is so coarse that even its smallest value is above the limit.
void free_coarse_scale(int32_t limit, int32_t shift, int32_t& scale) {
  if (hrd_rounded(limit, shift, scale) > limit) scale = 0;
}

void limit_bit_rates(EncoderSettings& s, int32_t limit) {
  s.max_bit_rate = std::min(s.max_bit_rate, limit);
  // Uses the maximum as just cut, so the average cannot end up above it.
  s.bit_rate = std::min(s.bit_rate, s.max_bit_rate);
  free_coarse_scale(limit, kBitRateShift, s.bit_rate_scale);
}

void check_rates_at_level(EncoderSettings& s, Report& report) {
  const int32_t level = s.level_id;
  const bool vcl = uses_vcl_factors(s);
  int32_t rate = s.max_bit_rate;
  if (cut_to_level(kBitRateLimit, level, level_max_bit_rate(vcl, s.profile_id, level), rate, report)) {
    limit_bit_rates(s, rate);
  }
  int32_t bits = buffer_bits(s);
  if (cut_to_level(kBufferLimit, level, level_max_cpb(vcl, s.profile_id, level), bits, report) &&
      models_buffer(s)) {
    // The reverse of check_buffer_size(): a smaller buffer must still hold its minimum of frames,
    // so the rates have to follow it down. With 4 frames, 4,000,000 bits at 25 frames/s allow
    // 25,000,000 bit/s.
    limit_bit_rates(s, saturated(bits / kFramesInBuffer * s.frame_rate));
    free_coarse_scale(bits, kCpbSizeShift, s.cpb_size_scale);
  }
  // Written back even if nothing was cut. Bytes survive the round trip up to 125,000,000; larger
  // sizes come back as that.
  set_buffer_bits(s, bits);
}

// Fields and MBAFF exist from level 2.1 to 4.1 only (frame_mbs_only_flag, Table A-4).
void check_structure(EncoderSettings& s, const Report& report) {
  if (s.interlace_mode == H264OUT_PROGRESSIVE || (s.level_id >= 21 && s.level_id <= 41)) return;
  report.informed("Picture mode was set to progressive due to level restrictions.");
  s.interlace_mode = H264OUT_PROGRESSIVE;
}

// The lowest level that has room for everything the settings ask for.
class NeededLevel {
 public:
  // An open level starts from 0, so the limits alone decide. A chosen one is the lower bound, so
  // the result is not below it.
  NeededLevel(int32_t chosen, Report& report)
      : chosen_(chosen), needed_(chosen == H264OUT_LEVEL_AUTO ? 0 : chosen), report_(report) {}

  // `lowest` is the first level with room for `value`.
  void add(const LevelLimit& limit, int32_t lowest, int32_t value) {
    // Levels are compared by level_order(), not by number. kNoLevel has to rank above the real
    // levels there, so that a later limit cannot replace it.
    if (level_order(lowest) > level_order(needed_)) needed_ = lowest;
    if (lowest == kNoLevel) {
      report_.failed(
          "Level restriction L%d(incorrect value %d %s): %s value exceeds the highest level limit. Encoded "
          "stream won't be H.264/AVC Standard comformant.",
          limit.number, value, limit.unit, limit.name);
    } else if (chosen_ != H264OUT_LEVEL_AUTO && level_order(lowest) > level_order(chosen_)) {
      report_.failed("Level restriction L%d(incorrect value %d): Level %.1f does not allow such a %s.",
                     limit.number, chosen_, chosen_ / 10.0, limit.name);
    }
  }

  // Takes the level where the host left the choice, or chose too low and wants repairs.
  void take(EncoderSettings& s) const {
    // A host that chose 3.0 but needs 4.0 gets 4.0 if it wants repairs; one that chose 4.1 and
    // needs 3.0 keeps 4.1.
    const bool too_low = level_order(chosen_) < level_order(needed_);
    if (chosen_ != H264OUT_LEVEL_AUTO && !(too_low && report_.adjusts())) return;
    s.level_id = needed_ == kNoLevel ? kHighestLevel : needed_;
    report_.informed("Level was set to %.1f.", s.level_id / 10.0);
  }

 private:
  int32_t chosen_;
  int32_t needed_;
  Report& report_;
};

}  // namespace

int32_t scale_for_stream(int32_t value, int32_t shift, int32_t& scale) {
  const bool free = scale == 0;
  // A scale that the host has set is kept, and only the value is rounded to it.
  if (free) scale = scale_to_fit(value, shift);
  // A smaller scale may have the value exactly, with more than 16 bits.
  for (int32_t exact = scale; free && exact >= 0; --exact) {
    // The search goes down from the fitted scale, so the first match is the largest exact one.
    // Without a match the fitted scale stays and the value is rounded.
    if (hrd_rounded(value, shift, exact) != value) continue;
    scale = exact;
    break;
  }
  return hrd_rounded(value, shift, scale);
}

void check_hrd(EncoderSettings& s, Report& report) {
  if (!models_buffer(s)) return;
  // The smallest buffer follows from the scaled maximum rate, and the limit of the fullness from
  // both, so these three keep their order.
  scale_bit_rates(s, report);
  check_buffer_size(s, report);
  check_fullness(s, report);
}

void check_fixed_level(EncoderSettings& s, Report& report) {
  // Comes first, because the macroblock count and the shape of a shrunk frame depend on the
  // picture structure.
  check_structure(s, report);
  const int32_t level = s.level_id;
  int32_t mbs = frame_mbs(s);
  // After a cut `mbs` is the limit itself, not the size of the new frame: 1,620 where 53 x 30 has
  // 1,590. The checks below are then slightly stricter than necessary.
  if (cut_to_level(kSizeLimit, level, level_max_fs(level), mbs, report)) shrink_frame(s, mbs);

  int32_t mbps = mbs_per_second(mbs, s);
  if (cut_to_level(kRateLimit, level, level_max_mbps(level), mbps, report)) lower_frame_rate(s, mbps, mbs);
  if (s.bit_rate_mode == H264OUT_RATE_INTRA) return;

  cut_to_level(kSearchLimit, level, level_max_vmv_range(level), s.search_range, report);
  if (s.hrd_maintain != 0) check_rates_at_level(s, report);
  if (mbs > 0) {
    // Whole frames that fit, at most 16: at level 4.0, 32,768 / 8,160 gives 4 for 1920x1088.
    const int32_t frames = std::min(level_max_dpb_mbs(level) / mbs, 16);
    if (cut_to_level(kReferencesLimit, level, frames, s.num_reference_frames, report) &&
        frames < fewest_references(s)) {
      // The frames left are too few for B frames that serve as references, so both options are
      // switched off.
      s.b_slice_reference = s.b_slice_pyramid = 0;
    }
  }
}

void check_needed_level(EncoderSettings& s, Report& report) {
  NeededLevel level(s.level_id, report);
  const int32_t mbs = frame_mbs(s);
  const int32_t mbps = mbs_per_second(mbs, s);
  level.add(kSizeLimit, level_min_for_fs(mbs), mbs);
  if (s.level_id == H264OUT_LEVEL_AUTO) {
    // A long, narrow frame can need a higher level for its sides than for its area. 4096x64 has
    // only 1,024 macroblocks, but H.264 limits the width to the root of 8 * MaxFS, so 256 columns
    // need a MaxFS of 8,192. A level chosen by the host is not judged by this.
    const int32_t for_sides = level_fs_for_sides(s.width, s.height, s.interlace_mode == H264OUT_PROGRESSIVE);
    level.add(kSizeLimit, level_min_for_fs(for_sides), mbs);
  }
  level.add(kRateLimit, level_min_for_mbps(mbps), mbps);
  if (s.bit_rate_mode == H264OUT_RATE_INTRA) {
    level.take(s);
    check_structure(s, report);
    return;
  }
  level.add(kSearchLimit, level_min_for_vmv_range(s.search_range), s.search_range);
  if (s.hrd_maintain != 0) {
    const bool vcl = uses_vcl_factors(s);
    const int32_t bits = buffer_bits(s);
    level.add(kBitRateLimit, level_min_for_bit_rate(vcl, s.profile_id, s.max_bit_rate), s.max_bit_rate);
    level.add(kBufferLimit, level_min_for_cpb(vcl, s.profile_id, bits), bits);
  }
  // Multiplied in 64 bits, since a large frame times the host's reference count may not fit into
  // 32.
  level.add(kReferencesLimit, level_min_for_dpb_mbs(int64_t{mbs} * s.num_reference_frames),
            s.num_reference_frames);

  level.take(s);
  // Has to follow take(), which may change the level that decides whether fields are possible.
  check_structure(s, report);
}

Verdict check_resolution(int32_t& width, int32_t& height, const Report& report) {
  const int32_t old_width = width;
  const int32_t old_height = height;
  if (width < 16 || height < 16) {
    report.tolerated(
        "Primary check restriction E%d(incorrect resolution %dx%d): minimum resolution is 16x16(one MB). "
        "Adjusted to 16 x 16.",
        kSizeNumber, width, height);
    // Both sides are replaced even if only one is too small: 1920x8 becomes 16x16.
    width = height = 16;
    return Verdict::kAdjusted;
  }
  const double mbs = static_cast<double>(int64_t{width} * height / 256);
  const int32_t largest = level_max_fs(kHighestLevel);
  if (mbs <= largest) return Verdict::kValid;
  // The excess is an area, so each side is divided by its root and rounded down to whole
  // macroblocks. 8192x4608 has 147,456 macroblocks, 4 times the 36,864 of level 5.2; the ratio is
  // 2 and the result 4096x2304.
  const double ratio = std::sqrt(mbs / largest);
  width = 16 * std::clamp(static_cast<int32_t>(width / ratio) / 16, 1, largest);
  height = 16 * std::clamp(static_cast<int32_t>(height / ratio) / 16, 1, largest);
  report.tolerated(
      "Primary check restriction E%d(incorrect resolution %dx%d): frame size does not fit the highest level "
      "(Level 5.2) restrictions. Resolution adjusted to %dx%d.",
      kSizeNumber, old_width, old_height, width, height);
  return Verdict::kAdjusted;
}

}  // namespace h264out
