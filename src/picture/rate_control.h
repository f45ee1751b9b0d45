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
  int32_t frames_known = 0;  // frames that wait in the input queue
};

// What a picture's checks carry from one to the next while it is coded again. The loop makes a new one for
// each picture and controller.
struct SizeChecks {
  int32_t excess = 0;        // bits over the limit, or below the smallest size if negative, at the last check
  int32_t filler_bytes = 0;  // that a constant rate needs behind the picture
  int32_t extra_bits = 0;    // padding up to the smallest size
  bool qp_rose = false;      // the picture did not fit at a lower QP: never lower it again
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
  // The class that RCMode asks for. Throws std::bad_alloc. `stats` keeps per-picture records for two passes;
  // only the committed controller writes them. Null: one pass.
  static Owned<RateControl> create(std::shared_ptr<const CodingParams> params, StatsStore* stats,
                                   std::pmr::memory_resource* memory);

  explicit RateControl(std::shared_ptr<const CodingParams> params);
  virtual ~RateControl() = default;

  // The picture's QP. With `replay` the picture has one already, in picture.qp, which is taken.
  virtual int32_t StartPicture(const EncPicture& picture, bool replay) = 0;
  virtual void ResetPictureStats(int32_t qp);
  void AddSliceStats(const RcSliceStats& slice);

  // Bits over the picture's limits, 0 if it fits, negative if it is too small. Sets checks.filler_bytes.
  virtual int32_t CheckPictureSize(const EncPicture& picture, const PictureSize& size, SizeChecks& checks);
  // After a check that found an excess or filler: changes the QP (52: none fits) or the padding. The picture
  // has to be coded again at the new QP if the excess is above 0 afterwards.
  virtual void ReencodeStep(const EncPicture& picture, int32_t& qp, const PictureSize& size,
                            SizeChecks& checks);

  virtual void EndPicture(const EncPicture& picture, const PictureSize& size, bool committed);

  // Everything but the settings and the open statistics. `other` is of the same class.
  virtual void CopyState(const RateControl& other);
  // At an IDR picture where the settings change: clock, fullness and totals of the controller that ends.
  virtual void TakeOverFrom(const RateControl& other);

  bool IsPictureStarted() const { return started_; }
  virtual bool NeedsSkipPicture() const { return false; }
  virtual bool IsHrdEnabled() const { return false; }

  // Buffer model. Delays are in 90 kHz units.
  virtual uint32_t GetInitialCpbRemovalDelay(const EncPicture& picture) const;
  virtual uint32_t GetInitialCpbRemovalDelayOffset(const EncPicture& picture) const;
  virtual int32_t GetFillerBytes() const { return hrd_.GetFillerBits() / 8; }
  virtual void GetBufferFullness(uint32_t& before, uint32_t& after) const;
  const HRD_State& GetHrd() const { return hrd_; }

  // Formats of constant picture size: the size that is aimed at in bits (0: none) and the padding that
  // reaches it.
  virtual int32_t GetTargetPictureBits() const { return 0; }
  virtual void SetHeaderBits(int32_t) {}
  virtual void SetPaddingBytes(int32_t) {}
  virtual int32_t GetPaddingBytes() const { return 0; }

  double GetTotalBits() const { return total_bits_; }
  double GetTotalTargetBits() const { return total_target_bits_; }

  bool giveup_flag = false;  // the last picture exceeded its limits at the highest QP

 protected:
  const std::shared_ptr<const CodingParams> params_;
  HRD_State hrd_;
  RcSliceStats sums_;  // of the current pass
  bool started_ = false;
  double total_bits_ = 0, total_target_bits_ = 0;
};

}  // namespace h264out
