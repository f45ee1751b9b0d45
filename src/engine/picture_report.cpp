/*
 * Takes each finished picture, measures its quality if asked to, adds it to the running
 * statistics, and hands it to the host through callbacks. The quality comes first, because the
 * monitor's entry for the picture includes its PSNR. Once the host refuses a unit, nothing more is
 * sent to it, but the statistics go on. The mutex guards the statistics, of which callers get a
 * copy, while the running sums behind the quality figures are used only during delivery.
 */
#include "engine/picture_report.h"

#include <algorithm>
#include <cmath>

#include "pixel/kernels.h"
#include "runtime/clock.h"

namespace h264out {
namespace {

// In dB; identical planes have 120.
double psnr(double samples, double squared_error, int bit_depth) {
  const double max = (1 << bit_depth) - 1;
  // With 8 bits and a mean squared error of 1, this gives 10 * log10(255 * 255), about 48.1 dB.
  // The limits of 0.1 keep zero out of the division.
  return squared_error > 0.1 && samples > 0.1 ? 10 * std::log10(max * max * samples / squared_error) : 120;
}

}  // namespace

PictureReporter::PictureReporter(IVideoCallback& callback, const CodingParams& params, CpuLevel level)
    : callback_(callback), level_(level), start_ms_(clock_ms()), monitor_(params) {
  statistics_.frame_rate = static_cast<double>(params.settings.TimeScale) / params.settings.NumUnitsInTick;
}

void PictureReporter::count_received(int32_t frames) {
  std::lock_guard lock(mutex_);
  statistics_.frames_received += frames;
}

EncoderStatistics PictureReporter::statistics() const {
  std::lock_guard lock(mutex_);
  return statistics_;
}

void PictureReporter::deliver(EncPictureJob& job, int32_t parallel_pictures) {
  if (job.picture->params->settings.CalcQuality != 0 && job.picture->recon) measure_quality(*job.picture);
  add_picture(job, parallel_pictures);
  monitor_.write(*job.picture, static_cast<uint32_t>(job.access_unit.bits_written()),
                 statistics_.picture_psnr);
  // A refusal is remembered for good. Later pictures are still counted above, but neither previews
  // nor records follow.
  if (failed_) return;
  send_previews(*job.picture);
  failed_ = !callback_.OnCodedPicture(record_of(job));
}

bool PictureReporter::deliver_unit_without_picture(std::span<const uint8_t> unit) {
  OutputRecord record;
  record.data = unit.data();
  record.size = static_cast<int32_t>(unit.size());
  // Shares the failure mark with deliver(), so a refusal in either one silences both.
  if (!failed_) failed_ = !callback_.OnCodedPicture(record);
  return !failed_;
}

void PictureReporter::add_picture(const EncPictureJob& job, int32_t parallel_pictures) {
  const EncPicture& picture = *job.picture;
  const VuiParams& vui = picture.params->seq.vui;
  const double now = clock_ms();
  std::lock_guard lock(mutex_);
  EncoderStatistics& s = statistics_;
  // Pictures in flight overlap in time, so each counts only its share: 30 ms from fetch to
  // delivery with 3 in parallel add 10 ms.
  s.coding_ms += (now - job.fetch_ms) / parallel_pictures;
  s.total_ms = now - start_ms_;
  // A pair of fields counts as one frame, with its second field.
  s.frames_coded += !picture.is(kPicFirstField);
  s.ticks += picture.duration_ticks;
  s.total_bits += static_cast<double>(job.access_unit.bits_written());
  // The ticks are turned into seconds: 1000000 bits in 100 ticks, at 50 ticks a second, make
  // 500000 bits per second. Without a duration or tick length, the old value stays.
  if (s.ticks != 0 && vui.num_units_in_tick != 0)
    s.bit_rate = s.total_bits * vui.time_scale /
                 (static_cast<double>(vui.num_units_in_tick) * static_cast<double>(s.ticks));
  s.fullness_before = picture.cpb_fullness_begin;
  s.fullness_after = picture.cpb_fullness_end;
  s.removal_delay = picture.ticks_since_bp;
  s.filler_bytes += picture.filler_bytes;
  s.min_qp = picture.min_mb_qp;
  s.max_qp = picture.max_mb_qp;
  s.avg_qp = picture.avg_qp;

  QpGroup& group = s.qp_groups[picture.type];
  // The first picture of a type sets the minimum, because the group holds no real one yet.
  group.min_qp = group.count == 0 ? picture.min_mb_qp : std::min(group.min_qp, picture.min_mb_qp);
  group.max_qp = std::max(group.max_qp, picture.max_mb_qp);
  group.qp_sum += picture.avg_qp;
  ++group.count;
}

void PictureReporter::measure_quality(const EncPicture& picture) {
  const SeqParams& seq = picture.params->seq;
  // One deeper component is enough for 16-bit samples: 8-bit luma with 10-bit chroma takes the
  // second branch.
  if (seq.bit_depth_luma_minus8 == 0 && seq.bit_depth_chroma_minus8 == 0)
    measure_quality<uint8_t>(picture);
  else
    measure_quality<uint16_t>(picture);
}

template <class Pixel>
void PictureReporter::measure_quality(const EncPicture& picture) {
  const CodingParams& params = *picture.params;
  const PixelKernels<Pixel>& kernels = pixel_kernels<Pixel>(level_);
  const int field = picture.is_field() ? 1 : 0;
  const int depth[3] = {params.settings.BitDepthLuma, params.settings.BitDepthChroma,
                        params.settings.BitDepthChroma};
  double picture_psnr[3] = {}, run_psnr[3] = {};
  double all_error = 0, all_samples = 0, run_error = 0, run_samples = 0;
  for (int c = 0; c < (params.seq.chroma_format_idc == 0 ? 1 : 3); ++c) {
    const PlaneGeometry& plane = c == 0 ? params.luma : params.chroma;
    // A field has every second line of the frame, so a stride of 2048 becomes 4096 and a height of
    // 1080 becomes 540.
    const ptrdiff_t stride = ptrdiff_t{plane.stride} << field;
    const int height = plane.height >> field;
    const auto error = static_cast<double>(kernels.plane_ssd(picture.source_planes.plane<Pixel>(c),
                                                             picture.recon->planes.plane<Pixel>(c), stride,
                                                             stride, plane.width, height));
    const double samples = static_cast<double>(plane.width) * height;
    squared_errors_[c] += error;
    samples_[c] += samples;
    picture_psnr[c] = psnr(samples, error, depth[c]);
    // The figure for the run comes from the summed errors, not from an average of the pictures'
    // decibels, so bad pictures weigh as much as their errors do.
    run_psnr[c] = psnr(samples_[c], squared_errors_[c], depth[c]);
    all_error += error;
    all_samples += samples;
    run_error += squared_errors_[c];
    run_samples += samples_[c];
  }
  double ssim = 0;
  // SSIM is measured for luma only, and only at levels above 1; otherwise the picture's value is
  // reported as 0.
  if (params.settings.CalcQuality > 1) {
    const ptrdiff_t stride = ptrdiff_t{params.luma.stride} << field;
    ssim = kernels.plane_ssim(picture.source_planes.plane<Pixel>(0), picture.recon->planes.plane<Pixel>(0),
                              stride, stride, params.luma.width, params.luma.height >> field);
    ssim_sum_ += ssim;
  }
  ++pictures_measured_;

  // The lock is taken only now, so that statistics() need not wait while planes are compared.
  std::lock_guard lock(mutex_);
  statistics_.picture_psnr = {picture_psnr[0], picture_psnr[1], picture_psnr[2],
                              psnr(all_samples, all_error, depth[0])};
  statistics_.run_psnr = {run_psnr[0], run_psnr[1], run_psnr[2], psnr(run_samples, run_error, depth[0])};
  statistics_.picture_ssim.y = ssim;
  statistics_.run_ssim.y = ssim_sum_ / static_cast<double>(pictures_measured_);
}

// Of a whole frame, so with the second field of a pair.
void PictureReporter::send_previews(const EncPicture& picture) {
  // A given access unit has no reconstruction, so it has no previews either.
  if (picture.is(kPicFirstField) || !picture.recon) return;
  const SourceFrame& source = *picture.source;
  const auto send = [&](void* host_record, const Planes& planes) {
    if (host_record) callback_.OnPreviewFrame({host_record, planes, picture.params.get()});
  };
  send(source.preview, source.planes);
  send(source.recon_preview, picture.recon->frame->planes);
}

// The record points into the job, the source frame and the settings instead of copying them. So
// the picture must not be released before the callback has returned, and PictureCoder::deliver()
// keeps to that order.
OutputRecord PictureReporter::record_of(const EncPictureJob& job) const {
  const EncPicture& picture = *job.picture;
  const SourceFrame& source = *picture.source;
  const InternalSettings& settings = picture.params->settings;
  const std::span<const uint8_t> unit = job.access_unit.bytes();
  OutputRecord record;
  record.settings = &settings;
  record.data = unit.data();
  record.size = static_cast<int32_t>(unit.size());
  // Empty data is always passed as null, whatever pointer the empty container would give.
  record.private_data = source.private_data.empty() ? nullptr : source.private_data.data();
  record.private_size = static_cast<uint32_t>(source.private_data.size());
  record.picture_type = picture.type;
  record.display_count = picture.display_number + settings.PicNumOffset;
  record.coding_count = static_cast<int32_t>(picture.coding_number) + settings.PicNumOffset;
  record.presentation_count = static_cast<int32_t>(picture.presentation_field());
  record.decoding_count = static_cast<int32_t>(picture.decoding_field());
  record.scene_code = source.type_request;
  record.pic_struct = picture.pic_struct;
  record.idr = picture.is(kPicIdr);
  record.has_sps = job.headers.has_sps;
  record.has_pps = job.headers.has_pps;
  record.bytes_before_pps = static_cast<uint32_t>(job.headers.pps_begin);
  record.has_buffering_period = job.headers.has_buffering_period;
  record.buffering_period = {static_cast<uint32_t>(picture.params->seq.seq_parameter_set_id),
                             picture.bp_delay, picture.bp_offset};
  record.has_timing = job.headers.has_timing;
  const PicTiming& timing = job.headers.timing;
  const TimeCode& time = timing.clock.time;
  // These are filled in by position, so their order must match the members of the record.
  record.timing = {timing.cpb_removal_delay,
                   timing.dpb_output_delay,
                   timing.pic_struct,
                   timing.clock.counting_type,
                   static_cast<uint32_t>(time.frames),
                   static_cast<uint32_t>(time.seconds),
                   static_cast<uint32_t>(time.minutes),
                   static_cast<uint32_t>(time.hours)};
  record.sizes = job.sizes;
  // This is the QP that the last pass really used, within the valid range, whereas the job's own
  // value may lie above kMaxQp.
  record.sizes.qp = static_cast<uint32_t>(picture.qp);
  return record;
}

}  // namespace h264out
