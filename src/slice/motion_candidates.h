#pragma once

#include "slice/mb_context.h"

namespace h264out {

// These choose the whole-sample vectors that searches begin with (mb.candidates).

// For the macroblock as a whole, they are the vectors of its neighbours, scaled for references further away.
template <class Pixel>
void choose_16x16_candidates(SliceMbContext<Pixel>& mb);

// For its partitions, the vector that was found for the macroblock as a whole is one of them, too.
template <class Pixel>
void choose_partition_candidates(SliceMbContext<Pixel>& mb);

// The number of past pictures in list 0 or of future pictures in list 1, in frames or in fields as the
// macroblock counts them.
template <class Pixel>
int distinct_references(const SliceMbContext<Pixel>& mb, int list) {
  const int frames_or_fields = mb.picture->refs[mb.picture->is_field()].candidates[list];
  return frames_or_fields << (mb.mbaff && mb.field);
}

}  // namespace h264out
