// Codes frames in every pixel format through the exported functions, checks them with an independent decoder,
// and tests previews.
#include <h264out/h264out.h>

#include <algorithm>
#include <deque>
#include <functional>
#include <set>
#include <sstream>

#include "api/recording_stream.h"
#include "api/small_pictures.h"
#include "csc/card_checks.h"
#include "stream/decoder.h"

namespace {

using test_card::Format;
using test_card::format_named;
using test_card::Picture;

// Three rows of patches, so that two thirds of the height, as SmallerFramesFillThePicture needs,
// are exactly two rows.
constexpr int kHeight = 3 * test_card::kPatch;

using Edit = std::function<void(EncoderSettings&)>;

// An encoder that loses next to nothing. `coded` names the format of its pictures, which are BT.709.
class Session {
 public:
  // Puts its own choices over the quick settings and runs `edit` last, so that a test can overrule
  // any of them before the encoder is made. `decoded_` has the coded format and size, and later
  // serves decode() as the buffer for one picture.
  Session(const std::string& coded, int width, int height, const Edit& edit = nullptr)
      : decoded_(format_named(coded), width, height) {
    EncoderSettings s = quick_settings();
    s.width = width;
    s.height = height;
    s.level_id = H264OUT_LEVEL_AUTO;
    s.profile_id = H264OUT_PROFILE_HIGH_422;
    // The sample itself is ignored; the call is made for the bit depth that it stores through its
    // last argument.
    decoded_.read(0, 0, 0, &s.bit_depth_luma);
    s.bit_depth_chroma = s.bit_depth_luma;
    s.chroma_format = coded.starts_with("X2") ? H264OUT_CHROMA_422 : H264OUT_CHROMA_420;
    s.colour_primaries = s.transfer_characteristics = s.matrix_coefficients = 1;
    s.idr_interval = s.reordering_delay = 1;
    s.quant_pI = 0;
    if (edit) edit(s);
    encoder_ = make_encoder(s);
    // The encoder keeps the address of `stream_` and writes there until end(), so a Session has to
    // stay where it was made.
    EXPECT_EQ(h264OutVideoInit(encoder_.get(), &stream_, 0, nullptr), H264OUT_OK);
  }

  // Gives a picture plane by plane. `option` is that of the preview.
  void put(Picture& picture, uint32_t option = 0, PreviewFrame* preview = nullptr) {
    // The function takes the address of a pointer to the record. Without a preview it still gets a
    // valid address, at which there is a null pointer.
    void* const record = preview;
    FrameDescriptor frame{};
    frame.fourcc = test_card::fourcc(picture.format().name);
    // Each plane is given with the size of the whole picture, even if its samples are subsampled.
    // Just the address and the line size are its own.
    for (int i = 0; i < picture.plane_count(); ++i)
      frame.plane[i] = {picture.plane(i), picture.stride(i), picture.width(), picture.height()};
    EXPECT_EQ(h264OutVideoPutFrameV(encoder_.get(), &frame, option, &record), H264OUT_OK)
        << picture.format().name;
  }

  // Gives a picture as one buffer with its planes one after the other, at an odd address.
  void put_in_one_piece(Picture& picture) {
    // The storage of a vector is aligned, so one byte in front puts the samples at an odd address.
    std::vector<uint8_t> piece(1);
    for (int i = 0; i < picture.plane_count(); ++i)
      piece.insert(piece.end(), picture.bytes(i).begin(), picture.bytes(i).end());
    const std::string& name = picture.format().name;
    const int32_t line_size = name == "v210" ? picture.stride(0) : 0;  // its usual rows are padded
    EXPECT_EQ(h264OutVideoPutFrame(encoder_.get(), piece.data() + 1, line_size, picture.width(),
                                   picture.height(), test_card::fourcc(name), 0, nullptr),
              H264OUT_OK)
        << name;
  }

  // Finishes the stream, so nothing can be put afterwards. decode() calls this itself, so a test
  // uses one or the other. The reference is valid as long as the Session is.
  const std::vector<uint8_t>& end() {
    EXPECT_EQ(h264OutVideoDone(encoder_.get(), 0), H264OUT_OK);
    return stream_.bytes;
  }

  std::vector<Picture> decode() {
    const std::vector<uint8_t> all = decoded_pictures(end());
    std::istringstream samples(std::string(all.begin(), all.end()));
    std::vector<Picture> pictures;
    // The decoded pictures follow each other without any marks, so the sizes of the three planes
    // of `decoded_` alone tell where one ends. The buffer is copied for each picture and then
    // filled again.
    while (samples.peek() != EOF) {
      for (int i = 0; i < 3; ++i)
        samples.read(reinterpret_cast<char*>(decoded_.plane(i)), std::ssize(decoded_.bytes(i)));
      pictures.push_back(decoded_);
    }
    return pictures;
  }

 private:
  Picture decoded_;
  RecordingStream stream_;
  // Declared after `stream_`, so that it is destroyed first, while the stream that it was given
  // still exists.
  Encoder encoder_{nullptr, h264OutVideoFree};
};

// Cards end as far inside a macroblock as their format allows, and those of v210 inside a group.
int card_width(const Format& format) {
  const auto has = [&](const char* group) { return format.planes.find(group) != std::string::npos; };
  // Groups of 8 get 200, which is 8 * 25 but ends 8 samples into a macroblock. Groups of 4 get
  // 204, which isn't a multiple of 8, and the rest get 202, which isn't one of 4.
  return has("@8x") ? 200 : has("@4x") ? 204 : 202;
}

class InputCards : public testing::TestWithParam<std::string> {};

TEST_P(InputCards, DecodeToTheirColours) {
  constexpr double kCodingError = 1;
  size_t count = 0;
  // A session has one picture size, so there is one for each width that card_width() can return,
  // and it takes the formats of that width.
  for (const int width : {200, 202, 204}) {
    Session session(GetParam(), width, kHeight);
    std::vector<Picture> cards;
    for (const Format& format : test_card::all_formats()) {
      if (card_width(format) != width) continue;
      // One session gets them in one piece, but for the formats with gaps, the other with odd line sizes.
      const bool one_piece = GetParam() == "I420" && !format.name.starts_with("IMC");
      // The reference is good for this round only, as the next emplace_back may move the cards.
      Picture& card = cards.emplace_back(test_card::make_card(format, width, kHeight, one_piece ? 0 : 3));
      one_piece ? session.put_in_one_piece(card) : session.put(card);
    }
    const std::vector<Picture> decoded = session.decode();
    ASSERT_EQ(decoded.size(), cards.size());
    for (size_t i = 0; i < cards.size(); ++i, ++count) {
      SCOPED_TRACE(cards[i].format().name);
      expect_same_colours(decoded[i], cards[i], input_tolerance(cards[i].format()) + kCodingError);
    }
  }
  // Counts each format once over the three sessions. A format whose width is missing from the loop
  // would go unnoticed without this, and a new format changes the number.
  EXPECT_EQ(count, 136u);
}

INSTANTIATE_TEST_SUITE_P(Formats, InputCards, testing::Values("I420", "X210"),
                         [](const auto& info) { return info.param; });

// A host's preview record with its planes.
struct Preview : PreviewFrame {
  // The record points into the planes of `picture`, so both must stay together at one address. The
  // parameters aren't called width and height because these are fields of the record, which they
  // would hide.
  Preview(const Format& format, int columns, int rows)
      : PreviewFrame{}, picture(as_preview(format), columns, rows, 3) {
    width = static_cast<uint32_t>(columns);
    height = static_cast<uint32_t>(rows);
    fourcc = test_card::fourcc(format.name);
    for (int i = 0; i < picture.plane_count(); ++i) {
      plane[i] = picture.plane(i);
      line_size[i] = picture.stride(i);
    }
  }
  // A copy would point to the planes of the original.
  Preview(const Preview&) = delete;

  Picture picture;
};

// The formats in which previews are written; for all others the record must not be marked as
// written. Codes are found by a plain search that respects case, so YUYV and YuYv are two entries,
// and the spaces keep neighbours apart.
constexpr std::string_view kPreviewCodes =
    "AYUV VUYA YUY2 YUYV YuYv UYVY UyVy VYUY Y41P Y211 v210 Y210 Y216 Y410 Y416 ARGB argb BGRA RGBA BGR4 "
    "BGR3 R565 R555 R24C R32C NV12 NV21 NV24 P010 P016 P210 P216 YV12 IYUV I420 YVU9 YUV9 YV16 I422 YV24 "
    "I444 IMC1 IMC2 IMC3 IMC4 W009 W010 W011 W012 W016 W209 W210 W211 W212 W216 W409 W410 W411 W412 W416";

class PreviewCards : public testing::TestWithParam<std::string> {};

TEST_P(PreviewCards, ShowWhatIsDecoded) {
  // 212 is 26 * 8 + 4 for the groups of 8 in Y41P, and 35 * 6 + 2 for the groups of 6 in v210.
  constexpr int kWidth = 212;  // ends inside the groups of Y41P and v210
  Picture card = test_card::make_card(format_named(GetParam()), kWidth, kHeight);
  // The encoder gets the addresses of the records, and a deque doesn't move its elements when it
  // grows at the end. A vector would have to, and Preview can't be copied.
  std::deque<Preview> previews;
  Session session(GetParam(), kWidth, kHeight);
  for (const Format& format : test_card::all_formats())
    session.put(card, H264OUT_FRAME_RECONSTRUCTED_PREVIEW, &previews.emplace_back(format, kWidth, kHeight));
  // Ends the stream as well, so the previews are looked at only after the encoder is done.
  const std::vector<Picture> decoded = session.decode();
  ASSERT_EQ(decoded.size(), previews.size());
  size_t count = 0;
  for (size_t i = 0; i < previews.size(); ++i) {
    const std::string& name = previews[i].picture.format().name;
    SCOPED_TRACE(name);
    const bool written = previews[i].flags == H264OUT_PREVIEW_WRITTEN;
    EXPECT_EQ(written, kPreviewCodes.find(name) != std::string::npos);
    // The preview shows the reconstructed picture, so it is compared with what the decoder gives
    // and not with the card.
    if (written) expect_preview_of(previews[i].picture, decoded[i]);
    count += written;
  }
  // Finds codes in the list that no format has, since the loop looks up only the names of formats.
  EXPECT_EQ(count, 60u);
}

INSTANTIATE_TEST_SUITE_P(Formats, PreviewCards, testing::Values("I420", "X009", "X210"),
                         [](const auto& info) { return info.param; });

using Codes = std::array<int64_t, 3>;

// Even rows have the first codes, odd rows the second.
Picture striped(const char* format, int width, int height, const Codes& even, const Codes& odd) {
  Picture picture(format_named(format), width, height);
  picture.write([&](int component, int, int, int y) { return (y % 2 == 0 ? even : odd)[component % 3]; });
  return picture;
}

TEST(PixelFormats, ColoursDecodeToTheirCodes) {
  struct Row {
    const char* format;
    Codes given, expected;
  };
  struct Case {
    const char* coded;
    // With 0, a BGRA value of 10 is scaled to 16 + 10 * 219 / 255 = 24.6, so 25, while the same
    // value in RGBA isn't scaled and ends at the lowest luma, 16. With 1, RGBA gives 25 too, and a
    // luma of 235 in YUY2 becomes 217.8, so 218.
    int32_t convert_pixel_range;
    std::vector<Row> rows;
  };
  const int64_t nearly_one = test_card::to_bits(0.9999);
  // Five bits are shifted up and not stretched: 31 in R555 counts as 248, and 16 + 248 * 219 / 255
  // gives 229 instead of 235.
  const Case cases[] = {
      {"I420",
       0,
       {{"BGRA", {0, 0, 0}, {16, 128, 128}},
        {"BGRA", {10, 10, 10}, {25, 128, 128}},
        {"BGRA", {255, 255, 255}, {235, 128, 128}},
        {"RGBA", {10, 10, 10}, {16, 128, 128}},
        {"YUY2", {235, 128, 128}, {235, 128, 128}},
        {"I420", {4, 250, 3}, {4, 250, 3}},
        {"R555", {31, 31, 31}, {229, 128, 128}},
        {"R565", {31, 63, 31}, {232, 126, 126}},
        {"B32F", {nearly_one, nearly_one, nearly_one}, {235, 128, 128}},
        // The tables of CIE XYZ follow the depth, forwards and back.
        {"XYZ\x08", {242, 247, 255}, {235, 128, 128}},
        {"XYZ\x08", {175, 136, 54}, {60, 96, 240}},
        {"XYZ\x0C", {3887, 3963, 4095}, {235, 128, 128}},
        {"XYZ\x08", {175, 136, 54}, {60, 96, 240}}}},
      {"I420", 1, {{"YUY2", {235, 128, 128}, {218, 128, 128}}, {"RGBA", {10, 10, 10}, {25, 128, 128}}}},
      {"X010",
       0,
       {{"I420", {235, 128, 128}, {937, 511, 511}},
        {"BGRA", {255, 255, 255}, {938, 513, 513}},
        {"Y210", {501, 502, 503}, {501, 502, 503}},
        {"R30P", {501, 501, 501}, {501, 512, 512}}}},
  };
  for (const Case& c : cases) {
    Session session(c.coded, 32, 32, [&](auto& s) { s.convert_pixel_range = c.convert_pixel_range; });
    for (const Row& row : c.rows) {
      // Even and odd rows get the same codes. In a flat picture neither chroma subsampling nor the
      // choice of the pixel affects the result, so the codes can be compared exactly.
      Picture picture = striped(row.format, 32, 32, row.given, row.given);
      session.put(picture);
    }
    const std::vector<Picture> decoded = session.decode();
    ASSERT_EQ(decoded.size(), c.rows.size());
    for (size_t i = 0; i < decoded.size(); ++i) {
      const auto code = [&](int component) { return decoded[i].read(component, 31, 31); };
      // The parentheses around Codes are needed, because the preprocessor would take the commas
      // inside the braces for those between macro arguments.
      EXPECT_EQ((Codes{code(0), code(1), code(2)}), c.rows[i].expected)
          << c.rows[i].format << " to " << c.coded << ", row " << i;
    }
  }
}

TEST(PixelFormats, DeinterlacingKeepsAFieldOrBlends) {
  Picture picture = striped("YUY2", 32, 32, {16, 128, 128}, {235, 128, 128});
  // Mode 1 keeps the even rows and mode 2 the odd ones. Mode 3 blends them: (16 + 235) / 2 =
  // 125.5, so 126.
  for (const auto& [mode, luma] : {std::pair{1, 16}, {2, 235}, {3, 126}}) {
    Session session("I420", 32, 32, [mode = mode](auto& s) { s.deinterlacing_mode = mode; });
    session.put(picture);
    const Picture decoded = session.decode().at(0);
    // One even and one odd row, which must come out alike whatever the mode.
    for (const int y : {14, 15}) EXPECT_NEAR(decoded.read(0, 7, y), luma, 1) << mode;
  }
}

TEST(PixelFormats, SmallerFramesFillThePicture) {
  constexpr int kWidth = 8 * test_card::kPatch;
  const Format& format = format_named("I420");
  Picture small(format, kWidth * 2 / 3, kHeight * 2 / 3);
  // Draws the full card at two thirds of its size: the sample at x = 2 takes the colour that the
  // card has at x = 3. Scaled up by the encoder, it should match the full card again.
  small.write([&](int component, int bits, int x, int y) {
    return code_of(format.meaning, test_card::colour_at(x * 3 / 2, y * 3 / 2, kWidth), component, bits);
  });
  Session session("I420", kWidth, kHeight);
  session.put(small);
  expect_same_colours(session.decode().at(0), test_card::make_card(format, kWidth, kHeight), 3);
}

// Neither threads nor the place of a frame in memory change a sample.
TEST(PixelFormats, GiveTheSameForAllThreadsAndAddresses) {
  constexpr int kWidth = 202, kRows = 136;
  // Equal results fall together in a set, so one element at the end means that all three runs
  // agree.
  std::set<std::vector<uint8_t>> results;
  for (const auto& [threads, padding] : {std::pair{1, 0}, {3, 1}, {8, 3}}) {
    Picture noise(format_named("BGRA"), kWidth, kRows, padding);
    // Made anew in each round with its default seed, so that all runs code the same noise. A
    // generator shared by the rounds would give each a different picture.
    std::minstd_rand random;
    noise.write([&](int, int, int, int) { return static_cast<int64_t>(random() >> 8); });
    Preview source(format_named("I420"), kWidth, kRows);
    Session session("I420", kWidth, kRows,
                    [threads = threads](auto& s) { s.num_threads = threads, s.num_parallel_pics = 1; });
    session.put(noise, H264OUT_FRAME_SOURCE_PREVIEW, &source);
    std::vector<uint8_t> result = session.end();
    EXPECT_EQ(source.flags, H264OUT_PREVIEW_WRITTEN);
    // The source preview is added to the stream, so that the converted samples are compared too.
    for (int i = 0; i < 3; ++i) std::ranges::copy(source.picture.bytes(i), std::back_inserter(result));
    results.insert(result);
  }
  EXPECT_EQ(results.size(), 1u);
}

}  // namespace
