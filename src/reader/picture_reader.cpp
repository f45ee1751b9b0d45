/*
 * Builds pictures from NAL units. take() stores parameter sets and passes slices on: a slice's
 * header is read, the slice is assigned to the current or a new picture, its reference lists are
 * made and its macroblocks read into buffers shared by successive pictures. The caller asks
 * complete() for a full picture and must call finish_picture() before the next one begins.
 * `begun_` marks a picture in progress, and `dropping_` a lost one whose remaining slices are
 * ignored.
 */
#include "reader/picture_reader.h"

#include <utility>

#include "reader/macroblock_reader.h"
#include "reader/slice_header_reader.h"

namespace h264out {
namespace {

constexpr const char* kIncomplete = "macroblocks of a picture are missing";
constexpr const char* kNotInOrder =
    "slices of a picture are missing, or out of order, which is not supported";

// Whether the pictures of one sequence could refer to those of the other.
bool same_format(const SeqParams& a, const SeqParams& b) {
  return a.pic_width_in_mbs_minus1 == b.pic_width_in_mbs_minus1 &&
         a.pic_height_in_map_units_minus1 == b.pic_height_in_map_units_minus1 &&
         a.frame_mbs_only_flag == b.frame_mbs_only_flag && a.chroma_format_idc == b.chroma_format_idc &&
         a.bit_depth_luma_minus8 == b.bit_depth_luma_minus8 &&
         a.bit_depth_chroma_minus8 == b.bit_depth_chroma_minus8 &&
         a.max_num_ref_frames == b.max_num_ref_frames &&
         a.log2_max_frame_num_minus4 == b.log2_max_frame_num_minus4 &&
         a.pic_order_cnt_type == b.pic_order_cnt_type;
}

}  // namespace

PictureReader::PictureReader(std::pmr::memory_resource* memory)
    : memory_(memory),
      sets_(memory),
      references_(memory),
      fills_(memory),
      picture_{.slices = std::pmr::vector<StreamSlice>(memory)},
      payload_(memory),
      spare_payloads_(memory),
      mbs_(memory),
      parts_(memory),
      levels_(memory) {}

const char* PictureReader::take(std::span<const uint8_t> unit) {
  // The unit must have at least its header byte. A byte of 0x65 gives ref_idc 3 and type 5.
  const NalUnitHeader nal = {.ref_idc = static_cast<uint8_t>(unit[0] >> 5 & 3),
                             .type = static_cast<NalUnitType>(unit[0] & 31)};
  switch (nal.type) {
    case kNalSlice:
    case kNalIdrSlice:
      return take_slice(unit, nal);
    case kNalPartitionA:
    case kNalPartitionB:
    case kNalPartitionC:
      return lose_picture("data partitions are not supported");
    case kNalSps:
    case kNalPps: {
      payload_.clear();
      unescape_nal_unit(unit, payload_);
      const char* const reason =
          nal.type == kNalSps ? sets_.take_seq_params(payload_) : sets_.take_pic_params(payload_);
      // A damaged set also costs the picture in progress.
      return reason == nullptr ? nullptr : lose_picture(reason);
    }
    default:
      return nullptr;
  }
}

const char* PictureReader::take_slice(std::span<const uint8_t> unit, const NalUnitHeader& nal) {
  StreamSlice slice{.nal = nal, .rbsp = std::pmr::vector<uint8_t>(memory_)};
  if (const char* reason = read_header(unit, slice)) return lose_picture(reason);

  const bool is_next = is_of_next_picture(slice);
  // This must be noted before drop_picture() clears `begun_`. The new slice is still taken, and
  // the return value tells of the old picture.
  const bool incomplete = is_next && begun_;
  if (is_next) {
    drop_picture();
    clear_picture();
  } else if (dropping_) {  // the caller knows that this picture is lost
    // One slice of the lost picture is kept, so that is_of_next_picture() can tell where the next
    // picture begins.
    if (picture_.slices.empty()) picture_.slices.push_back(std::move(slice));
    return nullptr;
  }
  if (const char* reason = add_slice(std::move(slice))) return lose_picture(reason);
  return incomplete ? kIncomplete : nullptr;
}

const char* PictureReader::read_header(std::span<const uint8_t> unit, StreamSlice& slice) {
  // Buffers of earlier slices are used again, which saves allocations.
  if (!spare_payloads_.empty()) {
    slice.rbsp = std::move(spare_payloads_.back());
    spare_payloads_.pop_back();
  }
  slice.rbsp.clear();
  unescape_nal_unit(unit, slice.rbsp);
  if (const char* reason = read_slice_header(slice, sets_)) return reason;
  return find_unsupported(slice);
}

// Slices come in order, so the one with the first macroblock always begins a picture, even if it looks like
// one of the picture before: a stream that was cut may begin again.
bool PictureReader::is_of_next_picture(const StreamSlice& slice) const {
  if (slice.first_mb == 0) return true;
  // With no slice to compare, this one belongs to the lost picture if there is one, and otherwise
  // begins a new picture.
  return picture_.slices.empty() ? !dropping_ : begins_new_picture(picture_.slices.front(), slice);
}

const char* PictureReader::add_slice(StreamSlice&& slice) {
  if (picture_.slices.empty()) begin_picture(slice);
  // A slice must start exactly where the one before ended. After 99 macroblocks, first_mb has to
  // be 99.
  const bool in_place = slice.first_mb == picture_.mbs_read;
  if (in_place) references_.make_lists(slice, picture_);
  // A misplaced slice is stored too, since later slices are compared with the first one of the
  // picture.
  picture_.slices.push_back(std::move(slice));
  return in_place ? read_slice_data(picture_, picture_.slices.size() - 1) : kNotInOrder;
}

void PictureReader::begin_picture(const StreamSlice& slice) {
  // Comparing pointers is enough to skip the work, as ParameterSets keeps the object of a repeated
  // set.
  if (seq_ != slice.seq) {
    if (!seq_ || !same_format(*seq_, *slice.seq)) set_format(*slice.seq);
    seq_ = slice.seq;
  }
  references_.begin_picture(slice, picture_, fills_);
  const size_t mbs = static_cast<size_t>(picture_.width) * picture_.height;
  // The spans are made after set_format(), whose resizing can move the buffers.
  picture_.mbs = std::span(mbs_).first(mbs);
  picture_.parts = std::span(parts_).first(mbs);
  picture_.levels = std::span(levels_).first(mbs);
  picture_.mbs_read = 0;
  begun_ = true;
  dropping_ = false;
}

void PictureReader::set_format(const SeqParams& seq) {
  references_.reset(seq);
  fills_.clear();
  ++format_;
  // Buffers are sized for a whole frame. Where fields are possible, a map unit covers two rows:
  // 120 * 34 * 2 = 8160.
  const size_t mbs = static_cast<size_t>(seq.pic_width_in_mbs_minus1 + 1) *
                     (seq.pic_height_in_map_units_minus1 + 1) * (seq.frame_mbs_only_flag ? 1 : 2);
  mbs_.resize(mbs);
  parts_.resize(mbs);
  levels_.resize(mbs);
}

StreamPicture* PictureReader::complete() {
  // The count alone isn't enough, since a dropped picture keeps its mbs_read.
  return begun_ && picture_.mbs_read == picture_.width * picture_.height ? &picture_ : nullptr;
}

void PictureReader::finish_picture() {
  references_.finish_picture(picture_);
  clear_picture();
}

void PictureReader::drop_picture() {
  // The check keeps references_ from being told twice of the same picture. The slices stay for
  // later comparison.
  if (begun_) references_.drop_picture(picture_);
  begun_ = false;
  dropping_ = true;
}

const char* PictureReader::lose_picture(const char* reason) {
  drop_picture();
  return reason;
}

void PictureReader::clear_picture() {
  // Only the payload buffers are saved, and this has to happen before the slices are destroyed.
  for (StreamSlice& slice : picture_.slices) spare_payloads_.push_back(std::move(slice.rbsp));
  picture_.slices.clear();
  picture_.mbs_read = 0;
  begun_ = false;
}

}  // namespace h264out
