#include "stream_file.h"

namespace {

constexpr size_t kPieceSize = 1 << 16;

// Follows the NAL units of a stream and tells where access units begin.
class AccessUnits {
 public:
  // Returns true if an access unit begins with this NAL unit. `first` is the byte behind its header.
  bool begins_with(uint8_t header, uint8_t first) {
    const int type = header & 31;
    const bool is_slice = type >= 1 && type <= 5;
    // A slice of macroblock 0 has a single bit for its number: a 1.
    const bool begins = (type >= 6 && type <= 9) || (is_slice && (first & 0x80) != 0);
    if (!begins || !slice_seen_) {
      slice_seen_ = slice_seen_ || is_slice;
      return false;
    }
    slice_seen_ = is_slice;
    return true;
  }

 private:
  bool slice_seen_ = false;
};

}  // namespace

bool StreamFile::read_more() {
  const size_t size = bytes_.size();
  bytes_.resize(size + kPieceSize);
  const size_t count = file_.read(bytes_.data() + size, kPieceSize);
  bytes_.resize(size + count);
  return count != 0;
}

std::span<const uint8_t> StreamFile::read_piece() {
  bytes_.clear();
  read_more();
  return bytes_;
}

std::span<const uint8_t> StreamFile::read_access_unit() {
  bytes_.erase(bytes_.begin(), bytes_.begin() + static_cast<ptrdiff_t>(begin_));
  begin_ = 0;
  AccessUnits units;
  for (size_t i = 0;; ++i) {
    while (i + 5 > bytes_.size()) {
      if (read_more()) continue;
      begin_ = bytes_.size();
      return bytes_;
    }
    const bool start_code = bytes_[i] == 0 && bytes_[i + 1] == 0 && bytes_[i + 2] == 1;
    if (start_code && units.begins_with(bytes_[i + 3], bytes_[i + 4])) {
      begin_ = i;
      return {bytes_.data(), i + 3};
    }
  }
}
