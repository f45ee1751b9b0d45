/*
 * Checks that a reconstructed picture reaches the host's preview buffer unchanged, and that the
 * host can tell when nothing was written. The fixture's show() makes coding parameters and sample
 * planes, hands them to a PreviewWriter and returns the host's buffer, leaving in expected_ the
 * bytes it should equal. The globals memory_is_short and error serve plain function callbacks,
 * which have no object to keep state in.
 */
#include "api/preview.h"

#include <gtest/gtest.h>
#include <h264out/fourcc.h>

#include <algorithm>
#include <cstdarg>
#include <cstdio>
#include <cstdlib>
#include <string>
#include <string_view>
#include <vector>

#include "runtime/memory.h"

namespace h264out {
namespace {

constexpr int32_t kWidth = 32, kHeight = 16;

bool memory_is_short;
void* allocate(size_t size) {
  return memory_is_short ? nullptr : std::malloc(size);
}

std::string error;
void record_error(const char* format, ...) {
  char text[200];
  va_list values;
  va_start(values, format);
  // vsnprintf cuts longer messages to 199 characters and still ends them with a zero.
  std::vsnprintf(text, sizeof text, format, values);
  va_end(values);
  error = text;
}
HostFunction host_with_errors(const char* name) {
  return name == std::string_view("err_printf") ? reinterpret_cast<HostFunction>(record_error) : nullptr;
}

// A picture of the encoder whose samples all differ from their neighbours, and a host that looks at it.
class PreviewTest : public testing::Test {
 protected:
  // The picture as the host gets it in one piece, or nothing.
  std::vector<uint8_t> show(int32_t depth, uint32_t fourcc, int32_t width = kWidth) {
    InternalSettings settings;
    settings.Profile = depth > 8 ? 110 : 100;
    settings.BitDepthLuma = settings.BitDepthChroma = depth;
    FrameInfo frame;
    frame.Width = kWidth;
    frame.Height = kHeight;
    const auto params = derive_coding_params(settings, frame, {}, &memory_);
    std::vector<uint16_t> luma(params->luma.stride * kHeight), chroma(params->chroma.stride * kHeight);
    // Both moduli are below 1024, so the values fit in 10 bits.
    for (size_t i = 0; i < luma.size(); ++i) luma[i] = i % 1021;
    for (size_t i = 0; i < chroma.size(); ++i) chroma[i] = i % 1019;
    PreviewPicture picture{&preview_, {luma.data(), chroma.data(), chroma.data() + 8}, params.get()};

    const int32_t sample = depth > 8 ? 2 : 1;
    std::vector<uint8_t> shown(kWidth * kHeight * 3 / 2 * sample);
    preview_ = {};
    preview_.width = width;
    preview_.height = kHeight;
    preview_.fourcc = fourcc;
    // Set beforehand, so that a preview which is not written shows up as a flag that the writer
    // has cleared.
    preview_.flags = H264OUT_PREVIEW_WRITTEN;
    preview_.plane[0] = shown.data();
    preview_.plane[1] = shown.data() + kWidth * kHeight * sample;
    // With 8 bits, Cb starts at byte 512 and Cr at 32 * 16 * 5 / 4 = 640 of 768; deeper samples
    // double all three.
    preview_.plane[2] = shown.data() + kWidth * kHeight * 5 / 4 * sample;
    preview_.line_size[0] = kWidth * sample;
    preview_.line_size[1] = preview_.line_size[2] = kWidth / 2 * sample;
    // Leaves a trace of the call in reserved, which the reset above made null.
    preview_.notify = [](PreviewFrame* preview) { preview->reserved = preview; };
    picture.reconstructed = true;
    PreviewWriter writer(host_, &memory_);
    // Memory runs short only around write(), so that the coding parameters above can still be
    // allocated.
    memory_is_short = short_of_memory_;
    writer.write(picture);
    memory_is_short = false;

    const bool written = (preview_.flags & H264OUT_PREVIEW_WRITTEN) != 0;
    EXPECT_EQ(written, preview_.reserved != nullptr) << "notify is called for what is written";
    if (!written) return {};

    // The samples themselves, Y, Cb, Cr.
    expected_.clear();
    const auto add = [&](const std::vector<uint16_t>& plane, int32_t stride, int32_t offset, int32_t rows,
                         int32_t columns) {
      // Strides count samples, so byte positions are scaled by the sample size; with 8 bits the
      // uint16_t vector is read as packed bytes.
      const auto* const bytes = reinterpret_cast<const uint8_t*>(plane.data() + offset);
      for (int32_t y = 0; y < rows; ++y)
        expected_.insert(expected_.end(), bytes + y * stride * sample,
                         bytes + (y * stride + columns) * sample);
    };
    add(luma, params->luma.stride, 0, kHeight, kWidth);
    add(chroma, params->chroma.stride, 0, kHeight / 2, kWidth / 2);
    add(chroma, params->chroma.stride, 8, kHeight / 2, kWidth / 2);
    return shown;
  }

  const HostCallbacks host_{host_with_errors, HostCallbacks::MissingPrinters::kAreSilent};
  HostMemory memory_{allocate, std::free};
  bool short_of_memory_ = false;
  PreviewFrame preview_;
  std::vector<uint8_t> expected_;
};

TEST_F(PreviewTest, KeepsTheSamplesInPlanarFormats) {
  // EXPECT_EQ takes expected_ by reference and compares after show() has returned, so it sees the
  // fresh bytes.
  EXPECT_EQ(show(8, H264OUT_FOURCC_I420), expected_);
  EXPECT_EQ(show(9, H264OUT_FOURCC_X009).size(), 0u);  // frames may have this format, previews not
  const std::vector<uint8_t> deep = show(10, H264OUT_FOURCC_W010);
  ASSERT_EQ(deep.size(), expected_.size());
  // Compares luma only, the first 2 * 32 * 16 = 1024 of 1536 bytes.
  EXPECT_TRUE(std::equal(deep.begin(), deep.begin() + 2 * kWidth * kHeight, expected_.begin()));
}

TEST_F(PreviewTest, TellsTheHostWhenThereIsNone) {
  EXPECT_TRUE(show(8, H264OUT_FOURCC('A', 'B', 'C', 'D')).empty());
  EXPECT_TRUE(show(8, H264OUT_FOURCC_I420, kWidth - 2).empty());
  // An unknown format or a width that does not match is declined without an error message; lack of
  // memory is reported.
  EXPECT_EQ(error, "");
  short_of_memory_ = true;
  EXPECT_TRUE(show(8, H264OUT_FOURCC_I420).empty());
  EXPECT_EQ(error, "H.264 Encoder Error: No memory available for reconstructed frame preview");
}

}  // namespace
}  // namespace h264out
