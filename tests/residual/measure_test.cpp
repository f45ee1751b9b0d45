#include <gtest/gtest.h>

#include <memory>

#include "residual_test.h"
#include "runtime/cpu.h"

namespace h264out::residual_test {
namespace {

template <typename Pixel>
std::array<uint32_t, 4> quadrant_errors(const Block<Pixel>& a, const Block<Pixel>& b) {
  std::array<uint32_t, 4> errors{};
  for (int i = 0; i < 256; ++i) errors[i % 16 / 8 + i / 128 * 2] += (a[i] - b[i]) * (a[i] - b[i]);
  return errors;
}

// Levels that thin out towards the end of a block; a few are large.
void fill_levels(int16_t (&levels)[256], std::mt19937& random) {
  const unsigned density = 1 + random() % 64;
  for (int i = 0; i < 256; ++i) {
    const int size = random() % 50 == 0 ? 1 + random() % 32767 : 1 + random() % 3;
    levels[i] = random() % 64 >= density ? 0 : random() % 2 ? size : -size;
  }
}

// All that the kernels of a level say of one macroblock.
template <typename Pixel>
std::vector<uint32_t> rates(const ResidualKernels<Pixel>& kernels, const BlkCodeJob<Pixel>& luma,
                            const ChromaCodeJob<Pixel>& chroma) {
  std::vector<uint32_t> rates(12);
  kernels.luma_bits(&rates[0], luma, false, false);
  kernels.luma_bits(&rates[4], luma, true, false);
  kernels.luma_bits(&rates[8], luma, false, true);
  rates.push_back(kernels.dc_bits(luma));
  for (const int blocks : {4, 8, 16}) rates.push_back(kernels.chroma_bits(chroma, blocks));
  return rates;
}

template <typename Pixel>
void check_all_levels() {
  std::mt19937 random(1);
  const auto luma = std::make_unique<BlkCodeJob<Pixel>>();
  const auto chroma = std::make_unique<ChromaCodeJob<Pixel>>();
  for (int round = 0; round < 200; ++round) {
    Block<Pixel> a, b;
    fill_blocks(a, b, sizeof(Pixel) == 1 ? 255 : 1023, round, random);
    fill_levels(luma->ac_levels, random);
    std::copy_n(luma->ac_levels + 32, 16, luma->dc_levels);
    luma->cbp = random() % 16;
    luma->nz_mask = static_cast<uint16_t>(random());
    chroma->chroma_cbp = static_cast<uint8_t>(16 * (round % 3));
    for (auto& plane : chroma->plane) {
      fill_levels(plane.ac_levels, random);
      std::copy_n(plane.ac_levels + 32, 16, plane.dc_levels);
      plane.dc_nonzero = random() % 2;
      plane.ac_mask = static_cast<uint16_t>(random());
    }
    const auto plain = rates(residual_kernels<Pixel>(CpuLevel::plain), *luma, *chroma);
    for (int level = 0; level <= static_cast<int>(cpu_level(0)); ++level) {
      const ResidualKernels<Pixel>& kernels = residual_kernels<Pixel>(static_cast<CpuLevel>(level));
      std::array<uint32_t, 4> errors;
      kernels.quadrant_errors(errors.data(), a.data(), b.data());
      ASSERT_EQ(errors, quadrant_errors<Pixel>(a, b)) << level;
      ASSERT_EQ(rates(kernels, *luma, *chroma), plain) << level;
    }
  }
}

TEST(CandidateCosts, AreTheSameOnEveryLevel) {
  check_all_levels<uint8_t>();
  check_all_levels<uint16_t>();
}

}  // namespace
}  // namespace h264out::residual_test
