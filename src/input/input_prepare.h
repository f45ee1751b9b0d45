#pragma once

#include <memory_resource>

#include "csc/csc.h"
#include "input/encode_request.h"
#include "input/queued_frame.h"
#include "runtime/thread_pool.h"
#include "settings/coding_params.h"

namespace h264out {

// Converts the host's pictures into the format in which they are coded, and fills the margins around them.
class InputPreparation {
 public:
  // `params`, `pool` and `memory` outlive it. Throws OutOfMemory.
  InputPreparation(const CodingParams& params, SharedThreadPool& pool, std::pmr::memory_resource* memory);

  // Sets the colours, range conversion and deinterlacing of the frames that follow.
  void update(const CodingParams& params);
  // Returns the CscMatrix of the coded pictures, by which frames in RGB or CIE XYZ are converted.
  uint32_t matrix() const { return colour_.matrix; }

  // Returns kInvalid for an unknown pixel format, and for a size or planes that do not fit it.
  CscResult prepare(const EncodeRequest& request, QueuedFrame& frame);

 private:
  CscFrame destination(const QueuedFrame& frame) const;

  const CodingParams& params_;
  CscContextPtr context_;
  CscOptions options_;
  CscColour colour_;  // of the coded pictures
  int32_t range_conversion_ = 0;
};

}  // namespace h264out
