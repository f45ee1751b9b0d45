/*
 * Splits a raw H.264 stream into frames in display order by passing it through an encoder whose
 * output stream is this object. read_piece() feeds the file in, and the callbacks collect what
 * comes out in waiting_ under the frame number last announced. read_frame() takes the lowest
 * number once enough frames wait or the input has ended.
 */
#include "user_data_reader.h"

#include <utility>

#include "console.h"
#include "failure.h"

namespace {

UserDataReader& self(ByteStream* stream) {
  return *static_cast<UserDataReader*>(stream);
}

}  // namespace

UserDataReader::UserDataReader(const std::string& path)
    : ByteStream{}, file_(path), encoder_(nullptr, h264OutVideoFree) {
  chunk_size = [](ByteStream* stream) { return static_cast<uint32_t>(self(stream).area_.size()); };
  request = [](ByteStream* stream, uint32_t) -> void* { return self(stream).area_.data(); };
  confirm = [](ByteStream* stream, uint32_t size) {
    UserDataReader& s = self(stream);
    // Both fields of a frame carry one number, so the second is appended to the first. Bytes that
    // come before any picture information go to frame 0.
    std::vector<uint8_t>& frame = s.waiting_[s.number_.value_or(0)];
    frame.insert(frame.end(), s.area_.begin(), s.area_.begin() + size);
  };
  auxinfo = [](ByteStream* stream, uint64_t, uint32_t id, void* data, uint32_t) {
    if (id == H264OUT_MESSAGE_PICTURE_INFO)
      self(stream).number_ = static_cast<int32_t>(static_cast<const PictureInfoMessage*>(data)->frame_number);
    return 0;
  };

  // The settings need the size of some video, but the stream keeps its own.
  EncoderSettings settings;
  h264OutVideoDefaultSettings(H264OUT_TYPE_HIGH, 352, 288, 25, H264OUT_PROGRESSIVE, get_rc, &settings,
                              nullptr);
  // Either would make the encoder add units of its own: user data about its settings, or an
  // end-of-sequence unit.
  settings.write_settings_info = settings.write_seq_end_code = 0;
  settings.num_threads = 1;
  encoder_.reset(h264OutVideoNew(get_rc, &settings));
  if (!encoder_ || h264OutVideoInit(encoder_.get(), this, 0, nullptr) != H264OUT_OK)
    throw Failure(take_error("no encoder can be created for the user data"));
}

std::span<const uint8_t> UserDataReader::read_frame() {
  // A decoder can hold back 16 frames at most. So when more wait, the first one in display order is there,
  // and both of its fields are.
  constexpr size_t kMostWaiting = 17;
  while (!ended_ && waiting_.size() <= kMostWaiting) read_piece();
  frame_.clear();
  if (waiting_.empty()) return {};
  // Moved out before the erase, so that the returned span outlives the map entry.
  frame_ = std::move(waiting_.begin()->second);
  waiting_.erase(waiting_.begin());
  return frame_;
}

void UserDataReader::read_piece() {
  std::array<uint8_t, 1 << 14> bytes;
  const size_t size = file_.read(bytes.data(), bytes.size());
  if (size == 0) {
    ended_ = true;
    // The flush must precede the tests of number_, because a short stream may deliver its first
    // picture only now.
    check(h264OutVideoFlush(encoder_.get(), 0));
    if (damage_.empty()) damage_ = file_.fault();
    if (!number_ && !file_.fault().empty()) throw Failure(file_.fault());
    if (!number_)
      throw Failure(file_.name() + " has no pictures: it must be a raw H.264 stream, as in .264 files");
    return;
  }
  ExternalData piece = {H264OUT_EXTERNAL_STREAM, H264OUT_STREAM_PASS, static_cast<uint32_t>(size),
                        bytes.data(), nullptr};
  void* const records[] = {&piece};
  check(h264OutVideoPutFrame(encoder_.get(), nullptr, 0, 0, 0, 0, H264OUT_FRAME_EXTERNAL_DATA, records));
}

// Where the stream is damaged, the encoder goes on with the next picture.
void UserDataReader::check(int32_t result) {
  if (result == H264OUT_OK) return;
  const std::string error = take_error("the encoder refuses the stream with user data");
  // Later errors often follow from the first, so only that one is kept.
  if (damage_.empty()) damage_ = error;
}
