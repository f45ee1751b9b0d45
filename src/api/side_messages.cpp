/*
 * Fills the records that StreamOutput sends to the host as messages, from the settings, the output
 * record of a picture and the engine's statistics. The functions keep no state: what depends on
 * earlier pictures, such as the time spent on one picture, comes from values that the caller has
 * kept. Apart from the picture size message, each starts as a zeroed record, so fields that are
 * not set here reach the host as 0.
 */
#include "api/side_messages.h"

#include <algorithm>
#include <cmath>

#include "records/source_frame.h"
#include "settings/frame_timing.h"

namespace h264out {
namespace {

// Returns the frame_rate_code of ISO/IEC 13818-2, or 0 for a rate that has none.
uint32_t frame_rate_code(double frame_rate) {
  // The periods of the rates with codes 1 to 8, in ticks of 27 MHz, rounded down to tens.
  static constexpr int32_t kPeriods[] = {1'126'120, 1'125'000, 1'080'000, 900'900,
                                         900'000,   540'000,   450'450,   450'000};
  // Also keeps a rate of 0 out of the division.
  if (frame_rate <= 1) return 0;
  // Dropping the last digit lets exact and rounded rates meet: 30000/1001 gives 900900 and 29.97
  // gives 900901, and both end as 900900, which is code 4.
  const int64_t period = std::llround(27'000'000 / frame_rate) / 10 * 10;
  const auto found = std::find(std::begin(kPeriods), std::end(kPeriods), period);
  return found == std::end(kPeriods) ? 0 : static_cast<uint32_t>(found - std::begin(kPeriods)) + 1;
}

// Returns the code of the rate at which frames are displayed. Pull-down makes 30 or 60 frames a second of 24.
uint32_t displayed_rate_code(uint32_t code, int32_t pulldown_mode) {
  // Codes 1 and 2 are 23.976 and 24 frames a second. The table has their counterparts near 30 at 4
  // and 5, and those near 60 at 7 and 8, hence the steps of 3 and 6 below.
  const bool film = code == 1 || code == 2;
  if (film && pulldown_from_24_to_30(pulldown_mode)) return code + 3;
  if (film && pulldown_from_24_to_60(pulldown_mode)) return code + 6;
  return code;
}

// The order of the four figures is part of the message. Taking the array by reference makes the
// compiler check its length.
void copy_quality(const QualityFigures& quality, double (&to)[4]) {
  to[0] = quality.y;
  to[1] = quality.u;
  to[2] = quality.v;
  to[3] = quality.all;
}

}  // namespace

StreamInfoMessage stream_info_message(const InternalSettings& settings, uint32_t bit_rate) {
  // The cast keeps the fraction: 30000 and 1001 give 29.97, where whole numbers would give 29 and
  // no rate code.
  const double frame_rate = static_cast<double>(settings.TimeScale) / settings.NumUnitsInTick;
  StreamInfoMessage message{};
  message.frame_rate_code = displayed_rate_code(frame_rate_code(frame_rate), settings.PulldownMode);
  message.bit_rate = bit_rate;
  message.max_bit_rate = settings.HssRate;
  message.pulldown_mode = settings.PulldownMode;
  // Sent divided by 8 here, whereas buffer_fullness_message() sends the same setting undivided.
  message.buffer_size = settings.CpbSize / 8;
  return message;
}

GopInfoMessage gop_info_message(const InternalSettings& settings, const OutputRecord& record) {
  GopInfoMessage message{};
  message.reserved_1 = 16;
  message.intra_period = settings.MaxIntraPeriod;
  // Two B frames between reference pictures make a period of 3.
  message.reference_period = settings.BFramesCount + 1;
  message.idr_period = settings.IDRPeriod;
  message.idr = record.idr ? 16 : 0;
  return message;
}

ParameterSetsMessage parameter_sets_message(const OutputRecord& record) {
  ParameterSetsMessage message{};
  message.offset = record.bytes_before_pps;
  return message;
}

PictureInfoMessage picture_info_message(const InternalSettings& settings, const OutputRecord& record) {
  const bool tells_reference_b = (settings.CustomBitFlags & 1) != 0;
  PictureInfoMessage message{};
  // Picture type 3 is sent as 4 if bit 0 of CustomBitFlags is set. Otherwise it is sent as 3, and
  // the host can't tell it from type 2.
  message.type = tells_reference_b ? record.picture_type + 1 : std::min(record.picture_type + 1, 3);
  // Display counts 6 and 7 both give frame 3.
  message.frame_number = record.display_count / 2;
  // Holds for kShowTopBottomTop and every higher value, so it depends on the order of these
  // constants.
  message.repeats_field = record.pic_struct >= kShowTopBottomTop ? 1 : 0;
  message.top_field_first = settings.TopFieldFirst;
  message.frame_picture = record.field ? 0 : 1;
  return message;
}

PictureTimingMessage picture_timing_message(const PictureTimingValues& timing) {
  PictureTimingMessage message{};
  message.cpb_removal_delay = timing.cpb_removal_delay;
  message.dpb_output_delay = timing.dpb_output_delay;
  message.pic_struct = timing.pic_struct;
  message.counting_type = timing.counting_type;
  message.n_frames = timing.frames;
  message.seconds_value = timing.seconds;
  message.minutes_value = timing.minutes;
  message.hours_value = timing.hours;
  return message;
}

BufferingPeriodMessage buffering_period_message(const BufferingPeriodValues& period) {
  BufferingPeriodMessage message{};
  message.seq_parameter_set_id = period.seq_parameter_set_id;
  message.initial_cpb_removal_delay = period.initial_delay;
  message.initial_cpb_removal_delay_offset = period.initial_offset;
  return message;
}

EncoderStatisticsMessage encoder_statistics_message(const EncoderStatistics& now,
                                                    const EncoderStatistics& before) {
  EncoderStatisticsMessage message{};
  message.frames_received = now.frames_received;
  message.frames_coded = now.frames_coded;
  // Goes through 64 bits because a double that is too large for 32 has no defined conversion. This
  // way the time wraps around after 2^32 ms, which is about 49 days.
  message.elapsed_time = static_cast<uint32_t>(static_cast<uint64_t>(now.total_ms));
  message.kilobits = now.total_bits / 1000;
  message.kilobits_per_second = now.bit_rate / 1000;
  // The lower limit of 1 ms avoids a division by zero at the very start. For example, 50 frames in
  // 2000 ms give 25.
  message.frames_per_second = now.frames_coded * 1000.0 / std::max(now.total_ms, 1.0);
  copy_quality(now.picture_psnr, message.picture_psnr);
  copy_quality(now.run_psnr, message.stream_psnr);
  message.min_quant = now.min_qp;
  message.max_quant = now.max_qp;
  message.average_quant = now.avg_qp;
  // `before` must be the older snapshot, as a negative difference does not fit these unsigned
  // fields. If it is all zero, the times count from the start.
  message.picture_coding_time = static_cast<uint32_t>(now.coding_ms - before.coding_ms);
  message.picture_elapsed_time = static_cast<uint32_t>(now.total_ms - before.total_ms);
  return message;
}

BufferFullnessMessage buffer_fullness_message(const InternalSettings& settings,
                                              const EncoderStatistics& statistics) {
  BufferFullnessMessage message{};
  message.fullness_before = statistics.fullness_before;
  message.fullness_after = statistics.fullness_after;
  message.cpb_removal_delay = statistics.removal_delay;
  message.units = settings.CpbFullnessUnits;
  message.buffer_size = settings.CpbSize;
  return message;
}

PictureSizeMessage picture_size_message(const SizeHistory& sizes) {
  // The values must stand in the order in which the message declares its fields. The last two are
  // what remains of each fullness without the picture's bits: 1000 less 300 gives 700.
  return {static_cast<int32_t>(sizes.qp),
          static_cast<int32_t>(sizes.planning_passes),
          static_cast<int32_t>(sizes.committed_passes),
          sizes.estimated_bits,
          sizes.actual_bits,
          sizes.planning_fullness,
          sizes.committed_fullness,
          sizes.planning_fullness - sizes.estimated_bits,
          sizes.committed_fullness - sizes.actual_bits};
}

}  // namespace h264out
