#include "session.h"

#include "failure.h"

Session::Session(const Options& options, const EncoderSettings& settings)
    : file_(options.output),
      log_(options.messages.empty() ? nullptr : std::make_unique<MessageLog>(options.messages)),
      stream_(file_, log_.get(), progress_),
      encoder_(h264OutVideoNew(get_rc, &settings), h264OutVideoFree) {
  if (!encoder_) throw Failure(take_error("the encoder cannot be created"));
}

void Session::start(uint32_t options, void* const* records) {
  take_error("");  // drops what the check of the settings has said of values that it lets pass
  check(h264OutVideoInit(encoder_.get(), &stream_, options, records), "the encoder cannot be started");
  // With damaged statistics the encoder makes a first pass of the second, and only prints an error.
  const std::string error = take_error("");
  if (!error.empty()) throw Failure(error);
}

void Session::put_frame(const uint8_t* frame, const VideoFormat& format, uint32_t options,
                        void* const* records, const std::string& complaint) {
  check(h264OutVideoPutFrame(encoder_.get(), frame, 0, format.width, format.height, format.fourcc, options,
                             records),
        complaint);
}

void Session::put_stream(uint16_t mode, std::span<const uint8_t> bytes) {
  ExternalData piece = {H264OUT_EXTERNAL_STREAM, mode, static_cast<uint32_t>(bytes.size()), bytes.data(),
                        nullptr};
  void* const records[] = {&piece};
  check_stream(
      h264OutVideoPutFrame(encoder_.get(), nullptr, 0, 0, 0, 0, H264OUT_FRAME_EXTERNAL_DATA, records));
}

// The last picture of a stream is often cut. A flush tells that from a run that has failed: only then the end
// of the session fails as well.
void Session::end_stream() {
  check_stream(h264OutVideoFlush(encoder_.get(), 0));
}

void Session::finish() {
  check(h264OutVideoDone(encoder_.get(), 0), damage_.empty() ? "the encoder has failed" : damage_);
}

void Session::keep() {
  file_.keep();
  if (log_) log_->keep();
}

void Session::check(int32_t result, const std::string& complaint) {
  if (result == H264OUT_OK) return;
  if (!file_.good()) file_.keep();  // throws what has gone wrong with the file
  throw Failure(take_error(complaint));
}

void Session::check_stream(int32_t result) {
  if (result == H264OUT_OK) return;
  if (!file_.good()) file_.keep();
  const std::string error = take_error("the encoder refuses the stream");
  if (damage_.empty()) damage_ = error;
}
