/*
 * Looks up the coding order of a run of B frames in one of two constant tables, chosen by
 * PyramidCoding, and returns a view into static storage that stays valid.
 */
#include "settings/b_frame_order.h"

#include <array>

namespace h264out {
namespace {

using Pattern = std::array<BFramePlace, kMostBFrames>;

// Both tables are indexed by the number of frames less 1. Their entries are {position, level}.
constexpr Pattern kPyramid[kMostBFrames] = {
    {{{0, 0}}},
    {{{0, 1}, {1, 0}}},
    {{{1, 1}, {0, 0}, {2, 0}}},
    {{{1, 1}, {0, 0}, {2, 0}, {3, 0}}},
    {{{1, 1}, {0, 0}, {3, 1}, {2, 0}, {4, 0}}},
    {{{1, 1}, {0, 0}, {4, 1}, {2, 0}, {3, 0}, {5, 0}}},
    {{{3, 2}, {1, 1}, {0, 0}, {2, 0}, {5, 1}, {4, 0}, {6, 0}}},
};
// Differs from kPyramid from five frames on: five have one reference here instead of two.
constexpr Pattern kFewReferences[kMostBFrames] = {
    kPyramid[0],
    kPyramid[1],
    kPyramid[2],
    kPyramid[3],
    {{{2, 1}, {0, 0}, {1, 0}, {3, 0}, {4, 0}}},
    {{{2, 1}, {0, 0}, {1, 0}, {3, 0}, {4, 0}, {5, 0}}},
    {{{2, 1}, {0, 0}, {1, 0}, {4, 1}, {3, 0}, {5, 0}, {6, 0}}},
};

}  // namespace

std::span<const BFramePlace> b_frame_order(const InternalSettings& settings, size_t frames) {
  // `frames` must be 1 to 7; 0 would wrap around. first() cuts off the zero filling of shorter
  // patterns.
  const Pattern& pattern = (settings.PyramidCoding != 0 ? kPyramid : kFewReferences)[frames - 1];
  return std::span(pattern).first(frames);
}

}  // namespace h264out
