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

// Reports finished pictures: it updates the statistics, measures the quality, and hands previews and access
// units to the callback.
class PictureReporter {
 public:
  PictureReporter(VideoCallback& callback, const CodingParams& params, CpuLevel level);

  // Called on the host's thread, with 1 before a frame is put, since its picture may come out at once, and
  // with -1 if it is then refused.
  void count_received(int32_t frames);
  // Delivers a coded picture. The data of an auxiliary picture belongs to the access unit of the picture
  // before it.
  void deliver(PictureJob& job, int32_t parallel_pictures);
  // What the statistics count of a picture of a coded stream. deliver_stream_picture() delivers it with the
  // bytes of `record`. More bytes of the same picture may follow with deliver_stream_unit().
  struct StreamPictureStats {
    bool second_field = false;
    uint32_t duration_ticks = 0;
    double frame_rate = 25;
    uint32_t removal_delay = 0;
    double start_ms = 0;  // when work on it began
  };
  bool deliver_stream_picture(const OutputRecord& record, const StreamPictureStats& picture,
                              const RateControl& buffer_model);
  bool deliver_stream_unit(std::span<const uint8_t> unit);
  // Delivers NAL units that belong to the last access unit, such as the end of the sequence.
  bool deliver_unit_without_picture(std::span<const uint8_t> unit, bool has_statistics = false);

  EncoderStatistics statistics() const;    // may be called from any thread
  bool failed() const { return failed_; }  // the host did not take an access unit

 private:
  void add_picture(const PictureJob& job, int32_t parallel_pictures);
  void add_auxiliary_bits(uint64_t bits);
  void add_stream_bits(int32_t bytes);
  void measure_quality(const EncoderPicture& picture);
  void measure_alpha(const EncoderPicture& picture);
  void send_previews(const EncoderPicture& picture);
  OutputRecord record_of(const PictureJob& job) const;

  VideoCallback& callback_;
  const CpuLevel level_;
  const double start_ms_;
  std::atomic<bool> failed_ = false;
  QualityMonitor monitor_;

  PlaneErrors run_[3], alpha_run_;  // since start()
  QualityFigures psnr_sum_;         // of all pictures

  mutable std::mutex mutex_;
  EncoderStatistics statistics_;
  double stream_frame_rate_ = 25;  // of the last coded stream
};

}  // namespace h264out
