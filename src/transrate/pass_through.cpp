#include "transrate/pass_through.h"

#include <algorithm>
#include <utility>

#include "bitstream/nal.h"
#include "reader/slice_header_reader.h"

namespace h264out {
namespace {

// No slice header is longer than this, so the rest of a slice need not be unescaped.
constexpr size_t kLongestHeader = 4096;

void append_unit(std::span<const uint8_t> unit, BitWriter& out) {
  const uint8_t begin[] = {0, 0, 0, 1, static_cast<uint8_t>(unit[0] & 0x7F)};  // forbidden_zero_bit is 0
  put_bytes(out, begin);
  put_bytes(out, unit.subspan(1));
}

// Whether two fields in a row belong to one frame. A reference behind a field that is none begins the next
// frame, though it has the same frame_num.
bool complete_frame(const StreamSlice& first, const StreamSlice& second) {
  const uint32_t frame_num = restarts_counts(first.header) ? 0 : first.header.frame_num;
  return second.header.field_pic_flag && second.nal.type != kNalIdrSlice &&
         second.header.bottom_field_flag != first.header.bottom_field_flag &&
         second.header.frame_num == frame_num && (second.nal.ref_idc == 0 || first.nal.ref_idc != 0);
}

}  // namespace

PassThrough::PassThrough(double frame_rate, std::pmr::memory_resource* memory)
    : frame_rate_(frame_rate),
      sets_(memory),
      run_(memory),
      new_sets_(memory),
      slice_{.nal = {}, .rbsp = std::pmr::vector<uint8_t>(memory)},
      last_{.nal = {}, .rbsp = std::pmr::vector<uint8_t>(memory)} {}

const char* PassThrough::take(std::span<const uint8_t> unit) {
  if (std::exchange(complete_, false)) clear_bits(run_);
  picture_.reset();
  const char* const reason = add(unit);
  if (reason != nullptr) drop_picture();
  return reason;
}

void PassThrough::drop_picture() {
  clear_bits(run_);
  put_bytes(run_, new_sets_.bytes());
  complete_ = false;
  dropping_ = true;
}

const char* PassThrough::add(std::span<const uint8_t> unit) {
  const int type = unit[0] & 31;
  switch (type) {
    case kNalPartitionA:
    case kNalPartitionB:
    case kNalPartitionC:
      return "data partitions are not supported";
    case kNalSlice:
    case kNalIdrSlice:
      if (const char* reason = read_slice(unit)) return reason;
      if (dropping_) return nullptr;
      complete_ = true;
      clear_bits(new_sets_);
      break;
    case kNalSps:
    case kNalPps: {
      slice_.rbsp.clear();
      unescape_nal_unit(unit, slice_.rbsp);
      const char* const reason =
          type == kNalSps ? sets_.take_seq_params(slice_.rbsp) : sets_.take_pic_params(slice_.rbsp);
      if (reason != nullptr) return reason;
      append_unit(unit, new_sets_);
      break;
    }
    case kNalAccessUnitDelimiter:
      delimited_ = true;
      add_in_front(unit);
      return nullptr;
    case kNalSei:
      break;
    case kNalFiller:
      if (dropping_) return nullptr;
      complete_ = run_.bytes_written() == 0;  // it fills up the picture before
      break;
    default:
      return nullptr;
  }
  append_unit(unit, run_);
  return nullptr;
}

// An access unit delimiter is the first unit of its access unit (7.4.1.2.3), which some streams begin with
// parameter sets.
void PassThrough::add_in_front(std::span<const uint8_t> delimiter) {
  const std::span<const uint8_t> waiting = run_.bytes();
  slice_.rbsp.assign(waiting.begin(), waiting.end());
  clear_bits(run_);
  append_unit(delimiter, run_);
  put_bytes(run_, slice_.rbsp);
}

void PassThrough::finish() {
  if (std::exchange(complete_, false)) clear_bits(run_);
  picture_.reset();
  if (dropping_) clear_bits(run_);
  clear_bits(new_sets_);
  complete_ = run_.bytes_written() > 0;
  has_last_ = delimited_ = awaits_second_field_ = false;
  numbers_.begin_run();
}

const char* PassThrough::read_slice(std::span<const uint8_t> unit) {
  slice_.nal = {.ref_idc = static_cast<uint8_t>(unit[0] >> 5 & 3),
                .type = static_cast<NalUnitType>(unit[0] & 31)};
  slice_.rbsp.clear();
  unescape_nal_unit(unit.first(std::min(unit.size(), kLongestHeader)), slice_.rbsp);
  if (const char* reason = read_slice_header(slice_, sets_)) return reason;
  dropping_ = dropping_ && slice_.first_mb != 0;
  if (dropping_) return nullptr;
  if (begins_picture(slice_)) begin_picture();
  std::swap(slice_, last_);
  has_last_ = true;
  delimited_ = false;
  return nullptr;
}

// Whether a slice begins another picture. Some streams give the same idr_pic_id to IDR pictures that follow
// one another, so a slice with the first macroblock also begins one, except in the two profiles whose slices
// may come in any order.
bool PassThrough::begins_picture(const StreamSlice& slice) const {
  if (!has_last_ || delimited_ || begins_new_picture(last_, slice)) return true;
  const SeqParams& seq = *slice.seq;
  const bool any_order = seq.profile_idc == kProfileBaseline || seq.profile_idc == kProfileExtended;
  return slice.first_mb == 0 && slice.redundant_pic_cnt == 0 && !any_order && !seq.separate_colour_plane_flag;
}

void PassThrough::begin_picture() {
  if (has_last_) order_counts_.finish(last_, counts_);
  if (!has_last_ || last_.seq != slice_.seq) numbers_.begin_sequence();
  const SliceHeaderFields& header = slice_.header;
  const bool idr = slice_.nal.type == kNalIdrSlice;
  const bool second_field = awaits_second_field_ && complete_frame(last_, slice_);
  awaits_second_field_ = header.field_pic_flag && !second_field;
  counts_ = order_counts_.begin(slice_);
  picture_ = {.type = header.slice_type == kSliceI   ? kPictureI
                      : header.slice_type == kSliceP ? kPictureP
                                                     : kPictureB,
              .idr = idr,
              .idr_pic_id = header.idr_pic_id,
              .field = header.field_pic_flag,
              .second_field = second_field,
              .display = 0,
              .output_delay = 2 * reordered_frames(*slice_.seq),
              .tells_delay = tells_reordering(*slice_.seq),
              .frame_rate = frame_rate_of(*slice_.seq, frame_rate_)};
  picture_->display = numbers_.next({.idr = idr,
                                     .restarts_counts = slice_.nal.ref_idc != 0 && restarts_counts(header),
                                     .field = header.field_pic_flag,
                                     .second_field = second_field,
                                     .in_coding_order = slice_.seq->pic_order_cnt_type == 2,
                                     .order_count = std::min(counts_.top, counts_.bottom)});
}

}  // namespace h264out
