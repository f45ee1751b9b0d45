/*
 * Writes the units that precede the slices of a recoded picture: delimiter, parameter sets and
 * timing messages. The parameter sets come before the timing because write_timing() codes its
 * messages with written_, the altered sequence parameter set that write_parameter_sets() keeps.
 * The arrays of pointers remember which input set was written last under each id, so that a set
 * goes out again only when it is due.
 */
#include "transrate/stream_headers.h"

#include <algorithm>

#include "bitstream/parameter_sets.h"
#include "bitstream/sei.h"
#include "reader/parameter_set_reader.h"
#include "settings/frame_timing.h"

namespace h264out {
namespace {

void set_bit_rate(HrdParams& hrd, int64_t bit_rate) {
  // The value counts units of 64 bits per second, doubled for each step of the scale. At scale 0,
  // 6000000 becomes 93750. It is rounded down, but not to 0.
  hrd.bit_rate_value = std::clamp<int64_t>(bit_rate >> (6 + hrd.bit_rate_scale), 1, UINT32_MAX);
  for (HrdSchedule& schedule : hrd.more) schedule.bit_rate_value = hrd.bit_rate_value;
}

// The type that the access unit delimiter gives for the picture. It depends on all slices.
PictureType type_of(const StreamPicture& picture) {
  PictureType type = kPictureI;
  for (const StreamSlice& slice : picture.slices) {
    if (slice.header.slice_type == kSliceB) return kPictureB;
    if (slice.header.slice_type == kSliceP) type = kPictureP;
  }
  return type;
}

// A buffering period must not ask for more than the smallest buffer of the schedules holds.
uint32_t longest_delay(const VuiParams& vui) {
  int64_t longest = UINT32_MAX;
  const auto look_at = [&](const HrdParams& hrd) {
    const int64_t rate = hrd.bit_rate();
    const auto delay_of = [&](int64_t cpb_size_value) {
      const double size = static_cast<double>(cpb_size_value) * (16 << hrd.cpb_size_scale);
      // The result is in 90 kHz ticks: 1000000 bits at 2000000 bits a second take 45000. The cap
      // keeps the quotient within 32 bits.
      return static_cast<int64_t>(std::min(90000 * size / static_cast<double>(rate), 4e9));
    };
    longest = std::min(longest, delay_of(hrd.cpb_size_value));
    for (int i = 0; i < hrd.cpb_cnt_minus1; ++i)
      longest = std::min(longest, delay_of(hrd.more[i].cpb_size_value));
    // The delay must also fit its field: a length_minus1 of 23 allows at most 16777215.
    longest = std::min(longest, (int64_t{2} << hrd.initial_cpb_removal_delay_length_minus1) - 1);
  };
  if (vui.nal_hrd_parameters_present_flag) look_at(vui.nal_hrd);
  if (vui.vcl_hrd_parameters_present_flag) look_at(vui.vcl_hrd);
  return static_cast<uint32_t>(std::max<int64_t>(longest, 1));
}

}  // namespace

SeqParams recoded_seq_params(const SeqParams& input, int64_t bit_rate, bool cabac) {
  SeqParams seq = input;
  set_bit_rate(seq.vui.nal_hrd, bit_rate);
  HrdParams& vcl = seq.vui.vcl_hrd;
  set_bit_rate(vcl, bit_rate);
  // Stuffing keeps the rate of all NAL units constant, so without headers it is not.
  vcl.cbr_flag = false;
  for (HrdSchedule& schedule : vcl.more) schedule.cbr_flag = false;
  if (!cabac) return seq;
  // Baseline and Extended don't permit CABAC, and neither does the CAVLC 4:4:4 Intra profile
  // below, so the stream has to claim a profile that does.
  if (seq.profile_idc == kProfileBaseline || seq.profile_idc == kProfileExtended) {
    seq.profile_idc = kProfileMain;
    seq.constraint_set0_flag = seq.constraint_set2_flag = false;  // it no longer keeps the rules of these two
  } else if (seq.profile_idc == kProfileCavlc444Intra) {
    seq.profile_idc = kProfileHigh444Predictive;
  }
  return seq;
}

void StreamHeaders::write(const StreamPicture& picture, const HeaderTiming& timing, BitWriter& out) {
  write_access_unit_delimiter(out, type_of(picture), true);
  write_parameter_sets(picture, out);
  write_timing(picture, timing, out);
}

void StreamHeaders::write_parameter_sets(const StreamPicture& picture, BitWriter& out) {
  const std::shared_ptr<const SeqParams>& input = picture.slices.front().seq;
  std::shared_ptr<const SeqParams>& sent = seq_[input->seq_parameter_set_id];
  // An IDR picture repeats its sequence parameter set even if nothing has changed, since decoding
  // can start there. Picture parameter sets below are written only if the input's set differs from
  // the last one under that id.
  if (sent != input || picture.idr) {
    sent = input;
    written_ = recoded_seq_params(*input, bit_rate_, cabac_);
    write_sps(rbsp_, out, written_, true);
  }
  for (const StreamSlice& slice : picture.slices) {
    std::shared_ptr<const PicParams>& sent_pic = pic_[slice.pic->pic_parameter_set_id];
    if (sent_pic == slice.pic) continue;
    sent_pic = slice.pic;
    PicParams pic = *slice.pic;
    pic.entropy_coding_mode_flag = cabac_;
    write_pps(rbsp_, out, written_, pic, true);
  }
}

void StreamHeaders::write_timing(const StreamPicture& picture, const HeaderTiming& timing, BitWriter& out) {
  const VuiParams& vui = written_.vui;
  const bool present = written_.vui_parameters_present_flag;
  SeiWriter sei(out, rbsp_, payload_, false, true);
  if (picture.idr && present && vui.has_hrd()) {
    const uint32_t longest = longest_delay(vui);
    // The lower bound shrinks with `longest`, or the bounds would cross when that is 1. Delay and
    // offset together stay within `longest`: of 45000, a delay of 40000 leaves the offset at most
    // 5000.
    const uint32_t delay = std::clamp(timing.initial_cpb_removal_delay, std::min(2u, longest), longest);
    const uint32_t offset = std::min(timing.initial_cpb_removal_delay_offset, longest - delay);
    sei.message(kPayloadBufferingPeriod, put_buffering_period, written_, delay, offset);
  }
  if (present && (vui.has_hrd() || vui.pic_struct_present_flag)) {
    // Where the stream doesn't tell its frame rate, the clock runs at an assumed one.
    SeqParams clocked = written_;
    // Only the clock time stamp is computed with this copy; the message itself is coded with
    // written_, which stays as it was sent.
    const TickRate rate = timing_of(written_);
    clocked.vui.num_units_in_tick = rate.num_units_in_tick;
    clocked.vui.time_scale = rate.time_scale;
    constexpr uint64_t kDropFrameRate = 15344;  // 60000 / 1001 fields a second, in 1/256
    // The integer division drops the remainder, so 60000 / 1001 and 120000 / 2002 both give 15344.
    const bool drop_frame = uint64_t{rate.time_scale} * 256 / rate.num_units_in_tick == kDropFrameRate;

    PicTiming message;
    message.cpb_removal_delay = timing.cpb_removal_delay;
    message.pic_struct = !picture.is_field()   ? kShowFrame
                         : picture.is_bottom() ? kShowBottomField
                                               : kShowTopField;
    message.has_clock = true;
    message.clock = clock_timestamp(timing.clock_field, clocked, drop_frame);
    message.clock.ct_type = written_.frame_mbs_only_flag ? 0 : 1;
    // The lengths of the fields come from the NAL parameters unless only the VCL ones are present.
    const HrdParams& hrd = vui.nal_hrd_parameters_present_flag || !vui.vcl_hrd_parameters_present_flag
                               ? vui.nal_hrd
                               : vui.vcl_hrd;
    // A delay too long for its field is cut to the largest value: 31 for a length_minus1 of 4.
    message.dpb_output_delay = static_cast<uint32_t>(
        std::min<uint64_t>(timing.dpb_output_delay, (uint64_t{2} << hrd.dpb_output_delay_length_minus1) - 1));
    if (message.clock.time_offset >> std::max(hrd.time_offset_length - 1, 0) != 0)
      message.clock.time_offset = 0;  // it does not fit the length that the HRD parameters give it
    sei.message(kPayloadPicTiming, put_pic_timing, written_, message);
  }
  sei.close();
}

}  // namespace h264out
