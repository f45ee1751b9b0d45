#include "input/input_prepare.h"

#include <algorithm>
#include <initializer_list>
#include <utility>

#include "pixel/padding.h"

namespace h264out {
namespace {

// Translates a value of Tables E-3 to E-5 into the converter's code. Where the converter has none, it returns
// 0, which is BT.709.
uint32_t converter_code(int32_t value, std::initializer_list<std::pair<int32_t, uint32_t>> codes) {
  for (const auto& [from, to] : codes)
    if (from == value) return to;
  return 0;
}

CscColour coded_colour(const CodingParams& params) {
  const VuiParams& vui = params.seq.vui;
  CscColour colour;
  colour.primaries = converter_code(vui.colour_primaries, {{kColourBt470M, kCscPrimariesBt470M},
                                                           {kColourBt470BG, kCscPrimariesBt470BG},
                                                           {kColourSmpte170M, kCscPrimariesSmpte170M},
                                                           {kColourSmpte240M, kCscPrimariesSmpte170M},
                                                           {kColourBt2020, kCscPrimariesBt2020}});
  colour.transfer = converter_code(vui.transfer_characteristics, {{kColourBt470M, kCscTransferBt470M},
                                                                  {kColourBt470BG, kCscTransferBt470BG},
                                                                  {kColourSmpte240M, kCscTransferSmpte240M},
                                                                  {kTransferLinear, kCscTransferLinear},
                                                                  {kTransferBt2020, kCscTransferBt2020}});
  colour.matrix = converter_code(vui.matrix_coefficients, {{kColourBt470M, kCscMatrixFcc},
                                                           {kColourBt470BG, kCscMatrixBt601},
                                                           {kColourSmpte170M, kCscMatrixBt601},
                                                           {kColourSmpte240M, kCscMatrixSmpte240M},
                                                           {kColourBt2020, kCscMatrixBt2020}});
  // Where a stream names no matrix, players go by the size of its pictures: below HDTV they take BT.601.
  constexpr int32_t kHdColumns = 1280, kMostSdLines = 576;
  if (vui.matrix_coefficients == kColourUnspecified && params.luma.width < kHdColumns &&
      params.luma.height <= kMostSdLines)
    colour.matrix = kCscMatrixBt601;
  return colour;
}

int32_t bit_depth(const SeqParams& seq) {
  return 8 + std::max(seq.bit_depth_luma_minus8, seq.bit_depth_chroma_minus8);
}

CscFormat coding_format(const SeqParams& seq) {
  static constexpr CscFormat kGrey[] = {CscFormat::kGRAY, CscFormat::kY09, CscFormat::kY10};
  if (seq.chroma_format_idc == kChroma400) return kGrey[bit_depth(seq) - 8];
  return csc_coding_format(static_cast<uint32_t>(seq.chroma_format_idc),
                           static_cast<uint32_t>(bit_depth(seq)));
}

CscResult describe(const EncodeRequest& request, CscFrame& source) {
  const CscFourccFrame& frame = request.frame;
  if (!csc_frame_size_fits(frame.fourcc, frame.width, frame.height)) return CscResult::kInvalid;
  if (!request.single_plane) return csc_frame_from_fourcc(source, frame);
  const auto layout = csc_plane_layout(frame.fourcc, frame.width, frame.height, frame.line_size[0]);
  return layout ? csc_frame_from_layout(source, frame.plane[0], *layout) : CscResult::kInvalid;
}

void set_ranges(CscFrame& from, bool from_full, CscFrame& to, bool to_full, bool unequal_depths) {
  // Where luma and chroma have different depths, the converter makes all samples as deep as the deeper ones,
  // and reduce_depth() shifts the others down again. That restores them only if the converter merely shifts
  // them up, as it does in full range; limited range is scaled and clipped. Floating-point samples have to be
  // scaled in any case.
  if (unequal_depths && from_full == to_full && csc_format_info(from.format).model == CscModel::kYcc &&
      from.format != CscFormat::kY32F)
    from_full = to_full = true;
  const auto set = [](CscFrame& frame, bool full) {
    frame.flags = full ? frame.flags | kCscFrameFullRange : frame.flags & ~kCscFrameFullRange;
  };
  set(from, from_full);
  set(to, to_full);
}

// Shifts the samples of a plane down to their own depth: the converter has given them the depth of the deeper
// component.
void reduce_depth(uint16_t* plane, const PlaneGeometry& geometry, int32_t bits) {
  for (int32_t y = 0; bits > 0 && y < geometry.aligned_height; ++y)
    for (int32_t x = 0; x < geometry.aligned_width; ++x) plane[y * ptrdiff_t{geometry.stride} + x] >>= bits;
}

// Fills the margins of a plane, and what its last macroblocks have beyond the picture.
template <class Pixel>
void pad(Pixel* plane, const PlaneGeometry& geometry, const PlaneGeometry& luma) {
  if (!plane) return;
  const int32_t width = luma.width / (luma.aligned_width / geometry.aligned_width);
  const int32_t height = luma.height / (luma.aligned_height / geometry.aligned_height);
  const int32_t margin = geometry.margin;
  pad_plane(
      plane, geometry.stride, width, height,
      {margin, geometry.aligned_width - width + margin, margin, geometry.aligned_height - height + margin});
}

template <class Pixel>
void pad(const Planes& planes, const CodingParams& params) {
  pad(planes.plane<Pixel>(0), params.luma, params.luma);
  for (int c = 1; c < 3; ++c) pad(planes.plane<Pixel>(c), params.chroma, params.luma);
}

}  // namespace

InputPreparation::InputPreparation(const CodingParams& params, SharedThreadPool& pool,
                                   std::pmr::memory_resource* memory)
    : params_(params), context_(make_csc_context(memory)) {
  if (!context_) throw OutOfMemory();
  options_.threads = params.settings.NumThreads;
  options_.pool = &pool;
  update(params);
}

void InputPreparation::update(const CodingParams& params) {
  static constexpr uint32_t kModes[] = {kCscFieldsKept, kCscFieldsEvenRows, kCscFieldsOddRows,
                                        kCscFieldsBlended, kCscFieldsKept};
  colour_ = coded_colour(params);
  options_.chroma_v_mode = kModes[params.settings.DeinterlaceSource];
  range_conversion_ = params.settings.PixelRangeConversion;
}

CscResult InputPreparation::prepare(const EncodeRequest& request, QueuedFrame& frame) {
  CscFrame from, to = destination(frame);
  if (const CscResult result = describe(request, from); result != CscResult::kOk) return result;
  from.colour = to.colour;
  // The two fields of interlaced video show different moments, so their chroma is converted field by field.
  if (params_.settings.InterlaceMode != kFrameCoding) {
    from.flags &= ~kCscFrameProgressive;
    to.flags &= ~kCscFrameProgressive;
  }

  const int32_t range = range_conversion_;
  const bool full_by_code = find_csc_fourcc(request.frame.fourcc)->full_range_input;
  const SeqParams& seq = params_.seq;
  set_ranges(from,
             range == H264OUT_RANGE_FULL_TO_LIMITED || range == H264OUT_RANGE_KEEP_FULL ||
                 (range == H264OUT_RANGE_BY_FORMAT && full_by_code),
             to, range == H264OUT_RANGE_LIMITED_TO_FULL || range == H264OUT_RANGE_KEEP_FULL,
             seq.bit_depth_luma_minus8 != seq.bit_depth_chroma_minus8);
  if (const CscResult result = convert_frame(*context_, to, from, options_); result != CscResult::kOk)
    return result;

  if (bit_depth(seq) == 8) {
    pad<uint8_t>(frame.planes, params_);
    return CscResult::kOk;
  }
  reduce_depth(frame.planes.plane<uint16_t>(0), params_.luma, bit_depth(seq) - 8 - seq.bit_depth_luma_minus8);
  for (int c = 1; c < 3 && seq.chroma_format_idc != kChroma400; ++c)
    reduce_depth(frame.planes.plane<uint16_t>(c), params_.chroma,
                 bit_depth(seq) - 8 - seq.bit_depth_chroma_minus8);
  pad<uint16_t>(frame.planes, params_);
  return CscResult::kOk;
}

CscFrame InputPreparation::destination(const QueuedFrame& frame) const {
  const int32_t sample_size = bit_depth(params_.seq) > 8 ? 2 : 1;
  CscFrame to;
  to.format = coding_format(params_.seq);
  to.width = static_cast<uint32_t>(params_.luma.width);
  to.height = static_cast<uint32_t>(params_.luma.height);
  to.flags = kCscFrameProgressive;
  to.colour = colour_;
  // The converter expects Cr before Cb.
  to.plane = {frame.planes.plane<uint8_t>(0), frame.planes.plane<uint8_t>(2), frame.planes.plane<uint8_t>(1)};
  to.line_size = {params_.luma.stride * sample_size, params_.chroma.stride * sample_size,
                  params_.chroma.stride * sample_size};
  return to;
}

}  // namespace h264out
