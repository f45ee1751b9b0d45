#pragma once

#include <cstdint>
#include <memory>
#include <memory_resource>

#include "picture/qscale.h"
#include "picture/rate_control.h"
#include "picture/two_pass_plan.h"

namespace h264out {

// Aims at an average bit rate, constant (CBR) or variable (VBR). The look-ahead has estimated what every
// frame costs. The quantiser scale of a picture follows from its cost, and from how many bits pictures of
// such costs have taken so far. It is then corrected by the rate since the start, by the pictures ahead, and
// by the buffer.
//
// In the second of two passes, the scales come from a plan, as far as it reaches.
class AverageRateControl final : public CopyableRateControl<AverageRateControl> {
 public:
  // `stats` may be null.
  AverageRateControl(std::shared_ptr<const CodingParams> params, StatsStore* stats,
                     std::pmr::memory_resource* memory);

  void end_picture(const EncoderPicture& picture, const PictureSize& size, bool committed) override;
  void take_over_from(const RateControl& other) override;
  bool needs_skip_picture() const override { return skip_flag_; }

 private:
  static constexpr int32_t kAverageWindow = 4;  // pictures
  static constexpr int32_t kTypicalWindow = 8;

  static PictureType type_of(const SourceFrameInfo& frame) {
    return frame.type == kPictureB && frame.reference ? kPictureBRef : frame.type;
  }

  void observe(const EncoderPicture& picture) override;
  int32_t decide_qp(const EncoderPicture& picture, bool replay) override;
  void reset_model();
  void choose_initial_qscales();

  // --- the decision of a single pass, in its order ---
  double one_pass_qscale(const EncoderPicture& picture);
  void scan_ahead(const EncoderPicture& picture);
  void update_average_cost(const EncoderPicture& picture);
  double bipredictive_qscale(const EncoderPicture& picture);
  double intra_qscale(const EncoderPicture& picture);
  double qscale_by_cost(const EncoderPicture& picture);
  double adapt_to_b_pictures(double qscale);
  double buffered_qscale(const EncoderPicture& picture, double qscale, double cost);
  double lower_qscale(const EncoderPicture& picture, double qscale, double lower) const;
  bool is_dark_and_moving(const SourceFrame& frame) const;
  bool is_noise(double cost) const;

  double second_pass_qscale(const EncoderPicture& picture);

  // --- the buffer over the pictures ahead (average_rate_buffer.cpp) ---
  double lookahead_qscale(const EncoderPicture& picture, double qscale) const;
  double buffer_correction(const EncoderPicture& picture, double qscale, int count, bool may_rise,
                           bool may_fall) const;
  double typical_bits(PictureType type) const;
  bool is_low(const EncoderPicture& picture, const HrdState& buffer, const RemovalTime& removal, int i) const;
  bool is_high(const EncoderPicture& picture, const HrdState& buffer, int i, int count) const;
  double tolerated_change(const EncoderPicture& picture, int i) const;
  void decide_skipping(const EncoderPicture& picture, double qscale);
  bool would_overflow(double qscale) const;

  bool is_cbr() const { return settings().RCMode == kConstantRate; }
  bool knows_p() const { return p_qp_avg_.count > 0 && p_qp_avg_.value > 0.1; }
  double bits_per_tick() const { return settings().AvgBitrate / hrd_.tick_rate(); }
  double budget() const { return coded_ticks_ * bits_per_tick(); }
  double overspent() const { return total_bits_ - budget(); }
  double reserve() const;
  double feedback(double weight) const { return 1 + weight * overspent() / reserve(); }
  double feedback(double weight, double least, double most, double if_doubled) const;
  double rate_rise(const EncoderPicture& picture, double bits) const;

  void update_model(const EncoderPicture& picture, double bits, int32_t qp);
  double next_correction(const EncoderPicture& picture, double bits) const;
  void keep_record(const EncoderPicture& picture, const PictureSize& size) const;

  StatsStore* stats_;
  TwoPassPlan plan_;  // empty: this is the only pass, or the first one
  int32_t pass_;      // Pass; kSecondPass only as long as the plan reaches

  int32_t coded_ = 0;       // pictures
  double total_bits_ = 0;   // of these pictures, filler included
  double coded_ticks_ = 0;  // that they last
  int32_t cost_ = 0;        // of the current frame, as the look-ahead has measured it
  int32_t last_i_number_ = 0;
  double type_qscale_[4] = {};  // last one of each picture type
  bool first_picture_ = true;
  bool skip_flag_ = false;   // the current picture is to be skipped
  bool skip_carry_ = false;  // the last I or P picture leaves no bits for the B pictures behind it

  // --- what follows the last I or P picture, up to the next one ---
  PictureType next_type_ = kPictureP;
  int32_t next_cost_ = 0;
  int32_t next_request_ = kRequestNone;
  double intra_next_ = 0, still_next_ = 0;  // shares of the next one's macroblocks
  int32_t b_count_ = 0;
  double b_bits_ = 0;       // of the B pictures, at scale 1
  double b_slope_ = 0;      // how much stiller the I or P picture is than the B pictures
  bool jump_flag_ = false;  // the pictures ahead cost more than four times as much
  bool end_flag_ = false;   // an I picture or the end of the stream is next
  double rate_ratio_ = 0;   // bits spent to the budget; not a number at the first picture

  // --- multipliers of the last decisions ---
  double budget_factor_ = 0;                           // by the rate since the start
  double i_factor_ = 1, b_factor_ = 1, p_factor_ = 1;  // by the pictures ahead: for I, B and P pictures

  // --- the model of the rate ---
  double total_target_bits_ = 0;  // budget since the model began
  double qnorm_bits_ = 0;         // bits at scale 1, in relation to the complexity of their pictures
  double rate_factor_ = 1;        // total_target_bits_ to qnorm_bits_
  double correction_ = 1;         // of all scales, for a variable rate
  bool out_of_reach_ = false;     // the last P picture was noise, over its budget at the highest QP
  RunningAverage cost_avg_;
  RunningAverage p_qp_avg_;
  double last_i_qscale_ = 0, last_p_qscale_ = 0;
  // Bits at scale 1 in relation to the cost: of I and P pictures, and by type without nearly empty pictures.
  RunningAverage type_avg_[2];
  RunningAverage type_factor_[4];
  RunningAverage type_cost_avg_[4];
};

}  // namespace h264out
