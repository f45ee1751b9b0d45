/*
 * Lends frame buffers to pictures and keeps the frames that later pictures may refer to. A picture
 * takes its buffer first, then prepare_picture records its identity there, builds its reference
 * lists and decides which earlier frame it drops. Only store_picture carries that out, so the
 * lists are built from the references as they were before. Frames wait in free_ until they are
 * lent, and reference frames stand in references_ in the order they were stored, oldest first. A
 * frame returns to free_ when neither it nor one of its fields is held.
 */
#include "picture/dpb.h"

#include <algorithm>
#include <array>

#include "bitstream/slice_header.h"
#include "h264/reference_syntax.h"
#include "picture/ref_lists.h"

namespace h264out {
namespace {

bool uses_weights(const CodingParams& params) {
  return params.settings.WeightedPred != 0 || params.settings.WeightedBiPred != 0;
}

size_t sample_size(const CodingParams& params) {
  return has_wide_samples(params) ? 2 : 1;
}

// Returns the first visible sample. Where fields are coded, the margin above is twice as high, so that each
// field has its own.
void* first_sample(uint8_t* plane, const PlaneGeometry& geometry, const CodingParams& params) {
  const ptrdiff_t rows = ptrdiff_t{geometry.margin} << !params.seq.frame_mbs_only_flag;
  // Stride and margin count samples, so the offset becomes bytes only here.
  return plane + (rows * geometry.stride + geometry.margin) * static_cast<ptrdiff_t>(sample_size(params));
}

// The number of entries of each list that the macroblocks of a picture may refer to.
using ActiveCounts = std::array<int, 2>;
ActiveCounts active_counts(const EncoderPicture& picture) {
  const InternalSettings& settings = picture.params->settings;
  const ActiveCounts defaults = {picture.pps->num_ref_idx_l0_default_active_minus1 + 1,
                                 picture.pps->num_ref_idx_l1_default_active_minus1 + 1};
  // P pictures use what the parameter set says. With ConstrainedME, the lists of other types are
  // cut to one entry in a frame, and to two, the fields of one frame, in a field.
  if (picture.type == kPictureP || settings.ConstrainedME == 0) return defaults;
  if (!picture.is_field()) return {1, 1};
  const bool second_of_plain_b = picture.type == kPictureB && !picture.is(kPicFirstField);
  // The second field swaps the counts: {2, 1} becomes {1, 2}. Any other combination is just
  // capped, so {3, 1} becomes {2, 1}.
  if (second_of_plain_b && settings.BFramesCount == 2 && defaults == ActiveCounts{2, 1}) return {1, 2};
  return {std::min(defaults[0], 2), std::min(defaults[1], 2)};
}

// Makes the picture mark an earlier frame, whose frame_num is lower by `age`, as unused for reference: as a
// whole, or both of its fields.
void drop_reference(EncoderPicture& picture, uint32_t age) {
  picture.adaptive_marking = true;
  // The value is the difference of picture numbers less one. Fields count double: an age of 3
  // gives 2 for a frame, but 6 for the field of opposite parity and 5 for that of the same parity.
  // The opposite field goes first.
  picture.marking[0] = {kDropShortTerm, picture.is_field() ? 2 * age : age - 1};
  if (picture.is_field()) picture.marking[1] = {kDropShortTerm, 2 * age - 1};
}

}  // namespace

// Three views share one set of planes: the frame, and its two fields, of which the second starts a
// line lower. Frame and first field also share the start of the motion array, while the second
// field has the latter half.
DecodedPictureBuffer::Buffer::Buffer(const CodingParams& params, int number,
                                     std::pmr::memory_resource* memory)
    : planes{AlignedVector<uint8_t>(memory), AlignedVector<uint8_t>(memory), AlignedVector<uint8_t>(memory)},
      weighted_luma(memory),
      motion(static_cast<size_t>(params.mb_map.area), memory) {
  const bool has_chroma = params.seq.chroma_format_idc != kChroma400;
  planes[0].resize(static_cast<size_t>(params.luma.alloc_size) * sample_size(params));
  // Without chroma, these two planes stay empty and no chroma pointer is set below.
  for (int c = 1; c < 3 && has_chroma; ++c)
    planes[c].resize(static_cast<size_t>(params.chroma.alloc_size) * sample_size(params));

  frame.planes.y = first_sample(planes[0].data(), params.luma, params);
  if (has_chroma) {
    frame.planes.cb = first_sample(planes[1].data(), params.chroma, params);
    frame.planes.cr = first_sample(planes[2].data(), params.chroma, params);
  }
  field[0].planes = frame.planes;
  field[1].planes = next_line(frame.planes, params);
  frame.motion = field[0].motion = motion.data();
  field[1].motion = motion.data() + motion.size() / 2;
  for (DpbPicture* view : {&frame, &field[0], &field[1]}) {
    // Ids are unique over all views and never 0: buffer 0 has 1, 2 and 3, buffer 1 has 4, 5 and 6.
    view->id = static_cast<uint16_t>(1 + 3 * number + (view == &frame ? 0 : view == &field[0] ? 1 : 2));
    // The views point at each other within this object, so a Buffer must stay at the address where
    // it was built.
    view->frame = &frame;
    view->fields[0] = &field[0];
    view->fields[1] = &field[1];
  }
  add_weighted_plane(params);
}

void DecodedPictureBuffer::Buffer::add_weighted_plane(const CodingParams& params) {
  // Does nothing if the plane is there already, so set_params may call this on every change of the
  // settings.
  if (!uses_weights(params) || !weighted_luma.empty()) return;
  weighted_luma.resize(planes[0].size());
  Planes weighted;
  weighted.y = first_sample(weighted_luma.data(), params.luma, params);
  frame.weighted_y = field[0].weighted_y = weighted.y;
  field[1].weighted_y = next_line(weighted, params).y;
}

DecodedPictureBuffer::DecodedPictureBuffer(std::shared_ptr<const CodingParams> params, int32_t in_flight,
                                           CpuLevel level, std::pmr::memory_resource* memory)
    : in_flight_(in_flight),
      memory_(memory),
      weights_(level),
      plane_memory_(memory),
      buffers_(memory),
      free_(memory),
      references_(memory) {
  set_params(std::move(params));
}

// The pool only grows, and existing buffers keep the plane sizes they were built with. New
// parameters must therefore fit the old picture geometry.
void DecodedPictureBuffer::set_params(std::shared_ptr<const CodingParams> params) {
  params_ = std::move(params);
  for (const auto& buffer : buffers_) buffer->add_weighted_plane(*params_);
  // Even when the references are at their maximum, this leaves a buffer for each picture in
  // flight: 2 in flight and 4 references need 6.
  while (static_cast<int32_t>(buffers_.size()) < in_flight_ + params_->seq.max_num_ref_frames) {
    buffers_.push_back(
        make_owned<Buffer>(memory_, *params_, static_cast<int>(buffers_.size()), &plane_memory_));
    free_.push_back(&buffers_.back()->frame);
  }
}

DpbPicture* DecodedPictureBuffer::take_buffer(const EncoderPicture& picture) {
  if (picture.is_first()) {
    // Only a frame or a first field takes a new buffer, and free_ must not be empty then. The
    // second field finds its buffer through open_pair_, so no other picture may come between the
    // two.
    open_pair_ = free_.front();
    free_.pop_front();
  }
  return picture.is_field() ? open_pair_->fields[picture.is_bottom()] : open_pair_;
}

void DecodedPictureBuffer::prepare_picture(EncoderPicture& picture) {
  DpbPicture& view = *picture.recon;
  DpbPicture& frame = *view.frame;
  view.type = picture.type;
  view.flags = picture.flags;
  view.poc = picture.poc;
  view.frame_num = picture.frame_num;
  view.idr_pic_id = picture.idr_pic_id;
  if (picture.is(kPicFirstField)) {  // the frame counts as its first field until the second follows
    frame.type = view.type;
    frame.poc = view.poc;
    frame.frame_num = view.frame_num;
    frame.idr_pic_id = view.idr_pic_id;
  } else if (params_->seq.mb_adaptive_frame_field_flag) {
    // Macroblock pairs may refer to single fields, so both fields need the identity of the frame.
    // The whole record is copied, and then what differs between the views is put back.
    for (DpbPicture* field : frame.fields) {
      const uint16_t id = field->id;
      const Planes planes = field->planes;
      void* const weighted = field->weighted_y;
      *field = frame;
      field->id = id;
      field->planes = planes;
      field->weighted_y = weighted;
    }
    frame.fields[1]->poc = picture.poc + bottom_field_poc_delta(picture);
  }

  if (picture.type != kPictureI) build_lists(picture);
  // This only notes the choice. The frame to be dropped may still be in the lists just built, and
  // stays valid until store_picture.
  choose_marking(picture);
}

// The initial lists are those a decoder forms by itself, the chosen ones are those wanted here. A
// list is marked as modified if its used part differs, for example {B, A} instead of {A, B}.
void DecodedPictureBuffer::build_lists(EncoderPicture& picture) {
  const RefListPair initial = initial_ref_lists(picture, references_, memory_);
  const RefListPair chosen = chosen_ref_lists(picture, references_, memory_);
  const bool field = picture.is_field();
  const ActiveCounts active = active_counts(picture);
  RefLists& lists = picture.refs[field];
  lists.candidates[0] = static_cast<uint8_t>(chosen.past);
  lists.candidates[1] = static_cast<uint8_t>(chosen.future);
  for (int l = 0; l < (picture.type == kPictureP ? 1 : 2); ++l) {
    const int count = std::min({active[l], static_cast<int>(chosen.list[l].size()), kMaxRefs});
    lists.count[l] = static_cast<uint8_t>(count);
    std::copy_n(chosen.list[l].begin(), count, lists.list[l]);
    // The size must be compared before the entries, or std::equal could read past the end of a
    // shorter initial list.
    picture.list_modified[l] = chosen.pruned || static_cast<int>(initial.list[l].size()) < count ||
                               !std::equal(lists.list[l], lists.list[l] + count, initial.list[l].begin());
  }

  if (params_->seq.mb_adaptive_frame_field_flag) {
    for (int set = 1; set < 3; ++set)
      for (int l = 0; l < 2; ++l) {
        // Set 1 serves top field macroblocks and set 2 bottom ones. Each frame gives two entries,
        // the field of the same parity first: frames A and B become A bottom, A top, B bottom, B
        // top in set 2.
        picture.refs[set].count[l] = static_cast<uint8_t>(2 * lists.count[l]);
        for (int i = 0; i < lists.count[l]; ++i)
          for (int opposite = 0; opposite < 2; ++opposite)
            picture.refs[set].list[l][2 * i + opposite] = lists.list[l][i]->fields[(set - 1) ^ opposite];
      }
    return;
  }
  // Weights are only used if both the parameter set, which has been sent, and the present coding tools ask
  // for them.
  const InternalSettings& tools = picture.params->settings;
  // For B pictures only explicit weights count, since a decoder derives implicit ones from the
  // picture order.
  const bool weighted = picture.type == kPictureP ? picture.pps->weighted_pred_flag && tools.WeightedPred != 0
                                                  : picture.pps->weighted_bipred_idc == kExplicitWeights &&
                                                        tools.WeightedBiPred != 0;
  if (!weighted) return;
  const bool fade = picture.source->type_request == kRequestWeighted;
  // The source is measured once, each reference in the loop, and both before estimate is called
  // for the pair.
  if (fade) weights_.measure(picture.source_planes, *params_, field, picture.source_stats);
  for (int l = 0; l < 2; ++l)
    for (int i = 0; i < lists.count[l]; ++i) {
      DpbPicture& reference = *lists.list[l][i];
      if (fade) weights_.measure(reference.planes, *params_, field, reference.stats);
      weights_.estimate(picture, l, i);
    }
}

// Repeats only the weighing, with the lists from build_lists, without measuring or estimating
// anew.
void DecodedPictureBuffer::weigh_again(const EncoderPicture& picture) const {
  if (!picture.weights.used) return;
  const RefLists& lists = picture.refs[picture.is_field()];
  for (int l = 0; l < 2; ++l)
    for (int i = 0; i < lists.count[l]; ++i) weights_.weigh(picture, l, i);
}

// Decides whether the picture itself marks an earlier one as unused for reference. Otherwise the sliding
// window does (8.2.5.3).
void DecodedPictureBuffer::choose_marking(EncoderPicture& picture) {
  // A second field decides nothing, because the first one's operations already cover both fields
  // of the dropped frame.
  if (!picture.is(kPicReference) || !picture.is_first()) return;
  const auto of_this_period = [&](const DpbPicture* frame) {
    // An IDR picture does not empty references_, so frames from before it may still be there until
    // the window removes them. They must not be counted or dropped by number.
    return frame->idr_pic_id == picture.idr_pic_id;
  };
  const auto oldest = std::ranges::find_if(references_, of_this_period);
  if (picture.is(kPicIdr) || oldest == references_.end()) return;

  // A reference must be gone before its frame_num is used again (7.4.3).
  const uint32_t age = picture.frame_num - (*oldest)->frame_num;
  // The shift gives the number of distinct frame_num values. With 16 of them and an oldest
  // frame_num of 0, the picture with 15 drops it, because the next number would be 0 again.
  if (age + 1 == 16u << params_->seq.log2_max_frame_num_minus4) return drop_reference(picture, age);

  // With a pyramid, and one active frame in each list, no later picture refers to the reference B picture
  // before an anchor. So it makes room.
  const InternalSettings& settings = params_->settings;
  // The settings hold the count less one, so 1 in a field means the two fields of one frame.
  const bool one_frame_active =
      settings.MaxL0Active == (picture.is_field() ? 1 : 0) && settings.MaxL1Active == 0;
  // An age of 1 names the reference stored last. If I, P and a reference B picture have frame_num
  // 0, 1 and 2, the next P picture, 3, drops 2. With a single reference left, that would be the
  // previous anchor, so at least two are required.
  if (settings.PyramidCoding != 0 && picture.type <= kPictureP && one_frame_active &&
      std::ranges::count_if(references_, of_this_period) >= 2)
    drop_reference(picture, 1);
}

void DecodedPictureBuffer::store_picture(const EncoderPicture& picture) {
  DpbPicture& view = *picture.recon;
  if (picture.is(kPicReference)) {
    view.held = true;
    if (params_->seq.mb_adaptive_frame_field_flag)
      for (DpbPicture* field : view.fields) field->held = true;
    // The operations come before the window, so that a frame they drop no longer counts against
    // the limit.
    unmark(picture);
    // The frame enters with its first field; the second must not add it again.
    if (picture.is_first()) references_.push_back(view.frame);
    // New settings may have fewer references, so more than one frame may have to go.
    while (static_cast<int32_t>(references_.size()) > params_->seq.max_num_ref_frames) {
      DpbPicture* oldest = references_.front();
      // All three marks must go, or free_if_unused would keep the frame and the loop would not
      // end.
      oldest->held = oldest->fields[0]->held = oldest->fields[1]->held = false;
      free_if_unused(oldest);
    }
  } else if (!picture.is(kPicFirstField)) {
    // If the first field was a reference, it is still held and the frame stays.
    free_if_unused(view.frame);
  }
}

// Does the memory management control operations of the picture. This encoder only uses operation 1
// (8.2.5.4.1).
void DecodedPictureBuffer::unmark(const EncoderPicture& picture) {
  if (!picture.adaptive_marking) return;
  // Works on a copy, because free_if_unused erases from references_ during the loop.
  const std::pmr::vector<DpbPicture*> references = references_;
  for (const RefMarking& marking : picture.marking) {
    if (marking.operation == kEndOfMarking) return;
    for (DpbPicture* frame : references) {
      if (frame == picture.recon->frame || frame->idr_pic_id != picture.idr_pic_id) continue;
      if (!picture.is_field()) {
        // The inverse of drop_reference: with a value of 2, picture 8 drops frame 5, as 5 + 2 + 1
        // = 8.
        if (frame->frame_num + marking.value + 1 != picture.frame_num) continue;
        frame->held = frame->fields[0]->held = frame->fields[1]->held = false;
      } else {
        for (DpbPicture* field : frame->fields) {
          const bool same_parity = (field == frame->fields[1]) == picture.is_bottom();
          const uint32_t pic_num = 2 * field->frame_num + same_parity;
          // The current field has number 2 * frame_num + 1. For picture 8 and frame 5, the value 6
          // matches the opposite field (10 + 6 + 1 = 17), and 5 the same parity (11 + 5 + 1 = 17).
          if (pic_num + marking.value + 1 == 2 * picture.frame_num + 1) field->held = false;
        }
      }
      // After the first of two field operations the other field is still held, so the frame is
      // released once, by the second.
      free_if_unused(frame);
    }
  }
}

void DecodedPictureBuffer::free_if_unused(DpbPicture* frame) {
  if (frame->held || frame->fields[0]->held || frame->fields[1]->held) return;
  // Has no effect on a frame that never was a reference. The caller must release a frame only once
  // per use, or it would stand in free_ twice and be lent to two pictures.
  std::erase(references_, frame);
  free_.push_back(frame);
}

}  // namespace h264out
