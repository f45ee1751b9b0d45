/*
 * Checks that the weight estimator finds a known change of brightness between two pictures. A
 * helper class owns the sample planes, makes the current picture from the reference by a linear
 * formula, measures both and then runs the estimate. The tests compare the weights and offsets
 * with the formula, and in one of them the weighted plane with the picture.
 */
#include "picture/weighted_pred.h"

#include <gtest/gtest.h>

#include "input/queue_fixture.h"
#include "runtime/cpu.h"

namespace h264out {
namespace {

// A picture that shows its reference at other brightness: samples of the reference become a * x + b.
class Fade {
 public:
  static constexpr int kChromaChange = 10;

  // Luma of the reference runs through all values from 60 to 59 + contrast, since 7 has no common
  // factor with 100 or 40. The pictures hold pointers into the vectors and to source_, so a Fade
  // must stay where it is and the vectors must keep their size.
  explicit Fade(PictureType type, size_t contrast = 100)
      : params_(coding_params(settings())), source_(std::pmr::get_default_resource()) {
    const size_t samples = static_cast<size_t>(params_->luma.alloc_size);
    for (auto* plane : {&now_, &then_, &weighted_}) plane->assign(samples, 0);
    for (size_t i = 0; i < samples; ++i) then_[i] = static_cast<uint8_t>(60 + i * 7 % contrast);
    chroma_.assign(static_cast<size_t>(params_->chroma.alloc_size), 138 + kChromaChange);
    then_chroma_.assign(chroma_.size(), 138);
    source_.type_request = kRequestWeighted;
    reference_.planes = planes(then_);
    // planes() points to the chroma of the current picture, so the reference gets its own here:
    // flat 138 against 148.
    reference_.planes.cb = reference_.planes.cr =
        then_chroma_.data() + params_->chroma.margin * (params_->chroma.stride + 1);
    reference_.weighted_y = first(weighted_);
    picture_.params = params_;
    picture_.source = &source_;
    picture_.source_planes = planes(now_);
    picture_.type = type;
    picture_.flags = kPicFrame;
    picture_.refs[0].list[0][0] = &reference_;
  }

  // a and b must keep the results within 0 to 255. With 3 and -150 a contrast of 40 gives 30 to
  // 147, but 100 would reach 327. The estimate works from the statistics of both pictures, so both
  // are measured first. The returned tables live in this object.
  const WeightTables& weights(double a, int b) {
    for (size_t i = 0; i < now_.size(); ++i) now_[i] = static_cast<uint8_t>(a * then_[i] + b + 0.5);
    const WeightEstimator estimator(cpu_level(0));
    estimator.measure(picture_.source_planes, *params_, false, picture_.source_stats);
    estimator.measure(reference_.planes, *params_, false, reference_.stats);
    estimator.estimate(picture_, 0, 0);
    return picture_.weights;
  }

  // The largest difference between the weighted plane that the search uses, with its margins, and the picture
  // itself.
  int largest_difference() const {
    int largest = 0;
    for (size_t i = 0; i < now_.size(); ++i) largest = std::max(largest, std::abs(now_[i] - weighted_[i]));
    return largest;
  }

 private:
  static InternalSettings settings() {
    InternalSettings settings = quick_settings();
    settings.WeightedPred = 1;
    return settings;
  }
  uint8_t* first(std::vector<uint8_t>& plane) const {
    // Skips margin rows and margin columns, to the first sample of the picture itself.
    return plane.data() + params_->luma.margin * (params_->luma.stride + 1);
  }
  Planes planes(std::vector<uint8_t>& luma) {
    uint8_t* chroma = chroma_.data() + params_->chroma.margin * (params_->chroma.stride + 1);
    return {first(luma), chroma, chroma};
  }

  const std::shared_ptr<const CodingParams> params_;
  std::vector<uint8_t> now_, then_, weighted_, chroma_, then_chroma_;
  SourceFrame source_;
  DpbPicture reference_;
  EncoderPicture picture_;
};

TEST(WeightedPrediction, FindsTheChangeOfBrightness) {
  const struct {
    double a;
    int b;
    int weight, offset;
  } cases[] = {{1, 0, 32, 0}, {0.5, 0, 16, 0}, {1, 20, 32, 20}, {0.75, 40, 24, 40}, {1.5, -20, 48, -20}};
  for (const auto& c : cases) {
    Fade fade(kPictureP);
    const WeightTables& weights = fade.weights(c.a, c.b);
    EXPECT_NEAR(weights.luma_weight[0][0], c.weight, 1) << c.a << " " << c.b;
    // One step of the weight moves the mean of about 110 by 110 / 32, or about 3, hence this
    // tolerance.
    EXPECT_NEAR(weights.luma_offset[0][0], c.offset, 3) << c.a << " " << c.b;  // makes up for the weight
    EXPECT_EQ(weights.chroma_offset[0][0][0], Fade::kChromaChange);
    if (c.a != 1 || c.b != 0) {
      EXPECT_LE(fade.largest_difference(), 2) << c.a << " " << c.b;
    }
  }
}

// Two weights may add up to 128 (8.4.2.3). The offset makes up for what the limit takes away, so that the
// prediction keeps the mean of the picture: 3 * 80 - 150 = 2 * 80 - 70.
TEST(WeightedPrediction, LimitsWeightsThatMeetInPairs) {
  // A P picture predicts from one reference at a time, so 3 * 32 = 96 may stand.
  EXPECT_NEAR(Fade(kPictureP, 40).weights(3, -150).luma_weight[0][0], 96, 2);
  Fade fade(kPictureB, 40);
  const WeightTables& limited = fade.weights(3, -150);
  // Half of 128, as both weights of a pair may be this large; it stands for a factor of 2.
  EXPECT_EQ(limited.luma_weight[0][0], 64);
  EXPECT_NEAR(limited.luma_offset[0][0], -70, 3);
}

}  // namespace
}  // namespace h264out
