#include "deblock/edges.h"

#include <algorithm>
#include <cstring>

#include "h264/deblock_tables.h"

namespace h264out {
namespace {

template <class Pel>
class EdgeLoop {
 public:
  EdgeLoop(const DeblockJob& job, int32_t address, const EdgeStrengths& strengths,
           const DeblockKernels<Pel>& kernels, int component)
      : kernels_(kernels),
        s_(strengths),
        mb_(job.filter[static_cast<size_t>(address)]),
        component_(component),
        chroma_(component != 0),
        format_(job.picture->params->seq.chroma_format_idc),
        width_(chroma_ && format_ != 3 ? 8 : 16),
        height_(chroma_ && format_ == 1 ? 8 : 16),
        transform_8x8_((job.mbs[static_cast<size_t>(address)].flags & kMbTransform8x8) != 0) {
    const CodingParams& params = *job.picture->params;
    const bool field = (job.mbs[static_cast<size_t>(address)].flags & kMbField) != 0;
    const PlaneGeometry& geometry = chroma_ ? params.chroma : params.luma;
    const int depth = chroma_ ? params.settings.BitDepthChroma : params.settings.BitDepthLuma;
    depth_shift_ = depth - 8;
    stride_ = geometry.stride;
    step_ = stride_ << field;
    // Positions are in lines of the frame; the bottom field of a pair begins one further down in every plane.
    const int y = (mb_.y & ~1) * height_ / 16 + (mb_.y & 1);
    first_ = job.picture->recon->planes.template plane<Pel>(component) + y * stride_ + mb_.x * width_ / 16;
    const SliceInfo& slice = job.slices[job.mbs[static_cast<size_t>(address)].flags >> kMbSliceShift];
    offset_a_ = slice.alpha_offset;
    offset_b_ = slice.beta_offset;
  }

  void run() {
    left_edge();
    const int own[3] = {mb_.qp, mb_.qp_cb, mb_.qp_cr};
    const int qp = own[component_];
    for (int edge = 1; edge < 4; ++edge)
      if (has_vertical_edge(edge))
        vertical(first_ + 4 * edge * width_ / 16, lines_of(s_.inner_vertical[edge - 1], height_), qp);
    top_edges();
    for (int edge = 1; edge < 4; ++edge)
      if (has_horizontal_edge(edge))
        horizontal(first_ + 4 * edge * height_ / 16 * step_, step_,
                   lines_of(s_.inner_horizontal[edge - 1], width_), qp);
  }

 private:
  struct Lines {
    uint8_t strength[16] = {};
  };

  // Edges between transform blocks; those of 4:2:0 and 4:2:2 chroma are four samples apart as well.
  bool has_vertical_edge(int edge) const {
    return chroma_ ? format_ == 3 || edge == 2 : !transform_8x8_ || edge == 2;
  }
  bool has_horizontal_edge(int edge) const {
    return chroma_ ? format_ != 1 || edge == 2 : !transform_8x8_ || edge == 2;
  }

  static Lines lines_of(const uint8_t pieces[4], int count) {
    Lines lines;
    for (int i = 0; i < 4; ++i) {
      if (count == 16)
        std::memset(lines.strength + 4 * i, pieces[i], 4);
      else
        std::memset(lines.strength + 2 * i, pieces[i], 2);
    }
    return lines;
  }

  void left_edge() {
    Lines lines[2];
    for (int i = 0; i < height_; ++i) {
      // The luma line that stands for a line of 4:2:0 chroma has the same parity beside a field pair.
      const bool by_halves = !s_.left_mixed || s_.left_second[1] == 0;
      const int luma = height_ == 16 ? i : by_halves ? 2 * i : (i & 1) + 4 * (i >> 1);
      lines[s_.left_second[luma]].strength[i] = s_.left[luma];
    }
    for (int side = 0; side < 2; ++side) vertical(first_, lines[side], s_.left_qp[side].qp[component_]);
  }

  void top_edges() {
    if (!s_.top_fields) {
      horizontal(first_, step_, lines_of(s_.top[0], width_), s_.top_qp[0].qp[component_]);
      return;
    }
    for (int field = 0; field < 2; ++field)
      horizontal(first_ + field * stride_, 2 * stride_, lines_of(s_.top[field], width_),
                 s_.top_qp[field].qp[component_]);
  }

  void vertical(Pel* at, const Lines& lines, int qp) {
    filter(kernels_.vertical_edge[chroma_], at, step_, height_, lines, qp);
  }
  void horizontal(Pel* at, ptrdiff_t step, const Lines& lines, int qp) {
    filter(kernels_.horizontal_edge[chroma_], at, step, width_, lines, qp);
  }

  void filter(typename DeblockKernels<Pel>::Filter* const by_strength[2], Pel* at, ptrdiff_t step, int count,
              const Lines& lines, int qp) {
    uint64_t halves[2];
    std::memcpy(halves, lines.strength, sizeof(halves));
    const uint64_t strengths = halves[0] | halves[1];
    if (strengths == 0) return;
    const int a = std::clamp(qp + offset_a_, 0, 51), b = std::clamp(qp + offset_b_, 0, 51);
    if (h264::kDeblockAlpha[a] == 0 || h264::kDeblockBeta[b] == 0) return;
    EdgeFilter edge;
    edge.alpha = static_cast<int16_t>(h264::kDeblockAlpha[a] << depth_shift_);
    edge.beta = static_cast<int16_t>(h264::kDeblockBeta[b] << depth_shift_);
    edge.max = static_cast<int16_t>((256 << depth_shift_) - 1);
    for (int i = 0; i < 3; ++i) edge.tc0[i] = static_cast<int16_t>(h264::kDeblockTc0[a][i] << depth_shift_);
    std::memcpy(edge.strength, lines.strength, sizeof(edge.strength));
    constexpr uint64_t kEveryByte = 0x0101010101010101;
    if ((strengths & 3 * kEveryByte) != 0) by_strength[0](at, step, count, edge);
    if ((strengths & 4 * kEveryByte) != 0) by_strength[1](at, step, count, edge);
  }

  const DeblockKernels<Pel>& kernels_;
  const EdgeStrengths& s_;
  const MbFilterInfo& mb_;
  const int component_;
  const bool chroma_;
  const int format_, width_, height_;
  const bool transform_8x8_;
  int depth_shift_;
  ptrdiff_t stride_, step_;  // lines of the frame, and of the macroblock
  Pel* first_;
  int offset_a_, offset_b_;
};

}  // namespace

template <class Pel>
void filter_edges(const DeblockJob& job, int32_t address, const EdgeStrengths& strengths,
                  const DeblockKernels<Pel>& kernels) {
  const int components = job.picture->params->seq.chroma_format_idc == 0 ? 1 : 3;
  for (int c = 0; c < components; ++c) EdgeLoop<Pel>(job, address, strengths, kernels, c).run();
}

template void filter_edges(const DeblockJob&, int32_t, const EdgeStrengths&, const DeblockKernels<uint8_t>&);
template void filter_edges(const DeblockJob&, int32_t, const EdgeStrengths&, const DeblockKernels<uint16_t>&);

}  // namespace h264out
