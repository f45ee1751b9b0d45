#include "deblock/deblock.h"

#include <algorithm>

#include "deblock/edges.h"
#include "deblock/encoder_records.h"
#include "pixel/padding.h"
#include "runtime/wavefront.h"

namespace h264out {
namespace {

template <class Pixel>
FilterPlanes<Pixel> filter_planes(const EncPicture& picture) {
  const CodingParams& params = *picture.params;
  const Planes& planes = picture.recon->planes;
  const bool chroma = params.seq.chroma_format_idc != kChroma400;
  return {.first = {planes.plane<Pixel>(0), planes.plane<Pixel>(chroma ? 1 : 0),
                    planes.plane<Pixel>(chroma ? 2 : 0)},
          .stride = {params.luma.stride, chroma ? params.chroma.stride : 0},
          .chroma_format_idc = params.seq.chroma_format_idc,
          .bit_depth = {params.settings.BitDepthLuma, params.settings.BitDepthChroma}};
}

template <class Pixel>
void filter_rows(const DeblockJob& job, SharedThreadPool& pool, CpuLevel level,
                 std::pmr::memory_resource* memory) {
  // Filtering a macroblock takes less time than waking the thread of the next row, so a cell of the wavefront
  // has several of them.
  constexpr int32_t kCellColumns = 8;
  const CodingParams& params = *job.picture->params;
  const int unit = params.seq.mb_adaptive_frame_field_flag ? 2 : 1;
  const int32_t row_size = params.mb_map.aligned_width * unit, cell_size = kCellColumns * unit;
  const int32_t rows = static_cast<int32_t>(job.mbs.size()) / row_size;
  const int32_t cells = (row_size + cell_size - 1) / cell_size;
  const EdgeFilter<Pixel, EncoderRecords> edges(filter_planes<Pixel>(*job.picture), job.slices, job.filter,
                                                EncoderRecords(job), level, memory);
  run_wavefront(
      pool, {cells, 0, rows * cells},
      [&](WavefrontRow& row) {
        const int32_t first = row.index() * row_size;
        for (int32_t cell = 0; cell < cells; ++cell) {
          row.wait_for_above(cell);
          edges.filter(first + cell * cell_size, first + std::min((cell + 1) * cell_size, row_size));
          row.publish(cell);
        }
      },
      memory);
}

template <class Pixel>
void pad(const EncPicture& picture) {
  const CodingParams& params = *picture.params;
  const int field = picture.is_field();
  for (int c = 0; c < (params.seq.chroma_format_idc == kChroma400 ? 1 : 3); ++c) {
    const PlaneGeometry& plane = c == 0 ? params.luma : params.chroma;
    const int rows = plane.margin << (params.seq.mb_adaptive_frame_field_flag);
    pad_plane(picture.recon->planes.plane<Pixel>(c), ptrdiff_t{plane.stride} << field, plane.aligned_width,
              plane.aligned_height >> field, {plane.margin, plane.margin, rows, rows});
  }
}

}  // namespace

void dbf_picture(const DeblockJob& job, SharedThreadPool& pool, CpuLevel level,
                 std::pmr::memory_resource* memory) {
  const EncPicture& picture = *job.picture;
  const InternalSettings& settings = picture.params->settings;
  const bool deep = settings.BitDepthLuma > 8 || settings.BitDepthChroma > 8;
  // A picture that nobody refers to or looks at need not be filtered.
  const bool seen =
      picture.is(kPicReference) || settings.CalcQuality != 0 || picture.source->recon_preview != nullptr;
  if (settings.DeblockMode != kFilterOff && seen) {
    if (deep)
      filter_rows<uint16_t>(job, pool, level, memory);
    else
      filter_rows<uint8_t>(job, pool, level, memory);
  }
  if (!picture.is(kPicReference)) return;
  if (deep)
    pad<uint16_t>(picture);
  else
    pad<uint8_t>(picture);
}

}  // namespace h264out
