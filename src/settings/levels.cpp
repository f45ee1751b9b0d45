/*
 * Holds the level limits of H.264 Annex A and answers questions about them in both directions:
 * what a given level allows, and which level is the lowest to allow a given amount. Bit rates and
 * buffer sizes are stored in units that depend on the profile, so those queries also take a
 * profile index from level_profile_index() and multiply by its factor. Unknown levels and profiles
 * fall back to a row instead of failing.
 */
#include "settings/levels.h"

#include <algorithm>
#include <iterator>

#include "settings/internal_settings.h"

namespace h264out {
namespace {

constexpr int32_t kUnlimited = 0x0FFFFFFF;

// Rows must stay in ascending order: searches return the first that fits, and the last one serves
// as the highest level. MaxBR and MaxCPB are multiplied by a profile factor, so level 30 in
// Baseline allows 10000 * 1200 = 12000000 bits a second for NAL.
constexpr LevelLimitsRow kLevels[] = {
    {10, 1485, 99, 396, 64, 175, 63, 2, kUnlimited},
    {kLevel1b, 1485, 99, 396, 128, 350, 63, 2, kUnlimited},
    {11, 3000, 396, 900, 192, 500, 127, 2, kUnlimited},
    {12, 6000, 396, 2376, 384, 1000, 127, 2, kUnlimited},
    {13, 11880, 396, 2376, 768, 2000, 127, 2, kUnlimited},
    {20, 11880, 396, 2376, 2000, 2000, 127, 2, kUnlimited},
    {21, 19800, 792, 4752, 4000, 4000, 255, 2, kUnlimited},
    {22, 20250, 1620, 8100, 4000, 4000, 255, 2, kUnlimited},
    {30, 40500, 1620, 8100, 10000, 10000, 255, 2, 32},
    {31, 108000, 3600, 18000, 14000, 14000, 511, 4, 16},
    {32, 216000, 5120, 20480, 20000, 20000, 511, 4, 16},
    {40, 245760, 8192, 32768, 20000, 25000, 511, 4, 16},
    {41, 245760, 8192, 32768, 50000, 62500, 511, 2, 16},
    {42, 522240, 8704, 34816, 50000, 62500, 511, 2, 16},
    {50, 589824, 22080, 110400, 135000, 135000, 511, 2, 16},
    {51, 983040, 36864, 184320, 240000, 240000, 511, 2, 16},
    {52, 2073600, 36864, 184320, 240000, 240000, 511, 2, 16},
};

struct ProfileFactors {
  int32_t profile_idc, vcl, nal;
};

// The position is the profile index handed to callers, and profile() falls back to position 1,
// Main, so reordering changes results.
constexpr ProfileFactors kProfiles[] = {
    {kProfileBaseline, 1000, 1200}, {kProfileMain, 1000, 1200},   {kProfileExtended, 1000, 1200},
    {kProfileHigh, 1250, 1500},     {kProfileHigh10, 3000, 3600}, {kProfileHigh422, 4000, 4800},
    {kProfileHigh444, 4000, 4800},
};

// A level without a row is treated as the highest one, which gives the widest limits.
const LevelLimitsRow& row(int32_t level_idc) {
  const int32_t index = level_row_index(level_idc);
  return index < 0 ? *std::rbegin(kLevels) : kLevels[index];
}

const ProfileFactors& profile(int32_t index) {
  const bool known = index >= 0 && index < static_cast<int32_t>(std::size(kProfiles));
  return kProfiles[known ? index : 1];
}

// The 64-bit factor keeps the product from overflowing. With a factor of 1200, 5000000 bits a
// second exceed the 4800000 of levels 21 and 22, so the answer is 30. If even the last row is too
// small, the result is kNoLevel, whereas choose_level() settles for the highest level.
int32_t lowest_level(int32_t LevelLimitsRow::*limit, int64_t value, int64_t factor = 1) {
  for (const LevelLimitsRow& level : kLevels) {
    if (value <= level.*limit * factor) return level.level_idc;
  }
  return kNoLevel;
}

}  // namespace

std::span<const LevelLimitsRow> level_rows() {
  return kLevels;
}

int32_t level_row_index(int32_t level_idc) {
  const auto found = std::ranges::find(kLevels, level_idc, &LevelLimitsRow::level_idc);
  return found == std::end(kLevels) ? -1 : static_cast<int32_t>(found - kLevels);
}

int32_t level_profile_index(int32_t profile_idc) {
  const auto found = std::ranges::find(kProfiles, profile_idc, &ProfileFactors::profile_idc);
  return found == std::end(kProfiles) ? -1 : static_cast<int32_t>(found - kProfiles);
}

int32_t level_profile_idc(int32_t profile_index) {
  return profile(profile_index).profile_idc;
}

int32_t level_cpb_br_factor(bool vcl, int32_t profile_index) {
  return vcl ? profile(profile_index).vcl : profile(profile_index).nal;
}

int32_t level_frame_width_mbs(int32_t width) {
  return static_cast<int32_t>((int64_t{width} + 15) / 16);
}

int32_t level_frame_height_mbs(int32_t height, bool frame_only) {
  // Each field is rounded up to whole rows by itself: a height of 720 has 45 rows as frames, but 2
  // * 23 = 46 as two fields of 360 lines.
  return frame_only ? level_frame_width_mbs(height) : 2 * level_frame_width_mbs(height / 2);
}

int32_t level_frame_size_mbs(int32_t width, int32_t height, bool frame_only) {
  const int64_t size = int64_t{level_frame_width_mbs(width)} * level_frame_height_mbs(height, frame_only);
  return static_cast<int32_t>(std::clamp<int64_t>(size, INT32_MIN, INT32_MAX));
}

int32_t level_fs_for_sides(int32_t width, int32_t height, bool frame_only) {
  const int64_t side = std::max(level_frame_width_mbs(width), level_frame_height_mbs(height, frame_only));
  // Turns the rule that a side squared may be at most 8 * MaxFS into a frame size, rounded up. A
  // side of 1920 samples is 120 macroblocks and needs 14400 / 8 = 1800, which rules out level 30
  // with its 1620, however few rows there are.
  return static_cast<int32_t>(std::min<int64_t>((side * side + 7) / 8, level_rows().back().MaxFS));
}

int32_t level_max_mbps(int32_t level_idc) {
  return row(level_idc).MaxMBPS;
}

int32_t level_max_fs(int32_t level_idc) {
  return row(level_idc).MaxFS;
}

int32_t level_max_dpb_mbs(int32_t level_idc) {
  return row(level_idc).MaxDpbMbs;
}

int32_t level_max_vmv_range(int32_t level_idc) {
  return row(level_idc).MaxVmvR;
}

int32_t level_max_bit_rate(bool vcl, int32_t profile_index, int32_t level_idc) {
  // The largest product, 240000 * 4800 = 1152000000, still fits 32 bits; larger table values or
  // factors would have to be checked against that.
  return row(level_idc).MaxBR * level_cpb_br_factor(vcl, profile_index);
}

int32_t level_max_cpb(bool vcl, int32_t profile_index, int32_t level_idc) {
  return row(level_idc).MaxCPB * level_cpb_br_factor(vcl, profile_index);
}

int32_t level_min_for_mbps(int64_t mbps) {
  return lowest_level(&LevelLimitsRow::MaxMBPS, mbps);
}

int32_t level_min_for_fs(int64_t mbs) {
  return lowest_level(&LevelLimitsRow::MaxFS, mbs);
}

int32_t level_min_for_dpb_mbs(int64_t mbs) {
  return lowest_level(&LevelLimitsRow::MaxDpbMbs, mbs);
}

int32_t level_min_for_vmv_range(int64_t range) {
  return lowest_level(&LevelLimitsRow::MaxVmvR, range);
}

int32_t level_min_for_bit_rate(bool vcl, int32_t profile_index, int64_t bit_rate) {
  return lowest_level(&LevelLimitsRow::MaxBR, bit_rate, level_cpb_br_factor(vcl, profile_index));
}

int32_t level_min_for_cpb(bool vcl, int32_t profile_index, int64_t bits) {
  return lowest_level(&LevelLimitsRow::MaxCPB, bits, level_cpb_br_factor(vcl, profile_index));
}

}  // namespace h264out
