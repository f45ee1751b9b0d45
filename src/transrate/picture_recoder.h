#pragma once

#include <cstdint>
#include <memory_resource>

#include "bitstream/bit_writer.h"
#include "reader/stream_picture.h"
#include "runtime/cpu_level.h"
#include "runtime/memory.h"

namespace h264out {

class FramePool;

// What rate control asks of a picture.
struct PictureTargets {
  bool cabac = true;     // entropy coder of the output
  bool keep_qp = false;  // no macroblock gets another QP
  bool shown = false;    // the output planes are looked at, even those of pictures that are no reference
  int64_t budget_bits = 0;
  // How far macroblocks go above their QP in the input: at the beginning of the picture, and at most.
  int32_t delta_base = 0, delta_max = 0;
  int32_t drift_allowance = 128;  // how far a macroblock may be from the input, at 8 bits; 128 is neutral
};

struct PictureReport {
  int64_t slice_bits = 0;  // RBSP bits of all slices
  int64_t delta_sum = 0;   // of all macroblocks, see PictureTargets::delta_base
};

// The samples of a coded picture, as a decoder of the new stream sees them: uint8_t, or uint16_t if luma or
// chroma has more than 8 bits.
struct PictureView {
  const void* plane[3];
  int32_t line_size[3];  // in bytes
};

// Codes pictures of a stream again. Types, modes and vectors stay; levels are found anew so that the picture
// gets near its target. Keeps two sets of planes for every frame: what a decoder of the input sees, and what
// a decoder of the new stream sees.
class PictureRecoder {
 public:
  PictureRecoder(CpuLevel level, std::pmr::memory_resource* memory);
  ~PictureRecoder();

  // Prepares for pictures of this sequence, which the reader has found to be supported. StreamFrame::planes
  // goes from 0 to `frames` - 1. Afterwards all frames are grey. Throws std::bad_alloc.
  void configure(const SeqParams& seq, int frames);

  // Copies the samples of a frame, to fill a gap in frame_num.
  void copy_frame(int32_t to, int32_t from);

  // Appends the slices of a complete picture, as NAL units. Its records are changed to those of the new
  // stream.
  PictureReport recode(StreamPicture& picture, const PictureTargets& targets, BitWriter& scratch,
                       BitWriter& out);

  PictureView output_planes(const StreamFrame& frame) const;  // of the whole frame, not cropped

 private:
  class Coder;
  template <class Pixel>
  class CoderOf;

  const CpuLevel level_;
  std::pmr::memory_resource* const memory_;
  const Owned<FramePool> pool_;
  Owned<Coder> coder_;
};

}  // namespace h264out
