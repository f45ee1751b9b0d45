#pragma once

#include "csc/csc.h"
#include "csc/kernels/kernels.h"
#include "csc/plan.h"
#include "csc/xyz_tables.h"

namespace h264out {

// Sets up the kernel that converts rows from one layout or colour standard to another. Colours are complete.
struct ConversionMaker {
  const CscColour& source;
  const CscColour& destination;
  const CscOptions& options;
  XyzTables& tables;

  // Throws std::bad_alloc.
  Conversion make(const PlannedStage& planned) const;

 private:
  void set_numbers(ConversionNumbers& numbers, const PlannedStage& planned, bool in_float) const;
  void set_numbers_from_xyz(ConversionNumbers& numbers, const PlannedStage& planned, bool in_float) const;
  void set_numbers_to_xyz(ConversionNumbers& numbers, const PlannedStage& planned, bool in_float) const;
  // The luminance of white in CIE XYZ, in cd/m2.
  float white() const { return options.ref_white_mode == kCscWhiteCinema ? 48.0f : options.ref_white; }
};

}  // namespace h264out
