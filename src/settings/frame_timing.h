#pragma once

#include <cstdint>

#include "settings/internal_settings.h"

namespace h264out {

// What the modes of PulldownMode have in common.
bool pulldown_from_24_to_30(int32_t mode);
bool pulldown_from_24_to_60(int32_t mode);
bool pulldown_triples_frames(int32_t mode);  // some frames, or all

// Field periods for which the first `frames` frames are displayed.
int32_t displayed_fields(int32_t pulldown_mode, int32_t frames);

// How a frame is displayed (pic_struct of Table D-1), by pull-down mode. `wish` is the host's, for the mode
// that leaves it to the host.
uint8_t pic_struct_of_frame(const InternalSettings& settings, int32_t input_number, uint8_t wish);

// Field periods that a frame is shown (DeltaTfiDivisor, Table E-6).
uint32_t field_count_of(uint8_t pic_struct);

// Field periods from the removal of a frame in input order to its output. With as many, no frame has to be
// shown before it is decoded.
int32_t initial_output_delay(const InternalSettings& settings);

}  // namespace h264out
