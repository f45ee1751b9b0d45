#pragma once

#include <array>
#include <cstdint>
#include <cstring>
#include <span>

#include "h264/mb_info.h"

// Records of motion that searches and decisions share.
namespace h264out {

// Larger than any cost, and small enough for sums of a few.
inline constexpr uint32_t kNoCost = 0xFFFFFFF;

// A partition of a macroblock, in 8x8 quadrants.
struct Part {
  int x8, y8, width8, height8;

  int quadrant() const { return x8 + 2 * y8; }  // its first one
  int at() const { return 8 * x8 + 128 * y8; }  // its first sample in a 16x16 block
  int quadrants() const { return width8 * height8; }
  // Its quadrants. Those of a smaller part are repeated, since a loop of fixed length has no branch to
  // mispredict.
  std::array<int, 4> corners() const {
    const int first = quadrant(), right = width8 - 1, down = 2 * height8 - 2;
    return {first, first + right, first + down, first + right + down};
  }
  bool is_whole() const { return quadrants() == 4; }
  int size_class() const { return 4 - width8 - height8; }  // 0 16x16, 1 16x8 and 8x16, 2 8x8
};
inline constexpr Part kWholeMb = {0, 0, 2, 2};

inline std::span<const Part> parts_of(PartShape shape) {
  static constexpr Part kParts[] = {kWholeMb,     {0, 0, 2, 1}, {0, 1, 2, 1}, {0, 0, 1, 2}, {1, 0, 1, 2},
                                    {0, 0, 1, 1}, {1, 0, 1, 1}, {0, 1, 1, 1}, {1, 1, 1, 1}};
  static constexpr uint8_t kFirst[5] = {0, 1, 3, 5, 9};
  return {kParts + kFirst[shape], kParts + kFirst[shape + 1]};
}

// Motion of the four 8x8 quadrants, by list. Where a list is not used, its reference is -1 and its vector 0.
struct Motion {
  MotionVector mv[2][4];
  int8_t ref[2][4];

  void set(int list, const Part& part, MotionVector vector, int reference) {
    for (const int q : part.corners()) {
      mv[list][q] = vector;
      ref[list][q] = static_cast<int8_t>(reference);
    }
  }
  bool uniform() const {
    // All quadrants are equal if each equals the next one.
    const auto same = [](const auto& list) { return std::memcmp(list, list + 1, 3 * sizeof(list[0])) == 0; };
    return same(mv[0]) && same(mv[1]) && same(ref[0]) && same(ref[1]);
  }
};

struct InterCandidate {
  Motion motion;
  MotionVector predictor[2][4];  // in the first quadrant of each partition
  PartShape shape;
  bool derived = false;  // the motion of a skipped or direct macroblock
};

// Motion of a block beside a partition, as the current macroblock sees it.
struct NeighbourMotion {
  MotionVector mv{};
  int8_t ref = -1;
  bool available = false;
};

// Where a list predicts a partition from, and how well. The reference is -1 if there is no match.
struct Match {
  MotionVector vector{};  // whole samples until it is refined, then quarter samples
  int ref = -1;
  uint32_t distortion = kNoCost;
  uint32_t vector_cost = 0;  // with that of the reference

  uint32_t cost() const { return distortion + vector_cost; }
};

// What the search for the macroblock as a whole leaves for its partitions in a list: the lowest SAD that each
// part has had, and in which reference.
struct PartRecords {
  struct Record {
    int16_t ref;
    uint16_t sad;
  };
  uint16_t whole_sad;
  Record part[8];  // 8x8 quadrants in raster order, left and right half, upper and lower half
};

// Whole-sample vectors to begin a search with. Each search puts its predictor in the first place.
struct SearchCandidates {
  MotionVector vector[8];
  int count = 0;
};

}  // namespace h264out
