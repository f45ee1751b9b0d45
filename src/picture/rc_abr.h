#pragma once

#include <cstdint>
#include <memory>
#include <memory_resource>

#include "picture/lookahead_plan.h"
#include "picture/qscale.h"
#include "picture/rate_control.h"
#include "picture/two_pass_plan.h"

namespace h264out {

// An average bit rate, constant or varying. The look-ahead has measured what every frame costs; a picture's
// quantiser scale follows from its cost and from what pictures of such costs have taken so far. It is then
// corrected by the rate since the start, by what follows in coding order, and by the buffer.
//
// A varying rate with a look-ahead of seconds is shared by a plan for those. In the second of two passes the
// scales come from a plan for all pictures, as far as it reaches.
class ABR_RC final : public CopyableRateControl<ABR_RC> {
 public:
  // `stats` may be null.
  ABR_RC(std::shared_ptr<const CodingParams> params, StatsStore* stats, std::pmr::memory_resource* memory);

  void EndPicture(const EncPicture& picture, const PictureSize& size, bool committed) override;
  void TakeOverFrom(const RateControl& other) override;
  bool NeedsSkipPicture() const override { return skip_; }

 private:
  // What follows an I or P picture, up to the next one.
  struct Outlook {
    PictureType next_type = kPictureP;
    int32_t next_cost = 0;
    int32_t next_request = kRequestNone;
    double next_intra = 0, next_still = 0;  // shares of the next one's macroblocks
    int32_t b_pictures = 0;
    double b_bits = 0;     // of the B pictures, at scale 1
    double b_slope = 0;    // how much stiller the picture is than the B pictures
    bool jump = false;     // the pictures ahead cost far more
    bool is_last = false;  // an I picture or the end of the stream is next
  };

  static constexpr int32_t kWindow = 4;  // of most averages
  static constexpr int32_t kTypicalWindow = 8;

  static PictureType type_of(const SrcPictureInfo& frame) {
    return frame.type == kPictureB && frame.reference ? kPictureBRef : frame.type;
  }

  void Observe(const EncPicture& picture) override;
  int32_t DecideQp(const EncPicture& picture, bool replay) override;

  Outlook LookAhead(const EncPicture& picture) const;
  void AverageCost(const EncPicture& picture);

  // Quantiser scales.
  double PlannedQscale(const EncPicture& picture) const;
  double OnePassQscale(const EncPicture& picture);
  double SharedQscale(const EncPicture& picture) const;
  bool IsDarkAndMoving(const SourceFrame& frame) const;
  double FirstQscale() const;
  double IntraQscale(const EncPicture& picture);
  double InterQscale(const EncPicture& picture);
  double BipredictiveQscale(const EncPicture& picture) const;
  double ByCost(double cost) const;  // from the rate so far alone
  // `lowering`: part of the scale that may be taken back if the buffer asks for it.
  double Buffered(const EncPicture& picture, double qscale, double cost, double lowering,
                  double feedback) const;

  // Simulation of the buffer over the pictures ahead.
  double LookaheadQscale(const EncPicture& picture, double qscale) const;
  double FirstCorrection(const EncPicture& picture, double qscale, bool may_rise, bool may_fall) const;
  double TypicalBits(PictureType type) const;
  bool IsLow(const EncPicture& picture, const HRD_State& buffer, const RemovalTime& removal, int i) const;
  bool IsHigh(const EncPicture& picture, const HRD_State& buffer, int i, int count) const;
  double Lead(const EncPicture& picture, int i) const;

  double PredictBits(PictureType type, double cost, double qscale) const;
  bool EmptiesBuffer(const EncPicture& picture, double qscale) const;

  double bits_per_tick() const { return settings().AvgBitrate / hrd_.GetTickRate(); }
  double surplus() const { return spent_bits_ - spent_ticks_ * bits_per_tick(); }
  double spent_ratio() const { return spent_bits_ / (spent_ticks_ * bits_per_tick()); }
  bool Overspends(const EncPicture& picture, double bits) const;
  // Above 1 if too much was spent.
  double Feedback(double weight) const;
  double Feedback(double weight, double least, double most) const;
  bool knows_p() const { return p_qp_.count > 0 && p_qp_.value > 0.1; }

  void KeepRecord(const EncPicture& picture, const PictureSize& size) const;

  StatsStore* stats_;
  std::shared_ptr<const TwoPassPlan> plan_;  // null: this is the only pass, or the first one
  LookaheadPlan ahead_;
  FadingRatio plan_error_;  // what pictures would have taken at their planned scales, to the plan's bits

  int32_t cost_ = 0;     // of the current frame
  Outlook outlook_;      // of the last I or P picture
  bool skip_ = false;    // the current picture
  bool skip_b_ = false;  // the last I or P picture leaves no bits for the B pictures behind it

  // Of all pictures so far.
  int32_t coded_ = 0;
  double spent_bits_ = 0, spent_ticks_ = 0;
  double scaled_bits_ = 0;  // of the macroblocks in relation to costs, at scale 1

  double intra_weight_ = 1;     // of the last I picture's bits
  double last_qscale_[2] = {};  // of I and P pictures
  int32_t last_intra_number_ = 0;
  RunningAverage cost_average_;
  RunningAverage p_qp_;
  RunningAverage bits_per_cost_[2];  // at scale 1; of I and P pictures
  RunningAverage typical_bits_[4];   // the same by PictureType, slower and without nearly empty pictures
  RunningAverage type_cost_[4];
};

}  // namespace h264out
