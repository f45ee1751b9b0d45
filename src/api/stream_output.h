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

// Delivers what the engine has coded to the host: access units and side messages to its stream, pictures to
// its previews. The engine's thread calls the two virtual functions; the others belong to the host's.
class StreamOutput final : public IVideoCallback {
 public:
  // `encoder` is what the host knows it by. The statistics are those of the running session. The arguments
  // outlive this object.
  StreamOutput(EncoderInstance* encoder, const HostCallbacks& host,
               std::function<EncoderStatistics()> statistics, std::pmr::memory_resource* memory);

  // While no session runs.
  void begin(ByteStream& stream, const InternalSettings& settings);

  // Of the first frame; before the engine has it.
  void take_first_time(const FrameTimeStamp& time) { time_stamps_->begin(time); }

  // Converts a picture of the host for one of its previews. Only while the engine has nothing to deliver.
  void show_decoded_picture(const PreviewFrame& picture, PreviewFrame& preview) {
    preview_.write(picture, preview);
  }

  // The host has refused data in this session. Nothing more is delivered.
  bool failed() const { return failed_; }

  bool OnCodedPicture(const OutputRecord& record) override;
  void OnPreviewFrame(const PreviewPicture& picture) override;

 private:
  template <class Message>
  void send(uint32_t id, Message message);
  void send_before_bytes(const OutputRecord& record, const InternalSettings& settings);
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

  // Of the engine's thread.
  std::optional<TimeStamps> time_stamps_;
  EncoderStatistics last_statistics_;   // at the picture before
  uint64_t bytes_ = 0;                  // since the last stream information ...
  uint32_t frames_at_stream_info_ = 0;  // ... which came when so many frames were coded
};

}  // namespace h264out
