#pragma once

#include <cstdint>

#include "bitstream/composer.h"
#include "engine/picture_job.h"

namespace h264out {

// Puts the headers and the written slices of a picture into its access unit, with the padding that its format
// asks for, and tells the committed controller what the slices took. Returns the size of the slices in bits.
//
// May be repeated: a picture that is coded again gets the same headers. An auxiliary picture gets none, since
// its NAL units follow those of its primary picture.
int64_t assemble_access_unit(PictureJob& job, Composer& composer, RateControl& committed);

// Appends the filler data that the buffer model and the size checks ask for. Called once the size is
// accepted.
void finish_access_unit(PictureJob& job, const RateControl& committed);

}  // namespace h264out
