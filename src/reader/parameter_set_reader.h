#pragma once

#include <cstdint>
#include <memory>
#include <memory_resource>
#include <span>
#include <vector>

#include "settings/coding_params.h"

// Parameter sets of a coded stream. Functions that can fail return the reason, and null where all is well.
namespace h264out {

// These read the payload of a NAL unit. Afterwards, every value is within the range of its syntax element.
const char* read_seq_params(std::span<const uint8_t> rbsp, SeqParams& seq);
// The scaling matrix becomes complete by fall-back rules A and B (Table 7-2). `seq` is the set that this one
// refers to.
const char* read_pic_params(std::span<const uint8_t> rbsp, const SeqParams& seq, PicParams& pic);

struct TickRate {
  uint32_t num_units_in_tick;  // for the time of a field
  uint32_t time_scale;
};
// The timing of the VUI. Where it has none, the height of the picture decides between 50 and 59.94 fields a
// second.
TickRate timing_of(const SeqParams& seq);
// Frames a second, or `otherwise` for a stream without VUI.
double frame_rate_of(const SeqParams& seq, double otherwise);
// The most frames that are coded before another one and shown after it.
int32_t reordered_frames(const SeqParams& seq);
// Returns false if that is only inferred, and mostly far too much.
bool tells_reordering(const SeqParams& seq);

// The sets that a stream has sent so far. Sets that a picture was started with live on as long as it points
// to them.
class ParameterSets {
 public:
  explicit ParameterSets(std::pmr::memory_resource* memory) : memory_(memory) {}

  const char* take_seq_params(std::span<const uint8_t> rbsp);
  const char* take_pic_params(std::span<const uint8_t> rbsp);

  struct Pair {
    std::shared_ptr<const SeqParams> seq;
    std::shared_ptr<const PicParams> pic;
  };
  const char* find(uint32_t pic_parameter_set_id, Pair& found);

 private:
  // How a picture parameter set reads depends on its sequence parameter set, which may come later. So it is
  // kept as it came, and read when it is used.
  struct PicSlot {
    std::shared_ptr<const std::pmr::vector<uint8_t>> rbsp;
    Pair read;
  };

  std::pmr::memory_resource* const memory_;
  SeqParams read_;  // the set that was read last: most are repetitions, for which no memory need be allocated
  std::shared_ptr<const SeqParams> seq_[32];
  PicSlot pic_[256];
};

}  // namespace h264out
