/*
 * Builds SEI payloads and packs them into NAL units. The put_ functions each write the body of one
 * message and align it to a byte. SeiWriter::add() then puts type and size in front of a finished
 * body and gathers the messages in `rbsp_`, and close() turns them into a unit in `out_`. Gathered
 * messages reach the output only through close(), which add() calls itself if each message is to
 * have its own unit. fitting_size() measures user data in `payload_` beforehand, without touching
 * the output.
 */
#include "bitstream/sei.h"

#include <algorithm>

#include "bitstream/nal.h"

namespace h264out {
namespace {

// NumClockTS by pic_struct (Table D-1).
constexpr uint8_t kNumClockTs[9] = {1, 1, 1, 2, 2, 3, 3, 2, 3};

void end_payload(BitWriter& out) {
  // Unlike the trailing bits of an RBSP, this bit is left out if the payload already ends on a
  // byte boundary.
  if (out.bits_written() % 8 != 0) put_bits(out, 1, 1);  // bit_equal_to_one
  flush_bits(out);
}

// Returns the HRD parameters that say how long the fields of delays are. If both kinds are sent, they are
// equal. If none is, the lengths have their defaults.
const HrdParams& sent_hrd(const VuiParams& vui) {
  static const HrdParams kNone;
  return vui.nal_hrd_parameters_present_flag   ? vui.nal_hrd
         : vui.vcl_hrd_parameters_present_flag ? vui.vcl_hrd
                                               : kNone;
}

void put_clock(BitWriter& out, const PicTiming& timing, int time_offset_length) {
  const ClockTimestamp& clock = timing.clock;
  const TimeCode& time = clock.time;
  put_bits(out, clock.ct_type, 2);
  put_bits(out, 1, 1);  // nuit_field_based_flag
  put_bits(out, clock.counting_type, 5);
  put_bits(out, timing.full_clock, 1);
  put_bits(out, 0, 1);  // discontinuity_flag
  put_bits(out, clock.cnt_dropped_flag, 1);
  put_bits(out, time.frames, 8);
  if (timing.full_clock) {
    put_bits(out, time.seconds, 6);
    put_bits(out, time.minutes, 6);
    put_bits(out, time.hours, 5);
  } else {
    // The flag for hours is nested in the one for minutes, so hours force the minutes out even if
    // they are 0: 1:00:05 sends all three, 0:00:05 only the seconds.
    const bool has_hours = time.hours > 0, has_minutes = time.minutes > 0 || has_hours;
    put_bits(out, 1, 1);  // seconds_flag
    put_bits(out, time.seconds, 6);
    put_bits(out, has_minutes, 1);
    if (has_minutes) {
      put_bits(out, time.minutes, 6);
      put_bits(out, has_hours, 1);
    }
    if (has_hours) put_bits(out, time.hours, 5);
  }
  // The field is signed and takes its two's complement form. Its length must be the one from the
  // HRD parameters, or the default if none are sent.
  put_bits(out, static_cast<uint32_t>(clock.time_offset), time_offset_length);
}

void put_message(BitWriter& rbsp, SeiPayloadType type, std::span<const uint8_t> payload) {
  // The size is a sum of bytes, of which the first below 255 is the last: 600 is sent as 255, 255,
  // 90. A multiple of 255 needs the final 0, so this byte is written in any case.
  const auto last_size_byte = static_cast<uint8_t>(payload.size() % 255);
  put_bits(rbsp, type, 8);
  fill_bytes(rbsp, 0xFF, payload.size() / 255);
  put_bits(rbsp, last_size_byte, 8);
  flush_bits(rbsp);
  put_bytes(rbsp, payload);
}

}  // namespace

void put_buffering_period(BitWriter& out, const SeqParams& seq, uint32_t removal_delay, uint32_t offset) {
  const auto put_delays = [&](const HrdParams& hrd) {
    const int length = hrd.initial_cpb_removal_delay_length_minus1 + 1;
    // Each schedule of each HRD gets the same pair of delays, and the number of pairs has to match
    // what put_hrd() announced.
    for (int i = 0; i <= hrd.cpb_cnt_minus1; ++i) {
      put_bits(out, removal_delay, length);
      put_bits(out, offset, length);
    }
  };
  put_ue(out, seq.seq_parameter_set_id);
  if (seq.vui.nal_hrd_parameters_present_flag) put_delays(seq.vui.nal_hrd);
  if (seq.vui.vcl_hrd_parameters_present_flag) put_delays(seq.vui.vcl_hrd);
  end_payload(out);
}

void put_pic_timing(BitWriter& out, const SeqParams& seq, const PicTiming& timing) {
  const HrdParams& hrd = sent_hrd(seq.vui);
  if (seq.vui.has_hrd()) {
    const int halved = seq.vui.field_timing ? 1 : 0;  // with field timing, a tick lasts a frame
    // This matches the doubled num_units_in_tick in put_vui(): a delay of 6 fields is sent as 3
    // ticks.
    put_bits(out, timing.cpb_removal_delay >> halved, hrd.cpb_removal_delay_length_minus1 + 1);
    put_bits(out, timing.dpb_output_delay >> halved, hrd.dpb_output_delay_length_minus1 + 1);
  }
  if (seq.vui.pic_struct_present_flag) {
    put_bits(out, timing.pic_struct, 4);
    // The number of timestamps is implied by pic_struct, which must be 0 to 8 to stay inside the
    // table. Each repeats the same clock.
    for (int i = 0; i < kNumClockTs[timing.pic_struct]; ++i) {
      put_bits(out, timing.has_clock, 1);
      if (timing.has_clock) put_clock(out, timing, hrd.time_offset_length);
    }
  }
  end_payload(out);
}

// Moves the left and right edges inwards by `crop` samples each: 10 gives offsets of 160 and -160.
// The repetition period of 0 limits the rectangle to the current picture.
void put_pan_scan_rect(BitWriter& out, uint32_t id, int crop) {
  put_ue(out, id);
  put_bits(out, 0, 1);  // pan_scan_rect_cancel_flag
  put_ue(out, 0);       // pan_scan_cnt_minus1
  // The offsets are in 1 / 16 of a sample.
  put_se(out, 16 * crop);   // pan_scan_rect_left_offset
  put_se(out, -16 * crop);  // pan_scan_rect_right_offset
  put_se(out, 0);           // pan_scan_rect_top_offset
  put_se(out, 0);           // pan_scan_rect_bottom_offset
  put_ue(out, 0);           // pan_scan_rect_repetition_period
  end_payload(out);
}

void put_recovery_point(BitWriter& out) {
  // A count of 0 says that decoding can recover at this very picture, and exact_match_flag 0 that
  // the result may be approximate.
  put_ue(out, 0);       // recovery_frame_cnt
  put_bits(out, 0, 4);  // exact_match_flag, broken_link_flag, changing_slice_group_idc
  end_payload(out);
}

void put_frame_packing(BitWriter& out, int arrangement_type) {
  constexpr int kTemporalInterleaving = 5;
  put_ue(out, 0);       // frame_packing_arrangement_id
  put_bits(out, 0, 1);  // frame_packing_arrangement_cancel_flag
  put_bits(out, arrangement_type, 7);
  put_bits(out, 0, 1);  // quincunx_sampling_flag
  put_bits(out, 1, 6);  // content_interpretation_type: frame 0 is the left view
  put_bits(out, 0, 6);  // flipping, field views, current frame, self-contained frames
  // The four grid positions of 4 bits each are absent from the syntax for temporal interleaving,
  // where each view has whole frames.
  if (arrangement_type != kTemporalInterleaving) put_bits(out, 0, 16);  // grid positions
  put_bits(out, 0, 8);  // frame_packing_arrangement_reserved_byte
  put_ue(out, 1);       // frame_packing_arrangement_repetition_period
  put_bits(out, 0, 1);  // frame_packing_arrangement_extension_flag
  end_payload(out);
}

SeiWriter::SeiWriter(BitWriter& out, BitWriter& rbsp, BitWriter& payload, bool single_messages,
                     bool start_code)
    : out_(out), rbsp_(rbsp), payload_(payload), single_messages_(single_messages), start_code_(start_code) {
  clear_bits(rbsp_);
}

void SeiWriter::add(SeiPayloadType type, std::span<const uint8_t> payload) {
  put_message(rbsp_, type, payload);
  if (single_messages_) close();
}

void SeiWriter::close() {
  // Without messages there must be no unit, so calling this again or after single messages does
  // nothing.
  if (rbsp_.bits_written() == 0) return;
  put_trailing_bits(rbsp_);
  write_nal_unit(rbsp_.bytes(), out_, {.type = kNalSei, .start_code = start_code_});
  clear_bits(rbsp_);
}

// Here `end` is a position in the output, not a length. Each turn measures the unit and drops
// about half of the excess, at least one byte, so the loop ends. The result is 0 if nothing fits.
size_t SeiWriter::fitting_size(std::span<const uint8_t> payload, size_t end) {
  size_t size = std::min(payload.size(), end);
  for (size_t reached; size > 0 && (reached = end_with(payload.first(size))) > end;)
    // Of the bytes in excess, up to a third may be there to prevent emulation.
    size -= std::min(size, (reached - end + 1) / 2);
  return size;
}

// Returns the output position behind a unit with the gathered messages and this one. `payload`
// must not point into `payload_`, which is cleared first.
size_t SeiWriter::end_with(std::span<const uint8_t> payload) {
  const size_t unit_overhead = (start_code_ ? 4 : 0) + 2;  // with the header and the trailing bits
  clear_bits(payload_);
  put_message(payload_, kPayloadUserDataUnregistered, payload);
  size_t end = out_.bytes_written() + unit_overhead;
  // The parts can be counted apart because the second starts with its type byte, 5, which neither
  // continues a run of zeros nor needs prevention.
  for (const BitWriter* part : {&rbsp_, &payload_})
    end += part->bytes().size() + count_emulation_bytes(part->bytes());
  return end;
}

}  // namespace h264out
