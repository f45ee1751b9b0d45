#include "picture/qp_map.h"

#include <algorithm>
#include <cmath>
#include <cstdlib>

namespace h264out {
namespace {

// At full strength, the QPs of the lowest and the highest masking value, 0 and 255, are 16.366 apart.
constexpr float kQpsPerValue = 16.366f / 255;

struct Range {
  int32_t lowest, highest;
};

// Returns the QPs that a macroblock may have: mb_qp_delta must reach them from the picture's QP (7.4.5), and
// the settings have limits of their own.
Range allowed_range(const InternalSettings& settings, int32_t qp) {
  const int32_t depth = 3 * (settings.BitDepthLuma - 8);
  const int32_t down = std::max(-((depth + 26) / 2), settings.SliceQPDeltaMin);
  const int32_t up = std::min((depth + 25) / 2, settings.SliceQPDeltaMax);
  return {std::max(qp + down, settings.QuantMin), std::max(std::min(qp + up, settings.QuantMax), qp)};
}

// Averages each masking value with those of its four neighbours, so that texture changes the QP smoothly.
// `strength` is 0 to 1.
void map_smoothed(const EncoderPicture& picture, float strength, int32_t qp, std::pmr::vector<int8_t>& map) {
  const uint16_t* values = picture.source->masking;
  const int width = picture.params->mb_map.aligned_width, height = static_cast<int>(map.size()) / width;
  const float scale = (strength * 0.5f + 0.5f) * kQpsPerValue;
  const auto mean = static_cast<int32_t>(picture.source->masking_mean);
  const Range range = allowed_range(picture.params->settings, qp);
  for (int y = 0; y < height; ++y)
    for (int x = 0; x < width; ++x) {
      const int i = y * width + x;
      int32_t sum = 2 * values[i], n = 2;
      const auto add = [&](bool inside, int at) {
        if (!inside) return;
        sum += values[at];
        ++n;
      };
      add(x > 0, i - 1);
      add(x < width - 1, i + 1);
      add(y > 0, i - width);
      add(y < height - 1, i + width);
      const int32_t average = (n + 2 * sum) / (2 * n);
      const auto value =
          static_cast<int32_t>(static_cast<float>(average - mean) * scale + static_cast<float>(qp));
      map[static_cast<size_t>(i)] = static_cast<int8_t>(std::clamp(value, range.lowest, range.highest));
    }
}

void map_each(const EncoderPicture& picture, float strength, int32_t qp, std::pmr::vector<int8_t>& map) {
  const float scale = (strength * 0.75f + 0.25f) * kQpsPerValue;
  const float base = static_cast<float>(qp) - static_cast<float>(picture.source->masking_mean) * scale;
  const Range range = allowed_range(picture.params->settings, qp);
  for (size_t i = 0; i < map.size(); ++i) {
    const auto value =
        static_cast<int32_t>(static_cast<float>(picture.source->masking[i]) * scale + base + 0.5f);
    map[i] = static_cast<int8_t>(std::clamp(value, range.lowest, range.highest));
  }
}

// With intra-only rate control, all pictures have one size. So their average QP matters more than the limits
// of the settings, which are not applied. `strength` is in per cent.
void map_intra(const EncoderPicture& picture, int32_t strength, int32_t qp, std::pmr::vector<int8_t>& map) {
  if (qp < 22) strength = std::clamp(strength, -25, 25);
  const int32_t reach = std::min((std::abs(strength) + 5) / 10, 6);
  const double exponent = 0.004 * strength;
  for (size_t i = 0; i < map.size(); ++i) {
    double ratio = picture.source->activity_ratios[i];
    if (ratio <= 1 && strength <= 0) ratio = 1 / (2 - ratio);
    const auto value = static_cast<int32_t>(qp * std::pow(ratio, exponent) + 0.5);
    map[i] = static_cast<int8_t>(std::clamp(value, qp - reach, qp + reach));
  }
}

}  // namespace

void compute_qp_map(const EncoderPicture& picture, int32_t qp, std::pmr::vector<int8_t>& map) {
  const InternalSettings& settings = picture.params->settings;
  const auto& s = settings.MaskingStrength;
  const int luma = std::abs(s[0]), contrast = std::abs(s[1]), complexity = std::abs(s[2]);
  const float strength = static_cast<float>(std::max({luma, contrast, complexity})) / 100;
  if (settings.RCMode == kIntraSize && complexity != 0 && qp >= 18 && picture.source->activity_ratios)
    map_intra(picture, s[2], qp, map);
  else if (settings.RCMode == kIntraSize || strength == 0 || !picture.source->masking)
    std::fill(map.begin(), map.end(), static_cast<int8_t>(qp));
  else if (complexity > luma + contrast)
    map_smoothed(picture, strength, qp, map);
  else
    map_each(picture, strength, qp, map);
}

}  // namespace h264out
