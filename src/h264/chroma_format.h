#pragma once

#include <cstdint>

namespace h264out {

// The values of chroma_format_idc (Table 6-1), which also number the chroma formats everywhere else.
enum ChromaFormatIdc : int32_t {
  kChroma400 = 0,  // no chroma
  kChroma420 = 1,  // half the width and half the height of luma
  kChroma422 = 2,  // half the width
  kChroma444 = 3,
};

}  // namespace h264out
