/*
 * Sets up the callbacks through which the encoder delivers its output. Coded bytes pass through
 * one fixed buffer: request lends it, and confirm writes its first bytes to the file before the
 * next request can reuse it.
 */
#include "output_stream.h"

namespace {
OutputStream& self(ByteStream* stream) {
  return *static_cast<OutputStream*>(stream);
}
}  // namespace

OutputStream::OutputStream(OutputFile& file, MessageLog* log, Progress& progress)
    : ByteStream{}, file_(file), log_(log), progress_(progress) {
  chunk_size = [](ByteStream* stream) { return static_cast<uint32_t>(self(stream).area_.size()); };
  request = [](ByteStream* stream, uint32_t) -> void* {
    OutputStream& s = self(stream);
    // After a failed write, no buffer is handed out any more.
    return s.file_.good() ? s.area_.data() : nullptr;
  };
  confirm = [](ByteStream* stream, uint32_t size) {
    OutputStream& s = self(stream);
    s.file_.write(s.area_.data(), size);
    s.progress_.add_bytes(size);
  };
  auxinfo = [](ByteStream* stream, uint64_t, uint32_t id, void* data, uint32_t size) {
    OutputStream& s = self(stream);
    if (s.log_ != nullptr) s.log_->add(id, data, size);
    // Statistics reach the console even when there is no log.
    if (id == H264OUT_MESSAGE_ENCODER_STATISTICS)
      s.progress_.show(*static_cast<const EncoderStatisticsMessage*>(data));
    return 0;
  };
}
