#pragma once

#include "csc/csc.h"
#include "csc/kernels/kernels.h"

namespace h264out {

// The colour standard with the numbers that its codes stand for, so that two descriptions of one standard
// compare equal.
CscColour complete_colour(CscColour colour);

// The numbers of the steps between colour models and standards, for samples of up to 8 bits or deeper ones.
// Colours are complete.
RgbToYccNumbers rgb_to_ycc_numbers(const CscColour& source, const CscColour& destination, bool deep);
YccToRgbNumbers ycc_to_rgb_numbers(const CscColour& source, const CscColour& destination, bool deep);
void set_standard_change(ConversionNumbers& numbers, const CscColour& source, const CscColour& destination,
                         CscModel model, bool deep);

// Conversions between RGB and CIE XYZ always take the primaries of sRGB.
void set_rgb_to_xyz(ConversionNumbers& numbers);
void set_xyz_to_rgb(ConversionNumbers& numbers);

}  // namespace h264out
