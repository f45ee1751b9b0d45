#include "deblock/kernels.h"

#include "h264/chroma_format.h"
#include "pixel/vec.h"

// Each vector lane is one line across the edge: sixteen of luma, or eight of Cb and eight of Cr. Samples that
// a filter does not change are stored as they were.

namespace h264out::H264OUT_LEVEL {
namespace {

// All bits of the lanes whose own bit is set in the mask.
inline I16 has_bit(uint32_t mask, const I16& bits) {
  return each(splat(static_cast<int16_t>(mask)), bits, [](auto x, auto bit) {
    const decltype(x) zero = {};
    return decltype(x)((x & bit) == bit ? zero - 1 : zero);
  });
}

inline I16 choose(const I16& mask, const I16& a, const I16& b) {
  return b ^ masked(a ^ b, mask);
}

inline I16 clip(const I16& value, const I16& limit) {
  return min(max(value, I16{} - limit), limit);
}

// The bit that each line of edge 0 has in the masks of EdgeStrengths, by EdgeBits.
struct LineBits {
  uint16_t of_sixteen[16], of_eight[8];
};
alignas(16) constexpr LineBits kLineBits[] = {
    {{1, 1, 1, 1, 16, 16, 16, 16, 256, 256, 256, 256, 4096, 4096, 4096, 4096},
     {1, 1, 16, 16, 256, 256, 4096, 4096}},
    {{1, 1, 1, 1, 2, 2, 2, 2, 4, 4, 4, 4, 8, 8, 8, 8}, {1, 1, 2, 2, 4, 4, 8, 8}},
    {{1, 2, 4, 8, 16, 32, 64, 128, 256, 512, 1024, 2048, 4096, 8192, 16384, 32768},
     {1, 4, 16, 64, 256, 1024, 4096, 16384}},
    {{1, 2, 4, 8, 16, 32, 64, 128, 256, 512, 1024, 2048, 4096, 8192, 16384, 32768},
     {1, 2, 16, 32, 256, 512, 4096, 8192}},
};

// One edge, in luma or in both planes of chroma.
template <class Pixel, bool kChroma>
class Edge {
 public:
  // `shift` brings the edge's bits to where `line_bits` has them.
  H264OUT_INLINE Edge(const MbEdges<Pixel>& mb, const EdgeStrengths& strengths, bool inner, int shift,
                      const I16& line_bits)
      : limits_(mb.limits[inner]),
        strength_(strengths.strength[inner]),
        strong_(!inner && strength_ == 4),
        filtered_(has_bit(strengths.filtered >> shift, line_bits)),
        raised_(has_bit(strengths.raised >> shift, line_bits)) {}

  bool is_strong() const { return strong_; }

  // q[0] is the first sample behind the edge, q[-1] the last before it.
  H264OUT_INLINE void filter_normal(I16* q) const {
    const I16 p1 = q[-2], p0 = q[-1], q0 = q[0], q1 = q[1];
    const I16 on = is_filtered(q);
    const I16 tc0 = choose(raised_, limit([this](const EdgeLimits& l) { return l.tc0[strength_ - 1]; }),
                           limit([](const EdgeLimits& l) { return l.tc0[0]; }));
    I16 tc = tc0 + 1;
    if constexpr (!kChroma) {
      const I16 p_flat = is_less(abs(q[-3] - p0), beta()), q_flat = is_less(abs(q[2] - q0), beta());
      const I16 middle = average(p0, q0), reach = masked(tc0, on);
      tc = tc0 - p_flat - q_flat;
      q[-2] = p1 + masked(clip(((q[-3] + middle) >> 1) - p1, reach), p_flat);
      q[1] = q1 + masked(clip(((q[2] + middle) >> 1) - q1, reach), q_flat);
    }
    const I16 step = clip((((q0 - p0) << 2) + (p1 - q1) + 4) >> 3, masked(tc, on));
    q[-1] = to_range(p0 + step);
    q[0] = to_range(q0 - step);
  }

  H264OUT_INLINE void filter_strong(I16* q) const {
    const I16 p1 = q[-2], p0 = q[-1];
    const I16 on = is_filtered(q), close = masked(on, is_less(abs(p0 - q[0]), (alpha() >> 2) + 2));
    filter_strong_side<-1>(q - 1, q[0], q[1], on, close);
    filter_strong_side<1>(q, p0, p1, on, close);
  }

  H264OUT_INLINE void filter(I16* q) const { return strong_ ? filter_strong(q) : filter_normal(q); }

 private:
  template <class Member>
  H264OUT_INLINE I16 limit(Member of) const {
    if constexpr (kChroma) return splat_halves(of(*limits_[1]), of(*limits_[2]));
    return splat(of(*limits_[0]));
  }
  H264OUT_INLINE I16 alpha() const {
    return limit([](const EdgeLimits& l) { return l.alpha; });
  }
  H264OUT_INLINE I16 beta() const {
    return limit([](const EdgeLimits& l) { return l.beta; });
  }

  // 8-bit samples are clipped when they are stored; no other edge reads p0 or q0 before that.
  H264OUT_INLINE I16 to_range(const I16& values) const {
    if constexpr (sizeof(Pixel) == 1) return values;
    return min(max(values, I16{}), splat(limits_[kChroma]->max));
  }

  H264OUT_INLINE I16 is_filtered(const I16* q) const {
    const I16 slope = max(abs(q[-2] - q[-1]), abs(q[1] - q[0]));
    return masked(filtered_, masked(is_less(abs(q[-1] - q[0]), alpha()), is_less(slope, beta())));
  }

  // Filters one side of the edge. The names are those of the side of p; kAway leads from one of its samples
  // to the next one away from the edge.
  template <int kAway>
  H264OUT_INLINE void filter_strong_side(I16* p, const I16& q0, const I16& q1, const I16& on,
                                         const I16& close) const {
    const I16 p0 = p[0], p1 = p[kAway];
    p[0] = choose(on, ((p1 << 1) + p0 + q1 + 2) >> 2, p0);
    if constexpr (!kChroma) {
      const I16 p2 = p[2 * kAway], p3 = p[3 * kAway];
      const I16 wide = masked(close, is_less(abs(p2 - p0), beta())), near = p0 + q0 + p1 + 2;
      p[0] = choose(wide, (p2 + (near << 1) + q1) >> 3, p[0]);
      p[kAway] = choose(wide, (p2 + near) >> 2, p1);
      p[2 * kAway] = choose(wide, (((p3 + p2) << 1) + p2 + near + 2) >> 3, p2);
    }
  }

  const EdgeLimits* const* limits_;
  int strength_;
  bool strong_;
  I16 filtered_, raised_;
};

inline const LineBits& line_bits(const EdgeStrengths& strengths) {
  return kLineBits[static_cast<int>(strengths.bits)];
}

// The bits of eight chroma lines in both halves, for an edge of `length` lines.
inline I16 chroma_line_bits(const EdgeStrengths& strengths, int length) {
  return load<8>(length == 8 ? line_bits(strengths).of_eight : line_bits(strengths).of_sixteen, 0);
}

// --- Vertical edges. Eight columns at a time are turned into lanes, once for all edges that need them.

// Bit e: vertical edge e has a line to filter.
inline uint32_t vertical_edges(const EdgeStrengths& strengths) {
  if (strengths.bits != EdgeBits::left_of_blocks) return 1;
  const uint32_t halves = strengths.filtered | strengths.filtered >> 8;
  return (halves | halves >> 4) & 15;
}

template <class Pixel>
H264OUT_INLINE void luma_vertical(const MbEdges<Pixel>& mb, const EdgeStrengths& strengths, uint32_t edges) {
  const I16 bits = load<16>(line_bits(strengths).of_sixteen, 0);
  const auto edge = [&](int e) { return Edge<Pixel, false>(mb, strengths, e != 0, e, bits); };
  const ptrdiff_t step = mb.step[0], lower = 8 * step;
  Pixel* const first = mb.first[0] - 4;
  I16 columns[24];  // from -4 on
  if ((edges & 0b1010) == 0) {
    for (int e = 0; e < 4; e += 2) {
      if ((edges >> e & 1) == 0) continue;
      load_columns(columns, first + 4 * e, lower, step);
      edge(e).filter(columns + 4);
      store_columns(first + 4 * e, lower, step, columns);
    }
    return;
  }
  load_columns(columns, first, lower, step);
  if (edges & 1) edge(0).filter(columns + 4);
  load_columns(columns + 8, first + 8, lower, step);
  edge(1).filter_normal(columns + 8);
  store_columns(first, lower, step, columns);
  edge(2).filter_normal(columns + 12);
  if (edges & 8) {
    load_columns(columns + 16, first + 16, lower, step);
    edge(3).filter_normal(columns + 16);
    store_columns(first + 16, lower, step, columns + 16);
  }
  store_columns(first + 8, lower, step, columns + 8);
}

template <class Pixel>
H264OUT_INLINE void chroma_vertical(const MbEdges<Pixel>& mb, const EdgeStrengths& strengths,
                                    uint32_t edges) {
  const int width = mb.chroma_format_idc == kChroma444 ? 16 : 8;
  const int height = mb.chroma_format_idc == kChroma420 ? 8 : 16;
  const int next = width == 8 ? 2 : 1;  // luma edges from one chroma edge to the next
  const I16 bits = chroma_line_bits(strengths, height);
  const ptrdiff_t step = mb.step[1], cr = mb.first[2] - mb.first[1];
  for (int e = 0; e < 4; e += 2 * next) {
    if ((edges >> e & (1 | 1 << next)) == 0) continue;
    for (int y = 0; y < height; y += 8) {
      Pixel* const first = mb.first[1] + y * step + 4 * e - 2;
      I16 columns[8];
      load_columns(columns, first, cr, step);
      if (edges >> e & 1) Edge<Pixel, true>(mb, strengths, e != 0, e + y, bits).filter(columns + 2);
      if (edges >> (e + next) & 1)
        Edge<Pixel, true>(mb, strengths, true, e + next + y, bits).filter_normal(columns + 6);
      store_columns(first, cr, step, columns);
    }
  }
}

template <class Pixel>
void filter_vertical(const MbEdges<Pixel>& mb, const EdgeStrengths& strengths) {
  const uint32_t edges = vertical_edges(strengths);
  luma_vertical(mb, strengths, strengths.transform_8x8 ? edges & 0b0101 : edges);
  if (mb.chroma_format_idc != kChroma400) chroma_vertical(mb, strengths, edges);
}

// --- Horizontal edges

// Reads kRead rows on each side of the edge, and stores all but the outermost.
template <int kRead, int W, class Pixel, class Filter>
H264OUT_INLINE void filter_rows(Pixel* q0, ptrdiff_t second_run, ptrdiff_t step, Filter filter) {
  I16 rows[2 * kRead];
  for (int y = -kRead; y < kRead; ++y) rows[kRead + y] = to_i16(load<W>(q0 + y * step, second_run));
  filter(rows + kRead);
  for (int y = 1 - kRead; y < kRead - 1; ++y)
    store<W>(q0 + y * step, second_run, from_i16<Pixel>(rows[kRead + y]));
}

template <class Pixel>
H264OUT_INLINE void luma_horizontal(const MbEdges<Pixel>& mb, const EdgeStrengths& strengths) {
  const I16 bits = load<16>(line_bits(strengths).of_sixteen, 0);
  const ptrdiff_t step = mb.step[0];
  for (uint32_t rest = strengths.filtered & (strengths.transform_8x8 ? 0x0f0f : 0xffff); rest != 0;) {
    const int y = __builtin_ctz(rest) & 12;
    rest &= ~(15u << y);
    const Edge<Pixel, false> edge(mb, strengths, y != 0, y, bits);
    if (edge.is_strong())
      filter_rows<4, 16>(mb.first[0], 0, step, [&](I16* q) { edge.filter_strong(q); });
    else
      filter_rows<3, 16>(mb.first[0] + y * step, 0, step, [&](I16* q) { edge.filter_normal(q); });
  }
}

template <class Pixel>
H264OUT_INLINE void chroma_horizontal(const MbEdges<Pixel>& mb, const EdgeStrengths& strengths) {
  const int width = mb.chroma_format_idc == kChroma444 ? 16 : 8, halved = mb.chroma_format_idc == kChroma420;
  const I16 bits = chroma_line_bits(strengths, width);
  const ptrdiff_t step = mb.step[1], cr = mb.first[2] - mb.first[1];
  for (uint32_t rest = strengths.filtered & (halved ? 0x0f0f : 0xffff); rest != 0;) {
    const int y = __builtin_ctz(rest) & 12;
    rest &= ~(15u << y);
    for (int x = 0; x < width; x += 8) {
      const Edge<Pixel, true> edge(mb, strengths, y != 0, y + x / 4, bits);
      filter_rows<2, 8>(mb.first[1] + (y >> halved) * step + x, cr, step, [&](I16* q) { edge.filter(q); });
    }
  }
}

template <class Pixel>
void filter_horizontal(const MbEdges<Pixel>& mb, const EdgeStrengths& strengths) {
  luma_horizontal(mb, strengths);
  if (mb.chroma_format_idc != kChroma400) chroma_horizontal(mb, strengths);
}

}  // namespace

template <class Pixel>
extern constexpr DeblockKernels<Pixel> kDeblockKernels = {{filter_vertical<Pixel>, filter_horizontal<Pixel>}};

template const DeblockKernels<uint8_t> kDeblockKernels<uint8_t>;
template const DeblockKernels<uint16_t> kDeblockKernels<uint16_t>;

}  // namespace h264out::H264OUT_LEVEL
