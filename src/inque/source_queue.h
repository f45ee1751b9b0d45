#pragma once

#include <condition_variable>
#include <cstdint>
#include <memory>
#include <memory_resource>
#include <mutex>
#include <vector>

#include "inque/coding_order.h"
#include "inque/encode_request.h"
#include "inque/frame_analysis.h"
#include "inque/input_prepare.h"
#include "inque/masking.h"
#include "inque/scene_window.h"
#include "inque/src_frame.h"
#include "inque/type_decision.h"
#include "runtime/host_callbacks.h"
#include "runtime/memory.h"
#include "runtime/plane_memory.h"
#include "runtime/sync.h"
#include "runtime/thread_pool.h"
#include "settings/coding_params.h"

namespace h264out {

// What the engine settles when it starts and the settings do not say.
struct SessionParams {
  std::shared_ptr<const CodingParams> coding;
  int32_t parallel_pictures = 1;
  uint32_t tick_start = 0;  // position of the first frame on the time line, in field periods
};

// The input queue: takes the host's frames in display order, converts, measures and types them, and hands
// them out in coding order.
//
// One producer thread calls PutFrame(), Update(), Flush() and NextInputNumber(); one consumer thread, the
// encoding loop, calls GetFrame() and ReleaseFrame(). The others may come from any thread.
class src_queue_c {
 public:
  // Results of PutFrame().
  enum Result : int32_t { kOk = 0, kFailed = -1, kNotConverted = -5 };

  // `pool` may have no workers; `bell` is rung whenever a frame can be taken or the input has ended. All
  // arguments outlive the queue. Throws std::bad_alloc.
  src_queue_c(const SessionParams& session, SharedThreadPool& pool, Bell& bell, const HostCallbacks& host,
              std::pmr::memory_resource* memory);

  // Blocks while every slot is taken, and after a flush until the frames before it have been taken. The
  // request may be freed when the call returns. An aborted queue refuses at once; a refused frame leaves no
  // trace.
  Result PutFrame(const EncodeRequest& request);

  // How the frames that follow are converted and measured. Another range of the coded samples has to be
  // announced, so it begins with an IDR frame.
  void Update(const InternalSettings& settings);

  // End of the input: every frame put so far becomes ready. Returns at once; more frames may follow, and
  // begin with an IDR picture.
  void Flush();

  // The next frame in coding order, or null. Never blocks. Frames are held back as look-ahead until the queue
  // holds enough of them or has been flushed.
  SourceFrame* GetFrame();
  // The input has ended: it was flushed, nothing has been put since, and every frame has been taken.
  bool Ended() const;

  // Gives a frame back after output, with the second field of a pair.
  void ReleaseFrame(SourceFrame* frame);

  void Abort();  // wakes and refuses the producer; frames not yet taken are dropped

  // Something else is shown for so many field periods in front of the next frame. Only behind a flush.
  void SkipTicks(uint32_t ticks);

  int32_t NextInputNumber() const { return next_number_; }  // of the next frame put

 private:
  src_frame_c* take_slot();
  Result fill(src_frame_c& frame, const EncodeRequest& request);
  void accept(src_frame_c& frame);
  void arrange(src_frame_c& frame);
  void finish_group(bool input_ends);
  void hand_over_user_data(src_frame_c& frame);
  void publish();  // what is decided; with the mutex held

  const std::shared_ptr<const CodingParams> params_;
  Bell& bell_;
  const HostCallbacks& host_;
  std::pmr::memory_resource* const memory_;
  const bool synchronous_;   // the host waits until its frames are coded
  const size_t look_ahead_;  // ready frames that are held back
  const size_t slot_count_;

  // The producer's.
  PlaneMemory plane_memory_;
  std::pmr::vector<Owned<src_frame_c>> slots_;  // made when they are first needed
  InputPreparation preparation_;
  CMasking masking_;
  Owned<frame_analysis_i> analysis_;
  SceneWindow window_;
  TypeDecision types_;
  CodingOrder order_;
  std::pmr::vector<src_frame_c*> decided_;  // in coding order, not published yet
  UserDataList idr_user_data_;              // for the next IDR frame
  int32_t next_number_ = 0;
  uint32_t next_tick_;
  int32_t full_range_, last_full_range_;  // of the next frame, and of the one before

  mutable std::mutex mutex_;  // guards what follows, and src_frame_c::in_use
  std::condition_variable changed_;
  std::pmr::vector<src_frame_c*> ready_;  // in coding order
  int32_t taken_ = 0;                     // by the consumer, not yet released
  bool flushed_ = false;
  bool aborted_ = false;
};

}  // namespace h264out
