#pragma once

#include <cstdint>
#include <cstdio>
#include <memory>
#include <memory_resource>
#include <span>

#include "engine/settings_changes.h"
#include "engine/statistics.h"
#include "engine/transrate_entry.h"
#include "engine/video_callback.h"
#include "input/encode_request.h"
#include "runtime/host_callbacks.h"
#include "runtime/memory.h"
#include "settings/internal_settings.h"

namespace h264out {

class StatsStore;

// What the host is told when its data can't be used.
inline constexpr char kNotAttached[] = "H.264/AVC Error: failed to attach video data.";

// The encoder behind the exported functions. Only one thread of the host may call it at a time; but any
// thread may call statistics().
//
//   set_settings(), start(), put_frame() ..., flush(), [put_frame() ..., flush(),] stop_loop(),
//   finish_stream(), stop(), [start() ...]
//
// flush() and put_frame() fail when they are called from the callback.
class EncoderEngine {
 public:
  enum State : int32_t { kCreated = 0, kRunning = 1, kStopped = 2 };
  enum PutResult : int32_t { kAccepted = 0, kRefused = -1, kNotConverted = -5, kNotRunning = 4 };

  // Throws std::bad_alloc. `host` and `memory` outlive the engine.
  EncoderEngine(const HostCallbacks& host, std::pmr::memory_resource* memory);
  ~EncoderEngine();  // stops a running engine

  State state() const { return state_; }

  // Brings the settings into their ranges, and keeps them for the next start(). Returns false, and keeps
  // nothing, if that does not make them valid.
  bool set_settings(InternalSettings settings, const FrameInfo& frame);
  // These settings are in their ranges, and include the changes made while running.
  const InternalSettings& settings() const { return settings_; }
  const FrameInfo& frame_info() const { return frame_; }
  // While the encoder runs, coding tools change with the next picture, and everything else with the next IDR
  // picture behind the frames put so far. Returns false, and changes nothing, if the settings are refused.
  bool update_settings(InternalSettings settings);
  // Copies the parameter set of the configuration module, which the stream carries as user data. It has 1 to
  // 4,096 bytes.
  bool set_config_param_set(std::span<const uint8_t> bytes);

  // Builds everything that a run needs. If it fails, the engine is stopped again. `stats` are those of
  // two-pass coding, or null; they are written on the engine's thread. `hook` gets the pictures of coded
  // streams that are coded again, and may be null.
  bool start(VideoCallback& callback, StatsStore* stats, PictureHook hook = nullptr);
  // Returns true if the caller was itself called by the engine, and therefore must not wait for it.
  bool is_own_thread() const;
  // Takes a frame. Blocks while the input queue is full.
  PutResult put_frame(const EncodeRequest& request);
  // Takes a piece of a coded stream in place of frames. The stream is passed on or coded again on this
  // thread, and whatever is complete has been delivered when the call returns. begin_stream() delivers
  // everything that was put before; put_stream() calls it if the caller has not. If the stream itself is at
  // fault, the host has been told why.
  bool begin_stream(StreamPiece::Mode mode);
  bool put_stream(const StreamPiece& piece);
  // Finds the SEI user data in a piece of a coded stream, for the next frame. The list is valid until the
  // next call.
  bool collect_user_data(std::span<const uint8_t> stream, const HostUserDataItem*& list);
  // Ends the input, and returns when every frame put so far has been delivered. More frames may follow.
  // Returns false if a frame could not be delivered, or if a coded stream since the last flush was cut off.
  bool flush();
  // Stops the loop. Frames that are still in the encoder are dropped, and further ones are refused.
  void stop_loop();
  // Delivers the end-of-sequence unit if the settings ask for one. Called after stop_loop(). Returns false if
  // the stream is not whole.
  bool finish_stream();
  void stop();

  // Returns the parameter sets of the current settings as NAL units. The encoder need not run.
  std::pmr::vector<uint8_t> parameter_sets() const;

  EncoderStatistics statistics() const;
  // Writes the statistics as text, in the form that PrintProgress asks for. Returns false without a file. No
  // exported function reaches this; it serves programs that link the engine.
  bool print_quality_summary(std::FILE* file) const;

 private:
  struct Run;

  CodingParamsPtr derive() const;
  void end_stream();
  void flush_frames();
  template <class Work>
  bool deliver_here(Work work);

  const HostCallbacks& host_;
  std::pmr::memory_resource* const memory_;
  State state_ = kCreated;
  InternalSettings settings_;
  FrameInfo frame_;
  std::pmr::vector<uint8_t> config_param_set_;
  EncoderStatistics last_statistics_;  // of the run that has ended
  Owned<Run> run_;
};

}  // namespace h264out
