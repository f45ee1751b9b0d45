/*
 * Turns each complete picture that the reader has put together into a new access unit at another
 * bit rate. Units go in through take(), which describes a picture as soon as it is whole; code()
 * then writes headers, slices and stuffing into one buffer and hands the picture back to the
 * reader. The input byte count, the sequence parameter set in use and the state of rate control
 * carry over from picture to picture. finish() ends a run, so that the next one starts with fresh
 * headers, numbers and byte count.
 */
#include "transrate/recoder.h"

#include <algorithm>
#include <utility>

#include "bitstream/nal.h"

namespace h264out {
namespace {

int64_t hrd_bit_rate(const VuiParams& vui) {
  return std::max(vui.nal_hrd_parameters_present_flag ? vui.nal_hrd.bit_rate() : 0,
                  vui.vcl_hrd_parameters_present_flag ? vui.vcl_hrd.bit_rate() : 0);
}

constexpr PictureType picture_type(SliceType type) {
  return type == kSliceI ? kPictureI : type == kSliceP ? kPictureP : kPictureB;
}

}  // namespace

Recoder::Recoder(const Setup& setup, std::pmr::memory_resource* memory)
    : target_(setup.target),
      shown_to_host_(setup.shown),
      reader_(memory),
      recoder_(setup.level, memory),
      headers_(setup.target.bit_rate, setup.target.cabac, memory),
      rate_(setup.target.bit_rate, setup.target.frame_rate),
      rbsp_(memory),
      unit_(memory) {}

void Recoder::set_target(const Target& target) {
  if (target == target_) return;
  target_ = target;
  headers_.change(target.bit_rate, target.cabac);
  rate_ = TransrateRate(target.bit_rate, target.frame_rate);
  seq_.reset();  // what rate control knows of it is gone
}

const char* Recoder::take(std::span<const uint8_t> unit) {
  const int type = unit[0] & 31;
  // The type is read from the first byte, so a unit must not be empty. Units that end a sequence
  // or a stream, and types above filler, don't count as input of a picture.
  if (type <= kNalFiller && type != kNalEndOfSequence && type != kNalEndOfStream)
    input_bytes_ += static_cast<int64_t>(unit.size()) + 4;
  const char* const reason = reader_.take(unit);
  if (has_picture()) describe_picture();
  return reason;
}

const char* Recoder::finish() {
  // Asked before drop_picture(), because the answer decides what is returned at the end.
  const bool incomplete = reader_.slices() > 0;
  if (incomplete) reader_.drop_picture();
  headers_.forget();
  rate_.reset(rate_.frame_rate());
  numbers_.begin_run();
  input_bytes_ = 0;
  shown_ = {};
  ++epoch_;
  return incomplete ? "the last macroblocks of a picture are missing" : nullptr;
}

void Recoder::describe_picture() {
  const StreamPicture& picture = *reader_.complete();
  const StreamSlice& first = picture.slices.front();
  // This compares pointers, not contents. After set_target() the pointer is null, so the next
  // picture passes through use_sequence() even if its parameter set is the old one.
  if (seq_ != first.seq) use_sequence(first.seq);
  info_ = {.type = picture_type(first.header.slice_type),
           .idr = picture.idr,
           .idr_pic_id = first.header.idr_pic_id,
           .field = picture.is_field(),
           .second_field = picture.second_field,
           .display = 0,
           .output_delay = 2 * reordered_frames(*seq_),
           .tells_delay = tells_reordering(*seq_),
           .frame_rate = rate_.frame_rate()};
  info_.display = numbers_.next({.idr = picture.counts_restart,
                                 .restarts_counts = picture.reference && restarts_counts(first.header),
                                 .field = info_.field,
                                 .second_field = info_.second_field,
                                 .in_coding_order = seq_->pic_order_cnt_type == 2,
                                 .order_count = picture.frame->order_count(picture.structure)});
}

void Recoder::use_sequence(const std::shared_ptr<const SeqParams>& seq) {
  seq_ = seq;
  numbers_.begin_sequence();
  rate_.set_input_bit_rate(seq->vui_parameters_present_flag ? hrd_bit_rate(seq->vui) : 0);
  const double frame_rate = frame_rate_of(*seq, target_.frame_rate);
  // Rate control starts anew only if the frame rate differs; another parameter set with the same
  // rate leaves it running.
  if (frame_rate != rate_.frame_rate()) rate_.reset(frame_rate);
}

std::span<const uint8_t> Recoder::code(const HeaderTiming& timing, uint32_t idr_pic_id) {
  StreamPicture& picture = *reader_.complete();
  // Not before, since the picture coded last may be shown until now.
  if (format_ != reader_.format()) recoder_.configure(*seq_, kStreamFrames);
  format_ = reader_.format();
  for (StreamSlice& slice : picture.slices) slice.header.idr_pic_id = idr_pic_id;
  // Recoding may predict from these frames, so they are filled before it. The list is then
  // emptied, or the next picture would copy them again.
  for (const StreamReferences::Fill& fill : reader_.fills()) recoder_.copy_frame(fill.to, fill.from);
  reader_.fills().clear();

  clear_bits(unit_);
  headers_.write(picture, timing, unit_);
  // Taken between headers and slices, so that header_bytes holds just what headers_.write() has
  // put out.
  const TransrateRate::Picture sizes = {.type = picture.slices.front().header.slice_type,
                                        .field = info_.field,
                                        .second_field = info_.second_field,
                                        .mbs = picture.width * picture.height,
                                        .input_bytes = std::exchange(input_bytes_, 0),
                                        .header_bytes = static_cast<int64_t>(unit_.bytes_written())};
  PictureTargets targets = rate_.begin_picture(sizes);
  targets.cabac = target_.cabac;
  targets.shown = shown_to_host_;
  const PictureReport report = recoder_.recode(picture, targets, rbsp_, unit_);
  const int64_t stuffing = rate_.end_picture(sizes, report.slice_bits, report.delta_sum);
  constexpr int64_t kSmallestFiller = 6;
  // Stuffing of 1 to 5 bytes becomes 6: a request for 3 yields a unit of 6.
  if (stuffing > 0) write_filler_unit(unit_, static_cast<size_t>(std::max(stuffing, kSmallestFiller)), true);

  if (numbers_.begins() || (picture.reference && restarts_counts(picture.slices.front().header))) ++epoch_;
  const StreamFrame& frame = *picture.frame;
  reader_.finish_picture();
  // The epoch outweighs the order count, which keeps the order rising when counts restart: count 4
  // in epoch 1 gives 4294967300, above count 8 in epoch 0.
  shown_ = {.seq = seq_,
            .view = recoder_.output_planes(frame),
            .whole = frame.fields == kBothFields,
            .order = epoch_ * (int64_t{1} << 32) + frame.order_count(PictureStructure::frame)};
  return unit_.bytes();
}

}  // namespace h264out
