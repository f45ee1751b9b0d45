#pragma once

#include <cstddef>

#include "reader/stream_picture.h"

namespace h264out {

// Reads slice_data() of a slice into the picture's macroblocks. The slice's header, parameter sets, reference
// lists, first_mb and qp must be there, and `frame->motion` must have room for the frame. Sets end_mb, adds
// to mbs_read and fills frame->motion. The format is 4:2:0 or 4:2:2. Returns what is wrong with the slice, or
// null.
const char* read_slice_data(StreamPicture& picture, size_t slice_index);

}  // namespace h264out
