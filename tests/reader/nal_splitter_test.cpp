/*
 * Splits byte streams into NAL units and compares them with units known beforehand. The splitter
 * is fed piece by piece and asked after each call whether a unit is complete; the last one has no
 * start code behind it and needs finish().
 */
#include "reader/nal_splitter.h"

#include <gtest/gtest.h>

#include <algorithm>

namespace h264out {
namespace {

using Bytes = std::vector<uint8_t>;

std::vector<Bytes> split(const Bytes& stream, size_t piece_size) {
  NalSplitter splitter(std::pmr::get_default_resource());
  std::vector<Bytes> units;
  const auto take = [&] { units.emplace_back(splitter.unit().begin(), splitter.unit().end()); };
  for (size_t begin = 0; begin < stream.size(); begin += piece_size) {
    std::span<const uint8_t> piece =
        std::span(stream).subspan(begin, std::min(piece_size, stream.size() - begin));
    while (!piece.empty()) {
      piece = piece.subspan(splitter.feed(piece));
      if (splitter.complete()) take();
    }
  }
  if (splitter.finish()) take();
  return units;
}

TEST(NalSplitter, FindsUnitsInPiecesOfAnySize) {
  // Bytes before the first start code, zeros behind a unit and empty units between start codes
  // must vanish. The 1, 0, 1 inside the first unit is no start code, and the escapes 0, 0, 3 stay.
  const Bytes stream = {9, 9, 1, 0, 0, 0, 1, 0x67, 1, 0, 1, 2, 0, 0, 0,    0, 0, 1, 0x68,
                        0, 0, 3, 1, 0, 0, 1, 0,    0, 1, 0, 0, 0, 1, 0x65, 0, 0, 3};
  const std::vector<Bytes> expected = {{0x67, 1, 0, 1, 2}, {0x68, 0, 0, 3, 1}, {0x65, 0, 0, 3}};
  for (size_t size = 1; size <= stream.size(); ++size) EXPECT_EQ(split(stream, size), expected) << size;
}

TEST(NalSplitter, DropsAUnitThatIsTooLarge) {
  NalSplitter splitter(std::pmr::get_default_resource());
  const Bytes start = {0, 0, 1, 0x65}, rest(NalSplitter::kMaxUnitSize + 100, 0xFF);
  splitter.feed(start);
  size_t taken = 0;
  while (taken < rest.size() && !splitter.too_long()) taken += splitter.feed(std::span(rest).subspan(taken));
  // The start code that follows must end the skipping: the unit left is the single byte 0x65, with
  // nothing of the large one.
  EXPECT_TRUE(splitter.too_long());
  splitter.feed(std::span(rest).subspan(taken));
  splitter.feed(start);
  EXPECT_TRUE(splitter.finish());
  EXPECT_EQ(splitter.unit().size(), 1u);
}

}  // namespace
}  // namespace h264out
