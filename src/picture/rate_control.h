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
// replayed into it. Only the loop's thread uses them.
//
// For every picture: StartPicture, then for every pass ResetPictureStats, AddSliceStats for each slice and
// CheckPictureSize, with ReencodeStep between two passes; at last EndPicture.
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
  int32_t StartPicture(const EncPicture& picture, bool replay);
  virtual void ResetPictureStats(int32_t qp);
  void AddSliceStats(const RcSliceStats& slice);

  // Returns the bits over the picture's limits, 0 if it fits, or a negative number if it is too small.
  virtual int32_t CheckPictureSize(const EncPicture& picture, const PictureSize& size) const;
  // Called after a check that has found checks.excess. Changes the QP (52 means that none is high enough) or
  // the padding. If the excess is still above 0 afterwards, the picture has to be coded again at the new QP.
  // Padding never empties the buffer.
  virtual void ReencodeStep(const EncPicture& picture, int32_t& qp, const PictureSize& size,
                            SizeChecks& checks) const;

  // Takes the size of the picture into account for later ones. `committed` means that it is the real size, so
  // the picture's record can be stored.
  virtual void EndPicture(const EncPicture& picture, const PictureSize& size, bool committed);

  // Says which limit the picture that has just ended breaks although everything was tried, or returns null.
  const char* BrokenLimit(const EncPicture& picture, const PictureSize& size) const;

  // Tells the buffer model of a picture of a coded stream. Nothing else learns from it.
  void CountStreamPicture(const RemovalTime& removal, int64_t bits) { hrd_.UpdatePicture(removal, bits, 0); }

  virtual Owned<RateControl> clone(std::pmr::memory_resource* memory) const = 0;
  virtual void CopyState(const RateControl& other) = 0;  // of the same class
  // Goes on where another controller, perhaps of another class, ends. Called at an IDR picture where the
  // settings change.
  virtual void TakeOverFrom(const RateControl& other) = 0;

  bool IsPictureStarted() const { return started_; }
  virtual bool NeedsSkipPicture() const { return false; }

  // These functions belong to the buffer model. Delays are in 90 kHz units.
  bool IsHrdEnabled() const { return hrd_.IsEnabled(); }
  uint32_t GetInitialCpbRemovalDelay(const EncPicture& picture) const;
  uint32_t GetInitialCpbRemovalDelayOffset(const EncPicture& picture) const;
  int32_t GetFillerBytes() const { return static_cast<int32_t>(hrd_.GetFillerBits() / 8); }
  void GetBufferFullness(uint32_t& before, uint32_t& after) const;
  const HRD_State& GetHrd() const { return hrd_; }

  // Returns the bytes that fill a picture up, in the formats that give all pictures one size.
  virtual int32_t GetPaddingBytes(int64_t /*slice_bits*/) const { return 0; }

  const InternalSettings& settings() const { return params_->settings; }

 protected:
  // Called once for each picture, however often it is started.
  virtual void Observe(const EncPicture&) {}
  virtual int32_t DecideQp(const EncPicture& picture, bool replay) = 0;

  int32_t average_qp(const EncPicture& picture) const;  // of the current pass's macroblocks
  // Returns the bits over what the format and the settings allow a picture, whatever the buffer holds.
  virtual int64_t format_excess(const EncPicture& picture, const PictureSize& size) const;

  std::shared_ptr<const CodingParams> params_;
  HRD_State hrd_;
  RcSliceStats sums_;  // of the current pass

 private:
  int32_t smallest_size(const EncPicture& picture) const {
    return settings().MinFrameSize[static_cast<size_t>(picture.type)];
  }
  int64_t buffer_excess(const EncPicture& picture, const PictureSize& size) const;
  int64_t level_excess(const EncPicture& picture, const PictureSize& size, double time) const;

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
  void CopyState(const RateControl& other) override {
    static_cast<Controller&>(*this) = static_cast<const Controller&>(other);
  }
  void TakeOverFrom(const RateControl& other) override {
    const std::shared_ptr<const CodingParams> params = params_;
    HRD_State hrd = hrd_;
    hrd.TakeOverFrom(other.GetHrd());
    if (dynamic_cast<const Controller*>(&other)) CopyState(other);
    params_ = params;
    hrd_ = hrd;
  }
};

}  // namespace h264out
