/*
 * Builds the working stages of a conversion from their planned descriptions and makes output rows
 * one at a time. For an output row, a stage first names the input rows it needs, then receives
 * them in that order and hands them to a kernel or copies them. What does not depend on the row,
 * such as filter taps and widths, is worked out when the stage is built. Making a row changes
 * nothing in the stage: it writes only to the output and scratch memory of the caller.
 */
#include "csc/stages.h"

#include <algorithm>
#include <cstring>

#include "csc/conversion.h"
#include "csc/range.h"

namespace h264out {
namespace {

class Convert final : public Stage {
 public:
  Convert(std::span<const PlaneRef> planes, const Conversion& conversion, int32_t width)
      : Stage(planes), conversion_(conversion), width_(width) {}

  void make_row(const CscKernels& kernels, int32_t, uint8_t* const to[3],
                const uint8_t* const from[kMostInputs], uint8_t*) const override {
    kernels.convert(conversion_, to, from, width_);
  }

 private:
  Conversion conversion_;
  int32_t width_;
};

FilterRounding rounding_of(const FilterDesign& design, const ComponentState& after) {
  return {design.shift, static_cast<int32_t>(after.black), static_cast<int32_t>(after.white)};
}

FilterCycle cycle_of(const FilterDesign& design, const ComponentState& after) {
  return {design.phases.data(), static_cast<int32_t>(design.phases.size()), design.step,
          rounding_of(design, after)};
}

// Filters columns, of the whole picture or of its fields.
class FilterColumns final : public Stage {
 public:
  // Rows of the plane from `first` (0, or less if there are more above the picture) to before `end` exist.
  // `bottom` is for the bottom field, where the fields are filtered apart.
  FilterColumns(std::span<const PlaneRef> planes, FilterDesign design, FilterDesign bottom,
                const ComponentState& after, Fields fields, int32_t first, int32_t end)
      : Stage(planes),
        design_(std::move(design)),
        bottom_design_(std::move(bottom)),
        cycles_{cycle_of(design_, after), cycle_of(bottom_design_, after)},
        width_(static_cast<int32_t>(after.samples())),
        deep_(after.has_words()),
        fields_(fields),
        first_(first),
        end_(end) {}

  // Counts rows within the set that the filter may read, then turns the result back into rows of
  // the plane. make_row must pick the same cycle and phase, or the taps would meet the wrong rows.
  int32_t inputs(int32_t row, RowRef* rows) const override {
    const int32_t distance = fields_ == Fields::kTogether || fields_ == Fields::kBlended ? 1 : 2;
    // Under kApart, output row 5 reads odd rows and row 4 even ones. Where one field is kept,
    // output rows of either parity read that field.
    const int32_t field = fields_ == Fields::kApart ? row % 2 : fields_ == Fields::kOddKept ? 1 : 0;
    const int32_t parity = std::min(field, end_ - 1);  // a single row is in no odd field
    // With 5 rows taken by field, the even ones end at index (4 - 0) / 2 = 2, which is row 4, and
    // the odd ones at (4 - 1) / 2 = 1, which is row 3.
    const int32_t last = (end_ - 1 - parity) / distance;
    const FilterCycle& cycle = cycle_of_row(row);
    const int32_t number = row_in_cycles(row);
    // Each whole cycle of phases moves on by step input rows. With 3 phases and a step of 2,
    // output row 7 is past two cycles and starts at 7 / 3 * 2 = 4, plus the first of phase 1.
    const int32_t top = number / cycle.phases * cycle.step + cycle.taps[number % cycle.phases].first;
    // first_ is zero or negative and division truncates towards zero, so the lower bound stays
    // among rows that exist: -3 / 2 is -1, which is row -2 for even rows and -1 for odd ones.
    for (int32_t i = 0; i < kMostInputs; i++) {
      // The first and the last row are repeated beyond the picture.
      const int32_t nearest = std::clamp(top + i, first_ / distance, last);
      rows[i] = {first_plane(), nearest * distance + parity};
    }
    return kMostInputs;
  }

  void make_row(const CscKernels& kernels, int32_t row, uint8_t* const to[3],
                const uint8_t* const from[kMostInputs], uint8_t*) const override {
    const FilterCycle& cycle = cycle_of_row(row);
    kernels.filter_columns[deep_](cycle, row_in_cycles(row) % cycle.phases, to[0], from, width_);
  }

 private:
  // Each field has cycles of its own.
  const FilterCycle& cycle_of_row(int32_t row) const {
    return cycles_[fields_ == Fields::kApart ? row % 2 : 0];
  }
  int32_t row_in_cycles(int32_t row) const { return fields_ == Fields::kApart ? row / 2 : row; }

  // Both designs must be declared before cycles_, which is initialized after them and points into
  // their phases. They must not change while the stage lives.
  const FilterDesign design_;
  const FilterDesign bottom_design_;
  const std::array<FilterCycle, 2> cycles_;
  const int32_t width_;
  const bool deep_;
  const Fields fields_;
  const int32_t first_;
  const int32_t end_;
};

class FilterRows final : public Stage {
 public:
  FilterRows(std::span<const PlaneRef> planes, const FilterDesign& design, const ComponentState& before,
             const ComponentState& after, std::pmr::memory_resource* memory)
      : Stage(planes),
        first_(memory),
        even_taps_(memory),
        odd_taps_(memory),
        from_width_(static_cast<int32_t>(before.samples())),
        to_width_(static_cast<int32_t>(after.samples())),
        deep_(after.has_words()) {
    const auto phases = static_cast<int32_t>(design.phases.size());
    first_.reserve(to_width_);
    even_taps_.reserve(2 * static_cast<size_t>(to_width_));
    odd_taps_.reserve(2 * static_cast<size_t>(to_width_));
    for (int32_t x = 0; x < to_width_; x++) {
      const auto& [first, taps] = design.phases[x % phases];
      // The same arithmetic as for columns, worked out once for each output sample. The result is
      // not clamped to the row here, unlike in FilterColumns.
      first_.push_back(x / phases * design.step + first);
      // Each table gets two taps per output sample, so the entries of sample x begin at 2 * x in
      // both.
      even_taps_.insert(even_taps_.end(), {taps[0], taps[2]});
      odd_taps_.insert(odd_taps_.end(), {taps[1], taps[3]});
    }
    // These are bare pointers into the three tables, which must not grow or be replaced from here
    // on.
    filter_ = {first_.data(), even_taps_.data(), odd_taps_.data(), rounding_of(design, after)};
  }

  void make_row(const CscKernels& kernels, int32_t, uint8_t* const to[3],
                const uint8_t* const from[kMostInputs], uint8_t* scratch) const override {
    kernels.filter_row[deep_](filter_, to[0], to_width_, from[0], from_width_, scratch);
  }
  size_t scratch_size() const override {
    return sizeof(uint16_t) * (from_width_ + 2 * size_t{kFilterMargin});
  }

 private:
  std::pmr::vector<int32_t> first_;
  std::pmr::vector<int16_t> even_taps_;
  std::pmr::vector<int16_t> odd_taps_;
  RowFilter filter_;
  const int32_t from_width_;
  const int32_t to_width_;
  const bool deep_;
};

class ChangeRange final : public Stage {
 public:
  ChangeRange(std::span<const PlaneRef> planes, const ComponentState& before, const ComponentState& after)
      : Stage(planes),
        change_(range_change(before, after)),
        width_(static_cast<int32_t>(after.samples())),
        from_deep_(before.has_words()),
        to_deep_(after.has_words()) {}

  void make_row(const CscKernels& kernels, int32_t, uint8_t* const to[3],
                const uint8_t* const from[kMostInputs], uint8_t*) const override {
    kernels.change_range[from_deep_][to_deep_](change_, to[0], from[0], width_);
  }

 private:
  // From bytes of 0 to 255 to bytes of 16 to 235, the ratio is 220 / 256, which gives gain 220,
  // shift 8 and rounding 108. White becomes (255 * 220 + 108) >> 8 = 219, and 16 more make 235.
  const RangeChange change_;
  const int32_t width_;
  const bool from_deep_;
  const bool to_deep_;
};

class AddOffset final : public Stage {
 public:
  AddOffset(std::span<const PlaneRef> planes, const ComponentState& luma, int32_t percent)
      : Stage(planes),
        offset_(luma.largest_code() / 2 * std::clamp(percent, -100, 100) / 100),
        largest_(luma.largest_code()),
        width_(static_cast<int32_t>(luma.samples())),
        deep_(luma.has_words()) {}

  void make_row(const CscKernels& kernels, int32_t, uint8_t* const to[3],
                const uint8_t* const from[kMostInputs], uint8_t*) const override {
    kernels.add[deep_](offset_, largest_, to[0], from[0], width_);
  }

 private:
  // The percentage is taken of half the largest code: for 8 bits and 50 percent, 255 / 2 = 127 and
  // 127 * 50 / 100 = 63. Truncation towards zero makes -50 percent give -63.
  const int32_t offset_;
  const int32_t largest_;
  const int32_t width_;
  const bool deep_;
};

// Softening has a third of the strength of sharpening.
int32_t sharpening_gain(int32_t strength) {
  const int32_t limited = std::clamp(strength, -100, 100);
  // Strength 100 gives (32 * 300 + 50) / 100 = 96. The 50 rounds positive gains to the nearest:
  // strength 10 gives 1010 / 100 = 10 for 9.6.
  return (32 * (limited > 0 ? 3 * limited : limited) + 50) / 100;
}

class Sharpen final : public Stage {
 public:
  Sharpen(std::span<const PlaneRef> planes, const ComponentState& luma, int32_t strength)
      : Stage(planes),
        gain_(sharpening_gain(strength)),
        largest_(luma.largest_code()),
        width_(static_cast<int32_t>(luma.samples())),
        rows_(static_cast<int32_t>(luma.rows())),
        deep_(luma.has_words()) {}

  int32_t inputs(int32_t row, RowRef* rows) const override {
    // Rows are held inside the picture, so row 0 reads rows 0, 0 and 1, and the last row reads
    // itself twice.
    for (int32_t i = 0; i < 3; i++) rows[i] = {first_plane(), std::clamp(row - 1 + i, 0, rows_ - 1)};
    return 3;
  }
  void make_row(const CscKernels& kernels, int32_t, uint8_t* const to[3],
                const uint8_t* const from[kMostInputs], uint8_t* scratch) const override {
    // The scratch memory is used as 32-bit integers, so the caller must align it for them.
    kernels.sharpen[deep_](gain_, largest_, to[0], from, width_, reinterpret_cast<int32_t*>(scratch));
  }
  size_t scratch_size() const override { return sizeof(int32_t) * (width_ + size_t{2}); }

 private:
  const int32_t gain_;
  const int32_t largest_;
  const int32_t width_;
  const int32_t rows_;
  const bool deep_;
};

// Copies a plane of any layout. With `swap_fields`, rows 2k and 2k + 1 change places.
class CopyRows final : public Stage {
 public:
  CopyRows(std::span<const PlaneRef> planes, const PictureState& picture, uint32_t plane, bool swap_fields)
      : Stage(planes), swap_fields_(swap_fields) {
    const ComponentState& component = picture.components[plane];
    bytes_ = picture.row_bytes(plane);
    rows_ = static_cast<int32_t>(component.rows());
    // Readers rely on samples that keep to the depth of their plane, but a host may have left anything in the
    // upper bits of its words.
    const bool planar =
        picture.format == CscFormat::kNone || csc_format_info(picture.format).packing == CscPacking::kPlanar;
    // For planar samples of 10 bits this is 1023. It stays 0 for bytes and for layouts that are
    // not planar, and make_row then copies the row unchanged.
    if (planar && component.has_words()) largest_ = component.largest_code();
  }

  int32_t inputs(int32_t row, RowRef* rows) const override {
    // Flipping the lowest bit pairs row 0 with 1 and row 4 with 5. The last row of an odd height
    // has no partner: with 5 rows, row 4 stays in place.
    const int32_t partner = row ^ 1;
    rows[0] = {first_plane(), swap_fields_ && partner < rows_ ? partner : row};
    return 1;
  }
  void make_row(const CscKernels& kernels, int32_t, uint8_t* const to[3],
                const uint8_t* const from[kMostInputs], uint8_t*) const override {
    if (largest_ != 0) {
      kernels.copy_words(largest_, to[0], from[0], static_cast<int32_t>(bytes_ / 2));
    } else {
      std::memcpy(to[0], from[0], bytes_);
    }
  }

 private:
  const bool swap_fields_;
  size_t bytes_;
  int32_t rows_;
  int32_t largest_ = 0;
};

}  // namespace

// The references are copied, so the span need only last for this call. make_copy relies on that,
// as its span covers its own parameter.
Stage::Stage(std::span<const PlaneRef> planes) : plane_count_(static_cast<int32_t>(planes.size())) {
  std::ranges::copy(planes, planes_.begin());
}

int32_t Stage::inputs(int32_t row, RowRef* rows) const {
  for (int32_t i = 0; i < plane_count_; i++) rows[i] = {planes_[i], row};
  return plane_count_;
}

Owned<Stage> StageMaker::make(const PlannedStage& planned, std::span<const PlaneRef> planes) {
  const ComponentState& before = planned.before.components[planned.plane];
  const ComponentState& after = planned.after.components[planned.plane];
  switch (planned.kind) {
    case StageKind::kConvert:
    case StageKind::kChangeStandard:
      return make_conversion(planned, planes);
    case StageKind::kOffset:
      return make_owned<AddOffset>(memory_, planes, after, options_.luma_offset);
    case StageKind::kSharpen:
      return make_owned<Sharpen>(memory_, planes, after, options_.sharpen);
    case StageKind::kChromaV:
    case StageKind::kScaleV:
      return make_column_filter(planned, planes);
    case StageKind::kChromaH:
    case StageKind::kScaleH:
      return make_row_filter(planned, planes);
    case StageKind::kChangeRange:
      return make_owned<ChangeRange>(memory_, planes, before, after);
    case StageKind::kSwapFields:
      return make_owned<CopyRows>(memory_, planes, planned.after, uint32_t{planned.plane}, true);
  }
  return nullptr;
}

Owned<Stage> StageMaker::make_copy(const PictureState& picture, PlaneRef plane) {
  return make_owned<CopyRows>(memory_, std::span(&plane, 1), picture, uint32_t{plane.plane}, false);
}

Owned<Stage> StageMaker::make_conversion(const PlannedStage& planned, std::span<const PlaneRef> planes) {
  const ConversionMaker maker{source_.colour, destination_.colour, options_, tables_};
  // A conversion of chroma alone runs over the samples of a chroma plane: for a picture 1920
  // pixels wide with h = 2, that is 960 rather than 1920.
  const ComponentState& counted = planned.after.components[is_for_chroma_alone(planned) ? 1 : 0];
  return make_owned<Convert>(memory_, planes, maker.make(planned), static_cast<int32_t>(counted.samples()));
}

Owned<Stage> StageMaker::make_column_filter(const PlannedStage& planned, std::span<const PlaneRef> planes) {
  const ComponentState& before = planned.before.components[planned.plane];
  const ComponentState& after = planned.after.components[planned.plane];
  const FilterCurve curve =
      planned.fields == Fields::kBlended ? blending_curve : resizing_curve(options_.filter);
  const bool resizes = planned.kind == StageKind::kScaleV;
  const bool deep = !resizes && after.has_words();
  const bool keeps_positions = !resizes && (options_.option_bits & kCscOptionKeepPositions) != 0;
  // For a change of sampling, the ratio of row counts is the inverse of that of pixels per sample:
  // going from v = 2 to v = 1 gives from = 1 and to = 2, two output rows for one input row.
  const uint32_t from = resizes ? before.rows() : after.v;
  const uint32_t to = resizes ? after.rows() : before.v;
  FilterDesign design(memory_), bottom_design(memory_);
  // Rows of the two fields lie at different heights, so each field gets its own design. If a
  // change of sampling has to keep positions, design_resampling makes one design for both fields
  // instead.
  if (planned.fields == Fields::kApart && !keeps_positions) {
    design_resizing(design, from, to, ResizedRows::kTopField, curve, deep);
    design_resizing(bottom_design, from, to, ResizedRows::kBottomField, curve, deep);
  } else if (resizes) {
    design_resizing(design, from, to, ResizedRows::kAll, curve, deep);
  } else if (planned.fields == Fields::kEvenKept || planned.fields == Fields::kOddKept) {
    design_from_field(design, before.v, after.v, planned.fields == Fields::kOddKept, curve, deep);
  } else {
    design_resampling(design, planned, before.v, after.v, &CscSiting::vertical, curve);
  }
  // Under kApart, FilterColumns reads the second design for odd rows, so it must have phases. The
  // copy has to be made before design is moved from below.
  if (bottom_design.phases.empty()) bottom_design = design;
  const bool from_source = planes[0].stage == PlaneRef::kSource;
  // Extra rows are counted only if the filter reads the source directly. They are given in rows of
  // the picture: 4 above it are 2 rows of a plane with v = 2.
  const auto above = static_cast<int32_t>(from_source ? source_.extra_top / before.v : 0);
  const auto below = static_cast<int32_t>(from_source ? source_.extra_bottom / before.v : 0);
  return make_owned<FilterColumns>(memory_, planes, std::move(design), std::move(bottom_design), after,
                                   planned.fields, -above, static_cast<int32_t>(before.rows()) + below);
}

Owned<Stage> StageMaker::make_row_filter(const PlannedStage& planned, std::span<const PlaneRef> planes) {
  const ComponentState& before = planned.before.components[planned.plane];
  const ComponentState& after = planned.after.components[planned.plane];
  const FilterCurve curve = resizing_curve(options_.filter);
  FilterDesign design(memory_);
  const uint32_t from = before.samples(), to = after.samples();
  // Only exact twofold and fourfold changes of width are designed as a change of sampling: 1920 to
  // 960 is one, while 1920 to 1280 or 640 goes to design_resizing.
  const auto is_multiple = [](uint32_t large, uint32_t small) {
    return large == 2 * small || large == 4 * small;
  };
  if (planned.kind == StageKind::kChromaH) {
    design_resampling(design, planned, before.h, after.h, &CscSiting::horizontal, curve);
  } else if (is_multiple(from, to)) {
    design_resampling(design, planned, 1, from / to, &CscSiting::horizontal, curve);
  } else if (is_multiple(to, from)) {
    design_resampling(design, planned, to / from, 1, &CscSiting::horizontal, curve);
  } else {
    design_resizing(design, from, to, ResizedRows::kAll, curve, false);
  }
  return make_owned<FilterRows>(memory_, planes, design, before, after, memory_);
}

void StageMaker::design_resampling(FilterDesign& design, const PlannedStage& planned, uint32_t from,
                                   uint32_t to, float CscSiting::*direction, FilterCurve curve) const {
  // Both numbers are pixels per sample, so the larger one first means more samples afterwards: 2
  // to 1 enlarges by 2, and 1 to 4 shrinks by 4. Equal numbers count as enlarging by 1, the case
  // where only fields are filtered.
  const bool enlarges = from >= to;
  const auto ratio = static_cast<int32_t>(enlarges ? from / to : to / from);
  float offset = enlarges ? centred_enlarging(ratio) : kCentredShrinking;
  if ((options_.option_bits & kCscOptionKeepPositions) != 0) {
    // Only planes 1 and 2 of a kYcc picture use the chroma positions. In other models, all planes
    // take the positions at index 0.
    const bool chroma = planned.plane != 0 && planned.after.model == CscModel::kYcc;
    offset = static_cast<float>(ratio) * destination_.sample_pos[chroma].*direction -
             source_.sample_pos[chroma].*direction;
  }
  const bool deep = planned.after.components[planned.plane].has_words();
  (enlarges ? design_enlarging : design_shrinking)(design, ratio, offset, curve, deep);
}

}  // namespace h264out
