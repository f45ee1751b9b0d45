/*
 * Compares reconstructed planes with their sources and turns the differences into PSNR and SSIM.
 * measure_plane() picks the kernels for the sample width and returns raw sums; these can be added
 * up over planes and pictures before psnr() or ssim() makes a figure of them.
 */
#include "engine/plane_errors.h"

#include <cmath>

#include "pixel/kernels.h"

namespace h264out {
namespace {

template <class Pixel>
PlaneErrors measure(const EncoderPicture& picture, int component, const PixelKernels<Pixel>& kernels) {
  const CodingParams& params = *picture.params;
  const PlaneGeometry& plane = component == 0 ? params.luma : params.chroma;
  const Pixel* const source = picture.source_planes.plane<Pixel>(component);
  const Pixel* const recon = picture.recon->planes.plane<Pixel>(component);
  // A field takes every second row of the frame, so its stride doubles and its height halves: 1080
  // rows become 540.
  const ptrdiff_t stride = ptrdiff_t{plane.stride} << picture.is_field();
  const int height = plane.height >> picture.is_field();
  PlaneErrors errors{.samples = static_cast<double>(plane.width) * height, .planes = 1};
  errors.squared_error =
      static_cast<double>(kernels.plane_ssd(source, recon, stride, stride, plane.width, height));
  if (component == 0 && (params.settings.CalcQuality & kMeasureSsim) != 0)
    errors.ssim_sum = kernels.plane_ssim(source, recon, stride, stride, plane.width, height);
  return errors;
}

}  // namespace

PlaneErrors& PlaneErrors::operator+=(const PlaneErrors& other) {
  squared_error += other.squared_error;
  samples += other.samples;
  ssim_sum += other.ssim_sum;
  planes += other.planes;
  return *this;
}

double PlaneErrors::psnr(int bit_depth) const {
  if (planes == 0) return 0;
  const double max = (1 << bit_depth) - 1;
  // This is the peak squared over the mean squared error. With 8 bits the peak is 255, so a mean
  // error of 1 gives 48.1 dB. An error of 0 can't be divided by and gets the fixed 120.
  return squared_error > 0 ? 10 * std::log10(max * max * samples / squared_error) : 120;
}

double PlaneErrors::ssim() const {
  // Each plane weighs the same, whatever its size: 0.9 and 0.7 give 0.8.
  return planes == 0 ? 0 : ssim_sum / static_cast<double>(planes);
}

PlaneErrors measure_plane(const EncoderPicture& picture, int component, CpuLevel level) {
  return has_wide_samples(*picture.params) ? measure(picture, component, pixel_kernels<uint16_t>(level))
                                           : measure(picture, component, pixel_kernels<uint8_t>(level));
}

}  // namespace h264out
