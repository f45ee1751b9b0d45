// Intra modes may only predict from neighbours in the slice. What else they would read belongs to somebody.
#include <gtest/gtest.h>

#include <algorithm>
#include <cstring>

#include "reader/picture_reader.h"
#include "settings/scaling_lists.h"
#include "write_back.h"

namespace h264out::test {
namespace {

// The values index kModes here and the columns of modes in kPlaces, so all three must keep the
// same order.
enum Kind { kBlocks, kWhole, kChroma };
constexpr int kModes[] = {9, 4, 4};
// Four macroblocks in two rows of two are enough for each case: 0 has no neighbour, 1 only the
// left one, 2 has 0 above it, and 3 has left, above and corner.
constexpr int32_t kWidth = 2, kMbs = 4;

// A macroblock that is predicted by DC and has no levels.
MbInfo plain_macroblock(int32_t address, int32_t first_mb, uint32_t slice) {
  // The address decides which neighbours count. One before first_mb belongs to another slice and
  // gives -1, as does one beyond the edge of the picture. With first_mb 1, macroblock 3 keeps 2 on
  // its left and 1 above; with first_mb 3 it has neither.
  MbInfo mb;
  std::memset(&mb, 0, sizeof(mb));
  std::ranges::fill(mb.intra_mode, 2);
  std::ranges::fill(mb.intra_mode_pred, 2);
  for (auto& list : mb.ref_idx) std::ranges::fill(list, -1);
  mb.flags = kMbINxN | slice << kMbSliceShift;
  mb.qp = 26;
  mb.mb_a = address % kWidth > 0 && address - 1 >= first_mb ? address - 1 : -1;
  mb.mb_b = address - kWidth >= first_mb ? address - kWidth : -1;
  return mb;
}

// Expects a macroblock fresh from plain_macroblock(): the exclusive or swaps the two type flags
// only because kMbINxN is set and kMbI16x16 is not. A whole macroblock carries its mode in
// mb_type, where 1 to 4 stand for modes 0 to 3 without coded levels. For kBlocks just the first
// block changes, as its neighbours all lie outside the macroblock.
void set_mode(MbInfo& mb, Kind kind, int mode) {
  if (kind == kBlocks) mb.intra_mode[0] = static_cast<uint8_t>(mode);
  if (kind == kChroma) mb.chroma_pred_mode = static_cast<uint8_t>(mode);
  if (kind != kWhole) return;
  mb.flags ^= kMbINxN | kMbI16x16;
  mb.mb_type = static_cast<uint8_t>(1 + mode);
}

// Writes a picture of two rows in which a macroblock has this mode, and returns whether it can be read.
bool is_accepted(const std::vector<int32_t>& slices, int32_t address, Kind kind, int mode) {
  const auto seq = std::make_shared<SeqParams>();
  seq->profile_idc = 100;
  seq->pic_width_in_mbs_minus1 = seq->pic_height_in_map_units_minus1 = 1;
  seq->scaling = flat_scaling_matrix();
  const auto pic = std::make_shared<PicParams>();
  std::vector<MbInfo> mbs;
  std::vector<MbParts> parts(kMbs);
  std::vector<MbLevels> levels(kMbs);
  StreamPicture picture{.slices = std::pmr::vector<StreamSlice>()};
  picture.width = kWidth;
  for (size_t i = 0; i < slices.size(); ++i) {
    StreamSlice& slice =
        picture.slices.emplace_back(StreamSlice{.nal = {.ref_idc = 1, .type = kNalIdrSlice}, .rbsp = {}});
    slice.seq = seq;
    slice.pic = pic;
    slice.header.slice_type = kSliceI;
    slice.first_mb = slices[i];
    slice.header.first_mb_in_slice = static_cast<uint32_t>(slice.first_mb);
    // A slice ends where the next one begins, and the last at the end of the picture. So the
    // starts must rise from 0, or mbs would not be in the order of addresses.
    slice.end_mb = i + 1 < slices.size() ? slices[i + 1] : kMbs;
    slice.qp = 26;
    for (int32_t mb = slice.first_mb; mb < slice.end_mb; ++mb)
      mbs.push_back(plain_macroblock(mb, slice.first_mb, static_cast<uint32_t>(i)));
  }
  set_mode(mbs[static_cast<size_t>(address)], kind, mode);
  picture.mbs = mbs;
  picture.parts = parts;
  picture.levels = levels;
  PictureWriter writer(false);
  writer.write(picture);

  PictureReader reader(std::pmr::get_default_resource());
  bool good = true;
  // One refused unit makes the result false for good, and the units after it are still fed. The
  // picture must then be complete exactly if nothing was refused.
  for_each_unit(writer.stream(),
                [&](std::span<const uint8_t> unit) { good &= reader.take(unit) == nullptr; });
  EXPECT_EQ(reader.complete() != nullptr, good);
  return good;
}

TEST(IntraModes, NeedTheirNeighbours) {
  const struct {
    const char* name;
    std::vector<int32_t> slices;  // by first macroblock
    int32_t address;
    // Bit n stands for mode n. 0b100000110 allows the block modes 1, 2 and 8, which are
    // horizontal, DC and horizontal-up and need no more than the left side. Chroma numbers its
    // modes differently: DC is 0 there but 2 for whole macroblocks.
    uint32_t modes[3];  // that are possible there, as bits
  } kPlaces[] = {
      {"none", {0}, 0, {0b000000100, 0b0100, 0b0001}},
      {"left", {0}, 1, {0b100000110, 0b0110, 0b0011}},
      {"above", {0}, 2, {0b010001101, 0b0101, 0b0101}},
      {"all", {0}, 3, {0b111111111, 0b1111, 0b1111}},
      {"all but the corner", {0, 1}, 3, {0b110001111, 0b0111, 0b0111}},
      {"none of the slice", {0, 3}, 3, {0b000000100, 0b0100, 0b0001}},
  };
  for (const auto& place : kPlaces)
    for (const Kind kind : {kBlocks, kWhole, kChroma})
      for (int mode = 0; mode < kModes[kind]; ++mode)
        EXPECT_EQ(is_accepted(place.slices, place.address, kind, mode), (place.modes[kind] >> mode & 1) != 0)
            << place.name << ", kind " << kind << ", mode " << mode;
}

}  // namespace
}  // namespace h264out::test
