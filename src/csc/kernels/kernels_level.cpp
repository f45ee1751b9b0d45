/*
 * Fills the kernel table of one processor level, whose name H264OUT_LEVEL gives at compile time,
 * with the functions of the two included files, instantiated for bytes and for words.
 */
#include "csc/kernels/convert.inl"
#include "csc/kernels/plane_filters.inl"

namespace h264out::H264OUT_LEVEL {

// Without this declaration the constant would have internal linkage and csc_kernels couldn't link
// to it.
extern const CscKernels kCscKernels;
const CscKernels kCscKernels = {
    .convert = convert,
    .filter_columns = {filter_columns<uint8_t>, filter_columns<uint16_t>},
    .filter_row = {filter_row<uint8_t>, filter_row<uint16_t>},
    .change_range = {{change_range<uint8_t, uint8_t>, change_range<uint8_t, uint16_t>},
                     {change_range<uint16_t, uint8_t>, change_range<uint16_t, uint16_t>}},
    .add = {add<uint8_t>, add<uint16_t>},
    .sharpen = {sharpen<uint8_t>, sharpen<uint16_t>},
    .copy_words = copy_words,
};

}  // namespace h264out::H264OUT_LEVEL
