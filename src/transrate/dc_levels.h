#pragma once

#include <cstdint>

// DC levels that are coded apart from their blocks (clauses 8.5.10 and 8.5.11), in the order in which they
// are sent. Coefficients stand by block, in decoding order (6.4.3).
namespace h264out {

// These find what a decoder adds to the first coefficients of the blocks. `scale` is MbScales::luma_dc or
// chroma_dc.
void scale_luma_dc(int32_t coefficients[16], const int16_t levels[16], bool field, int32_t scale,
                   bool wide_samples);
void scale_chroma_dc(int32_t coefficients[8], const int16_t levels[8], int chroma_format_idc, int32_t scale);

// These find the nearest levels for the first coefficients of the blocks' forward transforms. None is above
// `limit`.
void find_luma_dc(int16_t levels[16], const int32_t coefficients[16], bool field, int32_t scale, int limit);
void find_chroma_dc(int16_t levels[8], const int32_t coefficients[8], int chroma_format_idc, int32_t scale,
                    int limit);

// These undo the transform of DC levels without scaling, and return the sum of the sizes: as large as the
// levels would be if each block had its own. In 4:2:2, only the upper half counts.
uint32_t luma_dc_size(const int16_t levels[16], bool field);
uint32_t chroma_dc_size(const int16_t levels[8], int chroma_format_idc);

}  // namespace h264out
