#pragma once

#include <cstdint>
#include <span>

#include "bitstream/bit_writer.h"
#include "bitstream/composer.h"
#include "records/picture.h"

namespace h264out {

// The host may give a coded access unit of a camera format in place of a frame: an intra picture, as this
// encoder writes it for that format. With fields, it gives the units of both.

// Whether the data has that layout. What has not is refused when the host gives it.
bool is_usable_access_unit(std::span<const uint8_t> data, const CodingParams& params);

// Writes the unit of a picture with parameter sets, identifier and time code that fit into this stream.
PictureHeaders write_given_access_unit(const EncPicture& picture, BitWriter& out,
                                       std::pmr::memory_resource* memory);

}  // namespace h264out
