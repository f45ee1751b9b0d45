#pragma once

#include "bitstream/sei.h"
#include "records/picture.h"

// These functions write the user data of camera formats. Readers expect it in areas of a fixed size.
namespace h264out {

// The UUID of the messages below.
inline constexpr uint8_t kCameraUuid[kUuidSize] = {0xF7, 0x49, 0x3E, 0xB3, 0xD4, 0x00, 0x47, 0x96,
                                                   0x86, 0x86, 0xC9, 0x70, 0x7B, 0x64, 0x37, 0x2A};
// Payload of the message with the time code: that of P2 Intra, and that of the formats after it.
inline constexpr size_t kTimeCodeSize = 497, kLongTimeCodeSize = 503;

// Returns how many bytes of an access unit are for user data where the format fixes its size.
size_t user_data_area(const CodingParams& params);

// Returns the time code that these messages have for the picture's frame.
TimeCode camera_time_code(const EncoderPicture& picture);

// Writes two messages: one has the time code and the class of the format, the other the frame's VANC packet.
void write_fixed_user_data(SeiWriter& sei, const EncoderPicture& picture);

// Writes the host's messages, all as unregistered user data.
void write_user_data_area(SeiWriter& sei, const EncoderPicture& picture);

}  // namespace h264out
