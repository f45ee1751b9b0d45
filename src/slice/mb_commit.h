#pragma once

#include <cstdint>

#include "slice/mb_context.h"

namespace h264out {

// A candidate as the entropy coders see it.
template <class Pel>
struct CodedCandidate {
  uint32_t type;  // MbFlag bits that the candidate brings
  const LumaCandidate<Pel>& luma;
  const ChromaCandidate<Pel>& chroma;
  const InterCandidate& inter;
};

// Writes the candidate's syntax record and its levels, and returns the end of the levels.
template <class Pel>
int16_t* write_syntax(const SliceMbContext<Pel>& mb, const CodedCandidate<Pel>& candidate, MbInfo& info,
                      int16_t* levels);

// Makes the best candidate the macroblock: its record, levels, motion and reconstructed samples. Returns the
// end of the levels.
template <class Pel>
int16_t* commit(SliceMbContext<Pel>& mb, int16_t* levels);

}  // namespace h264out
