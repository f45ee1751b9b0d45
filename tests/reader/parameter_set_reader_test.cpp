/*
 * Writes parameter sets with the encoder's own writers, strips them to their payload and reads
 * them again. Some tests compare the result with what was written, others with values that the
 * reader has to fill in or derive. The last test hands payloads to a store and looks pairs up by
 * the id of the picture parameter set. In all of these a null result means success, and anything
 * else is a reason for refusal.
 */
#include "reader/parameter_set_reader.h"

#include <gtest/gtest.h>

#include "bitstream/parameter_sets.h"
#include "reader/slice_header_reader.h"
#include "settings/scaling_lists.h"

namespace h264out {
namespace {

using Bytes = std::pmr::vector<uint8_t>;

template <class Write>
Bytes payload_of(Write write) {
  // Runs one of the writers and turns its output into what the readers take: the first four bytes
  // are cut off, and the escape bytes are removed from the rest.
  BitWriter scratch(std::pmr::get_default_resource()), out(std::pmr::get_default_resource());
  write(scratch, out);
  Bytes rbsp;
  unescape_nal_unit(out.bytes().subspan(4), rbsp);
  return rbsp;
}
Bytes payload_of(const SeqParams& seq) {
  return payload_of([&](BitWriter& scratch, BitWriter& out) { write_sps(scratch, out, seq, true); });
}
Bytes payload_of(const SeqParams& seq, const PicParams& pic) {
  return payload_of([&](BitWriter& scratch, BitWriter& out) { write_pps(scratch, out, seq, pic, true); });
}

// A base for the tests, 45 macroblocks wide and 18 map units high. Its profile is one that has the
// fields for chroma format, bit depth and scaling lists; in a Baseline or Main set they would not
// be written.
SeqParams high_seq() {
  SeqParams seq;
  seq.profile_idc = 122;
  seq.scaling = flat_scaling_matrix();
  seq.pic_width_in_mbs_minus1 = 44;
  seq.pic_height_in_map_units_minus1 = 17;
  return seq;
}

// This covers what the encoder's own streams never have. The tests of bitstream/ cover the rest.
TEST(ParameterSetReader, ReadsWhatOtherEncodersWrite) {
  SeqParams seq = high_seq();
  seq.constraint_set4_to_7 = 12;
  seq.chroma_format_idc = kChroma422;
  seq.bit_depth_luma_minus8 = 1;
  seq.bit_depth_chroma_minus8 = 2;
  seq.pic_order_cnt_type = 1;
  // The offsets are at the ends of their range, which is symmetric and so leaves out INT32_MIN.
  // The cycle has its greatest length, and its offsets fall from 1000 to -1540 to cover both
  // signs.
  seq.offset_for_non_ref_pic = -INT32_MAX;
  seq.offset_for_top_to_bottom_field = INT32_MAX;
  seq.num_ref_frames_in_pic_order_cnt_cycle = 255;
  for (int32_t i = 0; i < 255; ++i) seq.offset_for_ref_frame[i] = 1000 - 10 * i;
  seq.frame_mbs_only_flag = false;
  seq.frame_cropping_flag = true;
  seq.frame_crop_left_offset = 3;
  seq.frame_crop_top_offset = 1;
  seq.vui_parameters_present_flag = true;
  VuiParams& vui = seq.vui;
  vui.chroma_loc_info_present_flag = true;
  vui.chroma_sample_loc_type_bottom_field = 5;
  vui.nal_hrd_parameters_present_flag = true;
  vui.nal_hrd.bit_rate_value = vui.nal_hrd.cpb_size_value = UINT32_MAX;
  // This makes 32 entries: the first is in bit_rate_value and cpb_size_value, the other 31 are in
  // more.
  vui.nal_hrd.cpb_cnt_minus1 = 31;
  for (int64_t i = 0; i < 31; ++i) vui.nal_hrd.more[i] = {i * 100'000 + 1, 70'000 + i, i % 2 == 0};

  SeqParams read;
  EXPECT_EQ(read_seq_params(payload_of(seq), read), nullptr);
  EXPECT_TRUE(read == seq);
}

TEST(ParameterSetReader, FillsUpScalingMatrices) {
  const ScalingMatrix standard = default_scaling_matrix();
  SeqParams seq = high_seq();
  seq.scaling.present = true;
  // Lists 0 to 5 are the 4x4 ones, and 6 and 7 are list8x8[0] and [1]. An absent list copies the
  // one before it of its kind, so 2 takes the 40s of list 1, and 5 gets the default by way of 3
  // and 4. Lists 0 and 7 have none before them and fall back to the default.
  for (int i : {1, 3, 6}) seq.scaling.list_present[i] = true;
  seq.scaling.list4x4[1].fill(40);
  seq.scaling.use_default[3] = true;
  seq.scaling.list8x8[0].fill(50);
  SeqParams read;
  ASSERT_EQ(read_seq_params(payload_of(seq), read), nullptr);
  EXPECT_EQ(read.scaling.list4x4[0], standard.list4x4[0]);  // rule A
  EXPECT_EQ(read.scaling.list4x4[2], seq.scaling.list4x4[1]);
  EXPECT_EQ(read.scaling.list4x4[5], standard.list4x4[3]);
  EXPECT_EQ(read.scaling.list8x8[1], standard.list8x8[1]);

  PicParams pic;
  // Without this flag a picture parameter set has no place for 8x8 lists.
  pic.transform_8x8_mode_flag = true;
  pic.scaling.present = true;
  pic.scaling.list_present[1] = true;
  pic.scaling.list4x4[1].fill(60);
  PicParams of_pic;
  ASSERT_EQ(read_pic_params(payload_of(seq, pic), read, of_pic), nullptr);
  EXPECT_EQ(of_pic.scaling.list4x4[0], standard.list4x4[0]);  // rule B: that of the sequence
  EXPECT_EQ(of_pic.scaling.list4x4[2], pic.scaling.list4x4[1]);
  EXPECT_EQ(of_pic.scaling.list8x8[0], seq.scaling.list8x8[0]);
}

TEST(ParameterSetReader, AssumesTheRateByTheLines) {
  for (const auto& [lines, rate] : {std::pair{576, 25.0}, {480, 29.97}}) {
    SeqParams seq;
    seq.vui_parameters_present_flag = seq.frame_mbs_only_flag = true;
    // No timing is set, so only the height can tell the rate: 576 lines are 36 rows of
    // macroblocks, and 480 are 30.
    seq.pic_height_in_map_units_minus1 = lines / 16 - 1;
    EXPECT_NEAR(frame_rate_of(seq, 0), rate, 0.01) << lines;
  }
}

TEST(ParameterSetReader, KeepsTheSetsOfAStream) {
  ParameterSets sets(std::pmr::get_default_resource());
  SeqParams seq = high_seq();
  PicParams pic;
  // 255 and 31 are the largest ids that the standard allows.
  pic.pic_parameter_set_id = 255;
  pic.seq_parameter_set_id = seq.seq_parameter_set_id = 31;
  ParameterSets::Pair first, second;
  EXPECT_EQ(sets.take_pic_params(payload_of(seq, pic)), nullptr);
  EXPECT_NE(sets.find(255, first), nullptr) << "its sequence parameter set comes later";
  EXPECT_EQ(sets.take_seq_params(payload_of(seq)), nullptr);
  EXPECT_EQ(sets.find(255, first), nullptr);

  // The same sets again are the same; another sequence parameter set makes both new.
  sets.take_seq_params(payload_of(seq));
  sets.take_pic_params(payload_of(seq, pic));
  EXPECT_EQ(sets.find(255, second), nullptr);
  EXPECT_TRUE(second.seq == first.seq && second.pic == first.pic);
  seq.frame_cropping_flag = true;
  seq.frame_crop_right_offset = 1;
  sets.take_seq_params(payload_of(seq));
  EXPECT_EQ(sets.find(255, second), nullptr);
  // The picture parameter set was not sent again here, yet it must be another one too, because it
  // is read in the light of its sequence parameter set.
  EXPECT_TRUE(second.seq != first.seq && second.pic != first.pic);
}

}  // namespace
}  // namespace h264out
