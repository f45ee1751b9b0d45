#pragma once

#include <algorithm>

#include "deblock/edges.h"
#include "h264/deblock_tables.h"

namespace h264out {
namespace deblock {

// The thresholds of clause 8.7.2.2, by the mean QP of both sides of an edge.
inline EdgeLimits edge_limits(int qp, const SliceInfo& slice, int bit_depth) {
  const int a = std::clamp(qp + slice.alpha_offset, 0, kMaxQp);
  const int b = std::clamp(qp + slice.beta_offset, 0, kMaxQp);
  const auto scaled = [&](int value) { return static_cast<int16_t>(value << (bit_depth - 8)); };
  const uint8_t* tc0 = h264::kDeblockTc0[a];
  return {.alpha = scaled(h264::kDeblockAlpha[a]),
          .beta = scaled(h264::kDeblockBeta[b]),
          .tc0 = {scaled(tc0[0]), scaled(tc0[1]), scaled(tc0[2])},
          .max = static_cast<int16_t>(scaled(256) - 1)};
}

// False where the filter can change nothing: at low QPs alpha is 0.
inline bool any_open(const EdgeLimits* const (&limits)[3]) {
  return (limits[0]->alpha | limits[1]->alpha | limits[2]->alpha) != 0;
}

// The processor's own prefetcher cannot follow as many rows as a macroblock has. So each macroblock asks for
// a quarter of them, one cache line ahead.
template <class Pixel>
[[gnu::always_inline]] inline void prefetch_ahead(const MbEdges<Pixel>& mb, int column) {
  constexpr int kAhead = 80;
  const int rows = mb.chroma_format_idc == kChroma420 ? 2 : 4;
  for (int y = 0; y < 4; ++y) __builtin_prefetch(mb.first[0] + (column % 4 * 4 + y) * mb.step[0] + kAhead);
  const Pixel* chroma = mb.first[1 + column / 4 % 2] + column % 4 * rows * mb.step[1] + kAhead;
  for (int y = 0; y < rows; ++y) __builtin_prefetch(chroma + y * mb.step[1]);
}

}  // namespace deblock

template <class Pixel, class Records>
EdgeFilter<Pixel, Records>::EdgeFilter(const FilterPlanes<Pixel>& planes, std::span<const SliceInfo> slices,
                                       std::span<const MbFilterInfo> filter, const Records& records,
                                       CpuLevel level, std::pmr::memory_resource* memory)
    : filter_(filter),
      records_(records),
      strengths_(records),
      kernels_(deblock_kernels<Pixel>(level)),
      origin_{.first = {planes.first[0], planes.first[1], planes.first[2]},
              .step = {planes.stride[0], planes.stride[1]},
              .chroma_format_idc = planes.chroma_format_idc,
              .limits = {}},
      limits_(slices.size(), memory) {
  for (size_t slice = 0; slice < limits_.size(); ++slice)
    for (int plane = 0; plane < 2; ++plane)
      for (int i = 0; i < kQps; ++i)
        limits_[slice].by_qp[plane][i] =
            deblock::edge_limits(kLowestQp + i, slices[slice], planes.bit_depth[plane]);
}

template <class Pixel, class Records>
inline MbEdges<Pixel> EdgeFilter<Pixel, Records>::locate(int32_t address) const {
  const MbFilterInfo& place = filter_[static_cast<size_t>(address)];
  const int format = origin_.chroma_format_idc, field = (records_.flags(address) & kMbField) != 0;
  // Positions are in lines of the frame; the bottom field of a pair begins one further down in every plane.
  const int chroma_y = format == kChroma420 ? (place.y & ~1) / 2 + (place.y & 1) : place.y;
  const ptrdiff_t chroma = chroma_y * origin_.step[1] + (format == kChroma444 ? place.x : place.x / 2);
  MbEdges<Pixel> mb;
  mb.first[0] = origin_.first[0] + place.y * origin_.step[0] + place.x;
  mb.first[1] = origin_.first[1] + chroma;
  mb.first[2] = origin_.first[2] + chroma;
  mb.step[0] = origin_.step[0] << field;
  mb.step[1] = origin_.step[1] << field;
  mb.chroma_format_idc = format;
  return mb;
}

// Sets the thresholds of the edge between a macroblock and `other`. For edges inside, both are the same.
template <class Pixel, class Records>
inline void EdgeFilter<Pixel, Records>::set_limits(const EdgeLimits* (&limits)[3], int32_t address,
                                                   int32_t other) const {
  const SliceLimits& slice = limits_[records_.flags(address) >> kMbSliceShift];
  const MbFilterInfo &p = filter_[static_cast<size_t>(other)], &q = filter_[static_cast<size_t>(address)];
  const auto mean = [](int a, int b) { return ((a + b + 1) >> 1) - kLowestQp; };
  limits[0] = &slice.by_qp[0][mean(p.qp, q.qp)];
  limits[1] = &slice.by_qp[1][mean(p.qp_cb, q.qp_cb)];
  limits[2] = &slice.by_qp[1][mean(p.qp_cr, q.qp_cr)];
}

template <class Pixel, class Records>
void EdgeFilter<Pixel, Records>::filter_parts(MbEdges<Pixel> mb, int32_t address,
                                              const MbStrengths& strengths, int direction) const {
  const bool by_fields = direction == kHorizontalEdges;
  for (ptrdiff_t& step : mb.step) step <<= by_fields;
  for (int part = 0; part < 2; ++part) {
    set_limits(mb.limits[0], address, strengths.neighbour[direction] + part);
    kernels_.filter[direction](mb, strengths.parts[direction][part]);
    for (int c = 0; c < 3 && by_fields; ++c) mb.first[c] += origin_.step[c != 0];
  }
}

template <class Pixel, class Records>
void EdgeFilter<Pixel, Records>::filter(int32_t begin, int32_t end) const {
  for (int32_t address = begin; address < end; ++address) {
    if (!records_.is_filtered(address)) continue;
    MbStrengths s;
    strengths_.derive(address, s);
    if ((s.edges[0].filtered | s.edges[1].filtered | s.divided[0] | s.divided[1]) == 0) continue;
    MbEdges<Pixel> mb = locate(address);
    deblock::prefetch_ahead(mb, filter_[static_cast<size_t>(address)].x / 16);
    set_limits(mb.limits[1], address, address);
    const bool open_inside = deblock::any_open(mb.limits[1]);
#pragma GCC unroll 2
    for (int direction = 0; direction < 2; ++direction) {
      set_limits(mb.limits[0], address, s.neighbour[direction]);
      if (s.divided[direction]) filter_parts(mb, address, s, direction);
      if (s.edges[direction].filtered != 0 && (open_inside || deblock::any_open(mb.limits[0])))
        kernels_.filter[direction](mb, s.edges[direction]);
    }
  }
}

}  // namespace h264out
