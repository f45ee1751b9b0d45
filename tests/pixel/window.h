#pragma once

#include <cstddef>
#include <random>
#include <vector>

namespace h264out::pixel_test {

enum class Fill {
  kNoise,
  kExtremes,  // every sample 0 or the largest
  kWaves,     // 0 and the largest in patterns that add up in one coefficient of a transform
  kTaps,      // 0 and the largest with the signs of the six-tap filter, which add up in half samples
};
inline constexpr Fill kFills[] = {Fill::kNoise, Fill::kExtremes, Fill::kWaves, Fill::kTaps};

// A block of samples, and those around it that a kernel may read. The memory ends with them, so the address
// sanitizer finds a kernel that reads on.
template <typename Pixel>
class Window {
 public:
  struct Extent {
    int left, above, right, below;
  };

  Window(int width, int height, Extent around, Fill fill, int max, std::mt19937& random)
      : stride_(around.left + width + around.right),
        origin_(around.above * stride_ + around.left),
        samples_(static_cast<size_t>(stride_) * (around.above + height + around.below)) {
    const unsigned columns = random() % 8, rows = random() % 8, phase = random() % 6;
    const bool inverted = random() % 2;
    for (size_t i = 0; i < samples_.size(); ++i) {
      const unsigned x = i % stride_, y = i / stride_;
      bool high = random() % 2;
      if (fill == Fill::kWaves) high = ((x & columns) != 0) ^ ((y & rows) != 0) ^ inverted;
      if (fill == Fill::kTaps) high = ((x + phase) % 3 == 1) ^ ((y + phase) % 3 == 1) ^ inverted;
      samples_[i] = fill == Fill::kNoise ? random() % (max + 1) : high ? max : 0;
    }
  }

  // A packed block, or an output.
  Window(int width, int height, Fill fill, int max, std::mt19937& random)
      : Window(width, height, {0, 0, 0, 0}, fill, max, random) {}

  Pixel* at(int x, int y) { return samples_.data() + origin_ + y * stride_ + x; }
  Pixel* origin() { return at(0, 0); }
  ptrdiff_t stride() const { return stride_; }
  const std::vector<Pixel>& samples() const { return samples_; }

 private:
  ptrdiff_t stride_;
  ptrdiff_t origin_;
  std::vector<Pixel> samples_;
};

}  // namespace h264out::pixel_test
