// Tests auxiliary pictures. No host can give an alpha plane, so the test itself takes the steps of the
// encoding loop.
#include <gtest/gtest.h>

#include <cmath>

#include "bitstream/bit_reader.h"
#include "engine/access_unit.h"
#include "engine/picture_reporter.h"
#include "input/queue_fixture.h"
#include "picture/dpb.h"
#include "picture/picture_queue.h"
#include "picture/qp_map.h"

namespace h264out {
namespace {

constexpr CpuLevel kLevel = CpuLevel::sse2;  // every processor has it
std::pmr::memory_resource* const kMemory = std::pmr::new_delete_resource();

// The primary pictures of a stream, or its auxiliary ones.
class Layer {
 public:
  Layer(int32_t chroma_format, uint32_t flags, int32_t qp)
      : params(make_params(chroma_format)), flags_(flags), qp_(qp) {}

  // Codes a picture. Its access unit is assembled twice, as it is when a picture is coded again.
  void code(uint32_t seed, PictureReporter& reporter) {
    ASSERT_EQ(input_.queue->put_frame(TestPicture(64, 48, seed).request), 0);
    input_.queue->flush();
    ASSERT_NE(queue_.peek(), nullptr);
    EncoderPicture& picture = *(job_.picture = queue_.next_picture());
    picture.flags |= flags_;
    picture.recon = dpb_.take_buffer(picture);
    dpb_.prepare_picture(picture);
    // The assignment inside the call sets the QP of the picture and passes it on. The map is
    // filled before the picture points to it and before the analysis starts.
    compute_qp_map(picture, picture.qp = qp_, job_.qp_map);
    picture.mb_qp_map = job_.qp_map.data();
    SliceCoder& slice = *job_.slices[0];
    slice.analyse(picture, *tools_);
    dpb_.store_picture(picture);
    slice.write(picture);
    // The second pass has to replace the result of the first. Appending to it would show up as
    // repeated NAL units in the test below.
    for (int pass = 0; pass < 2; ++pass) assemble_access_unit(job_, composer_, *rate_control_);

    // Adds up the luma error separately from the reporter, so that the test can check the
    // reporter's PSNR against it. The margins are left out, since the offset uses the stride but
    // only 64 columns.
    for (int i = 0; i < 64 * 48; ++i) {
      const int at = i / 64 * params->luma.stride + i % 64;
      const auto sample = [at](const Planes& planes) { return planes.plane<uint8_t>(0)[at]; };
      squared_error_ += std::pow(sample(picture.source_planes) - sample(picture.recon->planes), 2);
      ++samples_;
    }
    // The reporter still needs the picture of the job, so the picture goes back to the queue last.
    reporter.deliver(job_, 1);
    queue_.release_picture(&picture);
  }

  // Takes the logarithm of the mean error over all pictures so far, which isn't the mean of their
  // PSNRs. A mean squared error of 1 gives 48.13 dB.
  double psnr() const { return 10 * std::log10(255 * 255 * samples_ / squared_error_); }

  // Declared first because the queues, the buffer and the job below are built from it, and members
  // are initialised in order of declaration.
  const std::shared_ptr<const CodingParams> params;

 private:
  static std::shared_ptr<const CodingParams> make_params(int32_t chroma_format) {
    InternalSettings settings = quick_settings();
    settings.Profile = kProfileHigh;
    settings.ChromaFormat = chroma_format;
    settings.RCMode = kConstantQp;
    settings.AuxFormatIdc = settings.WriteAUD = 1;
    settings.CalcQuality = kMeasurePsnr | kMeasureSsim;
    return coding_params(settings);
  }

  const uint32_t flags_;
  const int32_t qp_;
  QueueUnderTest input_{params};
  PictureQueue queue_{params, *input_.queue, 1, kMemory};
  DecodedPictureBuffer dpb_{params, 1, kLevel, kMemory};
  Composer composer_{kMemory};
  const std::shared_ptr<const SliceTools> tools_ = make_slice_tools(*params, kMemory);
  const Owned<RateControl> rate_control_ = RateControl::create(params, nullptr, kMemory);
  PictureJob job_{*params, input_.pool, input_.bell, kLevel, kMemory};
  double squared_error_ = 0, samples_ = 0;
};

struct Output final : VideoCallback {
  bool on_coded_picture(const OutputRecord& record) override {
    stream.insert(stream.end(), record.data, record.data + record.size);
    // Counts only records with a picture type that isn't negative. The test delivers four pictures
    // and expects 2, so the records of auxiliary pictures must not count.
    access_units += record.picture_type >= 0;
    return true;
  }
  void on_preview_frame(const PreviewPicture&) override {}

  std::vector<uint8_t> stream;
  int access_units = 0;
};

TEST(AuxiliaryPictures, JoinTheAccessUnitOfTheirPrimaryPicture) {
  Layer primary(1, 0, 20), alpha(0, kPicAuxiliary, 35);
  Output output;
  PictureReporter reporter(output, *primary.params, kLevel);
  for (uint32_t frame = 0; frame < 2; ++frame) {
    primary.code(1 + frame, reporter);
    alpha.code(7 + frame, reporter);
  }

  std::vector<int> types;
  for (const test::NalUnit& unit : test::split_stream(output.stream))
    if (unit.type != kNalSei) types.push_back(unit.type);
  // In each frame a delimiter (9) comes first, then the parameter sets (7, 8) with the SPS
  // extension (13), the IDR slice (5) and the auxiliary slice (19). A second 9 before the 19 would
  // mean that the alpha picture had begun an access unit of its own.
  EXPECT_EQ(types, (std::vector{9, 7, 13, 8, 5, 19, 9, 7, 13, 8, 5, 19}));
  EXPECT_EQ(output.access_units, 2);

  const EncoderStatistics statistics = reporter.statistics();
  EXPECT_EQ(statistics.frames_coded, 2u);
  EXPECT_EQ(statistics.ticks, 4);
  EXPECT_EQ(statistics.total_bits, 8.0 * output.stream.size());
  // The alpha layer is coded at QP 35, so a maximum of 20 shows that it stays out of the QP
  // figures. Its bits do count in the total above.
  EXPECT_EQ(statistics.qp_groups[kPictureI].max_qp, 20u);
  EXPECT_NEAR(statistics.run_psnr.y, primary.psnr(), 1e-9);
  EXPECT_NEAR(statistics.run_psnr.alpha, alpha.psnr(), 1e-9);
  EXPECT_GT(statistics.run_ssim.alpha, 0.9);
  // The coarser QP of the alpha layer must show in its SSIM.
  EXPECT_LT(statistics.run_ssim.alpha, statistics.run_ssim.y);
}

}  // namespace
}  // namespace h264out
