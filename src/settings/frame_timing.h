#pragma once

#include <cstdint>

#include "settings/internal_settings.h"

namespace h264out {

// pic_struct of Table D-1: how a picture is displayed.
enum PicStruct : uint8_t {
  kShowFrame = 0,
  kShowTopField = 1,
  kShowBottomField = 2,
  kShowTopBottom = 3,
  kShowBottomTop = 4,
  kShowTopBottomTop = 5,
  kShowBottomTopBottom = 6,
  kShowFrameTwice = 7,
  kShowFrameThrice = 8,
};

// These tell what a mode of PulldownMode does.
bool pulldown_from_24_to_30(int32_t mode);
bool pulldown_from_24_to_60(int32_t mode);
bool pulldown_triples_frames(int32_t mode);  // it shows some or all frames three times

// The number of field periods for which the first `frames` frames are displayed.
int32_t displayed_fields(int32_t pulldown_mode, int32_t frames);

// The PicStruct of the frame with this number since the start. It follows from the pull-down mode. `wish` is
// the host's, for the mode that leaves it to the host.
uint8_t pic_struct_of_frame(const InternalSettings& settings, int32_t frame, uint8_t wish);

// The number of field periods for which a frame is shown (DeltaTfiDivisor, Table E-6).
uint32_t field_count_of(uint8_t pic_struct);

// The delay from decoding to display, in field periods, with which no frame has to be shown before it is
// decoded. It holds for frames that are decoded in input order; B frames wait less.
int32_t initial_output_delay(const InternalSettings& settings);

}  // namespace h264out
