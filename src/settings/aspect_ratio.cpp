#include "settings/aspect_ratio.h"

#include <cmath>
#include <iterator>
#include <numeric>

#include "h264/sample_aspect_ratio.h"

namespace h264out {
namespace {

constexpr double kTolerance = 0.02;

AspectRatio extended(int64_t width, int64_t height) {
  const int64_t divisor = std::gcd(width, height);
  width /= divisor;
  height /= divisor;
  while (width > UINT16_MAX || height > UINT16_MAX) {
    width >>= 1;
    height >>= 1;
  }
  return {kExtendedSar, static_cast<int32_t>(width), static_cast<int32_t>(height)};
}

// The ratio of Table E-1 that is nearest to width:height, or that ratio itself if none is near.
AspectRatio nearest_ratio(int64_t width, int64_t height, bool always_extended) {
  AspectRatio best{};
  double best_deviation = kTolerance;
  for (int32_t idc = 1; idc < static_cast<int32_t>(std::size(h264::kSampleAspectRatio)); ++idc) {
    const auto [sar_width, sar_height] = h264::kSampleAspectRatio[idc];
    const double deviation =
        std::abs(static_cast<double>(sar_width * height) / static_cast<double>(sar_height * width) - 1);
    if (deviation < best_deviation) {
      best = {idc, sar_width, sar_height};
      best_deviation = deviation;
    }
  }
  return best.idc == 0 || always_extended ? extended(width, height) : best;
}

}  // namespace

AspectRatio derive_aspect_ratio(const InternalSettings& settings, const FrameInfo& frame) {
  if (settings.SAR_IDC != 0 && settings.SAR_IDC != kAutoSar) {
    return {settings.SAR_IDC, settings.SAR_Width, settings.SAR_Height};
  }
  const bool always_extended = settings.ExtendedSar != 0;
  if (settings.SAR_Width >= 1 && settings.SAR_Height >= 1) {
    return nearest_ratio(settings.SAR_Width, settings.SAR_Height, always_extended);
  }
  const int64_t picture_width = settings.PAR_Width < 1 ? frame.Width : settings.PAR_Width;
  const int64_t picture_height = settings.PAR_Height < 1 ? frame.Height : settings.PAR_Height;
  AspectRatio ratio =
      nearest_ratio(frame.Height * picture_width, frame.Width * picture_height, always_extended);
  // If the host has set a side of the sample aspect ratio to 0, only ratios of Table E-1 are derived; any
  // other is sent as 0:0, which means "unspecified".
  if (ratio.idc == kExtendedSar && settings.SAR_Width >= 0 && settings.SAR_Height >= 0) {
    ratio.sar_width = ratio.sar_height = 0;
  }
  return ratio;
}

}  // namespace h264out
