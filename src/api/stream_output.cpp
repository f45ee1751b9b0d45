/*
 * Hands coded data to the host's stream and surrounds it with messages. begin() must come first,
 * since it sets the stream and the time stamps that the rest relies on. For each picture
 * on_coded_picture() sends what describes it, then the bytes, then the statistics, sizes and
 * times. The last statistics and a byte count are carried from picture to picture to report
 * differences and rates. Previews take a separate path through PreviewWriter.
 */
#include "api/stream_output.h"

#include <algorithm>
#include <cstring>
#include <type_traits>

#include "api/side_messages.h"
#include "records/source_frame.h"

namespace h264out {
StreamOutput::StreamOutput(EncoderInstance* encoder, const HostCallbacks& host,
                           std::function<EncoderStatistics()> statistics, std::pmr::memory_resource* memory)
    : encoder_(encoder), host_(host), statistics_(std::move(statistics)), preview_(host, memory) {}

void StreamOutput::begin(ByteStream& stream, const InternalSettings& settings) {
  // Only the address is kept, so the stream must exist for as long as the session puts out data.
  stream_ = &stream;
  failed_ = false;
  time_stamps_.emplace(settings);
  last_statistics_ = {};
  bytes_ = 0;
  frames_at_stream_info_ = 0;
}

bool StreamOutput::on_coded_picture(const OutputRecord& record) {
  // After one failed write nothing more is sent until the next begin(), so the host never gets a
  // stream with a gap.
  if (failed_ || record.size <= 0) return false;
  // Data with a negative type is written and counted too, but gets no messages about a picture.
  const bool has_picture = record.picture_type >= 0;
  if (has_picture) send_before_bytes(record, *record.settings);
  if (!write(record.data, record.size)) {
    failed_ = true;
    host_.err_printf("H.264/AVC Error: Unable to transfer data to the output stream.");
    return false;
  }
  bytes_ += record.size;
  if (has_picture) send_after_bytes(record, *record.settings);
  if (record.has_statistics) send_statistics();
  send(H264OUT_MESSAGE_PICTURE_SIZE, picture_size_message(record.sizes));
  send_timing(record);
  return true;
}

void StreamOutput::on_preview_frame(const PreviewPicture& picture) {
  preview_.write(picture);
}

// The message is taken by value because auxinfo() gets a writable pointer. That pointer is good
// only during the call.
template <class Message>
void StreamOutput::send(uint32_t id, Message message) {
  static_assert(std::is_trivially_copyable_v<Message>);
  stream_->auxinfo(stream_, 0, id, &message, sizeof message);
}

void StreamOutput::send_before_bytes(const OutputRecord& record, const InternalSettings& settings) {
  if (record.scene_code == kRequestSceneCut)
    host_.dbg_printf(encoder_, 3, "H.264/AVC: New scene detected at frame %d.", record.display_count / 2);
  if (record.scene_code == kRequestIntra || record.scene_code == kRequestIdr)
    host_.dbg_printf(encoder_, 3, "H.264/AVC: New chapter started at frame %d.", record.display_count / 2);

  if (record.has_sps) {
    // Asking for the bit rate also restarts its measurement, so it must be done just once for each
    // of these messages.
    send(H264OUT_MESSAGE_STREAM_INFO, stream_info_message(settings, bit_rate_since_last_message(settings)));
    send(H264OUT_MESSAGE_GOP_INFO, gop_info_message(settings, record));
  }
  if (record.has_pps) send(H264OUT_MESSAGE_PARAMETER_SETS, parameter_sets_message(record));
  send(H264OUT_MESSAGE_PICTURE_INFO, picture_info_message(settings, record));
  if (record.has_timing) send(H264OUT_MESSAGE_PICTURE_TIMING, picture_timing_message(record.timing));
  if (record.has_buffering_period)
    send(H264OUT_MESSAGE_BUFFERING_PERIOD, buffering_period_message(record.buffering_period));
}

EncoderStatistics StreamOutput::send_statistics() {
  const EncoderStatistics statistics = statistics_();
  send(H264OUT_MESSAGE_ENCODER_STATISTICS, encoder_statistics_message(statistics, last_statistics_));
  // The snapshot is the base for the next differences. Returning it lets the caller report the
  // same figures without asking again.
  return last_statistics_ = statistics;
}

void StreamOutput::send_after_bytes(const OutputRecord& record, const InternalSettings& settings) {
  const EncoderStatistics statistics = send_statistics();
  send(H264OUT_MESSAGE_BUFFER_FULLNESS, buffer_fullness_message(settings, statistics));
  host_.dbg_printf(encoder_, 4, "H.264/AVC: beg fullness = %d, end fullness = %d", statistics.fullness_before,
                   statistics.fullness_after);
  // Shorter private data can't hold a time stamp and is not sent. The copy avoids any demand on
  // the alignment of the bytes.
  if (record.private_size >= sizeof(FrameTimeStamp)) {
    FrameTimeStamp data;
    std::memcpy(&data, record.private_data, sizeof data);
    send(H264OUT_MESSAGE_HOST_DATA, data);
  }
}

void StreamOutput::send_timing(const OutputRecord& record) {
  // Stays in use for data without a picture, which repeats the last times. Only pictures may call
  // next(), which moves the time stamps on.
  PictureTime time = time_stamps_->last();
  if (record.picture_type >= 0) {
    FrameTimeStamp host_time;
    const bool has_host_time = record.private_size >= sizeof host_time;
    if (has_host_time) std::memcpy(&host_time, record.private_data, sizeof host_time);
    // Null tells next() that the host gave no time; host_time is then not set.
    time = time_stamps_->next(record, has_host_time ? &host_time : nullptr);
  }

  TimingMessage message{};
  message.size = record.size;
  message.type = record.picture_type == kPictureI ? 1 : record.picture_type == kPictureP ? 2 : 3;
  message.parameter_sets = record.has_sps ? 3 : 0;
  message.decoding_time = time.decoding;
  message.presentation_time = time.presentation;
  send(H264OUT_MESSAGE_TIMING, message);
  // The log shows the times divided by 27000 and cut to whole numbers, so 900900 appears as 33.
  // The message has them undivided.
  host_.dbg_printf(encoder_, 4, "H.264/AVC: DTS = %d (%d), PTS = %d (%d)",
                   static_cast<int32_t>(time.decoding / 27000), record.coding_count,
                   static_cast<int32_t>(time.presentation / 27000), record.display_count);
}

// At the first picture of a session nothing has been measured yet, so this returns the wanted average.
uint32_t StreamOutput::bit_rate_since_last_message(const InternalSettings& settings) {
  const uint32_t frames = statistics_().frames_coded - frames_at_stream_info_;
  const uint64_t bytes = bytes_;
  // Both counts restart even if the wanted average is returned, so that the next interval begins
  // here.
  bytes_ = 0;
  frames_at_stream_info_ += frames;
  if (bytes == 0 || frames == 0) return settings.AvgBitrate;
  const double frame_rate = static_cast<double>(settings.TimeScale) / settings.NumUnitsInTick;
  // For example, 250000 bytes in 50 frames at 25 frames a second are 1000000 bits a second.
  return static_cast<uint32_t>(static_cast<double>(bytes) * 8 * frame_rate / frames);
}

bool StreamOutput::write(const uint8_t* data, uint32_t size) {
  const uint32_t chunk = stream_->chunk_size(stream_);
  while (size > 0) {
    // A full chunk is requested even for the last, shorter part, and confirm() tells how much of
    // it is used: 10000 bytes in chunks of 4096 go out as 4096, 4096 and 1808. A chunk size of 0
    // fails here, as the loop would otherwise never end. Parts confirmed before a failure stay
    // with the host.
    void* const area = chunk > 0 ? stream_->request(stream_, chunk) : nullptr;
    if (area == nullptr) return false;
    const uint32_t part = std::min(chunk, size);
    std::memcpy(area, data, part);
    stream_->confirm(stream_, part);
    data += part;
    size -= part;
  }
  return true;
}

}  // namespace h264out
