#pragma once

#include <h264out/byte_stream.h>
#include <h264out/host_functions.h>

#include <atomic>
#include <functional>
#include <optional>

#include "api/preview.h"
#include "api/time_stamps.h"
#include "engine/statistics.h"
#include "engine/video_callback.h"
#include "runtime/host_callbacks.h"
#include "settings/internal_settings.h"

namespace h264out {

// Delivers the engine's results to the host: access units and side messages to its stream, and pictures to
// its previews. The engine calls the two virtual functions, from whichever thread delivers. The other
// functions belong to the host's thread.
class StreamOutput final : public VideoCallback {
 public:
  // `encoder` is what the host's debug printer gets. `statistics` returns those of the running session. All
  // arguments must outlive this object.
  StreamOutput(EncoderInstance* encoder, const HostCallbacks& host,
               std::function<EncoderStatistics()> statistics, std::pmr::memory_resource* memory);

  // Prepares for a new session. Called while none runs.
  void begin(ByteStream& stream, const InternalSettings& settings);

  // Takes the time of the first frame. Called before the engine gets that frame.
  void take_first_time(const FrameTimeStamp& time) { time_stamps_->begin(time); }

  // Converts a picture of the host for one of its previews. May only be called while the engine has nothing
  // to deliver.
  void show_decoded_picture(const PreviewFrame& picture, PreviewFrame& preview) {
    preview_.write(picture, preview);
  }

  // Returns true if the host has refused data in this session. Nothing more is delivered then.
  bool failed() const { return failed_; }

  bool on_coded_picture(const OutputRecord& record) override;
  void on_preview_frame(const PreviewPicture& picture) override;

 private:
  template <class Message>
  void send(uint32_t id, Message message);
  void send_before_bytes(const OutputRecord& record, const InternalSettings& settings);
  EncoderStatistics send_statistics();
  void send_after_bytes(const OutputRecord& record, const InternalSettings& settings);
  void send_timing(const OutputRecord& record);
  uint32_t bit_rate_since_last_message(const InternalSettings& settings);
  bool write(const uint8_t* data, uint32_t size);

  EncoderInstance* const encoder_;
  const HostCallbacks& host_;
  const std::function<EncoderStatistics()> statistics_;
  PreviewWriter preview_;

  ByteStream* stream_ = nullptr;
  std::atomic<bool> failed_ = false;

  // Only the thread that delivers uses these members.
  std::optional<TimeStamps> time_stamps_;
  EncoderStatistics last_statistics_;   // at the picture before
  uint64_t bytes_ = 0;                  // since the last StreamInfoMessage
  uint32_t frames_at_stream_info_ = 0;  // coded when that message was sent
};

}  // namespace h264out
