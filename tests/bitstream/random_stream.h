#pragma once

#include <cstdint>
#include <ostream>
#include <vector>

#include "h264/chroma_format.h"

namespace h264out::test {

// What a random stream is about. Everything else is drawn from the seed: reference structure, marking, lists,
// weights, slices and their types, filter modes, parameter sets, and of course the macroblocks.
struct StreamOptions {
  const char* name = "";
  bool cabac = false;
  enum Pictures { kFrames, kFramesAndFields, kMbaffAndFields } pictures = kFrames;
  bool b_slices = false;
  bool temporal_direct = false;  // then the lists of a picture are the same in all slices
  int profile_idc = 100;
  int chroma_format = kChroma420;
  int depth = 8;

  friend void PrintTo(const StreamOptions& options, std::ostream* out) { *out << options.name; }
};

inline constexpr StreamOptions kStreamKinds[] = {
    {.name = "Baseline", .profile_idc = 66},
    {.name = "Frames", .cabac = true, .b_slices = true},
    {.name = "FramesTemporal", .b_slices = true, .temporal_direct = true},
    {.name = "Fields", .pictures = StreamOptions::kFramesAndFields, .b_slices = true},
    {.name = "FieldsTemporal",
     .cabac = true,
     .pictures = StreamOptions::kFramesAndFields,
     .b_slices = true,
     .temporal_direct = true},
    {.name = "Mbaff", .cabac = true, .pictures = StreamOptions::kMbaffAndFields, .b_slices = true},
    {.name = "MbaffTemporal",
     .pictures = StreamOptions::kMbaffAndFields,
     .b_slices = true,
     .temporal_direct = true},
    {.name = "High422",
     .cabac = true,
     .pictures = StreamOptions::kMbaffAndFields,
     .b_slices = true,
     .profile_idc = 122,
     .chroma_format = kChroma422,
     .depth = 10},
    {.name = "High10", .b_slices = true, .profile_idc = 110, .depth = 9},
};

// An H.264 byte stream of small pictures that every decoder takes.
std::vector<uint8_t> random_stream(const StreamOptions& options, uint32_t seed);

// Several of them in one: a decoder takes longer to start than to read a stream.
std::vector<uint8_t> random_streams(const StreamOptions& options, uint32_t first_seed, uint32_t last_seed);

}  // namespace h264out::test
