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

// What a picture's checks carry from one to the next while it is coded again. The loop makes a new one for
// each picture and controller.
struct SizeChecks {
  int32_t excess = 0;      // bits over the limit, or below the smallest size if negative, at the last check
  int32_t extra_bits = 0;  // padding up to the smallest size
  bool qp_rose = false;    // the picture did not fit at a lower QP: never lower it again
};

// Samples of a macroblock as they are, in bits (RawMbBits of clause A.3.1).
int32_t raw_mb_bits(const CodingParams& params);

// A rate controller. The engine has two of the same class: the planning one gives each picture its QP before
// it is coded and is told estimated sizes; the committed one is told the real sizes in coding order. Whenever
// the two may disagree, the planning one takes over the committed one's state and the pictures in flight are
// replayed into it. Only the loop's thread uses them.
//
// For every picture: StartPicture, then for every pass ResetPictureStats, AddSliceStats for each slice and
// CheckPictureSize, with ReencodeStep between two passes; at last EndPicture.
class RateControl {
 public:
  // The class that RCMode asks for. Throws std::bad_alloc. `stats` keeps the pictures' records for two
  // passes, and outlives the controller; null: there is one pass.
  static Owned<RateControl> create(std::shared_ptr<const CodingParams> params, StatsStore* stats,
                                   std::pmr::memory_resource* memory);

  explicit RateControl(std::shared_ptr<const CodingParams> params);
  virtual ~RateControl() = default;

  // The picture's QP. With `replay` the picture has one already, in picture.qp, which is taken.
  int32_t StartPicture(const EncPicture& picture, bool replay);
  virtual void ResetPictureStats(int32_t qp);
  void AddSliceStats(const RcSliceStats& slice);

  // Bits over the picture's limits, 0 if it fits, negative if it is too small.
  virtual int32_t CheckPictureSize(const EncPicture& picture, const PictureSize& size) const;
  // After a check that found checks.excess: changes the QP (52: none fits) or the padding. The picture has to
  // be coded again at the new QP if the excess is above 0 afterwards. Padding never empties the buffer.
  virtual void ReencodeStep(const EncPicture& picture, int32_t& qp, const PictureSize& size,
                            SizeChecks& checks) const;

  // `committed`: the size is the real one, and the picture's record can be kept.
  virtual void EndPicture(const EncPicture& picture, const PictureSize& size, bool committed);

  // What is wrong with the picture that has just ended, though nothing was left to try; null: nothing.
  const char* BrokenLimit(const EncPicture& picture, const PictureSize& size) const;

  // A picture that came coded: the buffer model counts it, and nothing else learns from it.
  void CountStreamPicture(const RemovalTime& removal, int64_t bits) { hrd_.UpdatePicture(removal, bits, 0); }

  virtual Owned<RateControl> clone(std::pmr::memory_resource* memory) const = 0;
  virtual void CopyState(const RateControl& other) = 0;  // of the same class
  // At an IDR picture where the settings change: goes on where the other controller, perhaps of another
  // class, ends.
  virtual void TakeOverFrom(const RateControl& other) = 0;

  bool IsPictureStarted() const { return started_; }
  virtual bool NeedsSkipPicture() const { return false; }

  // Buffer model. Delays are in 90 kHz units.
  bool IsHrdEnabled() const { return hrd_.IsEnabled(); }
  uint32_t GetInitialCpbRemovalDelay(const EncPicture& picture) const;
  uint32_t GetInitialCpbRemovalDelayOffset(const EncPicture& picture) const;
  int32_t GetFillerBytes() const { return static_cast<int32_t>(hrd_.GetFillerBits() / 8); }
  void GetBufferFullness(uint32_t& before, uint32_t& after) const;
  const HRD_State& GetHrd() const { return hrd_; }

  // What fills a picture up in the formats that give all of them one size.
  virtual int32_t GetPaddingBytes(int64_t /*slice_bits*/) const { return 0; }

  const InternalSettings& settings() const { return params_->settings; }

 protected:
  // Once for each picture, however often it is started.
  virtual void Observe(const EncPicture&) {}
  virtual int32_t DecideQp(const EncPicture& picture, bool replay) = 0;

  int32_t average_qp(const EncPicture& picture) const;  // of the current pass's macroblocks
  // Bits over what the format, the settings and the level allow a picture, whatever the buffer holds.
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

// What lets one controller of a class take over another's state: all of it is in its members.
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
