#pragma once

#include <cstdint>
#include <memory>
#include <memory_resource>

#include "inque/encode_request.h"
#include "records/source_frame.h"
#include "runtime/host_callbacks.h"
#include "runtime/sync.h"
#include "runtime/thread_pool.h"
#include "settings/coding_params.h"

namespace h264out {

// What the engine settles when it starts and the settings do not say.
struct SessionParams {
  std::shared_ptr<const CodingParams> coding;
  int32_t parallel_pictures = 1;
  uint32_t tick_start = 0;
};

// The input queue: takes the host's frames in display order, converts, measures and types them, and hands
// them out in coding order.
//
// One producer thread calls PutFrame() and Flush(); one consumer thread, the encoding loop, calls GetFrame()
// and ReleaseFrame(). Abort() may come from any thread.
class src_queue_c {
 public:
  // Results of PutFrame().
  enum Result : int32_t { kOk = 0, kFailed = -1, kNotConverted = -5 };

  // `pool` may have no workers; `bell` is rung whenever a frame can be taken or the input has ended. All
  // arguments outlive the queue. Throws std::bad_alloc.
  src_queue_c(const SessionParams& session, SharedThreadPool& pool, Bell& bell, const HostCallbacks& host,
              std::pmr::memory_resource* memory);
  ~src_queue_c();

  // Blocks while every slot is taken. The request may be freed when the call returns. An aborted queue
  // refuses at once; a refused frame leaves no trace.
  Result PutFrame(const EncodeRequest& request);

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
  void Reinit(const SessionParams& session);  // after Abort() or a change of settings, with no frame taken

  int32_t NextInputNumber() const;  // of the next frame put
  uint32_t Pending() const;         // frames put and not yet taken

 private:
  struct State;
  std::unique_ptr<State> state_;
};

}  // namespace h264out
