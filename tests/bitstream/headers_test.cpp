/*
 * Checks the writers of parameter sets and slice headers, mostly by a round trip: a random record
 * is written, parsed, and written again, and both results must have the same bytes. Elements that
 * the syntax leaves out are random in the first record and at their defaults in the parsed one, so
 * a writer that lets them influence the stream is found. Fixed cases cover what a round trip can't
 * show, such as values that are derived from a picture and its references. Each random test runs
 * through the same seeds, so a reported seed repeats its failure.
 */
#include <gtest/gtest.h>

#include <memory>
#include <random>

#include "bitstream/parameter_sets.h"
#include "header_parser.h"

namespace h264out::test {
namespace {

std::pmr::memory_resource* const kMemory = std::pmr::get_default_resource();

// Takes the remainder of the engine's output instead of a standard distribution, because the
// engine's sequence is fixed by the standard and the results of distributions aren't.
class Random {
 public:
  explicit Random(uint32_t seed) : engine_(seed) {}
  // Returns 0 to count - 1; count must be above 0.
  int operator()(int count) { return static_cast<int>(engine_() % count); }
  bool flag() { return (*this)(2) != 0; }

 private:
  std::mt19937 engine_;
};

// Fills lists and flags whether or not present is set, so that the writer has to leave them out by
// itself.
ScalingMatrix random_matrix(Random& random) {
  ScalingMatrix matrix = {};
  matrix.present = random.flag();
  for (int i = 0; i < 8; ++i) {
    matrix.list_present[i] = random.flag();
    matrix.use_default[i] = random(4) == 0;
    // Entries run from 1 to 255. 0 can't be a list entry, because in the coded form it ends the
    // list or asks for the default.
    for (uint8_t& entry :
         i < 6 ? std::span<uint8_t>(matrix.list4x4[i]) : std::span<uint8_t>(matrix.list8x8[i - 6]))
      entry = 1 + random(255);
  }
  return matrix;
}

HrdParams random_hrd(Random& random) {
  // Braces evaluate from left to right, so the draws have a fixed order and a seed means the same
  // record with each compiler. The rates start at 1 since the stream holds them minus one.
  return {random(16), random(16), 1 + random(65536), 1 + random(65536), random.flag(),
          random(32), random(32), random(32),        random(32)};
}

// Draws a value for each optional element even if its flag is clear.
VuiParams random_vui(Random& random) {
  VuiParams v;
  v.aspect_ratio_info_present_flag = random.flag();
  // Half of the records get 255, the one value with which the width and height are sent.
  v.aspect_ratio_idc = random.flag() ? 255 : random(17);
  v.sar_width = random(65536);
  v.sar_height = random(65536);
  v.overscan_info_present_flag = random.flag();
  v.overscan_appropriate_flag = random.flag();
  v.video_signal_type_present_flag = random.flag();
  v.video_format = random(8);
  v.video_full_range_flag = random.flag();
  v.colour_description_present_flag = random.flag();
  v.colour_primaries = random(256);
  v.transfer_characteristics = random(256);
  v.matrix_coefficients = random(256);
  v.timing_info_present_flag = random.flag();
  // Both numbers are above 2^31, so they need all 32 bits of their fields. field_timing isn't
  // drawn here; doubling a tick of this size would not fit.
  v.num_units_in_tick = 0x80000001u + random(1000);
  v.time_scale = 0xFFFFFFFFu - random(1000);
  v.fixed_frame_rate_flag = random.flag();
  v.nal_hrd_parameters_present_flag = random.flag();
  v.nal_hrd = random_hrd(random);
  v.vcl_hrd_parameters_present_flag = random.flag();
  v.vcl_hrd = random_hrd(random);
  v.low_delay_hrd_flag = random.flag();
  v.pic_struct_present_flag = random.flag();
  v.bitstream_restriction_flag = random.flag();
  v.motion_vectors_over_pic_boundaries_flag = random.flag();
  v.max_bytes_per_pic_denom = random(17);
  v.max_bits_per_mb_denom = random(17);
  v.log2_max_mv_length_horizontal = random(17);
  v.log2_max_mv_length_vertical = random(17);
  v.max_num_reorder_frames = random(17);
  v.max_dec_frame_buffering = random(17);
  return v;
}

SeqParams random_seq(Random& random) {
  // Two profiles without the longer syntax and four with it, matching has_high_syntax() of the
  // parser.
  constexpr int kProfiles[] = {66, 77, 100, 110, 122, 144};
  SeqParams s;
  s.profile_idc = kProfiles[random(6)];
  s.constraint_set0_flag = random.flag();
  s.constraint_set1_flag = random.flag();
  s.constraint_set2_flag = random.flag();
  s.constraint_set3_flag = random.flag();
  s.level_idc = random(256);
  s.seq_parameter_set_id = random(32);
  s.chroma_format_idc = random(4);
  s.bit_depth_luma_minus8 = random(7);
  s.bit_depth_chroma_minus8 = random(7);
  s.qpprime_y_zero_transform_bypass_flag = random.flag();
  s.scaling = random_matrix(random);
  // 0 to 12 gives fields of 4 to 16 bits; random_slice_header() has to stay within that width.
  s.log2_max_frame_num_minus4 = random(13);
  // 0 or 2, the types that parse_sps() can follow.
  s.pic_order_cnt_type = 2 * random(2);
  s.log2_max_pic_order_cnt_lsb_minus4 = random(13);
  s.max_num_ref_frames = random(17);
  s.gaps_in_frame_num_value_allowed_flag = random.flag();
  s.pic_width_in_mbs_minus1 = random(500);
  s.pic_height_in_map_units_minus1 = random(500);
  s.frame_mbs_only_flag = random.flag();
  // The flag is sent only if fields are allowed, so it is kept clear otherwise.
  s.mb_adaptive_frame_field_flag = !s.frame_mbs_only_flag && random.flag();
  s.direct_8x8_inference_flag = random.flag();
  s.frame_cropping_flag = random.flag();
  s.frame_crop_left_offset = random(8);
  s.frame_crop_right_offset = random(8);
  s.frame_crop_top_offset = random(8);
  s.frame_crop_bottom_offset = random(8);
  s.vui_parameters_present_flag = random.flag();
  s.vui = random_vui(random);
  return s;
}

PicParams random_pic(Random& random) {
  PicParams p;
  p.pic_parameter_set_id = random(256);
  p.seq_parameter_set_id = random(32);
  p.entropy_coding_mode_flag = random.flag();
  p.bottom_field_pic_order_in_frame_present_flag = random.flag();
  p.num_ref_idx_l0_default_active_minus1 = random(32);
  p.num_ref_idx_l1_default_active_minus1 = random(32);
  p.weighted_pred_flag = random.flag();
  p.weighted_bipred_idc = random(3);
  // 0 to 51 becomes -26 to 25, which is a QP of 0 to 51.
  p.pic_init_qp_minus26 = random(52) - 26;
  p.pic_init_qs_minus26 = random(52) - 26;
  p.chroma_qp_index_offset = random(25) - 12;
  p.deblocking_filter_control_present_flag = random.flag();
  p.constrained_intra_pred_flag = random.flag();
  p.transform_8x8_mode_flag = random.flag();
  p.scaling = random_matrix(random);
  // Drawn apart from the first offset. In profiles without the longer syntax it isn't sent, and
  // the parser returns a copy of the first.
  p.second_chroma_qp_index_offset = random(25) - 12;
  return p;
}

// Needs the sequence parameters, as the ranges of frame_num and pic_order_cnt_lsb and the field
// flags depend on them.
SliceHeaderFields random_slice_header(Random& random, const SeqParams& seq) {
  SliceHeaderFields f;
  f.first_mb_in_slice = random(10000);
  f.slice_type = static_cast<SliceType>(random(3));
  // With log2_max_frame_num_minus4 at 2 the field has 6 bits and the number stays below 64.
  f.frame_num = random(1 << (seq.log2_max_frame_num_minus4 + 4));
  f.field_pic_flag = !seq.frame_mbs_only_flag && random.flag();
  f.bottom_field_flag = f.field_pic_flag && random.flag();
  f.idr_pic_id = random(65536);
  f.pic_order_cnt_lsb = random(1 << (seq.log2_max_pic_order_cnt_lsb_minus4 + 4));
  f.adaptive_ref_pic_marking_mode_flag = random.flag();
  // At most two operations, all of type 1, whose single value is what the parser reads. Counting
  // down from the random number fills the front of the array without gaps.
  for (int i = random(3); i > 0; --i) f.marking[i - 1] = {1, static_cast<uint32_t>(random(16))};
  f.slice_qp_delta = random(52) - 26;
  f.disable_deblocking_filter_idc = random(3);
  f.slice_alpha_c0_offset_div2 = random(13) - 6;
  f.slice_beta_offset_div2 = random(13) - 6;
  for (int list = 0; list < 2; ++list) {
    f.num_ref_idx_active[list] = 1 + random(32);
    f.ref_pic_list_modification_flag[list] = random.flag();
    // Up to 32 commands of type 0 or 1, again without gaps; entries behind them keep their
    // defaults.
    for (int i = random(33); i > 0; --i)
      f.modifications[list][i - 1] = {static_cast<uint8_t>(random(2)), static_cast<uint32_t>(random(64))};
    for (RefWeightSyntax& w : f.weights[list]) {
      // -128 to 127, the range of weights and offsets in the syntax.
      const auto value = [&] { return static_cast<int16_t>(random(256) - 128); };
      w = {random.flag(), random.flag(), value(), value(), {value(), value()}, {value(), value()}};
    }
  }
  return f;
}

// A record that is written, read by the standard's syntax and written again gives the same bits only if every
// element stands where it belongs.
TEST(Headers, ParameterSetsReadBack) {
  for (uint32_t seed = 0; seed < 500; ++seed) {
    Random random(seed);
    const SeqParams seq = random_seq(random);
    const PicParams pic = random_pic(random);
    BitWriter scratch(kMemory), first(kMemory), second(kMemory);
    write_sps(scratch, first, seq, true);
    write_pps(scratch, first, seq, pic, true);
    const std::vector<NalUnit> units = split_stream(first.bytes());
    ASSERT_EQ(units.size(), 2u);
    EXPECT_EQ(units[0].type, 7);
    EXPECT_EQ(units[1].type, 8);

    RbspReader sps(units[0].rbsp), pps(units[1].rbsp);
    // The SPS is parsed first because its profile tells parse_pps() where to stop.
    const SeqParams parsed = parse_sps(sps);
    // Equal bytes wouldn't show that the parser stopped too early, so the rest must be nothing but
    // the trailing bits.
    EXPECT_TRUE(sps.at_trailing_bits());
    write_sps(scratch, second, parsed, true);
    // Written from the parsed SPS, so an error in reading the profile also shows in the PPS.
    write_pps(scratch, second, parsed, parse_pps(pps, parsed), true);
    EXPECT_TRUE(pps.at_trailing_bits());
    ASSERT_TRUE(std::ranges::equal(first.bytes(), second.bytes())) << "seed " << seed;
  }
}

TEST(Headers, SliceHeadersReadBack) {
  for (uint32_t seed = 0; seed < 500; ++seed) {
    Random random(seed);
    SeqParams seq = random_seq(random);
    // Weight offsets are scaled for deeper samples; with 8 bits the record and the header hold the
    // same numbers.
    seq.bit_depth_luma_minus8 = seq.bit_depth_chroma_minus8 = 0;
    const PicParams pic = random_pic(random);
    const SliceHeaderFields fields = random_slice_header(random, seq);
    const NalUnitHeader nal = {static_cast<uint8_t>(random(4)), random.flag() ? kNalIdrSlice : kNalSlice,
                               true};
    BitWriter first(kMemory), second(kMemory);
    // Only the header is written, without start code or emulation prevention bytes, so the reader
    // can take the writer's bytes as they are.
    write_slice_header(first, fields, seq, pic, nal);
    flush_bits(first);
    RbspReader reader(first.bytes());
    const SliceHeaderFields parsed = parse_slice_header(reader, seq, pic, nal.type, nal.ref_idc);
    // With CABAC the slice data starts at a whole byte and ones fill the gap. With CAVLC it
    // follows the header at once.
    while (pic.entropy_coding_mode_flag && !reader.aligned()) {
      EXPECT_TRUE(reader.flag());  // cabac_alignment_one_bit
    }
    // Rounds up to whole bytes: a header of 41 bits takes 6.
    EXPECT_EQ((reader.position() + 7) / 8, first.bytes().size());
    write_slice_header(second, parsed, seq, pic, nal);
    flush_bits(second);
    ASSERT_TRUE(std::ranges::equal(first.bytes(), second.bytes())) << "seed " << seed;
    // A value that the first write had already changed would still survive the round trip, so two
    // fields are compared with the source record.
    EXPECT_EQ(parsed.frame_num, fields.frame_num);
    EXPECT_EQ(parsed.slice_qp_delta, fields.slice_qp_delta);
  }
}

// A second field that refers to both fields of the frame before and to the first field of its own.
TEST(Headers, FieldPictureDescribesItsReferences) {
  auto params = std::make_shared<CodingParams>(kMemory);
  params->seq.frame_mbs_only_flag = false;
  // Makes luma 10 bits deep while chroma stays at 8, so that only the luma offsets are scaled.
  params->seq.bit_depth_luma_minus8 = 2;
  params->settings.WeightedPred = 1;
  params->pic_params.emplace_back();
  params->pic_params[0].weighted_pred_flag = true;
  EncoderPicture picture;
  picture.params = params;
  picture.pps = &params->pic_params[0];
  picture.type = kPictureP;
  picture.flags = kPicBottomField | kPicReference;
  picture.frame_num = 35;  // 3 in the header
  picture.poc = 41;
  DpbPicture own_top, top, bottom;
  // The same frame number as the picture, since this is the first field of its own frame.
  own_top.frame_num = 35;
  top.frame_num = bottom.frame_num = 34;
  own_top.flags = top.flags = kPicTopField;
  bottom.flags = kPicBottomField;
  picture.refs[1].count[0] = 3;
  picture.refs[1].list[0][0] = &top;
  picture.refs[1].list[0][1] = &bottom;
  picture.refs[1].list[0][2] = &own_top;
  picture.list_modified[0] = true;
  picture.weights.used = true;
  std::fill_n(picture.weights.luma_weight[0], 3, 40);
  std::fill_n(picture.weights.luma_offset[0], 3, -40);
  std::fill_n(picture.weights.chroma_offset[0][0], 3, 12);
  SliceInfo slice;
  // The initial QP is 26, so the header carries a difference of 4.
  slice.qp = 30;

  BitWriter writer(kMemory);
  const NalUnitHeader nal = slice_nal_header(picture);
  EXPECT_EQ(nal.ref_idc, 2);
  write_slice_header(writer, slice_header_fields(picture, slice), params->seq, *picture.pps, nal);
  put_trailing_bits(writer);
  RbspReader reader(writer.bytes());
  const SliceHeaderFields parsed =
      parse_slice_header(reader, params->seq, *picture.pps, nal.type, nal.ref_idc);
  EXPECT_EQ(parsed.frame_num, 3u);
  EXPECT_EQ(parsed.pic_order_cnt_lsb, 41 % 16u);
  EXPECT_TRUE(parsed.bottom_field_flag);
  EXPECT_EQ(parsed.num_ref_idx_active[0], 3);
  EXPECT_EQ(parsed.slice_qp_delta, 4);
  // picNum of the list is 68, 69, 70; the prediction starts at 71.
  constexpr uint32_t kExpected[4][2] = {{0, 2}, {1, 0}, {1, 0}, {3, 0}};
  // A field of the picture's own parity has picNum 2 * frame_num + 1, one of the other parity 2 *
  // frame_num. The frame before, 34, gives 68 for its top and 69 for its bottom field, and the own
  // top field has 70. From 71 down to 68 is command 0 with 3 - 1 = 2, then two steps of +1 are
  // command 1 with 0, and 3 ends the list.
  for (int i = 0; i < 4; ++i) {
    EXPECT_EQ(parsed.modifications[0][i].modification_of_pic_nums_idc, kExpected[i][0]) << i;
    EXPECT_EQ(parsed.modifications[0][i].abs_diff_pic_num_minus1, kExpected[i][1]) << i;
  }
  EXPECT_EQ(parsed.weights[0][2].luma_weight, 40);
  // The offset is sent in units of 8-bit samples, so -40 is divided by 4. The 8-bit chroma offset
  // of 12 stays.
  EXPECT_EQ(parsed.weights[0][2].luma_offset, -10);  // 10-bit samples
  EXPECT_EQ(parsed.weights[0][2].chroma_offset[0], 12);

  picture.list_modified[0] = false;
  // Without a reordered list the flag is clear, until the setting below turns it on for the same
  // picture.
  EXPECT_FALSE(slice_header_fields(picture, slice).ref_pic_list_modification_flag[0]);
  params->settings.BFramesReference = 1;  // then all P slices do
  EXPECT_TRUE(slice_header_fields(picture, slice).ref_pic_list_modification_flag[0]);
}

TEST(Headers, FieldTimingDoublesTheTick) {
  SeqParams seq;
  seq.vui_parameters_present_flag = seq.vui.timing_info_present_flag = seq.vui.field_timing = true;
  seq.vui.num_units_in_tick = 1001;
  BitWriter scratch(kMemory), out(kMemory);
  write_sps(scratch, out, seq, true);
  // The reader keeps its own copy, so the temporary list of units may go.
  RbspReader reader(split_stream(out.bytes())[0].rbsp);
  EXPECT_EQ(parse_sps(reader).vui.num_units_in_tick, 2002u);
}

TEST(Headers, SpsExtension) {
  BitWriter scratch(kMemory), out(kMemory);
  // An aux_format_idc of -1 stands for no auxiliary pictures, and nothing at all is written.
  write_sps_extension(scratch, out, {.aux_format_idc = -1}, true);
  EXPECT_EQ(out.bytes_written(), 0u);
  write_sps_extension(scratch, out,
                      {.seq_parameter_set_id = 1, .aux_format_idc = 2, .alpha_opaque_value = 255}, true);
  const std::vector<NalUnit> units = split_stream(out.bytes());
  ASSERT_EQ(units.size(), 1u);
  EXPECT_EQ(units[0].type, 13);
  RbspReader reader(units[0].rbsp);
  EXPECT_EQ(reader.ue(), 1u);
  EXPECT_EQ(reader.ue(), 2u);
  // bit_depth_aux_minus8. The alpha values after it have 9 bits more than this number.
  EXPECT_EQ(reader.ue(), 0u);
  // alpha_incr_flag, the opaque and the transparent value with 9 bits each, and
  // additional_extension_flag. The opaque value 255 has the 9 + 1 bits of the last two below it,
  // hence the shift by 10.
  EXPECT_EQ(reader.u(1 + 9 + 9 + 1), 255u << 10);
  EXPECT_TRUE(reader.at_trailing_bits());
}

}  // namespace
}  // namespace h264out::test
