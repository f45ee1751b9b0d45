#include "deblock/kernels.h"

#include "pixel/vec.h"

// Lane i of a register is line i of the edge. What a filter leaves alone is stored as it was.

namespace h264out::H264OUT_LEVEL {
namespace {

// All bits of the lanes in which a is less than b.
inline I16 less(const I16& a, const I16& b) {
  return each(a, b, [](auto x, auto y) {
    const decltype(x) zero = {};
    return decltype(x)(x < y ? zero - 1 : zero);
  });
}

inline I16 operator&(const I16& a, const I16& b) {
  return each(a, b, [](auto x, auto y) { return decltype(x)(x & y); });
}

inline I16 choose(const I16& mask, const I16& a, const I16& b) {
  return b ^ (mask & (a ^ b));
}

inline I16 clip(const I16& value, const I16& low, const I16& high) {
  return min(max(value, low), high);
}

// Samples across the edge.
struct Samples {
  I16 p3, p2, p1, p0, q0, q1, q2, q3;
};

struct Thresholds {
  I16 alpha, beta, max;
  I16 mine;  // the filter's own lines
  I16 tc0;
};

inline I16 is_filtered(const Samples& s, const Thresholds& t) {
  return t.mine & less(abs(s.p0 - s.q0), t.alpha) & less(abs(s.p1 - s.p0), t.beta) &
         less(abs(s.q1 - s.q0), t.beta);
}

template <bool Chroma>
inline void filter_normal(Samples& s, const Thresholds& t) {
  const I16 zero = {}, on = is_filtered(s, t);
  const I16 p1 = s.p1, p0 = s.p0, q0 = s.q0, q1 = s.q1;
  I16 tc = t.tc0;
  if constexpr (Chroma) {
    tc = tc + 1;
  } else {
    const I16 p_flat = less(abs(s.p2 - p0), t.beta), q_flat = less(abs(s.q2 - q0), t.beta);
    tc = tc - p_flat - q_flat;
    const I16 middle = average(p0, q0), low = zero - t.tc0;
    const I16 dp = clip((s.p2 + middle - (p1 << 1)) >> 1, low, t.tc0);
    const I16 dq = clip((s.q2 + middle - (q1 << 1)) >> 1, low, t.tc0);
    s.p1 = p1 + (dp & on & p_flat);
    s.q1 = q1 + (dq & on & q_flat);
  }
  const I16 delta = (((q0 - p0) << 2) + (p1 - q1) + 4) >> 3;
  const I16 step = clip(delta, zero - tc, tc) & on;
  s.p0 = clip(p0 + step, zero, t.max);
  s.q0 = clip(q0 - step, zero, t.max);
}

// The side of p; that of q is its mirror image.
template <bool Chroma>
inline void filter_strong_side(I16& p0, I16& p1, I16& p2, const I16& p3, const I16& q0, const I16& q1,
                               const I16& on, const I16& flat, const I16& beta) {
  const I16 weak = ((p1 << 1) + p0 + q1 + 2) >> 2;
  if constexpr (Chroma) {
    p0 = choose(on, weak, p0);
  } else {
    const I16 wide = on & flat & less(abs(p2 - p0), beta);
    const I16 near = p0 + q0 + p1;
    const I16 new_p0 = (p2 + (near << 1) + q1 + 4) >> 3;
    const I16 new_p1 = (p2 + near + 2) >> 2;
    const I16 new_p2 = (((p3 + p2) << 1) + p2 + near + 4) >> 3;
    p0 = choose(wide, new_p0, choose(on, weak, p0));
    p1 = choose(wide, new_p1, p1);
    p2 = choose(wide, new_p2, p2);
  }
}

template <bool Chroma>
inline void filter_strong(Samples& s, const Thresholds& t) {
  const I16 on = is_filtered(s, t), flat = less(abs(s.p0 - s.q0), (t.alpha >> 2) + 2);
  const I16 p0 = s.p0, p1 = s.p1;
  filter_strong_side<Chroma>(s.p0, s.p1, s.p2, s.p3, s.q0, s.q1, on, flat, t.beta);
  filter_strong_side<Chroma>(s.q0, s.q1, s.q2, s.q3, p0, p1, on, flat, t.beta);
}

template <bool Chroma, bool Strong>
inline void filter(Samples& s, const EdgeFilter& edge, const I16& strength) {
  Thresholds t = {splat(edge.alpha), splat(edge.beta), splat(edge.max), {}, {}};
  if constexpr (Strong) {
    t.mine = less(splat<int16_t>(3), strength);
    filter_strong<Chroma>(s, t);
  } else {
    const I16 above0 = less(I16{}, strength), above1 = less(splat<int16_t>(1), strength),
              above2 = less(splat<int16_t>(2), strength);
    t.mine = above0 & less(strength, splat<int16_t>(4));
    t.tc0 = choose(above2, splat(edge.tc0[2]), choose(above1, splat(edge.tc0[1]), splat(edge.tc0[0])));
    filter_normal<Chroma>(s, t);
  }
}

inline I16 to_numbers(const U8& samples) {
  return widen(samples);
}
inline I16 to_numbers(const I16& samples) {
  return samples;
}
inline void store_numbers(uint8_t* to, const I16& numbers, ptrdiff_t stride) {
  store<8>(to, stride, narrow(numbers));
}
inline void store_numbers(uint16_t* to, const I16& numbers, ptrdiff_t stride) {
  store<8>(to, stride, numbers);
}

// Lines 8 to 15 of a short edge repeat lines 0 to 7: their samples lie `second` behind those.
inline I16 load_strengths(const EdgeFilter& edge, int count) {
  return widen(load<8>(edge.strength, count == 8 ? 0 : 8));
}

// Chroma reads and changes fewer samples: two on each side, of which one changes.
template <class Pixel, bool Chroma, bool Strong>
[[gnu::flatten]] void horizontal_edge(Pixel* at, ptrdiff_t stride, int count, const EdgeFilter& edge) {
  const ptrdiff_t second = count == 8 ? 0 : 8;
  const auto row = [&](int y) { return to_numbers(load<8>(at + y * stride, second)); };
  const auto put = [&](int y, const I16& numbers) { store_numbers(at + y * stride, numbers, second); };
  Samples s = {};
  s.p1 = row(-2), s.p0 = row(-1), s.q0 = row(0), s.q1 = row(1);
  if constexpr (!Chroma) s.p2 = row(-3), s.q2 = row(2);
  if constexpr (!Chroma && Strong) s.p3 = row(-4), s.q3 = row(3);
  filter<Chroma, Strong>(s, edge, load_strengths(edge, count));
  put(-1, s.p0), put(0, s.q0);
  if constexpr (!Chroma) put(-2, s.p1), put(1, s.q1);
  if constexpr (!Chroma && Strong) put(-3, s.p2), put(2, s.q2);
}

template <class Pixel, bool Chroma, bool Strong>
[[gnu::flatten]] void vertical_edge(Pixel* at, ptrdiff_t stride, int count, const EdgeFilter& edge) {
  const ptrdiff_t second = count == 8 ? 0 : 8 * stride;
  I16 columns[8];
  for (int y = 0; y < 8; ++y) columns[y] = to_numbers(load<8>(at - 4 + y * stride, second));
  transpose8(columns);
  Samples s = {columns[0], columns[1], columns[2], columns[3],
               columns[4], columns[5], columns[6], columns[7]};
  filter<Chroma, Strong>(s, edge, load_strengths(edge, count));
  I16 rows[8] = {s.p3, s.p2, s.p1, s.p0, s.q0, s.q1, s.q2, s.q3};
  transpose8(rows);
  for (int y = 0; y < 8; ++y) store_numbers(at - 4 + y * stride, rows[y], second);
}

}  // namespace

template <class Pixel>
extern constexpr DeblockKernels<Pixel> kDeblockKernels = {
    {{vertical_edge<Pixel, false, false>, vertical_edge<Pixel, false, true>},
     {vertical_edge<Pixel, true, false>, vertical_edge<Pixel, true, true>}},
    {{horizontal_edge<Pixel, false, false>, horizontal_edge<Pixel, false, true>},
     {horizontal_edge<Pixel, true, false>, horizontal_edge<Pixel, true, true>}},
};

template const DeblockKernels<uint8_t> kDeblockKernels<uint8_t>;
template const DeblockKernels<uint16_t> kDeblockKernels<uint16_t>;

}  // namespace h264out::H264OUT_LEVEL
