#pragma once

#include "bitstream/sei.h"
#include "records/picture.h"

// User data of the camera formats, which readers expect in areas of a fixed size.
namespace h264out {

// Two messages of our own: time code and class of the format, and the frame's VANC packet.
void write_fixed_user_data(SeiWriter& sei, const EncPicture& picture);

// The host's messages, all as unregistered user data.
void write_user_data_area(SeiWriter& sei, const EncPicture& picture);

}  // namespace h264out
