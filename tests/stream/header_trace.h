// What the independent decoder's header trace finds in a stream.
#pragma once

#include <cstdint>
#include <string>
#include <vector>

// The stream that h264enc makes with `options` of the clip that make_clip draws with the arguments `clip`.
std::string encode_clip(const std::string& clip, const std::string& options);

struct TracedUnit {
  // All values of a syntax element, in their order; the name is without indices.
  std::vector<int64_t> all(const std::string& name) const;
  bool has(const std::string& name) const { return !all(name).empty(); }
  int64_t operator[](const std::string& name) const { return all(name).at(0); }
  int count_of(int nal_unit_type) const;

  size_t size = 0;  // bytes
  std::vector<std::pair<std::string, int64_t>> elements;
};

// The access units in coding order. Throws if the decoder cannot read them all.
std::vector<TracedUnit> trace_headers(const std::string& stream);
