#pragma once

#include <cstdint>
#include <memory>
#include <memory_resource>
#include <span>
#include <vector>

#include "picture/hrd_state.h"
#include "picture/qscale.h"
#include "picture/stats_store.h"

namespace h264out {

// Holds a quantiser scale for every picture of the second pass. They are made from the statistics of the
// first one, so that all pictures together take the bits that the rate allows. Pictures that many others
// refer to get finer quantisers.
//
// While the second pass codes, the plan changes the scales of the pictures ahead by what the buffer really
// holds.
class TwoPassPlan {
 public:
  struct PlanRecord {
    StatsRecord record;
    double first_qscale = 0;  // in the first pass
    double qscale = 0;
    double predicted_bits = 0;  // at this scale
    double complexity = 0;      // bits at scale 1, also of those that follow in the same scene
    double anchor_ratio = 1;    // how much finer it should be than the pictures around it
    double planned_before = 0;  // bits of all earlier pictures

    PictureType type() const { return static_cast<PictureType>(record.type); }
    RemovalTime removal() const {
      return {record.ticks_since_bp, record.duration, (record.flags & kPicBufferingPeriod) != 0};
    }
  };

  // What the decisions for an I or P picture pass on to those for the B pictures behind it.
  struct AnchorState {
    double p_qscale = 0;      // of the last P picture
    bool skip_carry = false;  // the buffer runs empty at the highest QP: B pictures are skipped
    bool skip_flag = false;   // the current picture is one of them
  };

  // Without records the plan is empty. Throws std::bad_alloc.
  TwoPassPlan(std::shared_ptr<const CodingParams> params, std::span<const StatsRecord> records,
              std::pmr::memory_resource* memory);
  TwoPassPlan(const TwoPassPlan& other);
  TwoPassPlan(TwoPassPlan&&) = default;
  // If both are copies of one plan, only what may have changed is copied: the pictures ahead.
  TwoPassPlan& operator=(const TwoPassPlan& other);
  TwoPassPlan& operator=(TwoPassPlan&&) = default;

  int32_t size() const { return static_cast<int32_t>(plan_records_.size()); }
  const PlanRecord& operator[](int32_t i) const { return plan_records_[static_cast<size_t>(i)]; }

  // Returns the scale of the next picture. `pass2_factor` corrects it by the bits spent so far. `distance` is
  // the number of pictures since the last I picture.
  double decide(int32_t i, double pass2_factor, int32_t distance, const HrdState& hrd, AnchorState& anchor);
  // Returns how many bits too many will have been spent when picture `i` has taken what is planned for it.
  double deviation(int32_t i, double total_bits) const;
  int32_t frames_to_next_intra(int32_t i) const { return next_intra(i) - i; }  // 300 at most

 private:
  friend class PlanSearch;

  static constexpr int32_t kWindow = 300;  // pictures that influence one another

  double predict_bits(const PlanRecord& picture, double qscale) const;
  double anchor_ratio(int32_t i) const;
  double blended_complexity(int32_t i) const;
  void plan_second_pass(std::pmr::memory_resource* memory);

  // Plans everything anew, with quantisers that are finer for a higher factor. Returns all bits.
  double plan_with_factor(double factor, bool hrd_totals, std::pmr::vector<double>& scales);
  void plan_qscales(double factor, std::pmr::vector<double>& scales) const;
  double smoothed_qscale(int32_t i, std::pmr::vector<double>& scales) const;
  double smoothed_intra_qscale(int32_t i, std::pmr::vector<double>& scales) const;
  double capped_first_qscale(const std::pmr::vector<double>& scales) const;
  double plan_with_hrd(bool keep_planned_before);

  // --- the buffer over the pictures ahead ---
  struct BufferAhead;
  BufferAhead simulate(int32_t i, const HrdState& hrd) const;
  double fit_to_buffer(int32_t i, const HrdState& hrd, AnchorState& anchor);
  void spend_excess(int32_t i, const BufferAhead& ahead, bool cbr);
  bool save_for_deficit(int32_t i, const BufferAhead& ahead);

  PlanRecord& at(int32_t i) { return plan_records_[static_cast<size_t>(i)]; }
  double clamped(PictureType type, double qscale) const;
  void set_qscale(PlanRecord& picture, double qscale, PictureType range) const;
  int32_t next_intra(int32_t i) const;  // index, or the end of the window

  std::shared_ptr<const CodingParams> params_;
  int32_t plan_horizon_ = 0;   // how many pictures ahead the buffer is looked at
  bool plan_hrd_mode_ = true;  // bits that the buffer could not keep are spent before
  int32_t record_index_ = 0;   // of the last decision
  std::pmr::vector<PlanRecord> plan_records_;
};

}  // namespace h264out
