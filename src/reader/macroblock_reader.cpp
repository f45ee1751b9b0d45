/*
 * Parses the macroblocks of one slice, with CABAC or CAVLC, into the picture's macroblock infos,
 * partitions, levels and stored motion. read_slice_data() picks the entropy reader and runs a
 * SliceDataReader over it. For each macroblock, begin() resets the records, then type, prediction,
 * pattern and residual are read in stream order, and keep_motion() stores the result for later
 * pictures. Contexts and predictions look at neighbours read before, so both the address order and
 * the order of these steps matter. The QP and its last difference run on from one macroblock to
 * the next. Damage is noted in a flag and reported as a string; null means success.
 */
#include "reader/macroblock_reader.h"

#include <algorithm>
#include <cstring>

#include "h264/scans.h"
#include "reader/cabac_reader.h"
#include "reader/cavlc_reader.h"
#include "reader/direct_motion.h"
#include "reader/vector_prediction.h"
#include "residual/kernels.h"

namespace h264out {
namespace {

constexpr const char* kDamaged = "the slice data is damaged";

// Tables 7-13 and 7-14: the shape of inter types and, by partition, the lists (bit 0: list 0, bit 1: list 1).
struct InterType {
  PartShape shape;
  uint8_t lists[2];
};
constexpr InterType kInterTypesP[5] = {
    {kPart16x16, {1, 1}}, {kPart16x8, {1, 1}}, {kPart8x16, {1, 1}}, {kPart8x8, {}}, {kPart8x8, {}}};
// Indexed by mb_type. Type 12, for example, is 16x8 with list 0 above and both lists below. Types
// 0 and 22 name no lists here: the first is direct, and the other has them by quadrant.
constexpr InterType kInterTypesB[23] = {
    {kPart16x16, {}},    {kPart16x16, {1, 1}}, {kPart16x16, {2, 2}}, {kPart16x16, {3, 3}},
    {kPart16x8, {1, 1}}, {kPart8x16, {1, 1}},  {kPart16x8, {2, 2}},  {kPart8x16, {2, 2}},
    {kPart16x8, {1, 2}}, {kPart8x16, {1, 2}},  {kPart16x8, {2, 1}},  {kPart8x16, {2, 1}},
    {kPart16x8, {1, 3}}, {kPart8x16, {1, 3}},  {kPart16x8, {2, 3}},  {kPart8x16, {2, 3}},
    {kPart16x8, {3, 1}}, {kPart8x16, {3, 1}},  {kPart16x8, {3, 2}},  {kPart8x16, {3, 2}},
    {kPart16x8, {3, 3}}, {kPart8x16, {3, 3}},  {kPart8x8, {}}};

// The neighbours that the intra modes predict from, as sets of EdgePart, by IntraNxNMode, Intra16x16Mode and
// IntraChromaMode (clauses 8.3.1 to 8.3.4).
constexpr uint8_t kAllEdges = kEdgeTop | kEdgeCorner | kEdgeLeft;
// An entry of 0 is a DC mode, which works without neighbours. The samples above and to the right
// are not asked for, because the standard replaces them when they are missing.
constexpr uint8_t kBlockEdges[] = {kEdgeTop,  kEdgeLeft, 0,        kEdgeTop, kAllEdges,
                                   kAllEdges, kAllEdges, kEdgeTop, kEdgeLeft};
constexpr uint8_t kWholeEdges[] = {kEdgeTop, kEdgeLeft, 0, kAllEdges};
constexpr uint8_t kChromaEdges[] = {0, kEdgeLeft, kEdgeTop, kAllEdges};

// Scan positions of a DC block, and of the four 4x4 parts that CAVLC makes of an 8x8 block.
constexpr uint8_t kAsSent[16] = {0, 1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12, 13, 14, 15};
// Scan position i goes to place i / 4 of part i % 4: position 6 is the second of part 2. The parts
// still point into the whole 8x8 block, so they can be read into the same 64 levels.
struct InterleavedScans {
  InterleavedScans() {
    for (int field = 0; field < 2; ++field)
      for (int i = 0; i < 64; ++i) scan[field][i % 4][i / 4] = h264::kScan8x8[field][i];
  }
  uint8_t scan[2][4][16];
};
const InterleavedScans kInterleaved;

// The result points into `mbs` and `parts` of the picture, so neither may be resized while the
// slice is read.
SliceSyntax syntax_of(const StreamPicture& picture, const StreamSlice& slice) {
  return {.mbs = picture.mbs.data(),
          .width = picture.width,
          .type = slice.header.slice_type,
          .qp = slice.qp,
          .cabac = slice.pic->entropy_coding_mode_flag,
          .mbaff = picture.mbaff,
          .transform_8x8_mode = slice.pic->transform_8x8_mode_flag,
          .chroma_format_idc = static_cast<uint8_t>(slice.seq->chroma_format_idc),
          .bit_depth_luma = static_cast<uint8_t>(slice.seq->bit_depth_luma_minus8 + 8),
          .bit_depth_chroma = static_cast<uint8_t>(slice.seq->bit_depth_chroma_minus8 + 8),
          .num_ref_idx_active = {slice.refs.count[0], slice.refs.count[1]},
          .cabac_init_idc = slice.header.cabac_init_idc,
          .direct_8x8_inference = slice.seq->direct_8x8_inference_flag,
          .parts = picture.parts.data()};
}

// Reads one slice. Reader is CabacReader or CavlcReader.
template <class Reader>
class SliceDataReader {
 public:
  // `slice_` is declared before `direct_` and `qp_`, which are built from it; the declaration
  // order has to stay that way. The syntax and the reader are held by reference and must outlive
  // this object.
  SliceDataReader(StreamPicture& picture, size_t slice_index, const SliceSyntax& syntax, Reader& in)
      : picture_(picture),
        slice_(picture.slices[slice_index]),
        syntax_(syntax),
        in_(in),
        direct_(picture, slice_),
        slice_flags_(static_cast<uint32_t>(slice_index) << kMbSliceShift),
        qp_(slice_.qp) {}

  const char* read() {
    const int32_t count = picture_.width * picture_.height;
    int32_t address = slice_.first_mb;
    do {
      // Checked before anything is written, since the address indexes the picture's arrays and
      // only the stream says where the slice ends.
      if (address >= count) return "a slice has more macroblocks than its picture";
      syntax_.mbaff ? read_pair(address) : read_single(address);
      if (in_.failed() || damaged_) return kDamaged;
      address += syntax_.mbaff ? 2 : 1;
    } while (!in_.end_of_slice());
    // The loop also ends if the reader fails while it looks for the end of the slice, so the
    // failure is checked once more. `end_mb` and `mbs_read` change only after success.
    if (in_.failed()) return kDamaged;
    slice_.end_mb = address;
    picture_.mbs_read += address - slice_.first_mb;
    return nullptr;
  }

 private:
  bool may_skip() const { return syntax_.type != kSliceI; }

  void read_single(int32_t address) {
    // begin() has to come first: it sets the flags and neighbours that the context is made from.
    begin(address, picture_.is_field());
    const MbContext c(syntax_, picture_.mbs[address], address);
    read_macroblock(c, address, may_skip() && in_.skip_flag(c, true));
  }

  // mb_field_decoding_flag comes with the first macroblock of the pair that is not skipped. But the motion of
  // a skipped top macroblock depends on it, too, so the flag is read before either of them.
  void read_pair(int32_t top) {
    // There are three cases. If the top macroblock is not skipped, the field flag follows its skip
    // flag, and the bottom's skip flag comes only after the top's data. If only the top is
    // skipped, the bottom's skip flag and the field flag are read ahead, which is still stream
    // order. If both are skipped, the inferred value stays.
    const bool inferred = inferred_field(top);
    bool skipped[2] = {}, field = inferred;
    begin(top, inferred);
    if (may_skip()) skipped[0] = skip_flag(top, false);
    if (!skipped[0]) {
      field = field_decoding_flag(top);
    } else {
      // Marks the top as skipped before the bottom's skip flag is read, so that its context can
      // see this.
      picture_.mbs[top].flags |= kMbSkip;
      begin(top + 1, inferred);
      skipped[1] = skip_flag(top + 1, false);
      if (!skipped[1]) field = field_decoding_flag(top + 1);
    }
    // Starts over, because the flags and neighbours set up with the inferred value may not fit the
    // final one. This also drops the kMbSkip set above, which read_macroblock() sets again.
    begin(top, field);
    read_macroblock(MbContext(syntax_, picture_.mbs[top], top), top, skipped[0]);
    if (in_.failed() || damaged_) return;
    begin(top + 1, field);
    // If the top was skipped, the bottom's flag has been read already and must not be read twice.
    if (may_skip() && !skipped[0]) skipped[1] = skip_flag(top + 1, true);
    read_macroblock(MbContext(syntax_, picture_.mbs[top + 1], top + 1), top + 1, skipped[1]);
  }

  bool skip_flag(int32_t address, bool field_known) {
    return in_.skip_flag(MbContext(syntax_, picture_.mbs[address], address), field_known);
  }
  bool field_decoding_flag(int32_t address) {
    return in_.field_decoding_flag(MbContext(syntax_, picture_.mbs[address], address));
  }

  // mb_field_decoding_flag of a pair that doesn't send it (clause 7.4.4).
  bool inferred_field(int32_t top) const {
    const uint32_t neighbours = neighbour_flags(top);
    // The left pair is preferred to the one above, and without either the pair is a frame pair.
    // `beside` may be out of range if neither exists, so the flags are tested before it is used as
    // an index.
    const int32_t beside = (neighbours & kMbHasA) != 0 ? top - 2 : top - 2 * syntax_.width;
    return (neighbours & (kMbHasA | kMbHasB)) != 0 && (picture_.mbs[beside].flags & kMbField) != 0;
  }

  // MbFlag bits for the neighbours of a macroblock, or of its pair, that belong to the slice. It is a run of
  // addresses, so these are all that do not come before its first macroblock.
  uint32_t neighbour_flags(int32_t address) const {
    // In MBAFF frames this counts in pairs. With a width of 10 and a slice that starts at 12, cell
    // 22 has A (21), B (12) and C (13), but not D (11). The column tests keep cells of another
    // row's far end from passing as neighbours.
    const int pair = syntax_.mbaff, width = syntax_.width;
    const int32_t cell = address >> pair, first = slice_.first_mb >> pair;
    const int column = cell % width;
    uint32_t flags = 0;
    if (column > 0 && cell - 1 >= first) flags |= kMbHasA;
    if (cell - width >= first) flags |= kMbHasB;
    if (column < width - 1 && cell - width + 1 >= first) flags |= kMbHasC;
    if (column > 0 && cell - width - 1 >= first) flags |= kMbHasD;
    return flags;
  }

  void begin(int32_t address, bool field) {
    MbInfo& mb = picture_.mbs[address];
    std::memset(&mb, 0, sizeof(mb));
    // -1 means no reference, and mode 2 is DC, which is what macroblocks without 4x4 or 8x8 modes
    // count as when a neighbour predicts its own.
    std::memset(mb.ref_idx, -1, sizeof(mb.ref_idx));
    std::memset(mb.intra_mode, 2, sizeof(mb.intra_mode));
    std::memset(mb.intra_mode_pred, 2, sizeof(mb.intra_mode_pred));
    mb.flags = slice_flags_ | neighbour_flags(address) | (field ? uint32_t{kMbField} : 0);
    mb.qp = static_cast<int8_t>(qp_);
    mb.mb_a = mb.mb_b = -1;
    if (syntax_.mbaff) {
      // In MBAFF frames the neighbours depend on whether the macroblock is a field one, so the
      // context finds them, and its pointers are turned back into addresses.
      const MbContext::Neighbours n = MbContext(syntax_, mb, address).neighbours_as(field);
      if (n.a) mb.mb_a = static_cast<int32_t>(n.a - syntax_.mbs);
      if (n.b) mb.mb_b = static_cast<int32_t>(n.b - syntax_.mbs);
    } else {
      if ((mb.flags & kMbHasA) != 0) mb.mb_a = address - 1;
      if ((mb.flags & kMbHasB) != 0) mb.mb_b = address - syntax_.width;
    }
    MbParts& parts = picture_.parts[address];
    std::memset(&parts, 0, sizeof(parts));
    std::memset(parts.ref_idx, -1, sizeof(parts.ref_idx));
  }

  void read_macroblock(const MbContext& c, int32_t address, bool skipped) {
    MbInfo& mb = picture_.mbs[address];
    MbParts& parts = picture_.parts[address];
    if (skipped) {
      mb.flags |= kMbSkip;
      // A skipped macroblock sends no QP difference, and the next one must see 0 as the difference
      // before it.
      qp_delta_ = 0;
      if (syntax_.type == kSliceP) {
        // List 1 keeps the -1 from begin(). Derived references go to `parts` only; `mb.ref_idx`
        // holds those of partitions that are not direct or skipped.
        std::memset(parts.ref_idx[0], 0, sizeof(parts.ref_idx[0]));
        std::fill_n(parts.mv[0], 16, VectorPrediction(c, address).p_skip());
      } else {
        direct_.derive(c, address, 15, parts);
      }
    } else {
      read_type(c, mb);
      if (damaged_) return;
      if ((mb.flags & kMbIPcm) != 0) {
        read_samples(mb, picture_.levels[address]);
      } else {
        read_prediction(c, address, mb, parts);
        if (damaged_) return;
        read_pattern(c, mb);
        read_residual(c, mb, picture_.levels[address]);
      }
    }
    // Intra macroblocks come here too, so that no motion from an earlier use of the entry remains.
    keep_motion(c, address, mb, parts);
  }

  void read_type(const MbContext& c, MbInfo& mb) {
    static constexpr int kFirstIntra[] = {5, 23, 0};  // by slice type: P, B, I
    // Intra types follow the inter types of the slice: 0 is I_NxN, 1 to 24 are I_16x16 and 25 is
    // I_PCM. Negative values are inter types.
    const int type = in_.mb_type(c), intra = type - kFirstIntra[syntax_.type];
    if (intra > 25) {
      damaged_ = true;
      return;
    }
    // P types are stored one higher, so their inter types begin at 1 and I_16x16 at 7.
    // read_motion() and settle_pattern() count on this.
    mb.mb_type = static_cast<uint8_t>(type + (syntax_.type == kSliceP));
    if (intra >= 0) {
      mb.flags |= intra == 0 ? kMbINxN : intra == 25 ? kMbIPcm : kMbI16x16;
      if (intra > 0 && intra < 25) {
        mb.cbp = static_cast<uint8_t>((intra > 12 ? 15 : 0) + 16 * ((intra - 1) / 4 % 3));
        expect_edges(kWholeEdges[(intra - 1) % 4], edges_of(c));
      }
      return;
    }
    mb.part_shape = (syntax_.type == kSliceP ? kInterTypesP[type] : kInterTypesB[type]).shape;
    mb.flags |= syntax_.type == kSliceB && type == 0 ? kMbDirect
                : mb.part_shape == kPart8x8          ? kMbInter8x8
                                                     : kMbInterLarge;
  }

  // Returns the neighbours of the macroblock that belong to its slice. Constrained intra prediction can hide
  // some of them, which is left to those who know the samples.
  uint32_t edges_of(const MbContext& c) const {
    // In an MBAFF frame, the sample beyond the top left corner can lie in the left pair, for
    // instance for the bottom macroblock of a frame pair. Then A decides whether it is there, not
    // D.
    const bool corner_beside = syntax_.mbaff && h264::mbaff_pair(c.is(kMbField), c.is_bottom_of_pair(), -1,
                                                                 -1, 16, 16) == h264::MbaffPair::a;
    uint32_t edges = 0;
    if (c.a != nullptr) edges |= kEdgeLeft;
    if (c.b != nullptr) edges |= kEdgeTop;
    if (c.is(corner_beside ? kMbHasA : kMbHasD)) edges |= kEdgeCorner;
    return edges;
  }

  // The same for the 4x4 block in column x and row y, or an 8x8 block that begins there.
  static uint32_t edges_of_block(uint32_t around, int x, int y) {
    const uint32_t left = x > 0 ? uint32_t{kEdgeLeft} : around & kEdgeLeft;
    const uint32_t top = y > 0 ? uint32_t{kEdgeTop} : around & kEdgeTop;
    // Away from the left edge, the corner lies in the row above the block. At the left edge but
    // below the first row, it belongs to the left neighbour. Only the first block needs the
    // macroblock's own corner.
    const uint32_t beside_corner = x > 0 ? top : y > 0 ? left : around & kEdgeCorner;
    return left | top | (beside_corner != 0 ? kEdgeCorner : 0);
  }

  // Only notes the damage and lets the caller go on; read() stops after the macroblock.
  void expect_edges(uint32_t needed, uint32_t available) { damaged_ |= (needed & ~available) != 0; }

  void read_samples(MbInfo& mb, MbLevels& levels) {
    const int chroma = 32 << syntax_.chroma_format_idc;
    in_.begin_samples();
    for (int16_t& sample : levels.luma) sample = static_cast<int16_t>(in_.sample(syntax_.bit_depth_luma));
    for (auto& plane : levels.chroma) {
      int16_t* const samples = plane[0];  // as one run
      for (int i = 0; i < chroma; ++i)
        samples[i] = static_cast<int16_t>(in_.sample(syntax_.bit_depth_chroma));
    }
    in_.end_samples();
    // For CAVLC contexts, blocks of I_PCM macroblocks count as having 16 levels.
    std::memset(mb.total_coeff, 16, sizeof(mb.total_coeff));
    std::memset(mb.total_coeff_dc, 16, sizeof(mb.total_coeff_dc));
    qp_delta_ = 0;
  }

  void read_prediction(const MbContext& c, int32_t address, MbInfo& mb, MbParts& parts) {
    if ((mb.flags & kMbINxN) != 0) {
      // This flag precedes the modes because it decides whether 4 or 16 of them follow. Inter
      // macroblocks send it after the pattern, in read_pattern().
      if (syntax_.transform_8x8_mode && in_.transform_size_8x8_flag(c)) mb.flags |= kMbTransform8x8;
      read_intra_modes(c, mb);
    }
    if ((mb.flags & kMbIntra) != 0) {
      const int mode = in_.intra_chroma_pred_mode(c);
      if (mode > 3) {
        damaged_ = true;
        return;
      }
      expect_edges(kChromaEdges[mode], edges_of(c));
      mb.chroma_pred_mode = static_cast<uint8_t>(mode);
    } else if ((mb.flags & kMbDirect) != 0) {
      direct_.derive(c, address, 15, parts);
    } else {
      read_motion(c, address, mb, parts);
    }
  }

  // Reads the modes of an I_NxN macroblock (clauses 8.3.1.1 and 8.3.2.1).
  void read_intra_modes(const MbContext& c, MbInfo& mb) {
    const bool large = (mb.flags & kMbTransform8x8) != 0;
    // If either neighbour is not usable, the prediction is DC whatever the other has. An inter
    // neighbour without constrained intra prediction is usable and gives its mode 2: beside a mode
    // 0, the result is min(2, 0) = 0 instead of 2.
    const auto usable = [&](const MbInfo* other) {
      return other && ((other->flags & kMbIntra) != 0 || !slice_.pic->constrained_intra_pred_flag);
    };
    const uint32_t around = edges_of(c);
    for (int i = 0; i < 16; i += large ? 4 : 1) {
      const int block = decoded_block(i), x = block & 3, y = block >> 2;
      // Inside the macroblock, the neighbour is a block set earlier in this loop. At its edge, (x
      // + 3) & 3 and (y + 3) & 3 wrap to the last column or row of the macroblock beside or above.
      const MbContext::Block left = x > 0 ? MbContext::Block{&mb, y} : c.left_block(y);
      const MbInfo* const above = y > 0 ? &mb : c.b;
      int predicted = 2;
      if (usable(left.mb) && usable(above))
        predicted = std::min(left.mb->intra_mode[block_index((x + 3) & 3, left.row)],
                             above->intra_mode[block_index(x, (y + 3) & 3)]);
      const int rem = in_.rem_intra_pred_mode();
      // A negative value means that the prediction holds. Otherwise the predicted mode is left out
      // of the count: with 2 predicted, 1 stays 1, but 2 means 3.
      const int mode = rem < 0 ? predicted : rem + (rem >= predicted);
      expect_edges(kBlockEdges[mode], edges_of_block(around, x, y));
      // An 8x8 mode is copied to its four blocks, so that neighbours can look it up without
      // knowing the transform size.
      for (int part = i; part < i + (large ? 4 : 1); ++part) {
        mb.intra_mode[decoded_block(part)] = static_cast<uint8_t>(mode);
        mb.intra_mode_pred[decoded_block(part)] = static_cast<uint8_t>(predicted);
      }
    }
  }

  void read_motion(const MbContext& c, int32_t address, MbInfo& mb, MbParts& parts) {
    const bool is_p = syntax_.type == kSliceP;
    uint8_t lists[4];  // by quadrant
    if (mb.part_shape == kPart8x8) {
      uint32_t direct = 0;
      for (int quadrant = 0; quadrant < 4; ++quadrant) {
        const int type = in_.sub_mb_type(c);
        // The standard has 4 sub-macroblock types in P slices and 13 in B slices. The check comes
        // before the type is stored and looked up.
        if (type >= (is_p ? 4 : 13)) {
          damaged_ = true;
          return;
        }
        parts.sub_mb_type[quadrant] = static_cast<uint8_t>(type);
        lists[quadrant] = c.sub_mb_type(quadrant).lists;
        direct |= (lists[quadrant] == 0) << quadrant;
      }
      // Direct quadrants send neither references nor vectors. They are derived before the vectors
      // are read, as the other quadrants may predict from them.
      if (direct != 0) direct_.derive(c, address, direct, parts);
    } else {
      const InterType& type = is_p ? kInterTypesP[mb.mb_type - 1] : kInterTypesB[mb.mb_type];
      // 16x8 picks its entry by row and 8x16 by column. For 16x16 both entries are the same, so
      // either will do.
      for (int quadrant = 0; quadrant < 4; ++quadrant)
        lists[quadrant] = type.lists[mb.part_shape == kPart16x8 ? quadrant >> 1 : quadrant & 1];
    }
    // The stream has the references of both lists before the first vector, so the two loops can't
    // be merged.
    for (int list = 0; list < (is_p ? 1 : 2); ++list) read_references(c, mb, parts, lists, list);
    // A bit of kPartitions is set for a quadrant where a partition begins; the others are filled
    // along with it.
    for (int list = 0; list < (is_p ? 1 : 2) && !damaged_; ++list)
      for (int quadrant = 0; quadrant < 4; ++quadrant)
        if ((kPartitions[mb.part_shape] >> quadrant & 1) != 0 && (lists[quadrant] >> list & 1) != 0)
          read_vectors(c, address, mb, parts, list, quadrant);
  }

  // Calls code(quadrant) for the quadrants of the partition that begins in `first`.
  template <class Function>
  static void for_each_quadrant(PartShape shape, int first, Function code) {
    // A 16x8 partition that begins in 2 covers quadrants 2 and 3, and an 8x16 one that begins in 1
    // covers 1 and 3.
    const int right = shape == kPart16x16 || shape == kPart16x8,
              below = shape == kPart16x16 || shape == kPart8x16;
    for (int y = 0; y <= below; ++y)
      for (int x = 0; x <= right; ++x) code(first + x + 2 * y);
  }

  void read_references(const MbContext& c, MbInfo& mb, MbParts& parts, const uint8_t (&lists)[4], int list) {
    const int count = c.num_ref_idx_active(list);
    for (int quadrant = 0; quadrant < 4; ++quadrant) {
      if ((kPartitions[mb.part_shape] >> quadrant & 1) == 0 || (lists[quadrant] >> list & 1) == 0) continue;
      // With a single choice, or in a type that implies reference 0, no index is sent, and reading
      // one would put the reader out of step.
      const int ref = count > 1 && !is_8x8_ref0(c) ? in_.ref_idx(c, list, quadrant) : 0;
      if (ref >= count) {
        damaged_ = true;
        return;
      }
      for_each_quadrant(mb.part_shape, quadrant, [&](int covered) {
        mb.ref_idx[list][covered] = parts.ref_idx[list][covered] = static_cast<int8_t>(ref);
      });
    }
  }

  void read_vectors(const MbContext& c, int32_t address, const MbInfo& mb, MbParts& parts, int list,
                    int quadrant) {
    const VectorPrediction prediction(c, address);
    const int ref = mb.ref_idx[list][quadrant];
    if (mb.part_shape != kPart8x8) {
      const int first = decoded_block(4 * quadrant);
      const MotionVector predicted = prediction.predict_partition(list, ref, mb.part_shape, quadrant);
      const MotionVector mvd = read_mvd(c, list, first), mv = sum(predicted, mvd);
      // Stored at once for all covered blocks, because the prediction and the contexts of the next
      // partition may look at them.
      for_each_quadrant(mb.part_shape, quadrant, [&](int covered) {
        fill_blocks(parts, list, decoded_block(4 * covered), 2, 2, mv, mvd);
      });
      return;
    }
    const PartShape shape = c.sub_mb_type(quadrant).shape;
    // Sub-macroblocks use the same shapes at half the size: kPart16x8 stands for 8x4 here, which
    // is two blocks wide and one high.
    const int width = shape == kPart16x16 || shape == kPart16x8 ? 2 : 1;
    const int height = shape == kPart16x16 || shape == kPart8x16 ? 2 : 1;
    for (int i = 0; i < 4; ++i) {
      if ((kPartitions[shape] >> i & 1) == 0) continue;
      const int block = decoded_block(4 * quadrant + i);
      // The position is in luma samples. The third block of quadrant 1 is block 6, so it begins at
      // x = 8 and y = 4.
      const MotionVector predicted =
          prediction.predict(list, ref, 4 * (block & 3), 4 * (block >> 2), 4 * width);
      const MotionVector mvd = read_mvd(c, list, block);
      fill_blocks(parts, list, block, width, height, sum(predicted, mvd), mvd);
    }
  }

  MotionVector read_mvd(const MbContext& c, int list, int block) {
    int32_t difference[2];
    in_.mvd(c, list, block, difference);
    // Both components must fit the 16 bits they are stored in; the casts below would change larger
    // ones.
    for (const int32_t d : difference) damaged_ |= d < INT16_MIN || d > INT16_MAX;
    return {static_cast<int16_t>(difference[0]), static_cast<int16_t>(difference[1])};
  }

  // Sums beyond 16 bits, which only damaged streams have, wrap as in FFmpeg's H.264 decoder (seen in 5.1).
  static MotionVector sum(MotionVector a, MotionVector b) {
    return {static_cast<int16_t>(a.x + b.x), static_cast<int16_t>(a.y + b.y)};
  }

  static void fill_blocks(MbParts& parts, int list, int first, int width, int height, MotionVector mv,
                          MotionVector mvd) {
    for (int y = 0; y < height; ++y)
      for (int x = 0; x < width; ++x) {
        parts.mv[list][first + block_index(x, y)] = mv;
        parts.mvd[list][first + block_index(x, y)] = mvd;
      }
  }

  void read_pattern(const MbContext& c, MbInfo& mb) {
    const bool whole_luma = (mb.flags & kMbI16x16) != 0;
    // I_16x16 macroblocks have their pattern from mb_type already.
    if (!whole_luma) in_.coded_block_pattern(c, mb);
    if (syntax_.transform_8x8_mode && (mb.cbp & 15) != 0 && (mb.flags & kMbIntra) == 0 &&
        may_transform_8x8(c) && in_.transform_size_8x8_flag(c))
      mb.flags |= kMbTransform8x8;
    // Without a pattern no QP difference is sent, except in I_16x16 macroblocks, which always have
    // one.
    if (mb.cbp == 0 && !whole_luma) {
      qp_delta_ = 0;
      return;
    }
    qp_delta_ = in_.qp_delta(qp_delta_);
    const int lowest = -6 * (syntax_.bit_depth_luma - 8), qps = kMaxQp + 1 - lowest;
    // The standard allows half of that (7.4.5), but FFmpeg's H.264 decoder (seen in 5.1) accepts more.
    if (qp_delta_ <= -qps || qp_delta_ >= qps) {
      damaged_ = true;
      return;
    }
    // The QP wraps around its range. With 8-bit samples and QPs from 0 to 51, 50 + 5 = 55 becomes
    // 3. One correction is enough, because the check above keeps the difference smaller than the
    // range.
    qp_ += qp_delta_;
    if (qp_ < lowest) qp_ += qps;
    if (qp_ > kMaxQp) qp_ -= qps;
    mb.qp = static_cast<int8_t>(qp_);
  }

  void read_residual(const MbContext& c, MbInfo& mb, MbLevels& levels) {
    if (damaged_) return;
    const bool field = (mb.flags & kMbField) != 0;
    const uint8_t* const scan = h264::kScan4x4[field];
    // Only the arrays about to be read are cleared. The levels of parts that the pattern leaves
    // out may be old, so users have to go by `cbp` and the flags. I_16x16 macroblocks send luma DC
    // even if the pattern has no luma.
    if ((mb.cbp & 15) != 0 || (mb.flags & kMbI16x16) != 0) read_luma(c, mb, levels, scan);
    if (mb.cbp < 16) return;

    const int blocks = 2 << syntax_.chroma_format_idc;
    std::memset(levels.chroma_dc, 0, sizeof(levels.chroma_dc));
    // The DC blocks of both planes come before the first AC block. There are 4 levels per plane in
    // 4:2:0 and 8 in 4:2:2.
    for (int plane = 1; plane <= 2; ++plane)
      set_dc(mb, plane, in_.dc_block(c, kChromaDcBlock, plane, blocks, kAsSent, levels.chroma_dc[plane - 1]));
    if (mb.cbp < 32) return;
    std::memset(levels.chroma, 0, sizeof(levels.chroma));
    for (int plane = 1; plane <= 2; ++plane) {
      in_.begin_blocks(c, {plane, 2, blocks / 2});
      // The blocks of a plane are two in a row, so i gives column i & 1 and row i >> 1. AC blocks
      // start at scan position 1, since position 0 is the DC level sent above.
      for (int i = 0; i < blocks; ++i)
        read_block(c, mb, kChromaAc, plane, block_index(i & 1, i >> 1), scan + 1,
                   levels.chroma[plane - 1][i]);
    }
  }

  void read_luma(const MbContext& c, MbInfo& mb, MbLevels& levels, const uint8_t* scan) {
    const bool whole_luma = (mb.flags & kMbI16x16) != 0, large = (mb.flags & kMbTransform8x8) != 0;
    in_.begin_blocks(c, {0, 4, 4});
    if (whole_luma) {
      std::memset(levels.luma_dc, 0, sizeof(levels.luma_dc));
      set_dc(mb, 0, in_.dc_block(c, kLumaDc, 0, 16, kAsSent, levels.luma_dc));
    }
    for (int quadrant = 0; quadrant < 4; ++quadrant) {
      if ((mb.cbp >> quadrant & 1) == 0) continue;
      // The 64 levels of a quadrant lie together, either as one 8x8 block or as four 4x4 blocks in
      // decoding order.
      std::memset(levels.luma + 64 * quadrant, 0, 64 * sizeof(int16_t));
      if (large) {
        read_8x8(c, mb, quadrant, levels.luma + 64 * quadrant);
        continue;
      }
      for (int i = 4 * quadrant; i < 4 * quadrant + 4; ++i)
        read_block(c, mb, whole_luma ? kLumaAc : kLuma4x4, 0, decoded_block(i), scan + whole_luma,
                   levels.luma + 16 * i);
    }
  }

  static void set_dc(MbInfo& mb, int plane, int count) {
    mb.total_coeff_dc[plane] = static_cast<uint8_t>(count);
    // DC has bit 0 to itself; read_block() puts block b at bit b + 1.
    mb.coded_bits[plane] |= count != 0;
  }

  void read_block(const MbContext& c, MbInfo& mb, BlockKind kind, int plane, int block, const uint8_t* scan,
                  int16_t* levels) {
    const int count = in_.block(c, kind, block, scan, levels);
    mb.total_coeff[plane][block] = static_cast<uint8_t>(count);
    if (count != 0) mb.coded_bits[plane] |= 2u << block;
  }

  void read_8x8(const MbContext& c, MbInfo& mb, int quadrant, int16_t* levels) {
    const bool field = (mb.flags & kMbField) != 0;
    const int first = decoded_block(4 * quadrant);
    int count = 0;
    // A reader of whole blocks gives one count for all 64 positions, kept at the first 4x4 block.
    // Otherwise four interleaved parts are read, and each keeps its own count, which later CAVLC
    // contexts need.
    if constexpr (Reader::kWhole8x8Blocks) {
      count = in_.block8x8(c, h264::kScan8x8[field], levels);
      mb.total_coeff[0][first] = static_cast<uint8_t>(count);
    } else {
      for (int i = 0; i < 4; ++i) {
        const int block = decoded_block(4 * quadrant + i);
        const int part = in_.block(c, kLuma4x4, block, kInterleaved.scan[field][i], levels);
        mb.total_coeff[0][block] = static_cast<uint8_t>(part);
        count += part;
      }
    }
    // One nonzero level anywhere marks all four 4x4 blocks, as the transform spreads it over the
    // whole quadrant.
    if (count != 0) mb.coded_bits[0] |= 0b110011u << (1 + first);
  }

  // Keeps the motion for direct prediction in later pictures, and for the loop filter.
  void keep_motion(const MbContext& c, int32_t address, const MbInfo& mb, const MbParts& parts) {
    // The first half of `motion` belongs to the frame or top field, the second to the bottom
    // field, so the second field of a frame doesn't overwrite the first.
    const size_t begin = picture_.is_bottom() ? picture_.frame->motion.size() / 2 : 0;
    ColocatedMb& kept = picture_.frame->motion[begin + static_cast<size_t>(address)];
    kept.intra = (mb.flags & kMbIntra) != 0;
    kept.field = (mb.flags & kMbField) != 0;
    const bool mbaff_field = syntax_.mbaff && kept.field;
    for (int list = 0; list < 2; ++list)
      for (int quadrant = 0; quadrant < 4; ++quadrant) {
        const int ref = parts.ref_idx[list][quadrant];
        kept.ref_idx[list][quadrant] = static_cast<int8_t>(ref);
        uint32_t& id = kept.ref_id[list][quadrant];
        id = 0;
        if (ref < 0) continue;
        const RefPicture picture = slice_.refs.at(list, ref, mbaff_field, c.is_bottom_of_pair());
        // An index means different pictures in different slices, so the picture itself is kept as
        // well. Four times the frame's id leaves the low two bits for the structure.
        id = 4 * picture.frame->id + static_cast<uint32_t>(picture.structure);
      }
    std::memcpy(kept.mv, parts.mv, sizeof(kept.mv));
  }

  StreamPicture& picture_;
  StreamSlice& slice_;
  const SliceSyntax& syntax_;
  Reader& in_;
  const DirectMotion direct_;
  const uint32_t slice_flags_;
  int qp_;
  int qp_delta_ = 0;  // of the macroblock before
  // Stays set once set; the object serves a single slice.
  bool damaged_ = false;
};

}  // namespace

const char* read_slice_data(StreamPicture& picture, size_t slice_index) {
  const StreamSlice& slice = picture.slices[slice_index];
  const SliceSyntax syntax = syntax_of(picture, slice);
  if (slice.first_mb < 0 || slice.first_mb >= picture.width * picture.height)
    return "a slice begins outside its picture";
  RbspReader reader(slice.rbsp);
  if (!syntax.cabac) {
    // CAVLC data goes on at the very bit where the header ends.
    reader.skip(slice.data_begin);
    CavlcReader in(reader);
    return SliceDataReader<CavlcReader>(picture, slice_index, syntax, in).read();
  }
  // CABAC data starts at the next whole byte: a `data_begin` of 45 bits gives byte 6, and so does
  // 48. The minimum keeps subspan() within the data if the header reaches its end.
  const size_t begin = std::min((slice.data_begin + 7) / 8, slice.rbsp.size());
  CabacReader in(syntax, std::span(slice.rbsp).subspan(begin));
  return SliceDataReader<CabacReader>(picture, slice_index, syntax, in).read();
}

}  // namespace h264out
