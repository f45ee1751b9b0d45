/*
 * Plans the stages that turn one picture into another. A PictureState describes the picture
 * between stages; it starts as the source, and each appended stage records the state before and
 * after it and makes the latter current. Planner::run first looks for the short way between
 * layouts that merely need repacking. Otherwise it works on planes: depth is raised and chroma
 * enlarged early, colour and luma are changed in the middle, and chroma, size and depth are
 * reduced late. The order is part of the result, since stages round.
 */
#include "csc/plan.h"

#include <algorithm>

#include "csc/pairs.h"

namespace h264out {
namespace {

void set_levels(PictureState& state, uint32_t plane) {
  ComponentState& component = state.components[plane];
  // For 10 bits the scale is 4: limited luma runs from 64 to 940 and chroma from 64 to 960, while
  // the full range is 0 to 1023. Depths below 8 would make the shift negative.
  const uint32_t scale = 1u << (component.depth - 8);
  const uint32_t white = plane != 0 && state.model == CscModel::kYcc ? 240 : 235;
  component.black = state.full_range ? 0 : 16 * scale;
  component.white = state.full_range ? (1u << component.depth) - 1 : white * scale;
}

void set_levels(PictureState& state) {
  for (uint32_t plane = 0; plane < kPlanes; plane++) set_levels(state, plane);
}

bool is_planar(const PictureState& state) {
  return csc_format_info(state.format).packing == CscPacking::kPlanar;
}

bool has_full_chroma(const PictureState& state) {
  return std::ranges::all_of(state.components, [](const ComponentState& c) { return c.v == 1 && c.h == 1; });
}

bool is_sampled_squarely(const PictureState& state) {
  // 4:2:0 passes with 2 by 2 pixels per chroma sample, 4:2:2 fails with 1 by 2.
  return std::ranges::all_of(state.components, [](const ComponentState& c) { return c.v == c.h; });
}

// The planar layout with these planes, if they were of this colour model.
CscFormat planar_format(const PictureState& state, CscModel model) {
  const auto& [luma, chroma, other] = state.components;
  for (uint32_t i = 0; i < kCscFormatCount; i++) {
    const CscFormatInfo& info = csc_format_info(static_cast<CscFormat>(i));
    const auto fits = [&](const ComponentState& c, uint32_t v, uint32_t h) {
      return c.v == v && c.h == h && c.depth == info.depth;
    };
    // All three planes must agree in depth. Once luma has gone from 8 to 10 bits and chroma
    // hasn't, nothing fits and the result is kNone. Width and height play no part.
    if (info.packing == CscPacking::kPlanar && info.model == model && fits(luma, 1, info.luma_h) &&
        fits(chroma, info.chroma_v, info.chroma_h) && fits(other, info.chroma_v, info.chroma_h)) {
      return static_cast<CscFormat>(i);
    }
  }
  return CscFormat::kNone;
}

// Plans one conversion and is used up by it, as run() moves current_ and fields_ along. It holds
// references to the plan and the options, which must outlive it.
class Planner {
 public:
  Planner(Plan& plan, const CscFrame& destination, const CscFrame& source, const CscOptions& options)
      : plan_(plan),
        options_(options),
        source_(state_of(source)),
        target_(state_of(destination)),
        current_(source_),
        changes_standard_(source_.model == target_.model && source_.model != CscModel::kXyz &&
                          source.colour != destination.colour) {
    // A mode that asks for deinterlacing takes precedence over the flags of the source. Otherwise
    // a source without the progressive flag has its fields filtered apart.
    fields_.fill(options.chroma_v_mode == kCscFieldsBlended    ? Fields::kBlended
                 : options.chroma_v_mode == kCscFieldsEvenRows ? Fields::kEvenKept
                 : options.chroma_v_mode == kCscFieldsOddRows  ? Fields::kOddKept
                 : (source.flags & kCscFrameProgressive) == 0  ? Fields::kApart
                                                               : Fields::kTogether);
  }

  CscResult run();

 private:
  bool adjusts_luma() const { return options_.luma_offset != 0 || options_.sharpen != 0; }
  bool is_repacking() const;
  void repack();
  void convert_to_planar(CscModel model);
  void change_depth_and_range();
  void resample_chroma(bool enlarge);
  void deinterlace();
  void resize();
  void swap_fields();

  void emit(StageKind kind, uint32_t plane, const PictureState& after) {
    const bool vertical = kind == StageKind::kChromaV || kind == StageKind::kScaleV;
    // The stage must be appended before current_ moves on, as current_ is its state before.
    // Callers may pass current_ itself as `after` when a stage changes samples but not their
    // description.
    plan_.push_back(
        {kind, static_cast<uint8_t>(plane), vertical ? fields_[plane] : Fields::kTogether, current_, after});
    current_ = after;
  }
  // Changes one plane of a planar picture.
  template <typename Change>
  void emit_for_plane(StageKind kind, uint32_t plane, Change change) {
    PictureState after = current_;
    change(after);
    // While the planes differ from each other this gives kNone; the format returns when the last
    // plane has followed.
    after.format = planar_format(after, after.model);
    emit(kind, plane, after);
  }

  Plan& plan_;
  const CscOptions& options_;
  const PictureState source_;
  const PictureState target_;
  PictureState current_;
  const bool changes_standard_;
  std::array<Fields, kPlanes> fields_;  // of the next vertical filter of each plane
};

// True if samples only change places, from one packed layout to another.
bool Planner::is_repacking() const {
  // Depth is left out of the comparison, so that kY216 can be repacked as kY210.
  const auto same = [](const ComponentState& a, const ComponentState& b) {
    return a.width == b.width && a.height == b.height && a.v == b.v && a.h == b.h;
  };
  const bool same_format = source_.format == target_.format;
  // Semi-planar layouts count here too. A wish for deinterlacing rules repacking out, because
  // samples would change.
  return !is_planar(source_) && !is_planar(target_) && !changes_standard_ && !adjusts_luma() &&
         options_.chroma_v_mode == kCscFieldsKept && source_.full_range == target_.full_range &&
         std::ranges::equal(source_.components, target_.components, same) &&
         (same_format || is_direct_pair(source_.format, target_.format));
}

void Planner::repack() {
  swap_fields();
  // Equal layouts, and those that are the same in memory, need no stage. Without a swap of fields
  // the plan then stays empty.
  if (source_.format != target_.format && !is_same_memory(source_.format, target_.format)) {
    emit(StageKind::kConvert, 0, target_);
  }
}

// Converts to a planar layout of `model` if there is a direct way, else to one of the present model.
void Planner::convert_to_planar(CscModel model) {
  PictureState after = current_;
  after.format = planar_format(current_, model);
  // If no planar layout of `model` fits, the format is kNone, which is_direct_pair refuses, so the
  // fallback covers that case too.
  if (!is_direct_pair(current_.format, after.format)) after.format = planar_format(current_, current_.model);
  after.model = csc_format_info(after.format).model;
  // The levels depend on the model: in limited range the white of planes 1 and 2 is 240 for Y'CbCr
  // of 8 bits but 235 for RGB.
  set_levels(after);
  emit(StageKind::kConvert, 0, after);
}

void Planner::change_depth_and_range() {
  // The range is set for the whole picture at once, but black and white stay with each component
  // until its own stage. The state before a stage therefore still has the old levels of its plane.
  current_.full_range = target_.full_range;
  for (uint32_t plane = 0; plane < kPlanes; plane++) {
    emit_for_plane(StageKind::kChangeRange, plane, [&](PictureState& after) {
      after.components[plane].depth = target_.components[plane].depth;
      set_levels(after, plane);
    });
  }
}

void Planner::resample_chroma(bool enlarge) {
  // Colours can only be computed where each pixel has all components.
  const bool fully = enlarge && ((changes_standard_ && !has_full_chroma(source_)) ||
                                 (options_.square_chroma && !is_sampled_squarely(source_)));
  const auto resample = [&](StageKind kind, uint8_t ComponentState::*sampling) {
    for (uint32_t plane = 0; plane < kPlanes; plane++) {
      const uint8_t wanted = fully ? 1 : target_.components[plane].*sampling;
      const uint8_t present = current_.components[plane].*sampling;
      // The first call handles what gets finer, the second what gets coarser. From 4:1:1 to 4:2:0,
      // chroma_h goes from 4 to 2 in the first call and chroma_v from 1 to 2 in the second.
      if (enlarge ? present <= wanted : present >= wanted) continue;
      emit_for_plane(kind, plane, [&](PictureState& after) { after.components[plane].*sampling = wanted; });
      // This filter has deinterlaced the plane, so later vertical filters must treat it as
      // progressive. With kCscFieldsKept the fields stay apart for those as well.
      if (kind == StageKind::kChromaV && options_.chroma_v_mode != kCscFieldsKept)
        fields_[plane] = Fields::kTogether;
    }
  };
  resample(StageKind::kChromaV, &ComponentState::v);
  resample(StageKind::kChromaH, &ComponentState::h);
}

// Deinterlaces the planes that were not resampled: vertical resampling does it on its way.
void Planner::deinterlace() {
  for (uint32_t plane = 0; plane < kPlanes; plane++) {
    if (fields_[plane] == Fields::kTogether) continue;
    // Luma passes through here too, despite the name of the stage, since resample_chroma leaves
    // its rows alone. The state doesn't change.
    emit(StageKind::kChromaV, plane, current_);
    fields_[plane] = Fields::kTogether;
  }
}

void Planner::resize() {
  const auto scale = [&](StageKind kind, uint32_t ComponentState::*size) {
    for (uint32_t plane = 0; plane < kPlanes; plane++) {
      const uint32_t wanted = target_.components[plane].*size;
      if (current_.components[plane].*size == wanted) continue;
      emit_for_plane(kind, plane, [&](PictureState& after) { after.components[plane].*size = wanted; });
    }
  };
  // The order is that with fewer samples in between.
  const bool vertical_first = target_.components[0].height < source_.components[0].height;
  // From 1000x800 to 2000x400, going vertical first leaves 400000 samples in between, where
  // horizontal first would make 1600000. Luma decides for all planes.
  if (vertical_first) scale(StageKind::kScaleV, &ComponentState::height);
  scale(StageKind::kScaleH, &ComponentState::width);
  if (!vertical_first) scale(StageKind::kScaleV, &ComponentState::height);
}

void Planner::swap_fields() {
  if ((options_.option_bits & kCscOptionFieldSwap) == 0) return;
  // The count follows the present layout: a packed picture that is being repacked has one plane to
  // swap.
  for (uint32_t plane = 0; plane < current_.planes(); plane++) {
    emit(StageKind::kSwapFields, plane, current_);
  }
}

CscResult Planner::run() {
  if (is_repacking()) {
    repack();
    return CscResult::kOk;
  }
  const uint8_t target_depth = target_.components[0].depth;
  // CIE XYZ codes are not linear, and have no limited range. So the range can only change in the other model,
  // and their depth can only be raised once they are decoded.
  const bool changes_range = source_.full_range != target_.full_range;
  const bool range_before_xyz = changes_range && target_.model == CscModel::kXyz;
  const bool range_behind_xyz = source_.model == CscModel::kXyz && target_.model != CscModel::kXyz &&
                                (changes_range || source_.components[0].depth < target_depth);
  // Luma can be adjusted in Y'CbCr alone, and a change of range on the way to XYZ must happen in
  // the source's model. If neither applies, the first conversion heads straight for the target's
  // model.
  const CscModel first_model = adjusts_luma()     ? CscModel::kYcc
                               : range_before_xyz ? source_.model
                                                  : target_.model;
  if (!is_planar(source_) || range_behind_xyz) convert_to_planar(first_model);
  // A packed layout may only have a way to its planar twin.
  if (range_behind_xyz && current_.model == CscModel::kXyz) convert_to_planar(first_model);
  // A greater depth is taken on before filtering, and a smaller one waits until the end, so the
  // stages between work with the finer samples. A new range comes along with the depth; alone it
  // waits too, unless the target is XYZ.
  if (current_.components[0].depth < target_depth || range_before_xyz) change_depth_and_range();
  resample_chroma(true);
  // Needs the enlarged chroma of the step before.
  if (changes_standard_) emit(StageKind::kChangeStandard, 0, current_);
  // Offset and sharpening treat plane 0 as luma. On kNoPlan the plan may already hold stages, so
  // it must not be run.
  if (adjusts_luma() && current_.model != CscModel::kYcc) return CscResult::kNoPlan;
  if (options_.luma_offset != 0) emit(StageKind::kOffset, 0, current_);
  if (options_.sharpen != 0) emit(StageKind::kSharpen, 0, current_);
  // A packed target with a direct way is left to the last stage, which then changes model and
  // layout in one go.
  if (current_.model != target_.model &&
      (is_planar(target_) || !is_direct_pair(current_.format, target_.format))) {
    convert_to_planar(target_.model);
  }
  // Chroma is made coarser after the colours are done, as they need it at full resolution.
  resample_chroma(false);
  if (options_.chroma_v_mode != kCscFieldsKept) deinterlace();
  resize();
  swap_fields();
  if (current_.components[0].depth != target_depth || current_.full_range != target_.full_range) {
    change_depth_and_range();
  }
  // For a planar target the work on single planes may have reached its layout already.
  if (current_.format == target_.format) return CscResult::kOk;
  if (!is_direct_pair(current_.format, target_.format)) return CscResult::kNoPlan;
  emit(StageKind::kConvert, 0, target_);
  return CscResult::kOk;
}

}  // namespace

// A picture has no format while its planes are changed one after the other; it is planar then.
uint32_t PictureState::planes() const {
  return format != CscFormat::kNone ? csc_format_info(format).planes() : kPlanes;
}

size_t PictureState::row_bytes(uint32_t plane) const {
  const ComponentState& component = components[plane];
  if (format != CscFormat::kNone) return csc_format_info(format).row_bytes(plane, component.width);
  return component.samples() * (component.has_words() ? size_t{2} : size_t{1});
}

PictureState state_of(const CscFrame& frame) {
  const CscFormatInfo& info = csc_format_info(frame.format);
  PictureState state{info.model, frame.format, (frame.flags & kCscFrameFullRange) != 0, {}};
  state.components[0] = {frame.width, frame.height, 1, info.luma_h, info.depth};
  // Chroma keeps the size of the picture in pixels; that it has fewer samples follows from v and
  // h. Resizing can thus give all planes the same target size.
  state.components[1] =
      state.components[2] = {frame.width, frame.height, info.chroma_v, info.chroma_h, info.depth};
  set_levels(state);
  return state;
}

bool is_for_chroma_alone(const PlannedStage& planned) {
  const auto is_semi_planar = [](const PictureState& picture) {
    return csc_format_info(picture.format).packing == CscPacking::kSemiPlanar;
  };
  // Luma lies alike in a semi-planar layout and its planar partner, so the stage has nothing to
  // convert there.
  return planned.kind == StageKind::kConvert &&
         (is_semi_planar(planned.before) || is_semi_planar(planned.after));
}

PlaneSpan planes_of(const PlannedStage& planned, const PictureState& picture) {
  if (planned.kind != StageKind::kConvert && planned.kind != StageKind::kChangeStandard) {
    return {planned.plane, planned.plane + 1u};
  }
  // From kNV12 to kI420 this gives plane 1 alone for the source and planes 1 and 2 for the
  // destination.
  return {is_for_chroma_alone(planned) ? 1u : 0u, picture.planes()};
}

CscFormat planar_twin(CscFormat format) {
  // The size stays at its default, since planar_format looks at sampling and depth alone.
  CscFrame frame;
  frame.format = format;
  const PictureState state = state_of(frame);
  return planar_format(state, state.model);
}

CscResult plan_stages(Plan& plan, const CscFrame& destination, const CscFrame& source,
                      const CscOptions& options) {
  CscFrame from = source;
  const auto is_xyz = [](const CscFrame& frame) {
    return csc_format_info(frame.format).model == CscModel::kXyz;
  };
  // XYZ has no limited range, so differing flags mean nothing between two such frames. Taking over
  // the destination's flag keeps the planner from adding a change of range.
  if (is_xyz(source) && is_xyz(destination))
    from.flags = (source.flags & ~kCscFrameFullRange) | (destination.flags & kCscFrameFullRange);
  return Planner(plan, destination, from, options).run();
}

}  // namespace h264out
