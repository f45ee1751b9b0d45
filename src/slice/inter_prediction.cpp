/*
 * Turns motion into predicted samples, for candidates that are to be coded and for the cost of
 * chroma. For each partition, the blocks from one or two references are interpolated first, and
 * combine() then averages or weights them. Luma of a candidate ends up in mb.prediction[3] and
 * chroma in mb.chroma_prediction[0]; a second list borrows mb.prediction[2] or
 * mb.chroma_prediction[1]. The coding jobs only get pointers to these buffers, so a candidate has
 * to be coded before the next prediction overwrites them.
 */
#include "slice/inter_prediction.h"

namespace h264out {
namespace {

template <class Pixel>
const DpbPicture& reference(const SliceMbContext<Pixel>& mb, int list, int ref) {
  return *mb.refs->list[list][ref];
}

}  // namespace

template <class Pixel>
RefWeights weights_of(const SliceMbContext<Pixel>& mb, int list, int ref) {
  const WeightTables& tables = mb.picture->weights;
  // An unused list has a negative index, which must not reach the tables.
  if (!tables.used || ref < 0) return {};
  const int i = weight_index(mb, ref);
  return {{tables.luma_weight[list][i], tables.luma_offset[list][i]},
          {{tables.chroma_weight[0][list][i], tables.chroma_offset[0][list][i]},
           {tables.chroma_weight[1][list][i], tables.chroma_offset[1][list][i]}}};
}

// x and y count whole samples from the corner of the macroblock and may be negative. The distance
// of rows is that of the current macroblock, mb.step.
template <class Pixel>
const Pixel* reference_luma(const SliceMbContext<Pixel>& mb, int list, int ref, int x, int y) {
  return reference(mb, list, ref).planes.template plane<Pixel>(0) + (mb.y + y) * mb.step[0] + mb.x + x;
}

// The luma of a partition from one reference, unweighted, at its place in a 16x16 block.
template <class Pixel>
static void predict_luma(const SliceMbContext<Pixel>& mb, Pixel* out, const Part& part, int list, int ref,
                         MotionVector v) {
  // The shift rounds down and the mask gives the rest, also for negative vectors: -5 quarter
  // samples are -2 whole ones and 3 quarters.
  mb.pixel->predict_luma(out + part.at(),
                         reference_luma(mb, list, ref, 8 * part.x8 + (v.x >> 2), 8 * part.y8 + (v.y >> 2)),
                         mb.step[0], 8 * part.width8, 8 * part.height8, v.x & 3, v.y & 3, mb.max_luma);
}

// A partition in the chroma planes of its macroblock, in samples.
struct ChromaBlock {
  int x, y, width, height;
};

template <class Pixel>
static ChromaBlock chroma_block(const SliceMbContext<Pixel>& mb, const Part& part) {
  // The size of a quadrant: 4x4 in 4:2:0, 4x8 in 4:2:2 and 8x8 in 4:4:4. The lower 16x8 partition
  // in 4:2:0 becomes x 0, y 4, 8 wide and 4 high.
  const int wide = mb.chroma_width() / 2, high = mb.chroma_height() / 2;
  return {wide * part.x8, high * part.y8, wide * part.width8, high * part.height8};
}

// Predicts chroma that reaches beyond a field of an MBAFF frame. The margins of such a frame repeat its first
// and last row, not those of each field. Vectors keep away from them, but in a field of the other parity even
// the zero vector reaches one row further. `source` is in row y of the field. This is not inlined, since the
// common path would have to make room for the rows.
template <class Pixel>
[[gnu::noinline]] static void predict_beyond_field(const SliceMbContext<Pixel>& mb, Pixel* out,
                                                   const Pixel* source, int y, const ChromaBlock& block,
                                                   int dx, int dy) {
  const int field_rows = mb.params->chroma.aligned_height / 2;
  // Blocks are at most 8 rows high in 4:2:0, and interpolation needs one row more.
  alignas(64) Pixel rows[16 * 9];
  // `source` may itself lie outside the field, so offsets are counted from y. With y = -1 and a
  // height of 4, rows 0, 0, 1, 2 and 3 are copied.
  for (int i = 0; i <= block.height; ++i)
    std::copy_n(source + (std::clamp(y + i, 0, field_rows - 1) - y) * mb.step[1], 16, rows + 16 * i);
  mb.pixel->predict_chroma(out, rows, 16, block.width, block.height, dx, dy);
}

// Predicts a component of 4:4:4 chroma, eight columns at a time, between which the macroblock has a gap.
template <class Pixel>
[[gnu::noinline]] static void predict_full_chroma(const SliceMbContext<Pixel>& mb, Pixel* out,
                                                  const Pixel* source, const ChromaBlock& block, int dx,
                                                  int dy) {
  for (int column = 0; column < block.width; column += 8) {
    // The rows come out 8 samples apart, so a column of up to 16 rows needs 128; the copy then
    // puts them 16 apart.
    alignas(64) Pixel columns[128];
    mb.pixel->predict_chroma(columns, source + column, mb.step[1], 8, block.height, dx, dy);
    mb.pixel->copy.strided[kWidth8](out + column, columns, 16, 8, block.height);
  }
}

// Predicts both chroma components of a partition from one reference, without weights, at its place in the
// macroblock. Rows are 8 samples apart, or 16 in 4:4:4.
template <class Pixel>
static void predict_chroma(const SliceMbContext<Pixel>& mb, Pixel (&out)[2][kCbToCr],
                           const ChromaBlock& block, int list, int ref, MotionVector v) {
  const DpbPicture& from = reference(mb, list, ref);
  // Vectors are in units of 1 / (4 * SubWidthC) and 1 / (4 * SubHeightC) (8.4.1.4).
  const int dx = mb.chroma_format == kChroma444 ? 2 * v.x : v.x;
  int dy = mb.chroma_format == kChroma420 ? v.y : 2 * v.y;
  // Fields of opposite parity need a correction of 2 eighths. From a bottom field into a top field
  // the vector 0 becomes -2, which is one row up plus 6 eighths; from top to bottom it becomes 2.
  // For equal parity the terms cancel out.
  if (mb.chroma_format == kChroma420 && mb.field)
    dy += 2 * mb.bottom_field - 2 * (&from == from.frame->fields[1]);
  const int x = mb.x * mb.chroma_width() / 16 + block.x + (dx >> 3);
  const int y = mb.y * mb.chroma_height() / 16 + block.y + (dy >> 3);
  const ptrdiff_t at = y * mb.step[1] + x;
  const Pixel* const source[2] = {from.planes.template plane<Pixel>(1) + at,
                                  from.planes.template plane<Pixel>(2) + at};
  const int to = block.x + mb.chroma_width() * block.y;
  // Interpolation reads one row below the block, hence the test with >= further down: with 120
  // rows, a block of 4 at row 116 would touch row 120, which is no longer in the field.
  const int field_rows = mb.params->chroma.aligned_height / 2;
  if (mb.chroma_format == kChroma444) {
    for (int c = 0; c < 2; ++c) predict_full_chroma(mb, out[c] + to, source[c], block, dx & 7, dy & 7);
  } else if (mb.mbaff && mb.field && mb.chroma_format == kChroma420 &&
             (y < 0 || y + block.height >= field_rows)) {
    for (int c = 0; c < 2; ++c) predict_beyond_field(mb, out[c] + to, source[c], y, block, dx & 7, dy & 7);
  } else {
    // Only the address for Cb is passed: Cr lies kCbToCr samples behind it, so both have to be
    // parts of one array.
    mb.pixel->predict_cb_and_cr(out[0] + to, source[0], source[1], mb.step[1], block.width, block.height,
                                dx & 7, dy & 7);
  }
}

// Averages and weights a block of a component (8.4.2.3).
template <class Pixel>
static void combine(const SliceMbContext<Pixel>& mb, Pixel* out, const Pixel* first, const Pixel* second,
                    const int ref[2], int component, int width, int height, int stride) {
  // Widths 4, 8 and 16 select functions 0, 1 and 2. With these denominators a neutral weight is 32
  // for luma and 1 for chroma.
  const int size = width >> 3, log2_denom = component == 0 ? 5 : 0;
  const int max = component == 0 ? mb.max_luma : mb.max_chroma;
  PredWeight w[2] = {};
  // With neutral weights in both lists the plain average gives the same result: 10 and 13 make 12
  // either way, as (10 + 13 + 1) >> 1 or as (320 + 416 + 32) >> 6.
  bool weighted = false;
  for (int list = 0; list < 2 && mb.picture->weights.used; ++list) {
    const RefWeights all = weights_of(mb, list, ref[list]);
    w[list] = component == 0 ? all.luma : all.chroma[component - 1];
    weighted |= w[list].weight != 1 << log2_denom || w[list].offset != 0;
  }
  if (ref[0] >= 0 && ref[1] >= 0) {
    if (weighted)
      mb.pixel->weight_bi[size](out, first, second, stride, height, w[0], w[1], log2_denom, max);
    else
      mb.pixel->copy.average[size](out, first, second, stride, stride, height);
    return;
  }
  const int list = ref[0] >= 0 ? 0 : 1;
  const Pixel* only = list == 0 ? first : second;
  // Weighting works in place, so the samples must be in `out` first. Callers that predicted
  // straight into it save the copy.
  if (only != out) mb.pixel->copy.strided[size](out, only, stride, stride, height);
  if (weighted) mb.pixel->weight_uni[size](out, stride, height, w[list], log2_denom, max);
}

template <class Pixel>
void combine_luma(const SliceMbContext<Pixel>& mb, Pixel* out, const Pixel* first, const Pixel* second,
                  const Part& part, const int ref[2]) {
  const int at = part.at();
  combine(mb, out + at, first + at, second + at, ref, 0, 8 * part.width8, 8 * part.height8, 16);
}

template <class Pixel>
void predict_candidate_luma(SliceMbContext<Pixel>& mb) {
  const InterCandidate& inter = mb.inter.trial();
  Pixel* const out = mb.prediction[3];
  for (const Part& part : parts_of(inter.shape)) {
    const int q = part.quadrant();
    const int ref[2] = {inter.motion.ref[0][q], inter.motion.ref[1][q]};
    // List 1 goes to a buffer of its own only if list 0 is used too; a single list is written
    // straight to its destination.
    Pixel* const lists[2] = {out, ref[0] >= 0 ? mb.prediction[2] : out};
    for (int list = 0; list < 2; ++list)
      if (ref[list] >= 0) predict_luma(mb, lists[list], part, list, ref[list], inter.motion.mv[list][q]);
    combine_luma(mb, out, lists[0], lists[1], part, ref);
  }
  mb.luma.trial().job.pred = mb.luma.best().job.pred = out;
}

// The chroma of a partition as a decoder predicts it, in mb.chroma_prediction[0]. `refs` and `vectors` are
// those of both lists.
template <class Pixel>
static void predict_chroma_block(SliceMbContext<Pixel>& mb, const ChromaBlock& block,
                                 const MotionVector vectors[2], const int refs[2]) {
  auto& out = mb.chroma_prediction[0];
  auto& second = mb.chroma_prediction[refs[0] >= 0 ? 1 : 0];
  if (refs[0] >= 0) predict_chroma(mb, out, block, 0, refs[0], vectors[0]);
  if (refs[1] >= 0) predict_chroma(mb, second, block, 1, refs[1], vectors[1]);
  const bool both = refs[0] >= 0 && refs[1] >= 0;
  // A single prediction without weights is already where it belongs.
  if (!both && !mb.picture->weights.used) return;
  const int stride = mb.chroma_width(), at = block.x + stride * block.y;
  for (int c = 0; c < 2; ++c)
    combine(mb, out[c] + at, out[c] + at, second[c] + at, refs, c + 1, block.width, block.height, stride);
}

template <class Pixel>
uint32_t chroma_prediction_cost(SliceMbContext<Pixel>& mb, const Part& part, const MotionVector vectors[2],
                                const int refs[2]) {
  const ChromaBlock block = chroma_block(mb, part);
  // Overwrites mb.chroma_prediction[0], so the chroma of a candidate is predicted again before it
  // is coded.
  predict_chroma_block(mb, block, vectors, refs);
  const int stride = mb.chroma_width(), at = block.x + stride * block.y;
  return mb.metric->cb_and_cr[block.width >> 3](mb.source[1] + at, mb.chroma_prediction[0][0] + at, stride,
                                                block.height);
}

template <class Pixel>
void predict_candidate_chroma(SliceMbContext<Pixel>& mb) {
  const InterCandidate& inter = mb.inter.trial();
  // Partitions that share one motion are predicted as a whole, with the same result: four equal
  // quadrants take one 8x8 block in 4:2:0 instead of four of 4x4.
  const PartShape shape = inter.motion.uniform() ? kPart16x16 : inter.shape;
  for (const Part& part : parts_of(shape)) {
    const int q = part.quadrant();
    const MotionVector vectors[2] = {inter.motion.mv[0][q], inter.motion.mv[1][q]};
    const int refs[2] = {inter.motion.ref[0][q], inter.motion.ref[1][q]};
    predict_chroma_block(mb, chroma_block(mb, part), vectors, refs);
  }
  // Unlike luma, only the trial slot is set, since code_inter_candidate() codes the chroma of a
  // candidate just once.
  for (int c = 0; c < 2; ++c) mb.chroma.trial().job.plane[c].pred = mb.chroma_prediction[0][c];
}

// The static templates are missing here because they get their instances through the functions
// that call them.
#define H264OUT_INSTANTIATE(Pixel)                                                                          \
  template RefWeights weights_of(const SliceMbContext<Pixel>&, int, int);                                   \
  template const Pixel* reference_luma(const SliceMbContext<Pixel>&, int, int, int, int);                   \
  template void combine_luma(const SliceMbContext<Pixel>&, Pixel*, const Pixel*, const Pixel*, const Part&, \
                             const int[2]);                                                                 \
  template void predict_candidate_luma(SliceMbContext<Pixel>&);                                             \
  template uint32_t chroma_prediction_cost(SliceMbContext<Pixel>&, const Part&, const MotionVector[2],      \
                                           const int[2]);                                                   \
  template void predict_candidate_chroma(SliceMbContext<Pixel>&);
H264OUT_INSTANTIATE(uint8_t)
H264OUT_INSTANTIATE(uint16_t)

}  // namespace h264out
