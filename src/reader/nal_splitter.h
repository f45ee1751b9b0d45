#pragma once

#include <cstddef>
#include <cstdint>
#include <memory_resource>
#include <span>
#include <vector>

namespace h264out {

// Cuts a byte stream (Annex B) that arrives in pieces of any size into its NAL units. Bytes in front of the
// first start code are dropped.
//
//   while (!piece.empty()) {
//     piece = piece.subspan(splitter.feed(piece));
//     if (splitter.complete()) use(splitter.unit());
//   }
//   if (the stream has ended && splitter.finish()) use(splitter.unit());
class NalSplitter {
 public:
  static constexpr size_t kMaxUnitSize = 14'155'776;

  explicit NalSplitter(std::pmr::memory_resource* memory) : bytes_(memory) {}

  // Takes bytes of the input up to the end of a unit, and returns how many.
  size_t feed(std::span<const uint8_t> input);
  bool complete() const { return complete_; }
  // Whether the next bytes belong to a unit that has begun.
  bool collecting() const { return collecting_; }
  // Whether the last unit became larger than kMaxUnitSize. What is left of it will be dropped.
  bool too_long() const { return too_long_; }

  // The complete unit from its header byte to its last byte that is not 0, with emulation prevention. It is
  // valid until the next call.
  std::span<const uint8_t> unit() const { return {bytes_.data(), size_}; }

  // Ends the unit in progress. Returns false if there is none.
  bool finish();
  // Forgets the unit in progress: everything up to the next start code is dropped.
  void reset();

 private:
  bool end_unit(size_t size);

  std::pmr::vector<uint8_t> bytes_;
  size_t size_ = 0;          // of the complete unit
  bool collecting_ = false;  // a start code has been found
  bool complete_ = false;
  bool too_long_ = false;
};

}  // namespace h264out
