#pragma once

#include <cstdint>
#include <span>

#include "reader/parameter_set_reader.h"
#include "reader/stream_picture.h"

namespace h264out {

// Removes the emulation prevention bytes of a NAL unit. Appends its payload, without the header byte.
void unescape_nal_unit(std::span<const uint8_t> unit, std::pmr::vector<uint8_t>& rbsp);

// Reads slice.rbsp up to the slice data, and fills the other members. slice.nal must be there. Afterwards,
// every value is within the range of its syntax element. Returns what is wrong with the header, or null.
const char* read_slice_header(StreamSlice& slice, ParameterSets& sets);

// Returns why the slice can't be coded again, as far as its header shows it, or null.
const char* find_unsupported(const StreamSlice& slice);

// Whether `next` belongs to another picture than `last` (clause 7.4.1.2.4).
bool begins_new_picture(const StreamSlice& last, const StreamSlice& next);

}  // namespace h264out
