#pragma once

// The one-dimensional forward transforms of 4x4 and 8x8 blocks, whose inverses are in clauses 8.5.12.2 and
// 8.5.13. `x` holds the rows of blocks that lie side by side in the lanes (see vec.h); each column is
// transformed on its own.

#include "pixel/vec.h"

namespace h264out::H264OUT_LEVEL {

template <typename Lane>
H264OUT_INLINE void forward_1d(Lane (&x)[4]) {
  const Lane s03 = x[0] + x[3], s12 = x[1] + x[2], d03 = x[0] - x[3], d12 = x[1] - x[2];
  x[0] = s03 + s12;
  x[1] = d03 + d03 + d12;
  x[2] = s03 - s12;
  x[3] = d03 - d12 - d12;
}

template <typename Lane>
H264OUT_INLINE void forward_1d(Lane (&x)[8]) {
  const Lane s07 = x[0] + x[7], s16 = x[1] + x[6], s25 = x[2] + x[5], s34 = x[3] + x[4];
  const Lane d07 = x[0] - x[7], d16 = x[1] - x[6], d25 = x[2] - x[5], d34 = x[3] - x[4];
  const Lane e0 = s07 + s34, e1 = s16 + s25, e2 = s07 - s34, e3 = s16 - s25;
  const Lane o0 = d16 + d25 + (d07 >> 1) + d07, o1 = d07 - d34 - (d25 >> 1) - d25;
  const Lane o2 = d07 + d34 - (d16 >> 1) - d16, o3 = d16 - d25 + (d34 >> 1) + d34;
  x[0] = e0 + e1;
  x[1] = o0 + (o3 >> 2);
  x[2] = e2 + (e3 >> 1);
  x[3] = o1 + (o2 >> 2);
  x[4] = e0 - e1;
  x[5] = o2 - (o1 >> 2);
  x[6] = (e2 >> 1) - e3;
  x[7] = (o0 >> 2) - o3;
}

}  // namespace h264out::H264OUT_LEVEL
