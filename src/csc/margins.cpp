/*
 * Paints the margins of a frame black and returns the picture between them. The frame is cut into
 * four strips, top and bottom over the full width and the sides between them, so that they don't
 * overlap; strips and result all point into the memory of the frame. The margins must have passed
 * frames_are_valid, because the sizes are subtracted unsigned and the plane offsets need whole
 * samples.
 */
#include "csc/margins.h"

#include <algorithm>

#include "csc/planned_conversion.h"

namespace h264out {
namespace {

// A part of a frame that begins and ends where samples of all planes do.
CscFrame part_of(const CscFrame& frame, uint32_t left, uint32_t top, uint32_t width, uint32_t height) {
  const CscFormatInfo& info = csc_format_info(frame.format);
  CscFrame part = frame;
  part.width = width;
  part.height = height;
  for (uint32_t plane = 0; plane < info.planes(); plane++) {
    // With `top` 16 and two rows of pixels per chroma sample, the chroma planes move by 8 rows. A
    // negative line size moves the pointer towards lower addresses.
    part.plane[plane] += ptrdiff_t{info.plane_rows(plane, top)} * frame.line_size[plane] +
                         static_cast<ptrdiff_t>(info.row_bytes(plane, left));
  }
  return part;
}

// Converts one black row to all rows of the frame, so that every layout gets its own codes of black.
void blacken(const CscFrame& frame, XyzTables& tables, std::pmr::memory_resource* memory) {
  // Margins of 0 give empty strips.
  if (frame.width == 0 || frame.height == 0) return;
  const PictureState state = state_of(frame);
  CscFrame black = frame;
  black.format = planar_twin(frame.format);
  // With line sizes of 0, each row of the strip is read from the same black row.
  black.line_size = {};
  AlignedVector<uint16_t> rows(size_t{kPlanes} * frame.width, memory);
  for (uint32_t plane = 0; plane < kPlanes; plane++) {
    const ComponentState& component = state.components[plane];
    const bool chroma = plane != 0 && state.model == CscModel::kYcc;
    // Neutral chroma is the middle of the codes: 128 for 8 bits, 512 for 10.
    const uint32_t code = chroma ? 1u << (component.depth - 1) : component.black;
    uint16_t* row = rows.data() + size_t{plane} * frame.width;
    // Bytes are written in pairs: code 16 becomes 0x1010, two samples of 16. The row has a word
    // for each pixel, so bytes fill twice the room they need.
    std::fill_n(row, frame.width, static_cast<uint16_t>(component.depth > 8 ? code : code * 0x0101));
    black.plane[plane] = reinterpret_cast<uint8_t*>(row);
  }
  PlannedConversion conversion(memory);
  if (conversion.plan(frame, black, {}, 1, tables) == CscResult::kOk) {
    conversion.run(csc_kernels(CpuLevel::sse2), frame, black, nullptr);
  }
}

}  // namespace

CscFrame apply_margins(const CscFrame& frame, const CscOptions& options, XyzTables& tables,
                       std::pmr::memory_resource* memory) {
  const uint32_t left = options.margin_left, top = options.margin_top;
  const uint32_t width = frame.width - left - options.margin_right;
  const uint32_t height = frame.height - top - options.margin_bottom;
  const CscFrame parts[] = {part_of(frame, 0, 0, frame.width, top),
                            part_of(frame, 0, top + height, frame.width, options.margin_bottom),
                            part_of(frame, 0, top, left, height),
                            part_of(frame, left + width, top, options.margin_right, height)};
  for (const CscFrame& part : parts) blacken(part, tables, memory);
  return part_of(frame, left, top, width, height);
}

}  // namespace h264out
