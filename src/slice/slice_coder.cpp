/*
 * Divides a picture into slices, and takes each slice through analysis, loop filter and entropy
 * coding. analyse() sets up the slice, writes its header and runs encode_row() over the rows as a
 * wavefront. Behind the wavefront a RowFinisher fills in the filter's records and, where asked to,
 * filters and writes finished rows. write() then codes the rows that are left, so it has to come
 * after analyse(). The stages share the macroblock records and the levels, where each row has a
 * place of its own.
 */
#include "slice/slice_coder.h"

#include <algorithm>
#include <functional>

#include "bitstream/slice_header.h"
#include "deblock/deblock.h"
#include "settings/video_types.h"
#include "slice/mb_setup.h"
#include "slice/row_encoder.h"
#include "slice/rows_behind.h"

namespace h264out {
namespace {

// The filter's offset that follows from the QP: coarser quantisation needs a stronger filter.
int adaptive_offset(int qp) {
  static constexpr struct {
    uint8_t qp;
    int8_t offset;
  } kSteps[] = {{24, -6}, {26, -5}, {28, -4}, {31, -3}, {34, -2}, {39, -1}, {49, 0}, {kMaxQp, 1}};
  // Takes the first step that is not below the QP: 32 falls to the step of 34 and gives -2. The
  // last step is kMaxQp, so a higher QP would find no entry to read.
  return std::find_if(std::begin(kSteps), std::end(kSteps), [&](const auto& step) { return qp <= step.qp; })
      ->offset;
}

int8_t filter_offset(const InternalSettings& settings, int32_t offset, int qp) {
  const int adaptive = settings.AdaptiveStrength != 0 ? adaptive_offset(qp) : 0;
  // The sum is clamped in units of two, which keeps the result even and within -12 to 12. QP 32
  // with a set offset of 1 gives 2 * (-2 + 1) = -2.
  return static_cast<int8_t>(2 * std::clamp(adaptive + offset, -6, 6));
}

}  // namespace

std::shared_ptr<const SliceTools> make_slice_tools(const CodingParams& params,
                                                   std::pmr::memory_resource* memory) {
  // Object and reference count both lie in `memory`, which therefore has to outlive the last
  // pointer to the tools.
  return std::allocate_shared<SliceTools>(std::pmr::polymorphic_allocator<SliceTools>(memory), params,
                                          memory);
}

std::pmr::vector<SliceInfo> divide_picture(const CodingParams& params, std::pmr::memory_resource* memory) {
  const InternalSettings& settings = params.settings;
  const int slices = std::max(1, settings.SliceArgument);
  const int width = params.mb_map.aligned_width;
  const int unit = params.seq.mb_adaptive_frame_field_flag ? 2 : 1;  // macroblocks of a pair
  // Rows of a field have half the picture's height, and MBAFF counts rows of pairs. All of the
  // division below is in such cells; `unit` turns them into macroblocks at the end.
  const int rows = (params.mb_map.aligned_height >> params.seq.field_pic_coding) / unit;
  const int cells = rows * width;
  std::pmr::vector<SliceInfo> division(static_cast<size_t>(slices), memory);

  const bool inside_rows = video_type_has(settings.VideoType, kTypeSlicesInsideRows);
  const bool alternating = video_type_has(settings.VideoType, kTypeAlternatingSlices);
  const double exact = static_cast<double>(rows) / slices;
  const int few = rows / slices, many = few + (rows % slices != 0);
  // Exactly this many slices get `many` rows and the others `few`, which adds up to all rows.
  int long_slices = rows % slices, short_slices = slices - long_slices;
  double error = 0;
  int first = 0;
  for (int s = 0; s < slices; ++s) {
    int count = cells / slices;
    if (!inside_rows) {
      const bool odd = (s & 1) != 0;
      // `error` is how many rows the slices so far are short of their exact share. 10 rows in 3
      // slices give 3, 3 and 4: the error is 0.33 after the first and 0.67 after the second. With
      // a half, as for 17 rows in 2 slices, every second slice is long.
      const bool wants_long = alternating || exact - few == 0.5 ? odd : error > 0.5;
      // When one kind has run out, the other is taken whatever the error says, so neither count
      // drops below zero.
      const bool takes_long = long_slices > 0 && (wants_long || short_slices == 0);
      --(takes_long ? long_slices : short_slices);
      const int taken = takes_long ? many : few;
      error += exact - taken;
      count = taken * width;
    }
    // Slices that end inside rows leave a remainder: 8160 cells in 7 slices give 1165 each, and
    // 1170 for the last.
    if (s == slices - 1) count = cells - first;
    SliceInfo& slice = division[static_cast<size_t>(s)];
    slice.first_mb = first * unit;
    slice.mb_count = count * unit;
    slice.first_column = first % width;
    slice.first_row = first / width;
    // Counts rows that are covered in part. At a width of 120, a slice of 1165 cells from column
    // 85 touches (85 + 1165 + 119) / 120 = 11 rows.
    slice.rows = (slice.first_column + count + width - 1) / width;
    first += count;
  }
  return division;
}

SliceCoder::SliceCoder(const CodingParams& params, const SliceInfo& division, int index,
                       const MbRecords& records, SharedThreadPool& pool, CpuLevel level,
                       std::pmr::memory_resource* memory)
    : index_(index),
      level_(level),
      records_(records),
      pool_(pool),
      memory_(memory),
      info_(division),
      data_(memory, static_cast<size_t>(division.mb_count) * 64),
      levels_per_row_(static_cast<size_t>(params.mb_map.aligned_width) *
                      (params.seq.mb_adaptive_frame_field_flag ? 2 : 1) *
                      (params.seq.chroma_format_idc == kChroma444 ? kMbCoeffs444 : kMbCoeffs)),
      levels_(static_cast<size_t>(division.rows) * levels_per_row_, memory),
      contexts8_(memory),
      contexts16_(memory) {}

SliceCoder::~SliceCoder() = default;

// What follows the analysis of a slice, row by row: the loop filter and the entropy writer.
class SliceCoder::RowFinisher {
 public:
  RowFinisher(SliceCoder& slice, const EncoderPicture& picture, bool follow_analysis)
      : slice_(slice),
        picture_(picture),
        follow_analysis_(follow_analysis),
        last_qp_(static_cast<size_t>(slice.info_.rows), slice.memory_),
        qp_(slice.info_.qp),
        filtered_(RowsBehind::Until::kAllRows, slice.info_.rows, slice.memory_),
        written_(RowsBehind::Until::kAllAnalysed, slice.info_.rows, slice.memory_) {
    // Where a picture has several slices, it is filtered later: their rows are analysed in another order.
    const MbRecords& records = slice.records_;
    // Otherwise filter_ stays null, and analyse_rows() reports the slice as not reconstructed.
    if (follow_analysis && static_cast<size_t>(slice.info_.mb_count) == records.info.size())
      filter_ = make_deblocker({&picture, {&slice.info_, 1}, records.info, records.filter}, slice.level_,
                               slice.memory_);
  }

  // To be called by the thread that has analysed the row.
  void row_analysed(int row) {
    // Has to be stored before the row is announced, since another thread may then take it up in
    // filter_row(). The slice's QP is an assumption, because the row above may not be finished
    // yet.
    last_qp_[static_cast<size_t>(row)] = slice_.fill_filter_info(picture_, row, slice_.info_.qp, true);
    // This goes on without a filter as well, since filter_row() also corrects the QPs.
    filtered_.row_analysed(row, [this](int ready) { filter_row(ready); });
    if (follow_analysis_)
      written_.row_analysed(row, [this](int ready) { slice_.write_row(picture_, ready); });
  }

  bool has_filter() const { return filter_ != nullptr; }
  int rows_written() const { return written_.rows_done(); }

 private:
  void filter_row(int row) {
    // So far, the row was filled in as if it began with the slice's QP. If the row before ended with another
    // one, that is put right here.
    if (qp_ != slice_.info_.qp) slice_.fill_filter_info(picture_, row, qp_, false);
    // A row that sends no QP passes on the one it began with. Rows come here one at a time from
    // the top, so qp_ needs no lock of its own.
    qp_ = last_qp_[static_cast<size_t>(row)].value_or(qp_);
    if (filter_) filter_->finish_row(row);
  }

  SliceCoder& slice_;
  const EncoderPicture& picture_;
  const bool follow_analysis_;
  std::pmr::vector<std::optional<int>> last_qp_;  // that each row sends
  int qp_;                                        // in front of the next row of filter_row()
  Owned<Deblocker> filter_;
  RowsBehind filtered_, written_;
};

void SliceCoder::start(const EncoderPicture& picture) {
  const InternalSettings& settings = picture.params->settings;
  info_.type = picture.type;
  info_.qp = picture.params->seq.qpprime_y_zero_transform_bypass_flag ? 0 : picture.qp;
  // The offsets depend on info_.qp, which has to be set first.
  info_.alpha_offset = filter_offset(settings, settings.AlphaC0Offset, info_.qp);
  info_.beta_offset = filter_offset(settings, settings.BetaOffset, info_.qp);
  // analyse_rows() adds to the report, so it must begin empty for each picture.
  report_ = {};
  nal_ = slice_nal_header(picture);
}

void SliceCoder::analyse(const EncoderPicture& picture, const SliceTools& tools, bool follow_analysis) {
  start(picture);
  if (has_wide_samples(*picture.params))
    analyse_rows(picture, tools, follow_analysis, contexts16_);
  else
    analyse_rows(picture, tools, follow_analysis, contexts8_);
}

template <class Pixel>
void SliceCoder::analyse_rows(const EncoderPicture& picture, const SliceTools& tools, bool follow_analysis,
                              Contexts<Pixel>& contexts) {
  const SliceSyntax syntax = slice_syntax(picture, info_, records_.info.data());
  std::pmr::vector<RowTotals> totals(static_cast<size_t>(info_.rows), memory_);
  // The header and the writer have to be there before the wavefront starts, as the finisher may
  // write rows while others are still analysed.
  begin_writing(picture);
  RowFinisher finisher(*this, picture, follow_analysis);
  const auto code_row = [&](WavefrontRow& row) {
    Owned<SliceMbContext<Pixel>> mb = contexts.take([this] { return make_context<Pixel>(); });
    // A context may come from any earlier row or picture, so it is set up anew for each row.
    begin_picture(*mb, picture, tools, info_, index_, syntax);
    // Each row has its own element of the totals, so threads need no lock to store them.
    totals[static_cast<size_t>(row.index())] = encode_row(*mb, row, levels_of_row(row.index()));
    // Returned before the finishing work, so that another row can use the context meanwhile.
    contexts.put_back(std::move(mb));
    finisher.row_analysed(row.index());
  };
  // The wavefront counts pairs in MBAFF pictures.
  const int cells = info_.mb_count >> picture.params->seq.mb_adaptive_frame_field_flag;
  run_wavefront(pool_, {syntax.width, info_.first_column, cells}, std::ref(code_row), memory_);

  report_.reconstructed = finisher.has_filter();
  // Can be read now that no thread works on the rows. The writer stops once all rows are analysed,
  // so at least the row analysed last is left for write().
  written_rows_ = finisher.rows_written();
  for (const RowTotals& row : totals) {
    report_.bits += row.bits;
    report_.analysis.qp_sum += row.qp_sum;
    report_.analysis.min_qp = std::min(report_.analysis.min_qp, row.min_qp);
    report_.analysis.max_qp = std::max(report_.analysis.max_qp, row.max_qp);
  }
}

template <class Pixel>
Owned<SliceMbContext<Pixel>> SliceCoder::make_context() const {
  Owned<SliceMbContext<Pixel>> context = make_owned<SliceMbContext<Pixel>>(memory_);
  // Just what stays the same between pictures is set here; begin_picture() adds the rest.
  context->pixel = &pixel_kernels<Pixel>(level_);
  context->residual = &residual_kernels<Pixel>(level_);
  context->dct = &dct8x8_kernels<Pixel>(level_);
  context->records = records_;
  return context;
}

int32_t SliceCoder::first_mb_of_row(const CodingParams& params, int row) const {
  const int unit = params.seq.mb_adaptive_frame_field_flag ? 2 : 1;
  // The clamp handles slices that begin or end inside a row. At a width of 120, with 1165
  // macroblocks from address 1165 in column 85, row 0 begins at 1165, row 1 at 1200, and row 11
  // gives the end, 2330.
  const int32_t before = (row * params.mb_map.aligned_width - info_.first_column) * unit;
  return info_.first_mb + std::clamp(before, 0, info_.mb_count);
}

// A macroblock that sends no QP has that of the macroblock before it (7.4.5).
std::optional<int> SliceCoder::fill_filter_info(const EncoderPicture& picture, int slice_row, int qp,
                                                bool whole_row) {
  const CodingParams& params = *picture.params;
  const bool mbaff = params.seq.mb_adaptive_frame_field_flag;
  const int width = params.mb_map.aligned_width, row = info_.first_row + slice_row;
  const int32_t end = first_mb_of_row(params, slice_row + 1);
  std::optional<int> sent;
  // Without `whole_row` the loop ends after the first macroblock that sends a QP: from there on,
  // the values do not depend on the QP the row began with.
  for (int32_t address = first_mb_of_row(params, slice_row); address < end && (whole_row || !sent);
       ++address) {
    const MbInfo& mb = records_.info[static_cast<size_t>(address)];
    MbFilterInfo& filter = records_.filter[static_cast<size_t>(address)];
    const bool field_pair = mbaff && (mb.flags & kMbField) != 0;
    const int cell = mbaff ? address >> 1 : address, bottom = mbaff ? address & 1 : 0;
    // Only these macroblocks send a QP. It holds for those after it too, until another is sent.
    if ((mb.flags & kMbI16x16) != 0 || mb.cbp != 0) sent = qp = mb.qp;
    filter.qp = static_cast<int8_t>(qp);
    filter.qp_cb = static_cast<int8_t>(chroma_qp(picture, 0, qp));
    filter.qp_cr = static_cast<int8_t>(chroma_qp(picture, 1, qp));
    // Set 0 is for macroblocks of frames, 1 for field pictures and the top of a field pair, 2 for
    // the bottom of one.
    filter.list_set = static_cast<uint8_t>(field_pair ? 1 + bottom : picture.is_field());
    filter.x = static_cast<uint16_t>(16 * (cell - row * width));
    const int line =
        mbaff ? 32 * row + (field_pair ? bottom : 16 * bottom) : (16 * row) << picture.is_field();
    filter.y = static_cast<uint16_t>(line);
  }
  return sent;
}

void SliceCoder::begin_writing(const EncoderPicture& picture) {
  const CodingParams& params = *picture.params;
  clear_bits(data_);
  write_slice_header(data_, slice_header_fields(picture, info_), params.seq, *picture.pps, nal_);
  // The writer goes on behind the header in data_, so it is made after that.
  writer_.emplace(slice_syntax(picture, info_, records_.info.data()), data_);
}

void SliceCoder::write_row(const EncoderPicture& picture, int row) {
  const int32_t end = first_mb_of_row(*picture.params, row + 1);
  // Levels are read in the order in which encode_row() stored them. Each row starts at its own
  // place, which skips the room that the row before left unused.
  const int16_t* levels = levels_of_row(row);
  for (int32_t address = first_mb_of_row(*picture.params, row); address < end; ++address)
    levels = writer_->write_macroblock(address, levels);
}

void SliceCoder::write(const EncoderPicture& picture) {
  // Goes on where the finisher stopped; the rows must reach the writer in order.
  for (int row = written_rows_; row < info_.rows; ++row) write_row(picture, row);
  writer_->finish();
  report_.entropy = writer_->stats();
  report_.bins = writer_->cabac_bins();
}

}  // namespace h264out
