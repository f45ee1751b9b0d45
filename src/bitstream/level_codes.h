#pragma once

#include <array>
#include <cstdint>

// The codes of single CAVLC levels: level_prefix with level_suffix (clause 9.2.2.1).
namespace h264out {

// What the code of a level depends on. The values 0 to 6 are suffixLength. If a block has fewer than three
// trailing ones, its first other level cannot be 1 or -1, so its codes begin with 2 and -2.
enum LevelState : uint8_t { kLongestSuffix = 6, kFromTwoShort, kFromTwoLong, kLevelStates };

struct LevelCode {
  uint32_t bits;
  uint8_t length;
  LevelState next;  // for the level that is sent after this one
};

constexpr LevelState first_level_state(int trailing_ones, int count) {
  if (trailing_ones == 3) return LevelState{};
  return count > 10 ? kFromTwoLong : kFromTwoShort;
}

constexpr LevelCode make_level_code(int level, LevelState state) {
  const bool from_two = state > kLongestSuffix;
  const int suffix_length = from_two ? state - kFromTwoShort : state;
  const int magnitude = level < 0 ? -level : level;
  const int code = 2 * (magnitude - 1 - from_two) + (level < 0);  // levelCode

  int next = suffix_length == 0 ? 1 : suffix_length;
  if (magnitude > 3 << (next - 1) && next < kLongestSuffix) ++next;
  const auto result = [next](int bits, int length) {
    return LevelCode{static_cast<uint32_t>(bits), static_cast<uint8_t>(length),
                     static_cast<LevelState>(next)};
  };

  const int prefix = code >> suffix_length;
  if (prefix < (suffix_length == 0 ? 14 : 15)) {
    const int suffix = code & ((1 << suffix_length) - 1);
    return result(1 << suffix_length | suffix, prefix + 1 + suffix_length);
  }
  // A prefix of 14 has four bits behind it if there would be none.
  if (suffix_length == 0 && code < 30) return result(1 << 4 | (code - 14), 14 + 1 + 4);
  // From 15 on, each prefix has one bit more than the one before, and codes twice as many levels.
  int rest = code - (suffix_length == 0 ? 30 : 15 << suffix_length);
  int suffix_bits = 12;
  while (rest >= 1 << suffix_bits) rest -= 1 << suffix_bits++;
  return result((1 << suffix_bits) + rest, suffix_bits + 3 + 1 + suffix_bits);
}

// The codes of small levels, which are nearly all that there are, by state and level + kMaxSmallLevel.
inline constexpr int kMaxSmallLevel = 63;

struct SmallLevelCode {
  uint16_t bits;
  uint8_t length;
  LevelState next;
};
// A place more than there are levels makes the length of a row a power of two.
inline constexpr auto kSmallLevelCodes = [] {
  std::array<std::array<SmallLevelCode, 2 * kMaxSmallLevel + 2>, kLevelStates> codes = {};
  for (int state = 0; state < kLevelStates; ++state)
    for (int level = -kMaxSmallLevel; level <= kMaxSmallLevel; ++level) {
      const int least = state > kLongestSuffix ? 2 : 1;
      if (-least < level && level < least) continue;  // is not sent
      const LevelCode code = make_level_code(level, static_cast<LevelState>(state));
      codes[state][level + kMaxSmallLevel] = {static_cast<uint16_t>(code.bits), code.length, code.next};
    }
  return codes;
}();

}  // namespace h264out
