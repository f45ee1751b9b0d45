#include "slice/inter_prediction.h"

namespace h264out {
namespace {

template <class Pel>
const DpbPicture& reference(const SliceMbContext<Pel>& mb, int list, int ref) {
  return *mb.refs->list[list][ref];
}

// The parts of a candidate that have motion of their own.
struct Parts {
  int width8, height8;
};
constexpr Parts kParts[4] = {{2, 2}, {2, 1}, {1, 2}, {1, 1}};

Parts parts_of(const Motion& motion, PartShape shape) {
  return motion.uniform() ? kParts[kPart16x16] : kParts[shape];
}

// Calls back with the quadrant in which each part begins.
template <class Function>
void for_each_part(Parts parts, Function function) {
  for (int y8 = 0; y8 < 2; y8 += parts.height8)
    for (int x8 = 0; x8 < 2; x8 += parts.width8) function(x8, y8);
}

}  // namespace

template <class Pel>
RefWeights weights_of(const SliceMbContext<Pel>& mb, int list, int ref) {
  const WeightTables& tables = mb.picture->weights;
  if (!tables.used || ref < 0) return {};
  const int i = weight_index(mb, ref);
  return {{tables.luma_weight[list][i], tables.luma_offset[list][i]},
          {{tables.chroma_weight[0][list][i], tables.chroma_offset[0][list][i]},
           {tables.chroma_weight[1][list][i], tables.chroma_offset[1][list][i]}}};
}

template <class Pel>
const Pel* reference_luma(const SliceMbContext<Pel>& mb, int list, int ref, int x, int y) {
  return reference(mb, list, ref).planes.template plane<Pel>(0) + (mb.y + y) * mb.step[0] + mb.x + x;
}

template <class Pel>
void predict_luma(const SliceMbContext<Pel>& mb, Pel* out, int list, int ref, MotionVector v, int x8, int y8,
                  int width8, int height8) {
  mb.pixel->predict_luma(out + 8 * x8 + 128 * y8,
                         reference_luma(mb, list, ref, 8 * x8 + (v.x >> 2), 8 * y8 + (v.y >> 2)), mb.step[0],
                         8 * width8, 8 * height8, v.x & 3, v.y & 3, mb.max_luma);
}

template <class Pel>
void predict_chroma(const SliceMbContext<Pel>& mb, Pel* const out[2], int list, int ref, MotionVector v,
                    int x8, int y8, int width8, int height8) {
  // In units of luma quadrants: 4 or 8 samples each way.
  const int wide = mb.chroma_width() / 2, high = mb.chroma_height() / 2;
  const DpbPicture& from = reference(mb, list, ref);
  // Vectors are in units of 1 / (4 * SubWidthC) and 1 / (4 * SubHeightC) (8.4.1.4).
  const int scale_x = mb.chroma_format == 3 ? 2 : 1, scale_y = mb.chroma_format == 1 ? 1 : 2;
  int dy = v.y * scale_y;
  if (mb.chroma_format == 1 && mb.field) dy += 2 * mb.bottom_field - 2 * (&from == from.frame->fields[1]);
  const int dx = v.x * scale_x;
  const int x = mb.x * mb.chroma_width() / 16 + wide * x8 + (dx >> 3);
  const int y = mb.y * mb.chroma_height() / 16 + high * y8 + (dy >> 3);
  const int columns = std::min(wide * width8, 8);
  for (int c = 0; c < 2; ++c) {
    const Pel* source = from.planes.template plane<Pel>(c + 1) + y * mb.step[1] + x;
    if (mb.chroma_format != 3) {
      mb.pixel->predict_chroma(out[c] + wide * x8 + 8 * high * y8, source, mb.step[1], columns,
                               high * height8, dx & 7, dy & 7);
      continue;
    }
    // Eight columns at a time, between which the macroblock has a gap.
    for (int column = 0; column < wide * width8; column += 8) {
      alignas(64) Pel block[128];
      mb.pixel->predict_chroma(block, source + column, mb.step[1], 8, high * height8, dx & 7, dy & 7);
      mb.pixel->copy.strided[kWidth8](out[c] + wide * x8 + column + 16 * high * y8, block, 16, 8,
                                      high * height8);
    }
  }
}

template <class Pel>
void combine_luma(const SliceMbContext<Pel>& mb, Pel* out, const Pel* first, const Pel* second,
                  const int ref[2], int width, int height) {
  const RefWeights w[2] = {weights_of(mb, 0, ref[0]), weights_of(mb, 1, ref[1])};
  const int size = width >> 3;
  if (ref[0] >= 0 && ref[1] >= 0) {
    if (w[0].changes_luma() || w[1].changes_luma())
      mb.pixel->weight_bi[size](out, first, second, 16, height, w[0].luma, w[1].luma, 5, mb.max_luma);
    else
      mb.pixel->copy.average[size](out, first, second, 16, 16, height);
    return;
  }
  const int list = ref[0] >= 0 ? 0 : 1;
  const Pel* only = list == 0 ? first : second;
  if (only != out) mb.pixel->copy.strided[size](out, only, 16, 16, height);
  if (w[list].changes_luma()) mb.pixel->weight_uni[size](out, 16, height, w[list].luma, 5, mb.max_luma);
}

template <class Pel>
void combine_chroma(const SliceMbContext<Pel>& mb, Pel* out, const Pel* first, const Pel* second,
                    const int ref[2], int c, int width, int height, int stride) {
  const RefWeights w[2] = {weights_of(mb, 0, ref[0]), weights_of(mb, 1, ref[1])};
  const int size = width >> 3;
  if (ref[0] >= 0 && ref[1] >= 0) {
    if (w[0].changes_chroma(c) || w[1].changes_chroma(c))
      mb.pixel->weight_bi[size](out, first, second, stride, height, w[0].chroma[c], w[1].chroma[c], 0,
                                mb.max_chroma);
    else
      mb.pixel->copy.average[size](out, first, second, stride, stride, height);
    return;
  }
  const int list = ref[0] >= 0 ? 0 : 1;
  const Pel* only = list == 0 ? first : second;
  if (only != out) mb.pixel->copy.strided[size](out, only, stride, stride, height);
  if (w[list].changes_chroma(c))
    mb.pixel->weight_uni[size](out, stride, height, w[list].chroma[c], 0, mb.max_chroma);
}

template <class Pel>
void predict_derived_luma(SliceMbContext<Pel>& mb, Pel* out) {
  const Motion& motion = mb.derived;
  const Parts parts = parts_of(motion, kPart8x8);
  for_each_part(parts, [&](int x8, int y8) {
    const int q = x8 + 2 * y8;
    const int ref[2] = {motion.ref[0][q], motion.ref[1][q]};
    Pel* const lists[2] = {out, mb.prediction[1]};
    for (int list = 0; list < 2; ++list)
      if (ref[list] >= 0)
        predict_luma(mb, lists[list], list, ref[list], motion.mv[list][q], x8, y8, parts.width8,
                     parts.height8);
    const int at = 8 * x8 + 128 * y8;
    combine_luma(mb, out + at, lists[0] + at, lists[1] + at, ref, 8 * parts.width8, 8 * parts.height8);
  });
}

template <class Pel>
void predict_candidate_chroma(SliceMbContext<Pel>& mb) {
  const InterCandidate& inter = mb.inter.trial();
  const Motion& motion = inter.motion;
  const Parts parts = parts_of(motion, inter.shape);
  const int wide = mb.chroma_width() / 2, high = mb.chroma_height() / 2, stride = mb.chroma_width();
  for_each_part(parts, [&](int x8, int y8) {
    const int q = x8 + 2 * y8;
    const int ref[2] = {motion.ref[0][q], motion.ref[1][q]};
    for (int list = 0; list < 2; ++list) {
      if (ref[list] < 0) continue;
      Pel* const out[2] = {mb.chroma_prediction[list][0], mb.chroma_prediction[list][1]};
      predict_chroma(mb, out, list, ref[list], motion.mv[list][q], x8, y8, parts.width8, parts.height8);
    }
    const int at = wide * x8 + stride * high * y8;
    for (int c = 0; c < 2; ++c)
      combine_chroma(mb, mb.chroma_prediction[0][c] + at, mb.chroma_prediction[0][c] + at,
                     mb.chroma_prediction[1][c] + at, ref, c, wide * parts.width8, high * parts.height8,
                     stride);
  });
  for (int c = 0; c < 2; ++c) mb.chroma.trial().job.plane[c].pred = mb.chroma_prediction[0][c];
}

#define H264OUT_INSTANTIATE(Pel)                                                                            \
  template RefWeights weights_of(const SliceMbContext<Pel>&, int, int);                                     \
  template const Pel* reference_luma(const SliceMbContext<Pel>&, int, int, int, int);                       \
  template void predict_luma(const SliceMbContext<Pel>&, Pel*, int, int, MotionVector, int, int, int, int); \
  template void predict_chroma(const SliceMbContext<Pel>&, Pel* const[2], int, int, MotionVector, int, int, \
                               int, int);                                                                   \
  template void combine_luma(const SliceMbContext<Pel>&, Pel*, const Pel*, const Pel*, const int[2], int,   \
                             int);                                                                          \
  template void combine_chroma(const SliceMbContext<Pel>&, Pel*, const Pel*, const Pel*, const int[2], int, \
                               int, int, int);                                                              \
  template void predict_derived_luma(SliceMbContext<Pel>&, Pel*);                                           \
  template void predict_candidate_chroma(SliceMbContext<Pel>&);
H264OUT_INSTANTIATE(uint8_t)
H264OUT_INSTANTIATE(uint16_t)

}  // namespace h264out
