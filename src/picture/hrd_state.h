#pragma once

#include <algorithm>
#include <cstdint>

#include "records/picture.h"
#include "settings/coding_params.h"

namespace h264out {

// When a picture leaves the coded picture buffer. Ticks are field periods.
struct RemovalTime {
  uint32_t ticks = 0;  // since the last buffering period began, also if the picture begins a new one
  uint32_t duration = 0;
  bool begins_period = false;

  static RemovalTime of(const EncoderPicture& picture) {
    return {picture.ticks_since_bp, picture.removal_lead + picture.duration_ticks,
            picture.is(kPicBufferingPeriod)};
  }
};

// The coded picture buffer of a decoder (Annex C), as the stream fills and empties it. Times are in seconds,
// and sizes in bits. Controllers copy this object to look ahead.
class HrdState {
 public:
  explicit HrdState(const CodingParams& params);

  // Advances by one picture of `bits`. At least `margin` bits should stay in the buffer.
  void add_picture(const RemovalTime& removal, int64_t bits, int64_t margin);
  // With a constant rate, adds filler until the buffer has fallen to the fullness that is wanted at the end.
  void add_final_filler();

  // Return the delays of a buffering period that begins `ticks` after the last one, in 90 kHz units.
  uint32_t initial_cpb_removal_delay(uint32_t ticks) const;
  uint32_t initial_cpb_removal_delay_offset(uint32_t ticks) const;

  // Returns the fullness before and after the removal of the last picture, in the units of the settings
  // (CpbFullnessUnits).
  void fullness_around_removal(uint32_t& before, uint32_t& after) const;

  // Corrects a quantiser scale by the buffer's fullness and the picture's limits. `predicted_bits` is the
  // picture's size with this scale. `planned` means that the scale already takes the pictures ahead into
  // account. `distance` is the number of pictures since the last I picture.
  double adjusted_qscale(double qscale, double predicted_bits, PictureType type, bool planned,
                         int32_t distance = 0) const;

  // Goes on where `other` ends, on the same clock, but with this object's rate and size. The bits that follow
  // the other's last picture arrive at once if this buffer can take them, else later.
  void take_over_from(const HrdState& other);

  bool is_enabled() const { return enabled_; }
  bool is_cbr() const { return cbr_; }
  int64_t bit_rate() const { return bit_rate_; }
  int64_t cpb_size() const { return cpb_size_; }
  int32_t fullness_bits() const { return static_cast<int32_t>(fullness_); }
  double fullness_ratio() const { return static_cast<double>(fullness_) / static_cast<double>(cpb_size_); }
  int64_t target_fullness() const { return target_fullness_; }
  void set_target_fullness(int64_t bits) { target_fullness_ = std::min(bits, cpb_size_); }
  // The fullness that is wanted at the end only influences the scales of the last frames. Earlier, it would
  // keep the stream far below its rate.
  static constexpr int32_t kApproach = 100;
  void set_frames_left(int32_t frames) { ending_ = frames <= kApproach; }
  int64_t filler_bits() const { return filler_bits_; }    // to be sent behind the last picture
  int64_t deficit_bits() const { return deficit_bits_; }  // that the last picture had too many
  double full_time() const { return static_cast<double>(cpb_size_) / rate(); }
  double tick_rate() const { return tick_rate_; }
  // Returns what had arrived of the last picture and those behind it when it was removed, as time at the
  // buffer's rate.
  double time_before_removal() const { return t_.rn - t_.ai; }
  double time_between_removals() const { return t_.rn - t_.rn_prev; }

 private:
  double rate() const { return static_cast<double>(bit_rate_); }
  int64_t in_bits(int32_t fullness) const;  // from the units of the settings
  void add_filler(int64_t bits);
  void note_fullness(double bits);
  double longest_delay_after(const HrdState& other) const;

  bool enabled_, cbr_;
  int32_t fullness_units_;
  double tick_rate_;
  int64_t cpb_size_ = 0, bit_rate_ = 0;
  int64_t target_fullness_ = 0;
  bool ending_ = false;
  uint32_t max_initial_delay_ = 0;    // 90 kHz units
  int32_t max_picture_bits_[4] = {};  // by PictureType; 0: no limit

  // The times of Annex C, named as there: t_.ai is t_ai, the initial arrival time.
  struct Timeline {
    bool begun = false;
    double ai = 0, af = 0;       // arrival of the last picture: first and last bit
    double rn = 0, rn_prev = 0;  // nominal removal of the last picture and the one before
    double rn_next = 0;          // of the next picture
    double rn_bp = 0;            // of the last picture with a buffering period
    double bp_delay = 0, bp_offset = 0;
    double before = 0, after = 0;  // content around the last removal, as time
    // The highest fullness before a removal, since `peak_begin` and in the stretch of time before that. A
    // stretch is as long as a picture can be in the buffer.
    double peak = 0, earlier_peak = 0, peak_begin = 0;
  } t_;
  int64_t fullness_ = 0, filler_bits_ = 0, deficit_bits_ = 0;
};

}  // namespace h264out
