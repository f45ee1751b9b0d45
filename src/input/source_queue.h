#pragma once

#include <atomic>
#include <cstdint>
#include <memory>
#include <memory_resource>
#include <mutex>
#include <vector>

#include "input/coding_order.h"
#include "input/encode_request.h"
#include "input/frame_analysis.h"
#include "input/input_prepare.h"
#include "input/masking.h"
#include "input/queued_frame.h"
#include "input/scene_window.h"
#include "input/type_decision.h"
#include "runtime/bell.h"
#include "runtime/host_callbacks.h"
#include "runtime/memory.h"
#include "runtime/plane_memory.h"
#include "runtime/thread_pool.h"
#include "settings/coding_params.h"

namespace h264out {

// What the queue needs to know of a session.
struct SessionParams {
  std::shared_ptr<const CodingParams> coding;
  int32_t parallel_pictures = 1;
};

// The input queue. It takes the host's frames in display order, converts and measures them, decides their
// types, and hands them out in coding order.
//
// One thread, the host's, calls put_frame(), update(), flush(), skip_ticks() and next_input_number(). Another
// one, the encoding loop's, calls take_frame() and release_frame(). The other functions may be called from
// any thread.
class SourceQueue {
 public:
  // Results of put_frame().
  enum Result : int32_t { kOk = 0, kFailed = -1, kNotConverted = -5 };

  // `pool` may have no workers. `bell` is rung whenever a frame can be taken or the input has ended. All
  // arguments must outlive the queue. Throws std::bad_alloc.
  SourceQueue(const SessionParams& session, SharedThreadPool& pool, Bell& bell, const HostCallbacks& host,
              std::pmr::memory_resource* memory);

  // Takes the host's next frame. Blocks while every slot is taken and, after a flush, until the loop has
  // taken all frames before it. The host may free what the request points to as soon as the call returns.
  // After abort(), it fails at once, and so it does once the look-ahead has run out of memory. Any other
  // frame that is refused leaves no trace.
  Result put_frame(const EncodeRequest& request);

  // Changes how the frames that follow are converted and measured. If they change between limited and full
  // range, the first of them becomes an IDR frame, because only a new sequence parameter set can announce
  // that. If the matrix changes, the first one in RGB or CIE XYZ does.
  void update(const CodingParams& params);

  // Ends the input: all frames so far become ready. Returns without waiting for the loop. More frames may
  // follow; they begin with an IDR picture. Throws std::bad_alloc if the look-ahead has run out of memory, so
  // that frames are lost.
  void flush();

  // Returns the next frame in coding order, or null. Never blocks. Frames are held back as look-ahead until
  // the queue holds enough of them, or has been flushed.
  SourceFrame* take_frame();
  // Returns true once the input has ended: the queue was flushed, no frame has come since, and all have been
  // taken.
  bool ended() const;

  // Frees the slot of a frame once its last picture has been delivered.
  void release_frame(SourceFrame* frame);

  void abort();  // wakes and refuses the producer; frames not yet taken are dropped

  // Leaves room on the time line, in field periods, for pictures that are shown in front of the next frame
  // without passing through the queue. May only be called while the queue holds no frame.
  void skip_ticks(uint32_t ticks);

  int32_t next_input_number() const { return next_number_; }  // of the next frame put

 private:
  QueuedFrame* take_slot();
  Result fill(QueuedFrame& frame, const EncodeRequest& request);
  void accept(QueuedFrame& frame, const EncodeRequest& request);
  void start_look_ahead();
  void decide_arrived();
  void place(QueuedFrame& frame);
  void arrange(QueuedFrame& frame);
  void finish_group(bool input_ends);
  void hand_over_user_data(QueuedFrame& frame);
  void publish();  // makes the decided frames ready; called with the mutex held

  const std::shared_ptr<const CodingParams> params_;
  SharedThreadPool& pool_;
  Bell& bell_;
  const HostCallbacks& host_;
  std::pmr::memory_resource* const memory_;
  const bool synchronous_;   // the host waits until its frames are coded
  const size_t look_ahead_;  // ready frames that are held back
  const size_t slot_count_;

  // Only the host's thread uses the following members.
  PlaneMemory plane_memory_;
  std::pmr::vector<Owned<QueuedFrame>> slots_;  // made when they are first needed
  InputPreparation preparation_;
  Masking masking_;
  int32_t next_number_ = 0;
  int32_t flushed_frames_ = 0;            // before the last flush
  uint32_t next_tick_ = 0;                // position of the next frame on the time line, in field periods
  int32_t full_range_, last_full_range_;  // of the next frame, and of the one before
  bool new_matrix_ = false;               // since the last frame in RGB or CIE XYZ

  // Only the look-ahead uses these. It is one task at a time; while there is none, the host's thread may. But
  // measure_luma() is called at any time, for frames that have not arrived yet.
  Owned<FrameAnalysis> analysis_;
  SceneWindow window_;
  TypeDecision types_;
  CodingOrder order_;
  std::pmr::vector<QueuedFrame*> looked_at_;  // in display order
  std::pmr::vector<QueuedFrame*> decided_;    // in coding order, not published yet
  UserDataList idr_user_data_;                // for the next IDR frame

  std::atomic<bool> aborted_ = false;
  std::atomic<bool> failed_ = false;  // the look-ahead has run out of memory, which aborts the queue

  mutable std::mutex mutex_;                // guards what follows, and QueuedFrame::in_use
  std::pmr::vector<QueuedFrame*> arrived_;  // in display order, not looked at yet
  bool looking_ahead_ = false;              // there is a task that will take what has arrived
  std::pmr::vector<QueuedFrame*> ready_;    // in coding order
  int32_t taken_ = 0;                       // by the consumer, not yet released
  bool flushed_ = false;

  ForkJoin look_ahead_task_;  // last: it uses the others
};

}  // namespace h264out
