/*
 * Brings settings into line where the legal value of one depends on another. check_cross_logic
 * runs a fixed sequence of rules over one EncoderSettings, and later rules read what earlier ones
 * have written, so their order matters. check_profile applies the bounds that the chosen profile
 * imposes. There are two kinds of repair: force writes the required value and just informs, while
 * rules that go through report.violated change the field only if that call returns true. A few
 * dependent values are filled in without a message.
 */
#include <algorithm>
#include <bit>
#include <cstdint>

#include "settings/checks.h"
#include "settings/frame_rate.h"
#include "settings/frame_timing.h"
#include "settings/host_fields.h"
#include "settings/levels.h"

// Rules between fields.
namespace h264out {
namespace {

// Gives a field the value that another setting forces on it. This is not counted as an error.
void force(EncoderSettings& s, const Report& report, const char* condition, const Field& field, int32_t value,
           const char* key) {
  // The field is reached through a pointer to member, and the reference makes the assignment at
  // the end land in the settings themselves.
  int32_t& actual = s.*field.member;
  if (actual == value) return;
  // The message has to come before the assignment, because it prints the value that is about to be
  // replaced.
  report.informed("Logical restriction E%d(incorrect value %d): if %s %s can be equal only to %d. Adjusted.",
                  field.number, actual, condition, key, value);
  actual = value;
}

// For fields that messages call by their own key.
void force(EncoderSettings& s, const Report& report, const char* condition, const Field& field,
           int32_t value) {
  force(s, report, condition, field, value, field.key);
}

// The number of B pictures follows from the reordering delay: a delay of 3 gives 2, while 0 and 1
// both give 0.
int32_t b_pictures(const EncoderSettings& s) {
  return std::max(s.reordering_delay - 1, 0);
}

void check_threads(EncoderSettings& s, const Report& report) {
  // B pictures switch detach_thread on first, so the test on the next line then returns and the
  // restrictions for detach_thread 0 don't apply.
  if (b_pictures(s) != 0) force(s, report, "B-slices are enabled", fields::detach_thread, 1);
  if (s.detach_thread != 0) return;
  const char* const kCondition = "detach_thread is set to 0";
  force(s, report, kCondition, fields::vcsd_mode, 0);
  force(s, report, kCondition, fields::hrd_preview, 0);
  force(s, report, kCondition, fields::encoding_buffering, 0);
  force(s, report, kCondition, fields::buffering, 0);
  force(s, report, kCondition, fields::num_parallel_pics, 1);
}

// Switches off the options that need more B pictures than there are. b_slice_reference is settled
// before b_slice_pyramid, which depends on it.
void check_b_pictures(EncoderSettings& s, const Report& report) {
  const char* const kNoB = "usage of B slices is off";
  const int32_t count = b_pictures(s);
  if (count == 0) force(s, report, kNoB, fields::b_slice_reference, 0, "b_slice_reference flag");
  if (count < 3) {
    force(s, report, "number of B frames is less than 3", fields::b_slice_pyramid, 0, "b_slice_pyramid flag");
  }
  // Reads the flag as the first rule may have left it. With three or more B pictures this is the
  // rule that can still clear the pyramid.
  if (s.b_slice_reference == 0) {
    force(s, report, "usage of Bref is off", fields::b_slice_pyramid, 0, "b_slice_pyramid flag");
  }
  if (count == 0) {
    force(s, report, kNoB, fields::me_weighted_b_mode, 0, "me_weighted_b_mode flag");
    force(s, report, kNoB, fields::adaptive_b_frames, 0, "adaptive_b_frames flag");
    force(s, report, kNoB, fields::leading_b_frames, 0, "leading_b_frames flag");
  }
  if (s.isolated_gops != 0) {
    force(s, report, "isolated_gops is on", fields::leading_b_frames, 0, "leading_b_frames flag");
  }
}

// Has to run after check_b_pictures, since fewest_references reads the two flags which that
// function may clear.
void check_references(EncoderSettings& s, Report& report) {
  const int32_t fewest = fewest_references(s);
  if (s.num_reference_frames < fewest &&
      report.violated(". Adjusted.",
                      "Logical restriction E%d(incorrect value %d): for current stream configuration "
                      "num_reference_frames should be at least %d%s",
                      fields::num_reference_frames.number, s.num_reference_frames, fewest)) {
    s.num_reference_frames = fewest;
  }
}

void check_aspect_ratio(EncoderSettings& s, const Report& report) {
  const char* const kCondition = "sample aspect ratio is set";
  // The two axes are independent: a positive sar_width resets pic_ar_x alone, and a positive
  // sar_height pic_ar_y alone.
  if (s.sar_width > 0) force(s, report, kCondition, fields::pic_ar_x, -1);
  if (s.sar_height > 0) force(s, report, kCondition, fields::pic_ar_y, -1);
}

void check_rate_control(EncoderSettings& s, Report& report) {
  // Clears just the two HRD bits and leaves the other presentation flags as they are. No message
  // is given.
  if (s.hrd_maintain == 0) s.vui_presentation &= ~uint32_t{H264OUT_VUI_NAL_HRD | H264OUT_VUI_VCL_HRD};
  if (s.hrd_preview == 0) force(s, report, "hrd_preview is switched off", fields::encoding_buffering, 0);
  if (s.bit_rate_mode == H264OUT_RATE_CBR) {
    force(s, report, "CBR mode is set", fields::hrd_maintain, 1, "hrd_maintain flag");
    // At a constant rate the peak is the rate itself, so max_bit_rate is overwritten without a
    // message, whatever it held.
    s.max_bit_rate = s.bit_rate;
  }
  // Equal rates pass. With hrd_maintain on in VBR mode, a bit_rate of 6000 against a max_bit_rate
  // of 4000 is reported and, if the report allows it, lowered to 4000.
  if (s.bit_rate > s.max_bit_rate && s.bit_rate_mode == H264OUT_RATE_VBR && s.hrd_maintain != 0 &&
      report.violated(
          ". Adjusted to max_bit_rate.",
          "Logical restriction E%d(incorrect value %d): when using VBR mode and hrd_maintain is set bit rate "
          "should be less than max_bit_rate(%d)%s",
          fields::bit_rate.number, s.bit_rate, s.max_bit_rate)) {
    s.bit_rate = s.max_bit_rate;
  }
}

void check_pulldown(EncoderSettings& s, Report& report) {
  const int32_t mode = s.video_pulldown_flag;
  if (!pulldown_from_24_to_30(mode) && !pulldown_from_24_to_60(mode)) return;
  // Comparing whole hundredths avoids testing floating-point values for equality: 2997 stands for
  // 29.97 frames per second.
  const int64_t rate = rate_times_100(s.frame_rate);
  if (rate == 2997 || rate == 3000 || rate == 5994 || rate == 6000) return;
  if (report.violated(
          ". Adjusted to VIDEO_PULLDOWN_NONE.",
          "Logical restriction E%d(incorrect value %d): invalid frame_rate (%f)/pulldown combination%s",
          fields::video_pulldown_flag.number, mode, s.frame_rate)) {
    s.video_pulldown_flag = kNoPulldown;
  }
}

// At least one intra prediction size has to stay available. If all three are off, 4x4 is the one
// switched back on.
void check_intra_modes(EncoderSettings& s, Report& report) {
  if (s.enable_intra_big == 0 && s.enable_intra_8x8 == 0 && s.enable_intra_4x4 == 0 &&
      report.violated(". Adjusted.", "All intra prediction modes are disabled%s")) {
    s.enable_intra_4x4 = 1;
  }
}

// The smallest log2 from 4 to 16 whose power of two is not below `count`.
int32_t log2_for(int64_t count) {
  // The bit width of count - 1 is the logarithm rounded up: 16 gives 15 and so 4 bits, 17 gives 16
  // and so 5. Raising count to at least 1 keeps zero and negative counts from wrapping to a huge
  // unsigned number.
  const uint64_t highest = static_cast<uint64_t>(std::max<int64_t>(count, 1) - 1);
  return std::clamp(static_cast<int32_t>(std::bit_width(highest)), 4, 16);
}

void check_counters(EncoderSettings& s, Report& report) {
  // A delay of 5 asks for 20 counts, hence 5 bits. The product is taken in 64 bits so that a large
  // delay can't overflow.
  const int32_t smallest = log2_for(int64_t{s.reordering_delay} * 4);
  // log2_for returns at most 16, so the bounds can't cross. A value already between them is its
  // own target and passes without a report.
  const int32_t target = std::clamp(s.log2_max_poc, smallest, 16);
  if (s.log2_max_poc != target &&
      report.violated(". Adjusted.",
                      "Logical restriction E%d(incorrect value %d): log2_max_poc should be in the range of "
                      "[%d..16] for reordering delay %d%s",
                      fields::log2_max_poc.number, s.log2_max_poc, smallest, s.reordering_delay)) {
    s.log2_max_poc = target;
  }
  // Zero means that the encoder chooses, so this is not reported. An idr_frequency of 2 with an
  // idr_interval of 30 spans 60 frames and gives 6 bits; an idr_frequency of 0 gives the full 16.
  if (s.log2_max_frame_num == 0) {
    s.log2_max_frame_num = s.idr_frequency == 0 ? 16 : log2_for(int64_t{s.idr_frequency} * s.idr_interval);
  }
}

// Returns the name by which messages call a profile.
const char* profile_name(int32_t profile_id) {
  // Values without a case of their own are called Baseline too.
  switch (profile_id) {
    case H264OUT_PROFILE_MAIN:
      return "Main";
    case H264OUT_PROFILE_HIGH:
      return "High";
    case H264OUT_PROFILE_HIGH_10:
      return "High10";
    case H264OUT_PROFILE_HIGH_422:
      return "High422";
    case kHigh444ProfileIndex:
      return "High444";
    default:
      return "Baseline";
  }
}

}  // namespace

// Takes the two B reference flags as they stand, so they should be settled before the call. With
// either flag on, a reordering delay of 8 gives 4. Plain B pictures need 2, one on each side;
// otherwise 1 is enough, or 0 if idr_interval leaves no P pictures.
int32_t fewest_references(const EncoderSettings& s) {
  if (s.b_slice_reference != 0 || s.b_slice_pyramid != 0) return s.reordering_delay / 2;
  if (b_pictures(s) > 0) return 2;
  return s.idr_interval > 1 ? 1 : 0;
}

void check_profile(EncoderSettings& s, Report& report) {
  const int32_t profile = s.profile_id;
  // The profile's name is passed as the rule, so messages begin with, for example, "Main
  // restriction".
  const auto check = [&, name = profile_name(profile)](const Field& field, int32_t minimum, int32_t maximum,
                                                       int32_t repair) {
    check_range(report, name, field, s.*field.member, {kRange, minimum, maximum, repair});
  };
  // Equal bounds pin a field to one value. A reordering_delay of 1 is what rules out B pictures,
  // since b_pictures then gives 0.
  if (profile == H264OUT_PROFILE_BASELINE) {
    check(fields::interlace_mode, 0, 0, 0);
    check(fields::entropy_coding_mode, 0, 0, 0);
    check(fields::num_reference_frames, 0, 16, 1);
    check(fields::reordering_delay, 1, 1, 1);
    check(fields::cb_offset, -12, 12, 0);
    check(fields::cr_offset, -12, 12, 0);
    check(fields::me_weighted_p_mode, 0, 0, 0);
    check(fields::me_weighted_b_mode, 0, 0, 0);
  }
  // Below High 10 the encoder takes any smaller depth for 8.
  const bool deep = profile >= H264OUT_PROFILE_HIGH_10;
  check(fields::bit_depth_luma, deep ? 8 : 0, deep ? 10 : 8, 8);
  check(fields::bit_depth_chroma, deep ? 8 : 0, deep ? 10 : 8, 8);
  // Monochrome needs at least High and 4:2:2 at least High 4:2:2. Both tests, like the range
  // itself, rely on the numeric order of the constants.
  check(fields::chroma_format, profile < H264OUT_PROFILE_HIGH ? H264OUT_CHROMA_420 : H264OUT_CHROMA_400,
        profile < H264OUT_PROFILE_HIGH_422 ? H264OUT_CHROMA_420 : H264OUT_CHROMA_422, H264OUT_CHROMA_420);
  if (profile < H264OUT_PROFILE_HIGH) {
    const char* const kCondition = "profile_id is less than High Profile";
    force(s, report, kCondition, fields::enable_intra_8x8, 0);
    force(s, report, kCondition, fields::enable_inter_8x8, 0);
  }
}

// The forcing rules on threads and B pictures come before the rules that use their results:
// check_references needs the settled B flags, and check_rate_control needs hrd_preview as
// check_threads left it.
void check_cross_logic(EncoderSettings& s, Report& report) {
  if (s.idr_interval == 1) force(s, report, "usage of P slices is off", fields::me_weighted_p_mode, 0);
  check_threads(s, report);
  check_b_pictures(s, report);
  check_references(s, report);
  // B pictures are output in another order than they are decoded, which picture order count type 2
  // can't express.
  if (b_pictures(s) != 0) force(s, report, "usage of B slices is on", fields::pic_order_cnt_type, 0);
  check_aspect_ratio(s, report);
  if (s.inter_search_shape == 0) {
    force(s, report, "16x16 search shape is used", fields::fast_sub_block_me, 0);
  }
  check_rate_control(s, report);
  check_pulldown(s, report);
  check_intra_modes(s, report);
  // Both settings are kept; the combination is merely warned about.
  if (s.deinterlacing_mode != 0 && s.interlace_mode == H264OUT_INTERLACED) {
    report.warned(
        "Warning: Interlaced encoding of deinterlaced frames gives poor quality (deinterlacing_mode and "
        "interlace_mode are switched on).");
  }
  check_counters(s, report);
}

}  // namespace h264out
