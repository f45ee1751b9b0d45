#pragma once

#include <cstdint>
#include <memory>
#include <memory_resource>

#include "picture/hrd_state.h"
#include "records/picture.h"
#include "runtime/memory.h"
#include "settings/coding_params.h"

namespace h264out {

class StatsStore;

// The size of a coded picture as a controller judges it.
struct PictureSize {
  int64_t total_bits = 0;  // access unit with headers and padding
  int64_t slice_bits = 0;
  bool more_follow = true;   // the input goes on behind the frames that are known
  int32_t frames_known = 0;  // that follow this picture's
};

// What the checks of a picture's size remember while it is coded again. Each picture has one of these for
// each controller.
struct SizeChecks {
  int32_t excess = 0;      // bits over the limit, or below the smallest size if negative, at the last check
  int32_t extra_bits = 0;  // padding up to the smallest size
  bool qp_rose = false;    // the picture did not fit at a lower QP: never lower it again
};

// A rate controller. The engine has two of the same class: the planning one gives each picture its QP before
// it is coded and is told estimated sizes; the committed one is told the real sizes in coding order. Whenever
// the two may disagree, the planning one takes over the committed one's state and the pictures in flight are
// replayed into it. The loop's thread uses them, or the host's while the loop is idle.
//
// For every picture: start_picture(), then for every pass reset_picture_stats(), add_slice_stats() for each
// slice and check_picture_size(), with prepare_next_pass() between two passes; at last end_picture().
class RateControl {
 public:
  // Makes a controller of the class that RCMode asks for. Throws std::bad_alloc. `stats` keeps the records of
  // two-pass coding and must outlive the controller. It is null if there is one pass.
  static Owned<RateControl> create(std::shared_ptr<const CodingParams> params, StatsStore* stats,
                                   std::pmr::memory_resource* memory);

  explicit RateControl(std::shared_ptr<const CodingParams> params);
  virtual ~RateControl() = default;

  // Returns the picture's QP. With `replay`, the picture already has one, in picture.qp, which the controller
  // takes over.
  int32_t start_picture(const EncoderPicture& picture, bool replay);
  virtual void reset_picture_stats(int32_t qp);
  void add_slice_stats(const SliceStats& slice);

  // Returns the bits over the picture's limits, 0 if it fits, or a negative number if it is too small.
  virtual int32_t check_picture_size(const EncoderPicture& picture, const PictureSize& size) const;
  // Called after a check that has found checks.excess. Changes the QP (52 means that none is high enough) or
  // the padding. If the excess is still above 0 afterwards, the picture has to be coded again at the new QP.
  // Padding never empties the buffer.
  virtual void prepare_next_pass(const EncoderPicture& picture, int32_t& qp, const PictureSize& size,
                                 SizeChecks& checks) const;

  // Takes the size of the picture into account for later ones. `committed` means that it is the real size, so
  // the picture's record can be stored.
  virtual void end_picture(const EncoderPicture& picture, const PictureSize& size, bool committed);

  // Says which limit the picture that has just ended breaks although everything was tried, or returns null.
  const char* broken_limit(const EncoderPicture& picture, const PictureSize& size) const;

  // Tells the buffer model of a picture of a coded stream. Nothing else learns from it.
  void count_stream_picture(const RemovalTime& removal, int64_t bits) { hrd_.add_picture(removal, bits, 0); }

  virtual Owned<RateControl> clone(std::pmr::memory_resource* memory) const = 0;
  virtual void copy_state(const RateControl& other) = 0;  // of the same class
  // Goes on where another controller, perhaps of another class, ends. Called at an IDR picture where the
  // settings change.
  virtual void take_over_from(const RateControl& other) = 0;

  bool is_picture_started() const { return started_; }
  virtual bool needs_skip_picture() const { return false; }

  // These functions belong to the buffer model. Delays are in 90 kHz units.
  bool is_hrd_enabled() const { return hrd_.is_enabled(); }
  uint32_t initial_cpb_removal_delay(const EncoderPicture& picture) const;
  uint32_t initial_cpb_removal_delay_offset(const EncoderPicture& picture) const;
  int32_t filler_bytes() const { return static_cast<int32_t>(hrd_.filler_bits() / 8); }
  void buffer_fullness(uint32_t& before, uint32_t& after) const;
  const HrdState& hrd() const { return hrd_; }

  // Returns the bytes that fill a picture up, in the formats that give all pictures one size.
  virtual int32_t padding_bytes(int64_t /*slice_bits*/) const { return 0; }

  const InternalSettings& settings() const { return params_->settings; }

 protected:
  // Called once for each picture, however often it is started.
  virtual void observe(const EncoderPicture&) {}
  virtual int32_t decide_qp(const EncoderPicture& picture, bool replay) = 0;

  int32_t average_qp(const EncoderPicture& picture) const;  // of the current pass's macroblocks
  // Returns the bits over what the format and the settings allow a picture, whatever the buffer holds.
  virtual int64_t format_excess(const EncoderPicture& picture, const PictureSize& size) const;

  std::shared_ptr<const CodingParams> params_;
  HrdState hrd_;
  SliceStats sums_;  // of the current pass

 private:
  int32_t smallest_size(const EncoderPicture& picture) const {
    return settings().MinFrameSize[static_cast<size_t>(picture.type)];
  }
  int64_t buffer_excess(const EncoderPicture& picture, const PictureSize& size) const;
  int64_t level_excess(const EncoderPicture& picture, const PictureSize& size, double time) const;

  int64_t observed_ = -1;  // coding number of the last picture
  bool started_ = false;
};

// Lets a controller be cloned, and take over the state of another one. All of its state is in its members, so
// copying them is enough.
template <class Controller>
class CopyableRateControl : public RateControl {
 public:
  using RateControl::RateControl;

  Owned<RateControl> clone(std::pmr::memory_resource* memory) const override {
    return make_owned<Controller>(memory, static_cast<const Controller&>(*this));
  }
  void copy_state(const RateControl& other) override {
    static_cast<Controller&>(*this) = static_cast<const Controller&>(other);
  }
  void take_over_from(const RateControl& other) override {
    const std::shared_ptr<const CodingParams> params = params_;
    HrdState buffer = hrd_;
    buffer.take_over_from(other.hrd());
    if (dynamic_cast<const Controller*>(&other)) copy_state(other);
    params_ = params;
    hrd_ = buffer;
  }
};

}  // namespace h264out
