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
class PictureFilter final : public RowFilter {
 public:
  PictureFilter(const DeblockJob& job, CpuLevel level, std::pmr::memory_resource* memory)
      : unit_(job.picture->params->seq.mb_adaptive_frame_field_flag ? 2 : 1),
        row_size_(job.picture->params->mb_map.aligned_width * unit_),
        rows_(static_cast<int32_t>(job.mbs.size()) / row_size_),
        edges_(filter_planes<Pixel>(*job.picture), job.slices, job.filter, EncoderRecords(job), level, memory) {}

  void filter_row(int row) const override { edges_.filter(row * row_size_, (row + 1) * row_size_); }

  void filter_from(int first_row, SharedThreadPool& pool, std::pmr::memory_resource* memory) const {
    // Filtering a macroblock takes less time than waking the thread of the next row, so a cell of the
    // wavefront has several of them.
    constexpr int32_t kCellColumns = 8;
    if (first_row == rows_) return;
    const int32_t cell_size = kCellColumns * unit_, cells = (row_size_ + cell_size - 1) / cell_size;
    run_wavefront(
        pool, {cells, 0, (rows_ - first_row) * cells},
        [&](WavefrontRow& row) {
          const int32_t first = (first_row + row.index()) * row_size_;
          for (int32_t cell = 0; cell < cells; ++cell) {
            row.wait_for_above(cell);
            edges_.filter(first + cell * cell_size, first + std::min((cell + 1) * cell_size, row_size_));
            row.publish(cell);
          }
        },
        memory);
  }

 private:
  const int32_t unit_, row_size_, rows_;
  const EdgeFilter<Pixel, EncoderRecords> edges_;
};

bool is_deep(const EncPicture& picture) {
  const InternalSettings& settings = picture.params->settings;
  return settings.BitDepthLuma > 8 || settings.BitDepthChroma > 8;
}

// A picture that nobody refers to or looks at need not be filtered.
bool is_filtered(const EncPicture& picture) {
  const InternalSettings& settings = picture.params->settings;
  const bool seen =
      picture.is(kPicReference) || settings.CalcQuality != 0 || picture.source->recon_preview != nullptr;
  return settings.DeblockMode != kFilterOff && seen;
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

Owned<RowFilter> make_row_filter(const DeblockJob& job, CpuLevel level, std::pmr::memory_resource* memory) {
  if (!is_filtered(*job.picture)) return nullptr;
  if (is_deep(*job.picture)) return make_owned<PictureFilter<uint16_t>>(memory, job, level, memory);
  return make_owned<PictureFilter<uint8_t>>(memory, job, level, memory);
}

void dbf_picture(const DeblockJob& job, SharedThreadPool& pool, CpuLevel level,
                 std::pmr::memory_resource* memory, int first_row) {
  const EncPicture& picture = *job.picture;
  const bool deep = is_deep(picture);
  if (is_filtered(picture)) {
    if (deep)
      PictureFilter<uint16_t>(job, level, memory).filter_from(first_row, pool, memory);
    else
      PictureFilter<uint8_t>(job, level, memory).filter_from(first_row, pool, memory);
  }
  if (!picture.is(kPicReference)) return;
  if (deep)
    pad<uint16_t>(picture);
  else
    pad<uint8_t>(picture);
}

}  // namespace h264out
