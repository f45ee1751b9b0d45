#pragma once

#include <cstdint>
#include <memory_resource>
#include <span>

#include "reader/parameter_set_reader.h"
#include "reader/stream_picture.h"

namespace h264out {

// Reads the headers of an access unit that the host gives in place of a frame, and tells whether the stream
// can have its slices. The unit may bring parameter sets or not: most pictures are written without them, so
// those of the stream must do.
class GivenUnitHeaders {
 public:
  // `params` are those of the stream, and outlive this.
  GivenUnitHeaders(const CodingParams& params, std::pmr::memory_resource* memory);

  // Takes the next NAL unit, from its header byte on; all but parameter sets and slices pass. Returns null,
  // or what is wrong with the unit.
  const char* take(std::span<const uint8_t> unit);

 private:
  const char* take_slice(std::span<const uint8_t> unit);

  const CodingParams& params_;
  ParameterSets stream_;
  ParameterSets given_;  // those of the stream, and in their places those that the unit has brought
  StreamSlice slice_;
  StreamSlice slice_in_stream_;  // as a decoder reads it that only has the stream's sets
};

}  // namespace h264out
