// What the independent decoder's header trace finds in a stream.
#pragma once

#include <cstdint>
#include <string>
#include <vector>

// Syntax elements in their order. A name without indices stands for all of them.
struct TracedElements {
  std::vector<int64_t> all(const std::string& name) const;
  bool has(const std::string& name) const { return !all(name).empty(); }
  // The first of that name.
  int64_t operator[](const std::string& name) const { return all(name).at(0); }
  int64_t operator()(const std::string& name, int64_t absent = 0) const {
    return has(name) ? (*this)[name] : absent;
  }

  std::vector<std::pair<std::string, int64_t>> elements;
};

struct TracedUnit : TracedElements {
  int count_of(int nal_unit_type) const;

  size_t size = 0;       // bytes
  TracedElements slice;  // the header of the first one
};

// The access units in coding order. Throws if the decoder cannot read them all.
std::vector<TracedUnit> trace_units(const std::string& stream);

// The headers with a title like "Sequence Parameter Set", as far as the decoder reads: the stream needs no
// pictures.
std::vector<TracedElements> trace_headers(const std::string& stream, const std::string& title);
