#include "transrate/frame_pool.h"

#include <algorithm>
#include <cstring>

namespace h264out {
namespace {

constexpr size_t kAlignment = 64;
// Kernels may read a few samples in front of a plane and behind it, and the loop filter writes them back as
// they were.
constexpr size_t kSlack = 64;

size_t aligned(size_t size) {
  return (size + kAlignment - 1) / kAlignment * kAlignment;
}

}  // namespace

void FramePool::release() {
  if (base_) memory_->deallocate(base_, size_in_bytes_, kAlignment);
  base_ = nullptr;
}

void FramePool::configure(const SeqParams& seq, int frames) {
  release();
  bit_depth_[0] = seq.bit_depth_luma_minus8 + 8;
  bit_depth_[1] = seq.bit_depth_chroma_minus8 + 8;
  wide_ = std::max(bit_depth_[0], bit_depth_[1]) > 8;
  const size_t sample = wide_ ? 2 : 1;
  const int32_t width = 16 * (seq.pic_width_in_mbs_minus1 + 1);
  const int32_t height = 16 * (seq.pic_height_in_map_units_minus1 + 1) * (seq.frame_mbs_only_flag ? 1 : 2);
  // Rows begin on cache lines, with some samples between them, since the loop filter reads and stores samples
  // beyond the end of a row.
  const auto stride = [&](int32_t samples) {
    return static_cast<int32_t>(aligned((static_cast<size_t>(samples) + 8) * sample) / sample);
  };
  size_[0] = {width, height, stride(width)};
  size_[1] = {width / 2, seq.chroma_format_idc == kChroma420 ? height / 2 : height, stride(width / 2)};
  set_bytes_ = kSlack;
  for (int c = 0; c < 3; ++c) {
    const Size& size = size_[c != 0];
    offset_[c] = set_bytes_;
    set_bytes_ +=
        aligned(static_cast<size_t>(size.stride) * static_cast<size_t>(size.height) * sample + kSlack);
  }
  used_.assign(static_cast<size_t>(frames), false);
  size_in_bytes_ = static_cast<size_t>(frames) * frame_bytes();
  base_ = static_cast<std::byte*>(memory_->allocate(size_in_bytes_, kAlignment));
}

template <class Pixel>
void FramePool::fill_grey(int32_t frame) {
  for (const PlaneSet set : {kInputPlanes, kOutputPlanes})
    for (int c = 0; c < 3; ++c) {
      const PlaneView<Pixel> view = plane<Pixel>(frame, set, c, PictureStructure::frame);
      std::fill_n(view.first, static_cast<size_t>(view.stride) * static_cast<size_t>(view.height) + 8,
                  static_cast<Pixel>(1 << (bit_depth_[c != 0] - 1)));
    }
}

void FramePool::use(int32_t frame) {
  if (used_[static_cast<size_t>(frame)]) return;
  used_[static_cast<size_t>(frame)] = true;
  wide_ ? fill_grey<uint16_t>(frame) : fill_grey<uint8_t>(frame);
}

void FramePool::copy(int32_t to, int32_t from) {
  use(from);
  use(to);
  if (to == from) return;
  std::memcpy(base_ + static_cast<size_t>(to) * frame_bytes(),
              base_ + static_cast<size_t>(from) * frame_bytes(), frame_bytes());
}

}  // namespace h264out
