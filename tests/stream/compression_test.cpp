// Limits for the size and quality of streams. They leave a few per cent of room to what was measured, and
// catch mistakes in a cost, a lambda or a quantiser, with which every stream still decodes.
#include <cmath>
#include <string>

#include "stream/clips.h"
#include "stream/decoder.h"
#include "stream/work_folder.h"

namespace {

struct Quality {
  double luma = 0, chroma = 0;  // PSNR in dB over all pictures
};

// Compares a y4m clip in 4:2:0 with 8 bits with its decoded pictures.
Quality compare(const std::string& clip, const std::string& decoded) {
  static const std::string kFrameHeader = "FRAME\n";
  const size_t first = clip.find(kFrameHeader), second = clip.find(kFrameHeader, first + 1);
  const size_t frame_size = second - first, picture_size = frame_size - kFrameHeader.size();
  double errors[2] = {};  // of luma and chroma
  for (size_t i = 0; i < decoded.size(); ++i) {
    const size_t at = i % picture_size;
    const char source = clip.at(first + i / picture_size * frame_size + kFrameHeader.size() + at);
    const int difference = static_cast<uint8_t>(decoded[i]) - static_cast<uint8_t>(source);
    errors[3 * at >= 2 * picture_size] += difference * difference;
  }
  const auto psnr = [&](double error, int share) {
    return 10 * std::log10(255.0 * 255 * static_cast<double>(decoded.size()) * share / 3 / error);
  };
  return {psnr(errors[0], 2), psnr(errors[1], 1)};
}

struct Case {
  std::string name, clip, options;  // clip: a command that prints it
  int passes;
  size_t most_bytes;
  Quality least;

  friend std::ostream& operator<<(std::ostream& out, const Case& c) { return out << c.name; }
};

const std::string kTwentyTiles = MAKE_CLIP " tiles 352x288 20", kTenSeconds = MAKE_CLIP " tiles 176x144 250";
const std::string kCbr =
    " --set bit_rate_mode=0 --set vbv_buffer_units=1 --set bit_rate_buffer_size=307200"
    " --set vbv_buffer_fullness=30720 --set vbv_buffer_fullness_trg=307200";

const Case kCases[] = {
    {"Level0", kTwentyTiles, "--qp 27 --performance 0", 1, 164000, {38.9, 35.5}},
    {"Level9", kTwentyTiles, "--qp 27 --performance 9", 1, 105500, {39.4, 36.0}},
    {"Level12", kTwentyTiles, "--qp 27 --performance 12", 1, 102000, {39.55, 36.1}},
    {"Level15", kTwentyTiles, "--qp 27 --performance 15", 1, 87400, {39.95, 36.5}},
    {"Grain", MAKE_CLIP " grain 352x288 20", "--qp 27 --performance 9", 1, 74700, {35.3, 34.35}},
    {"AdaptiveQuantisers",
     MAKE_CLIP " patch 352x288 20",
     "--qp 27 --performance 9 --set adaptive_quant_strength=80,80,80",
     1,
     208000,
     {32.85, 33.7}},
    // Rate control has more room, since its choices spread over seconds.
    {"Cbr", kTenSeconds, "--bitrate 300k" + kCbr, 1, 405000, {38.3, 35.2}},
    {"Vbr", kTenSeconds, "--bitrate 300k", 1, 394000, {38.4, 35.1}},
    {"TwoPasses", kTenSeconds, "--bitrate 300k", 2, 383000, {38.3, 35.1}},
    // Pictures that many others copy have to be better than these.
    {"TwoPassesFromAStillScene",
     draw_scenes({"still 100", "motion 150"}, "176x144"),
     "--bitrate 100k",
     2,
     129000,
     {40.8, 37.2}},
};

class Compression : public testing::TestWithParam<Case> {};

TEST_P(Compression, IsAsGoodAsEver) {
  const Case& c = GetParam();
  const std::string encode = "timeout 300 " H264ENC " " + c.options + " clip.y4m stream.264";
  const WorkFolder folder;
  std::string output;
  ASSERT_TRUE(folder.run(
      c.clip + " >clip.y4m && " + (c.passes == 1 ? encode : encode + " --pass 1 && " + encode + " --pass 2"),
      output))
      << output;
  ASSERT_TRUE(decode(folder));
  const Quality quality = compare(folder.read("clip.y4m"), folder.read("decoded.yuv"));
  EXPECT_LE(folder.read("stream.264").size(), c.most_bytes);
  EXPECT_GE(quality.luma, c.least.luma);
  EXPECT_GE(quality.chroma, c.least.chroma);
}

INSTANTIATE_TEST_SUITE_P(Streams, Compression, testing::ValuesIn(kCases),
                         [](const auto& info) { return info.param.name; });

}  // namespace
