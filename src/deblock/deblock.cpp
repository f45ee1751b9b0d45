#include "deblock/deblock.h"

#include <algorithm>

#include "deblock/edges.h"
#include "pixel/padding.h"
#include "runtime/wavefront.h"

namespace h264out {
namespace {

template <class Pel>
void filter_rows(const DeblockJob& job, SharedThreadPool& pool, CpuLevel level,
                 std::pmr::memory_resource* memory) {
  const CodingParams& params = *job.picture->params;
  const int unit = params.seq.mb_adaptive_frame_field_flag ? 2 : 1;
  const auto cells = static_cast<int32_t>(job.mbs.size()) / unit;
  run_wavefront(
      pool, {params.mb_map.aligned_width, 0, cells},
      [&](WavefrontRow& row) {
        for (int32_t column = 0; column < row.end_column(); ++column) {
          row.wait_for_above(column);
          for (int i = 0; i < unit; ++i) {
            const int32_t address = (row.first_cell() + column) * unit + i;
            const EdgeStrengths strengths = boundary_strengths(job, address);
            if (strengths.any) filter_edges(job, address, strengths, deblock_kernels<Pel>(level));
          }
          row.publish(column);
        }
      },
      memory);
}

template <class Pel>
void pad(const EncPicture& picture) {
  const CodingParams& params = *picture.params;
  const int field = picture.is_field();
  for (int c = 0; c < (params.seq.chroma_format_idc == 0 ? 1 : 3); ++c) {
    const PlaneGeometry& plane = c == 0 ? params.luma : params.chroma;
    const int rows = plane.margin << (params.seq.mb_adaptive_frame_field_flag);
    pad_plane(picture.recon->planes.plane<Pel>(c), ptrdiff_t{plane.stride} << field, plane.aligned_width,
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
  if (settings.DeblockMode != 1 && seen) {
    if (deep)
      filter_rows<uint16_t>(job, pool, level, memory);
    else
      filter_rows<uint8_t>(job, pool, level, memory);
  }
  if (deep)
    pad<uint16_t>(picture);
  else
    pad<uint8_t>(picture);
}

}  // namespace h264out
