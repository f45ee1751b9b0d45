/*
 * Builds the inter prediction of a macroblock from reference planes of the chosen set. begin_slice
 * keeps pointers to the picture and the slice, which predict reads, so it has to come first and
 * both objects must stay alive. predict cuts the macroblock into areas with equal references; for
 * each list in use, an area is divided until every rectangle has one vector, then interpolated
 * into the output or into second_. combine finally averages or weights both predictions in place.
 * The current macroblock is kept in members, so an object works on one macroblock at a time.
 */
#include "transrate/prediction.h"

#include <algorithm>
#include <cstdlib>

namespace h264out {
namespace {

bool has_one_vector(const MotionVector* vectors, int x, int y, int width, int height) {
  const MotionVector first = vectors[block_index(x, y)];
  for (int j = y; j < y + height; ++j)
    for (int i = x; i < x + width; ++i)
      if (vectors[block_index(i, j)] != first) return false;
  return true;
}

// A window of a plane. If it reaches beyond the plane, it is a copy in which the outermost samples are
// repeated (8.4.2.2.1).
template <class Pixel>
class Window {
 public:
  // The window has the columns and rows from (x - before, y - before) to before (x + width + behind, y +
  // height + behind).
  Window(const PlaneView<Pixel>& plane, int x, int y, int width, int height, int before, int behind) {
    const int left = x - before, top = y - before;
    const int columns = width + before + behind, rows = height + before + behind;
    // A window that lies inside the plane is read in place, so the stride differs between the two
    // cases and has to be taken from stride().
    if (left >= 0 && top >= 0 && left + columns <= plane.width && top + rows <= plane.height) {
      first_ = plane.first + y * plane.stride + x;
      stride_ = plane.stride;
      return;
    }
    for (int j = 0; j < rows; ++j) {
      // Rows and columns are clamped separately, so a vector may point far outside: in a plane 64
      // samples wide, columns from 64 on repeat column 63.
      const Pixel* const row = plane.first + std::clamp(top + j, 0, plane.height - 1) * plane.stride;
      for (int i = 0; i < columns; ++i)
        copy_[j * kStride + i] = row[std::clamp(left + i, 0, plane.width - 1)];
    }
    // Points at sample (x, y), not at the corner of the copy, so that filters can step back by
    // `before` rows and columns.
    first_ = copy_ + before * kStride + before;
    stride_ = kStride;
  }
  // first_ may point into this object's own copy_; a copied window would still point into the old
  // one.
  Window(const Window&) = delete;

  const Pixel* first() const { return first_; }
  ptrdiff_t stride() const { return stride_; }

 private:
  // The largest luma window has 2 + 16 + 3 = 21 columns and rows, which fit into 24 by 22.
  static constexpr int kStride = 24;
  const Pixel* first_;
  ptrdiff_t stride_;
  alignas(32) Pixel copy_[kStride * 22];
};

template <class Pixel>
void copy_block(Pixel* dst, const Pixel* src, int stride, int width, int height) {
  for (int y = 0; y < height; ++y) std::copy_n(src + y * stride, width, dst + y * stride);
}

// Weights two predictions without overflow. If one weight is 128 and the other one is not negative enough to
// balance it, sums of 8-bit samples can exceed the 16 bits that the kernels have for them.
template <class Pixel>
void weight_exactly(Pixel* block, const Pixel* second, int stride, int width, int height,
                    const PredWeight (&w)[2], int log2_denom, int max) {
  for (int y = 0; y < height; ++y)
    for (int i = y * stride; i < y * stride + width; ++i) {
      // With weights 128 and 127, a denominator of 7 and two samples of 255, the sum is 65025 +
      // 128 = 65153. An int holds that, and the shift by 8 gives 254.
      const int sum = block[i] * w[0].weight + second[i] * w[1].weight + (1 << log2_denom);
      block[i] = static_cast<Pixel>(
          std::clamp((sum >> (log2_denom + 1)) + ((w[0].offset + w[1].offset + 1) >> 1), 0, max));
    }
}

}  // namespace

template <class Pixel>
void InterPredictor<Pixel>::begin_slice(const StreamPicture& picture, const StreamSlice& slice) {
  picture_ = &picture;
  slice_ = &slice;
  chroma_format_ = slice.seq->chroma_format_idc;
  max_[0] = (1 << (slice.seq->bit_depth_luma_minus8 + 8)) - 1;
  max_[1] = (1 << (slice.seq->bit_depth_chroma_minus8 + 8)) - 1;
}

template <class Pixel>
void InterPredictor<Pixel>::predict(const MbPlace& place, const MbParts& parts, PlaneSet set,
                                    MbSamples<Pixel>& out) {
  place_ = place;
  parts_ = &parts;
  set_ = set;
  out_ = &out;
  // Quadrants with the same references are predicted together.
  const auto same = [&](int a, int b) {
    return parts.ref_idx[0][a] == parts.ref_idx[0][b] && parts.ref_idx[1][a] == parts.ref_idx[1][b];
  };
  // Equality side by side gives full width, equality from top to bottom full height. The areas are
  // thus 16x16, 16x8, 8x16 or 8x8 luma samples.
  const bool rows = same(0, 1) && same(2, 3), columns = same(0, 2) && same(1, 3);
  const int width = rows ? 4 : 2, height = columns ? 4 : 2;
  for (int y = 0; y < 4; y += height)
    for (int x = 0; x < 4; x += width) predict_area({x, y, width, height});
}

template <class Pixel>
void InterPredictor<Pixel>::predict_area(const Rect& area) {
  // x and y are 0 or 2 here, so (2, 2) becomes quadrant 1 + 2 = 3.
  const int quadrant = area.x / 2 + area.y;
  const int ref[2] = {parts_->ref_idx[0][quadrant], parts_->ref_idx[1][quadrant]};
  for (int list = 0; list < 2; ++list) {
    if (ref[list] < 0) continue;
    const RefPicture from = slice_->refs.at(list, ref[list], place_.mbaff_field, place_.bottom);
    PlaneView<Pixel> planes[3];
    for (int c = 0; c < 3; ++c) planes[c] = pool_.plane<Pixel>(from.frame->planes, set_, c, from.structure);
    // Chroma of fields with different parity lies half a line apart (Table 8-9), in eighths of a sample.
    int shift = 0;
    // A bottom field that refers to a top field gets +2, a top field that refers to a bottom field
    // -2, and equal parity 0.
    if (chroma_format_ == kChroma420 && from.structure != PictureStructure::frame)
      shift = 2 * (place_.bottom - (from.structure == PictureStructure::bottom_field));
    // List 1 goes to second_ only if list 0 is used too. A single prediction is therefore in the
    // output already, where combine expects it.
    predict_list(area, list, planes, shift, list == 1 && ref[0] >= 0 ? second_ : *out_);
  }
  combine(area, ref);
}

template <class Pixel>
void InterPredictor<Pixel>::predict_list(const Rect& area, int list, const PlaneView<Pixel> (&planes)[3],
                                         int chroma_shift, MbSamples<Pixel>& out) {
  const auto [x, y, width, height] = area;
  const MotionVector* const vectors = parts_->mv[list];
  if (has_one_vector(vectors, x, y, width, height)) {
    const MotionVector mv = vectors[block_index(x, y)];
    predict_luma(area, planes[0], mv, out.plane[0]);
    for (int c = 1; c < 3; ++c) predict_chroma(area, planes[c], mv, chroma_shift, out.plane[c]);
    return;
  }
  // Squares are divided into rows, unless they have different vectors side by side.
  const bool into_rows = height > width || (height == width && has_one_vector(vectors, x, y, width, 1));
  // Two 8x16 halves differ in the top row, so the area is split into columns; two 16x8 halves do
  // not, so it is split into rows. The recursion ends at a single 4x4 block at the latest, as that
  // has one vector.
  const int w = into_rows ? width : width / 2, h = into_rows ? height / 2 : height;
  predict_list({x, y, w, h}, list, planes, chroma_shift, out);
  predict_list({x + width - w, y + height - h, w, h}, list, planes, chroma_shift, out);
}

template <class Pixel>
void InterPredictor<Pixel>::predict_luma(const Rect& block, const PlaneView<Pixel>& plane, MotionVector mv,
                                         Pixel* out) {
  // The shift rounds down and `& 3` keeps the rest, which also suits negative vectors: -3 becomes
  // -1 whole sample plus 1 quarter.
  const int x = place_.x + 4 * block.x + (mv.x >> 2), y = place_.y + 4 * block.y + (mv.y >> 2);
  const int width = std::max(4 * block.width, 8), height = 4 * block.height;
  const Window<Pixel> from(plane, x, y, width, height, 2, 3);
  Pixel* const dst = out + 16 * 4 * block.y + 4 * block.x;
  if (block.width > 1)
    return kernels_.predict_luma(dst, from.first(), from.stride(), width, height, mv.x & 3, mv.y & 3,
                                 max_[0]);
  // A block 4 samples wide is predicted 8 wide. Written directly, the surplus columns would
  // overwrite neighbouring blocks, so only the left 4 are copied.
  alignas(64) Pixel wider[16 * 16];
  kernels_.predict_luma(wider, from.first(), from.stride(), width, height, mv.x & 3, mv.y & 3, max_[0]);
  copy_block(dst, wider, 16, 4, height);
}

template <class Pixel>
void InterPredictor<Pixel>::predict_chroma(const Rect& block, const PlaneView<Pixel>& plane, MotionVector mv,
                                           int shift, Pixel* out) {
  // A 4x4 luma block has two columns of chroma samples, and so many rows. Vectors are in eighths of a sample
  // (8.4.1.4).
  const int rows = chroma_format_ == kChroma420 ? 2 : 4;
  // Quarters of a luma sample are eighths of a chroma sample where chroma has half the resolution.
  // With full chroma height the vertical part is doubled to get eighths as well.
  const int dx = mv.x, dy = (chroma_format_ == kChroma420 ? mv.y : 2 * mv.y) + shift;
  const int x = place_.x / 2 + 2 * block.x + (dx >> 3);
  const int y = place_.y * rows / 4 + rows * block.y + (dy >> 3);
  const int width = 2 * block.width, height = rows * block.height;
  // A 4x4 luma block has only 2x2 samples in 4:2:0; 4x4 are predicted and the corner is copied.
  const int whole_width = std::max(width, 4), whole_height = std::max(height, 4);
  const Window<Pixel> from(plane, x, y, whole_width, whole_height, 0, 1);
  Pixel* const dst = out + 8 * rows * block.y + 2 * block.x;
  if (width == whole_width && height == whole_height)
    return kernels_.predict_chroma(dst, from.first(), from.stride(), width, height, dx & 7, dy & 7);
  alignas(64) Pixel larger[8 * 16];
  kernels_.predict_chroma(larger, from.first(), from.stride(), whole_width, whole_height, dx & 7, dy & 7);
  copy_block(dst, larger, 8, width, height);
}

// The weights of the implicit mode (clause 8.4.2.3.1).
template <class Pixel>
typename InterPredictor<Pixel>::Weights InterPredictor<Pixel>::implicit_weights(const int ref[2]) const {
  const StreamFrame& frame = *picture_->frame;
  const bool by_fields = picture_->is_field() || place_.mbaff_field;
  const int32_t current = by_fields ? frame.poc[place_.bottom] : std::min(frame.poc[0], frame.poc[1]);
  int32_t poc[2];
  bool long_term = false;
  for (int list = 0; list < 2; ++list) {
    const RefPicture from = slice_->refs.at(list, ref[list], place_.mbaff_field, place_.bottom);
    poc[list] = from.frame->order_count(from.structure);
    long_term |= from.long_term;
  }
  // Subtracts in 64 bits, so that extreme order counts cannot overflow before they are clamped.
  const auto distance = [](int64_t a, int64_t b) {
    return static_cast<int>(std::clamp<int64_t>(a - b, -128, 127));
  };
  const int tb = distance(current, poc[0]), td = distance(poc[1], poc[0]);
  int second = 32;
  // Equal order counts would divide by zero. They and long-term references keep the even weights
  // 32 and 32.
  if (td != 0 && !long_term) {
    // For order counts 0 and 8 and a current picture at 2, tb is 2, td 8 and tx 2048. That scales
    // to 16, so the weights are 48 and 16 and the nearer reference counts more.
    const int tx = (16384 + std::abs(td / 2)) / td;
    const int scaled = std::clamp((tb * tx + 32) >> 6, -1024, 1023) >> 2;
    if (scaled >= -64 && scaled <= 128) second = scaled;
  }
  // Even weights are reported as unused, since the plain average gives the same result.
  return {{{64 - second, 0}, {second, 0}}, 5, second != 32};
}

template <class Pixel>
typename InterPredictor<Pixel>::Weights InterPredictor<Pixel>::weights_of(const int ref[2],
                                                                          int component) const {
  const bool both = ref[0] >= 0 && ref[1] >= 0;
  const SliceHeaderFields& header = slice_->header;
  const PicParams& pic = *slice_->pic;
  const bool is_b = header.slice_type == kSliceB;
  if (is_b && pic.weighted_bipred_idc == kImplicitWeights) return both ? implicit_weights(ref) : Weights{};
  if (!(is_b ? pic.weighted_bipred_idc == kExplicitWeights : pic.weighted_pred_flag)) return {};
  Weights weights = {
      {}, component == 0 ? header.luma_log2_weight_denom : header.chroma_log2_weight_denom, false};
  for (int list = 0; list < 2; ++list) {
    if (ref[list] < 0) continue;
    // A field macroblock of an MBAFF frame has two indices per frame, so indices 4 and 5 share
    // entry 2.
    const RefWeightSyntax& sent = header.weights[list][static_cast<size_t>(ref[list] >> place_.mbaff_field)];
    weights.of[list] = component == 0
                           ? PredWeight{sent.luma_weight, sent.luma_offset}
                           : PredWeight{sent.chroma_weight[component - 1], sent.chroma_offset[component - 1]};
    // A weight of 1 << log2_denom without offset changes nothing, so the cheaper average or no
    // step at all will do.
    weights.used |= weights.of[list].weight != 1 << weights.log2_denom || weights.of[list].offset != 0;
  }
  return weights;
}

template <class Pixel>
void InterPredictor<Pixel>::combine(const Rect& area, const int ref[2]) {
  const bool both = ref[0] >= 0 && ref[1] >= 0;
  for (int c = 0; c < 3; ++c) {
    const Weights weights = weights_of(ref, c);
    // One prediction without weights is final. This is decided per component, as luma may have
    // weights where chroma has none.
    if (!both && !weights.used) continue;
    const int stride = c == 0 ? 16 : 8, max = max_[c != 0];
    const int columns = c == 0 ? 4 : 2, rows = c != 0 && chroma_format_ == kChroma420 ? 2 : 4;
    const int width = columns * area.width, height = rows * area.height;
    const int at = stride * rows * area.y + columns * area.x;
    Pixel* const out = out_->plane[c] + at;
    const Pixel* const second = second_.plane[c] + at;
    // Kernels are chosen by width: 4, 8 and 16 samples give 0, 1 and 2.
    const int size = width >> 3;
    if (!weights.used)
      kernels_.copy.average[size](out, out, second, stride, stride, height);
    else if (both && weights.log2_denom == 7 && std::max(weights.of[0].weight, weights.of[1].weight) == 128)
      weight_exactly(out, second, stride, width, height, weights.of, weights.log2_denom, max);
    else if (both)
      kernels_.weight_bi[size](out, out, second, stride, height, weights.of[0], weights.of[1],
                               weights.log2_denom, max);
    else
      kernels_.weight_uni[size](out, stride, height, weights.of[ref[0] < 0], weights.log2_denom, max);
  }
}

// The member templates are defined in this source file, so both sample types are instantiated here
// for other units to link to.
template class InterPredictor<uint8_t>;
template class InterPredictor<uint16_t>;

}  // namespace h264out
