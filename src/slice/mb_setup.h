#pragma once

#include "slice/mb_context.h"

namespace h264out {

// Makes the context ready for a slice of a picture. SliceSyntax and records belong to the slice.
template <class Pixel>
void begin_picture(SliceMbContext<Pixel>& mb, const EncoderPicture& picture, const SliceTools& tools,
                   const SliceInfo& slice, int slice_index, const SliceSyntax& syntax);

// Sets position, neighbours, reference lists and source samples of a macroblock. `field_pair` says that its
// pair is coded as fields, which only happens in MBAFF pictures.
template <class Pixel>
void begin_macroblock(SliceMbContext<Pixel>& mb, int32_t address, bool field_pair);

// Sets lambdas, thresholds and quantisers, which depend on the QP.
template <class Pixel>
void set_macroblock_qp(SliceMbContext<Pixel>& mb, int qp);

// QPC of Cb or Cr (component 0 or 1) for a luma QP (8.5.8). It can be below 0 where samples have more than 8
// bits.
int chroma_qp(const EncoderPicture& picture, int component, int qp);

template <class Pixel>
BlockLocation locate_in_pairs(const SliceMbContext<Pixel>& mb, int x, int y);

// The 4x4 luma block that covers a location relative to the macroblock (clause 6.4.12).
template <class Pixel>
inline BlockLocation locate(const SliceMbContext<Pixel>& mb, int x, int y) {
  if (mb.mbaff) return locate_in_pairs(mb, x, y);
  if (x >= 16 && y >= 0) return {};
  const int32_t address = y >= 0 ? (x >= 0 ? mb.address : mb.neighbour[kMbA])
                                 : mb.neighbour[x < 0    ? kMbD
                                                : x < 16 ? kMbB
                                                         : kMbC];
  return {address, static_cast<uint8_t>((x & 15) >> 2), static_cast<uint8_t>((y & 15) >> 2)};
}

}  // namespace h264out
