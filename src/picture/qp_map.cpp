#include "picture/qp_map.h"

#include <algorithm>
#include <cmath>
#include <cstdlib>

namespace h264out {
namespace {

// Masking values run from 0 to 255; this many QPs lie between them at full strength.
constexpr float kQpsPerValue = 16.366f / 255;

int32_t masking_value(const EncPicture& picture, int index) {
  return static_cast<int32_t>(picture.source->masking[index]);
}

}  // namespace

CRcCalcQuant::CRcCalcQuant(const CodingParams& params) {
  const auto& s = params.settings.MaskingStrength;
  const int luma = std::abs(s[0]), contrast = std::abs(s[1]), complexity = std::abs(s[2]);
  strength_ = static_cast<float>(std::max({luma, contrast, complexity})) / 100;
  if (params.settings.RCMode == kIntraSize)
    method_ = complexity != 0 ? Method::kIntra : Method::kConstant;
  else if (strength_ > 0)
    method_ = complexity > luma + contrast ? Method::kSmoothed : Method::kLinear;
}

void CRcCalcQuant::ComputePictureMap(const EncPicture& picture, int32_t qp,
                                     std::pmr::vector<int8_t>& map) const {
  const InternalSettings& settings = picture.params->settings;
  // mb_qp_delta reaches so far (7.4.5).
  const int32_t depth = 3 * (settings.BitDepthLuma - 8);
  const int32_t down = std::max(-((depth + 26) / 2), settings.SliceQPDeltaMin);
  const int32_t up = std::min((depth + 25) / 2, settings.SliceQPDeltaMax);
  const Range range{std::max(qp + down, settings.QuantMin),
                    std::max(std::min(qp + up, settings.QuantMax), qp)};
  const bool measured = method_ == Method::kIntra ? picture.source->activity_ratios != nullptr
                                                  : picture.source->masking != nullptr;
  switch (measured ? method_ : Method::kConstant) {
    case Method::kConstant:
      std::fill(map.begin(), map.end(), static_cast<int8_t>(qp));
      break;
    case Method::kSmoothed:
      ComputeOffsetsSmoothed(picture, qp, range, map);
      break;
    case Method::kLinear:
      ComputeOffsets(picture, qp, range, map);
      break;
    case Method::kIntra:
      ComputeOffsetsIntraRc(picture, qp, map);
      break;
  }
}

void CRcCalcQuant::ComputeOffsetsSmoothed(const EncPicture& picture, int32_t qp, Range range,
                                          std::pmr::vector<int8_t>& map) const {
  const int width = picture.params->mb_map.aligned_width, height = static_cast<int>(map.size()) / width;
  const float scale = (strength_ * 0.5f + 0.5f) * kQpsPerValue;
  const auto mean = static_cast<int32_t>(picture.source->masking_mean);
  for (int y = 0; y < height; ++y)
    for (int x = 0; x < width; ++x) {
      const int i = y * width + x;
      int32_t sum = 2 * masking_value(picture, i), n = 2;
      const auto add = [&](bool inside, int at) {
        if (!inside) return;
        sum += masking_value(picture, at);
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

void CRcCalcQuant::ComputeOffsets(const EncPicture& picture, int32_t qp, Range range,
                                  std::pmr::vector<int8_t>& map) const {
  const float scale = (strength_ * 0.75f + 0.25f) * kQpsPerValue;
  const float base = static_cast<float>(qp) - static_cast<float>(picture.source->masking_mean) * scale;
  for (size_t i = 0; i < map.size(); ++i) {
    const auto value = static_cast<int32_t>(
        static_cast<float>(masking_value(picture, static_cast<int>(i))) * scale + base + 0.5f);
    map[i] = static_cast<int8_t>(std::clamp(value, range.lowest, range.highest));
  }
}

void CRcCalcQuant::ComputeOffsetsIntraRc(const EncPicture& picture, int32_t qp,
                                         std::pmr::vector<int8_t>& map) const {
  std::fill(map.begin(), map.end(), static_cast<int8_t>(qp));
  if (qp < 18) return;
  int32_t strength = picture.params->settings.MaskingStrength[2];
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

}  // namespace h264out
