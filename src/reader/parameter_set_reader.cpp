/*
 * Parses sequence and picture parameter sets, stores them by id and derives timing and reordering
 * from them. The parsing functions share one CheckedReader, which clamps values and remembers any
 * that were out of range, so that damage is reported once at the end instead of after each
 * element. A sequence set is parsed on arrival, but a picture set is stored as bytes and parsed in
 * find(), because its syntax depends on the sequence set it names. Stored sets are replaced and
 * not changed, so whoever holds a pointer to one keeps a consistent set.
 */
#include "reader/parameter_set_reader.h"

#include <algorithm>

#include "bitstream/parameter_sets.h"
#include "h264/scans.h"
#include "reader/rbsp_reader.h"
#include "settings/aspect_ratio.h"
#include "settings/levels.h"
#include "settings/scaling_lists.h"

namespace h264out {
namespace {

constexpr const char* kDamagedSps = "a sequence parameter set is damaged";
constexpr const char* kDamagedPps = "a picture parameter set is damaged";
constexpr uint32_t kMaxSideInMbs = 4096;  // far above what any level allows

// Reads syntax elements and remembers whether each was within its range.
class CheckedReader : public RbspReader {
 public:
  using RbspReader::RbspReader;

  // The value is clamped as well as checked, because parsing goes on after an error: loops and
  // array indexes that use the result stay bounded even in a damaged set. The comparison is made
  // unsigned, before the cast could turn a huge value negative.
  int32_t ue_to(uint32_t most) {
    const uint32_t value = ue();
    in_range_ = in_range_ && value <= most;
    return static_cast<int32_t>(std::min(value, most));
  }
  int32_t se_in(int32_t least, int32_t most) {
    const int32_t value = se();
    in_range_ = in_range_ && value >= least && value <= most;
    return std::clamp(value, least, most);
  }
  // This is for conditions that a single range can't express. Once one has failed, good() stays
  // false.
  void expect(bool condition) { in_range_ = in_range_ && condition; }
  bool good() const { return in_range_ && !failed(); }

 private:
  bool in_range_ = true;
};

// Reads scaling_list(). Returns false if it asks for the default list.
bool read_scaling_list(CheckedReader& r, std::span<uint8_t> list, const uint8_t* scan) {
  // Each entry is coded as a difference from the last one, and the first as a difference from 8.
  // When `next` becomes 0, nothing more is read and the rest of the list repeats `last`: 16, 20
  // and then a difference of -20 fill all remaining entries with 20.
  int last = 8, next = 8;
  for (size_t i = 0; i < list.size(); ++i) {
    // The mask makes the sum wrap modulo 256: 8 with a difference of -10 becomes 254.
    if (next != 0) next = (last + r.se_in(-128, 127)) & 255;
    // A first difference of -8 gives 0 at once, which is the request for the default list. Nothing
    // has been written to `list` by then, so the caller has to fill it.
    if (i == 0 && next == 0) return false;
    if (next != 0) last = next;
    // Entries arrive in scan order, and `scan` gives the place of each in the list.
    list[scan[i]] = static_cast<uint8_t>(last);
  }
  return true;
}

// Reads a scaling matrix. Of the lists that are not sent, the first of each kind is that of `first` (clauses
// 7.4.2.1.1.1 and 7.4.2.2), and the others are the same as the list before them.
void read_scaling_matrix(CheckedReader& r, ScalingMatrix& matrix, const ScalingMatrix& first, int lists_4x4,
                         int lists_8x8) {
  static const ScalingMatrix kDefaults = default_scaling_matrix();
  matrix.present = true;
  // Handles one list of either size. A list can be absent, sent, or sent as a request for the
  // standard one, and list_present and use_default keep these three cases apart.
  const auto read = [&](int i, auto& list, const auto& fall_back, const auto& standard, const uint8_t* scan) {
    matrix.list_present[i] = r.flag();
    if (!matrix.list_present[i]) {
      list = fall_back;
    } else if (!read_scaling_list(r, list, scan)) {
      matrix.use_default[i] = true;
      list = standard;
    }
  };
  // Lists 0 and 3 begin the two groups of three and fall back to `first`. The others copy their
  // predecessor, which is final by then because the lists are read in order.
  for (int i = 0; i < lists_4x4; ++i)
    read(i, matrix.list4x4[i], i % 3 == 0 ? first.list4x4[i] : matrix.list4x4[i - 1], kDefaults.list4x4[i],
         h264::kScan4x4[0]);
  // This comes before the loop so that the 8x8 lists are filled even when lists_8x8 is 0 and no
  // flags are sent for them.
  matrix.list8x8 = first.list8x8;
  for (int i = 0; i < std::min(lists_8x8, 2); ++i)
    read(6 + i, matrix.list8x8[i], first.list8x8[i], kDefaults.list8x8[i], h264::kScan8x8[0]);
  for (int i = 2; i < lists_8x8; ++i) {  // those for chroma in 4:4:4 are not kept
    uint8_t list[64];
    // The list is read only to move the reader past it, so it doesn't matter whether the default
    // was asked for.
    if (r.flag()) read_scaling_list(r, list, h264::kScan8x8[0]);
  }
}

void read_hrd(CheckedReader& r, HrdParams& hrd) {
  // The limit of 31 keeps the loop below to 32 schedules: the first goes into the fields of `hrd`
  // itself and the other 31 into `more`.
  hrd.cpb_cnt_minus1 = r.ue_to(31);
  hrd.bit_rate_scale = static_cast<int32_t>(r.u(4));
  hrd.cpb_size_scale = static_cast<int32_t>(r.u(4));
  for (int i = 0; i <= hrd.cpb_cnt_minus1; ++i) {
    const uint32_t bit_rate = r.ue(), cpb_size = r.ue();
    // Both elements are coded minus 1, and the largest value allowed is one below UINT32_MAX. The
    // 1 is added back in 64 bits.
    r.expect(bit_rate != UINT32_MAX && cpb_size != UINT32_MAX);
    const HrdSchedule schedule = {int64_t{bit_rate} + 1, int64_t{cpb_size} + 1, r.flag()};
    if (i > 0) {
      hrd.more[i - 1] = schedule;
    } else {
      hrd.bit_rate_value = schedule.bit_rate_value;
      hrd.cpb_size_value = schedule.cpb_size_value;
      hrd.cbr_flag = schedule.cbr_flag;
    }
  }
  hrd.initial_cpb_removal_delay_length_minus1 = static_cast<int32_t>(r.u(5));
  hrd.cpb_removal_delay_length_minus1 = static_cast<int32_t>(r.u(5));
  hrd.dpb_output_delay_length_minus1 = static_cast<int32_t>(r.u(5));
  hrd.time_offset_length = static_cast<int32_t>(r.u(5));
}

void read_video_signal(CheckedReader& r, VuiParams& vui) {
  vui.aspect_ratio_info_present_flag = r.flag();
  if (vui.aspect_ratio_info_present_flag) {
    vui.aspect_ratio_idc = static_cast<int32_t>(r.u(8));
    if (vui.aspect_ratio_idc == kExtendedSar) {
      vui.sar_width = static_cast<int32_t>(r.u(16));
      vui.sar_height = static_cast<int32_t>(r.u(16));
    }
  }
  vui.overscan_info_present_flag = r.flag();
  if (vui.overscan_info_present_flag) vui.overscan_appropriate_flag = r.flag();
  vui.video_signal_type_present_flag = r.flag();
  if (vui.video_signal_type_present_flag) {
    vui.video_format = static_cast<int32_t>(r.u(3));
    vui.video_full_range_flag = r.flag();
    vui.colour_description_present_flag = r.flag();
    if (vui.colour_description_present_flag) {
      vui.colour_primaries = static_cast<int32_t>(r.u(8));
      vui.transfer_characteristics = static_cast<int32_t>(r.u(8));
      vui.matrix_coefficients = static_cast<int32_t>(r.u(8));
    }
  }
  vui.chroma_loc_info_present_flag = r.flag();
  if (vui.chroma_loc_info_present_flag) {
    vui.chroma_sample_loc_type_top_field = r.ue_to(5);
    vui.chroma_sample_loc_type_bottom_field = r.ue_to(5);
  }
}

void read_vui(CheckedReader& r, VuiParams& vui) {
  read_video_signal(r, vui);
  vui.timing_info_present_flag = r.flag();
  if (vui.timing_info_present_flag) {
    vui.num_units_in_tick = r.u(32);
    vui.time_scale = r.u(32);
    vui.fixed_frame_rate_flag = r.flag();
  }
  vui.nal_hrd_parameters_present_flag = r.flag();
  if (vui.nal_hrd_parameters_present_flag) read_hrd(r, vui.nal_hrd);
  vui.vcl_hrd_parameters_present_flag = r.flag();
  if (vui.vcl_hrd_parameters_present_flag) read_hrd(r, vui.vcl_hrd);
  // The flag is in the stream only if at least one of the two HRD descriptions is, so both must
  // have been read before this.
  if (vui.has_hrd()) vui.low_delay_hrd_flag = r.flag();
  vui.pic_struct_present_flag = r.flag();
  vui.bitstream_restriction_flag = r.flag();
  if (vui.bitstream_restriction_flag) {
    vui.motion_vectors_over_pic_boundaries_flag = r.flag();
    vui.max_bytes_per_pic_denom = r.ue_to(16);
    vui.max_bits_per_mb_denom = r.ue_to(16);
    vui.log2_max_mv_length_horizontal = r.ue_to(16);
    vui.log2_max_mv_length_vertical = r.ue_to(16);
    vui.max_num_reorder_frames = r.ue_to(16);
    vui.max_dec_frame_buffering = r.ue_to(16);
  }
}

void read_profile(CheckedReader& r, SeqParams& seq) {
  seq.profile_idc = static_cast<int32_t>(r.u(8));
  seq.constraint_set0_flag = r.flag();
  seq.constraint_set1_flag = r.flag();
  seq.constraint_set2_flag = r.flag();
  seq.constraint_set3_flag = r.flag();
  seq.constraint_set4_to_7 = static_cast<int32_t>(r.u(4));
  seq.level_idc = static_cast<int32_t>(r.u(8));
  seq.seq_parameter_set_id = r.ue_to(31);
  // Without a matrix in the stream all scaling is flat. This is set before the return below, so
  // that profiles without the high syntax have it too.
  seq.scaling = flat_scaling_matrix();
  // The elements that follow exist only with the high syntax. For other profiles they keep the
  // defaults that read_seq_params() has put there.
  if (!has_high_syntax(seq)) return;
  seq.chroma_format_idc = r.ue_to(3);
  if (seq.chroma_format_idc == kChroma444) seq.separate_colour_plane_flag = r.flag();
  seq.bit_depth_luma_minus8 = r.ue_to(6);
  seq.bit_depth_chroma_minus8 = r.ue_to(6);
  seq.qpprime_y_zero_transform_bypass_flag = r.flag();
  if (r.flag())
    read_scaling_matrix(r, seq.scaling, default_scaling_matrix(), 6,
                        seq.chroma_format_idc == kChroma444 ? 6 : 2);
}

void read_order_count_type_1(CheckedReader& r, SeqParams& seq) {
  seq.delta_pic_order_always_zero_flag = r.flag();
  // INT32_MIN is excluded, so the range is symmetric.
  seq.offset_for_non_ref_pic = r.se_in(-INT32_MAX, INT32_MAX);
  seq.offset_for_top_to_bottom_field = r.se_in(-INT32_MAX, INT32_MAX);
  seq.num_ref_frames_in_pic_order_cnt_cycle = r.ue_to(255);
  for (int i = 0; i < seq.num_ref_frames_in_pic_order_cnt_cycle; ++i)
    seq.offset_for_ref_frame[i] = r.se_in(-INT32_MAX, INT32_MAX);
}

void read_cropping(CheckedReader& r, SeqParams& seq) {
  seq.frame_cropping_flag = r.flag();
  if (!seq.frame_cropping_flag) return;
  // The sizes are in luma samples. They need the picture size, frame_mbs_only_flag and the chroma
  // format, so cropping is read after all of these.
  const int32_t width = 16 * (seq.pic_width_in_mbs_minus1 + 1);
  const int32_t height = 16 * (seq.pic_height_in_map_units_minus1 + 1) * (seq.frame_mbs_only_flag ? 1 : 2);
  // Offsets count in units that keep chroma samples whole, and in field pairs where fields are
  // possible. In a 4:2:0 stream of frames with 1088 rows, a bottom offset of 4 removes 2 * 4 = 8
  // rows and leaves 1080.
  const int32_t unit_x = seq.chroma_format_idc == kChroma420 || seq.chroma_format_idc == kChroma422 ? 2 : 1;
  const int32_t unit_y = (seq.chroma_format_idc == kChroma420 ? 2 : 1) * (seq.frame_mbs_only_flag ? 1 : 2);
  seq.frame_crop_left_offset = r.ue_to(width);
  seq.frame_crop_right_offset = r.ue_to(width);
  seq.frame_crop_top_offset = r.ue_to(height);
  seq.frame_crop_bottom_offset = r.ue_to(height);
  // The comparison is strict, so at least one column and one row remain. The sums can't overflow,
  // as each offset was clamped to the size of the picture.
  r.expect(unit_x * (seq.frame_crop_left_offset + seq.frame_crop_right_offset) < width &&
           unit_y * (seq.frame_crop_top_offset + seq.frame_crop_bottom_offset) < height);
}

void read_picture_format(CheckedReader& r, SeqParams& seq) {
  seq.log2_max_frame_num_minus4 = r.ue_to(12);
  seq.pic_order_cnt_type = r.ue_to(2);
  if (seq.pic_order_cnt_type == 0) seq.log2_max_pic_order_cnt_lsb_minus4 = r.ue_to(12);
  if (seq.pic_order_cnt_type == 1) read_order_count_type_1(r, seq);
  seq.max_num_ref_frames = r.ue_to(16);
  seq.gaps_in_frame_num_value_allowed_flag = r.flag();
  seq.pic_width_in_mbs_minus1 = r.ue_to(kMaxSideInMbs - 1);
  seq.pic_height_in_map_units_minus1 = r.ue_to(kMaxSideInMbs - 1);
  seq.frame_mbs_only_flag = r.flag();
  if (!seq.frame_mbs_only_flag) seq.mb_adaptive_frame_field_flag = r.flag();
  seq.direct_8x8_inference_flag = r.flag();
  read_cropping(r, seq);
}

// Skips the description of slice groups (clause 7.3.2.2). Their slices are not coded again, but their headers
// are read, and for these the rest of the parameter set is needed.
void skip_slice_groups(CheckedReader& r, int groups_minus1) {
  const int map_type = r.ue_to(6);
  if (map_type == 0) {
    for (int i = 0; i <= groups_minus1; ++i) r.ue();
  } else if (map_type == 2) {
    // Two corners are sent for each group but the last, which takes what remains.
    for (int i = 0; i < 2 * groups_minus1; ++i) r.ue();
  } else if (map_type >= 3 && map_type <= 5) {
    r.skip(1);
    r.ue();
  } else if (map_type == 6) {
    const uint32_t units = r.ue();
    // These are the bits that a group number needs: 1 for 2 groups, 2 for 3 or 4, and 3 for 5 to
    // 8.
    const int bits = groups_minus1 > 3 ? 3 : groups_minus1 > 1 ? 2 : 1;
    // The product is made in 64 bits, because `units` can be any 32-bit number. With 5 groups and
    // 98 for `units`, 99 * 3 = 297 bits are skipped.
    r.skip(size_t{bits * (uint64_t{units} + 1)});
  }
}

}  // namespace

const char* read_seq_params(std::span<const uint8_t> rbsp, SeqParams& seq) {
  CheckedReader r(rbsp);
  // Defaults come first, for elements that the stream leaves out. The old content of `seq` is gone
  // even if the new set turns out to be damaged.
  seq = {};
  read_profile(r, seq);
  read_picture_format(r, seq);
  const bool readable = r.good();
  seq.vui_parameters_present_flag = r.flag();
  if (seq.vui_parameters_present_flag) read_vui(r, seq.vui);
  return readable && r.good() ? nullptr : kDamagedSps;
}

const char* read_pic_params(std::span<const uint8_t> rbsp, const SeqParams& seq, PicParams& pic) {
  CheckedReader r(rbsp);
  pic = {};
  pic.pic_parameter_set_id = r.ue_to(255);
  pic.seq_parameter_set_id = r.ue_to(31);
  pic.entropy_coding_mode_flag = r.flag();
  pic.bottom_field_pic_order_in_frame_present_flag = r.flag();
  pic.num_slice_groups_minus1 = r.ue_to(7);
  if (pic.num_slice_groups_minus1 > 0) skip_slice_groups(r, pic.num_slice_groups_minus1);
  pic.num_ref_idx_l0_default_active_minus1 = r.ue_to(31);
  pic.num_ref_idx_l1_default_active_minus1 = r.ue_to(31);
  pic.weighted_pred_flag = r.flag();
  pic.weighted_bipred_idc = static_cast<int32_t>(r.u(2));
  // Two bits can hold 3, which has no meaning here.
  r.expect(pic.weighted_bipred_idc != 3);
  // The lower limit falls by 6 for each extra bit of luma depth: it is -26 for 8 bits and -38 for
  // 10.
  pic.pic_init_qp_minus26 = r.se_in(-26 - 6 * seq.bit_depth_luma_minus8, 25);
  pic.pic_init_qs_minus26 = r.se_in(-26, 25);
  pic.chroma_qp_index_offset = r.se_in(-12, 12);
  pic.deblocking_filter_control_present_flag = r.flag();
  pic.constrained_intra_pred_flag = r.flag();
  pic.redundant_pic_cnt_present_flag = r.flag();
  // Chroma has one offset for both components unless the set has the optional part at its end.
  pic.second_chroma_qp_index_offset = pic.chroma_qp_index_offset;
  // The lists of the sequence set hold unless this set sends its own. The flags are cleared
  // because they tell what this set has sent, not what it has inherited.
  pic.scaling = seq.scaling;
  pic.scaling.present = false;
  std::ranges::fill(pic.scaling.list_present, false);
  std::ranges::fill(pic.scaling.use_default, false);
  // No flag announces the optional part, so only remaining data shows that it is there.
  if (has_high_syntax(seq) && r.more_data()) {
    pic.transform_8x8_mode_flag = r.flag();
    const int lists_8x8 = !pic.transform_8x8_mode_flag ? 0 : seq.chroma_format_idc == kChroma444 ? 6 : 2;
    // The fall-back is the matrix of the sequence set if it sent one, and otherwise the default
    // lists, not the flat ones that the sequence set then holds.
    if (r.flag())
      read_scaling_matrix(r, pic.scaling, seq.scaling.present ? seq.scaling : default_scaling_matrix(), 6,
                          lists_8x8);
    pic.second_chroma_qp_index_offset = r.se_in(-12, 12);
  }
  return r.good() ? nullptr : kDamagedPps;
}

TickRate timing_of(const SeqParams& seq) {
  const VuiParams& vui = seq.vui;
  // A time_scale of 0 counts as no timing, and a tick of 0 units is raised to 1, so that a
  // division by either number is possible.
  if (seq.vui_parameters_present_flag && vui.timing_info_present_flag && vui.time_scale != 0)
    return {std::max(vui.num_units_in_tick, 1u), vui.time_scale};
  // Rows of macroblocks in a frame, so 576 lines are 36 rows and take 50 fields a second, while
  // 1088 lines are 68 rows and take 59.94.
  const int32_t rows = (seq.pic_height_in_map_units_minus1 + 1) * (seq.frame_mbs_only_flag ? 1 : 2);
  const bool of_50_hz = rows == 18 || rows == 36 || rows == 72 || rows == 96 || rows == 144;
  return of_50_hz ? TickRate{1, 50} : TickRate{1001, 60000};
}

double frame_rate_of(const SeqParams& seq, double otherwise) {
  if (!seq.vui_parameters_present_flag) return otherwise;
  const TickRate ticks = timing_of(seq);
  // A frame lasts two ticks: 60000 / (2 * 1001) is about 29.97.
  return std::clamp(ticks.time_scale / (2.0 * ticks.num_units_in_tick), 1e-3, 1e6);
}

bool tells_reordering(const SeqParams& seq) {
  return seq.vui_parameters_present_flag && seq.vui.bitstream_restriction_flag;
}

int32_t reordered_frames(const SeqParams& seq) {
  if (seq.pic_order_cnt_type == 2) return 0;  // it has no other order
  if (tells_reordering(seq)) return seq.vui.max_num_reorder_frames;
  // What follows is inferred (E.2.1).
  const bool high = has_high_syntax(seq);
  if (high && seq.constraint_set3_flag) return 0;
  // Level 1b has two spellings: a level_idc of its own, or level 11 together with
  // constraint_set3_flag where the high syntax is absent.
  const bool level_1b = seq.level_idc == 9 || (!high && seq.level_idc == 11 && seq.constraint_set3_flag);
  const int32_t frame_size = (seq.pic_width_in_mbs_minus1 + 1) * (seq.pic_height_in_map_units_minus1 + 1) *
                             (seq.frame_mbs_only_flag ? 1 : 2);
  // The limit is how many frames fit into the picture buffer of the level, and at most 16. If
  // 32768 macroblocks are allowed, frames of 120 * 68 = 8160 give 4.
  return std::min(level_max_dpb_mbs(level_1b ? kLevel1b : seq.level_idc) / frame_size, 16);
}

const char* ParameterSets::take_seq_params(std::span<const uint8_t> rbsp) {
  if (const char* reason = read_seq_params(rbsp, read_)) return reason;
  std::shared_ptr<const SeqParams>& slot = seq_[read_.seq_parameter_set_id];
  // An equal set keeps its old object. Others compare sequence sets by pointer, so a new object
  // for a mere repetition would make find() parse picture sets again.
  if (!slot || *slot != read_)
    slot = std::allocate_shared<const SeqParams>(std::pmr::polymorphic_allocator<>(memory_), read_);
  return nullptr;
}

const char* ParameterSets::take_pic_params(std::span<const uint8_t> rbsp) {
  // Only the id is read here. Other damage in the set shows up when find() parses it.
  const uint32_t id = RbspReader(rbsp).ue();
  if (id > 255) return kDamagedPps;
  PicSlot& slot = pic_[id];
  // The same bytes can still mean something else after a change of the sequence set, but find()
  // notices that by itself.
  if (slot.rbsp && std::ranges::equal(*slot.rbsp, rbsp)) return nullptr;
  using Bytes = std::pmr::vector<uint8_t>;
  slot.rbsp =
      std::allocate_shared<Bytes>(std::pmr::polymorphic_allocator<>(memory_), rbsp.begin(), rbsp.end());
  // Forgetting the parsed form makes find() parse the new bytes.
  slot.read = {};
  return nullptr;
}

const char* ParameterSets::find(uint32_t pic_parameter_set_id, Pair& found) {
  constexpr const char* kMissing = "a parameter set is missing";
  if (pic_parameter_set_id > 255 || !pic_[pic_parameter_set_id].rbsp) return kMissing;
  PicSlot& slot = pic_[pic_parameter_set_id];
  // The two ids at the front read the same with any sequence set, so they can be read before it is
  // known.
  RbspReader ids(*slot.rbsp);
  ids.ue();
  const uint32_t seq_id = ids.ue();
  if (seq_id > 31 || !seq_[seq_id]) return kMissing;
  // True on first use, when read.seq is null, and after the sequence set was replaced.
  if (slot.read.seq != seq_[seq_id]) {
    // A new object is filled, since pictures may still hold the old one. If parsing fails,
    // slot.read stays as it was and the next call tries again.
    const auto pic = std::allocate_shared<PicParams>(std::pmr::polymorphic_allocator<>(memory_));
    if (const char* reason = read_pic_params(*slot.rbsp, *seq_[seq_id], *pic)) return reason;
    slot.read = {seq_[seq_id], pic};
  }
  found = slot.read;
  return nullptr;
}

}  // namespace h264out
