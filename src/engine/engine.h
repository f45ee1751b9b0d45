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
#include "inque/encode_request.h"
#include "runtime/host_callbacks.h"
#include "runtime/memory.h"
#include "settings/internal_settings.h"

namespace h264out {

class StatsStore;

// What the host is told when its data can't be used.
inline constexpr char kNotAttached[] = "H.264/AVC Error: failed to attach video data.";

// The encoder behind the exported functions. Only one thread of the host may call it at a time; but any
// thread may call GetStatistics.
//
//   SetSettings, Start, PutFrame ..., Flush, [PutFrame ..., Flush,] Drain, FinishStream, Stop, [Start ...]
//
// Flush and PutFrame fail when they are called from the callback.
class CVideoEncoderAVC {
 public:
  enum State : int32_t { kCreated = 0, kRunning = 1, kStopped = 2 };
  enum PutResult : int32_t { kAccepted = 0, kRefused = -1, kNotConverted = -5, kNotRunning = 4 };

  // Throws std::bad_alloc. `host` and `memory` outlive the engine.
  CVideoEncoderAVC(const HostCallbacks& host, std::pmr::memory_resource* memory);
  ~CVideoEncoderAVC();  // stops a running engine

  State GetState() const { return state_; }

  // Brings the settings into their ranges, and keeps them for the next Start. Returns false, and keeps
  // nothing, if that does not make them valid.
  bool SetSettings(InternalSettings settings, const FrameInfo& frame);
  // These settings are in their ranges, and include the changes made while running.
  const InternalSettings& GetSettings() const { return settings_; }
  const FrameInfo& GetFrameInfo() const { return frame_; }
  // While the encoder runs, coding tools change with the next picture, and everything else with the next IDR
  // picture behind the frames put so far. Returns false, and changes nothing, if the settings are refused.
  bool UpdateSettings(InternalSettings settings);
  // Copies the parameter set of the configuration module, which the stream carries as user data. It has 1 to
  // 4,096 bytes.
  bool SetConfigParamSet(std::span<const uint8_t> bytes);

  // Builds everything that a run needs. If it fails, the engine is stopped again. `statistics` are those of
  // two-pass coding, or null; they are written on the engine's thread. `hook` gets the pictures of coded
  // streams that are coded again, and may be null.
  bool Start(IVideoCallback& callback, StatsStore* statistics, PictureHook hook = nullptr);
  // Returns true if the caller was itself called by the engine, and therefore must not wait for it.
  bool IsOwnThread() const;
  // Takes a frame. Blocks while the input queue is full.
  PutResult PutFrame(const EncodeRequest& request);
  // Takes a piece of a coded stream in place of frames. The stream is passed on or coded again on this
  // thread, and whatever is complete has been delivered when the call returns. BeginStream() delivers
  // everything that was put before; PutStream() calls it if the caller has not. If the stream itself is at
  // fault, the host has been told why.
  bool BeginStream(StreamPiece::Mode mode);
  bool PutStream(const StreamPiece& piece);
  // Finds the SEI user data in a piece of a coded stream, for the next frame. The list is valid until the
  // next call.
  bool CollectUserData(std::span<const uint8_t> stream, const HostUserDataItem*& list);
  // Ends the input, and returns when every frame put so far has been delivered. More frames may follow.
  // Returns false if a frame could not be delivered, or if a coded stream since the last flush was cut off.
  bool Flush();
  // Stops the loop. Frames that are still in the encoder are dropped, and further ones are refused.
  void Drain();
  // Delivers the end-of-sequence unit if the settings ask for one. Called after Drain. Returns false if the
  // stream is not whole.
  bool FinishStream();
  void Stop();

  // Returns the parameter sets of the current settings as NAL units. The encoder need not run.
  std::pmr::vector<uint8_t> GetParSets() const;

  EncoderStatistics GetStatistics() const;
  // Writes the statistics as text, in the form that PrintProgress asks for. Returns false without a file. No
  // exported function reaches this; it serves programs that link the engine.
  bool PrintQualitySummary(std::FILE* file) const;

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
