#pragma once

#include <cstdint>

#include "slice/mb_context.h"

namespace h264out {

// A candidate as the entropy coders see it.
template <class Pixel>
struct CodedCandidate {
  uint32_t type;  // MbFlag bits that the candidate brings
  const LumaCandidate<Pixel>& luma;
  const ChromaCandidate<Pixel>& chroma;
  const InterCandidate& inter;
};

// Writes the candidate's syntax record and its levels, and returns the end of the levels.
template <class Pixel>
int16_t* write_syntax(const SliceMbContext<Pixel>& mb, const CodedCandidate<Pixel>& candidate, MbInfo& info,
                      int16_t* levels);

// Makes the best candidate the macroblock: its record, levels, motion and reconstructed samples. Returns the
// end of the levels.
template <class Pixel>
int16_t* commit(SliceMbContext<Pixel>& mb, int16_t* levels);

}  // namespace h264out
