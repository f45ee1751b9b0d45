/*
 * Fills a slice with random macroblocks whose flags, prediction modes, motion, coefficients and
 * types fit together. The constructor does all the work, in address order or pair by pair in MBAFF
 * pictures, because choices depend on neighbours already made, which the grid finds. For each
 * macroblock the prediction is drawn first, then the residual, and the type number last, since it
 * is put together from the other fields. Coefficients go into one list per macroblock, in the
 * order in which the calls append them.
 */
#include "random_slice.h"

#include <algorithm>

namespace h264out::test {
namespace {

// Column and, in kBlockY, row of the 4x4 blocks in coding order, quadrant by quadrant. Arrays by
// block are in raster order instead: block 5 lies at column 3 of row 0 and has index 3 + 4 * 0 =
// 3.
constexpr int kBlockX[16] = {0, 1, 0, 1, 2, 3, 2, 3, 0, 1, 0, 1, 2, 3, 2, 3};
constexpr int kPlane = 9;  // the first number that is no mode of I_NxN
constexpr int kBlockY[16] = {0, 0, 1, 1, 0, 0, 1, 1, 2, 2, 3, 3, 2, 2, 3, 3};

}  // namespace

RandomSlice::RandomSlice(const SliceOptions& options, bool cabac, uint32_t seed)
    : options_(options), random_(seed) {
  const int height = options.field_picture ? options.height / 2 : options.height;
  const int count = options.width * height;
  mbs_.resize(count);
  parts_.resize(count);
  levels_.resize(count);
  for (std::vector<int16_t>& levels : levels_) levels.reserve(kMbCoeffs444);
  grid_ = {options.width, options.mbaff, options.first_mb,
           std::vector<uint8_t>(count, options.field_picture)};
  // Holds plain pointers into mbs_ and parts_, so neither may be resized from here on.
  syntax_ = {.mbs = mbs_.data(),
             .width = options.width,
             .type = options.type,
             .qp = options.qp,
             .cabac = cabac,
             .mbaff = options.mbaff,
             .transform_8x8_mode = options.transform_8x8,
             .chroma_format_idc = static_cast<uint8_t>(options.chroma_format),
             .bit_depth_luma = static_cast<uint8_t>(options.depth),
             .bit_depth_chroma = static_cast<uint8_t>(options.depth_chroma),
             .num_ref_idx_active = {static_cast<uint8_t>(refs(0)), static_cast<uint8_t>(refs(1))},
             .direct_8x8_inference = options.direct_8x8_inference,
             .parts = options.small_parts ? parts_.data() : nullptr};
  const int cell = options.mbaff ? 2 : 1;
  for (int mb = options.first_mb; mb < end_mb(); mb += cell) {
    // Both kinds are drawn before either macroblock is made, because a pair may choose field
    // coding only if at least one of them is not skipped. Without MBAFF the second is dropped.
    uint32_t kinds[2] = {random_kind(), random_kind()};
    if (options.mbaff) {
      bool field = chance(50);
      if (kinds[0] == kMbSkip && kinds[1] == kMbSkip) {  // then decoders infer it
        const MbGrid::Place left = grid_.locate_as(false, mb, -1, 0, 16, 16);
        const MbGrid::Place above = grid_.locate_as(false, mb, 0, -1, 16, 16);
        field = left.mb >= 0 ? grid_.field[left.mb] : above.mb >= 0 && grid_.field[above.mb];
      }
      // make_macroblock locates neighbours by this, so it has to be set for the whole pair first.
      grid_.field[mb] = grid_.field[mb + 1] = field;
    }
    for (int i = 0; i < cell; ++i) make_macroblock(mb + i, kinds[i]);
  }
}

uint32_t RandomSlice::random_kind() {
  const int choice = random(10);
  if (options_.pcm && choice == 9) return kMbIPcm;
  if (options_.type == kSliceI || choice < 2) return choice % 3 == 0 ? kMbI16x16 : kMbINxN;
  if (choice < 4) return kMbSkip;
  if (choice < 5 && options_.type == kSliceB) return kMbDirect;
  return choice < 8 ? kMbInterLarge : kMbInter8x8;
}

void RandomSlice::make_macroblock(int address, uint32_t kind) {
  MbInfo& mb = mbs_[address];
  mb = {};
  const MbGrid::Place a = grid_.locate(address, -1, 0, 16, 16), b = grid_.locate(address, 0, -1, 16, 16);
  mb.mb_a = a.mb;
  mb.mb_b = b.mb;
  // In MBAFF pictures the flags are about neighbouring pairs.
  const bool has_b = grid_.locate_as(true, address, 0, -1, 16, 16).mb >= 0;
  // The bottom frame macroblock of a pair has the top one as mb_b, even where no pair lies above.
  // It then has an mb_b but no kMbHasB.
  mb.flags = kind | (a.mb >= 0 ? uint32_t{kMbHasA} : 0) | (has_b ? uint32_t{kMbHasB} : 0) |
             (grid_.field[address] ? uint32_t{kMbField} : 0);
  std::fill(std::begin(mb.intra_mode), std::end(mb.intra_mode), 2);
  std::fill(std::begin(mb.intra_mode_pred), std::end(mb.intra_mode_pred), 2);
  for (auto& list : mb.ref_idx) std::fill(std::begin(list), std::end(list), -1);
  // The range grows downwards by 6 for each bit of depth above 8: a depth of 10 gives -12 to 51,
  // or -12 to 39 if bounded. limit() reads qp_, so this comes before the residual.
  mb.qp = qp_ = random((options_.bounded ? 40 : 52) + 6 * (options_.depth - 8)) - 6 * (options_.depth - 8);
  if (kind == kMbINxN) make_intra_modes(address);
  if ((kind & (kMbINxN | kMbI16x16)) != 0 && options_.chroma_format != kChroma400) {
    // Chroma numbers its modes DC, horizontal, vertical, plane, so they are mapped to the luma
    // numbers that may_predict knows. DC needs no neighbour, which is why the loop ends.
    static constexpr int kAsLuma[] = {2, 1, 0, kPlane};
    do mb.chroma_pred_mode = random(4);
    while (!may_predict(address, kAsLuma[mb.chroma_pred_mode], 0, 0, 16));
  }
  // Motion comes before the residual, because may_transform_8x8 looks at the sub-macroblock types.
  if ((kind & (kMbInterLarge | kMbInter8x8)) != 0) make_motion(address);
  if (kind == kMbIPcm) make_samples(address);
  if ((kind & (kMbIPcm | kMbSkip)) == 0) make_residual(address);
  set_mb_type(address);
}

void RandomSlice::make_intra_modes(int address) {
  MbInfo& mb = mbs_[address];
  if (options_.transform_8x8 && chance(50)) mb.flags |= kMbTransform8x8;
  const bool large = (mb.flags & kMbTransform8x8) != 0;
  const auto mode_at = [&](MbGrid::Place place) {
    return (mbs_[place.mb].flags & kMbINxN) != 0 ? mbs_[place.mb].intra_mode[place.x / 4 + place.y / 4 * 4]
                                                 : 2;
  };
  // Blocks are visited in coding order, so neighbours inside the macroblock already have their
  // modes. An 8x8 block takes four steps at once and writes its mode to all four entries, where
  // later lookups by 4x4 block find it.
  for (int i = 0; i < 16; i += large ? 4 : 1) {
    const int x = 4 * kBlockX[i], y = 4 * kBlockY[i], size = large ? 8 : 4;
    const MbGrid::Place a = grid_.locate(address, x - 1, y, 16, 16);
    const MbGrid::Place b = grid_.locate(address, x, y - 1, 16, 16);
    const auto known = [&](MbGrid::Place n) {
      return n.mb >= 0 && (!options_.constrained_intra || (mbs_[n.mb].flags & kMbIntra) != 0);
    };
    // The smaller of the two neighbouring modes, for example 1 on the left and 3 above give 1. If
    // either neighbour is missing, or is inter coded under constrained intra prediction, the
    // result is 2, DC.
    const int predicted = known(a) && known(b) ? std::min(mode_at(a), mode_at(b)) : 2;
    const int mode = random_intra_mode(address, x, y, size);
    // Takes the predicted mode on purpose now and then, as a random one of nine would seldom match
    // it. It still has to pass the check, since its samples may be missing here.
    const bool usable = chance(30) && may_predict(address, predicted, x, y, size);
    for (int block = i; block < i + (large ? 4 : 1); ++block) {
      mb.intra_mode[kBlockX[block] + 4 * kBlockY[block]] = usable ? predicted : mode;
      mb.intra_mode_pred[kBlockX[block] + 4 * kBlockY[block]] = predicted;
    }
  }
}

// Whether the samples that begin at (x, y), `size` in a column on the left or one elsewhere, are there to
// predict from.
bool RandomSlice::predicts_from(int address, int x, int y, int size) const {
  // In MBAFF pictures the lines of a left column can lie in both macroblocks of the left pair, one
  // intra and the other inter, so each line is looked up. A row above lies within one macroblock,
  // so one sample stands for it.
  for (int line = 0; line < (x < 0 && y >= 0 ? size : 1); ++line) {
    const MbGrid::Place place = grid_.locate(address, x, y + line, 16, 16);
    if (place.mb < 0) return false;
    if (options_.constrained_intra && (mbs_[place.mb].flags & kMbIntra) == 0) return false;
  }
  return true;
}

// A mode of I_NxN or, as kPlane, that of larger blocks.
bool RandomSlice::may_predict(int address, int mode, int x, int y, int size) const {
  enum { kLeft = 1, kAbove = 2, kCorner = 4 };
  // By mode number, with 7 for all three sides. Modes 3 and 7 also use samples above and to the
  // right, but these are not asked for: where they are missing, the last sample above is repeated.
  static constexpr uint8_t kNeeds[] = {kAbove, kLeft, 0, kAbove, 7, 7, 7, kAbove, kLeft, 7};
  const int needs = kNeeds[mode];
  return ((needs & kLeft) == 0 || predicts_from(address, x - 1, y, size)) &&
         ((needs & kAbove) == 0 || predicts_from(address, x, y - 1, size)) &&
         ((needs & kCorner) == 0 || predicts_from(address, x - 1, y - 1, size));
}

int RandomSlice::random_intra_mode(int address, int x, int y, int size) {
  for (;;) {
    const int mode = random(9);
    if (may_predict(address, mode, x, y, size)) return mode;
  }
}

MotionVector RandomSlice::random_difference() {
  // One vector in ten has components from -200 to 199; the others are split evenly between -20 to
  // 19 and -2 to 1.
  const int range = chance(10) ? 400 : chance(50) ? 40 : 4;
  return {static_cast<int16_t>(random(range) - range / 2), static_cast<int16_t>(random(range) - range / 2)};
}

// Gives the macroblock sub-macroblock types, and vector differences for each 4x4 block.
void RandomSlice::make_small_parts(int address) {
  MbInfo& mb = mbs_[address];
  MbParts& parts = parts_[address];
  const bool is_p = options_.type == kSliceP;
  for (int quadrant = 0; quadrant < 4; ++quadrant) {
    // Raster index of the first 4x4 block of the quadrant: quadrant 3 starts at 2 + 8 = 10.
    const int first = 2 * (quadrant & 1) + 8 * (quadrant >> 1);
    SubMbType type = {kPart16x16, 3};
    if (mb.part_shape == kPart8x8) {
      parts.sub_mb_type[quadrant] = random(is_p ? 4 : 13);
      type = is_p ? kSubMbTypesP[parts.sub_mb_type[quadrant]] : kSubMbTypesB[parts.sub_mb_type[quadrant]];
    }
    for (int list = 0; list < 2; ++list) {
      // A reference, so for kPart8x8 the index that make_motion drew is replaced by one that suits
      // the sub-macroblock type.
      int8_t& ref = mb.ref_idx[list][quadrant];
      if (mb.part_shape == kPart8x8)
        ref = (type.lists >> list & 1) != 0 ? random(refs_of(address, list)) : -1;
      MotionVector difference[4];
      for (MotionVector& mvd : difference) mvd = random_difference();
      for (int i = 0; i < 4 && ref >= 0; ++i) {
        // Blocks of one sub-partition share a difference. With kPart8x16, blocks 0 and 2 take the
        // first and 1 and 3 the second; in quadrant 1 block 2 is stored at 2 + 0 + 4 = 6.
        const int part = type.shape == kPart8x8    ? i
                         : type.shape == kPart16x8 ? i >> 1
                         : type.shape == kPart8x16 ? i & 1
                                                   : 0;
        parts.mvd[list][first + (i & 1) + 4 * (i >> 1)] =
            mb.part_shape == kPart8x8 ? difference[part] : mb.mvd[list][quadrant];
      }
    }
  }
}

int RandomSlice::refs_of(int address, int list) const {
  // A field macroblock of an MBAFF picture refers to single fields, so each reference frame counts
  // twice: 2 frames give indices 0 to 3.
  return refs(list) << (options_.mbaff && (mbs_[address].flags & kMbField) != 0);
}

// Whether an inter macroblock may send transform_size_8x8_flag.
bool RandomSlice::may_transform_8x8(int address) const {
  if (!options_.small_parts) return true;
  if ((mbs_[address].flags & kMbDirect) != 0) return options_.direct_8x8_inference;
  for (const int type : parts_[address].sub_mb_type) {
    if ((mbs_[address].flags & kMbInter8x8) == 0) continue;
    // The 8x8 transform must not cross a sub-partition. That leaves type 0 in P slices and 1 to 3
    // in B slices; type 0 in B slices is direct, and splits into 4x4 blocks unless
    // direct_8x8_inference is set.
    if (options_.type == kSliceP ? type > 0 : type == 0 ? !options_.direct_8x8_inference : type > 3)
      return false;
  }
  return true;
}

void RandomSlice::make_motion(int address) {
  MbInfo& mb = mbs_[address];
  mb.part_shape = (mb.flags & kMbInter8x8) != 0 ? kPart8x8 : static_cast<PartShape>(random(3));
  // The first quadrant of the partition that each quadrant belongs to, by part_shape. It never
  // comes after the quadrant itself, so its values are ready to copy: with kPart8x16, quadrant 3
  // copies quadrant 1.
  constexpr int kPartition[4][4] = {{0, 0, 0, 0}, {0, 0, 2, 2}, {0, 1, 0, 1}, {0, 1, 2, 3}};
  for (int quadrant = 0; quadrant < 4; ++quadrant) {
    const int first = kPartition[mb.part_shape][quadrant];
    // At least one bit is set, so no partition is left without a reference. A list that is not
    // chosen keeps the -1 from make_macroblock.
    const int lists = options_.type == kSliceP ? 1 : 1 + random(3);  // bits: list 0, list 1
    for (int list = 0; list < 2; ++list) {
      if (first != quadrant) {
        mb.ref_idx[list][quadrant] = mb.ref_idx[list][first];
        mb.mvd[list][quadrant] = mb.mvd[list][first];
      } else if ((lists >> list & 1) != 0) {
        mb.ref_idx[list][quadrant] = random(refs_of(address, list));
        mb.mvd[list][quadrant] = random_difference();
      }
    }
  }
  if (options_.small_parts) make_small_parts(address);
}

std::vector<int16_t> RandomSlice::random_block(int size, bool may_be_empty) {
  std::vector<int16_t> block(size);
  // Percentage of coefficients that are not zero. A block that must not be empty gets a single 1
  // further down if chance leaves it all zero.
  const int density = may_be_empty && chance(30) ? 0 : 1 + random(100);
  const int bits = chance(3) ? 11 : random(options_.level_bits);
  for (int16_t& level : block)
    if (random(100) < density) level = (1 + random(1 << bits)) * (chance(50) ? 1 : -1);
  if (!may_be_empty && std::all_of(block.begin(), block.end(), [](int l) { return l == 0; }))
    block[random(size)] = 1;
  if (options_.bounded) limit(block);
  return block;
}

// Scaled with weights of up to 32, the levels of a block sum up to less than 16 bits. Chroma can have a QP
// that is larger by 12.
void RandomSlice::limit(std::vector<int16_t>& block) const {
  // The sum of magnitudes that the block may spend. With qp_ 20 this is 12000 / (58 << 5) = 6, and
  // levels 4, -5, 3 become 4, -2, 0. It starts at 1 or more, so the first nonzero level survives
  // and a block that must not be empty stays so.
  int room = std::max(1, 12000 / (58 << std::min(qp_ + 12, 51) / 6));
  for (int16_t& level : block) {
    level = static_cast<int16_t>(std::clamp<int>(level, -room, room));
    room -= std::abs(level);
  }
}

uint8_t RandomSlice::add_levels(int address, const std::vector<int16_t>& block) {
  // The list gets one mask for every 16 coefficients, then the nonzero levels in order. A 5 at
  // position 0 and a -1 at position 3 append 9, 5, -1 and return 2. An empty block appends
  // nothing.
  std::vector<int16_t> sets((block.size() + 15) / 16), levels;
  for (size_t i = 0; i < block.size(); ++i) {
    if (block[i] == 0) continue;
    sets[i / 16] |= static_cast<int16_t>(1 << i % 16);
    levels.push_back(block[i]);
  }
  if (levels.empty()) return 0;
  levels_[address].insert(levels_[address].end(), sets.begin(), sets.end());
  levels_[address].insert(levels_[address].end(), levels.begin(), levels.end());
  return levels.size();
}

void RandomSlice::add_luma(int address, int quadrant) {
  MbInfo& mb = mbs_[address];
  const bool large = (mb.flags & kMbTransform8x8) != 0;
  const std::vector<int16_t> whole = large ? random_block(64, false) : std::vector<int16_t>();
  for (int i = 0; i < 4; ++i) {
    const int block = kBlockX[4 * quadrant + i] + 4 * kBlockY[4 * quadrant + i];
    uint8_t& count = mb.total_coeff[0][block];
    if (!large) {
      // The last block is never empty if the first three may be, so a quadrant marked in cbp does
      // have levels. Intra 16x16 blocks have 15 coefficients here, as their DC is sent apart.
      count = add_levels(address, random_block((mb.flags & kMbI16x16) != 0 ? 15 : 16, i != 3));
    } else if (syntax_.cabac) {
      count = i == 0 ? add_levels(address, whole) : 0;
    } else {
      std::vector<int16_t> part(16);
      // CAVLC sends an 8x8 block as four interleaved blocks: coefficient 6 becomes number 1 of
      // part 2. CABAC keeps it whole and counts it at the first block.
      for (int k = 0; k < 16; ++k) part[k] = whole[4 * k + i];
      count = add_levels(address, part);
    }
    // Bit 0 stands for DC, so block n has bit n + 1. With the 8x8 transform all four bits are set,
    // even for a part without levels.
    if (count != 0 || large) mb.coded_bits[0] |= 2u << block;
  }
}

void RandomSlice::make_residual(int address) {
  MbInfo& mb = mbs_[address];
  const bool whole_luma = (mb.flags & kMbI16x16) != 0;
  // Bits 0 to 3 mark luma quadrants, which a 16x16 intra macroblock can only have all or none of.
  // Chroma adds 16 for DC alone or 32 for DC and AC.
  mb.cbp = whole_luma ? 15 * random(2) : random(16);
  if (options_.chroma_format != kChroma400) mb.cbp |= 16 * random(3);
  // B_Direct_16x16 without residual is B_Skip.
  if ((mb.flags & kMbDirect) != 0 && mb.cbp == 0) mb.cbp = 1;
  if (options_.transform_8x8 && (mb.flags & kMbIntra) == 0 && (mb.cbp & 15) != 0 && chance(50) &&
      may_transform_8x8(address))
    mb.flags |= kMbTransform8x8;
  const auto set_dc = [&](int plane, int size) {
    mb.total_coeff_dc[plane] = add_levels(address, random_block(size, true));
    if (mb.total_coeff_dc[plane] != 0) mb.coded_bits[plane] |= 1;
  };
  if (whole_luma) set_dc(0, 16);
  for (int quadrant = 0; quadrant < 4; ++quadrant)
    if ((mb.cbp >> quadrant & 1) != 0) add_luma(address, quadrant);
  const int blocks = 2 << options_.chroma_format;
  // DC of both chroma planes comes before AC of either, and the list has to keep that order.
  for (int plane = 1; plane < 3 && mb.cbp >= 16; ++plane) set_dc(plane, blocks);
  for (int plane = 1; plane < 3 && mb.cbp >= 32; ++plane) {
    for (int i = 0; i < blocks; ++i) {
      // Two blocks in a row, stored four to a row: in 4:2:2, block 5 goes to 1 + 4 * 2 = 9. 4:4:4
      // has the layout of luma.
      const int block =
          options_.chroma_format == kChroma444 ? kBlockX[i] + 4 * kBlockY[i] : i % 2 + 4 * (i / 2);
      mb.total_coeff[plane][block] = add_levels(address, random_block(15, true));
      if (mb.total_coeff[plane][block] != 0) mb.coded_bits[plane] |= 2u << block;
    }
  }
}

void RandomSlice::make_samples(int address) {
  MbInfo& mb = mbs_[address];
  // Neighbours that predict their coefficient counts take a PCM macroblock as having 16 in each
  // block.
  for (auto& plane : mb.total_coeff) std::fill(std::begin(plane), std::end(plane), 16);
  std::fill(std::begin(mb.total_coeff_dc), std::end(mb.total_coeff_dc), 16);
  // Samples of both chroma planes together: 128 for 4:2:0, 256 for 4:2:2, 512 for 4:4:4. They
  // follow the luma samples without masks.
  const int chroma = options_.chroma_format == kChroma400 ? 0 : 64 << options_.chroma_format;
  for (int i = 0; i < 256; ++i) levels_[address].push_back(random(1 << options_.depth));
  for (int i = 0; i < chroma; ++i) levels_[address].push_back(random(1 << options_.depth_chroma));
}

void RandomSlice::set_mb_type(int address) {
  MbInfo& mb = mbs_[address];
  const int intra_base = options_.type == kSliceI ? 0 : options_.type == kSliceP ? 6 : 23;
  const int shape = mb.part_shape;
  if ((mb.flags & kMbSkip) != 0 || (mb.flags & kMbDirect) != 0) return;
  if ((mb.flags & kMbIPcm) != 0) {
    mb.mb_type = intra_base + 25;
  } else if ((mb.flags & kMbI16x16) != 0) {
    int mode;
    do mode = random(4);
    while (!may_predict(address, mode == 3 ? kPlane : mode, 0, 0, 16));
    // In a P slice, mode 2 with a cbp of 47 gives 6 + 1 + 2 + 8 + 12 = 29.
    mb.mb_type = intra_base + 1 + mode + 4 * (mb.cbp >> 4) + ((mb.cbp & 15) != 0 ? 12 : 0);
  } else if ((mb.flags & kMbINxN) != 0) {
    mb.mb_type = intra_base;
  } else if (options_.type == kSliceP) {
    mb.mb_type = 1 + shape;
    const auto& refs = mb.ref_idx[0];
    // This type says that all four references are 0 and spares sending them. It exists for CAVLC
    // only.
    if (options_.small_parts && !syntax_.cabac && shape == kPart8x8 &&
        (refs[0] | refs[1] | refs[2] | refs[3]) == 0)
      mb.mb_type = kMbTypeP8x8Ref0;
  } else if (shape == kPart8x8) {
    mb.mb_type = 22;
  } else {
    const auto direction = [&](int quadrant) {
      return mb.ref_idx[1][quadrant] < 0 ? 0 : mb.ref_idx[0][quadrant] < 0 ? 1 : 2;
    };
    // Indexed by 3 x the direction of the first partition + that of the second, which quadrant 3
    // belongs to in both shapes. List 0 and then list 1 in kPart16x8 give 4 + 1 + 3 = 8.
    constexpr int kTwoParts[9] = {0, 4, 8, 6, 2, 10, 12, 14, 16};
    mb.mb_type =
        shape == kPart16x16 ? 1 + direction(0) : kTwoParts[3 * direction(0) + direction(3)] + shape + 3;
  }
}

}  // namespace h264out::test
