#pragma once

#include <cstdint>

#include "bitstream/composer.h"
#include "engine/picture_job.h"

namespace h264out {

// Puts the headers and the written slices of a picture into its access unit, with the padding that its format
// asks for, and tells the committed controller what the slices cost. Returns the size of the slices in bits.
// Repeatable: a picture that is coded again gets the same headers. An auxiliary picture gets none, since its
// units follow those of its primary picture.
int64_t assemble_access_unit(EncPictureJob& job, CComposer& composer, RateControl& committed);

// Once the size is accepted: filler data that a constant rate needs.
void finish_access_unit(EncPictureJob& job, const RateControl& committed);

}  // namespace h264out
