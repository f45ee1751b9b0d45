#pragma once

#include <atomic>
#include <cstdint>
#include <memory_resource>
#include <optional>

#include "input/encode_request.h"
#include "records/picture.h"
#include "records/source_frame.h"
#include "runtime/memory.h"

namespace h264out {

// The costs of a macroblock, as the look-ahead estimates them.
struct MbCosts {
  uint16_t plain = UINT16_MAX;     // predicted
  uint16_t weighted = UINT16_MAX;  // predicted from a weighted reference
  uint16_t intra = 0;
};

// A slot of the input queue: a frame with its planes, and what only the queue needs to know of it.
class QueuedFrame final : public SourceFrame {
 public:
  QueuedFrame(const CodingParams& params, std::pmr::memory_resource* memory,
              std::pmr::memory_resource* plane_memory);

  // Forgets the slot's previous frame and takes over what the host says about the next one.
  void stamp(const EncodeRequest& request);

  // Requests for the frame's type. A new one replaces the present one only if it has a higher priority.
  void raise_type_request(int32_t request);
  void drop_soft_type_request();  // drops a request that comes from measured costs, unless it is a scene cut
  void demote_type_request();     // it was no scene cut after all: only the lower intra cost remains

  void forget_mb_costs();  // forgets the costs of predicted macroblocks
  void forget_analyses();

  bool is_given() const { return !given_access_unit.empty(); }

  int32_t chapter_distance = -1;  // frames until the next chapter point; -1: none
  bool changes_colours = false;   // it needs parameter sets that name another range or matrix

  int32_t level = 0;  // of a B frame in the hierarchy of references
  bool intra_is_measured = false;
  // The input number of the reference that the sums come from, if there was only one.
  std::optional<int32_t> only_reference;
  TypeRequest suggestion = kRequestNone;  // what that analysis suggests
  bool compared = false;                  // by the scene window, with the frame before
  // The costs with the second frame before as reference, if the scene window has needed them.
  std::optional<AnalysisSums> against_earlier;
  std::pmr::vector<MbCosts> mb_costs;    // empty with intra-only rate control
  std::pmr::vector<double> mb_activity;  // empty with all other rate control
  std::pmr::vector<uint16_t> mb_masking;

  // The user data that SourceFrame points to. At first, own_idr_user_data is what the host gave with this
  // frame for the next IDR frame. If the frame becomes one, the list is replaced by the latest one given,
  // which may have come with an earlier frame.
  UserDataList own_user_data;
  UserDataList own_idr_user_data;
  AncillaryData own_ancillary;

  // How many members of the queue still compare later frames with this one. The slot is reused only when it
  // is 0.
  std::atomic<int32_t> pins = 0;
  // True from the moment the queue has accepted the frame until the encoding loop gives it back. Guarded by
  // the queue's mutex.
  bool in_use = false;

 private:
  UnsetVector<uint8_t> samples_;
};

}  // namespace h264out
