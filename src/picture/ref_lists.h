#pragma once

#include <memory_resource>
#include <span>
#include <vector>

#include "records/picture.h"

namespace h264out {

using RefList = std::pmr::vector<DpbPicture*>;

// The reference lists of a P or B picture. `references` are the frame views of all buffers that hold a
// reference, oldest first. Those of earlier IDR periods are left out.
struct RefListPair {
  explicit RefListPair(std::pmr::memory_resource* memory) : list{RefList(memory), RefList(memory)} {}

  RefList list[2];
  int past = 0, future = 0;  // pictures that the lists were made of, by display order
  bool pruned = false;       // pictures that a decoder lists between the others were left out
};

// Returns the lists as a decoder derives them (8.2.4.2).
RefListPair initial_ref_lists(const EncoderPicture& picture, std::span<DpbPicture* const> references,
                              std::pmr::memory_resource* memory);

// Returns the lists as this encoder wants them: the nearest pictures first, and without reference B pictures
// where these are unlikely to be of use.
RefListPair chosen_ref_lists(const EncoderPicture& picture, std::span<DpbPicture* const> references,
                             std::pmr::memory_resource* memory);

}  // namespace h264out
