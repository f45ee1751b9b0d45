#pragma once

#include <array>
#include <memory_resource>
#include <vector>

#include "csc/stages.h"

namespace h264out {

// Calls f(plane, row) for the rows of all planes that belong to rows `first` to before `end` of the picture,
// in the order in which they are made.
template <typename F>
void for_each_row(const CscFrame& frame, int32_t first, int32_t end, F f) {
  const CscFormatInfo& info = csc_format_info(frame.format);
  for (int32_t row = first; row < end; row++) {
    f(0u, row);
    for (uint32_t plane = 1; plane < info.planes() && row % info.chroma_v == 0; plane++)
      f(plane, row / info.chroma_v);
  }
}

// The stages of a conversion, joined plane by plane. Threads share it, each with a Stripe of its own.
//
// Rows are known by their numbers in the picture. A stage asks those before it for the rows that it needs,
// which keep their last ones in rings; so no row depends on which thread makes it.
class Chain {
 public:
  // A stage and the planes that it makes.
  struct Node {
    Owned<Stage> stage;
    uint8_t plane_count = 0;
    std::array<int8_t, kPlanes> destination{-1, -1, -1};  // which plane of the destination each is, if any
    std::array<size_t, kPlanes> row_size{};
    std::array<size_t, kPlanes> offset{};  // where each ring begins in a stripe's memory
    int32_t ring_rows = 1;
    size_t first_slot = 0;  // where a stripe notes which rows the rings hold
  };

  // Frames are valid and their colours complete. Throws std::bad_alloc.
  Chain(const Plan& plan, const CscFrame& source, const CscFrame& destination, StageMaker& maker,
        std::pmr::memory_resource* memory);

  const std::pmr::vector<Node>& nodes() const { return nodes_; }
  PlaneRef result(uint32_t plane) const { return results_[plane]; }
  bool only_copies() const { return only_copies_; }
  size_t ring_size() const { return ring_size_; }
  size_t slot_count() const { return slot_count_; }
  size_t scratch_size() const { return scratch_size_; }

 private:
  void lay_out_rings(const CscFrame& destination, std::pmr::memory_resource* memory);

  std::pmr::vector<Node> nodes_;
  bool only_copies_;
  std::array<PlaneRef, kPlanes> results_;  // what the planes of the destination are made of
  size_t ring_size_ = 0;
  size_t slot_count_ = 0;
  size_t scratch_size_ = 0;
};

// Some rows of the destination, made by one thread at a time.
class Stripe {
 public:
  // A stripe has rows `first_row` to before `end_row`. The chain outlives it. Throws std::bad_alloc.
  Stripe(const Chain& chain, int32_t first_row, int32_t end_row, std::pmr::memory_resource* memory);

  void run(const CscKernels& kernels, const CscFrame& destination, const CscFrame& source);

 private:
  static constexpr int32_t kNothing = -1;

  void copy_planes();
  const uint8_t* ask(const RowRef& wanted);
  void make(const Chain::Node& node, int32_t row);
  uint8_t* ring_row(const Chain::Node& node, uint32_t plane, int32_t row);
  uint8_t* target_row(const Chain::Node& node, uint32_t plane, int32_t row);

  const Chain& chain_;
  const int32_t first_row_;
  const int32_t end_row_;
  AlignedVector<uint8_t> memory_;   // rings, and then scratch
  std::pmr::vector<int32_t> held_;  // the row in each slot of the rings
  // These are set while the stripe runs.
  const CscKernels* kernels_ = nullptr;
  const CscFrame* destination_ = nullptr;
  const CscFrame* source_ = nullptr;
};

}  // namespace h264out
