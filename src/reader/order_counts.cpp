/*
 * Works out picture order counts, one picture at a time. begin() resets the state at an IDR slice,
 * then goes by the lsb in the slice header or by frame_num, depending on pic_order_cnt_type, and
 * leaves the picture's msb or frame_num offset in a member. finish() must follow for the same
 * picture, since it turns those members into the values the next begin() starts from. skip() does
 * both steps at once for a frame left out.
 */
#include "reader/order_counts.h"

#include <algorithm>

namespace h264out {
namespace {

// Keeps the counts of damaged streams, which may be any number, from overflowing.
int32_t limited(int64_t value) {
  // Half the range leaves room for the difference of two counts, as finish() takes it.
  return static_cast<int32_t>(std::clamp<int64_t>(value, INT32_MIN / 2, INT32_MAX / 2));
}

}  // namespace

bool restarts_counts(const SliceHeaderFields& header) {
  if (!header.adaptive_ref_pic_marking_mode_flag) return false;
  for (const RefMarking& marking : header.marking) {
    if (marking.operation == kDropAll) return true;
    if (marking.operation == kEndOfMarking) break;
  }
  return false;
}

OrderCounts::Counts OrderCounts::begin(const StreamSlice& slice) {
  if (slice.nal.type == kNalIdrSlice) *this = {};
  if (slice.seq->pic_order_cnt_type == 0) return by_lsb(slice);
  frame_num_offset_ = frame_num_offset(*slice.seq, slice.header.frame_num);
  return by_frame_num(*slice.seq, slice.header, slice.nal.ref_idc != 0);
}

OrderCounts::Counts OrderCounts::by_lsb(const StreamSlice& slice) {
  const SliceHeaderFields& header = slice.header;
  const int32_t max_lsb = 1 << (slice.seq->log2_max_pic_order_cnt_lsb_minus4 + 4);
  const auto lsb = static_cast<int32_t>(header.pic_order_cnt_lsb);
  msb_ = prev_msb_;
  // With 16 lsb values, 14 followed by 2 is a wrap upwards: msb grows by 16 and the count is 18.
  // The other way round, 2 followed by 14 steps back to -2.
  if (lsb < prev_lsb_ && prev_lsb_ - lsb >= max_lsb / 2) {
    msb_ = limited(int64_t{msb_} + max_lsb);
  } else if (lsb > prev_lsb_ && lsb - prev_lsb_ > max_lsb / 2) {
    msb_ = limited(int64_t{msb_} - max_lsb);
  }
  const int32_t top = limited(int64_t{msb_} + lsb);
  if (header.field_pic_flag) return {top, top};
  return {top, limited(int64_t{top} + header.delta_pic_order_cnt_bottom)};
}

int64_t OrderCounts::frame_num_offset(const SeqParams& seq, uint32_t frame_num) const {
  const int64_t max_frame_num = int64_t{1} << (seq.log2_max_frame_num_minus4 + 4);
  // A smaller frame_num has wrapped: with 16 values, 15 followed by 0 adds 16. An equal one adds
  // nothing.
  return prev_frame_num_offset_ + (prev_frame_num_ > frame_num ? max_frame_num : 0);
}

OrderCounts::Counts OrderCounts::by_frame_num(const SeqParams& seq, const SliceHeaderFields& header,
                                              bool reference) const {
  const int64_t frames = frame_num_offset_ + header.frame_num;
  if (seq.pic_order_cnt_type == 2) {
    // Frame 3 gets 6 as a reference and 5 otherwise.
    const int32_t count = limited(2 * frames - !reference);
    return {count, count};
  }

  const int32_t cycle = seq.num_ref_frames_in_pic_order_cnt_cycle;
  int64_t abs_frame_num = cycle != 0 ? frames : 0;
  if (!reference && abs_frame_num > 0) --abs_frame_num;
  int64_t expected = 0;
  if (abs_frame_num > 0) {
    int64_t delta_per_cycle = 0;
    for (int i = 0; i < cycle; ++i) delta_per_cycle += seq.offset_for_ref_frame[i];
    // Whole cycles come first, then the one in progress: offsets 2 and 4 with abs_frame_num 4 give
    // 1 * 6 + 2 + 4 = 12.
    expected = limited((abs_frame_num - 1) / cycle * limited(delta_per_cycle));
    for (int i = 0; i <= (abs_frame_num - 1) % cycle; ++i) expected += seq.offset_for_ref_frame[i];
  }
  if (!reference) expected += seq.offset_for_non_ref_pic;
  const int64_t top = expected + header.delta_pic_order_cnt[0];
  if (header.field_pic_flag) {
    const int32_t count = limited(top + (header.bottom_field_flag ? seq.offset_for_top_to_bottom_field : 0));
    return {count, count};
  }
  return {limited(top), limited(top + seq.offset_for_top_to_bottom_field + header.delta_pic_order_cnt[1])};
}

void OrderCounts::finish(const StreamSlice& slice, const Counts& counts) {
  const SliceHeaderFields& header = slice.header;
  const bool restarts = slice.nal.ref_idc != 0 && restarts_counts(header);
  prev_frame_num_offset_ = restarts ? 0 : frame_num_offset_;
  prev_frame_num_ = restarts ? 0 : header.frame_num;
  // Other pictures leave the msb and lsb alone, as by_lsb() predicts from reference pictures.
  if (slice.nal.ref_idc == 0) return;
  prev_msb_ = restarts ? 0 : msb_;
  prev_lsb_ = static_cast<int32_t>(header.pic_order_cnt_lsb);
  // After a restart the picture counts as the first one, whose top field can be later than the bottom one.
  if (restarts) {
    const int32_t first = header.field_pic_flag ? counts.top : std::min(counts.top, counts.bottom);
    // Counts of 10 and 8 leave 2 here, and 8 and 10 leave 0.
    prev_lsb_ = header.bottom_field_flag ? 0 : counts.top - first;
  }
}

OrderCounts::Counts OrderCounts::skip(const SeqParams& seq, uint32_t frame_num) {
  if (seq.pic_order_cnt_type == 0) return {};
  prev_frame_num_offset_ = frame_num_offset_ = frame_num_offset(seq, frame_num);
  prev_frame_num_ = frame_num;
  SliceHeaderFields header;
  header.frame_num = frame_num;
  return by_frame_num(seq, header, true);
}

}  // namespace h264out
