#pragma once

#include <cstdint>
#include <span>

#include "bitstream/bit_writer.h"
#include "bitstream/composer.h"
#include "records/picture.h"

namespace h264out {

// The host may give a coded access unit of a camera format in place of a frame: an intra picture, as this
// encoder writes it for that format. With fields, it gives the units of both.

// Says why the data can't take the place of a picture in this stream, or returns null if it can. Called when
// the host gives the data, so that it is refused at once. Headers are read, slice data is not.
const char* find_unusable(std::span<const uint8_t> data, const CodingParams& params,
                          std::pmr::memory_resource* memory);

// Writes the given access unit of a picture, with parameter sets, idr_pic_id and time code that fit into this
// stream.
PictureHeaders write_given_access_unit(const EncoderPicture& picture, BitWriter& out,
                                       std::pmr::memory_resource* memory);

}  // namespace h264out
