// Video that exists only as costs, and an encoder that turns them into bits, to try rate control on.
#pragma once

#include <cmath>
#include <cstdint>
#include <random>
#include <vector>

#include "input/queue_fixture.h"
#include "picture/rate_control.h"

namespace h264out::test {

// What became of one picture. The QP and the bits are those of the last pass, the one that was
// kept, and passes is at least 1.
struct CodedPicture {
  PictureType type;
  int32_t qp;
  int64_t bits;
  int passes;
  bool skipped;
};

// Plays the part of the encoder around a RateControl: it starts a picture, makes up its size from
// cost and QP, and repeats passes until the control accepts one. The noise has a fixed seed, so
// the same calls give the same results.
class SimulatedEncoder {
 public:
  explicit SimulatedEncoder(std::shared_ptr<const CodingParams> params, StatsStore* stats = nullptr)
      : params_(std::move(params)),
        control_(RateControl::create(params_, stats, std::pmr::get_default_resource())) {}

  // Codes frames of these costs: an I picture at the intra period, and two B pictures before every P.
  std::vector<CodedPicture> code(const std::vector<int32_t>& costs) {
    const int32_t period = params_->settings.MaxIntraPeriod;
    const auto info = [&](size_t i) {
      SourceFrameInfo frame;
      const auto place = static_cast<int32_t>(i) % period;
      const bool b_pictures = params_->settings.BFramesCount > 0;
      // In coding order, with B pictures, places 0 to 6 are I P B B P B B, whatever the exact
      // number in BFramesCount.
      frame.type = place == 0 ? kPictureI : b_pictures && place % 3 != 1 ? kPictureB : kPictureP;
      frame.sums.best_cost = costs[i];
      frame.sums.intra_cost = std::max(costs[i], 500'000);
      frame.sums.inter_mbs = params_->mb_map.area;
      return frame;
    };
    std::vector<CodedPicture> coded;
    for (size_t i = 0; i < costs.size(); ++i) {
      SourceFrame source(std::pmr::get_default_resource());
      const SourceFrameInfo frame = info(i);
      source.type = frame.type;
      source.sums = frame.sums;
      source.luma.mean = brightness;
      if (cuts && frame.type == kPictureI) source.type_request = kRequestSceneCut;
      // Lets the control look ahead at up to 49 pictures. more_follow is set exactly when that
      // cuts the rest short: of 60 costs, picture 9 leaves one out and picture 10 sees all that
      // remain.
      for (size_t next = i + 1; next < std::min(i + 50, costs.size()); ++next)
        source.following.push_back(info(next));
      source.more_follow = costs.size() - i > 50;
      coded.push_back(code(frame.type, source, coded_++));
    }
    return coded;
  }

  // Takes new settings, from the next picture on, which is an I picture.
  void change(std::shared_ptr<const CodingParams> params, StatsStore* stats = nullptr) {
    params_ = std::move(params);
    auto next = RateControl::create(params_, stats, std::pmr::get_default_resource());
    // The new control takes over from the old one while that still exists; the assignment after it
    // destroys the old one.
    next->take_over_from(*control_);
    control_ = std::move(next);
  }

  const RateControl& control() const { return *control_; }

  int32_t brightness = 100;  // of all frames
  bool cuts = false;         // every I picture begins a new scene

 private:
  // Codes one picture in as many passes as the control asks for. size and checks outlive a pass,
  // so qp_rose remembers a rise in an earlier one.
  CodedPicture code(PictureType type, SourceFrame& source, uint32_t number) {
    EncoderPicture picture;
    picture.params = params_;
    picture.source = &source;
    picture.type = type;
    picture.flags = kPicFrame | (type == kPictureI ? kPicIdr | kPicBufferingPeriod : 0);
    picture.coding_number = 2 * number;
    picture.display_number = static_cast<int32_t>(2 * number);
    picture.duration_ticks = 2;
    picture.ticks_since_bp = ticks_;
    ticks_ = (type == kPictureI ? 0 : ticks_) + 2;

    CodedPicture coded{type, control_->start_picture(picture, false), 0, 0, false};
    coded.skipped = type != kPictureI && control_->needs_skip_picture();
    SizeChecks checks;
    for (PictureSize size;;) {
      picture.qp = coded.qp;
      // A skipped picture has no cost, so what remains is mbs / 4 bits of headers and the fixed
      // 500 bits added below.
      const SliceStats slice = slice_of(type, coded.skipped ? 0 : source.sums.best_cost, coded.qp);
      control_->reset_picture_stats(coded.qp);
      control_->add_slice_stats(slice);
      size.slice_bits = slice.residual_bits + slice.header_bits + 200;
      size.total_bits = size.slice_bits + 300;
      size.more_follow = source.more_follow;
      size.frames_known = static_cast<int32_t>(source.following.size());
      ++coded.passes;
      picture.recode_count = static_cast<uint32_t>(coded.passes - 1);
      checks.excess = control_->check_picture_size(picture, size);
      const int32_t qp = coded.qp;
      if (checks.excess != 0) control_->prepare_next_pass(picture, coded.qp, size, checks);
      // An excess of 0 or less keeps this pass, and so does a next QP above 51, which cannot be
      // coded. prepare_next_pass may have changed the QP by then, so the one really used is put
      // back.
      if (checks.excess <= 0 || coded.qp > 51) {
        coded.qp = qp;
        coded.bits = size.total_bits;
        control_->end_picture(picture, size, true);
        return coded;
      }
      checks.qp_rose |= coded.qp > qp;
    }
  }

  // I pictures take more than their cost says, since it is that of the best prediction.
  SliceStats slice_of(PictureType type, int32_t cost, int32_t qp) {
    static constexpr double kBitsPerCost[4] = {12, 4, 1.5, 2.5};
    // Drawn anew for each pass, so a repeated pass does not scale exactly with the QP.
    const double noise = std::uniform_real_distribution(0.8, 1.25)(random_);
    // Bits halve with every 6.5 steps of QP. A cost of 10,000 at 4 bits and QP 25, without noise,
    // gives 40,000 / 4 = 10,000 bits, 8000 of them residual.
    const double bits = noise * cost * kBitsPerCost[type] * std::exp2((12 - qp) / 6.5);
    const auto mbs = static_cast<uint32_t>(params_->mb_map.area);
    SliceStats slice;
    slice.residual_bits = static_cast<uint32_t>(0.8 * bits);
    slice.header_bits = static_cast<uint32_t>(0.2 * bits) + mbs / 4;
    (type == kPictureI ? slice.intra_mbs : slice.coded_mbs) = mbs;
    slice.qp_sum = mbs * static_cast<uint32_t>(qp);
    return slice;
  }

  std::shared_ptr<const CodingParams> params_;
  Owned<RateControl> control_;
  uint32_t coded_ = 0;
  std::minstd_rand random_{1};
  uint32_t ticks_ = 0;
};

}  // namespace h264out::test
