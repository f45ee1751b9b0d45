#pragma once

#include "pixel/kernels.h"
#include "records/picture.h"
#include "runtime/cpu_level.h"

namespace h264out {

// Estimates explicit prediction weights for a picture whose brightness differs from that of its references.
// They follow from the means and deviations of the planes.
class WeightEstimator {
 public:
  explicit WeightEstimator(CpuLevel level) : level_(level) {}

  // Measures the planes of a picture. `field` means that they are those of a field inside a frame's planes.
  void measure(const Planes& planes, const CodingParams& params, bool field, PlaneStats stats[3]) const;

  // Fills picture.weights for one entry of a list, and makes the reference's weighted luma plane.
  void estimate(EncoderPicture& picture, int list, int index) const;

  // Makes the weighted luma plane of one entry of a list again, with the picture's weight for it.
  void weigh(const EncoderPicture& picture, int list, int index) const;

 private:
  template <class Pixel>
  void measure(const Planes& planes, const CodingParams& params, bool field, PlaneStats stats[3]) const;
  template <class Pixel>
  void weight_plane(const EncoderPicture& picture, const DpbPicture& reference, PredWeight weight) const;

  const CpuLevel level_;
};

}  // namespace h264out
