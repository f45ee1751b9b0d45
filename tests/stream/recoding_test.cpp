// Tests whole streams that are coded again.
#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>

#include "bitstream/random_stream.h"
#include "stream/clips.h"
#include "stream/decoder.h"
#include "stream/reader/parsed_stream.h"

namespace h264out::test {
namespace {

// Above 8 bits, the vector code of FFmpeg's H.264 decoder (seen in 5.1) clips some weighted samples wrongly.
const std::string kDecoderOptions = "-cpuflags 0 -flags unaligned";

std::vector<uint8_t> bytes_of(const std::string& text) {
  return {text.begin(), text.end()};
}

struct Recoded {
  std::string stream, planes;  // the planes that the encoder has seen
};

// Works in a folder of its own, so that the fixed file names don't collide. A failed or timed-out
// run throws with the encoder's messages, and the test fails there instead of comparing empty
// output.
Recoded recode(const std::vector<uint8_t>& input, int bitrate, const std::string& options = "") {
  const WorkFolder folder;
  folder.write("in.264", input);
  std::string messages;
  if (!folder.run("timeout 200 " H264ENC " --recode --recon planes.yuv --bitrate " + std::to_string(bitrate) +
                      " " + options + " in.264 out.264",
                  messages))
    throw std::runtime_error(messages);
  return {folder.read("out.264"), folder.read("planes.yuv")};
}

std::vector<uint8_t> decoded(const std::vector<uint8_t>& stream) {
  return decoded_pictures(stream, kDecoderOptions);
}

class RecodedStreams : public testing::TestWithParam<StreamOptions> {};

// At a generous rate, the recoded stream has to decode to exactly the samples of the input. At a
// tight one the pictures do change, and the decoder has to arrive at the planes that the encoder
// wrote out.
TEST_P(RecodedStreams, KeepTheirPicturesOrCloseTheLoop) {
  constexpr int kGenerous = 8'000'000, kTight = 200'000;
  const std::vector<uint8_t> input = random_streams(GetParam(), 21, 26), pictures = decoded(input);
  // Both entropy coders are tried, so whichever one an input slice uses, it is also converted to
  // the other.
  for (const char* coder : {"--set entropy_coding_mode=0", "--set entropy_coding_mode=1"})
    EXPECT_TRUE(decoded(bytes_of(recode(input, kGenerous, coder).stream)) == pictures) << coder;
  const Recoded smaller = recode(input, kTight);
  // Shows that the tight rate really took something away. Otherwise the comparison below could
  // pass with pictures that were hardly touched.
  EXPECT_LT(smaller.stream.size(), input.size() * 9 / 10);
  EXPECT_TRUE(decoded(bytes_of(smaller.stream)) == bytes_of(smaller.planes));
}

INSTANTIATE_TEST_SUITE_P(All, RecodedStreams, testing::ValuesIn(kStreamKinds),
                         [](const auto& info) { return std::string(info.param.name); });

// Whether a macroblock is predicted as before, which doesn't depend on the rate. A direct one can become a
// skipped one.
bool same_prediction(const ParsedMb& a, const ParsedMb& b) {
  // Skipped and direct macroblocks form one class, because a direct one that loses its last
  // coefficients can be coded as skipped. If only one of the two is in this class, the prediction
  // has changed.
  const bool derived[2] = {a.skip || a.kind == ParsedMb::kDirect, b.skip || b.kind == ParsedMb::kDirect};
  if (derived[0] || derived[1]) return derived[0] && derived[1];
  // These are the coded differences from the predicted vectors. They are compared as one flat run
  // of 16 values, as the reference indices are below as one of 8.
  const bool same_vectors = std::equal(&a.mvd[0][0][0], &a.mvd[0][0][0] + 16, &b.mvd[0][0][0]);
  const bool same_references = std::equal(&a.ref_idx[0][0], &a.ref_idx[0][0] + 8, &b.ref_idx[0][0]);
  return a.kind == b.kind && a.intra_rem == b.intra_rem && a.chroma_pred_mode == b.chroma_pred_mode &&
         same_vectors && same_references;
}

class RecodedClip : public testing::TestWithParam<const char*> {};

TEST_P(RecodedClip, GetsSmallerInAllItsPicturesButKeepsModesAndVectors) {
  constexpr int kFrames = 60, kRate = 25, kQp = 24;
  const std::string stream =
      encode_clip("motion 176x144 60",
                  "--qp 24 --set idr_interval=15 --set me_weighted_p_mode=0 --set reordering_delay=" +
                      std::string(GetParam()));
  // Bits per second of the input: 60000 bytes for 60 pictures would be 8 * 60000 * 25 / 60 =
  // 200000, and the recoding would then aim at 140000.
  const double rate = 8.0 * static_cast<double>(stream.size()) * kRate / kFrames;
  const std::string recoded = recode(bytes_of(stream), static_cast<int>(0.7 * rate)).stream;
  EXPECT_NEAR(static_cast<double>(recoded.size()) / static_cast<double>(stream.size()), 0.7, 0.05);

  const std::vector<ParsedPicture> before = parse_stream(stream), after = parse_stream(recoded);
  ASSERT_EQ(before.size(), after.size());
  size_t size_before[3] = {}, size_after[3] = {};
  int pictures_with_several_qps = 0;
  for (size_t i = 0; i < before.size(); ++i) {
    // A picture counts as the type of its first slice.
    size_before[before[i].type] += before[i].bytes;
    size_after[after[i].type] += after[i].bytes;
    // The start values lie outside each other, so a picture without any coded levels passes the
    // check of the lowest qp and doesn't count as one with several.
    int lowest = 99, highest = 0;
    for (size_t mb = 0; mb < before[i].mbs.size(); ++mb) {
      const ParsedMb& own = after[i].mbs[mb];
      ASSERT_TRUE(same_prediction(before[i].mbs[mb], own)) << "picture " << i << ", macroblock " << mb;
      // A skipped macroblock codes no change of qp, so its value says nothing about the choices of
      // rate control. Those with a cbp of 0 are left out as well.
      if (own.skip || own.cbp == 0) continue;
      lowest = std::min(lowest, own.qp);
      highest = std::max(highest, own.qp);
    }
    // The input was quantized with this qp, and a finer one would spend bits without bringing back
    // lost detail.
    EXPECT_GE(lowest, kQp);
    pictures_with_several_qps += highest > lowest;
  }
  // B pictures are left out, since a clip with a reordering delay of 1 has none: both sums would
  // be 0, and 0 is not less than 0.
  for (const SliceType type : {kSliceI, kSliceP})
    EXPECT_LT(size_after[type], size_before[type] * 9 / 10) << type;
  EXPECT_GT(pictures_with_several_qps, kFrames / 4) << "rate control doesn't react inside a picture";
}

// Each string is appended right after "reordering_delay=", so it has to begin with that number.
// More options may follow, as in the second, which codes 10 bits.
INSTANTIATE_TEST_SUITE_P(
    All, RecodedClip,
    testing::Values("1", "3 --set profile_id=5 --set bit_depth_luma=10 --set bit_depth_chroma=10"));

// The pictures from `first` up to but not including `last` are measured together, by one mean
// error. Samples must be 8-bit 4:2:0, where a picture takes luma * 3 / 2 bytes: at 96x80, picture
// 20 begins at byte 20 * 7680 * 3 / 2 = 230400.
double luma_psnr(const std::vector<uint8_t>& a, const std::vector<uint8_t>& b, int first, int last,
                 size_t luma) {
  double error = 0;
  for (int picture = first; picture < last; ++picture)
    for (size_t i = static_cast<size_t>(picture) * luma * 3 / 2, end = i + luma; i < end; ++i)
      error += (a[i] - b[i]) * (a[i] - b[i]);
  return 10 * std::log10(255.0 * 255.0 * (last - first) * static_cast<double>(luma) / error);
}

// Levels that are chosen without looking at the references would lose more from picture to picture.
TEST(RecodedStream, DoesNotDrift) {
  // The IDR interval is longer than the clip, so no later IDR picture clears errors that have
  // built up.
  const std::string stream =
      encode_clip("motion 96x80 250",
                  "--bitrate 300k --set bit_rate_mode=0 --set reordering_delay=1 --set idr_interval=300");
  // 250 pictures at 25 per second last 10 seconds.
  const double rate = 8.0 * static_cast<double>(stream.size()) / 10;
  const std::vector<uint8_t> input = decoded(bytes_of(stream));
  const std::vector<uint8_t> output =
      decoded(bytes_of(recode(bytes_of(stream), static_cast<int>(0.6 * rate)).stream));
  // luma_psnr reads both at the same offsets, so a shorter output would be read past its end.
  ASSERT_EQ(input.size(), output.size());
  // The last 20 pictures may be at most 1.5 dB worse than 20 near the beginning.
  EXPECT_GT(luma_psnr(input, output, 230, 250, 96 * 80), luma_psnr(input, output, 20, 40, 96 * 80) - 1.5);
}

}  // namespace
}  // namespace h264out::test
