// Reads an H.264 stream whose SEI user data goes with the frames of another video.
#pragma once

#include <h264out/h264out.h>

#include <array>
#include <cstdint>
#include <map>
#include <memory>
#include <optional>
#include <span>
#include <string>
#include <vector>

#include "input_file.h"

// An encoder passes the stream through to this object, and tells which frame each access unit belongs to.
class UserDataReader : public ByteStream {
 public:
  // "-" is standard input. Throws a Failure.
  explicit UserDataReader(const std::string& path);

  // Returns the next frame in display order: one access unit, or one for each field. It stays valid until the
  // next call. Empty at the end. Throws a Failure if there are none.
  std::span<const uint8_t> read_frame();

  // Returns the first reason why something in the stream could not be used. Empty if all could.
  const std::string& damage() const { return damage_; }

 private:
  void read_piece();
  void check(int32_t result);

  InputFile file_;
  bool ended_ = false;
  std::array<uint8_t, 1 << 16> area_;                // for what the encoder delivers
  std::map<int32_t, std::vector<uint8_t>> waiting_;  // by PictureInfoMessage::frame_number
  std::optional<int32_t> number_;                    // of the frame that is delivered
  std::vector<uint8_t> frame_;
  std::string damage_;
  std::unique_ptr<EncoderInstance, decltype(&h264OutVideoFree)> encoder_;  // uses the others until it is gone
};
