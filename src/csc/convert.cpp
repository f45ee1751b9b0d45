/*
 * Converts only between frames that agree in format, size, range and colour standard, by copying
 * their rows plane by plane; other valid pairs get kNoPlan. The context holds nothing but the
 * memory resource that it is made from and given back to.
 */
#include <cstring>

#include "csc/checks.h"
#include "csc/colour.h"
#include "csc/csc.h"
#include "runtime/memory.h"

namespace h264out {

struct CscContext {
  explicit CscContext(std::pmr::memory_resource* resource) : memory(resource) {}

  std::pmr::memory_resource* memory;
};

void CscDestroy::operator()(CscContext* context) const noexcept {
  Disposer<CscContext>(context->memory)(context);
}

CscContextPtr csc_create(std::pmr::memory_resource* memory) try {
  return CscContextPtr(make_owned<CscContext>(memory, memory).release());
} catch (const std::bad_alloc&) {
  return nullptr;
}

CscResult csc_convert(CscContext&, const CscFrameDesc& destination, const CscFrameDesc& source,
                      const CscOptions& options) {
  if (!frames_are_valid(destination, source, options)) return CscResult::kInvalid;
  // Of the flags only the range counts, since a copy leaves rows where they are. Completing the
  // colours first keeps leftover kr, kb or primary_xy values from making equal standards differ.
  const bool same = source.format == destination.format && source.width == destination.width &&
                    source.height == destination.height &&
                    ((source.flags ^ destination.flags) & CSC_FRAME_FULL_RANGE) == 0 &&
                    complete_colour(source.colour) == complete_colour(destination.colour) &&
                    options.chroma_v_mode == 0;
  if (!same) return CscResult::kNoPlan;
  const CscFormatInfo& info = csc_format_info(source.format);
  for (uint32_t plane = 0; plane < info.planes(); plane++) {
    const size_t bytes = info.row_bytes(plane, source.width);
    // Rows are copied one by one because the line sizes of the two frames may differ. The signed,
    // pointer-sized row index keeps offsets right for large planes.
    for (ptrdiff_t row = 0; row < info.plane_rows(plane, source.height); row++) {
      std::memcpy(destination.plane[plane] + row * destination.line_size[plane],
                  source.plane[plane] + row * source.line_size[plane], bytes);
    }
  }
  return CscResult::kOk;
}

}  // namespace h264out
