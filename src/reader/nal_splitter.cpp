#include "reader/nal_splitter.h"

#include <algorithm>
#include <cstring>

namespace h264out {
namespace {

constexpr size_t kPortion = 1 << 16;  // bytes that are taken before the size of the unit is checked

}  // namespace

size_t NalSplitter::feed(std::span<const uint8_t> input) {
  if (complete_) bytes_.clear();
  complete_ = too_long_ = false;
  size_t taken = 0;
  while (taken < input.size()) {
    const uint8_t* const from = input.data() + taken;
    const size_t left = std::min(input.size() - taken, kPortion);
    const void* const one = std::memchr(from, 1, left);
    const size_t size = one == nullptr ? left : static_cast<const uint8_t*>(one) - from + 1;
    taken += size;
    if (collecting_) {
      bytes_.insert(bytes_.end(), from, from + size);
    } else {
      // Nothing is kept while the first start code is looked for, but two bytes with which it may begin.
      if (bytes_.size() > 2) bytes_.erase(bytes_.begin(), bytes_.end() - 2);
      bytes_.insert(bytes_.end(), from + size - std::min<size_t>(size, 3), from + size);
    }

    const size_t count = bytes_.size();
    const bool start_code = one != nullptr && count >= 3 && bytes_[count - 2] == 0 && bytes_[count - 3] == 0;
    if (start_code) {
      const bool ended = collecting_ && end_unit(count - 3);
      collecting_ = true;
      if (ended) return taken;
      bytes_.clear();
    } else if (collecting_ && count > kMaxUnitSize) {
      reset();
      too_long_ = true;
      return taken;
    }
  }
  return taken;
}

// Ends the unit that has `size` bytes. Returns false if they are all 0: then there was no unit.
bool NalSplitter::end_unit(size_t size) {
  while (size > 0 && bytes_[size - 1] == 0) --size;
  size_ = size;
  complete_ = size > 0;
  return complete_;
}

bool NalSplitter::finish() {
  const bool ended = !complete_ && collecting_ && end_unit(bytes_.size());
  if (!ended) reset();
  complete_ = ended;
  collecting_ = false;
  return ended;
}

void NalSplitter::reset() {
  bytes_.clear();
  collecting_ = complete_ = too_long_ = false;
}

}  // namespace h264out
