/*
 * Draws a small H.264 stream from one seed and writes it out. A sequence begins with its parameter
 * sets and an IDR picture; then come frames, coded whole or as two fields, each picture in one or
 * more slices whose macroblocks come from RandomSlice. The reference frames are tracked as a
 * decoder would track them, since frame numbers, marking operations and list commands only make
 * sense against the state that the stream has led to. So whatever a slice header does to the
 * references must be matched by the same change to that state, in coding order.
 */
#include "random_stream.h"

#include <algorithm>
#include <random>
#include <set>

#include "bitstream/parameter_sets.h"
#include "bitstream/slice_data.h"
#include "bitstream/slice_header.h"
#include "random_slice.h"

namespace h264out::test {
namespace {

// The decoder that judges these streams is FFmpeg's. They leave out what it does wrongly, as seen in
// version 5.1.

constexpr int kMaxRefFrames = 4;

// A reference frame, as far as lists and marking depend on it.
struct Reference {
  // Unique in the whole stream, as the frame counter is not reset by a new sequence; the sets of
  // uses name frames by it.
  int id = 0;
  int frame_num = 0;
  int long_term_idx = -1;  // -1: a short-term reference
  bool one_field = false;  // the first field of the current frame
  std::set<int> uses;      // the references of its own lists
};

struct Picture {
  enum Structure { kFrame, kTop, kBottom } structure = kFrame;
  bool idr = false, reference = true, second_field = false, mbaff = false;
  SliceType type = kSliceI;
  int frame_num = 0;
  int poc = 0;  // of the frame's first field

  bool is_field() const { return structure != kFrame; }
};

// One object makes one stream. All choices come from one random generator, which also seeds the
// slices, so a draw that is added, dropped or moved changes everything after it for the same seed.
class Generator {
 public:
  Generator(const StreamOptions& options, uint32_t seed) : options_(options), random_(seed) {}

  std::vector<uint8_t> run() {
    const int frames = 8 + random(8);
    // The count is checked between groups only, so a stream can become longer than drawn: with 14
    // of 15 frames coded, an IDR frame, another frame and two B frames still lead to 18.
    while (frames_ < frames) {
      if (frames_ == 0 || chance(8)) begin_sequence();
      // A group is one frame and up to two B frames that are shown before it but coded after it.
      // From display position 0 with two between, the first is coded at 3, then those at 1 and 2
      // in either order.
      const int between = options_.b_slices ? random(3) : 0;
      display_ += between + 1;
      // The decoder that judges these streams goes on with the old order count of such a picture.
      if (!options_.b_slices && chance(10)) {
        restart();
        continue;
      }
      code_frame(options_.b_slices && chance(20) ? kSliceB : kSliceP, display_, chance(85));
      std::vector<int> order(between);
      for (int i = 0; i < between; ++i) order[i] = display_ - between + i;
      std::shuffle(order.begin(), order.end(), random_);
      for (const int position : order) code_frame(kSliceB, position, chance(50));
    }
    return {out_.bytes().begin(), out_.bytes().end()};
  }

 private:
  int random(int count) { return static_cast<int>(random_() % static_cast<uint32_t>(count)); }
  // Both ends are included. high must not be below low: a count of 0 would divide by zero.
  int between(int low, int high) { return low + random(high - low + 1); }
  bool chance(int percent) { return random(100) < percent; }
  // Only these profiles have the 8x8 transform, scaling matrices and a second chroma QP offset.
  bool high() const { return options_.profile_idc >= 100; }

  // --- Parameter sets ---

  void begin_sequence() {
    draw_seq();
    write_sps(scratch_, out_, seq_, true);
    for (int id = 0; id < 3; ++id) {
      draw_pic(id);
      write_pps(scratch_, out_, seq_, pics_[id], true);
    }
    // An IDR picture drops all references, so the tracked state starts again with it.
    // last_frame_num_ needs no reset here, because set_order_count() ignores it for an IDR
    // picture.
    references_.clear();
    long_terms_allowed_ = false;
    frame_num_ = display_ = frame_num_offset_ = 0;
    // Two IDR pictures in a row must differ in this number, or a decoder could take them for one.
    idr_pic_id_ = (idr_pic_id_ + 1) % 8;
    code_frame(kSliceI, 0, true, true);
  }

  void draw_seq() {
    seq_ = {};
    seq_.profile_idc = options_.profile_idc;
    seq_.level_idc = 40;
    seq_.chroma_format_idc = options_.chroma_format;
    seq_.bit_depth_luma_minus8 = seq_.bit_depth_chroma_minus8 = options_.depth - 8;
    seq_.log2_max_frame_num_minus4 = random(3);
    // Type 2 ties the output order to the coding order, which rules it out with B frames that are
    // shown before a frame coded earlier.
    seq_.pic_order_cnt_type = options_.b_slices ? random(2) : random(3);
    seq_.log2_max_pic_order_cnt_lsb_minus4 = between(2, 6);
    seq_.offset_for_non_ref_pic = between(-3, 3);
    seq_.offset_for_top_to_bottom_field = 1;
    seq_.num_ref_frames_in_pic_order_cnt_cycle = random(3);
    for (int i = 0; i < 2; ++i) seq_.offset_for_ref_frame[i] = between(1, 6);
    seq_.max_num_ref_frames = between(options_.temporal_direct ? 3 : 1, kMaxRefFrames);
    const bool interlaced = options_.pictures != StreamOptions::kFrames;
    seq_.pic_width_in_mbs_minus1 = kWidth - 1;
    // Where fields are allowed, a map unit is two macroblock rows: 6 rows are 3 units, sent as 2.
    seq_.pic_height_in_map_units_minus1 = kHeight / (interlaced ? 2 : 1) - 1;
    seq_.frame_mbs_only_flag = !interlaced;
    seq_.mb_adaptive_frame_field_flag = options_.pictures == StreamOptions::kMbaffAndFields;
    // The standard demands this flag wherever fields are allowed.
    seq_.direct_8x8_inference_flag = interlaced || chance(50);
    if (high() && chance(50)) draw_matrix(seq_.scaling);
    seq_.vui_parameters_present_flag = true;
    seq_.vui.bitstream_restriction_flag = true;
    seq_.vui.motion_vectors_over_pic_boundaries_flag = true;
    seq_.vui.log2_max_mv_length_horizontal = seq_.vui.log2_max_mv_length_vertical = 16;
    seq_.vui.max_num_reorder_frames = options_.b_slices ? 3 : 0;
    seq_.vui.max_dec_frame_buffering = kMaxRefFrames + 4;
  }

  // A 4x4 or an 8x8 list that is left out is derived from the one before it.
  void draw_matrix(ScalingMatrix& matrix) {
    matrix.present = true;
    for (int i = 0; i < 8; ++i) {
      matrix.list_present[i] = chance(50);
      matrix.use_default[i] = matrix.list_present[i] && chance(25);
    }
    for (auto& list : matrix.list4x4)
      for (auto& weight : list) weight = static_cast<uint8_t>(between(8, 32));
    for (auto& list : matrix.list8x8)
      for (auto& weight : list) weight = static_cast<uint8_t>(between(8, 32));
  }

  void draw_pic(int id) {
    PicParams& pic = pics_[id] = {};
    pic.pic_parameter_set_id = 5 * id;
    pic.entropy_coding_mode_flag = options_.cabac;
    pic.bottom_field_pic_order_in_frame_present_flag = chance(50);
    pic.num_ref_idx_l0_default_active_minus1 = random(3);
    pic.num_ref_idx_l1_default_active_minus1 = random(3);
    pic.weighted_pred_flag = options_.profile_idc > 66 && chance(50);
    pic.weighted_bipred_idc = options_.b_slices ? random(3) : 0;
    pic.pic_init_qp_minus26 = between(-10, 10);
    // Below the High profiles the second offset is not sent and a decoder uses the first for both
    // planes, so the two have to be equal there.
    pic.chroma_qp_index_offset = pic.second_chroma_qp_index_offset = between(-12, 12);
    // In MBAFF frames, the decoder that judges these streams predicts 8x8 blocks from the corner of an inter
    // macroblock.
    pic.constrained_intra_pred_flag = options_.pictures != StreamOptions::kMbaffAndFields && chance(30);
    if (!high()) return;
    pic.transform_8x8_mode_flag = chance(70);
    pic.second_chroma_qp_index_offset = between(-12, 12);
    if (chance(40)) draw_matrix(pic.scaling);
  }

  // --- Pictures ---

  // Operation 5 makes a picture the beginning of everything that follows, nearly as an IDR picture is.
  void restart() {
    restarts_ = true;
    code_frame(kSliceP, display_, true);
    restarts_ = false;
    // The picture is coded with its own frame number and position, and only afterwards counts as
    // number 0 at position 0. set_marking() leaves the references alone in this case, so all but
    // the last, which is the picture itself, go here.
    references_.erase(references_.begin(), references_.end() - 1);
    references_.back().frame_num = 0;
    long_terms_allowed_ = false;
    frame_num_ = last_frame_num_ = frame_num_offset_ = display_ = 0;
  }

  void code_frame(SliceType type, int position, bool reference, bool idr = false) {
    // Order-count type 2 has no number for a second one in a row.
    reference |= seq_.pic_order_cnt_type == 2 && !last_is_reference_;
    last_is_reference_ = reference;
    Picture picture = {
        .idr = idr, .reference = reference, .type = type, .frame_num = idr ? 0 : next_frame_num()};
    picture.poc = 2 * position;
    Reference current;
    current.id = ++frames_;
    current.frame_num = picture.frame_num;
    const bool fields = options_.pictures != StreamOptions::kFrames && !restarts_ && chance(50);
    picture.mbaff = options_.pictures == StreamOptions::kMbaffAndFields && !fields;
    if (!fields) {
      code_picture(picture, current);
      if (reference) references_.push_back(current);
    } else {
      picture.structure = chance(70) ? Picture::kTop : Picture::kBottom;
      code_picture(picture, current);
      // The first field has to be among the references before the second is coded, which may refer
      // to it.
      current.one_field = true;
      if (reference) references_.push_back(current);
      picture.structure = picture.structure == Picture::kTop ? Picture::kBottom : Picture::kTop;
      picture.second_field = true;
      // Only the first field of an IDR frame is an IDR picture.
      picture.idr = false;
      // Where the co-located picture would be the first field of the same frame, the decoder that judges
      // these streams looks for it in the second.
      if ((type == kSliceI && chance(70)) || (type == kSliceB && reference)) picture.type = kSliceP;
      code_picture(picture, current);
      if (reference) {
        references_.back().one_field = false;
        // The entry was copied after the first field, while current has gathered the uses of both
        // by now.
        references_.back().uses = current.uses;
      }
    }
    // A frame that is not a reference does not use up its number: after reference 3, a B frame
    // gets 4, and so does the frame after it.
    if (reference) frame_num_ = picture.frame_num;
  }

  int max_frame_num() const { return 16 << seq_.log2_max_frame_num_minus4; }
  int next_frame_num() const { return (frame_num_ + 1) % max_frame_num(); }

  void code_picture(const Picture& picture, Reference& current) {
    SliceHeaderFields fields;
    fields.frame_num = static_cast<uint32_t>(picture.frame_num);
    fields.field_pic_flag = picture.is_field();
    fields.bottom_field_flag = picture.structure == Picture::kBottom;
    fields.idr_pic_id = static_cast<uint32_t>(idr_pic_id_);
    set_order_count(picture, fields);
    // Marking takes effect after the picture, but its slice headers already carry it. So it is
    // settled first, the slices are coded against the references from before, and the new state
    // comes into force at the end.
    const std::vector<Reference> before = references_;
    if (picture.reference && !picture.idr) set_marking(picture, fields);
    const std::vector<Reference> after = references_;
    references_ = before;

    const bool in_order = options_.temporal_direct;  // every slice has all references in their initial order
    const PicParams& pic = pics_[random(3)];
    const int mbs = kWidth * kHeight / (picture.is_field() ? 2 : 1), cell = picture.mbaff ? 2 : 1;
    const bool mixed = chance(40);
    fields.one_slice_type = !mixed;
    for (int first = 0; first < mbs;) {
      // In MBAFF frames a slice holds whole macroblock pairs, so its size is a multiple of 2.
      const int end = chance(50) ? mbs : std::min(mbs, first + cell * between(1, mbs / cell));
      SliceType type = picture.type;
      // In a mixed picture a B slice can become P or I, and a P slice I. With temporal direct, B
      // pictures get no P slices, because the initial list 0 of a P slice is ordered differently
      // from that of a B slice.
      if (mixed && type != kSliceI && chance(40))
        type = type == kSliceB && !in_order && chance(50) ? kSliceP : kSliceI;
      code_slice(picture, pic, fields, type, first, end, current);
      first = end;
    }
    references_ = after;
  }

  // What the counts would be without the differences that are sent (clause 8.2.1).
  void set_order_count(const Picture& picture, SliceHeaderFields& fields) {
    const bool bottom = picture.structure == Picture::kBottom;
    // Positions count frames, order counts count fields: the frame at 3 has 6, and its bottom
    // field 7, whichever field is coded first.
    const int poc = picture.poc + (picture.is_field() && bottom);
    // Only the low bits are sent: with 6 of them, 70 becomes 6.
    fields.pic_order_cnt_lsb =
        static_cast<uint32_t>(poc) & ((16u << seq_.log2_max_pic_order_cnt_lsb_minus4) - 1);
    fields.delta_pic_order_cnt_bottom = random(2);
    // A number below that of the picture before has wrapped. With 16 numbers, going from 15 to 0
    // adds 16, so offset plus number keeps rising.
    if (picture.idr)
      frame_num_offset_ = 0;
    else if (last_frame_num_ > picture.frame_num)
      frame_num_offset_ += max_frame_num();
    last_frame_num_ = picture.frame_num;
    if (seq_.pic_order_cnt_type != 1) return;
    const int cycle = seq_.num_ref_frames_in_pic_order_cnt_cycle;
    // The offsets of the cycle are added up, one for each frame number. With offsets 3 and 5,
    // number 3 gives 3 + 5 + 3 = 11; a picture that is not a reference stops one earlier, at 8,
    // and adds an offset of its own. What is sent leads back to the wanted count: for 6 instead of
    // 11, it is -5.
    int count = cycle == 0 ? 0 : frame_num_offset_ + picture.frame_num, expected = 0;
    if (!picture.reference && count > 0) --count;
    for (int i = 0; i < count; ++i) expected += seq_.offset_for_ref_frame[static_cast<size_t>(i % cycle)];
    if (!picture.reference) expected += seq_.offset_for_non_ref_pic;
    if (bottom) expected += seq_.offset_for_top_to_bottom_field;
    fields.delta_pic_order_cnt[0] = poc - expected;
    fields.delta_pic_order_cnt[1] = random(2);
  }

  // --- References ---

  // The pictures that a list can refer to, in no particular order.
  struct Entry {
    // Points into references_, so an entry is only valid until that vector changes.
    const Reference* reference;
    bool same_parity;
  };
  std::vector<Entry> entries(const Picture& picture) const {
    std::vector<Entry> all;
    for (const Reference& reference : references_) {
      // A whole reference frame gives a field two entries, one of each parity. With two such
      // frames and the first field of its own frame, a second field has 5.
      if (!picture.is_field() || !reference.one_field) all.push_back({&reference, true});
      if (picture.is_field()) all.push_back({&reference, false});
    }
    return all;
  }

  int pic_num(const Picture& picture, const Entry& entry) const {
    const Reference& reference = *entry.reference;
    int number = reference.long_term_idx;
    // A short-term number above the current one dates from before the wrap and turns negative:
    // with 16 numbers, 14 seen from frame 2 is -2. For a field it is doubled, with 1 added for the
    // same parity: -3 and -4.
    if (number < 0)
      number = reference.frame_num > picture.frame_num ? reference.frame_num - max_frame_num()
                                                       : reference.frame_num;
    return picture.is_field() ? 2 * number + entry.same_parity : number;
  }
  int current_pic_num(const Picture& picture) const {
    return picture.is_field() ? 2 * picture.frame_num + 1 : picture.frame_num;
  }

  // Chooses a sliding window, or operations that leave room for the picture.
  void set_marking(const Picture& picture, SliceHeaderFields& fields) {
    // The first field has already made room for the whole frame.
    if (picture.second_field) return;
    if (restarts_) {
      fields.adaptive_ref_pic_marking_mode_flag = true;
      fields.marking[0].operation = kDropAll;
      return;
    }
    const auto full = [&] { return static_cast<int>(references_.size()) >= seq_.max_num_ref_frames; };
    // References are appended in coding order, so the first short-term one is what a sliding
    // window drops.
    const auto oldest = [&] {
      return std::find_if(references_.begin(), references_.end(),
                          [](const Reference& r) { return r.long_term_idx < 0; });
    };
    // A sliding window drops short-term references only. Where long-term ones fill all places, it
    // takes operations to make room.
    if (!chance(options_.temporal_direct ? 5 : 30) && (!full() || oldest() != references_.end())) {
      if (full()) references_.erase(oldest());
      return;
    }
    fields.adaptive_ref_pic_marking_mode_flag = true;
    size_t count = 0;
    const auto add = [&](uint8_t operation, int value, int idx = 0) {
      fields.marking[count++] = {.operation = operation,
                                 .value = static_cast<uint32_t>(value),
                                 .long_term_frame_idx = static_cast<uint32_t>(idx)};
    };
    // Both fields of a frame are marked alike.
    const auto mark = [&](uint8_t operation, const Reference& reference, int idx = 0) {
      // Each field has a number of its own, so a field picture sends the operation twice.
      // Short-term references are named by their distance less 1: a field of frame 5 has number
      // 11, and the fields of frame 3 have 7 and 6, sent as 3 and 4. Long-term ones are dropped by
      // their number itself.
      for (int parity = 0; parity < (picture.is_field() ? 2 : 1); ++parity) {
        const int number = pic_num(picture, {&reference, parity == 0});
        add(operation, operation == kDropLongTerm ? number : current_pic_num(picture) - number - 1, idx);
      }
    };
    // After an IDR picture or operation 5, no long-term index is allowed until this limit is sent,
    // so it goes ahead of the first conversion.
    if (!long_terms_allowed_) {
      add(kLimitLongTerm, kMaxRefFrames);
      long_terms_allowed_ = true;
    }
    // Goes on at least until there is room for the current picture. The operation is written
    // before the erase, as it needs the number of the victim.
    while (full() || (!references_.empty() && chance(20))) {
      const auto victim = references_.begin() + random(static_cast<int>(references_.size()));
      mark(victim->long_term_idx < 0 ? kDropShortTerm : kDropLongTerm, *victim);
      references_.erase(victim);
    }
    const auto kept = oldest();
    if (kept != references_.end() && chance(60)) {
      // Takes the lowest free index: with 0 and 2 in use, it is 1. The operation names the
      // reference by its short-term number, so it must be written before long_term_idx is set.
      int idx = 0;
      while (std::any_of(references_.begin(), references_.end(),
                         [&](auto& r) { return r.long_term_idx == idx; }))
        ++idx;
      mark(kShortToLongTerm, *kept, idx);
      kept->long_term_idx = idx;
    }
  }

  void draw_modifications(const Picture& picture, SliceHeaderFields& fields, int list) {
    const std::vector<Entry> all = entries(picture);
    const int max_pic_num = max_frame_num() * (picture.is_field() ? 2 : 1);
    // Each short-term command is relative to the one before it, the first to the current picture.
    // Long-term commands leave this number as it is.
    int predicted = current_pic_num(picture), i = 0;
    for (; i < fields.num_ref_idx_active[list]; ++i) {
      const Entry entry = all[random(static_cast<int>(all.size()))];
      RefModification& command = fields.modifications[list][i];
      const int number = pic_num(picture, entry);
      if (entry.reference->long_term_idx >= 0) {
        command = {kLongTermPicNum, static_cast<uint32_t>(number)};
        continue;
      }
      // Numbers go round in a circle. From frame 2 of 16 to reference -2, which wraps to 14, the
      // step is 12, sent as 11. A step of 0, as when an entry is drawn twice in a row, becomes a
      // whole turn, because a size less 1 cannot express it.
      const int wrapped = (number + max_pic_num) % max_pic_num, difference = wrapped - predicted;
      const int size = difference == 0 ? max_pic_num : std::abs(difference);
      command = {difference > 0 ? kAddPicNum : kSubtractPicNum, static_cast<uint32_t>(size - 1)};
      predicted = wrapped;
    }
    fields.ref_pic_list_modification_flag[list] = true;
    fields.modifications[list][i] = {};
  }

  // Whether a P picture only refers to the latest one. Then it can be a co-located picture for longer.
  bool uses_latest(const SliceHeaderFields& fields) const {
    // The initial list 0 of a P frame starts with the latest short-term reference, so a single
    // active entry is enough. The slice type must be set by now, and there must be a reference.
    return options_.temporal_direct && fields.slice_type == kSliceP && references_.back().long_term_idx < 0;
  }

  void draw_lists(const Picture& picture, SliceHeaderFields& fields) {
    const int available = static_cast<int>(entries(picture).size());
    for (int list = 0; list < fields.lists(); ++list) {
      fields.ref_pic_list_modification_flag[list] = false;
      fields.num_ref_idx_active[list] = static_cast<uint8_t>(between(1, available));
      if (options_.temporal_direct) {
        fields.num_ref_idx_active[list] = static_cast<uint8_t>(uses_latest(fields) ? 1 : available);
      } else if (chance(40)) {
        // Only a modified list may be longer than the number of entries: its commands can name a
        // picture twice, while the initial order would leave the rest without one.
        fields.num_ref_idx_active[list] = static_cast<uint8_t>(between(1, available + 2));
        draw_modifications(picture, fields, list);
      }
    }
  }

  // A co-located macroblock can be of any reference, and all that it refers to must be in list 0.
  bool may_be_temporal() const {
    std::set<int> known;
    // If 3 and 5 are held and 3 was coded from 1, the answer is no, because 1 is gone.
    for (const Reference& reference : references_) known.insert(reference.id);
    return std::all_of(references_.begin(), references_.end(), [&](const Reference& reference) {
      return std::includes(known.begin(), known.end(), reference.uses.begin(), reference.uses.end());
    });
  }

  void draw_weights(SliceHeaderFields& fields) {
    fields.luma_log2_weight_denom = static_cast<uint8_t>(random(6));
    fields.chroma_log2_weight_denom = static_cast<uint8_t>(random(6));
    // Weights stay near a factor of one: 28 to 36 for a denominator of 5. Offsets grow with the
    // depth, up to 80 either way at 10 bits.
    const auto weight = [&](int denom) { return static_cast<int16_t>((1 << denom) + between(-4, 4)); };
    const auto offset = [&] { return static_cast<int16_t>(between(-20, 20) * (1 << (options_.depth - 8))); };
    for (auto& list : fields.weights)
      for (RefWeightSyntax& entry : list) {
        entry.luma_flag = chance(50);
        entry.chroma_flag = chance(50);
        entry.luma_weight = weight(fields.luma_log2_weight_denom);
        entry.luma_offset = offset();
        for (int c = 0; c < 2; ++c) {
          entry.chroma_weight[c] = weight(fields.chroma_log2_weight_denom);
          entry.chroma_offset[c] = offset();
        }
      }
  }

  // --- Slices ---

  // The decoder that judges these streams has two faults. In fields that are not filtered across slices, it
  // predicts intra blocks from a corner that is filtered already. And where a P slice follows a B slice, it
  // compares the vectors of one list only.
  uint8_t filter_mode(const Picture& picture, bool mixed) {
    // Mode 0 filters all edges, 1 none, and 2 all but those between slices. Fields get 0 or 1 and
    // frames 0 to 2; in mixed B pictures 0 is left out, so a field there always gets 1.
    const int first = mixed && picture.type == kSliceB ? 1 : 0, last = picture.is_field() ? 1 : 2;
    return static_cast<uint8_t>(between(first, last));
  }

  void code_slice(const Picture& picture, const PicParams& pic, SliceHeaderFields fields, SliceType type,
                  int first, int end, Reference& current) {
    if (entries(picture).empty()) type = kSliceI;
    const bool mixed = !fields.one_slice_type;
    fields.slice_type = type;
    fields.one_slice_type &= type == picture.type;
    // In MBAFF frames the header counts pairs: macroblock 14 is sent as 7.
    fields.first_mb_in_slice = static_cast<uint32_t>(picture.mbaff ? first / 2 : first);
    if (type != kSliceI) {
      draw_lists(picture, fields);
      draw_weights(fields);
      // The first entry of a second field is not of its own frame.
      const Reference* const latest = &references_.back() - (picture.second_field && references_.size() > 1);
      for (const Reference& reference : references_)
        if (!uses_latest(fields) || &reference >= latest) current.uses.insert(reference.id);
    }
    fields.direct_spatial_mv_pred_flag = !options_.temporal_direct || !may_be_temporal() || chance(20);
    fields.cabac_init_idc = static_cast<uint8_t>(random(3));
    const int qp = between(15, 40);
    // A decoder adds the three parts up again: for QP 30 and an initial -5, the difference is 9,
    // and 26 - 5 + 9 = 30.
    fields.slice_qp_delta = qp - 26 - pic.pic_init_qp_minus26;
    fields.disable_deblocking_filter_idc = filter_mode(picture, mixed);
    fields.slice_alpha_c0_offset_div2 = static_cast<int8_t>(between(-6, 6));
    fields.slice_beta_offset_div2 = static_cast<int8_t>(between(-6, 6));

    // Above 8 bits, the decoder that judges these streams filters beside I_PCM macroblocks as if their QP was
    // not 0.
    const bool pcm = options_.depth == 8 && chance(30);
    // The macroblocks have to fit the headers: with more references here than the lists have
    // active entries, an index could point past the end of a list.
    const SliceOptions slice_options = {.type = type,
                                        .mbaff = picture.mbaff,
                                        .field_picture = picture.is_field(),
                                        .transform_8x8 = pic.transform_8x8_mode_flag,
                                        .chroma_format = options_.chroma_format,
                                        .depth = options_.depth,
                                        .depth_chroma = options_.depth,
                                        .pcm = pcm,
                                        .first_mb = first,
                                        .refs = fields.num_ref_idx_active[0],
                                        .level_bits = 1 + random(4),
                                        .width = kWidth,
                                        .height = kHeight,
                                        .end_mb = end,
                                        .refs1 = fields.num_ref_idx_active[1],
                                        .qp = qp,
                                        .small_parts = true,
                                        .direct_8x8_inference = seq_.direct_8x8_inference_flag,
                                        .constrained_intra = pic.constrained_intra_pred_flag,
                                        .bounded = true};
    const RandomSlice slice(slice_options, options_.cabac, random_());
    SliceSyntax syntax = slice.syntax();
    // The slice options have no place for this choice, but the contexts of CABAC must start from
    // the table that the header names.
    syntax.cabac_init_idc = fields.cabac_init_idc;
    // Every value but 0 marks a reference, so the slices of one picture may differ in it.
    const NalUnitHeader nal = {.ref_idc = static_cast<uint8_t>(picture.reference ? 1 + random(3) : 0),
                               .type = picture.idr ? kNalIdrSlice : kNalSlice};
    // The data goes on at the bit where the header ends, so both share a buffer, and only the
    // finished slice becomes a NAL unit.
    write_slice_header(scratch_, fields, seq_, pic, nal);
    SliceDataWriter data(syntax, scratch_);
    for (int mb = first; mb < end; ++mb) data.write_macroblock(mb, slice.levels(mb).data());
    data.finish();
    write_nal_unit(scratch_.bytes(), out_, nal);
  }

  static constexpr int kWidth = 6, kHeight = 6;

  const StreamOptions options_;
  std::mt19937 random_;
  BitWriter scratch_{std::pmr::get_default_resource()}, out_{std::pmr::get_default_resource()};
  SeqParams seq_;
  PicParams pics_[3];
  std::vector<Reference> references_;
  int frames_ = 0, display_ = 0;
  int frame_num_ = 0, last_frame_num_ = 0, frame_num_offset_ = 0, idr_pic_id_ = 0;
  bool restarts_ = false, long_terms_allowed_ = false, last_is_reference_ = true;
};

}  // namespace

std::vector<uint8_t> random_stream(const StreamOptions& options, uint32_t seed) {
  return Generator(options, seed).run();
}

std::vector<uint8_t> random_streams(const StreamOptions& options, uint32_t first_seed, uint32_t last_seed) {
  std::vector<uint8_t> all;
  // Both ends are included: seeds 3 to 5 give three streams. They can simply be joined, as each
  // begins with its own parameter sets and an IDR picture.
  for (uint32_t seed = first_seed; seed <= last_seed; ++seed) {
    const std::vector<uint8_t> next = random_stream(options, seed);
    all.insert(all.end(), next.begin(), next.end());
  }
  return all;
}

}  // namespace h264out::test
