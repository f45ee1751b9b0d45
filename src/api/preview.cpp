/*
 * Converts a picture of the encoder, or one that the host has decoded, into the format and planes
 * of a host's preview record. Both write() functions describe their source as a CscFrame and pass
 * it to convert(), which checks the record, brings the planes to one depth and runs the converter.
 * finish() then marks the record and, on success, notifies the host.
 */
#include "api/preview.h"

#include <h264out/fourcc.h>

#include <algorithm>
#include <cstdlib>

#include "api/code_text.h"
#include "csc/formats.h"

namespace h264out {
namespace {

// Describes a picture of the encoder to the converter, whose planar formats have Cr before Cb.
CscFrame describe(const PreviewPicture& picture) {
  const CodingParams& params = *picture.params;
  // The greater depth stands for the whole frame. equalise_depths() later raises the other planes
  // to it.
  const int32_t depth = std::max(params.settings.BitDepthLuma, params.settings.BitDepthChroma);
  const int32_t sample_size = depth > 8 ? 2 : 1;
  CscFrame frame;
  frame.format = csc_coding_format(params.seq.chroma_format_idc, depth);
  frame.width = params.luma.width;
  frame.height = params.luma.height;
  frame.plane = {picture.planes.plane<uint8_t>(0), picture.planes.plane<uint8_t>(2),
                 picture.planes.plane<uint8_t>(1)};
  const int32_t chroma_line = params.chroma.stride * sample_size;
  // Strides count samples and line sizes count bytes: at 10 bits a stride of 1920 gives 3840.
  frame.line_size = {params.luma.stride * sample_size, chroma_line, chroma_line};
  return frame;
}

// The converter needs one depth for all planes. So planes with fewer bits are replaced by copies, in
// `copies`, that have as many as the others. Returns false if there is no memory for them.
bool equalise_depths(CscFrame& frame, const CodingParams& params, std::pmr::vector<uint16_t>& copies) {
  // With 8 bits for luma and 10 for chroma this is 2: the luma plane is copied and a sample of 235
  // becomes 940. If it is negative, planes 1 and 2 are copied instead.
  const int32_t shift = params.settings.BitDepthChroma - params.settings.BitDepthLuma;
  if (shift == 0) return true;
  const PlaneGeometry& geometry = shift > 0 ? params.luma : params.chroma;
  const size_t first = shift > 0 ? 0 : 1, planes = shift > 0 ? 1 : 2;
  const int32_t width = geometry.aligned_width;
  try {
    // One block holds all copied planes. The frame will point into it, so it must not be resized
    // before the conversion is done.
    copies.resize(planes * static_cast<size_t>(width * geometry.aligned_height));
  } catch (const std::bad_alloc&) {
    return false;
  }
  uint16_t* to = copies.data();
  for (size_t i = first; i < first + planes; ++i) {
    const auto* from = reinterpret_cast<const uint16_t*>(frame.plane[i]);
    frame.plane[i] = reinterpret_cast<uint8_t*>(to);
    // The copies have no padding between lines, unlike the source, which is read with its own
    // stride. `to` simply runs on from one plane into the next.
    frame.line_size[i] = 2 * width;
    for (int32_t y = 0; y < geometry.aligned_height; ++y, from += geometry.stride)
      to = std::transform(from, from + width, to,
                          [&](uint16_t sample) { return static_cast<uint16_t>(sample << std::abs(shift)); });
  }
  return true;
}

// Y'CbCr previews get the samples as they are. RGB previews get the limited range of the picture stretched to
// the full one, unless their code names the limited range.
void set_ranges(CscFrame& source, CscFrame& preview, const CscFourcc& code) {
  const bool rgb = csc_format_info(code.format).model == CscModel::kRgb;
  source.flags = preview.flags = kCscFrameProgressive;
  // Y'CbCr gets the same flag on both sides, whatever range the picture really has, so that no
  // stretching takes place.
  if (!rgb) source.flags |= kCscFrameFullRange;
  if (!rgb || !code.limited_range) preview.flags |= kCscFrameFullRange;
}

// Checks just the planes that the format uses. A format with a single plane may leave the others
// null.
bool has_planes(const PreviewFrame& preview, const CscFourcc& code) {
  const uint32_t planes = csc_format_info(code.format).planes();
  return std::all_of(preview.plane, preview.plane + planes,
                     [](const void* plane) { return plane != nullptr; });
}

}  // namespace

PreviewWriter::PreviewWriter(const HostCallbacks& host, std::pmr::memory_resource* memory)
    : host_(host), converter_(make_csc_context(memory)), deepened_(memory) {}

void PreviewWriter::write(const PreviewPicture& picture) {
  PreviewFrame& preview = *static_cast<PreviewFrame*>(picture.host_record);
  // Without a luma plane nothing is described or converted, and the record is only marked as not
  // written.
  finish(preview, picture.planes.y != nullptr && convert(describe(picture), &picture, preview));
}

void PreviewWriter::write(const PreviewFrame& decoded, PreviewFrame& preview) {
  CscFourccFrame planes{decoded.width, decoded.height, H264OUT_FOURCC_I420};
  // Any other code is treated as I420.
  if (decoded.fourcc == H264OUT_FOURCC_I422 || decoded.fourcc == H264OUT_FOURCC_I444)
    planes.fourcc = decoded.fourcc;
  bool complete = decoded.width > 0 && decoded.height > 0;
  for (size_t i = 0; i < 3; ++i) {
    planes.plane[i] = static_cast<uint8_t*>(decoded.plane[i]);
    planes.line_size[i] = decoded.line_size[i];
    complete = complete && decoded.plane[i] != nullptr;
  }
  CscFrame source;
  const bool usable = complete && csc_frame_from_fourcc(source, planes) == CscResult::kOk;
  finish(preview, usable && convert(source, nullptr, preview));
}

void PreviewWriter::finish(PreviewFrame& preview, bool written) {
  if (!written) {
    // The host may use a record again, so a flag left from an earlier picture has to go.
    preview.flags &= ~H264OUT_PREVIEW_WRITTEN;
    return;
  }
  preview.flags |= H264OUT_PREVIEW_WRITTEN;
  // Comes after the flag is set, so that the host's function already sees it.
  if (preview.notify != nullptr) preview.notify(&preview);
}

// `source` is passed by value because its flags, planes and line sizes are changed on the way.
bool PreviewWriter::convert(CscFrame source, const PreviewPicture* picture, const PreviewFrame& preview) {
  const CscFourcc* const code = find_csc_fourcc(preview.fourcc);
  if (code == nullptr || !code->preview || !has_planes(preview, *code)) {
    host_.wrn_printf("Invalid preview frame.");
    return false;
  }

  // The preview may be larger than the picture but not smaller in either direction: 1280x720 is
  // refused for a picture of 1920x1080.
  if (preview.width < source.width || preview.height < source.height) {
    host_.wrn_printf("Target buffer is bigger than preview buffer. Check the sizes of preview frame.");
    return false;
  }

  CscFourccFrame target{preview.width, preview.height, preview.fourcc};
  for (size_t i = 0; i < target.plane.size(); ++i) {
    target.plane[i] = static_cast<uint8_t*>(preview.plane[i]);
    target.line_size[i] = preview.line_size[i];
  }
  CscFrame destination;
  // A converter that could not be made is treated like a format without a conversion, and ends in
  // the same warning.
  CscResult result = converter_ ? csc_frame_from_fourcc(destination, target) : CscResult::kNoPlan;
  if (result == CscResult::kOk) {
    set_ranges(source, destination, *code);
    // Pictures decoded by the host have 8 bits throughout and bring no coding parameters, so their
    // depths need no work.
    result = picture == nullptr || equalise_depths(source, *picture->params, deepened_)
                 ? convert_frame(*converter_, destination, source, {})
                 : CscResult::kNoMemory;
  }
  if (result == CscResult::kNoMemory)  // only the preview is lost, not the picture
    host_.err_printf("H.264 Encoder Error: No memory available for %s frame preview",
                     picture != nullptr && picture->reconstructed ? "reconstructed" : "original");
  else if (result != CscResult::kOk)
    host_.wrn_printf("No encoder preview possible for %s colorspace.", CodeText(preview.fourcc).text);
  return result == CscResult::kOk;
}

}  // namespace h264out
