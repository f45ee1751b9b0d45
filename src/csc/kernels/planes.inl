#pragma once

// Filters and changes of range within one plane.

#include <cstring>

#include "csc/kernels/block.inl"

namespace h264out::H264OUT_LEVEL {
namespace {

// Bytes are filtered in words of 16 bits. The taps of a filter for them add up to 128 at most, so the sum
// fits however the additions in between wrap.
template <typename Sample>
struct SumOf;
template <>
struct SumOf<uint8_t> {
  using Type = int16_t;
};
template <>
struct SumOf<uint16_t> {
  using Type = int32_t;
};

template <typename Sample>
class Filter {
 public:
  using Sum = typename SumOf<Sample>::Type;

  Filter(const FilterCycle& cycle, int32_t phase)
      : shift_(cycle.shift & 31),
        half_(static_cast<Sum>(1 << (cycle.shift - 1))),
        low_(static_cast<Sum>(cycle.low)),
        high_(cycle.high) {
    for (int i = 0; i < 4; i++) taps_[i] = cycle.taps[phase].taps[i];
  }

  Sample operator()(Sample a, Sample b, Sample c, Sample d) const {
    const uint32_t sum = product(a, 0) + product(b, 1) + product(c, 2) + product(d, 3);
    const int32_t value = static_cast<Sum>(static_cast<Sum>(sum + half_) >> shift_);
    return static_cast<Sample>(bound<int32_t>(value, low_, high_));
  }

 private:
  uint32_t product(Sample sample, int tap) const { return static_cast<uint32_t>(sample * taps_[tap]); }

  int32_t shift_;
  Sum half_;
  int32_t low_;
  int32_t high_;
  int16_t taps_[4];
};

template <typename Sample>
void filter_columns(const FilterCycle& cycle, int32_t phase, uint8_t* to, const uint8_t* const from[4],
                    int32_t width) {
  const Filter<Sample> filter(cycle, phase);
  const auto* a = reinterpret_cast<const Stored<Sample>*>(from[0]);
  const auto* b = reinterpret_cast<const Stored<Sample>*>(from[1]);
  const auto* c = reinterpret_cast<const Stored<Sample>*>(from[2]);
  const auto* d = reinterpret_cast<const Stored<Sample>*>(from[3]);
  auto* row = reinterpret_cast<Stored<Sample>*>(to);
  for (int32_t x = 0; x < width; x++) row[x] = filter(a[x], b[x], c[x], d[x]);
}

// ---- Along a row, whose source lies in a buffer with room for the taps on both sides

// For some ratios these are known beforehand, which makes vectors of the loop; 0: as the cycle has them.
template <typename Sample, int kPhases, int kStep>
void filter_phases(const FilterCycle& cycle, uint8_t* to, int32_t to_width, const Sample* from) {
  auto* row = reinterpret_cast<Stored<Sample>*>(to);
  const int32_t phases = kPhases != 0 ? kPhases : cycle.phases;
  const int32_t step = kStep != 0 ? kStep : cycle.step;
  for (int32_t phase = 0; phase < phases; phase++) {
    const Filter<Sample> filter(cycle, phase);
    const Sample* taps = from + cycle.taps[phase].first;
    const int32_t count = (to_width - phase + phases - 1) / phases;
    for (int32_t i = 0; i < count; i++) {
      const Sample* at = taps + i * step;
      row[i * phases + phase] = filter(at[0], at[1], at[2], at[3]);
    }
  }
}

template <typename Sample>
void filter_row(const FilterCycle& cycle, uint8_t* to, int32_t to_width, const uint8_t* from,
                int32_t from_width, uint8_t* scratch) {
  auto* padded = reinterpret_cast<Sample*>(scratch) + kFilterMargin;
  std::memcpy(padded, from, static_cast<size_t>(from_width) * sizeof(Sample));
  for (int32_t i = 1; i <= kFilterMargin; i++) {
    padded[-i] = padded[0];
    padded[from_width - 1 + i] = padded[from_width - 1];
  }
  const auto is = [&](int32_t phases, int32_t step) { return cycle.phases == phases && cycle.step == step; };
  const auto filter = is(1, 2)   ? filter_phases<Sample, 1, 2>
                      : is(1, 4) ? filter_phases<Sample, 1, 4>
                      : is(2, 1) ? filter_phases<Sample, 2, 1>
                      : is(4, 1) ? filter_phases<Sample, 4, 1>
                                 : filter_phases<Sample, 0, 0>;
  filter(cycle, to, to_width, padded);
}

// ---- Sample by sample

template <typename From, typename To>
void change_range(const RangeChange& change, uint8_t* to, const uint8_t* from, int32_t width) {
  const auto* source = reinterpret_cast<const Stored<From>*>(from);
  auto* target = reinterpret_cast<Stored<To>*>(to);
  const RangeChange c = change;
  const int32_t shift = c.shift & 31;
  for (int32_t x = 0; x < width; x++) {
    const uint32_t above = source[x] > c.black_in ? source[x] - c.black_in : 0;
    const uint32_t value = ((above * c.gain + c.rounding) >> shift) + c.black_out;
    target[x] = static_cast<To>(value < c.white_out ? value : c.white_out);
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
