#pragma once

#include <cstdint>
#include <span>

#include "reader/parameter_set_reader.h"
#include "reader/stream_picture.h"

namespace h264out {

// Removes the emulation prevention bytes of a NAL unit. Appends its payload, without the header byte.
void unescape_nal_unit(std::span<const uint8_t> unit, std::pmr::vector<uint8_t>& rbsp);

// From slice.rbsp and slice.nal into the other members, up to the slice data. Every value is within the range
// of its syntax element. Returns the reason if it can't, else null.
const char* read_slice_header(StreamSlice& slice, ParameterSets& sets);

// What makes the slice one that can't be coded again, or null. Everything that a header tells.
const char* find_unsupported(const StreamSlice& slice);

// The second slice begins another picture than the first (clause 7.4.1.2.4).
bool begins_new_picture(const StreamSlice& last, const StreamSlice& next);

}  // namespace h264out
