#pragma once

#include <cstdint>
#include <mutex>

#include "engine/picture_job.h"
#include "engine/plane_errors.h"
#include "engine/quality_monitor.h"
#include "engine/statistics.h"
#include "engine/video_callback.h"
#include "picture/rate_control.h"

namespace h264out {

// Completes a picture: statistics, quality, previews, and the access unit itself, all of which go to the
// callback.
class PictureReporter {
 public:
  PictureReporter(IVideoCallback& callback, const CodingParams& params, CpuLevel level);

  // Host's thread. A frame counts before its picture can come out, and is taken back if it is refused.
  void count_received(int32_t frames);
  // An auxiliary picture goes on with the access unit of the picture before it.
  void deliver(EncPictureJob& job, int32_t parallel_pictures);
  // A picture of a coded stream. Its bytes are those of `record`; further ones may follow as units without a
  // picture.
  struct StreamPicture {
    bool second_field = false;
    uint32_t duration_ticks = 0;
    double frame_rate = 25;
    uint32_t removal_delay = 0;
    double start_ms = 0;  // when work on it began
  };
  bool deliver_stream_picture(const OutputRecord& record, const StreamPicture& picture,
                              const RateControl& buffer_model);
  bool deliver_stream_unit(std::span<const uint8_t> unit);
  // What ends the last access unit, such as the end-of-sequence unit.
  bool deliver_unit_without_picture(std::span<const uint8_t> unit);

  EncoderStatistics statistics() const;    // any thread
  bool failed() const { return failed_; }  // the host did not take an access unit

 private:
  void add_picture(const EncPictureJob& job, int32_t parallel_pictures);
  void add_auxiliary_bits(uint64_t bits);
  void add_stream_bits(int32_t bytes);
  void measure_quality(const EncPicture& picture);
  void measure_alpha(const EncPicture& picture);
  void send_previews(const EncPicture& picture);
  OutputRecord record_of(const EncPictureJob& job) const;

  IVideoCallback& callback_;
  const CpuLevel level_;
  const double start_ms_;
  std::atomic<bool> failed_ = false;
  QualityMonitor monitor_;

  PlaneErrors run_[3], alpha_run_;  // since Start
  QualityFigures psnr_sum_;         // of all pictures

  mutable std::mutex mutex_;
  EncoderStatistics statistics_;
  double stream_frame_rate_ = 25;  // of the last coded stream
};

}  // namespace h264out
