#include "reader/references.h"

#include <algorithm>

namespace h264out {
namespace {

constexpr FieldMask field_mask(PictureStructure structure) {
  return structure == PictureStructure::frame       ? kBothFields
         : structure == PictureStructure::top_field ? kTopField
                                                    : kBottomField;
}

// Needs a field: a frame would give top_field, so callers check for fields first.
constexpr PictureStructure opposite(PictureStructure field) {
  return field == PictureStructure::top_field ? PictureStructure::bottom_field : PictureStructure::top_field;
}

PictureStructure structure_of(const SliceHeaderFields& header) {
  return !header.field_pic_flag     ? PictureStructure::frame
         : header.bottom_field_flag ? PictureStructure::bottom_field
                                    : PictureStructure::top_field;
}

// The long_term flag is not compared: a frame and a parity are enough to tell pictures apart in a
// list.
bool same_picture(const RefPicture& a, const RefPicture& b) {
  return a.frame == b.frame && a.structure == b.structure;
}

// Makes every macroblock look intra with no reference in either list, so that motion left from
// earlier use of the frame cannot be taken for its own.
void forget_motion(StreamFrame& frame) {
  ColocatedMb intra{};
  intra.intra = true;
  for (auto& list : intra.ref_idx) std::ranges::fill(list, -1);
  std::ranges::fill(frame.motion, intra);
}

}  // namespace

// A pmr vector gets its memory resource when it is constructed and does not take over another one
// by assignment. So the array is built by expanding an index sequence, which hands the resource to
// the vector of each frame.
StreamReferences::StreamReferences(std::pmr::memory_resource* memory)
    : frames_([memory]<size_t... I>(std::index_sequence<I...>) {
        const auto make = [memory](size_t i) {
          StreamFrame frame{.motion = std::pmr::vector<ColocatedMb>(memory)};
          // The index stays with the frame for good, and Fill names frames by it.
          frame.planes = static_cast<int32_t>(i);
          return frame;
        };
        return std::array<StreamFrame, kStreamFrames>{make(I)...};
      }(std::make_index_sequence<kStreamFrames>())) {}

void StreamReferences::reset(const SeqParams& seq) {
  // Without frame_mbs_only_flag, a map unit covers two macroblock rows. For example, 120 columns
  // and 34 map units give 120 * 34 * 2 = 8160 macroblocks.
  const size_t mbs = static_cast<size_t>(seq.pic_width_in_mbs_minus1 + 1) *
                     (seq.pic_height_in_map_units_minus1 + 1) * (seq.frame_mbs_only_flag ? 1 : 2);
  for (StreamFrame& frame : frames_) {
    frame.short_term = frame.long_term = frame.fields = 0;
    // Must come before forget_motion below, which fills only the entries that exist. The other
    // frames may keep old entries here.
    frame.motion.resize(mbs);
  }
  StreamFrame& stand_in = frames_.back();
  stand_in.fields = kBothFields;
  // next_id_ runs on over resets, so frames taken afterwards do not repeat the ids of earlier
  // ones.
  stand_in.id = next_id_++;
  forget_motion(stand_in);
  // At least 1, even if the stream declares 0: the window then has room for the newest reference,
  // and capacity_ - 1 in fill_gap does not become negative.
  capacity_ = std::clamp(seq.max_num_ref_frames, 1, 16);
  // A power of two, from 16 for a field value of 0. fill_gap relies on that when it uses
  // max_frame_num_ - 1 as a bit mask.
  max_frame_num_ = 1u << (seq.log2_max_frame_num_minus4 + 4);
  current_ = last_reference_ = nullptr;
  // The next picture then sets previous_frame_num_ from its own header, so a stream that begins in
  // the middle does not begin with a gap.
  started_ = false;
  order_counts_ = {};
}

// Takes a frame that is not a reference. There always is one: at most 16 are references, and the last picture
// is no longer needed.
StreamFrame& StreamReferences::take_frame() {
  const auto found = std::ranges::find_if(frames_.begin(), frames_.end() - 2, [](const StreamFrame& frame) {
    return frame.short_term == 0 && frame.long_term == 0;
  });
  StreamFrame& frame = *found;
  // A new id for each use, since the same StreamFrame object holds different pictures over time.
  frame.id = next_id_++;
  frame.fields = frame.short_term = frame.long_term = 0;
  frame.coded_as_fields = frame.mbaff = frame.non_existing = false;
  return frame;
}

// The second field needs a frame that holds just the opposite parity, with the same frame_num, and
// is not an IDR slice. If it is a reference, the first field must still be marked as one; a second
// field that is no reference pairs with either kind. After drop_picture, current_ is null and a
// field begins a new frame.
bool StreamReferences::is_second_field(const StreamSlice& slice) const {
  const SliceHeaderFields& header = slice.header;
  return current_ != nullptr && header.field_pic_flag && current_->coded_as_fields &&
         current_->fields == field_mask(opposite(structure_of(header))) &&
         current_->frame_num == header.frame_num && slice.nal.type != kNalIdrSlice &&
         (slice.nal.ref_idc == 0 || (current_->short_term | current_->long_term) != 0);
}

void StreamReferences::begin_picture(const StreamSlice& slice, StreamPicture& picture,
                                     std::pmr::vector<Fill>& fills) {
  const SliceHeaderFields& header = slice.header;
  const SeqParams& seq = *slice.seq;
  picture.structure = structure_of(header);
  picture.idr = slice.nal.type == kNalIdrSlice;
  picture.counts_restart = picture.idr || restart_was_lost_;
  picture.reference = slice.nal.ref_idc != 0;
  picture.mbaff = seq.mb_adaptive_frame_field_flag && !header.field_pic_flag;
  picture.second_field = is_second_field(slice);
  picture.width = seq.pic_width_in_mbs_minus1 + 1;
  // With 34 map units in a stream that allows fields, a frame has 68 macroblock rows and a single
  // field 34.
  picture.height = (seq.pic_height_in_map_units_minus1 + 1)
                   << (!seq.frame_mbs_only_flag && !header.field_pic_flag);

  if (!picture.second_field) {
    current_ = nullptr;
    // Gaps are filled before the frame for this picture is taken, since filling takes frames as
    // well. A second field skips all this and keeps the frame of the first.
    if (!picture.idr && started_) fill_gap(slice, fills);
    current_ = &take_frame();
    current_->frame_num = header.frame_num;
    current_->coded_as_fields = header.field_pic_flag;
    current_->mbaff = picture.mbaff;
  }
  if (!started_) previous_frame_num_ = header.frame_num;
  started_ = true;
  // Kept in counts_ until the picture ends, since initial_list, finish_picture and drop_picture
  // need them.
  counts_ = order_counts_.begin(slice);
  const FieldMask fields = field_mask(picture.structure);
  // Only the parity that this picture codes is written, so a second field leaves the order count
  // of the first alone.
  if ((fields & kTopField) != 0) current_->poc[0] = counts_.top;
  if ((fields & kBottomField) != 0) current_->poc[1] = counts_.bottom;
  current_->fields |= fields;
  picture.frame = current_;
}

// Makes the frames that a gap in frame_num has left out (clause 8.2.5.2). Of a long gap, only the last ones
// are made, since the others would have to leave again.
void StreamReferences::fill_gap(const StreamSlice& slice, std::pmr::vector<Fill>& fills) {
  const uint32_t wrap = max_frame_num_ - 1, frame_num = slice.header.frame_num;
  // An equal number is no gap. Without this return, the subtraction below would give -1, which the
  // mask turns into max_frame_num_ - 1 missing frames.
  if (frame_num == previous_frame_num_) return;
  // Counts modulo max_frame_num_. With 16, a previous number of 14 and a new one of 2, (2 - 14 -
  // 1) & 15 = 3 frames are missing: 15, 0 and 1. If capacity_ is 2, the loop starts at (2 - 2) &
  // 15 = 0 and makes just 0 and 1.
  uint32_t missing = (frame_num - previous_frame_num_ - 1) & wrap;
  missing = std::min(missing, static_cast<uint32_t>(capacity_));
  for (uint32_t number = (frame_num - missing) & wrap; number != frame_num; number = (number + 1) & wrap) {
    // slide_window compares frame_num_wrap, which depends on the number being made, so it is
    // renewed in each round.
    number_frames(number);
    // Leaves one place free for the frame that is marked below. No frame is exempt, as the new one
    // is not taken yet.
    slide_window(capacity_ - 1, nullptr);
    const StreamFrame* const shown = last_reference_ != nullptr ? last_reference_ : &frames_.back();
    StreamFrame& frame = take_frame();
    // Gaps in front of pictures that are dropped add up, and all show the same frame.
    const int32_t from = fills.empty() ? shown->planes : fills.front().from;
    // A long run of gaps can take the same frame twice before the caller empties the list. One
    // entry per target is enough, as all have the same source.
    const bool is_filled =
        std::ranges::any_of(fills, [&](const Fill& fill) { return fill.to == frame.planes; });
    if (!is_filled) fills.push_back({frame.planes, from});
    const OrderCounts::Counts counts = order_counts_.skip(*slice.seq, number);
    frame.poc[0] = counts.top;
    frame.poc[1] = counts.bottom;
    frame.frame_num = previous_frame_num_ = number;
    // Marked as a short-term reference at once, so it moves through the window like a decoded
    // frame and takes its place in the lists.
    frame.fields = frame.short_term = kBothFields;
    frame.non_existing = true;
    forget_motion(frame);
    last_reference_ = &frame;
  }
}

// A frame_num above the current one must be from before the last wrap. With max_frame_num_ 16 and
// a current number of 2, frame 14 gets -2 and frame 1 stays 1, so a lower value means an older
// frame. Values of frames without a short-term mark are not used.
void StreamReferences::number_frames(uint32_t frame_num) {
  for (StreamFrame& frame : frames_)
    frame.frame_num_wrap = static_cast<int32_t>(frame.frame_num) -
                           (frame.frame_num > frame_num ? static_cast<int32_t>(max_frame_num_) : 0);
}

// For fields, the odd number 2 * n + 1 stands for the parity of the current field, which matches
// the test in find.
int32_t StreamReferences::current_pic_num(const SliceHeaderFields& header) const {
  const auto frame_num = static_cast<int32_t>(header.frame_num);
  return header.field_pic_flag ? 2 * frame_num + 1 : frame_num;
}

// Finds the reference with a picture number. `structure` is that of the current picture: if it is a field,
// odd numbers stand for fields of the same parity.
StreamReferences::Target StreamReferences::find(int64_t number, bool long_term, PictureStructure structure) {
  const bool fields = structure != PictureStructure::frame;
  const FieldMask mask = !fields             ? kBothFields
                         : (number & 1) != 0 ? field_mask(structure)
                                             : field_mask(opposite(structure));
  // The shift rounds down for negative numbers, too: -3 gives frame -2 with the same parity, as 2
  // * -2 + 1 = -3.
  const int64_t frame_number = fields ? number >> 1 : number;
  for (StreamFrame& frame : frames_) {
    const FieldMask marked = long_term ? frame.long_term : frame.short_term;
    const int64_t own = long_term ? frame.long_term_frame_idx : frame.frame_num_wrap;
    // All fields asked for must be marked. A frame with one marked field is thus not found from a
    // frame picture. If nothing matches, the returned frame is null, and callers must check that.
    if ((marked & mask) == mask && own == frame_number) return {&frame, mask};
  }
  return {};
}

void StreamReferences::InitialList::add(StreamFrame* frame, PictureStructure structure, bool long_term) {
  entries[count++] = {frame, structure, long_term};
}

// Returns the wanted frames, sorted by rising key.
template <class Wanted, class Key>
StreamReferences::FrameOrder StreamReferences::order(Wanted wanted, Key key) {
  FrameOrder result;
  for (StreamFrame& frame : frames_)
    if (wanted(frame)) result.frames[result.count++] = &frame;
  std::sort(result.frames.begin(), result.frames.begin() + result.count,
            [&](const StreamFrame* a, const StreamFrame* b) { return key(*a) < key(*b); });
  return result;
}

// Adds fields of both parities in turn, beginning with that of the current field. When there are no more
// fields of one parity, the rest of the other follows (clause 8.2.4.2.5).
void StreamReferences::add_fields(InitialList& list, const FrameOrder& frames, bool long_term,
                                  PictureStructure first) const {
  // Example: the current field is bottom, frame A has only its top field marked, and B has both.
  // The bottom turn skips A and adds B bottom, the top turn adds A top, no bottom field is left,
  // and B top follows.
  const PictureStructure parities[2] = {first, opposite(first)};
  int next[2] = {};
  const auto advance = [&](int i) {
    const FieldMask mask = field_mask(parities[i]);
    while (next[i] < frames.count) {
      const StreamFrame& frame = *frames.frames[next[i]];
      if (((long_term ? frame.long_term : frame.short_term) & mask) != 0) return true;
      ++next[i];
    }
    return false;
  };
  int turn = 0;
  while (advance(turn)) {
    list.add(frames.frames[next[turn]++], parities[turn], long_term);
    turn ^= 1;
  }
  // The loop above ends at the parity that has run out, so the other one is the one to finish.
  for (turn ^= 1; advance(turn);) list.add(frames.frames[next[turn]++], parities[turn], long_term);
}

void StreamReferences::add_short_term(InitialList& list, const FrameOrder& frames,
                                      PictureStructure structure) const {
  if (structure != PictureStructure::frame) return add_fields(list, frames, false, structure);
  for (int i = 0; i < frames.count; ++i) list.add(frames.frames[i], structure, false);
}

StreamReferences::InitialList StreamReferences::initial_list(int list, const StreamSlice& slice,
                                                             const StreamPicture& picture) {
  const PictureStructure structure = picture.structure;
  const bool fields = picture.is_field();
  // A field may refer to a single marked field of a frame, but a frame needs both fields marked
  // the same way.
  const auto marked = [&](FieldMask mask) { return fields ? mask != 0 : mask == kBothFields; };
  InitialList result;
  if (slice.header.slice_type == kSliceP) {
    // The negated key puts the highest frame_num_wrap, the most recently coded reference, first.
    // For a second field, that is its own frame if the first field is marked.
    const FrameOrder by_number = order([&](const StreamFrame& frame) { return marked(frame.short_term); },
                                       [](const StreamFrame& frame) { return -frame.frame_num_wrap; });
    add_short_term(result, by_number, structure);
  } else {
    // List 0 has the past pictures, the nearest first, and then the future ones; in list 1 the future ones
    // come first. If the first field of the current frame is a reference, only its own order count matters.
    const int32_t current = picture.is_bottom() ? counts_.bottom
                            : fields            ? counts_.top
                                                : std::min(counts_.top, counts_.bottom);
    const auto count_of = [&](const StreamFrame& frame) {
      // Index 1 is the bottom field. A current top field thus takes the count of the bottom field
      // coded before it, and a current bottom field that of the top.
      if (&frame == picture.frame) return int64_t{frame.poc[structure == PictureStructure::top_field]};
      return int64_t{frame.order_count(PictureStructure::frame)};
    };
    // With type 0, order counts come from slice headers, which frames made for a gap do not have,
    // so those are left out.
    const bool known = slice.seq->pic_order_cnt_type != 0;
    FrameOrder by_count = order(
        [&](const StreamFrame& frame) { return marked(frame.short_term) && (known || !frame.non_existing); },
        [&](const StreamFrame& frame) {
          const int64_t distance = count_of(frame) - current;
          const bool past = distance <= 0;
          constexpr int64_t kBehind = int64_t{1} << 40;
          // kBehind exceeds any difference of two 32-bit counts, so the second group sorts wholly
          // after the first. With current count 8 and references 4, 6 and 12, list 0 becomes 6, 4,
          // 12 and list 1 becomes 12, 6, 4.
          return (past ? -distance : distance) + (past == (list == 0) ? 0 : kBehind);
        });
    add_short_term(result, by_count, structure);
  }

  const FrameOrder by_index = order([&](const StreamFrame& frame) { return marked(frame.long_term); },
                                    [](const StreamFrame& frame) { return frame.long_term_frame_idx; });
  if (fields) {
    add_fields(result, by_index, true, structure);
  } else {
    for (int i = 0; i < by_index.count; ++i) result.add(by_index.frames[i], structure, true);
  }
  return result;
}

// begin_picture must have run, since the order counts and the frame of the picture come from
// there. Frame numbers are renewed first, as both the initial lists and their modification use
// frame_num_wrap.
void StreamReferences::make_lists(StreamSlice& slice, const StreamPicture& picture) {
  slice.refs = {};
  const SliceHeaderFields& header = slice.header;
  if (header.slice_type == kSliceI) return;
  number_frames(header.frame_num);
  InitialList initial[2];
  for (int list = 0; list < header.lists(); ++list) initial[list] = initial_list(list, slice, picture);
  // Compares the whole initial lists, before they are cut to the active length. A P slice has an
  // empty initial[1] and so is never swapped.
  const bool identical = initial[1].count > 1 && initial[0].count == initial[1].count &&
                         std::equal(initial[0].entries.begin(), initial[0].entries.begin() + initial[0].count,
                                    initial[1].entries.begin(), same_picture);
  if (identical) std::swap(initial[1].entries[0], initial[1].entries[1]);

  for (int list = 0; list < header.lists(); ++list) {
    slice.refs.count[list] = header.num_ref_idx_active[list];
    // The initial list can be shorter or longer than the active one. Places that stay empty are
    // filled by complete.
    const int count = std::min<int>(initial[list].count, header.num_ref_idx_active[list]);
    std::copy_n(initial[list].entries.begin(), count, slice.refs.list[list]);
    if (header.ref_pic_list_modification_flag[list]) modify(list, slice, picture.structure);
    complete(list, slice, picture.structure);
  }
}

// Modifies the initial list as the slice header says (clause 8.2.4.3).
void StreamReferences::modify(int list, StreamSlice& slice, PictureStructure structure) {
  const SliceHeaderFields& header = slice.header;
  const int32_t current = current_pic_num(header);
  // Picture numbers of fields run twice as far as those of frames, as each frame_num has two
  // fields.
  const int64_t max_pic_num = int64_t{max_frame_num_} << header.field_pic_flag;
  const int count = slice.refs.count[list];
  int64_t predicted = current;
  int position = 0;
  for (const RefModification& entry : header.modifications[list]) {
    const uint8_t idc = entry.modification_of_pic_nums_idc;
    // The second test keeps the insertion below within the active entries, however many
    // modifications the header has.
    if (idc == kEndOfModifications || position == count) break;
    int64_t number = entry.abs_diff_pic_num_minus1;  // for long-term references, a LongTermPicNum
    const bool long_term = idc == kLongTermPicNum;
    if (!long_term) {
      predicted += idc == kSubtractPicNum ? -(number + 1) : number + 1;
      // The remainder of a negative number is negative in C++, hence the second addition. With 16
      // numbers and current 2, going back by 4 gives -2, stored as 14; since that is above 2, the
      // number sought is 14 - 16 = -2, the frame_num_wrap of frame 14.
      predicted = (predicted % max_pic_num + max_pic_num) % max_pic_num;
      number = predicted > current ? predicted - max_pic_num : predicted;
    }
    const Target target = find(number, long_term, structure);
    RefPicture picture;
    // If the reference is not there, an entry without a frame is inserted all the same, so that
    // later entries keep their positions. complete then replaces it.
    if (target.frame != nullptr) {
      picture = {target.frame, structure, long_term};
      if (header.field_pic_flag)
        picture.structure =
            target.fields == kTopField ? PictureStructure::top_field : PictureStructure::bottom_field;
    }

    // The picture is inserted here, and removed from its former place.
    RefPicture* const place = slice.refs.list[list] + position++;
    RefPicture* const end = slice.refs.list[list] + count;
    RefPicture* former = end - 1;  // if it had none, the last entry is dropped
    if (picture.frame != nullptr)
      former =
          std::find_if(place, end - 1, [&](const RefPicture& other) { return same_picture(other, picture); });
    // Moves the entries before the former place back by one. From A B C D, inserting C at 0 gives
    // C A B D, and inserting a new E gives E A B C.
    std::copy_backward(place, former, former + 1);
    *place = picture;
  }
}

// Replaces entries whose picture is missing by another picture.
void StreamReferences::complete(int list, StreamSlice& slice, PictureStructure structure) {
  RefPicture* const begin = slice.refs.list[list];
  RefPicture* const end = begin + slice.refs.count[list];
  const RefPicture* const known =
      std::find_if(begin, end, [](const RefPicture& entry) { return entry.frame != nullptr; });
  RefPicture stand_in = {&frames_.back(), structure, false};
  if (known != end) {
    stand_in = *known;
  } else if (last_reference_ != nullptr && last_reference_->fields == kBothFields &&
             last_reference_ != current_) {
    // begin_picture already sets the field bits of the current picture, so the mask alone would
    // not show that this frame is still being decoded. Hence the comparison with current_.
    stand_in.frame = last_reference_;
  }
  for (RefPicture* entry = begin; entry != end; ++entry)
    if (entry->frame == nullptr) *entry = stand_in;
}

int StreamReferences::references() const {
  // A frame counts once, whether one or both of its fields are marked.
  return static_cast<int>(std::ranges::count_if(
      frames_, [](const StreamFrame& frame) { return (frame.short_term | frame.long_term) != 0; }));
}

// Drops the oldest references until there are no more than `most` (clause 8.2.5.3). If only long-term
// references are left, which does not happen in correct streams, the one with the lowest index is dropped.
void StreamReferences::slide_window(int most, const StreamFrame* current) {
  // Needs up-to-date values from number_frames. `current` is never dropped, so the loop must also
  // end when no other reference is left.
  while (references() > most) {
    StreamFrame* oldest = nullptr;
    const auto key = [](const StreamFrame& frame) {
      // The offset of 2^32 puts frames with only long-term marks after every frame_num_wrap. With
      // frames 15, 0 and 1 at current number 1 of 16, the keys are -1, 0 and 1, and frame 15 goes
      // first.
      return frame.short_term != 0 ? int64_t{frame.frame_num_wrap}
                                   : (int64_t{1} << 32) + frame.long_term_frame_idx;
    };
    for (StreamFrame& frame : frames_)
      if (&frame != current && (frame.short_term | frame.long_term) != 0 &&
          (oldest == nullptr || key(frame) < key(*oldest)))
        oldest = &frame;
    if (oldest == nullptr) return;
    oldest->short_term = oldest->long_term = 0;
  }
}

// Drops all long-term references with this index, but those of the frame `but`.
void StreamReferences::release_long_term(int64_t index, const StreamFrame* but) {
  for (StreamFrame& frame : frames_)
    if (frame.long_term != 0 && frame.long_term_frame_idx == index && &frame != but) frame.long_term = 0;
}

// Carries out a marking operation (clause 8.2.5.4).
void StreamReferences::apply(const RefMarking& marking, const StreamPicture& picture) {
  const PictureStructure structure = picture.structure;
  // The value is a difference minus 1: from frame 5, a value of 1 names picture 5 - 1 - 1 = 3.
  const int64_t number = current_pic_num(picture.slices.front().header) - int64_t{marking.value} - 1;
  // The limit keeps large values from turning negative in the signed index.
  const auto index = static_cast<int32_t>(std::min<uint32_t>(
      marking.operation == kShortToLongTerm ? marking.long_term_frame_idx : marking.value, 16));
  switch (marking.operation) {
    case kDropShortTerm:
      if (const Target target = find(number, false, structure); target.frame != nullptr)
        target.frame->short_term &= ~target.fields;
      break;
    case kDropLongTerm:
      if (const Target target = find(marking.value, true, structure); target.frame != nullptr)
        target.frame->long_term &= ~target.fields;
      break;
    case kShortToLongTerm:
      if (const Target target = find(number, false, structure); target.frame != nullptr) {
        release_long_term(index, target.frame);
        // A frame has one index for both fields. If the other field is already long-term under
        // this index, it stays; under a different one, it would wrongly get the new index, so its
        // mark goes.
        if (target.frame->long_term_frame_idx != index) target.frame->long_term = 0;
        target.frame->short_term &= ~target.fields;
        target.frame->long_term |= target.fields;
        target.frame->long_term_frame_idx = index;
      }
      break;
    case kLimitLongTerm:  // indices up to value - 1 stay
      // A value of 2 keeps indices 0 and 1, and a value of 0 drops every long-term reference.
      for (StreamFrame& frame : frames_)
        if (frame.long_term != 0 && frame.long_term_frame_idx >= index) frame.long_term = 0;
      break;
    case kDropAll:
      // The current picture gets its own mark only after all operations, in finish_picture, so it
      // survives this one.
      for (StreamFrame& frame : frames_) frame.short_term = frame.long_term = 0;
      break;
    case kCurrentToLongTerm:
      release_long_term(index, current_);
      if (current_->long_term_frame_idx != index) current_->long_term = 0;
      current_->long_term |= field_mask(structure);
      current_->long_term_frame_idx = index;
      break;
  }
}

// Must run before the next begin_picture, which looks at the marks and numbers set here. The
// picture must have a slice, as the marking operations are read from the first.
void StreamReferences::finish_picture(const StreamPicture& picture) {
  const StreamSlice& slice = picture.slices.front();
  const SliceHeaderFields& header = slice.header;
  const FieldMask fields = field_mask(picture.structure);
  StreamFrame& frame = *current_;
  if (picture.reference) {
    number_frames(header.frame_num);
    if (picture.idr) {
      // Clears the marks of the current frame as well, which are then set anew.
      for (StreamFrame& other : frames_) other.short_term = other.long_term = 0;
      frame.long_term_frame_idx = 0;
      if (header.long_term_reference_flag) frame.long_term = fields;
    } else if (header.adaptive_ref_pic_marking_mode_flag) {
      for (const RefMarking& marking : header.marking) {
        if (marking.operation == kEndOfMarking) break;
        apply(marking, picture);
      }
    }
    // Short-term is the default, unless the IDR flag or an operation above has made these fields
    // long-term.
    if ((frame.long_term & fields) == 0) frame.short_term |= fields;
    // Runs after explicit marking, too, so that capacity_ holds even if the operations free too
    // little. The current frame is exempt, as it was just marked.
    slide_window(capacity_, &frame);
    previous_frame_num_ = header.frame_num;
    last_reference_ = &frame;
    if (restarts_counts(header)) {
      const int32_t first = picture.is_field() ? counts_.top : std::min(counts_.top, counts_.bottom);
      for (int32_t& count : frame.poc) count -= first;
      // Numbering goes on from 0 after such a picture: a next frame_num of 1 is then no gap.
      frame.frame_num = previous_frame_num_ = 0;
    }
  }
  order_counts_.finish(slice, counts_);
  restart_was_lost_ = false;
}

// Marks and previous_frame_num_ stay as they were, so the number of a lost reference shows up as a
// gap at the next picture, and fill_gap makes a frame for it.
void StreamReferences::drop_picture(const StreamPicture& picture) {
  current_->fields &= ~field_mask(picture.structure);
  current_ = nullptr;
  const StreamSlice& slice = picture.slices.front();
  // Carried over to the next picture, which reports it in counts_restart. If that one is dropped
  // as well, the flag passes on, until finish_picture clears it.
  restart_was_lost_ = picture.counts_restart || (picture.reference && restarts_counts(slice.header));
  order_counts_.finish(slice, counts_);
}

}  // namespace h264out
