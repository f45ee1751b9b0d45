#include "deblock/kernels.h"

namespace h264out::H264OUT_LEVEL {
namespace {

constexpr int kLines = 16;

inline int16_t absolute(int16_t v) {
  return v < 0 ? static_cast<int16_t>(-v) : v;
}
inline int16_t clipped(int16_t v, int16_t low, int16_t high) {
  return v < low ? low : v > high ? high : v;
}

// Samples across the edge, line by line.
struct Lines {
  alignas(32) int16_t p3[kLines], p2[kLines], p1[kLines], p0[kLines], q0[kLines], q1[kLines], q2[kLines],
      q3[kLines];
};

// All lines at once, so that the compiler can keep them in vectors: what is not filtered keeps its value.
template <bool Chroma>
void filter_normal(Lines& s, const EdgeFilter& edge) {
  const int16_t alpha = edge.alpha, beta = edge.beta, max = edge.max;
  for (int i = 0; i < kLines; ++i) {
    const int16_t p2 = s.p2[i], p1 = s.p1[i], p0 = s.p0[i], q0 = s.q0[i], q1 = s.q1[i], q2 = s.q2[i];
    const int16_t tc0 = edge.tc0[i];
    const int16_t on =
        (tc0 >= 0) & (absolute(p0 - q0) < alpha) & (absolute(p1 - p0) < beta) & (absolute(q1 - q0) < beta);
    const int16_t ap = absolute(p2 - p0) < beta, aq = absolute(q2 - q0) < beta;
    const int16_t tc = Chroma ? tc0 + 1 : tc0 + ap + aq;
    const int16_t delta = clipped(static_cast<int16_t>((((q0 - p0) * 4) + (p1 - q1) + 4) >> 3), -tc, tc);
    s.p0[i] = on ? clipped(p0 + delta, 0, max) : p0;
    s.q0[i] = on ? clipped(q0 - delta, 0, max) : q0;
    if constexpr (!Chroma) {
      const int16_t middle = static_cast<int16_t>((p0 + q0 + 1) >> 1);
      const int16_t dp = clipped(static_cast<int16_t>((p2 + middle - 2 * p1) >> 1), -tc0, tc0);
      const int16_t dq = clipped(static_cast<int16_t>((q2 + middle - 2 * q1) >> 1), -tc0, tc0);
      s.p1[i] = on & ap ? p1 + dp : p1;
      s.q1[i] = on & aq ? q1 + dq : q1;
    }
  }
}

template <bool Chroma>
void filter_strong(Lines& s, const EdgeFilter& edge) {
  const int16_t alpha = edge.alpha, beta = edge.beta;
  const int16_t near = (alpha >> 2) + 2;
  for (int i = 0; i < kLines; ++i) {
    const int16_t p3 = s.p3[i], p2 = s.p2[i], p1 = s.p1[i], p0 = s.p0[i];
    const int16_t q0 = s.q0[i], q1 = s.q1[i], q2 = s.q2[i], q3 = s.q3[i];
    const int16_t on = (edge.tc0[i] >= 0) & (absolute(p0 - q0) < alpha) & (absolute(p1 - p0) < beta) &
                       (absolute(q1 - q0) < beta);
    const int16_t weak_p = static_cast<int16_t>((2 * p1 + p0 + q1 + 2) >> 2);
    const int16_t weak_q = static_cast<int16_t>((2 * q1 + q0 + p1 + 2) >> 2);
    if constexpr (Chroma) {
      s.p0[i] = on ? weak_p : p0;
      s.q0[i] = on ? weak_q : q0;
    } else {
      const int16_t flat = absolute(p0 - q0) < near;
      const int16_t ap = on & flat & (absolute(p2 - p0) < beta), aq = on & flat & (absolute(q2 - q0) < beta);
      s.p0[i] = ap ? static_cast<int16_t>((p2 + 2 * p1 + 2 * p0 + 2 * q0 + q1 + 4) >> 3) : on ? weak_p : p0;
      s.p1[i] = ap ? static_cast<int16_t>((p2 + p1 + p0 + q0 + 2) >> 2) : p1;
      s.p2[i] = ap ? static_cast<int16_t>((2 * p3 + 3 * p2 + p1 + p0 + q0 + 4) >> 3) : p2;
      s.q0[i] = aq ? static_cast<int16_t>((q2 + 2 * q1 + 2 * q0 + 2 * p0 + p1 + 4) >> 3) : on ? weak_q : q0;
      s.q1[i] = aq ? static_cast<int16_t>((q2 + q1 + q0 + p0 + 2) >> 2) : q1;
      s.q2[i] = aq ? static_cast<int16_t>((2 * q3 + 3 * q2 + q1 + q0 + p0 + 4) >> 3) : q2;
    }
  }
}

template <bool Chroma, bool Strong>
void filter(Lines& lines, const EdgeFilter& edge) {
  if constexpr (Strong)
    filter_strong<Chroma>(lines, edge);
  else
    filter_normal<Chroma>(lines, edge);
}

// Chroma reads and changes fewer samples: two on each side, of which one changes.
template <class Pixel, bool Chroma, bool Strong>
void horizontal_edge(Pixel* at, ptrdiff_t stride, int count, const EdgeFilter& edge) {
  Lines s = {};
  const auto load = [&](int16_t* to, int row) {
    for (int i = 0; i < count; ++i) to[i] = static_cast<int16_t>(at[row * stride + i]);
  };
  const auto store = [&](const int16_t* from, int row) {
    for (int i = 0; i < count; ++i) at[row * stride + i] = static_cast<Pixel>(from[i]);
  };
  load(s.p1, -2);
  load(s.p0, -1);
  load(s.q0, 0);
  load(s.q1, 1);
  if constexpr (!Chroma) {
    load(s.p2, -3);
    load(s.q2, 2);
    if constexpr (Strong) {
      load(s.p3, -4);
      load(s.q3, 3);
    }
  }
  filter<Chroma, Strong>(s, edge);
  store(s.p0, -1);
  store(s.q0, 0);
  if constexpr (!Chroma) {
    store(s.p1, -2);
    store(s.q1, 1);
    if constexpr (Strong) {
      store(s.p2, -3);
      store(s.q2, 2);
    }
  }
}

template <class Pixel, bool Chroma, bool Strong>
void vertical_edge(Pixel* at, ptrdiff_t stride, int count, const EdgeFilter& edge) {
  Lines s = {};
  for (int i = 0; i < count; ++i) {
    const Pixel* line = at + i * stride;
    s.p1[i] = static_cast<int16_t>(line[-2]);
    s.p0[i] = static_cast<int16_t>(line[-1]);
    s.q0[i] = static_cast<int16_t>(line[0]);
    s.q1[i] = static_cast<int16_t>(line[1]);
    if constexpr (!Chroma) {
      s.p3[i] = static_cast<int16_t>(line[-4]);
      s.p2[i] = static_cast<int16_t>(line[-3]);
      s.q2[i] = static_cast<int16_t>(line[2]);
      s.q3[i] = static_cast<int16_t>(line[3]);
    }
  }
  filter<Chroma, Strong>(s, edge);
  for (int i = 0; i < count; ++i) {
    Pixel* line = at + i * stride;
    line[-1] = static_cast<Pixel>(s.p0[i]);
    line[0] = static_cast<Pixel>(s.q0[i]);
    if constexpr (!Chroma) {
      line[-2] = static_cast<Pixel>(s.p1[i]);
      line[1] = static_cast<Pixel>(s.q1[i]);
      if constexpr (Strong) {
        line[-3] = static_cast<Pixel>(s.p2[i]);
        line[2] = static_cast<Pixel>(s.q2[i]);
      }
    }
  }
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
