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

// What the host hears when data that it has put is not taken.
inline constexpr char kNotAttached[] = "H.264/AVC Error: failed to attach video data.";

// The encoder behind the exported functions. One host thread calls it at a time; GetStatistics may come from
// any.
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

  // Clamps the record and keeps it for the next Start. False: no valid settings come out of it, nothing is
  // kept.
  bool SetSettings(InternalSettings settings, const FrameInfo& frame);
  const InternalSettings& GetSettings() const {
    return settings_;
  }  // as clamped, with changes made while running
  const FrameInfo& GetFrameInfo() const { return frame_; }
  // While running: tools change with the next picture, everything else with the next IDR picture behind the
  // frames put so far. False: refused, nothing changes.
  bool UpdateSettings(InternalSettings settings);
  // Parameter set of the configuration module, sent as user data; copied. 1 to 4,096 bytes.
  bool SetConfigParamSet(std::span<const uint8_t> bytes);

  // Builds everything that a run needs. On failure the engine is stopped again. `statistics` are those of
  // two-pass coding, or null; they are written on the engine's thread. `hook` sees the pictures of streams
  // that are coded again; it may be null.
  bool Start(IVideoCallback& callback, StatsStore* statistics, PictureHook hook = nullptr);
  // The caller was itself called by the engine, so it cannot wait for it.
  bool IsOwnThread() const;
  // Blocks while the input queue is full.
  PutResult PutFrame(const EncodeRequest& request);
  // A coded stream in place of frames: it goes through or is coded again on this thread, and what is whole
  // has been delivered when the call returns. Begin a stream, or one with another mode, before its first
  // piece: that delivers everything put before. When it fails, the host has been told why.
  bool BeginStream(StreamPiece::Mode mode);
  bool PutStream(const StreamPiece& piece);
  // The SEI user data in a piece of a stream, for the next frame. The list is valid until the next call.
  bool CollectUserData(std::span<const uint8_t> stream, const HostUserDataItem*& list);
  // End of the input: returns when every frame put so far has been delivered. More frames may follow. False:
  // a frame could not be delivered.
  bool Flush();
  // Stops the loop; frames still in the encoder are dropped, and further ones refused.
  void Drain();
  // After Drain: delivers the end-of-sequence unit if the settings ask for one. False: the stream is not
  // whole.
  bool FinishStream();
  void Stop();

  // The parameter sets of the current settings as NAL units, also without Start.
  std::pmr::vector<uint8_t> GetParSets() const;

  EncoderStatistics GetStatistics() const;
  // Writes the statistics as text, in the form that PrintProgress asks for. No exported function does this;
  // it serves programs that link the engine. False without a file.
  bool PrintQualitySummary(std::FILE* file) const;

 private:
  struct Run;

  CodingParamsPtr derive() const;
  bool end_stream();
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
