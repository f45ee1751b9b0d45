#pragma once

#include <cstdint>
#include <memory_resource>
#include <span>

#include "reader/parameter_set_reader.h"
#include "reader/stream_picture.h"

namespace h264out {

// Reads the headers of an access unit that the host gives in place of a frame, and finds out whether its
// slices can become part of the stream. The access unit may bring parameter sets, but most pictures are
// written without them. A decoder must then get the same samples with the parameter sets of the stream.
class GivenUnitHeaders {
 public:
  // `params` are those of the stream, and must outlive this object. `sets_stay` means that the access unit is
  // written with its own parameter sets, and that the next picture brings the stream's again.
  GivenUnitHeaders(const CodingParams& params, bool sets_stay, std::pmr::memory_resource* memory);

  // Takes the next NAL unit, which begins with its header byte, and returns what is wrong with it, or null.
  // Only parameter sets and slices are looked at.
  const char* take(std::span<const uint8_t> unit);

 private:
  const char* take_slice(std::span<const uint8_t> unit);

  const CodingParams& params_;
  const bool sets_stay_;
  ParameterSets stream_;
  ParameterSets given_;  // those of `stream_`, but for the sets that the access unit has replaced
  StreamSlice slice_;
  StreamSlice slice_in_stream_;  // the same slice, read with the parameter sets of the stream
};

}  // namespace h264out
