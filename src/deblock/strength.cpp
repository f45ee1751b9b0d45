#include "deblock/strength.h"

#include <algorithm>
#include <cstdlib>

namespace h264out {
namespace {

// A macroblock with all that the strengths depend on.
struct Macroblock {
  Macroblock(const DeblockJob& job, int32_t at)
      : address(at),
        info(job.mbs[static_cast<size_t>(at)]),
        filter(job.filter[static_cast<size_t>(at)]),
        motion(job.picture->recon->motion[at]),
        refs(job.picture->refs[filter.list_set]) {}

  bool is(uint32_t flags) const { return (info.flags & flags) != 0; }
  bool has_levels(int x, int y) const { return (info.coded_bits[0] >> (1 + block_index(x, y)) & 1) != 0; }
  // Tells reference pictures apart; 0: the list is not used.
  int reference(int list, int quadrant) const {
    const int ref = info.ref_idx[list][quadrant];
    return ref < 0 ? 0 : refs.list[list][ref]->id;
  }

  const int32_t address;
  const MbInfo& info;
  const MbFilterInfo& filter;
  const MbMotion& motion;
  const RefLists& refs;
};

// Whether two quadrants are predicted from other pictures, or from places at least a sample apart.
bool motion_differs(const Macroblock& p, int p_quadrant, const Macroblock& q, int q_quadrant) {
  const int p0 = p.reference(0, p_quadrant), p1 = p.reference(1, p_quadrant);
  const int q0 = q.reference(0, q_quadrant), q1 = q.reference(1, q_quadrant);
  if (!((p0 == q0 && p1 == q1) || (p0 == q1 && p1 == q0))) return true;
  // Vertical distances are in lines of the frame.
  const int vertical_limit = q.is(kMbField) ? 2 : 4;
  const auto apart = [&](int p_list, int q_list) {
    const MotionVector a = p.motion.mv[p_list][p_quadrant], b = q.motion.mv[q_list][q_quadrant];
    return std::abs(a.x - b.x) >= 4 || std::abs(a.y - b.y) >= vertical_limit;
  };
  const auto straight = [&] { return apart(0, 0) || apart(1, 1); };
  const auto crossed = [&] { return apart(0, 1) || apart(1, 0); };
  if (p0 != p1) return p0 == q0 ? straight() : crossed();
  return straight() && crossed();
}

// Of a line or piece between two 4x4 blocks of inter macroblocks.
int inter_strength(const Macroblock& p, int px, int py, const Macroblock& q, int qx, int qy) {
  if (p.has_levels(px, py) || q.has_levels(qx, qy)) return 2;
  if (p.is(kMbField) != q.is(kMbField)) return 1;
  return motion_differs(p, (px >> 1) + (py & 2), q, (qx >> 1) + (qy & 2));
}

EdgeQp average(const MbFilterInfo& p, const MbFilterInfo& q) {
  const auto mean = [](int a, int b) { return static_cast<int8_t>((a + b + 1) >> 1); };
  return {{mean(p.qp, q.qp), mean(p.qp_cb, q.qp_cb), mean(p.qp_cr, q.qp_cr)}};
}

class Derivation {
 public:
  Derivation(const DeblockJob& job, int32_t address)
      : job_(job),
        params_(*job.picture->params),
        mbaff_(params_.seq.mb_adaptive_frame_field_flag),
        width_(params_.mb_map.aligned_width),
        mb_(job, address) {}

  EdgeStrengths run() {
    inner();
    const int cell = mbaff_ ? mb_.address >> 1 : mb_.address;
    if (cell % width_ > 0) left();
    top();
    return s_;
  }

 private:
  // With DeblockMode 2, edges between slices stay as they are.
  bool filters_against(const Macroblock& other) const {
    return params_.settings.DeblockMode != 2 || same_slice(other.info.flags, mb_.info.flags);
  }

  void inner() {
    if (mb_.is(kMbIntra)) {
      std::fill_n(&s_.inner_vertical[0][0], 12, uint8_t{3});
      std::fill_n(&s_.inner_horizontal[0][0], 12, uint8_t{3});
      s_.any = true;
      return;
    }
    if (mb_.is(kMbSkip) && job_.picture->type == kPictureP) return;
    for (int edge = 1; edge < 4; ++edge)
      for (int k = 0; k < 4; ++k) {
        set(s_.inner_vertical[edge - 1][k], inter_strength(mb_, edge - 1, k, mb_, edge, k));
        set(s_.inner_horizontal[edge - 1][k], inter_strength(mb_, k, edge - 1, mb_, k, edge));
      }
  }

  void left() {
    if (!mbaff_) {
      const Macroblock p(job_, mb_.address - 1);
      if (!filters_against(p)) return;
      s_.left_qp[0] = average(p.filter, mb_.filter);
      const bool intra = p.is(kMbIntra) || mb_.is(kMbIntra);
      for (int k = 0; k < 4; ++k) {
        const int strength = intra ? 4 : inter_strength(p, 3, k, mb_, 0, k);
        for (int i = 4 * k; i < 4 * k + 4; ++i) set(s_.left[i], strength);
      }
      return;
    }
    const int32_t pair = (mb_.address & ~1) - 2;
    const int bottom = mb_.address & 1;
    const Macroblock pair_mbs[2] = {{job_, pair}, {job_, pair + 1}};
    if (!filters_against(pair_mbs[0])) return;
    const bool field = mb_.is(kMbField);
    s_.left_mixed = pair_mbs[0].is(kMbField) != field;
    for (int side = 0; side < 2; ++side)
      s_.left_qp[side] = average(pair_mbs[s_.left_mixed ? side : bottom].filter, mb_.filter);
    for (int i = 0; i < 16; ++i) {
      int side = bottom, line = i;
      if (s_.left_mixed) {
        side = field ? i >> 3 : i & 1;
        line = field ? (2 * i + bottom) & 15 : (16 * bottom + i) >> 1;
      }
      s_.left_second[i] = static_cast<uint8_t>(s_.left_mixed && side == 1);
      const Macroblock& p = pair_mbs[side];
      const bool intra = p.is(kMbIntra) || mb_.is(kMbIntra);
      set(s_.left[i], intra ? 4 : inter_strength(p, 3, line >> 2, mb_, 0, i >> 2));
    }
  }

  void top() {
    const bool field = mb_.is(kMbField);
    int32_t above = mb_.address - width_;
    if (mbaff_) {
      const int32_t own = mb_.address & ~1, pair = own - 2 * width_;
      const int bottom = mb_.address & 1;
      if (bottom && !field) {
        above = own;
      } else if (pair < 0) {
        above = -1;
      } else {
        const bool pair_field = Macroblock(job_, pair).is(kMbField);
        if (!field && pair_field) {
          top_edge(Macroblock(job_, pair), 0);
          top_edge(Macroblock(job_, pair + 1), 1);
          s_.top_fields = true;
          return;
        }
        above = pair + (field && pair_field ? bottom : 1);
      }
    }
    if (above >= 0) top_edge(Macroblock(job_, above), 0);
  }

  void top_edge(const Macroblock& p, int side) {
    if (!filters_against(p)) return;
    s_.top_qp[side] = average(p.filter, mb_.filter);
    const bool intra = p.is(kMbIntra) || mb_.is(kMbIntra);
    const int intra_strength = p.is(kMbField) || mb_.is(kMbField) ? 3 : 4;
    for (int k = 0; k < 4; ++k)
      set(s_.top[side][k], intra ? intra_strength : inter_strength(p, k, 3, mb_, k, 0));
  }

  void set(uint8_t& place, int strength) {
    place = static_cast<uint8_t>(strength);
    s_.any |= strength != 0;
  }

  const DeblockJob& job_;
  const CodingParams& params_;
  const bool mbaff_;
  const int width_;
  const Macroblock mb_;
  EdgeStrengths s_;
};

}  // namespace

EdgeStrengths boundary_strengths(const DeblockJob& job, int32_t address) {
  return Derivation(job, address).run();
}

}  // namespace h264out
