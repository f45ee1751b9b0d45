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

// A quantiser scale for every picture, made from the statistics of a first pass, such that all pictures
// together take the bits that the rate allows. Pictures that many others refer to get finer quantisers. It
// never changes once it is made.
class TwoPassPlan {
 public:
  struct Picture {
    RcStatsRecord record;
    double first_qscale = 0;  // in the first pass
    double complexity = 0;    // bits at scale 1, also of those that follow in the same scene
    double importance = 1;    // how much finer it should be than the pictures around it
    double qscale = 0;
    double bits = 0;         // at this scale
    double bits_before = 0;  // of all earlier pictures

    PictureType type() const { return static_cast<PictureType>(record.type); }
    RemovalTime removal() const {
      return {record.ticks_since_bp, record.duration, (record.flags & kPicBufferingPeriod) != 0};
    }
  };

  // `records` is not empty. Throws std::bad_alloc.
  TwoPassPlan(std::shared_ptr<const CodingParams> params, std::span<const RcStatsRecord> records,
              std::pmr::memory_resource* memory);

  int32_t size() const { return static_cast<int32_t>(pictures_.size()); }
  const Picture& operator[](int32_t i) const { return pictures_[static_cast<size_t>(i)]; }

  static double predict_bits(const Picture& picture, double qscale);
  // By how much the scale of a picture has to change, since the buffer, which is about to get it, would
  // otherwise run empty or over later.
  double for_buffer(int32_t i, const HRD_State& buffer) const;
  int32_t pictures_to_next_intra(int32_t i) const { return next_intra(i) - i; }  // 300 at most

 private:
  double importance_of(int32_t i, std::span<const double> bits_at_1) const;
  double blended_complexity(int32_t i, std::span<const double> bits_at_1) const;

  void search(double wanted_bits);
  // Plans everything anew; returns the sum of the bits. A higher fineness takes more.
  double total_bits(double fineness, bool with_buffer);
  void choose_scales(double fineness);
  double smoothed(int32_t i);
  double smoothed_intra(int32_t i);
  void cap_first_intra();
  double run_through_buffer();

  double clamped(const Picture& picture, double qscale) const;
  double mbs_of(const Picture& picture) const;
  int32_t next_intra(int32_t i) const;  // index, or the end of the window

  const std::shared_ptr<const CodingParams> params_;
  const HRD_State buffer_;
  const int32_t horizon_;  // pictures that the buffer is looked at ahead
  std::pmr::vector<Picture> pictures_;
  std::pmr::vector<double> scales_;  // before they are smoothed
};

}  // namespace h264out
