/*
 * Joins the coded slices of a picture into one access unit and settles its final size. Assembly
 * writes headers, then slices, then padding, and gathers the QP and size figures of the picture on
 * the way. The controller's statistics are reset first, so a repeated assembly does not count
 * slices twice. Filler comes in a separate last step, which also reads the buffer fullness.
 */
#include "engine/access_unit.h"

#include <algorithm>

#include "settings/video_types.h"

namespace h264out {
int64_t assemble_access_unit(PictureJob& job, Composer& composer, RateControl& committed) {
  EncoderPicture& picture = *job.picture;
  const InternalSettings& settings = picture.params->settings;
  BitWriter& out = job.access_unit;
  clear_bits(out);
  job.headers = composer.compose_picture_headers(picture, out);
  const size_t header_bytes = out.bytes_written();

  committed.reset_picture_stats(job.qp);
  uint64_t bins = 0, qp_sum = 0;
  picture.min_mb_qp = kMaxQp;
  picture.max_mb_qp = 0;
  picture.largest_slice_bits = 0;
  for (const auto& slice : job.slices) {
    const size_t start = out.bytes_written();
    write_nal_unit(slice->data().bytes(), out, slice->nal());
    const SliceReport& report = slice->report();
    committed.add_slice_stats(report.entropy);
    bins += report.bins;
    qp_sum += report.entropy.qp_sum;
    picture.min_mb_qp = std::min(picture.min_mb_qp, report.entropy.min_qp);
    picture.max_mb_qp = std::max(picture.max_mb_qp, report.entropy.max_qp);
    // Measured in the access unit, so it includes what write_nal_unit() adds to the slice data.
    picture.largest_slice_bits =
        std::max<uint64_t>(picture.largest_slice_bits, 8 * (out.bytes_written() - start));
  }
  picture.avg_qp = static_cast<double>(qp_sum) / static_cast<double>(job.mbs.size());

  const size_t start_codes = settings.AnnexB ? 4 * job.slices.size() : 0;
  const bool aligned = video_type_has(settings.VideoType, kTypeAlignedUnits);
  const bool cabac = settings.EntropyMode == kEntropyCabac;
  size_t slice_bytes = 0;
  if (settings.RCMode != kIntraSize && cabac) {
    const int32_t mb_bits =
        aligned && picture.type != kPictureI ? kRawMbBits420 : raw_mb_bits(picture.params->seq);
    slice_bytes =
        min_slice_bytes(bins, static_cast<uint32_t>(job.mbs.size()), static_cast<uint32_t>(mb_bits));
  }
  // Adds the bytes up to the next multiple of 4 by unsigned wraparound: 2 after 10 bytes, none
  // after 12.
  if (aligned && !cabac) append_zero_bytes(out, -out.bytes_written() % 4, cabac);
  // The minimum covers slice data only, so start codes and headers are added to compare it with
  // the whole unit.
  append_cabac_zero_words(out, start_codes + slice_bytes + header_bytes, aligned ? 4 : 1);
  // Taken before the padding below, which depends on it and is therefore not part of the returned
  // size.
  const auto slice_bits = static_cast<int64_t>(8 * (out.bytes_written() - header_bytes));
  append_zero_bytes(out, static_cast<size_t>(committed.padding_bytes(slice_bits)), cabac);
  return slice_bits;
}

void finish_access_unit(PictureJob& job, const RateControl& committed) {
  EncoderPicture& picture = *job.picture;
  // The division rounds down: 20 extra bits ask for 2 bytes.
  const int32_t filler = committed.filler_bytes() + job.committed_checks.extra_bits / 8;
  if (filler > 0)
    picture.filler_bytes = static_cast<uint32_t>(write_filler_unit(
        job.access_unit, static_cast<size_t>(filler), picture.params->settings.AnnexB != 0));
  committed.buffer_fullness(picture.cpb_fullness_begin, picture.cpb_fullness_end);
}

}  // namespace h264out
