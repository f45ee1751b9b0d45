#pragma once

#include <atomic>
#include <cstdint>
#include <deque>
#include <memory>
#include <memory_resource>
#include <mutex>
#include <vector>

#include "bitstream/composer.h"
#include "engine/picture_job.h"
#include "engine/picture_loop.h"
#include "engine/picture_reporter.h"
#include "engine/settings_changes.h"
#include "engine/size_gate.h"
#include "picture/dpb.h"
#include "picture/picture_queue.h"
#include "picture/rate_control.h"

namespace h264out {

// Does the steps of the loop: takes pictures from the queue, has their slices coded on the pool, judges their
// sizes with two rate controllers, and puts the access units together. All of this runs on the loop's thread,
// except for the tasks that it forks.
class PictureCoder final : public LoopServices {
 public:
  struct Setup {
    CodingParamsPtr params;
    SourceQueue& source;
    SharedThreadPool& pool;
    Bell& bell;
    CpuLevel level;
    int32_t parallel_pictures;
    SettingsChanges& changes;
    PictureReporter& reporter;
    StatsStore* stats;
    const HostCallbacks& host;
    std::pmr::memory_resource* memory;
  };
  explicit PictureCoder(const Setup& setup);

  void stop();  // may be called from any thread; ends the loop
  // Called on the host's thread, after the input queue's flush(). Returns when every frame put before has
  // been delivered, or the loop has ended.
  void wait_until_drained();
  void loop_has_ended();
  void sum_up_warnings() const { warnings_.sum_up(); }  // called when the loop has ended

  // The host's thread passes coded streams on by itself, while the loop is idle and every picture has been
  // delivered. It counts their pictures with these functions. The first one puts changed settings into force.
  void take_changes();
  void begin_stream() { queue_.begin_stream(); }
  uint32_t end_stream() { return queue_.end_stream(); }
  StreamTimes place_stream_picture(const StreamPlace& place) { return queue_.place_stream_picture(place); }
  // Gives access to the buffer model, which has to know their sizes, too.
  RateControl& buffer_model() { return *committed_; }

  Fetched fetch(int slot) override;
  bool input_ended() override;
  bool stopping() override { return stopping_; }
  void prepare(int slot) override;
  void choose_qp(int slot) override;
  void start_analysis(int slot) override;
  bool analysed(int slot) override;
  Verdict judge_estimate(int slot) override;
  void start_coding(int slot) override;
  bool reconstructed(int slot) override;
  bool written(int slot) override;
  void store(int slot) override;
  Verdict judge_size(int slot) override;
  void cancel(int slot) override;
  void forget_plans() override;
  void deliver(int slot) override;
  void drained() override;
  bool help() override;

 private:
  PictureJob& job(int slot) { return *jobs_[static_cast<size_t>(slot)]; }
  void change_settings();
  int32_t next_refresh_row(const EncoderPicture& picture);
  PictureSize size_of(const PictureJob& job, int64_t total_bits, int64_t slice_bits) const;
  PictureSize estimated_size(const PictureJob& job) const;
  void replay(const PictureJob& job);

  const Setup setup_;
  CodingParamsPtr params_;
  std::shared_ptr<const SliceTools> tools_;
  PictureQueue queue_;
  DecodedPictureBuffer dpb_;
  Composer composer_;
  Owned<RateControl> committed_, planning_;
  LimitWarnings warnings_;
  std::pmr::vector<Owned<PictureJob>> jobs_;
  std::pmr::deque<int> in_flight_;  // slots, oldest picture first
  bool second_field_next_ = false;
  double size_ratio_[4] = {1, 1, 1, 1};  // by picture type
  bool estimates_fit_ = true;            // the last picture's was accepted at the first attempt
  int32_t refresh_row_ = 0;              // of the intra-refresh band
  std::atomic<bool> stopping_ = false;

  std::mutex mutex_;
  uint64_t flushes_ = 0;       // that the host has asked for
  uint64_t flushes_seen_ = 0;  // when the loop last looked for the end of the input
  uint64_t flushes_drained_ = 0;
  bool loop_ended_ = false;
};

}  // namespace h264out
