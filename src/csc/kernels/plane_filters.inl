#pragma once

// Filters and changes of range within one plane.

#include <cstring>
#include <type_traits>

#include "csc/kernels/block.inl"

namespace h264out::H264OUT_LEVEL {
namespace {

// Bytes are filtered in words of 16 bits. The taps of a filter for them add up to 128 at most, so the sum
// fits however the additions in between wrap.
template <typename Sample>
struct FilterTypes;
template <>
struct FilterTypes<uint8_t> {
  using Sum = int16_t;
  using TwoSamples = uint16_t;
  using FourSamples = uint32_t;
};
template <>
struct FilterTypes<uint16_t> {
  using Sum = int32_t;
  using TwoSamples = uint32_t;
  using FourSamples = uint64_t;
};

// Makes samples of sums of products.
template <typename Sample>
class Rounder {
 public:
  using Sum = typename FilterTypes<Sample>::Sum;

  explicit Rounder(const FilterRounding& rounding)
      : shift_(rounding.shift & 31),
        half_(static_cast<Sum>(1 << (rounding.shift - 1))),
        low_(static_cast<Sum>(rounding.low)),
        high_(static_cast<Sum>(rounding.high)) {}

  Sample operator()(uint32_t sum) const {
    const auto value = static_cast<Sum>(static_cast<Sum>(sum + half_) >> shift_);
    return static_cast<Sample>(bound(value, low_, high_));
  }

 private:
  int32_t shift_;
  Sum half_;
  Sum low_;
  Sum high_;
};

// Sums and products are unsigned, since they may overflow on the way to a result that fits.
inline uint32_t product(uint32_t sample, int16_t tap) {
  return sample * static_cast<uint32_t>(tap);
}

template <typename Sample>
void filter_columns(const FilterCycle& cycle, int32_t phase, uint8_t* to, const uint8_t* const from[4],
                    int32_t width) {
  const Rounder<Sample> rounded(cycle.rounding);
  const FilterTaps taps = cycle.taps[phase];
  const auto* a = reinterpret_cast<const Stored<Sample>*>(from[0]);
  const auto* b = reinterpret_cast<const Stored<Sample>*>(from[1]);
  const auto* c = reinterpret_cast<const Stored<Sample>*>(from[2]);
  const auto* d = reinterpret_cast<const Stored<Sample>*>(from[3]);
  auto* row = reinterpret_cast<Stored<Sample>*>(to);
  for (int32_t x = 0; x < width; x++) {
    row[x] = rounded(product(a[x], taps.taps[0]) + product(b[x], taps.taps[1]) + product(c[x], taps.taps[2]) +
                     product(d[x], taps.taps[3]));
  }
}

// ---- Filters along a row. The source lies in a buffer with room for the taps on both sides.

constexpr int32_t kFilterBlock = 64;

// Makes samples `begin` to before `begin + count`, at most kFilterBlock. The sources of neighbours lie at
// uneven distances, at which no vector can be loaded; so they are collected first, four samples for each.
template <typename Sample>
void filter_block(const RowFilter& filter, int32_t begin, int32_t count, uint8_t* to, const Sample* from) {
  using Sum = typename FilterTypes<Sample>::Sum;
  using TwoSamples = typename FilterTypes<Sample>::TwoSamples;
  using FourSamples = typename FilterTypes<Sample>::FourSamples;
  alignas(32) FourSamples collected[kFilterBlock];
  const int32_t* first = filter.first + begin;
  for (int32_t i = 0; i < count; i++) {
    collected[i] = *reinterpret_cast<const Stored<FourSamples>*>(from + first[i]);
  }

  alignas(32) Sum half_sums[2 * kFilterBlock];
  const auto* pairs = reinterpret_cast<const Stored<TwoSamples>*>(collected);
  const int16_t* even_taps = filter.even_taps + 2 * begin;
  const int16_t* odd_taps = filter.odd_taps + 2 * begin;
  for (int32_t i = 0; i < 2 * count; i++) {
    const TwoSamples pair = pairs[i];
    const auto even = static_cast<Sample>(pair), odd = static_cast<Sample>(pair >> (8 * sizeof(Sample)));
    half_sums[i] = static_cast<Sum>(product(even, even_taps[i]) + product(odd, odd_taps[i]));
  }

  const Rounder<Sample> rounded(filter.rounding);
  auto* row = reinterpret_cast<Stored<Sample>*>(to) + begin;
  for (int32_t i = 0; i < count; i++) {
    row[i] = rounded(static_cast<uint32_t>(half_sums[2 * i]) + static_cast<uint32_t>(half_sums[2 * i + 1]));
  }
}

template <typename Sample>
void filter_row(const RowFilter& filter, uint8_t* to, int32_t to_width, const uint8_t* from,
                int32_t from_width, uint8_t* scratch) {
  auto* padded = reinterpret_cast<Sample*>(scratch) + kFilterMargin;
  std::memcpy(padded, from, static_cast<size_t>(from_width) * sizeof(Sample));
  for (int32_t i = 1; i <= kFilterMargin; i++) {
    padded[-i] = padded[0];
    padded[from_width - 1 + i] = padded[from_width - 1];
  }
  const int32_t rest = to_width % kFilterBlock;
  for (int32_t x = 0; x < to_width - rest; x += kFilterBlock) {
    filter_block(filter, x, kFilterBlock, to, padded);
  }
  filter_block(filter, to_width - rest, rest, to, padded);
}

// ---- Kernels that change each sample by itself, or by its neighbours

// Changes range and depth of a row. Where both samples are bytes, words of 16 bits are enough for the
// products.
template <typename From, typename To>
void change_range(const RangeChange& change, uint8_t* to, const uint8_t* from, int32_t width) {
  using Word = std::conditional_t<sizeof(From) + sizeof(To) == 2, uint16_t, uint32_t>;
  const auto* source = reinterpret_cast<const Stored<From>*>(from);
  auto* target = reinterpret_cast<Stored<To>*>(to);
  const Word black_in = change.black_in, black_out = change.black_out, white_out = change.white_out;
  const Word gain = change.gain, rounding = change.rounding;
  const int32_t shift = change.shift & 31;
  for (int32_t x = 0; x < width; x++) {
    const Word code = source[x];
    const Word raised = code > black_in ? code : black_in;
    const Word scaled = (raised - black_in) * gain + rounding;
    const Word value = (scaled >> shift) + black_out;
    const Word lowered = value < white_out ? value : white_out;
    target[x] = static_cast<To>(lowered);
  }
}

template <typename Sample>
void add(int32_t offset, int32_t largest, uint8_t* to, const uint8_t* from, int32_t width) {
  const auto* source = reinterpret_cast<const Stored<Sample>*>(from);
  auto* target = reinterpret_cast<Stored<Sample>*>(to);
  for (int32_t x = 0; x < width; x++) target[x] = static_cast<Sample>(bound(source[x] + offset, 0, largest));
}

template <typename Sample>
void sharpen(int32_t gain, int32_t largest, uint8_t* to, const uint8_t* const from[3], int32_t width,
             int32_t* scratch) {
  const auto* above = reinterpret_cast<const Stored<Sample>*>(from[0]);
  const auto* middle = reinterpret_cast<const Stored<Sample>*>(from[1]);
  const auto* below = reinterpret_cast<const Stored<Sample>*>(from[2]);
  auto* target = reinterpret_cast<Stored<Sample>*>(to);
  int32_t* columns = scratch + 1;
  for (int32_t x = 0; x < width; x++) columns[x] = above[x] + middle[x] + below[x];
  columns[-1] = columns[0];
  columns[width] = columns[width - 1];
  for (int32_t x = 0; x < width; x++) {
    const int32_t difference = 9 * middle[x] - (columns[x - 1] + columns[x] + columns[x + 1]);
    target[x] = static_cast<Sample>(bound(middle[x] + ((difference * gain) >> 8), 0, largest));
  }
}

void copy_words(int32_t largest, uint8_t* to, const uint8_t* from, int32_t width) {
  const auto* source = reinterpret_cast<const Stored<uint16_t>*>(from);
  auto* target = reinterpret_cast<Stored<uint16_t>*>(to);
  const auto most = static_cast<uint16_t>(largest);
  for (int32_t x = 0; x < width; x++) target[x] = source[x] < most ? source[x] : most;
}

}  // namespace
}  // namespace h264out::H264OUT_LEVEL
