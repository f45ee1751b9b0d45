#pragma once

#include <atomic>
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

// What the queue needs to know of a session.
struct SessionParams {
  std::shared_ptr<const CodingParams> coding;
  int32_t parallel_pictures = 1;
  uint32_t tick_start = 0;  // position of the first frame on the time line, in field periods
};

// The input queue. It takes the host's frames in display order, converts and measures them, decides their
// types, and hands them out in coding order.
//
// One thread, the host's, calls PutFrame(), Update(), Flush(), SkipTicks() and NextInputNumber(). Another
// one, the encoding loop's, calls GetFrame() and ReleaseFrame(). The other functions may be called from any
// thread.
class src_queue_c {
 public:
  // Results of PutFrame().
  enum Result : int32_t { kOk = 0, kFailed = -1, kNotConverted = -5 };

  // `pool` may have no workers. `bell` is rung whenever a frame can be taken or the input has ended. All
  // arguments must outlive the queue. Throws std::bad_alloc.
  src_queue_c(const SessionParams& session, SharedThreadPool& pool, Bell& bell, const HostCallbacks& host,
              std::pmr::memory_resource* memory);

  // Takes the host's next frame. Blocks while every slot is taken and, after a flush, until the loop has
  // taken all frames before it. The host may free what the request points to as soon as the call returns.
  // After Abort(), it fails at once, and so it does once the look-ahead has run out of memory. Any other
  // frame that is refused leaves no trace.
  Result PutFrame(const EncodeRequest& request);

  // Changes how the frames that follow are converted and measured. If they change between limited and full
  // range, the first of them becomes an IDR frame, because only a new sequence parameter set can announce
  // that. If the matrix changes, the first one in RGB or CIE XYZ does.
  void Update(const CodingParams& params);

  // Ends the input: all frames so far become ready. Returns without waiting for the loop. More frames may
  // follow; they begin with an IDR picture. Throws std::bad_alloc if the look-ahead has run out of memory, so
  // that frames are lost.
  void Flush();

  // Returns the next frame in coding order, or null. Never blocks. Frames are held back as look-ahead until
  // the queue holds enough of them, or has been flushed.
  SourceFrame* GetFrame();
  // Returns true once the input has ended: the queue was flushed, no frame has come since, and all have been
  // taken.
  bool Ended() const;

  // Frees the slot of a frame once its last picture has been delivered.
  void ReleaseFrame(SourceFrame* frame);

  void Abort();  // wakes and refuses the producer; frames not yet taken are dropped

  // Leaves room on the time line, in field periods, for pictures that are shown in front of the next frame
  // without passing through the queue. May only be called while the queue holds no frame.
  void SkipTicks(uint32_t ticks);

  int32_t NextInputNumber() const { return next_number_; }  // of the next frame put

 private:
  src_frame_c* take_slot();
  Result fill(src_frame_c& frame, const EncodeRequest& request);
  void accept(src_frame_c& frame, const EncodeRequest& request);
  void start_look_ahead();
  void decide_arrived();
  void place(src_frame_c& frame);
  void arrange(src_frame_c& frame);
  void finish_group(bool input_ends);
  void hand_over_user_data(src_frame_c& frame);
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
  std::pmr::vector<Owned<src_frame_c>> slots_;  // made when they are first needed
  InputPreparation preparation_;
  CMasking masking_;
  int32_t next_number_ = 0;
  int32_t flushed_frames_ = 0;  // before the last flush
  uint32_t next_tick_;
  int32_t full_range_, last_full_range_;  // of the next frame, and of the one before
  bool new_matrix_ = false;               // since the last frame in RGB or CIE XYZ

  // Only the look-ahead uses these. It is one task at a time; while there is none, the host's thread may. But
  // MeasureLuma() is called at any time, for frames that have not arrived yet.
  Owned<frame_analysis_i> analysis_;
  SceneWindow window_;
  TypeDecision types_;
  CodingOrder order_;
  std::pmr::vector<src_frame_c*> looked_at_;  // in display order
  std::pmr::vector<src_frame_c*> decided_;    // in coding order, not published yet
  UserDataList idr_user_data_;                // for the next IDR frame

  std::atomic<bool> aborted_ = false;
  std::atomic<bool> failed_ = false;  // the look-ahead has run out of memory, which aborts the queue

  mutable std::mutex mutex_;                // guards what follows, and src_frame_c::in_use
  std::pmr::vector<src_frame_c*> arrived_;  // in display order, not looked at yet
  bool looking_ahead_ = false;              // there is a task that will take what has arrived
  std::pmr::vector<src_frame_c*> ready_;    // in coding order
  int32_t taken_ = 0;                       // by the consumer, not yet released
  bool flushed_ = false;

  ForkJoin look_ahead_task_;  // last: it uses the others
};

}  // namespace h264out
