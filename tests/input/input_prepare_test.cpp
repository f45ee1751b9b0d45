/*
 * Converts small pictures with InputPreparation and compares the coded planes with values worked
 * out here. The fixture keeps one I420 picture as the reference: expect_converted prepares a
 * request into a QueuedFrame, and expect_planes then reads its planes, margins included, with the
 * sample width that the parameters call for. Other layouts are rearranged copies of the same
 * samples, so one check serves them all. Separate tests cover the chroma of interlaced lines, the
 * choice of the colour matrix, and frames that the queue refuses.
 */
#include "input/input_prepare.h"

#include <cstring>

#include "input/queue_fixture.h"

namespace h264out {
namespace {

constexpr int kWidth = 38, kHeight = 22;  // no whole macroblocks

// A picture in which every sample is different from its neighbours, in several layouts.
class InputPreparationTest : public testing::Test {
 protected:
  InputPreparationTest() : i420_(kWidth, kHeight) {
    // Steps of 7 wrap at 256. Neighbours in a luma line differ by 7, and those above each other by
    // 38 * 7 = 266, which wraps to 10, so a shift by one sample in either direction shows.
    for (size_t i = 0; i < i420_.samples.size(); ++i) i420_.samples[i] = static_cast<uint8_t>(i * 7);
  }

  static std::shared_ptr<const CodingParams> params(int depth_luma, int depth_chroma, int chroma_format) {
    InternalSettings settings = quick_settings();
    settings.Profile = chroma_format == kChroma422 ? 122 : 110;
    settings.BitDepthLuma = depth_luma;
    settings.BitDepthChroma = depth_chroma;
    settings.ChromaFormat = chroma_format;
    if (depth_luma == 10 && depth_chroma == 10)
      settings.PixelRangeConversion = H264OUT_RANGE_KEEP_FULL;  // a plain shift
    return coding_params(settings, kWidth, kHeight);
  }

  // Checks every coded sample, those of the margins included, against the I420 picture.
  template <class Pixel>
  void expect_planes(const QueuedFrame& frame, const CodingParams& params) const {
    const uint8_t* plane = i420_.samples.data();
    for (int c = 0; c < (params.seq.chroma_format_idc == kChroma400 ? 1 : 3); ++c) {
      const PlaneGeometry& geometry = c == 0 ? params.luma : params.chroma;
      const int width = c == 0 ? kWidth : kWidth / 2, height = c == 0 ? kHeight : kHeight / 2;
      // Luma and chroma can differ in depth, so the shift is chosen per plane: at 10 bits a sample
      // of 255 must become 255 << 2 = 1020.
      const int shift = c == 0 ? params.seq.bit_depth_luma_minus8 : params.seq.bit_depth_chroma_minus8;
      const Pixel* coded = frame.planes.plane<Pixel>(c);
      for (int y = -geometry.margin; y < geometry.aligned_height + geometry.margin; ++y)
        for (int x = -geometry.margin; x < geometry.aligned_width + geometry.margin; ++x) {
          // Outside the picture the nearest edge sample is expected, in the padding up to the
          // aligned size as well as in the margin. Luma at x = 40, y = -3 has to equal x = 37, y =
          // 0.
          const int nearest = std::clamp(y, 0, height - 1) * width + std::clamp(x, 0, width - 1);
          ASSERT_EQ(coded[y * geometry.stride + x], plane[nearest] << shift) << c << ": " << x << ", " << y;
        }
      plane += width * height;
    }
  }

  void expect_converted(const EncodeRequest& request,
                        const std::shared_ptr<const CodingParams>& params) const {
    std::pmr::memory_resource* memory = std::pmr::get_default_resource();
    SharedThreadPool pool(0, memory);
    InputPreparation preparation(*params, pool, memory);
    QueuedFrame frame(*params, memory, memory);
    ASSERT_EQ(preparation.prepare(request, frame), CscResult::kOk);
    // One sample type serves all planes of a frame: with 8-bit luma and 10-bit chroma, both are
    // read with the same width.
    if (has_wide_samples(*params))
      expect_planes<uint16_t>(frame, *params);
    else
      expect_planes<uint8_t>(frame, *params);
  }

  TestPicture i420_;
};

TEST_F(InputPreparationTest, KeepsSamplesAndFillsMargins) {
  for (const auto& p : {params(8, 8, 1), params(10, 10, 1), params(8, 10, 1), params(10, 8, 1),
                        params(8, 8, 0), params(10, 10, 0)}) {
    SCOPED_TRACE(std::to_string(p->seq.chroma_format_idc) + " " +
                 std::to_string(p->seq.bit_depth_luma_minus8));
    expect_converted(i420_.request, p);
  }
}

TEST_F(InputPreparationTest, TakesTheSamePictureInAnyLayout) {
  const size_t luma = kWidth * kHeight, chroma = luma / 4;
  const uint8_t* cb = i420_.samples.data() + luma;
  TestPicture other = i420_;
  // The request has to point at the copy's own samples, since these are rearranged below while
  // i420_ stays the reference.
  other.request.frame.plane[0] = other.samples.data();

  other.request.frame.fourcc = csc_fourcc("YV12");
  // YV12 stores Cr before Cb. Both are copied from i420_, so the first copy cannot destroy what
  // the second one needs.
  std::memcpy(other.samples.data() + luma, cb + chroma, chroma);
  std::memcpy(other.samples.data() + luma + chroma, cb, chroma);
  expect_converted(other.request, params(8, 8, 1));

  // Here the frame is given plane by plane, with its lines from the last to the first.
  other.request.single_plane = false;
  const size_t begin[] = {0, luma, luma + chroma};
  for (size_t i = 0; i < 3; ++i) {
    const int width = i == 0 ? kWidth : kWidth / 2, height = i == 0 ? kHeight : kHeight / 2;
    for (int y = 0; y < height; ++y)
      std::memcpy(other.samples.data() + begin[i] + (height - 1 - y) * width,
                  i420_.samples.data() + begin[i] + y * width, static_cast<size_t>(width));
    // The plane begins at the line stored last, which is the top of the picture, and the negative
    // line size walks back from there. For luma that is 21 * 38 = 798 samples in.
    other.request.frame.plane[i] = other.samples.data() + begin[i] + (height - 1) * width;
    other.request.frame.line_size[i] = -width;
  }
  other.request.frame.fourcc = csc_fourcc("I420");
  expect_converted(other.request, params(8, 8, 1));

  // A fresh copy undoes the flipped lines, the separate planes and the negative line sizes.
  other = i420_;
  other.request.frame.plane[0] = other.samples.data();
  other.request.frame.fourcc = csc_fourcc("NV12");
  // NV12 alternates Cb and Cr. With chroma = 209, i = 0 takes cb[0], i = 1 takes cb[209], which is
  // the first Cr sample, and i = 2 takes cb[1].
  for (size_t i = 0; i < 2 * chroma; ++i) other.samples[luma + i] = cb[i / 2 + i % 2 * chroma];
  expect_converted(other.request, params(8, 8, 1));
}

// 4:2:2 frames with another colour in every second line.
TEST(InputFields, KeepTheirColoursApart) {
  for (const int interlace_mode : {0, 2}) {
    InternalSettings settings = quick_settings();
    settings.InterlaceMode = interlace_mode;
    settings.Level = 40;
    const auto params = coding_params(settings, 64, 64);
    ASSERT_EQ(params->settings.InterlaceMode, interlace_mode);
    std::vector<uint8_t> samples(64 * 64 * 2, 60);
    for (int y = 1; y < 64; y += 2) std::fill_n(samples.data() + y * 128, 128, uint8_t{180});
    TestPicture picture(64, 64);
    picture.request.frame.fourcc = csc_fourcc("UYVY");
    picture.request.frame.plane[0] = samples.data();

    std::pmr::memory_resource* memory = std::pmr::get_default_resource();
    SharedThreadPool pool(0, memory);
    QueuedFrame frame(*params, memory, memory);
    ASSERT_EQ(InputPreparation(*params, pool, memory).prepare(picture.request, frame), CscResult::kOk);
    const uint8_t* cb = frame.planes.plane<uint8_t>(1) + 8 * params->chroma.stride;
    EXPECT_EQ(cb[0], interlace_mode == H264OUT_PROGRESSIVE ? 120 : 60);
    EXPECT_EQ(cb[params->chroma.stride], interlace_mode == H264OUT_PROGRESSIVE ? 120 : 180);
  }
}

// Blue tells the matrices of Table E-5 apart. Where the stream names none, the size decides, as in players.
TEST(InputColours, FollowTheMatrixOfTheStream) {
  struct Case {
    int32_t matrix_coefficients, width, height, luma;
    int32_t profile = kProfileMain, vui_flags = 0, video_type = H264OUT_TYPE_MAIN;
  };
  // Pure blue has a luma of 16 + 219 * Kb: about 41 with the 0.114 of matrix 5, about 29 with the
  // 0.0593 of matrix 9. The unspecified cases sit at the border: 1278x576 still counts as small,
  // while 1280 columns or 578 lines bring the value of matrix 1.
  for (const Case& c : {Case{1, 64, 64, 31}, Case{4, 64, 64, 40}, Case{5, 64, 64, 41}, Case{6, 64, 64, 41},
                        Case{7, 64, 64, 35}, Case{9, 64, 64, 29}, Case{kColourUnspecified, 1278, 576, 41},
                        Case{kColourUnspecified, 1280, 64, 31}, Case{kColourUnspecified, 64, 578, 31},
                        Case{kColourUnspecified, 854, 480, 41, kProfileHigh, kVuiChosen | kVuiTiming},
                        Case{kColourUnspecified, 854, 480, 41, kProfileMain, 0, H264OUT_TYPE_CFF_SD_16_9}}) {
    InternalSettings settings = quick_settings();
    settings.Profile = c.profile;
    settings.VUIFlags = c.vui_flags;
    settings.VideoType = c.video_type;
    settings.MatrixCoefficients = c.matrix_coefficients;
    const auto params = coding_params(settings, c.width, c.height);
    // The stream must go on saying what was set, even where the conversion picks a matrix by size.
    ASSERT_EQ(params->seq.vui.matrix_coefficients, c.matrix_coefficients);
    std::vector<uint8_t> samples(static_cast<size_t>(c.width * c.height * 4));
    for (size_t i = 0; i < samples.size(); i += 4) samples[i] = 255;
    TestPicture picture(c.width, c.height);
    picture.request.frame.fourcc = csc_fourcc("BGRA");
    picture.request.frame.plane[0] = samples.data();

    std::pmr::memory_resource* memory = std::pmr::get_default_resource();
    SharedThreadPool pool(0, memory);
    QueuedFrame frame(*params, memory, memory);
    ASSERT_EQ(InputPreparation(*params, pool, memory).prepare(picture.request, frame), CscResult::kOk);
    EXPECT_EQ(*frame.planes.plane<uint8_t>(0), c.luma)
        << c.matrix_coefficients << ", " << c.width << "x" << c.height;
  }
}

TEST(InputRefusal, LeavesTheSlotToTheNextFrame) {
  QueueUnderTest test(coding_params(quick_settings()));
  TestPicture picture, unknown, odd, empty;
  unknown.request.frame.fourcc = csc_fourcc("ABCD");
  odd.request.frame.height = 47;
  empty.request.frame.plane[0] = nullptr;
  // If refused frames kept their slots, 300 of them would be gone before the good frame comes.
  for (int i = 0; i < 100; ++i) {
    EXPECT_EQ(test.queue->put_frame(unknown.request), SourceQueue::kNotConverted);
    EXPECT_EQ(test.queue->put_frame(odd.request), SourceQueue::kNotConverted);
    EXPECT_EQ(test.queue->put_frame(empty.request), SourceQueue::kNotConverted);
  }
  EXPECT_EQ(test.queue->put_frame(picture.request), SourceQueue::kOk);
  test.queue->flush();
  const SourceFrame* frame = test.queue->take_frame();
  ASSERT_NE(frame, nullptr);
  // Refused frames use up no input number either.
  EXPECT_EQ(frame->input_number, 0);
}

}  // namespace
}  // namespace h264out
