// A stream read back down to its macroblocks.
#pragma once

#include <string>
#include <vector>

#include "bitstream/header_parser.h"
#include "bitstream/slice_parser.h"

namespace h264out::test {

// A frame or a field.
struct ParsedPicture {
  SliceType type = kSliceI;
  bool reference = false;
  bool mbaff = false;
  int width = 0;           // in macroblocks
  int qp = 0;              // of the first slice
  size_t max_mb_bits = 0;  // that the levels allow (A.3.1)
  size_t bytes = 0;        // of the slices
  std::vector<SliceHeaderFields> slices = {};
  std::vector<ParsedMb> mbs = {};  // by address

  int row_of(int address) const { return mbaff ? address / 2 / width * 2 + address % 2 : address / width; }
};

// The pictures in coding order. Throws std::runtime_error where a slice breaks the syntax or the range of a
// value.
std::vector<ParsedPicture> parse_stream(const std::string& stream);

}  // namespace h264out::test
