/*
 * Turns the bytes of a slice NAL unit into header fields and judges the result.
 * unescape_nal_unit() has to fill the buffer first. read_slice_header() then runs a HeaderReader
 * over it, which looks up the parameter sets and decodes the elements in stream order, since the
 * presence and length of many depend on earlier ones. A value out of range is noted without
 * stopping, and makes the whole header count as damaged at the end. find_unsupported() and
 * begins_new_picture() read no bits, and work on slices whose header was read.
 */
#include "reader/slice_header_reader.h"

#include <algorithm>
#include <cstring>
#include <utility>

#include "reader/rbsp_reader.h"
#include "settings/levels.h"

namespace h264out {
namespace {

constexpr const char* kDamaged = "a slice header is damaged";

// Reads the header element by element, as clause 7.3.3 has it.
class HeaderReader {
 public:
  HeaderReader(StreamSlice& slice, ParameterSets& sets)
      : r_(slice.rbsp), slice_(slice), f_(slice.header), sets_(sets) {}

  const char* read() {
    // Declarators are evaluated from left to right, so these are read in stream order. What
    // follows can't be parsed without the sets that pic_id leads to.
    const uint32_t first_mb = r_.ue(), type = r_.ue(), pic_id = r_.ue();
    if (r_.failed() || type > 9) return kDamaged;
    ParameterSets::Pair pair;
    if (const char* reason = sets_.find(pic_id, pair)) return reason;
    slice_.seq = std::move(pair.seq);
    slice_.pic = std::move(pair.pic);
    // Clears what an earlier header left, so that elements that are not sent keep their defaults.
    f_ = {};
    f_.first_mb_in_slice = first_mb;
    set_type(type);
    read_picture();
    if (f_.slice_type != kSliceI) read_references();
    if (slice_.nal.ref_idc != 0) read_marking();
    read_coding();
    return good_ && !r_.failed() ? nullptr : kDamaged;
  }

 private:
  const SeqParams& seq() const { return *slice_.seq; }
  const PicParams& pic() const { return *slice_.pic; }
  bool idr() const { return slice_.nal.type == kNalIdrSlice; }
  // Notes a failure for the end of read() and lets reading go on. A value that serves as a count,
  // an index or a shift therefore has to be clamped as well.
  void expect(bool condition) { good_ = good_ && condition; }

  void set_type(uint32_t type) {
    // Types 5 to 9 repeat 0 to 4: 8 gives 8 % 5 = 3, which is P with switching set.
    static constexpr SliceType kTypes[5] = {kSliceP, kSliceB, kSliceI, kSliceP, kSliceI};
    f_.slice_type = kTypes[type % 5];
    slice_.switching = type % 5 > 2;
  }

  void read_picture() {
    if (seq().separate_colour_plane_flag) r_.skip(2);
    f_.frame_num = r_.u(seq().log2_max_frame_num_minus4 + 4);
    if (!seq().frame_mbs_only_flag) {
      f_.field_pic_flag = r_.flag();
      if (f_.field_pic_flag) f_.bottom_field_flag = r_.flag();
    }
    const bool mbaff = seq().mb_adaptive_frame_field_flag && !f_.field_pic_flag;
    // With frame_mbs_only_flag 0, a map unit covers two macroblock rows of a frame. For 34 map
    // units, a plain frame has 68 rows, a field 34, and an MBAFF frame 34 rows of pairs.
    const int32_t rows = (seq().pic_height_in_map_units_minus1 + 1)
                         << (!seq().frame_mbs_only_flag && !f_.field_pic_flag && !mbaff);
    const int32_t units = (seq().pic_width_in_mbs_minus1 + 1) * rows;  // macroblocks, or pairs
    expect(f_.first_mb_in_slice < static_cast<uint32_t>(units));
    // In MBAFF frames first_mb_in_slice counts pairs, so 45 becomes address 90. A value that
    // failed the check gives 0, not an address outside the picture.
    slice_.first_mb = good_ ? static_cast<int32_t>(f_.first_mb_in_slice << mbaff) : 0;
    if (idr()) {
      f_.idr_pic_id = r_.ue();
      expect(f_.idr_pic_id <= 65535);
    }
    read_order_count();
    if (pic().redundant_pic_cnt_present_flag) slice_.redundant_pic_cnt = r_.ue();
  }

  void read_order_count() {
    const bool both = pic().bottom_field_pic_order_in_frame_present_flag && !f_.field_pic_flag;
    f_.delta_pic_order_cnt_bottom = 0;
    if (seq().pic_order_cnt_type == 0) {
      f_.pic_order_cnt_lsb = r_.u(seq().log2_max_pic_order_cnt_lsb_minus4 + 4);
      if (both) f_.delta_pic_order_cnt_bottom = r_.se();
    } else if (seq().pic_order_cnt_type == 1 && !seq().delta_pic_order_always_zero_flag) {
      f_.delta_pic_order_cnt[0] = r_.se();
      if (both) f_.delta_pic_order_cnt[1] = r_.se();
    }
  }

  void read_references() {
    if (f_.slice_type == kSliceB) f_.direct_spatial_mv_pred_flag = r_.flag();
    uint32_t counts[2] = {pic().num_ref_idx_l0_default_active_minus1 + 1u,
                          pic().num_ref_idx_l1_default_active_minus1 + 1u};
    if (r_.flag())
      for (int list = 0; list < f_.lists(); ++list) counts[list] = r_.ue() + 1;
    // The default counts are checked, too: 20 entries pass in a field, but in a frame they are
    // damage and are cut to 16. The clamped count bounds the loops over the weights.
    const uint32_t most = f_.field_pic_flag ? 32 : 16;
    for (int list = 0; list < f_.lists(); ++list) {
      expect(counts[list] >= 1 && counts[list] <= most);
      f_.num_ref_idx_active[list] = static_cast<uint8_t>(std::clamp(counts[list], 1u, most));
    }
    for (int list = 0; list < f_.lists(); ++list) read_modifications(list);
    if (f_.slice_type == kSliceP ? pic().weighted_pred_flag : pic().weighted_bipred_idc == kExplicitWeights)
      read_weights();
  }

  void read_modifications(int list) {
    f_.ref_pic_list_modification_flag[list] = r_.flag();
    if (!f_.ref_pic_list_modification_flag[list]) return;
    for (RefModification& entry : f_.modifications[list]) {
      const uint32_t idc = r_.ue();
      expect(idc <= kEndOfModifications);
      entry.modification_of_pic_nums_idc = static_cast<uint8_t>(std::min<uint32_t>(idc, kEndOfModifications));
      if (idc >= kEndOfModifications) return;
      entry.abs_diff_pic_num_minus1 = r_.ue();
    }
    expect(false);  // no end
  }

  void read_weights() {
    const bool has_chroma = seq().chroma_format_idc != kChroma400 && !seq().separate_colour_plane_flag;
    const auto denominator = [&] {
      const uint32_t value = r_.ue();
      expect(value <= 7);
      return static_cast<uint8_t>(std::min(value, 7u));
    };
    f_.luma_log2_weight_denom = denominator();
    if (has_chroma) f_.chroma_log2_weight_denom = denominator();
    for (int list = 0; list < f_.lists(); ++list)
      for (int i = 0; i < f_.num_ref_idx_active[list]; ++i) read_weight(f_.weights[list][i], has_chroma);
  }

  // Reads the weights of a reference. Those that are not sent are 1.
  void read_weight(RefWeightSyntax& w, bool has_chroma) {
    // Weights are taken as sent, offsets are scaled to the sample depth: with 10 bits, a code of
    // -3 becomes -3 * 4 = -12.
    const auto value = [&](int depth_minus8 = 0) {
      const int32_t code = r_.se();
      expect(code >= -128 && code <= 127);
      return static_cast<int16_t>(std::clamp(code, -128, 127) * (1 << depth_minus8));
    };
    // A weight of 1 is stored as 1 << denominator, 32 for a denominator of 5, so the denominators
    // have to be read first.
    w.luma_weight = static_cast<int16_t>(1 << f_.luma_log2_weight_denom);
    w.chroma_weight[0] = w.chroma_weight[1] = static_cast<int16_t>(1 << f_.chroma_log2_weight_denom);
    w.luma_flag = r_.flag();
    if (w.luma_flag) {
      w.luma_weight = value();
      w.luma_offset = value(seq().bit_depth_luma_minus8);
    }
    w.chroma_flag = has_chroma && r_.flag();
    for (int c = 0; w.chroma_flag && c < 2; ++c) {
      w.chroma_weight[c] = value();
      w.chroma_offset[c] = value(seq().bit_depth_chroma_minus8);
    }
  }

  void read_marking() {
    if (idr()) {
      f_.no_output_of_prior_pics_flag = r_.flag();
      f_.long_term_reference_flag = r_.flag();
      return;
    }
    f_.adaptive_ref_pic_marking_mode_flag = r_.flag();
    if (!f_.adaptive_ref_pic_marking_mode_flag) return;
    for (RefMarking& marking : f_.marking) {
      const uint32_t operation = r_.ue();
      const bool known = operation <= kCurrentToLongTerm;
      expect(known);
      // An unknown operation ends the list, because the number of values behind it can't be known.
      marking.operation = known ? static_cast<uint8_t>(operation) : uint8_t{kEndOfMarking};
      if (marking.operation == kEndOfMarking) return;
      if (operation != kDropAll) marking.value = r_.ue();
      if (operation == kShortToLongTerm) marking.long_term_frame_idx = r_.ue();
    }
    expect(false);  // no end
  }

  void read_coding() {
    if (pic().entropy_coding_mode_flag && f_.slice_type != kSliceI) {
      const uint32_t idc = r_.ue();
      expect(idc <= 2);
      f_.cabac_init_idc = static_cast<uint8_t>(std::min(idc, 2u));
    }
    f_.slice_qp_delta = r_.se();
    // Summed in 64 bits, since slice_qp_delta is not bounded yet and could overflow 32 bits.
    const int64_t qp = int64_t{26} + pic().pic_init_qp_minus26 + f_.slice_qp_delta;
    constexpr int kLowestQp = -36;  // of 14-bit samples
    expect(qp >= -6 * seq().bit_depth_luma_minus8 && qp <= kMaxQp);
    slice_.qp = static_cast<int32_t>(std::clamp<int64_t>(qp, kLowestQp, kMaxQp));
    // These values are not kept, but have to be passed, or the filter elements and data_begin
    // would come from the wrong bits.
    if (slice_.switching) {
      if (f_.slice_type == kSliceP) r_.skip(1);  // sp_for_switch_flag
      r_.se();                                   // slice_qs_delta
    }
    if (pic().deblocking_filter_control_present_flag) read_filter();
    slice_.data_begin = r_.position();
    // CABAC data starts at a byte boundary: a header that ends at bit 37 gives 44 / 8 * 8 = 40,
    // while 40 stays 40.
    if (pic().entropy_coding_mode_flag) slice_.data_begin = (slice_.data_begin + 7) / 8 * 8;
  }

  void read_filter() {
    const uint32_t idc = r_.ue();
    expect(idc <= 2);
    f_.disable_deblocking_filter_idc = static_cast<uint8_t>(std::min(idc, 2u));
    if (idc == kFilterOff) return;
    const auto offset = [&] {
      const int32_t value = r_.se();
      expect(value >= -6 && value <= 6);
      return static_cast<int8_t>(std::clamp(value, -6, 6));
    };
    f_.slice_alpha_c0_offset_div2 = offset();
    f_.slice_beta_offset_div2 = offset();
  }

  RbspReader r_;
  StreamSlice& slice_;
  SliceHeaderFields& f_;
  ParameterSets& sets_;
  bool good_ = true;
};

}  // namespace

// The unit must have at least its header byte, which is skipped. Runs up to the next byte of 3 are
// copied whole, and that 3 is dropped if two zero bytes precede it: 65 00 00 03 01 appends 00 00
// 01.
void unescape_nal_unit(std::span<const uint8_t> unit, std::pmr::vector<uint8_t>& rbsp) {
  const uint8_t* from = unit.data() + 1;
  const uint8_t* const end = unit.data() + unit.size();
  const size_t begin = rbsp.size();
  // The payload can only shrink, so this is room enough, and the last resize cuts off the rest.
  // Growing can move the buffer, so `to` is taken afterwards.
  rbsp.resize(begin + unit.size() - 1);
  uint8_t* to = rbsp.data() + begin;
  while (from < end) {
    const void* const three = std::memchr(from, 3, end - from);
    const uint8_t* const stop = three == nullptr ? end : static_cast<const uint8_t*>(three);
    std::memcpy(to, from, stop - from);
    to += stop - from;
    if (stop == end) break;
    // The zeros are looked up in the source, not in the output, and both must lie behind the
    // header byte.
    const bool prevents = stop >= unit.data() + 3 && stop[-1] == 0 && stop[-2] == 0;
    if (!prevents) *to++ = 3;
    from = stop + 1;
  }
  rbsp.resize(to - rbsp.data());
}

const char* read_slice_header(StreamSlice& slice, ParameterSets& sets) {
  // The header has this count only if the picture parameter set says so. A slice that is used
  // again would otherwise keep its old one.
  slice.redundant_pic_cnt = 0;
  return HeaderReader(slice, sets).read();
}

const char* find_unsupported(const StreamSlice& slice) {
  const SeqParams& seq = *slice.seq;
  const int32_t columns = seq.pic_width_in_mbs_minus1 + 1;
  const int32_t rows = (seq.pic_height_in_map_units_minus1 + 1) * (seq.frame_mbs_only_flag ? 1 : 2);
  // Takes the last row for the largest, so the level table has to end with it.
  const LevelLimitsRow& largest = level_rows().back();
  if (slice.pic->num_slice_groups_minus1 > 0) return "slice groups are not supported";
  if (slice.redundant_pic_cnt > 0) return "redundant slices are not supported";
  if (slice.switching) return "SP and SI slices are not supported";
  if (seq.chroma_format_idc == kChroma400) return "pictures without chroma are not supported";
  if (seq.chroma_format_idc == kChroma444) return "4:4:4 pictures are not supported";
  if (seq.qpprime_y_zero_transform_bypass_flag) return "lossless macroblocks are not supported";
  if (std::max(seq.bit_depth_luma_minus8, seq.bit_depth_chroma_minus8) > 2)
    return "more than 10 bits a sample are not supported";
  // A side may be at most the square root of 8 * MaxFS. With a MaxFS of 36864 the bound is 294912:
  // 543 macroblocks pass (294849), 544 do not (295936).
  if (columns * rows > largest.MaxFS || std::max(columns, rows) * std::max(columns, rows) > 8 * largest.MaxFS)
    return "the frames are larger than any level allows";
  return nullptr;
}

// Sequence parameter sets are compared as objects, not by content, and nal_ref_idc only by whether
// it is 0, so 1 and 3 match. idr_pic_id decides only between two IDR slices. Elements that were
// not sent hold equal defaults and make no difference.
bool begins_new_picture(const StreamSlice& last, const StreamSlice& next) {
  const SliceHeaderFields &a = last.header, &b = next.header;
  const bool idr = next.nal.type == kNalIdrSlice;
  return a.frame_num != b.frame_num || last.seq != next.seq || a.field_pic_flag != b.field_pic_flag ||
         a.bottom_field_flag != b.bottom_field_flag || (last.nal.ref_idc == 0) != (next.nal.ref_idc == 0) ||
         (last.nal.type == kNalIdrSlice) != idr || (idr && a.idr_pic_id != b.idr_pic_id) ||
         a.pic_order_cnt_lsb != b.pic_order_cnt_lsb ||
         a.delta_pic_order_cnt_bottom != b.delta_pic_order_cnt_bottom ||
         a.delta_pic_order_cnt[0] != b.delta_pic_order_cnt[0] ||
         a.delta_pic_order_cnt[1] != b.delta_pic_order_cnt[1];
}

}  // namespace h264out
