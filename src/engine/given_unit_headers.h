#pragma once

#include <cstdint>
#include <memory_resource>
#include <span>

#include "reader/parameter_set_reader.h"
#include "reader/stream_picture.h"

namespace h264out {

// Reads the headers of an access unit that the host gives in place of a frame, and finds out whether its
// slices can become part of the stream. The access unit may bring parameter sets, but most pictures are
// written without them. So a decoder must be able to read the slices with the parameter sets of the stream.
class GivenUnitHeaders {
 public:
  // `params` are those of the stream, and must outlive this object.
  GivenUnitHeaders(const CodingParams& params, std::pmr::memory_resource* memory);

  // Takes the next NAL unit, which begins with its header byte, and returns what is wrong with it, or null.
  // Only parameter sets and slices are looked at.
  const char* take(std::span<const uint8_t> unit);

 private:
  const char* take_slice(std::span<const uint8_t> unit);

  const CodingParams& params_;
  ParameterSets stream_;
  ParameterSets
      given_;  // begins as a copy of `stream_`; what the access unit brings replaces sets with the same id
  StreamSlice slice_;
  StreamSlice slice_in_stream_;  // the same slice, read with the parameter sets of the stream
};

}  // namespace h264out
