/*
 * Builds a picture with random samples, macroblocks, motion and QPs, and hands it to the loop
 * filter as a DeblockJob. The constructor sets the parameters, fills the planes and their
 * geometry, adds the macroblocks in order of address and then links everything to the
 * EncoderPicture. The same kind and seed give the same picture, which lets a test filter equal
 * copies in different ways. The picture points to members of its own object, so the object must
 * stay where it is while the picture is used.
 */
#pragma once

#include <algorithm>
#include <memory>
#include <random>
#include <vector>

#include "deblock/deblock.h"

namespace h264out::deblock_test {

struct PictureKind {
  int columns = 11, rows = 4;  // macroblocks
  int chroma_format = kChroma420;
  int depth[2] = {8, 8};  // luma, chroma
  bool field = false;
  bool mbaff = false;
  int deblock_mode = 0;
  int lowest_qp = 0;
};

// A reconstructed B picture in three slices, with macroblocks of every kind, ready for the loop filter.
template <class Pixel>
class RandomPicture {
 public:
  static constexpr int kMargin = 16;

  RandomPicture(const PictureKind& picture_kind, uint32_t seed) : kind(picture_kind), random_(seed) {
    params_->settings.DeblockMode = kind.deblock_mode;
    params_->settings.BitDepthLuma = kind.depth[0];
    params_->settings.BitDepthChroma = kind.depth[1];
    params_->seq.bit_depth_luma_minus8 = static_cast<uint8_t>(kind.depth[0] - 8);
    params_->seq.bit_depth_chroma_minus8 = static_cast<uint8_t>(kind.depth[1] - 8);
    params_->seq.chroma_format_idc = kind.chroma_format;
    params_->seq.mb_adaptive_frame_field_flag = kind.mbaff;
    params_->mb_map.aligned_width = kind.columns;
    for (int c = 0; c < planes(); ++c) fill_plane(c);
    for (int address = 0; address < kind.columns * kind.rows; ++address) add_macroblock(address);
    for (SliceInfo& slice : slices) {
      slice.alpha_offset = static_cast<int8_t>(2 * between(-6, 6));
      slice.beta_offset = static_cast<int8_t>(2 * between(-6, 6));
    }
    // The lists name the same pictures in another order, and one of them twice.
    for (int i = 0; i < 3; ++i) references_[i].id = static_cast<uint16_t>(1 + 3 * i);
    DpbPicture *a = &references_[0], *b = &references_[1], *c = &references_[2];
    // The three sets are equal, so a test may look up a reference in set 0 whatever the list_set
    // of the macroblock. Picture a has indices 0 and 2 in list 0 and index 1 in list 1.
    std::fill_n(picture.refs, 3, RefLists{.count = {3, 3}, .list = {{a, b, a}, {b, a, c}}});
    recon_.planes = {origin(0), origin(1), origin(2)};
    recon_.motion = motion.data();
    picture.params = params_;
    picture.source = &source_;
    picture.recon = &recon_;
    picture.type = kPictureB;
    picture.flags = kPicReference | (kind.field ? kPicTopField : kPicFrame);
  }

  DeblockJob job() const { return {&picture, slices, mbs, filter}; }

  int planes() const { return kind.chroma_format == kChroma400 ? 1 : 3; }
  int mb_width(int c) const { return c == 0 || kind.chroma_format == kChroma444 ? 16 : 8; }
  int mb_height(int c) const { return c == 0 || kind.chroma_format != kChroma420 ? 16 : 8; }
  // `y` counts lines of the frame.
  Pixel& sample(int c, int x, int y) { return origin(c)[y * geometry(c).stride + x]; }

  const PictureKind kind;
  EncoderPicture picture;
  SliceInfo slices[3];
  std::vector<MbInfo> mbs;
  std::vector<MbMotion> motion;
  std::vector<MbFilterInfo> filter;
  std::vector<Pixel> samples[3];

 private:
  int between(int low, int high) { return low + static_cast<int>(random_() % (high - low + 1)); }
  // Both chroma planes share one geometry; filling the second sets the same values again.
  PlaneGeometry& geometry(int c) { return c == 0 ? params_->luma : params_->chroma; }
  // Two margins of lines lie above the first sample and one margin of columns to its left. With 11
  // columns the luma stride is 176 + 32 = 208, and the origin is at 32 * 208 + 16 = 6672. A plane
  // that doesn't exist gives null.
  Pixel* origin(int c) {
    return c < planes() ? samples[c].data() + 2 * kMargin * geometry(c).stride + kMargin : nullptr;
  }

  // Fills a plane so smoothly that many lines are filtered, and sometimes at an end of the range.
  void fill_plane(int c) {
    PlaneGeometry& plane = geometry(c);
    plane.aligned_width = kind.columns * mb_width(c);
    // A field picture holds the lines of both fields, so its planes are twice as high as its
    // macroblock rows.
    plane.aligned_height = kind.rows * mb_height(c) << kind.field;
    plane.margin = kMargin;
    plane.stride = plane.aligned_width + 2 * kMargin;
    samples[c].resize(plane.stride * (plane.aligned_height + 4 * kMargin));
    // For 8 bits the base is 0, 127 or 255 and the spread 2 to 15. Around 0 and 255 the clamp
    // holds about half the samples at the limit.
    const int max = (1 << kind.depth[c != 0]) - 1, base = between(0, 2) * max / 2,
              spread = between(2, max / 16);
    for (Pixel& sample : samples[c])
      sample = static_cast<Pixel>(std::clamp(base + between(-spread, spread), 0, max));
  }

  void add_macroblock(int address) {
    const int cell = address >> kind.mbaff, bottom = kind.mbaff && address % 2;
    // The bottom macroblock of a pair copies the choice of the top one, which must be the last in
    // mbs. Macroblocks therefore have to be added in order of address.
    const bool field_pair = kind.mbaff && (bottom ? (mbs.back().flags & kMbField) != 0 : between(0, 1));
    const bool intra = between(0, 5) == 0, large_transform = between(0, 1);
    MbInfo& mb = mbs.emplace_back();
    // The slice number is the third of the picture that the cell lies in. With 44 cells, cell 14
    // gives 42 / 44 = 0 and cell 15 gives 45 / 44 = 1. Both macroblocks of an MBAFF pair have the
    // same cell, so a slice never splits a pair.
    mb.flags = (intra ? kMbINxN : kMbInter8x8) | (kind.field || field_pair ? kMbField : 0u) |
               (large_transform ? kMbTransform8x8 : 0u) |
               3 * cell / (kind.columns * kind.rows >> kind.mbaff) << kMbSliceShift;
    const uint32_t blocks = random_() & random_() & (between(0, 2) ? 0xffff : 0);
    // A large transform marks its four blocks together. The mask keeps bits 0, 2, 8 and 10, and
    // the factor 0x33 copies each to the places 1, 4 and 5 higher: bit 2 becomes bits 2, 3, 6 and
    // 7.
    mb.coded_bits[0] = (large_transform ? (blocks & 0x0505) * 0x33 : blocks) << 1;
    add_motion(mb, intra);

    const auto qp = [&](int depth) {
      return static_cast<int8_t>(between(kind.lowest_qp - 6 * (depth - 8), 51));
    };
    const int row = cell / kind.columns;
    const int line = kind.mbaff ? 32 * row + (field_pair ? bottom : 16 * bottom) : 16 * row << kind.field;
    filter.push_back({.qp = qp(8),
                      .qp_cb = qp(kind.depth[1]),
                      .qp_cr = qp(kind.depth[1]),
                      .list_set = static_cast<uint8_t>(field_pair ? 1 + bottom : kind.field),
                      .x = static_cast<uint16_t>(16 * (cell % kind.columns)),
                      .y = static_cast<uint16_t>(line)});
  }

  // Neighbours often have the same pictures, and vectors about a sample apart.
  void add_motion(MbInfo& mb, bool intra) {
    MbMotion& own = motion.emplace_back();
    own.flags = mb.flags;
    // Three of four components are 0 and the others reach from -4 to 4, so differences fall on
    // both sides of the filter's limits.
    const auto component = [&] { return static_cast<int16_t>(between(0, 3) ? 0 : between(-4, 4)); };
    for (int q = 0; q < 4; ++q) {
      // Values 0 and 1 switch one list off and the others keep both, so a quadrant that isn't
      // intra has at least one prediction.
      const int unused = between(0, 7);
      for (int list = 0; list < 2; ++list) {
        const int ref = intra || list == unused ? -1 : between(0, 1) ? 0 : between(0, 2);
        own.ref_idx[list][q] = mb.ref_idx[list][q] = static_cast<int8_t>(ref);
        if (ref >= 0) own.mv[list][q] = {component(), component()};
      }
    }
  }

  std::mt19937 random_;
  std::shared_ptr<CodingParams> params_ = std::make_shared<CodingParams>(std::pmr::get_default_resource());
  SourceFrame source_{std::pmr::get_default_resource()};
  DpbPicture recon_, references_[3];
};

}  // namespace h264out::deblock_test
