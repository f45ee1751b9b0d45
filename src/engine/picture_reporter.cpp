/*
 * Folds finished pictures into running statistics under a mutex and passes previews and coded
 * bytes to the host's callback. Pictures coded here go through deliver(), which measures quality,
 * counts the picture, writes the monitor's record and then calls the host; pictures of a coded
 * stream enter through deliver_stream_picture() and bring their own duration and frame rate. Once
 * the callback returns false, failed_ stays set and the host gets no further calls, while the
 * statistics go on.
 */
#include "engine/picture_reporter.h"

#include <algorithm>

#include "runtime/clock.h"

namespace h264out {

PictureReporter::PictureReporter(VideoCallback& callback, const CodingParams& params, CpuLevel level)
    : callback_(callback), level_(level), start_ms_(clock_ms()), monitor_(params) {
  // The cast keeps the fraction: 30000 / 1001 gives 29.97, not 29.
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

void PictureReporter::deliver(PictureJob& job, int32_t parallel_pictures) {
  const bool measured = job.picture->params->settings.CalcQuality != 0 && job.picture->recon;
  if (job.picture->is(kPicAuxiliary)) {
    if (measured) measure_alpha(*job.picture);
    // An auxiliary picture adds its bits but no ticks, frame or QP, since the picture before it
    // has already counted for the access unit.
    add_auxiliary_bits(job.access_unit.bits_written());
    deliver_unit_without_picture(job.access_unit.bytes());
    return;
  }
  // Quality has to come first: the monitor's record below takes this picture's PSNR out of the
  // statistics.
  if (measured) measure_quality(*job.picture);
  add_picture(job, parallel_pictures);
  monitor_.write(*job.picture, static_cast<uint32_t>(job.access_unit.bits_written()),
                 statistics_.picture_psnr);
  if (failed_) return;
  send_previews(*job.picture);
  failed_ = !callback_.on_coded_picture(record_of(job));
}

bool PictureReporter::deliver_stream_picture(const OutputRecord& record, const StreamPictureStats& picture,
                                             const RateControl& buffer_model) {
  {
    // The clock is read before the lock is taken, so waiting for the mutex doesn't count as coding
    // time.
    const double now = clock_ms();
    const std::lock_guard lock(mutex_);
    EncoderStatistics& s = statistics_;
    s.coding_ms += now - picture.start_ms;
    s.total_ms = now - start_ms_;
    // A frame or a first field adds 1 and a second field adds 0, so a pair of fields counts as one
    // frame.
    s.frames_received += !picture.second_field;
    s.frames_coded += !picture.second_field;
    s.ticks += picture.duration_ticks;
    s.removal_delay = picture.removal_delay;
    stream_frame_rate_ = picture.frame_rate;
    buffer_model.buffer_fullness(s.fullness_before, s.fullness_after);
    // This comes after the ticks and the frame rate are set, because the bit rate is worked out
    // from both.
    add_stream_bits(record.size);
  }
  // The lock is released by now. The mutex isn't recursive, so a host that asks for statistics()
  // inside the callback would otherwise block.
  if (!failed_) failed_ = !callback_.on_coded_picture(record);
  return !failed_;
}

// Called with the lock held.
void PictureReporter::add_stream_bits(int32_t bytes) {
  EncoderStatistics& s = statistics_;
  s.total_bits += 8.0 * bytes;
  // A tick lasts one field here, so a second has 2 * frame rate of them. At 25 frames per second,
  // 50 ticks are one second, and 1,000,000 bits give 1,000,000 bits per second. Without ticks the
  // old rate stays.
  if (s.ticks != 0) s.bit_rate = s.total_bits * 2 * stream_frame_rate_ / static_cast<double>(s.ticks);
}

bool PictureReporter::deliver_stream_unit(std::span<const uint8_t> unit) {
  {
    const std::lock_guard lock(mutex_);
    // The picture these bytes belong to has brought its ticks already, so only the bits grow, and
    // the bit rate with them.
    add_stream_bits(static_cast<int32_t>(unit.size()));
  }
  return deliver_unit_without_picture(unit, true);
}

bool PictureReporter::deliver_unit_without_picture(std::span<const uint8_t> unit, bool has_statistics) {
  OutputRecord record;
  record.has_statistics = has_statistics;
  record.data = unit.data();
  record.size = static_cast<int32_t>(unit.size());
  if (!failed_) failed_ = !callback_.on_coded_picture(record);
  return !failed_;
}

void PictureReporter::add_picture(const PictureJob& job, int32_t parallel_pictures) {
  const EncoderPicture& picture = *job.picture;
  const VuiParams& vui = picture.params->seq.vui;
  const double now = clock_ms();
  std::lock_guard lock(mutex_);
  EncoderStatistics& s = statistics_;
  // Pictures coded in parallel overlap in time, so each one counts for its share only: 40 ms since
  // the fetch with 4 parallel pictures adds 10 ms.
  s.coding_ms += (now - job.fetch_ms) / parallel_pictures;
  s.total_ms = now - start_ms_;
  s.frames_coded += !picture.is(kPicFirstField);
  s.ticks += picture.duration_ticks;
  s.total_bits += static_cast<double>(job.access_unit.bits_written());
  // Bits divided by the seconds that the ticks last. With time_scale 50 and num_units_in_tick 1,
  // 100 ticks are 2 seconds, so 3,000,000 bits give 1,500,000 per second. The test avoids a
  // division by zero.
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
  s.qp_sum += picture.avg_qp;

  QpGroup& group = s.qp_groups[picture.type];
  // The first picture of a type sets the minimum outright, so the field's initial value can't hold
  // it down. Later ones can only lower it.
  group.min_qp = group.count == 0 ? picture.min_mb_qp : std::min(group.min_qp, picture.min_mb_qp);
  group.max_qp = std::max(group.max_qp, picture.max_mb_qp);
  group.qp_sum += picture.avg_qp;
  ++group.count;
}

void PictureReporter::add_auxiliary_bits(uint64_t bits) {
  std::lock_guard lock(mutex_);
  // The bit rate isn't renewed here; the next add_picture() works it out from a total that
  // includes these bits.
  statistics_.total_bits += static_cast<double>(bits);
}

void PictureReporter::measure_quality(const EncoderPicture& picture) {
  const CodingParams& params = *picture.params;
  const int luma_depth = params.settings.BitDepthLuma, chroma_depth = params.settings.BitDepthChroma;
  PlaneErrors planes[3], all, all_of_run;
  // Monochrome has luma only. The chroma entries then stay empty, and psnr() returns 0 for them.
  for (int c = 0; c < (params.seq.chroma_format_idc == kChroma400 ? 1 : 3); ++c) {
    planes[c] = measure_plane(picture, c, level_);
    run_[c] += planes[c];
    all += planes[c];
    all_of_run += run_[c];
  }

  // The lock is taken only after the planes have been compared, so statistics() never waits for
  // that work.
  std::lock_guard lock(mutex_);
  const auto set_psnr = [&](QualityFigures& psnr, const PlaneErrors(&of)[3], const PlaneErrors& together) {
    psnr.y = of[0].psnr(luma_depth);
    psnr.u = of[1].psnr(chroma_depth);
    psnr.v = of[2].psnr(chroma_depth);
    psnr.all = together.psnr(luma_depth);
  };
  set_psnr(statistics_.picture_psnr, planes, all);
  set_psnr(statistics_.run_psnr, run_, all_of_run);
  // Each measured picture adds one luma plane to the run, so this is the number of pictures, at
  // least 1. Fields count singly.
  const double pictures = static_cast<double>(run_[0].planes);
  for (double QualityFigures::*plane : {&QualityFigures::y, &QualityFigures::u, &QualityFigures::v}) {
    // The average is a mean of decibels, while run_psnr comes from the summed errors. Two equally
    // large pictures of 40 and 30 dB average 35 dB, but their run PSNR is about 32.6 dB.
    psnr_sum_.*plane += statistics_.picture_psnr.*plane;
    statistics_.average_psnr.*plane = psnr_sum_.*plane / pictures;
  }
  statistics_.picture_ssim.y = planes[0].ssim();
  statistics_.run_ssim.y = run_[0].ssim();
}

// Measures an auxiliary picture, whose alpha plane takes the place of luma. No exported function reaches
// this.
void PictureReporter::measure_alpha(const EncoderPicture& picture) {
  const int depth = picture.params->settings.BitDepthLuma;
  const PlaneErrors alpha = measure_plane(picture, 0, level_);
  // Alpha has a sum of its own, so it doesn't enter the luma figures of the run.
  alpha_run_ += alpha;

  std::lock_guard lock(mutex_);
  statistics_.picture_psnr.alpha = alpha.psnr(depth);
  statistics_.run_psnr.alpha = alpha_run_.psnr(depth);
  statistics_.picture_ssim.alpha = alpha.ssim();
  statistics_.run_ssim.alpha = alpha_run_.ssim();
}

// Previews show whole frames, so the second field of a pair sends them.
void PictureReporter::send_previews(const EncoderPicture& picture) {
  if (picture.is(kPicFirstField)) return;
  const bool given = picture.recon == nullptr;  // an access unit that was coded elsewhere isn't decoded here
  const SourceFrame& source = *picture.source;
  const auto send = [&](void* host_record, const Planes& planes, bool reconstructed) {
    if (host_record) callback_.on_preview_frame({host_record, planes, picture.params.get(), reconstructed});
  };
  send(source.preview, given ? Planes{} : source.planes, false);
  // The test also keeps the null recon from being dereferenced. The host's record is still sent
  // then, with empty planes.
  send(source.recon_preview, given ? Planes{} : picture.recon->frame->planes, true);
}

// The record borrows its memory: settings, data and private_data point into the params, the access
// unit and the source frame, so the job must outlive its use.
OutputRecord PictureReporter::record_of(const PictureJob& job) const {
  const EncoderPicture& picture = *job.picture;
  const SourceFrame& source = *picture.source;
  const InternalSettings& settings = picture.params->settings;
  const std::span<const uint8_t> unit = job.access_unit.bytes();
  OutputRecord record;
  record.settings = &settings;
  record.data = unit.data();
  record.size = static_cast<int32_t>(unit.size());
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
  record.field = settings.InterlaceMode == kFieldCoding;
  record.has_sps = job.headers.has_sps;
  record.has_pps = job.headers.has_pps;
  record.bytes_before_pps = static_cast<uint32_t>(job.headers.pps_begin);
  record.has_buffering_period = job.headers.has_buffering_period;
  // This is filled in whether or not the headers hold a buffering period; the flag above tells
  // which. The timing below works the same way.
  record.buffering_period = {static_cast<uint32_t>(picture.params->seq.seq_parameter_set_id),
                             picture.bp_delay, picture.bp_offset};
  record.has_timing = job.headers.has_timing;
  const PicTiming& timing = job.headers.timing;
  const TimeCode& time = timing.clock.time;
  record.timing = {timing.cpb_removal_delay,
                   timing.dpb_output_delay,
                   timing.pic_struct,
                   timing.clock.counting_type,
                   static_cast<uint32_t>(time.frames),
                   static_cast<uint32_t>(time.seconds),
                   static_cast<uint32_t>(time.minutes),
                   static_cast<uint32_t>(time.hours)};
  record.sizes = job.sizes;
  // The QP has to be set after the sizes are copied from the job, or the copy would overwrite it.
  record.sizes.qp = static_cast<uint32_t>(picture.qp);
  return record;
}

}  // namespace h264out
