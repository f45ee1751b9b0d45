#pragma once

#include <cstddef>
#include <cstdint>
#include <memory_resource>
#include <vector>

#include "reader/stream_picture.h"

namespace h264out {

// Every frame is kept twice, in two sets of planes.
enum PlaneSet : uint8_t {
  kInputPlanes,   // as a decoder of the input sees it
  kOutputPlanes,  // as a decoder of the new stream sees it
  kPlaneSets
};

// One component of a frame or of one of its fields.
template <class Pixel>
struct PlaneView {
  Pixel* first;
  ptrdiff_t stride;  // in samples
  int32_t width, height;

  PlaneView field(bool bottom) const { return {first + bottom * stride, 2 * stride, width, height / 2}; }
};

// The samples of the frames that are held. Planes have no margins.
class FramePool {
 public:
  explicit FramePool(std::pmr::memory_resource* memory) : memory_(memory), used_(memory) {}
  FramePool(const FramePool&) = delete;
  FramePool& operator=(const FramePool&) = delete;
  ~FramePool() { release(); }

  // Makes room for `frames` frames. Throws std::bad_alloc.
  void configure(const SeqParams& seq, int frames);

  // Must be called before a frame is read or written. A frame is grey at first.
  void use(int32_t frame);

  void copy(int32_t to, int32_t from);

  // `Pixel` is uint8_t for 8-bit video, else uint16_t.
  template <class Pixel>
  PlaneView<Pixel> plane(int32_t frame, PlaneSet set, int component, PictureStructure structure) const {
    const Size& size = size_[component != 0];
    const size_t at = static_cast<size_t>(frame) * frame_bytes() + set * set_bytes_ + offset_[component];
    const PlaneView<Pixel> whole = {reinterpret_cast<Pixel*>(base_ + at), size.stride, size.width,
                                    size.height};
    return structure == PictureStructure::frame ? whole
                                                : whole.field(structure == PictureStructure::bottom_field);
  }

  bool wide_samples() const { return wide_; }

 private:
  struct Size {
    int32_t width, height, stride;
  };

  void release();
  template <class Pixel>
  void fill_grey(int32_t frame);
  size_t frame_bytes() const { return kPlaneSets * set_bytes_; }

  std::pmr::memory_resource* const memory_;
  std::pmr::vector<bool> used_;
  std::byte* base_ = nullptr;  // not a vector, which would write to frames that are never used
  size_t size_in_bytes_ = 0;
  bool wide_ = false;
  int bit_depth_[2] = {};
  Size size_[2] = {};  // luma, chroma
  size_t offset_[3] = {};
  size_t set_bytes_ = 0;
};

}  // namespace h264out
