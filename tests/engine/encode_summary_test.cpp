/*
 * Tests the texts that sum up a run and the statistics they are made from. The first tests print
 * fixed figures to a temporary file and compare the text character by character. The others code
 * small pictures with a real engine: code_frames runs it from settings to stop, while Figures
 * collects the values of each picture for comparison with those of the whole run.
 */
#include "engine/encode_summary.h"

#include <gtest/gtest.h>

#include <memory>
#include <string>

#include "engine/engine.h"
#include "input/queue_fixture.h"

namespace h264out {
namespace {

// A temporary file for the summary, whose text can be read back.
class SummaryFile {
 public:
  std::FILE* get() { return file_.get(); }
  std::string text() {
    // Going back to the start is also what lets a stream that was just written be read. The text
    // is cut at 4096 characters, which the summaries here don't reach.
    std::rewind(file_.get());
    std::string text(4096, ' ');
    text.resize(std::fread(text.data(), 1, text.size(), file_.get()));
    return text;
  }

 private:
  // Closing a file from tmpfile also deletes it, so nothing is left behind.
  const std::unique_ptr<std::FILE, int (*)(std::FILE*)> file_{std::tmpfile(), std::fclose};
};

// The figures are chosen to give round results: 2000 ms for 50 frames are 40 ms a frame and 25
// fps, and a QP sum of 1375 over 50 frames is 27.5. Figures that aren't set here, such as the SSIM
// of chroma, get no line in the expected text.
EncoderStatistics statistics() {
  EncoderStatistics s;
  s.frame_rate = 25;
  s.frames_coded = 50;
  s.total_ms = 2000;
  s.coding_ms = 1500;
  s.bit_rate = 1234567;
  s.qp_sum = 1375;
  s.run_psnr = {.y = 40.5, .u = 42, .v = 43, .all = 41};
  s.average_psnr = {.y = 40.75, .u = 42.25, .v = 43.25};
  s.run_ssim.y = 0.98765;
  return s;
}

TEST(EncodeSummary, TellsTheWholeRun) {
  SummaryFile file;
  print_encode_summary(*file.get(), statistics(), 0, 7);
  EXPECT_EQ(file.text(),
            "\n\nSummary information: 7\n"
            "Number of coded frames   50\n"
            "Total encoding time      2000 ms\n"
            "Pure encoding time       1500 ms\n"
            "Average time per frame   40.000 ms\n"
            "Average speed achieved   25.0 fps \n"
            "Average bitrate          1234.57 kbit/sec @ 25.000 Hz\n"
            "Overall Average QP       27.50\n"
            "\n"
            "Overall PSNR (Y)        40.500 dB\n"
            "Overall PSNR (U)        42.000 dB\n"
            "Overall PSNR (V)        43.000 dB\n"
            "Overall PSNR (A)        41.000 dB\n"
            "\n"
            "Average PSNR (Y)        40.750 dB\n"
            "Average PSNR (U)        42.250 dB\n"
            "Average PSNR (V)        43.250 dB\n"
            "\n"
            "Overall SSIM (Y)        0.9877\n");
}

TEST(EncodeSummary, AddsALineOfProgressToAFile) {
  SummaryFile file;
  print_encode_summary(*file.get(), statistics(), 2, 0);
  // Empty statistics must print zeros although there is no frame and no time to divide by. The
  // heading isn't repeated, and the PSNR columns are left out.
  print_encode_summary(*file.get(), {}, 2, 0);
  EXPECT_EQ(file.text(),
            "Frames Speed BitRate(Desired)  FRate  YPSNR  UPSNR  VPSNR  OPSNR\n"
            "    50  25.0  1234.6 25.000 40.500 42.000 43.000 41.000\n"
            "     0   0.0     0.0  0.000\n");
}

// Remembers the figures of each picture.
class Figures final : public VideoCallback {
 public:
  bool on_coded_picture(const OutputRecord&) override {
    // Asks the engine during the callback, while the figures for a single picture are still those
    // of the one just delivered.
    const EncoderStatistics now = engine->statistics();
    psnr_sum += now.picture_psnr.y;
    qp_sum += now.avg_qp;
    ++pictures;
    return true;
  }
  void on_preview_frame(const PreviewPicture&) override {}

  const EncoderEngine* engine = nullptr;
  double psnr_sum = 0, qp_sum = 0;
  int pictures = 0;
};

// Codes `frames` frames of 64x64 in one run.
void code_frames(EncoderEngine& engine, Figures& figures, const InternalSettings& settings, uint32_t frames) {
  // Must be set before the engine starts, since the callback uses the pointer without a check.
  figures.engine = &engine;
  ASSERT_TRUE(engine.set_settings(settings, {64, 64}));
  ASSERT_TRUE(engine.start(figures, nullptr));
  for (uint32_t i = 0; i < frames; ++i)
    EXPECT_EQ(engine.put_frame(TestPicture(64, 64, i).request), EncoderEngine::kAccepted);
  EXPECT_TRUE(engine.flush());
  engine.stop();
}

// The host function is a plain function pointer and can't carry an object, so its text is gathered
// in a global.
std::string warnings;
void keep_warning(const char* format, ...) {
  // The arguments are ignored and the bare format is kept, so a test can only look for words that
  // stand in the format itself.
  warnings += format;
}
HostFunction host_with_warnings(const char* name) {
  return name == std::string("wrn_printf") ? reinterpret_cast<HostFunction>(keep_warning) : nullptr;
}

TEST(EncodeSummary, CountsBrokenLimitsAtTheEnd) {
  const HostCallbacks host(host_with_warnings, HostCallbacks::MissingPrinters::kAreSilent);
  HostMemory memory;
  Figures figures;
  EncoderEngine engine(host, &memory);
  InternalSettings settings = quick_settings();
  // A limit far too small for the pictures, so that they break it.
  settings.MaxFrameSize.fill(100);
  code_frames(engine, figures, settings, 2);
  EXPECT_NE(warnings.find("coded pictures that break a limit"), std::string::npos) << warnings;
}

TEST(EncodeSummary, AveragesPicturesOfARun) {
  const HostCallbacks host(nullptr, HostCallbacks::MissingPrinters::kAreSilent);
  HostMemory memory;
  Figures figures;
  EncoderEngine engine(host, &memory);
  InternalSettings settings = quick_settings();
  settings.CalcQuality = kMeasurePsnr;
  settings.InterlaceMode = kFieldCoding;  // two pictures for a frame
  settings.MaskingStrength = {0, 50, 0};  // several QPs in a picture
  code_frames(engine, figures, settings, 4);

  const EncoderStatistics whole = engine.statistics();
  // Four frames coded as fields are eight pictures, so the averages below divide by 8. The summary
  // at the end still counts 4 frames.
  ASSERT_EQ(figures.pictures, 8);
  EXPECT_DOUBLE_EQ(whole.average_psnr.y, figures.psnr_sum / 8);
  EXPECT_DOUBLE_EQ(whole.qp_sum, figures.qp_sum);
  double sum_of_groups = 0;
  for (const QpGroup& group : whole.qp_groups) sum_of_groups += group.qp_sum;
  EXPECT_DOUBLE_EQ(sum_of_groups, figures.qp_sum) << "no average loses its fraction";
  SummaryFile file;
  // Without a file there is nothing to print to, and the call must say so instead of failing.
  EXPECT_FALSE(engine.print_quality_summary(nullptr));
  EXPECT_TRUE(engine.print_quality_summary(file.get()));
  EXPECT_NE(file.text().find("Summary information: 0\nNumber of coded frames   4\n"), std::string::npos);
}

}  // namespace
}  // namespace h264out
