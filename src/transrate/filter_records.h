#pragma once

#include <cstdint>
#include <memory_resource>
#include <span>
#include <vector>

#include "deblock/edges.h"
#include "reader/stream_picture.h"
#include "transrate/frame_pool.h"

namespace h264out {

// What the loop filter reads of a picture that is coded again. The levels and QPs of both sets of planes
// differ, the motion is the same.
class FilterRecords {
 public:
  struct Macroblock {
    uint32_t flags;
    uint16_t blocks_with_levels;
  };

  explicit FilterRecords(std::pmr::memory_resource* memory)
      : moved_(memory), slices_(memory), sets_{{memory}, {memory}} {}

  // Makes room for pictures of up to so many macroblocks.
  void reserve(size_t macroblocks, size_t slices);
  void begin_picture(const StreamPicture& picture);

  // Notes a macroblock as it is coded in one of the sets. `qp_chroma` has QPC of Cb and Cr.
  void note(PlaneSet set, int32_t address, const MbInfo& mb, int qp, const int (&qp_chroma)[2]);

  const StreamPicture& picture() const { return *picture_; }
  std::span<const SliceInfo> slices() const { return slices_; }
  std::span<const MbFilterInfo> filter(PlaneSet set) const { return sets_[set].filter; }
  const Macroblock* macroblocks(PlaneSet set) const { return sets_[set].macroblocks.data(); }
  bool any_slice_filtered() const { return any_filtered_; }

  // Compares motion as BoundaryStrengths asks for it. The result is kept for the other set of planes.
  void compare_motion(int32_t address, int32_t left, int32_t upper, uint32_t (&moved)[2]);

 private:
  struct Set {
    Set(std::pmr::memory_resource* memory) : macroblocks(memory), filter(memory) {}
    std::pmr::vector<Macroblock> macroblocks;
    std::pmr::vector<MbFilterInfo> filter;
  };
  struct Moved {
    bool known;
    uint16_t blocks[2];
  };

  const StreamPicture* picture_ = nullptr;
  const ColocatedMb* motion_ = nullptr;
  bool any_filtered_ = false;
  std::pmr::vector<Moved> moved_;
  std::pmr::vector<SliceInfo> slices_;
  Set sets_[kPlaneSets];
};

// Filters one set of planes of the picture (clause 8.7).
template <class Pixel>
void filter_planes(FilterRecords& records, PlaneSet set, const FramePool& pool, CpuLevel level,
                   std::pmr::memory_resource* memory);

}  // namespace h264out
