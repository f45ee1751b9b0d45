#pragma once

#include <h264out/frame.h>

#include <cstdint>

#include "csc/csc.h"

namespace h264out {

// One frame as the exported functions hand it to the engine, which passes it to the input queue. Everything
// that it points to belongs to the host and is read before put_frame() returns, except the two previews,
// which the loop's thread fills later.
struct EncodeRequest {
  // The picture. With single_plane set, plane 0 holds all components one behind the other, in the usual
  // layout of the FourCC; a line size of 0 means that lines have no padding.
  CscFourccFrame frame{};
  bool single_plane = false;

  // What the host asks for.
  int32_t type_request = 0;       // TypeRequest
  int32_t chapter_distance = -1;  // frames until the next chapter point; -1: none
  uint8_t pic_struct = 0;         // Table D-1; read if PulldownMode is kPulldownByFrame
  int32_t fullness_target = -1;   // bits that the buffer shall hold at the end of the stream; -1: unchanged

  // User data for this frame and for the next IDR frame, or null. The queue copies it.
  const HostUserDataItem* user_data = nullptr;
  const HostUserDataItem* idr_user_data = nullptr;

  // What the host gets back with the coded picture.
  const void* private_data = nullptr;  // 24 bytes, copied
  uint32_t private_size = 0;
  uint32_t number_offset = 0;      // fields by which the host has moved its numbers
  void* source_preview = nullptr;  // preview records of the host
  void* recon_preview = nullptr;

  // A coded access unit that takes the place of this frame's picture (H264OUT_EXTERNAL_ACCESS_UNIT). The
  // frame itself may then have no planes.
  const uint8_t* given_access_unit = nullptr;
  uint32_t given_size = 0;
};

}  // namespace h264out
