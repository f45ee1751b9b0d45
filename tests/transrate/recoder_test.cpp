// Tests which streams are taken and which are refused, and the headers of the new stream.
#include "transrate/recoder.h"

#include <gtest/gtest.h>

#include <functional>

#include "bitstream/parameter_sets.h"
#include "runtime/cpu.h"
#include "settings/scaling_lists.h"
#include "transrate/pass_through.h"

namespace h264out {
namespace {

// What a test case can change in a stream. The last three are apart from the parameter structs
// because complaint_about() writes them into the bits itself.
struct Headers {
  SeqParams seq;
  PicParams pic;
  SliceHeaderFields slice;
  NalUnitHeader nal = {.ref_idc = 1, .type = kNalIdrSlice};
  int slice_groups = 1;
  int redundant_pic_cnt = 0;
  int slice_type = 2;
};

// Gives a recoder the parameter sets and the header of a slice, which are enough to refuse a stream.
const char* complaint_about(const Headers& h) {
  auto* const memory = std::pmr::get_default_resource();
  BitWriter scratch(memory), sps(memory), pps(memory), slice(memory), payload(memory);
  write_sps(scratch, sps, h.seq, false);
  if (h.slice_groups == 1) {
    write_pps(scratch, pps, h.seq, h.pic, false);
  } else {
    // Two groups that take turns (type 1).
    for (int i = 0; i < 2; ++i) put_ue(payload, 0);
    // entropy_coding_mode_flag and bottom_field_pic_order_in_frame_present_flag.
    put_bits(payload, 0, 2);
    // num_slice_groups_minus1, and after it the map type.
    put_ue(payload, 1);
    put_ue(payload, 1);
    for (int i = 0; i < 2; ++i) put_ue(payload, 0);
    // One bit for weighted prediction in P slices and two for B slices.
    put_bits(payload, 0, 3);
    // The two initial QPs and the chroma offset, as differences.
    for (int i = 0; i < 3; ++i) put_se(payload, 0);
    // The last of these three flags announces redundant_pic_cnt, so slices under this parameter
    // set don't carry it.
    put_bits(payload, 0, 3);
    put_trailing_bits(payload);
    write_nal_unit(payload.bytes(), pps, {.ref_idc = 1, .type = kNalPps, .start_code = false});
  }
  // The payload may still hold the picture parameter set from above, and the slice has to start
  // with an empty one.
  clear_bits(payload);
  put_ue(payload, 0);
  put_ue(payload, h.slice_type);
  put_ue(payload, 0);
  // Has to be as long as the sequence parameters say, or the fields behind it are read from the
  // wrong bits.
  put_bits(payload, 0, h.seq.log2_max_frame_num_minus4 + 4);
  put_ue(payload, 0);       // idr_pic_id
  // Unlike frame_num this has a fixed length, so a case that changes the length of the count in
  // the sequence parameters must change it here too.
  put_bits(payload, 0, 4);  // pic_order_cnt_lsb
  if (h.pic.redundant_pic_cnt_present_flag) put_ue(payload, h.redundant_pic_cnt);
  // An SP slice has the flags for the number of references and for changes to their list, as P
  // slices do. An SI slice has neither.
  if (h.slice_type == 3) put_bits(payload, 0, 2);
  // The two flags for the marking of an IDR picture.
  put_bits(payload, 0, 2);
  for (int i = 0; i < 6; ++i) put_ue(payload, 0);  // more than the rest of the header
  put_trailing_bits(payload);
  write_nal_unit(payload.bytes(), slice, {.ref_idc = h.nal.ref_idc, .type = h.nal.type, .start_code = false});

  Recoder recoder({.target = {.bit_rate = 100'000, .cabac = true, .frame_rate = 25},
                   .shown = false,
                   .level = cpu_level(0)},
                  memory);
  // Both parameter sets have to be taken without complaint, even those that describe something
  // refused: the reason is given with the first slice that uses them.
  EXPECT_EQ(recoder.take(sps.bytes()), nullptr);
  EXPECT_EQ(recoder.take(pps.bytes()), nullptr);
  const char* const reason = recoder.take(slice.bytes());
  // The caller makes a std::string of this, which must not be given a null pointer.
  return reason == nullptr ? "" : reason;
}

TEST(Recoder, NamesWhatItCantCode) {
  const struct {
    const char* reason;
    std::function<void(Headers&)> change;
  } kCases[] = {
      {"slice groups", [](Headers& h) { h.slice_groups = 2; }},
      {"redundant slices",
       [](Headers& h) { h.pic.redundant_pic_cnt_present_flag = true, h.redundant_pic_cnt = 1; }},
      {"SP and SI", [](Headers& h) { h.slice_type = 3; }},
      {"SP and SI", [](Headers& h) { h.slice_type = 4; }},
      {"without chroma", [](Headers& h) { h.seq.chroma_format_idc = kChroma400; }},
      {"4:4:4", [](Headers& h) { h.seq.chroma_format_idc = kChroma444; }},
      {"lossless", [](Headers& h) { h.seq.qpprime_y_zero_transform_bypass_flag = true; }},
      {"10 bits", [](Headers& h) { h.seq.bit_depth_chroma_minus8 = 4; }},
      {"larger than any level", [](Headers& h) { h.seq.pic_width_in_mbs_minus1 = 600; }},
      {"data partitions", [](Headers& h) { h.nal.type = kNalPartitionB; }},
  };
  for (const auto& test : kCases) {
    Headers headers;
    // Main or Baseline headers have no place for the chroma format, the bit depths and the
    // lossless flag, so those changes would be lost under such a profile.
    headers.seq.profile_idc = 144;
    headers.seq.scaling = flat_scaling_matrix();
    test.change(headers);
    // Looks for a part of the message only, so the words around it can change.
    EXPECT_NE(std::string(complaint_about(headers)).find(test.reason), std::string::npos)
        << test.reason << ": " << complaint_about(headers);
  }
}

TEST(Recoder, WritesSequenceParameterSetsThatFitTheNewStream) {
  SeqParams baseline;
  baseline.profile_idc = 66;
  baseline.constraint_set0_flag = baseline.constraint_set1_flag = true;
  // CABAC isn't in the Baseline profile, so the new stream becomes Main. It may no longer claim
  // Baseline with constraint_set0_flag, while the flag for Main stays.
  const SeqParams main = recoded_seq_params(baseline, 1'000'000, true);
  EXPECT_EQ(main.profile_idc, 77);
  EXPECT_TRUE(!main.constraint_set0_flag && main.constraint_set1_flag);
  EXPECT_EQ(recoded_seq_params(baseline, 1'000'000, false).profile_idc, 66) << "the profile has CAVLC";

  SeqParams high;
  high.profile_idc = 100;
  // The scale is kept and sets the unit of the rate: 1 << (6 + 4) = 1024 bits per second. The
  // wanted 1'024'000 is 1000 of these, so nothing is lost to rounding.
  high.vui.nal_hrd.bit_rate_scale = 4;
  high.vui.nal_hrd.cpb_size_value = 777;
  // Gives the HRD two entries. The second is in more[0] and has to get the new rate as well.
  high.vui.nal_hrd.cpb_cnt_minus1 = 1;
  high.vui.nal_hrd.cbr_flag = high.vui.vcl_hrd.cbr_flag = true;
  const SeqParams recoded = recoded_seq_params(high, 1'024'000, true);
  EXPECT_TRUE(recoded.vui.nal_hrd.cbr_flag);
  EXPECT_FALSE(recoded.vui.vcl_hrd.cbr_flag) << "stuffing counts the headers";
  EXPECT_EQ(recoded.vui.nal_hrd.bit_rate(), 1'024'000);
  EXPECT_EQ(recoded.vui.nal_hrd.more[0].bit_rate_value, recoded.vui.nal_hrd.bit_rate_value);
  EXPECT_EQ(recoded.vui.nal_hrd.cpb_size_value, 777);
  // 500 / 1024 rounds down to 0, which can't be sent, because the header has the value minus 1.
  EXPECT_EQ(recoded_seq_params(high, 500, true).vui.nal_hrd.bit_rate_value, 1) << "a rate is never 0";
}

// Two fields make a frame if their parity differs and frame_num is the same. A reference field may
// be followed by one that isn't, but not the other way round. If the first field drops all
// references, counting starts again, so the second has frame_num 0.
TEST(PassThrough, KnowsWhichFieldsMakeAFrame) {
  struct Field {
    bool bottom;
    uint32_t frame_num;
    bool reference = true, restarts = false;
  };
  constexpr struct {
    Field first, second;
    bool make_a_frame;
  } kCases[] = {
      {{false, 3}, {true, 3}, true},         {{true, 3, false}, {false, 3, false}, true},
      {{false, 3}, {false, 3}, false},       {{false, 3}, {true, 4}, false},
      {{true, 3, false}, {false, 3}, false}, {{false, 3, true, true}, {true, 0}, true},
      {{false, 3}, {true, 3, false}, true},
  };
  auto* const memory = std::pmr::get_default_resource();
  SeqParams seq;
  seq.frame_mbs_only_flag = false;
  PicParams pic;
  for (const auto& test : kCases) {
    // A new object for each case, so that no field can pair with one of the case before.
    PassThrough pass(25, memory);
    BitWriter scratch(memory), sps(memory), pps(memory);
    write_sps(scratch, sps, seq, false);
    write_pps(scratch, pps, seq, pic, false);
    EXPECT_EQ(pass.take(sps.bytes()), nullptr);
    EXPECT_EQ(pass.take(pps.bytes()), nullptr);
    for (const Field& field : {test.first, test.second}) {
      SliceHeaderFields header;
      header.frame_num = field.frame_num;
      header.field_pic_flag = true;
      header.bottom_field_flag = field.bottom;
      header.adaptive_ref_pic_marking_mode_flag = field.restarts;
      // The operation that empties the reference buffer, and with it restarts frame_num.
      if (field.restarts) header.marking[0].operation = kDropAll;
      const NalUnitHeader nal = {.ref_idc = field.reference, .type = kNalSlice, .start_code = false};
      BitWriter unit(memory);
      write_slice_header(scratch, header, seq, pic, nal);
      put_trailing_bits(scratch);
      write_nal_unit(scratch.bytes(), unit, nal);
      // The unit ends after the slice header, which is all that pairing needs.
      EXPECT_EQ(pass.take(unit.bytes()), nullptr);
    }
    // Stops here if there is no picture, since the next line dereferences it.
    ASSERT_TRUE(pass.picture());
    // The picture is that of the unit taken last, which is the second field of the case. The
    // message is the index of the case.
    EXPECT_EQ(pass.picture()->second_field, test.make_a_frame) << &test - kCases;
  }
}

TEST(PictureNumbers, FollowTheDisplay) {
  // Starts with new numbers for each list, so the cases don't depend on each other. Numbers count
  // fields: a frame takes two, and a second field gets the odd one.
  const auto numbers_of = [](std::initializer_list<PictureNumbers::Picture> pictures) {
    PictureNumbers numbers;
    std::vector<int32_t> all;
    for (const PictureNumbers::Picture& picture : pictures) all.push_back(numbers.next(picture));
    return all;
  };
  using Numbers = std::vector<int32_t>;
  // An IDR picture restarts the counts but not the numbers: it goes behind the highest so far, 6 +
  // 2 = 8.
  EXPECT_EQ(
      numbers_of({{.idr = true}, {.order_count = 6}, {.order_count = 2}, {.order_count = 4}, {.idr = true}}),
      (Numbers{0, 6, 2, 4, 8}));
  EXPECT_EQ(numbers_of({{.idr = true}, {.order_count = 8}, {.idr = true}}), (Numbers{0, 8, 10}))
      << "pictures are lost";
  EXPECT_EQ(numbers_of({{.order_count = 100}, {.order_count = 102}}), (Numbers{0, 2}))
      << "begins in the middle";
  // A count that comes twice can't be in the same sequence. The second 2 is placed behind the
  // first, at 4, and later counts move with it.
  EXPECT_EQ(numbers_of({{.idr = true}, {.order_count = 2}, {.order_count = 2}, {.order_count = 4}}),
            (Numbers{0, 2, 4, 6}))
      << "an IDR picture is lost";
  // The first picture has taken 0, so counts 4 and 6, which belong before it, get 2 and 4 instead.
  // From then on counts are 4 above their numbers: 14 gets 10, and 10 gets 6. The -2 can't go
  // before the IDR picture at 12 either, and gets 14.
  EXPECT_EQ(numbers_of({{.order_count = 8},
                        {.order_count = 4},
                        {.order_count = 6},
                        {.order_count = 14},
                        {.order_count = 10},
                        {.order_count = 12},
                        {.idr = true},
                        {.order_count = -2},
                        {.order_count = 2}}),
            (Numbers{0, 2, 4, 10, 6, 8, 12, 14, 16}))
      << "B pictures that are shown before the first picture, and before an IDR picture";
  // The frame that restarts the counts is placed by its old count, 2, and what follows is counted
  // from there: 2 + 2 = 4.
  EXPECT_EQ(numbers_of({{.idr = true, .field = true},
                        {.field = true, .second_field = true, .order_count = 1},
                        {.restarts_counts = true, .order_count = 2},
                        {.order_count = 2}}),
            (Numbers{0, 1, 2, 4}));
  // Until 103 comes, the counts look like two for each frame, and 102 has already got 2. Then the
  // distance doubles: 103 is 3 frames after 100 and gets 6.
  EXPECT_EQ(
      numbers_of({{.order_count = 100}, {.order_count = 102}, {.order_count = 103}, {.order_count = 104}}),
      (Numbers{0, 2, 6, 8}))
      << "that counts rise by 1 shows late";
  // Count 1 belongs at 2, which is taken, so it goes behind the highest, to 6. That is the place
  // of count 3, which gets 8. Count 8 is free to have its own, 16.
  EXPECT_EQ(numbers_of({{.idr = true},
                        {.order_count = 4},
                        {.order_count = 2},
                        {.order_count = 1},
                        {.order_count = 3},
                        {.order_count = 8}}),
            (Numbers{0, 4, 2, 6, 8, 16}))
      << "shows late, when places are taken, but what follows is in time";
  // Here too only what comes before the step is known suffers: counts 6, 8 and 5 get exactly twice
  // their value.
  EXPECT_EQ(numbers_of({{.idr = true},
                        {.order_count = 2},
                        {.order_count = 4},
                        {.order_count = 1},
                        {.order_count = 6},
                        {.order_count = 3},
                        {.order_count = 8},
                        {.order_count = 5}}),
            (Numbers{0, 2, 4, 6, 12, 8, 16, 10}))
      << "shows behind two P pictures";

  const auto field = [](int32_t order_count) {
    return PictureNumbers::Picture{.field = true, .order_count = order_count};
  };
  const auto second = [](int32_t order_count) {
    return PictureNumbers::Picture{.field = true, .second_field = true, .order_count = order_count};
  };
  // The lone field with count 3 gets the first place of its frame, 2, and not 3.
  EXPECT_EQ(numbers_of({field(0), second(1), field(6), second(7), field(3), field(4), second(5), field(8)}),
            (Numbers{0, 1, 6, 7, 2, 4, 5, 8}))
      << "a first field is lost";
  EXPECT_EQ(numbers_of({field(31), field(32), second(33), field(38), second(39), field(34), field(36)}),
            (Numbers{0, 2, 3, 8, 9, 4, 6}))
      << "begins with a second field";
  const PictureNumbers::Picture restart = {.restarts_counts = true, .field = true, .order_count = 8};
  // The lone field with count 5 looks like a step of 1 and gets 10, and the restart at 8 gets 16.
  // Behind it the fields are one apart again: 1, 2 and 4 give 17, 18 and 20.
  EXPECT_EQ(numbers_of({{.idr = true}, {.order_count = 2}, field(5), restart, second(1), field(2), field(4)}),
            (Numbers{0, 2, 10, 16, 17, 18, 20}))
      << "a first field is lost, and the next one restarts the counts";
  // With one count for both fields a frame is a step of 1, so a first field gets twice its count
  // and the second one more.
  EXPECT_EQ(numbers_of({{.idr = true}, field(3), second(3), field(1), second(1), {.order_count = 2}}),
            (Numbers{0, 6, 7, 2, 3, 4}))
      << "both fields of a frame have the same count";

  EXPECT_EQ(numbers_of({{.idr = true, .field = true},
                        second(0),
                        field(3),
                        second(3),
                        field(1),
                        second(2),
                        field(2),
                        field(6),
                        second(6),
                        field(4),
                        second(4)}),
            (Numbers{0, 1, 6, 7, 2, 3, 4, 12, 13, 8, 9}))
      << "a second field is lost, and the next first one, of frames that have one count for both";
  // Count 3 is the second field of the frame at 2, which gets place 0. So the others get their
  // count less 2.
  EXPECT_EQ(numbers_of({field(3),
                        {.order_count = 4},
                        {.order_count = 12},
                        {.order_count = 8},
                        field(10),
                        second(11),
                        {.order_count = 18}}),
            (Numbers{0, 2, 10, 6, 8, 9, 16}))
      << "begins with a second field, and frames follow";
  // Count 10 would get 14, but the lone field with count 7 has it, so it goes behind the highest,
  // to 18.
  EXPECT_EQ(numbers_of({{.idr = true},
                        field(7),
                        {.order_count = 2},
                        field(4),
                        second(5),
                        {.order_count = 12},
                        {.order_count = 8},
                        {.order_count = 10}}),
            (Numbers{0, 14, 4, 8, 9, 16, 12, 18}))
      << "no two have one place, even if the step shows late";

  // Pictures of this kind are shown in the order in which they are coded, so a smaller count can
  // only mean a new start.
  const auto type_2 = [](int32_t order_count) {
    return PictureNumbers::Picture{.in_coding_order = true, .order_count = order_count};
  };
  // From 2 to 3 is the next picture, although the count rises by only 1. From 6 to 9 one is
  // missing, and its place, 10, stays empty. The 2 at the end starts a new sequence behind 12.
  EXPECT_EQ(numbers_of({type_2(0), type_2(2), type_2(3), type_2(4), type_2(6), type_2(9), type_2(2)}),
            (Numbers{0, 2, 4, 6, 8, 12, 14}))
      << "two pictures are lost, the second one an IDR picture";

  PictureNumbers numbers;
  for (const int32_t order_count : {0, 2, 8}) numbers.next({.order_count = order_count});
  // Without this call the count 6 would fit into the gap between 2 and 8. The new sequence has to
  // go behind everything before it.
  numbers.begin_sequence();
  EXPECT_EQ(numbers.next({.order_count = 6}), 10) << "the IDR picture of another sequence is lost";
  EXPECT_EQ(numbers.next({.order_count = 8}), 12);
}

}  // namespace
}  // namespace h264out
