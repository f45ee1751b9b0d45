/*
 * Filters a reconstructed picture in place and fills the margins around it. PictureFilter does so
 * either row by row through finish_row(), or at once through finish(), which filters as a
 * wavefront and pads afterwards. Both ways use the same EdgeFilter. Padding has to follow all
 * filtering that touches a row, or the margins would repeat samples that still change.
 */
#include "deblock/deblock.h"

#include <algorithm>
#include <functional>

#include "deblock/edges.h"
#include "deblock/encoder_records.h"
#include "pixel/padding.h"
#include "runtime/wavefront.h"

namespace h264out {
namespace {

template <class Pixel>
FilterPlanes<Pixel> filter_planes(const EncoderPicture& picture) {
  const CodingParams& params = *picture.params;
  const Planes& planes = picture.recon->planes;
  const bool chroma = params.seq.chroma_format_idc != kChroma400;
  return {.first = {planes.plane<Pixel>(0), planes.plane<Pixel>(chroma ? 1 : 0),
                    planes.plane<Pixel>(chroma ? 2 : 0)},
          .stride = {params.luma.stride, chroma ? params.chroma.stride : 0},
          .chroma_format_idc = params.seq.chroma_format_idc,
          .bit_depth = {params.settings.BitDepthLuma, params.settings.BitDepthChroma}};
}

// A picture that nobody refers to or looks at need not be filtered.
bool is_filtered(const EncoderPicture& picture) {
  const InternalSettings& settings = picture.params->settings;
  const bool seen =
      picture.is(kPicReference) || settings.CalcQuality != 0 || picture.source->recon_preview != nullptr;
  // A reference picture is left unfiltered too if the mode is kFilterOff, but it is still padded.
  return settings.DeblockMode != kFilterOff && seen;
}

template <class Pixel>
class PictureFilter final : public Deblocker {
 public:
  // Members are initialised in the order of their declarations: rows_ needs row_size_, which needs
  // unit_. For 8160 macroblocks and a width of 120, pairs give 34 rows of 240.
  PictureFilter(const DeblockJob& job, CpuLevel level, std::pmr::memory_resource* memory)
      : picture_(*job.picture),
        filters_(is_filtered(picture_)),
        pads_(picture_.is(kPicReference)),
        unit_(picture_.params->seq.mb_adaptive_frame_field_flag ? 2 : 1),
        row_size_(picture_.params->mb_map.aligned_width * unit_),
        rows_(static_cast<int>(job.mbs.size()) / row_size_),
        edges_(filter_planes<Pixel>(picture_), job.slices, job.filter, EncoderRecords(job), level, memory) {}

  // Rows must come in order and without gaps, since each call pads the row before. With three
  // rows, the calls pad nothing, then row 0, then rows 1 and 2.
  void finish_row(int row) const override {
    if (filters_) edges_.filter(row * row_size_, (row + 1) * row_size_);
    // The row below will still change the last lines of this one.
    if (row > 0) pad_rows(row - 1, 1);
    if (row == rows_ - 1) pad_rows(row, 1);
  }

  void finish(SharedThreadPool& pool, std::pmr::memory_resource* memory) const {
    if (filters_) filter_rows(pool, memory);
    pad_rows(0, rows_);
  }

 private:
  void filter_rows(SharedThreadPool& pool, std::pmr::memory_resource* memory) const;
  void pad_rows(int first, int count) const;

  const EncoderPicture& picture_;
  const bool filters_, pads_;
  const int unit_;  // macroblocks of a pair
  const int row_size_, rows_;
  const EdgeFilter<Pixel, EncoderRecords> edges_;
};

template <class Pixel>
void PictureFilter<Pixel>::filter_rows(SharedThreadPool& pool, std::pmr::memory_resource* memory) const {
  // Filtering a macroblock takes less time than waking the thread of the next row, so a cell of the wavefront
  // has several of them.
  constexpr int32_t kCellColumns = 8;
  // Counted in addresses, so a full cell of pairs has 16. A row of 45 single macroblocks makes 6
  // cells, the last with 5.
  const int32_t cell_size = kCellColumns * unit_, cells = (row_size_ + cell_size - 1) / cell_size;
  const auto filter_row = [&](WavefrontRow& row) {
    const int32_t first = row.index() * row_size_;
    for (int32_t cell = 0; cell < cells; ++cell) {
      // The top edges of this cell read and change samples of the row above, which must be
      // filtered by then.
      row.wait_for_above(cell);
      edges_.filter(first + cell * cell_size, first + std::min((cell + 1) * cell_size, row_size_));
      row.publish(cell);
    }
  };
  // filter_row is passed by reference, so it has to live until all rows are done.
  run_wavefront(pool, {cells, 0, rows_ * cells}, std::ref(filter_row), memory);
}

template <class Pixel>
void PictureFilter<Pixel>::pad_rows(int first, int count) const {
  if (!pads_) return;
  const CodingParams& params = *picture_.params;
  const int field = picture_.is_field();
  for (int c = 0; c < (params.seq.chroma_format_idc == kChroma400 ? 1 : 3); ++c) {
    const PlaneGeometry& plane = c == 0 ? params.luma : params.chroma;
    // Lines of a field are two frame lines apart.
    const ptrdiff_t stride = ptrdiff_t{plane.stride} << field;
    // Lines that one row has in this plane: 1088 luma lines in 34 rows of pairs make 32 each.
    const int lines = (plane.aligned_height >> field) / rows_;
    // Doubling the lines for pairs leaves each field of the frame the full margin.
    const int margin = plane.margin * unit_;
    // Rows in the middle get side margins only; the first row adds the margin above, and the last
    // one that below.
    pad_plane(picture_.recon->planes.plane<Pixel>(c) + first * lines * stride, stride, plane.aligned_width,
              count * lines,
              {.left = plane.margin,
               .right = plane.margin,
               .above = first == 0 ? margin : 0,
               .below = first + count == rows_ ? margin : 0});
  }
}

}  // namespace

Owned<Deblocker> make_deblocker(const DeblockJob& job, CpuLevel level, std::pmr::memory_resource* memory) {
  if (has_wide_samples(*job.picture->params))
    return make_owned<PictureFilter<uint16_t>>(memory, job, level, memory);
  return make_owned<PictureFilter<uint8_t>>(memory, job, level, memory);
}

void deblock_picture(const DeblockJob& job, SharedThreadPool& pool, CpuLevel level,
                     std::pmr::memory_resource* memory) {
  // The filter is a temporary, which lives until finish() returns.
  if (has_wide_samples(*job.picture->params))
    PictureFilter<uint16_t>(job, level, memory).finish(pool, memory);
  else
    PictureFilter<uint8_t>(job, level, memory).finish(pool, memory);
}

}  // namespace h264out
