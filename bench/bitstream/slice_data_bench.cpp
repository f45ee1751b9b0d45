/*
 * Times three jobs on made-up data: writing an intra slice in both entropy coding modes, counting
 * macroblock bits, and wrapping a payload into a NAL unit. DetailedSlice builds the macroblock
 * records and one long run of levels, which belong together only through their order. The writer
 * walks both in step and hands on the pointer to the next levels. All input is built before the
 * timed loops start.
 */
#include <benchmark/benchmark.h>

#include <algorithm>
#include <cmath>
#include <random>
#include <vector>

#include "bitstream/nal.h"
#include "bitstream/slice_data.h"

namespace h264out {
namespace {

// An intra slice with the levels of a detailed picture at QP 10: nearly every block is full of small levels
// that fade towards the high frequencies.
struct DetailedSlice {
  static constexpr int kWidth = 120, kHeight = 17;

  // `syntax` points into `mbs`, so that vector gets its full size first and must not grow later. A
  // copy of this struct would still point at the macroblocks of the original.
  explicit DetailedSlice(bool cabac) : mbs(kWidth * kHeight) {
    syntax = {.mbs = mbs.data(), .width = kWidth, .type = kSliceI, .qp = 10, .cabac = cabac};
    for (int address = 0; address < kWidth * kHeight; ++address) {
      MbInfo& mb = mbs[address];
      mb.flags = kMbINxN;
      mb.cbp = 47;
      mb.qp = 10;
      // -1 stands for no neighbour: address 120 begins the second row, so it has none on the left
      // and address 0 above.
      mb.mb_a = address % kWidth > 0 ? address - 1 : -1;
      mb.mb_b = address >= kWidth ? address - kWidth : -1;
      std::fill(std::begin(mb.intra_mode_pred), std::end(mb.intra_mode_pred), 2);
      // Takes the bits of i in turns for x and y, which gives the coding order of the 4x4 blocks:
      // i = 6 is x 2, y 1. Levels have to be appended in the order of the stream.
      for (int i = 0; i < 16; ++i) add_block(mb, 0, (i & 1) | (i >> 1 & 2), (i >> 1 & 1) | (i >> 2 & 2), 16);
      for (int plane = 1; plane < 3; ++plane) mb.total_coeff_dc[plane] = add_levels(4);
      for (int plane = 1; plane < 3; ++plane)
        for (int i = 0; i < 4; ++i) add_block(mb, plane, i & 1, i >> 1, 15);
    }
    levels.resize(levels.size() + 16);  // writers load 16 levels at once
  }

  // Appends the levels up to the last one that is not zero, but returns how many are not zero: 5,
  // 0, -1, 0 appends three and returns 2. A block of zeros appends nothing.
  uint8_t add_levels(int size) {
    int16_t block[16];
    int count = 0, end = 0;
    for (int i = 0; i < size; ++i) {
      const double spread = 6 * std::exp(-0.2 * i);
      block[i] = static_cast<int16_t>(std::lround(std::normal_distribution<>(0, spread)(random)));
      if (block[i] != 0) ++count, end = i + 1;
    }
    levels.insert(levels.end(), block, block + end);
    return count;
  }
  void add_block(MbInfo& mb, int plane, int x, int y, int size) {
    mb.total_coeff[plane][block_index(x, y)] = add_levels(size);
    // Block index 0 sets bit 1, so bit 0 stays clear here.
    if (mb.total_coeff[plane][block_index(x, y)] != 0) mb.coded_bits[plane] |= 2u << block_index(x, y);
  }

  // Has the default seed, so both entropy coding modes get the same levels.
  std::mt19937 random;
  std::vector<MbInfo> mbs;
  std::vector<int16_t> levels;
  SliceSyntax syntax;
};

void write_slice(benchmark::State& state, bool cabac) {
  const DetailedSlice slice(cabac);
  BitWriter writer(std::pmr::get_default_resource(), 1 << 22);
  uint64_t bins = 0, bytes = 0;
  for (auto _ : state) {
    clear_bits(writer);
    SliceDataWriter data(slice.syntax, writer);
    const int16_t* levels = slice.levels.data();
    for (size_t mb = 0; mb < slice.mbs.size(); ++mb) levels = data.write_macroblock(mb, levels);
    data.finish();
    bins += data.cabac_bins();
    bytes += writer.bytes_written();
  }
  state.SetBytesProcessed(bytes);
  if (cabac) state.counters["bins"] = benchmark::Counter(bins, benchmark::Counter::kIsRate);
}
BENCHMARK_CAPTURE(write_slice, cavlc, false);
BENCHMARK_CAPTURE(write_slice, cabac, true);

void count_macroblocks(benchmark::State& state, bool cabac) {
  const DetailedSlice slice(cabac);
  for (auto _ : state) {
    MbRateState rate(slice.syntax);
    const int16_t* levels = slice.levels.data();
    // The first 1000 of 2040 macroblocks: eight whole rows and 40 of the ninth. The item count
    // below repeats this number.
    for (int mb = 0; mb < 1000; ++mb)
      benchmark::DoNotOptimize(count_macroblock_bits(slice.syntax, rate, slice.mbs[mb], mb, levels));
  }
  state.SetItemsProcessed(1000 * state.iterations());
}
BENCHMARK_CAPTURE(count_macroblocks, cavlc, false);
BENCHMARK_CAPTURE(count_macroblocks, cabac, true);

void wrap_unit(benchmark::State& state) {
  std::vector<uint8_t> rbsp(1 << 20);
  std::mt19937 random;
  // Random bytes hold a sequence that needs an emulation prevention byte about once in four
  // million positions, so this times the plain path.
  for (uint8_t& byte : rbsp) byte = random();
  BitWriter out(std::pmr::get_default_resource(), 1 << 21);
  for (auto _ : state) {
    clear_bits(out);
    write_nal_unit(rbsp, out, {});
  }
  state.SetBytesProcessed(rbsp.size() * state.iterations());
}
BENCHMARK(wrap_unit);

}  // namespace
}  // namespace h264out
