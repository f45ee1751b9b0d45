#pragma once

#include <cstdint>
#include <span>
#include <vector>

// A bit by bit reader of clauses 7.2, 7.3.1 and 9.1, to check the writers with.
namespace h264out::test {

class RbspReader {
 public:
  explicit RbspReader(std::span<const uint8_t> bytes) : bytes_(bytes.begin(), bytes.end()) {}

  size_t position() const { return position_; }
  bool ended() const { return position_ >= 8 * bytes_.size(); }
  bool aligned() const { return position_ % 8 == 0; }

  uint32_t u(int n) {
    uint32_t value = 0;
    for (; n > 0; --n, ++position_)
      value = 2 * value + (ended() ? 0 : bytes_[position_ / 8] >> (7 - position_ % 8) & 1);
    return value;
  }
  bool flag() { return u(1) != 0; }
  uint32_t ue() {
    int zeros = 0;
    while (!ended() && !flag()) ++zeros;
    return zeros == 32 ? 0xFFFFFFFF : (1u << zeros) - 1 + u(zeros);
  }
  int32_t se() {
    const uint32_t code = ue();
    return code % 2 != 0 ? static_cast<int32_t>(code / 2 + 1) : -static_cast<int32_t>(code / 2);
  }

  // more_rbsp_data() of clause 7.2.
  bool more_data() const {
    size_t last = 8 * bytes_.size();
    while (last > 0 && (bytes_[(last - 1) / 8] >> (7 - (last - 1) % 8) & 1) == 0) --last;
    return position_ + 1 < last;
  }
  void align() { position_ = (position_ + 7) / 8 * 8; }

  // True if nothing but rbsp_trailing_bits() is left.
  bool at_trailing_bits() {
    if (ended() || !flag()) return false;
    while (!aligned())
      if (flag()) return false;
    return ended();
  }

 private:
  std::vector<uint8_t> bytes_;
  size_t position_ = 0;
};

struct NalUnit {
  uint8_t ref_idc, type;
  size_t begin, end;  // in the stream: after the start code, up to the next one or trailing zeros
  std::vector<uint8_t> rbsp;
};

// The NAL units of a stream with start codes, without their emulation prevention bytes.
inline std::vector<NalUnit> split_stream(std::span<const uint8_t> stream) {
  const auto starts = [&](size_t i) {
    return i + 3 <= stream.size() && stream[i] == 0 && stream[i + 1] == 0 && stream[i + 2] == 1;
  };
  std::vector<NalUnit> units;
  for (size_t i = 0; i < stream.size(); ++i) {
    if (!starts(i)) continue;
    size_t end = i += 3;
    while (end < stream.size() && !starts(end)) ++end;
    while (end > i && stream[end - 1] == 0) --end;  // trailing_zero_8bits, zero_byte
    NalUnit unit = {
        static_cast<uint8_t>(stream[i] >> 5 & 3), static_cast<uint8_t>(stream[i] & 31), i, end, {}};
    for (size_t at = i + 1, zeros = 0; at < end; ++at) {
      if (zeros >= 2 && stream[at] == 3) {
        zeros = 0;
        continue;
      }
      zeros = stream[at] == 0 ? zeros + 1 : 0;
      unit.rbsp.push_back(stream[at]);
    }
    units.push_back(std::move(unit));
    i = end - 1;
  }
  return units;
}

}  // namespace h264out::test
