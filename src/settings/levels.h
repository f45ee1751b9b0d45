#pragma once

#include <cstdint>
#include <span>

// Limits of ITU-T H.264, Tables. A level is named by its level_idc, level 1b by kLevel1b.
namespace h264out {

struct LevelLimitsRow {
  int32_t level_idc;
  int32_t MaxMBPS;
  int32_t MaxFS;
  int32_t MaxDpbMbs;
  int32_t MaxBR;  // in units of the profile's factor, as MaxCPB
  int32_t MaxCPB;
  int32_t MaxVmvR;  // upper end of the vertical vector range, whole samples
  int32_t MinCR;
  int32_t MaxMvsPer2Mb;
};

// Level 1b has no level_idc of its own: streams write 11 or 9 (A.3.1, A.3.2).
inline constexpr int32_t kLevel1b = 16;

// Answer of the searches below where no level is high enough.
inline constexpr int32_t kNoLevel = 100;

std::span<const LevelLimitsRow> level_rows();  // from the lowest level to the highest

// Positions in the tables, -1 for what is not in them. That of a profile is also the host's profile_id.
int32_t level_row_index(int32_t level_idc);
int32_t level_profile_index(int32_t profile_idc);
// These profiles are in the table, but hosts cannot choose them.
inline constexpr int32_t kExtendedProfileIndex = 2;
inline constexpr int32_t kHigh444ProfileIndex = 6;

// The profile_idc at a position; Main for one that is not in the table.
int32_t level_profile_idc(int32_t profile_index);

// A number that grows with the level, which level_idc does not: level 1b stands between 1 and 1.1. That of
// kNoLevel is above all.
constexpr int32_t level_order(int32_t level_idc) {
  return level_idc == kLevel1b ? 21 : 2 * level_idc;
}

// cpbBrVclFactor or cpbBrNalFactor (A.3.3) of the profile at a position; that of Main for one that is not in
// the table.
int32_t level_cpb_br_factor(bool vcl, int32_t profile_index);

// Sizes in macroblocks. Without `frame_only` each field has whole macroblock rows.
int32_t level_frame_width_mbs(int32_t width);
int32_t level_frame_height_mbs(int32_t height, bool frame_only);
int32_t level_frame_size_mbs(int32_t width, int32_t height, bool frame_only);
// The least MaxFS that also allows the frame's longer side (A.3.1), as far as any level does.
int32_t level_fs_for_sides(int32_t width, int32_t height, bool frame_only);

// Limits of a level; those of the highest one for a number that is not a level.
int32_t level_max_mbps(int32_t level_idc);
int32_t level_max_fs(int32_t level_idc);
int32_t level_max_dpb_mbs(int32_t level_idc);
int32_t level_max_vmv_range(int32_t level_idc);
int32_t level_max_bit_rate(bool vcl, int32_t profile_index, int32_t level_idc);  // bits per second
int32_t level_max_cpb(bool vcl, int32_t profile_index, int32_t level_idc);       // bits

// The lowest level that allows a value, or kNoLevel.
int32_t level_min_for_mbps(int64_t mbps);
int32_t level_min_for_fs(int64_t mbs);
int32_t level_min_for_dpb_mbs(int64_t mbs);
int32_t level_min_for_vmv_range(int64_t range);
int32_t level_min_for_bit_rate(bool vcl, int32_t profile_index, int64_t bit_rate);
int32_t level_min_for_cpb(bool vcl, int32_t profile_index, int64_t bits);

}  // namespace h264out
