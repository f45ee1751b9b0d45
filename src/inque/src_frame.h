#pragma once

#include <cstdint>
#include <memory_resource>
#include <optional>

#include "inque/encode_request.h"
#include "records/picture.h"
#include "records/source_frame.h"
#include "runtime/memory.h"

namespace h264out {

// What the look-ahead knows of a macroblock.
struct MbCosts {
  uint16_t plain = UINT16_MAX;     // predicted
  uint16_t weighted = UINT16_MAX;  // predicted with weights
  uint16_t intra = 0;
};

// A slot of the input queue: a frame, its planes, and what only the queue knows of it.
class src_frame_c final : public SourceFrame {
 public:
  src_frame_c(const CodingParams& params, std::pmr::memory_resource* memory,
              std::pmr::memory_resource* plane_memory);

  // Forgets the slot's previous frame and takes over what the host says about the next one.
  void Stamp(const EncodeRequest& request);

  // A wish for the frame's type gives way to a more important one.
  void RaiseTypeRequest(int32_t request);
  void DropSoftTypeRequest();  // what measurements suggest, apart from a scene cut
  void DemoteTypeRequest();    // no scene cut after all

  void ForgetMbCosts();  // of predictions
  void ForgetAnalyses();

  bool is_given() const { return !given_access_unit.empty(); }

  int32_t chapter_distance = -1;  // frames until the next chapter point; -1: none

  int32_t level = 0;  // of a B frame in the hierarchy of references
  bool intra_is_measured = false;
  // The input number of the reference that the sums come from, if there was only one.
  std::optional<int32_t> only_reference;
  TypeRequest suggestion = kRequestNone;  // of that analysis
  std::pmr::vector<MbCosts> mb_costs;     // of the blocks that are searched
  std::pmr::vector<double> mb_activity;   // or this, with intra-only rate control
  std::pmr::vector<uint16_t> mb_masking;
  double intra_mbs_share = 0;  // of the last analysis against the frame before

  // What the frame's pointers lead to. The second list has come with this frame, and is swapped for the one
  // to be sent once it is an IDR frame.
  UserDataList own_user_data;
  UserDataList own_idr_user_data;
  SrcAncillaryData own_ancillary;

  // Reasons for the producer to keep the slot: the frame is still going to be compared with later ones.
  int32_t pins = 0;
  // From the moment the queue has accepted the frame until the consumer gives it back. Guarded by the queue.
  bool in_use = false;

 private:
  AlignedVector<uint8_t> samples_;
};

}  // namespace h264out
