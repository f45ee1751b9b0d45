#pragma once

#include <cstdint>

#include "bitstream/slice_header.h"
#include "h264/mb_info.h"
#include "reader/stream_picture.h"

// These functions turn the levels of a StreamPicture into what the entropy writers take.
namespace h264out {

// Appends the levels of a macroblock to the coefficient stream (see mb_info.h) in the form of the output's
// entropy coder, and counts them in coded_bits, total_coeff and total_coeff_dc. Blocks that `mb.cbp` leaves
// out count as empty. Writes up to kMbCoeffs entries. Returns the end of the stream.
int16_t* pack_levels(MbInfo& mb, const MbLevels& levels, int chroma_format_idc, bool cabac, int16_t* out);

// The coded block pattern that the levels ask for, after pack_levels(). Where none are left, the macroblock
// keeps its QP only if `keep_qp` asks for a pattern that carries it. An inter macroblock without luma levels
// loses its transform_size_8x8_flag, which is then not sent.
void settle_pattern(MbInfo& mb, SliceType slice, bool keep_qp);

}  // namespace h264out
