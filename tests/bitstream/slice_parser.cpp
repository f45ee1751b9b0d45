/*
 * Decodes the macroblock data of one H.264 slice, in CAVLC or CABAC, into a ParsedMb for each
 * address. parse() walks the addresses, settles skipping and field mode, and lets
 * macroblock_layer() call the readers in the order of the bitstream. Each reader stores its
 * element in the current macroblock at once, because contexts and code tables of later elements
 * come from there through neighbour(). The arithmetic decoder, the running QP and the last QP
 * delta carry over from one macroblock to the next. Broken data clears ok_, which stops parse()
 * after the macroblock at hand, so ok() has to be asked before the result is used.
 */
#include "slice_parser.h"

#include <algorithm>
#include <cstdlib>
#include <string>

#include "h264/cabac_tables.h"
#include "h264/vlc_tables.h"

namespace h264out::test {
namespace {

// Column and row of each 4x4 block in coding order, which goes through one quadrant after the
// other: block 6 lies at column 2, row 1.
constexpr int kBlockX[16] = {0, 1, 0, 1, 2, 3, 2, 3, 0, 1, 0, 1, 2, 3, 2, 3};
constexpr int kBlockY[16] = {0, 0, 1, 1, 0, 0, 1, 1, 2, 2, 3, 3, 2, 2, 3, 3};

// Finds the code that the next bits make up in a row of a table; -1 if there is none.
template <class Table>
int read_code(RbspReader& reader, const Table& codes, int count) {
  // The code grows from its first bit on. Its length has to match as well as its value, since 1
  // and 01 both have the value 1.
  uint32_t bits = 0;
  for (int length = 1; length <= 16; ++length) {
    bits = 2 * bits + reader.u(1);
    for (int i = 0; i < count; ++i)
      if (codes(i).length == length && codes(i).bits == bits) return i;
  }
  // Sixteen bits have been consumed by now, so callers must treat -1 as an error and not try
  // another table.
  return -1;
}

}  // namespace

// mbs_ takes its size from the member grid_, not from the parameter, which has been moved from.
// This needs grid_ to be declared before mbs_.
SliceParser::SliceParser(const SliceSyntax& syntax, MbGrid grid, RbspReader& reader)
    : s_(syntax), grid_(std::move(grid)), r_(reader), mbs_(grid_.field.size()), qp_(syntax.qp) {
  for (int i = 0; i < 1024; ++i) {
    const h264::CabacInit init = h264::kCabacInit[s_.type == kSliceI ? 0 : 1][i];
    // With m = 20, n = -15 and QP 26 this gives (520 >> 4) - 15 = 17, so the likelier bin is 0 and
    // the state 63 - 17 = 46. The QP is limited to 0 first, as high bit depths allow negative
    // ones.
    const int state = std::clamp(((init.m * std::clamp(s_.qp, 0, 51)) >> 4) + init.n, 1, 126);
    mps_[i] = state > 63;
    state_[i] = state > 63 ? state - 64 : 63 - state;
  }
}

// Takes samples relative to the current macroblock and returns blocks of 4x4. The position may lie
// in the current macroblock itself. The pointer stays valid, because mbs_ never changes its size
// after construction.
SliceParser::Neighbour SliceParser::neighbour(int x, int y, int w, int h) const {
  const MbGrid::Place place = grid_.locate(address_, x, y, w, h);
  return {place.mb < 0 ? nullptr : &mbs_[place.mb], place.x / 4, place.y / 4};
}

// Contexts are left alone, so that they survive a macroblock of raw samples. Nothing is aligned
// here: the reader must already stand at the first bit of arithmetic code.
void SliceParser::start_arithmetic() {
  range_ = 510;
  offset_ = r_.u(9);
}

int SliceParser::decision(int ctx) {
  // Between calls the range is 256 to 510, so bits 6 and 7 choose one of four columns: 510 >> 6 is
  // 7, which gives column 3.
  const uint32_t lps = h264::kRangeTabLps[state_[ctx]][range_ >> 6 & 3];
  range_ -= lps;
  int bin = mps_[ctx];
  if (offset_ >= range_) {
    bin = 1 - bin;
    offset_ -= range_;
    range_ = lps;
    // The likelier bin changes sides only in state 0, and this has to be tested before the next
    // line replaces the state.
    if (state_[ctx] == 0) mps_[ctx] = 1 - mps_[ctx];
    state_[ctx] = h264::kTransIdxLps[state_[ctx]];
  } else if (state_[ctx] < 62) {
    ++state_[ctx];
  }
  // Every doubling takes in one bit. A range of 6 needs six of them to get to 384.
  for (; range_ < 256; range_ *= 2) offset_ = 2 * offset_ + r_.u(1);
  return bin;
}

// Both values are equally likely here, so the offset is doubled in place of halving the range, and
// the range needs no renewal.
int SliceParser::bypass() {
  offset_ = 2 * offset_ + r_.u(1);
  if (offset_ < range_) return 0;
  offset_ -= range_;
  return 1;
}

int SliceParser::terminate() {
  range_ -= 2;
  // After a 1 no more bits are fetched, so the reader stays right behind the arithmetic code. The
  // decoder can't go on from here without start_arithmetic().
  if (offset_ >= range_) return 1;
  for (; range_ < 256; range_ *= 2) offset_ = 2 * offset_ + r_.u(1);
  return 0;
}

// Counts ones up to the first zero, with a context of its own for the first bin. The limit ends
// the loop on broken data.
int SliceParser::unary(int first, int other) {
  int value = 0;
  while (value < 1000 && decision(value == 0 ? first : other)) ++value;
  return value;
}

// Each leading 1 adds 1 << k and raises k, then k plain bits follow. From k = 3 the bins 1, 0,
// 0101 give 8 + 5 = 13. The limit of 24 keeps the shifts within an int.
int SliceParser::exp_golomb(int k) {
  int value = 0;
  for (; k < 24 && bypass(); ++k) value += 1 << k;
  while (k-- > 0) value += bypass() << k;
  return value;
}

std::vector<ParsedMb> SliceParser::parse() {
  if (s_.cabac) start_arithmetic();
  uint32_t run = 0;
  bool run_known = false, more = true;
  for (address_ = grid_.first_mb; more && ok_; ++address_) {
    // The slice goes on though the picture is full, which only broken data does.
    if (address_ >= static_cast<int>(mbs_.size())) {
      ok_ = false;
      break;
    }
    const bool bottom = s_.mbaff && address_ % 2 != 0;
    mb_ = &mbs_[address_];
    // The skip flag comes before the field flag, but its contexts need to know the mode of the
    // pair. So the mode is inferred first, and read_field_flag() replaces it if the flag is sent.
    if (s_.mbaff && (!bottom || top_skipped_))
      grid_.field[address_ & ~1] = grid_.field[address_ | 1] = inferred_field();
    if (s_.type != kSliceI) {
      if (s_.cabac) {
        mb_->skip = read_skip_cabac();
      } else {
        // A run of 2 skips this macroblock and the next without reading again. The run is then 0
        // but still known, so the macroblock after them is read without another run in front of
        // it.
        if (!run_known) run = r_.ue();
        run_known = run > 0;
        mb_->skip = run > 0;
        if (run > 0) --run;
        // A run is followed by a macroblock unless the slice ends.
        if (mb_->skip && run == 0) run_known = r_.more_data();
      }
    }
    if (!mb_->skip) {
      if (s_.mbaff && (!bottom || top_skipped_)) read_field_flag();
      // With CABAC the difference is what the arithmetic decoder has fetched meanwhile, not the
      // exact length of the elements.
      const size_t begin = r_.position();
      macroblock_layer();
      mb_->bits = r_.position() - begin;
      run_known = false;
    } else {
      mb_->kind = ParsedMb::kInter;
      mb_->qp = qp_;
      // The context of the next QP delta looks at the macroblock before it in coding order, and a
      // skipped one counts as having no delta.
      last_delta_ = 0;
    }
    mb_->field = grid_.field[address_];
    // A skipped top macroblock has only the inferred mode. If the bottom one brings the flag, it
    // holds for both.
    if (bottom) mbs_[address_ - 1].field = mb_->field;
    top_skipped_ = !bottom && mb_->skip;
    // Skipped macroblocks may be left when the data is used up, so the run counts too. With CABAC
    // a pair has its end flag after the bottom macroblock only, and `more` stays true in between.
    if (!s_.cabac)
      more = run > 0 || r_.more_data();
    else if (!s_.mbaff || bottom)
      more = !terminate();
  }
  return mbs_;
}

// The pair on the left decides, then the one above, and without either it is a pair of frame
// macroblocks. Asking from the top address gives both halves the same answer.
bool SliceParser::inferred_field() const {
  const MbGrid::Place left = grid_.locate_as(true, address_ & ~1, -1, 0, 16, 16);
  const MbGrid::Place above = grid_.locate_as(true, address_ & ~1, 0, -1, 16, 16);
  return left.mb >= 0 ? grid_.field[left.mb] : above.mb >= 0 && grid_.field[above.mb];
}

bool SliceParser::read_skip_cabac() {
  const ParsedMb *a = mb_a(), *b = mb_b();
  // A neighbour raises the context if it is there and not skipped: in a P slice with two such
  // neighbours it is 13.
  return decision((s_.type == kSliceP ? 11 : 24) + (a && !a->skip) + (b && !b->skip));
}

void SliceParser::read_field_flag() {
  bool flag;
  if (s_.cabac) {
    const MbGrid::Place left = grid_.locate_as(true, address_ & ~1, -1, 0, 16, 16);
    const MbGrid::Place above = grid_.locate_as(true, address_ & ~1, 0, -1, 16, 16);
    flag = decision(70 + (left.mb >= 0 && grid_.field[left.mb]) + (above.mb >= 0 && grid_.field[above.mb]));
  } else {
    flag = r_.flag();
  }
  // Both addresses of the pair are set, since neighbours are located by the mode of the macroblock
  // they belong to.
  grid_.field[address_ & ~1] = grid_.field[address_ | 1] = flag;
}

void SliceParser::macroblock_layer() {
  mb_->mb_type = read_mb_type();
  classify(mb_->mb_type);
  // Samples end the macroblock: no prediction, pattern or QP delta follows, and read_samples()
  // sets the QP itself.
  if (mb_->kind == ParsedMb::kIPcm) return read_samples();
  read_sub_types();
  if (mb_->kind == ParsedMb::kINxN) {
    // This flag has to come before the modes, because it decides whether 4 or 16 of them are sent.
    if (s_.transform_8x8_mode) read_transform_flag();
    read_intra_modes();
  }
  if (mb_->intra() && s_.chroma_format_idc != kChroma400) read_chroma_mode();
  if (mb_->kind == ParsedMb::kInter) read_motion();
  // The type of a 16x16 intra macroblock already includes its pattern, which classify() has
  // stored. The other kinds send it.
  if (mb_->kind != ParsedMb::kI16x16) {
    read_cbp();
    if ((mb_->cbp & 15) != 0 && s_.transform_8x8_mode && !mb_->intra()) read_transform_flag();
  }
  if (mb_->cbp != 0 || mb_->kind == ParsedMb::kI16x16) {
    read_qp_delta();
    read_residual();
  } else {
    last_delta_ = 0;
  }
  mb_->qp = qp_;
}

// Returns 0 for NxN, 25 for samples, and 1 to 24 for 16x16, built from luma, chroma and mode.
// Luma, chroma without AC and mode 2 give 1 + 12 + 4 + 2 = 19, which classify() takes apart again.
int SliceParser::intra_type_cabac(int prefix, int luma, int chroma, int chroma_ac, int mode0, int mode1) {
  if (!decision(prefix)) return 0;
  if (terminate()) return 25;
  int type = 1 + 12 * decision(luma);
  if (decision(chroma)) type += 4 + 4 * decision(chroma_ac);
  type += 2 * decision(mode0);
  return type + decision(mode1);
}

int SliceParser::read_mb_type() {
  if (!s_.cabac) return r_.ue();
  const ParsedMb *a = mb_a(), *b = mb_b();
  if (s_.type == kSliceI) {
    const int inc = (a && a->kind != ParsedMb::kINxN) + (b && b->kind != ParsedMb::kINxN);
    return intra_type_cabac(3 + inc, 6, 7, 8, 9, 10);
  }
  std::string bins;
  if (s_.type == kSliceP) {
    if (decision(14)) return 5 + intra_type_cabac(17, 18, 19, 19, 20, 20);
    const int first = decision(15);
    const int second = decision(first ? 17 : 16);
    // The bins 0, 0 mean type 0, 0, 1 type 3, 1, 0 type 2 and 1, 1 type 1.
    return first ? (second ? 1 : 2) : (second ? 3 : 0);
  }
  const auto coded = [](const ParsedMb* mb) { return mb && !mb->skip && mb->kind != ParsedMb::kDirect; };
  if (!decision(27 + coded(a) + coded(b))) return 0;
  // The position in this table plus one is the type, so the order matters. The last string, number
  // 23, is the prefix of intra types. No string begins another one, so the first match is final.
  static const char* const kBins[] = {"00",     "01",     "10000",  "10001",  "10010",  "10011",
                                      "10100",  "10101",  "10110",  "10111",  "11110",  "110000",
                                      "110001", "110010", "110011", "110100", "110101", "110110",
                                      "110111", "111000", "111001", "11111",  "11101"};
  while (bins.size() < 7) {
    bins += decision(bins.empty() ? 30 : bins == "1" ? 31 : 32) ? '1' : '0';
    const auto found = std::find(std::begin(kBins), std::end(kBins), bins);
    if (found == std::end(kBins)) continue;
    const int type = 1 + static_cast<int>(found - std::begin(kBins));
    return type < 23 ? type : 23 + intra_type_cabac(32, 33, 34, 34, 35, 35);
  }
  ok_ = false;
  return 0;
}

// Fills in what the later elements depend on.
void SliceParser::classify(int type) {
  const int first_intra = s_.type == kSliceI ? 0 : s_.type == kSliceP ? 5 : 23;
  const int intra = type - first_intra;
  for (int quadrant = 0; quadrant < 4; ++quadrant) uses_[0][quadrant] = uses_[1][quadrant] = 0;
  if (intra >= 0) {
    mb_->kind = intra == 0 ? ParsedMb::kINxN : intra == 25 ? ParsedMb::kIPcm : ParsedMb::kI16x16;
    // For type 19 the luma part is 15, as 19 > 12, and the chroma part is 18 / 4 % 3 = 1, so cbp
    // becomes 31.
    if (mb_->kind == ParsedMb::kI16x16) mb_->cbp = (intra > 12 ? 15 : 0) + 16 * ((intra - 1) / 4 % 3);
    return;
  }
  mb_->kind = s_.type == kSliceB && type == 0 ? ParsedMb::kDirect : ParsedMb::kInter;
  if (mb_->kind == ParsedMb::kDirect) return;
  // Table 7-14 for types 4 to 21: the lists of the first and the second part, 1: list 0, 2: list 1, 3: both.
  static constexpr int kLists[9][2] = {{1, 1}, {2, 2}, {1, 2}, {2, 1}, {1, 3},
                                       {2, 3}, {3, 1}, {3, 2}, {3, 3}};
  int shape = type, lists[2] = {1, 1};  // shape 0 16x16, 1 16x8, 2 8x16, 3 8x8
  if (s_.type == kSliceB) {
    // From type 4 to 21 even ones are 16x8 and odd ones 8x16, and two neighbours share a row of
    // kLists. Type 9 is 8x16 with row 2: list 0 on the left, list 1 on the right.
    shape = type <= 3 ? 0 : type == 22 ? 3 : 1 + type % 2;
    for (int part = 0; part < 2; ++part)
      lists[part] = type <= 3 ? type : type == 22 ? 0 : kLists[type / 2 - 2][part];
  }
  for (int quadrant = 0; quadrant < 4; ++quadrant) {
    const int part = shape == 1 ? quadrant / 2 : shape == 2 ? quadrant % 2 : 0;
    // A partition goes by the number of its first quadrant: 0, 0, 2, 2 for 16x8 and 0, 1, 0, 1 for
    // 8x16. read_motion() relies on the first quadrant having the lowest number.
    partitions_[quadrant] = shape == 0 ? 0 : shape == 1 ? quadrant & 2 : shape == 2 ? quadrant & 1 : quadrant;
    uses_[0][quadrant] = lists[part] & 1;
    uses_[1][quadrant] = lists[part] >> 1;
  }
}

void SliceParser::read_sub_types() {
  const bool parts_8x8 = mb_->kind == ParsedMb::kInter && mb_->mb_type == (s_.type == kSliceP ? 3 : 22);
  for (int quadrant = 0; parts_8x8 && quadrant < 4; ++quadrant) {
    int& type = mb_->sub_mb_type[quadrant];
    if (!s_.cabac) {
      type = r_.ue();
    } else if (s_.type == kSliceP) {
      type = decision(21) ? 0 : -1;
    } else {
      type = -1;
      if (decision(36)) {
        if (!decision(37))
          type = 1 + decision(39);
        else if (!decision(38))
          type = 3 + 2 * decision(39) + decision(39);
      }
    }
    // Only undivided 8x8 parts are accepted, type 0 in P and 1 to 3 in B. Smaller parts and direct
    // ones clear ok_, and so does the -1 from above.
    ok_ = ok_ && type >= (s_.type == kSliceB) && type <= (s_.type == kSliceB ? 3 : 0);
    if (s_.type == kSliceB) uses_[0][quadrant] = type != 2, uses_[1][quadrant] = type != 1;
  }
}

void SliceParser::read_transform_flag() {
  const ParsedMb *a = mb_a(), *b = mb_b();
  mb_->transform_8x8 = s_.cabac ? decision(399 + (a && a->transform_8x8) + (b && b->transform_8x8)) : r_.u(1);
}

void SliceParser::read_intra_modes() {
  // With the 8x8 transform only entries 0, 4, 8 and 12 are filled, one for each quadrant.
  for (int i = 0; i < 16; i += mb_->transform_8x8 ? 4 : 1) {
    if (s_.cabac) {
      mb_->intra_rem[i] = decision(68) ? -1 : decision(69) + 2 * decision(69) + 4 * decision(69);
      continue;
    }
    mb_->intra_rem[i] = r_.flag() ? -1 : static_cast<int>(r_.u(3));
  }
}

void SliceParser::read_chroma_mode() {
  if (!s_.cabac) {
    mb_->chroma_pred_mode = r_.ue();
    return;
  }
  const ParsedMb *a = mb_a(), *b = mb_b();
  int& mode = mb_->chroma_pred_mode;
  // Macroblocks that send no chroma mode keep 0 and so do not raise the context.
  mode = decision(64 + (a && a->chroma_pred_mode != 0) + (b && b->chroma_pred_mode != 0));
  while (mode > 0 && mode < 3 && decision(67)) ++mode;
}

void SliceParser::read_motion() {
  for (int list = 0; list < 2; ++list) {
    // A field macroblock in an MBAFF frame refers to single fields, so 3 frames make 6 indices.
    const int count = s_.num_ref_idx_active[list] << (s_.mbaff && grid_.field[address_]);
    for (int quadrant = 0; quadrant < 4; ++quadrant) {
      int& ref = mb_->ref_idx[list][quadrant];
      if (partitions_[quadrant] != quadrant)
        ref = mb_->ref_idx[list][partitions_[quadrant]];
      else if (uses_[list][quadrant] && count > 1)
        ref = s_.cabac ? read_ref_idx(list, quadrant) : count == 2 ? !r_.u(1) : r_.ue();
      // Later partitions of the macroblock already look at the whole of this one.
      for (int other = quadrant + 1; other < 4; ++other)
        if (partitions_[other] == quadrant) mb_->ref_idx[list][other] = ref;
    }
  }
  for (int list = 0; list < 2; ++list) {
    for (int quadrant = 0; quadrant < 4; ++quadrant) {
      // All indices of both lists come before the first vector. A vector is sent once for each
      // partition and list in use, and the others keep 0.
      if (partitions_[quadrant] != quadrant || !uses_[list][quadrant]) continue;
      const int x = s_.cabac ? read_mvd(list, quadrant, 0) : r_.se();
      const int y = s_.cabac ? read_mvd(list, quadrant, 1) : r_.se();
      for (int other = quadrant; other < 4; ++other)
        if (partitions_[other] == quadrant) mb_->mvd[list][other][0] = x, mb_->mvd[list][other][1] = y;
    }
  }
}

int SliceParser::read_ref_idx(int list, int quadrant) {
  const int x = quadrant % 2 * 8, y = quadrant / 2 * 8;
  const auto large = [&](Neighbour n) {
    if (!n.mb) return false;
    // A field index counts twice as fine as a frame index. Seen from a frame macroblock, index 1
    // of a field neighbour is therefore 0 and not large.
    const bool halved = s_.mbaff && !grid_.field[address_] && grid_.field[n.mb - mbs_.data()];
    return (n.mb->ref_idx[list][n.x / 2 + n.y / 2 * 2] >> halved) > 0;
  };
  if (!decision(54 + large(neighbour(x - 1, y)) + 2 * large(neighbour(x, y - 1)))) return 0;
  return 1 + unary(58, 59);
}

int SliceParser::read_mvd(int list, int quadrant, int component) {
  const int x = quadrant % 2 * 8, y = quadrant / 2 * 8;
  const auto size = [&](Neighbour n) {
    if (!n.mb) return 0;
    const int value = std::abs(n.mb->mvd[list][n.x / 2 + n.y / 2 * 2][component]);
    // Vertical vectors of field macroblocks are in rows of a field, so a neighbour of the other
    // mode is halved or doubled before the sum is made.
    if (component == 0 || grid_.field[address_] == grid_.field[n.mb - mbs_.data()]) return value;
    return grid_.field[address_] ? value / 2 : 2 * value;
  };
  const int sum = size(neighbour(x - 1, y)) + size(neighbour(x, y - 1));
  const int ctx = component == 0 ? 40 : 47;
  if (!decision(ctx + (sum < 3 ? 0 : sum > 32 ? 2 : 1))) return 0;
  // Up to 9 the size is unary, and the rest follows as Exp-Golomb code: 12 is 9 ones and then
  // exp_golomb(3) = 3. The sign comes last and is missing for 0.
  int value = 1;
  while (value < 9 && decision(ctx + std::min(value + 2, 6))) ++value;
  if (value == 9) value += exp_golomb(3);
  return bypass() ? -value : value;
}

void SliceParser::read_cbp() {
  if (!s_.cabac) {
    const uint32_t code = r_.ue();
    const bool inter = !mb_->intra();
    // The table leads from pattern to code, so it is searched backwards. Monochrome has 16
    // patterns, as there is no chroma part.
    for (int cbp = 0; cbp < (s_.chroma_format_idc == kChroma400 ? 16 : 48); ++cbp)
      if ((s_.chroma_format_idc == kChroma400 ? h264::kCbpCodeNumLuma[inter][cbp]
                                              : h264::kCbpCodeNum[inter][cbp]) == code)
        mb_->cbp = cbp;
    return;
  }
  for (int quadrant = 0; quadrant < 4; ++quadrant) {
    const int x = quadrant % 2 * 8, y = quadrant / 2 * 8;
    const auto lacks = [&](Neighbour n) {
      return n.mb && n.mb->kind != ParsedMb::kIPcm && (n.mb->cbp >> (n.x / 2 + n.y / 2 * 2) & 1) == 0;
    };
    // Each bit is stored at once, because quadrants 1 to 3 find their neighbours partly in this
    // same macroblock.
    mb_->cbp |= decision(73 + lacks(neighbour(x - 1, y)) + 2 * lacks(neighbour(x, y - 1))) << quadrant;
  }
  if (s_.chroma_format_idc == kChroma400) return;
  const auto has = [](const ParsedMb* mb, int chroma) {
    return mb && (mb->kind == ParsedMb::kIPcm || mb->cbp / 16 >= chroma);
  };
  if (!decision(77 + has(mb_a(), 1) + 2 * has(mb_b(), 1))) return;
  mb_->cbp += 16 + 16 * decision(81 + has(mb_a(), 2) + 2 * has(mb_b(), 2));
}

void SliceParser::read_qp_delta() {
  int delta = 0;
  if (!s_.cabac) {
    delta = r_.se();
  } else if (decision(60 + (last_delta_ != 0))) {
    const int code = 1 + unary(62, 63);
    // Codes 1, 2, 3, 4 stand for 1, -1, 2, -2.
    delta = code % 2 != 0 ? (code + 1) / 2 : -code / 2;
  }
  const int offset = 6 * (s_.bit_depth_luma - 8);
  ok_ = ok_ && delta >= -(26 + offset / 2) && delta <= 25 + offset / 2;
  // The QP wraps around its range: with 8 bits 50 + 5 becomes 107 % 52 = 3. With 10 bits the
  // offset is 12 and the range -12 to 51.
  qp_ = (qp_ + delta + 52 + 2 * offset) % (52 + offset) - offset;
  last_delta_ = delta;
}

void SliceParser::read_samples() {
  r_.align();
  const int chroma = s_.chroma_format_idc == kChroma400 ? 0 : 64 << s_.chroma_format_idc;
  for (int i = 0; i < 256; ++i) mb_->levels.push_back(r_.u(s_.bit_depth_luma));
  for (int i = 0; i < chroma; ++i) mb_->levels.push_back(r_.u(s_.bit_depth_chroma));
  // To its neighbours a macroblock of samples looks as if all its blocks were full.
  for (auto& plane : mb_->total_coeff) std::fill(std::begin(plane), std::end(plane), 16);
  for (auto& plane : mb_->coded) std::fill(std::begin(plane), std::end(plane), true);
  last_delta_ = 0;
  mb_->qp = qp_;
  if (s_.cabac) start_arithmetic();
}

void SliceParser::read_residual() {
  if (mb_->kind == ParsedMb::kI16x16) block(0, 0, 0, 0, 16);
  for (int i = 0; i < 16; ++i) {
    if ((mb_->cbp >> (i / 4) & 1) == 0) continue;
    // CABAC sends an 8x8 block as 64 levels, while CAVLC sends four blocks of 16 in its place.
    if (s_.cabac && mb_->transform_8x8) {
      if (i % 4 == 0) block(5, 0, kBlockX[i], kBlockY[i], 64);
    } else {
      const bool ac = mb_->kind == ParsedMb::kI16x16;
      block(ac ? 1 : 2, 0, kBlockX[i], kBlockY[i], ac ? 15 : 16);
    }
  }
  const int blocks = 2 << s_.chroma_format_idc;
  // The DC blocks of both chroma planes come before the AC blocks of either.
  for (int plane = 1; plane < 3 && mb_->cbp >= 16; ++plane) block(3, plane, 0, 0, blocks);
  for (int plane = 1; plane < 3 && mb_->cbp >= 32; ++plane)
    for (int i = 0; i < blocks; ++i)
      block(4, plane, blocks == 16 ? kBlockX[i] : i % 2, blocks == 16 ? kBlockY[i] : i / 2, 15);
}

// Reads a block of levels. `cat` is ctxBlockCat.
void SliceParser::block(int cat, int plane, int x, int y, int size) {
  const std::vector<int> levels =
      s_.cabac ? block_cabac(cat, plane, x, y, size) : block_cavlc(cat, plane, x, y, size);
  mb_->levels.insert(mb_->levels.end(), levels.begin(), levels.end());
  const int count = size - static_cast<int>(std::count(levels.begin(), levels.end(), 0));
  if (cat == 0 || cat == 3) {
    // DC blocks have a flag of their own in entry 16 and leave total_coeff alone, which CAVLC
    // reads for single 4x4 blocks.
    mb_->coded[plane][16] = count != 0;
    return;
  }
  mb_->total_coeff[plane][x + 4 * y] = count;
  mb_->coded[plane][x + 4 * y] = count != 0;
  // An 8x8 block sends no coded flag and holds at least one level, so all its four 4x4 blocks
  // count as coded.
  for (int i = 0; cat == 5 && i < 4; ++i) mb_->coded[0][x + i % 2 + 4 * (y + i / 2)] = true;
}

std::vector<int> SliceParser::block_cabac(int cat, int plane, int x, int y, int size) {
  const int w = cat == 4 && s_.chroma_format_idc < kChroma444 ? 8 : 16,
            h = cat == 4 && s_.chroma_format_idc == kChroma420 ? 8 : 16;
  const bool dc = cat == 0 || cat == 3;
  const auto coded = [&](Neighbour n) {
    // Beyond the edge of the slice blocks count as coded for intra macroblocks and as empty for
    // the others.
    if (!n.mb) return mb_->intra();
    return n.mb->coded[plane][dc ? 16 : n.x + 4 * n.y];
  };
  std::vector<int> levels(size);
  if (cat != 5) {
    const bool a = coded(neighbour(4 * x - 1, 4 * y, w, h)), b = coded(neighbour(4 * x, 4 * y - 1, w, h));
    if (!decision(85 + 4 * cat + a + 2 * b)) return levels;
  }
  const bool field = grid_.field[address_];
  constexpr int kOffset[6] = {0, 15, 29, 44, 47, 0}, kLevelOffset[6] = {0, 10, 20, 30, 39, 0};
  const int significant = (cat == 5 ? (field ? 436 : 402) : field ? 277 : 105) + kOffset[cat];
  const int last = (cat == 5 ? (field ? 451 : 417) : field ? 338 : 166) + kOffset[cat];
  std::vector<int> found;
  for (int i = 0; i < size; ++i) {
    const int chroma = std::min(i / std::max(size / 4, 1), 2);
    const int inc = cat == 3 ? chroma : cat == 5 && i < 63 ? h264::kSignificantInc8x8[field][i] : i;
    const int last_inc = cat == 3 ? chroma : cat == 5 && i < 63 ? h264::kLastInc8x8[i] : i;
    // The last position has no flags: if the loop gets there, its level can't be 0, or an earlier
    // one would have been marked as the last.
    if (i < size - 1 && !decision(significant + inc)) continue;
    found.push_back(i);
    if (i < size - 1 && decision(last + last_inc)) break;
  }
  const int ctx = (cat == 5 ? 426 : 227) + kLevelOffset[cat];
  int ones = 0, above = 0;
  // Levels come from the highest frequency down, and their contexts depend on how many ones and
  // larger levels came before. After two ones the first bin takes context 3, and after any larger
  // level context 0.
  for (auto i = found.rbegin(); i != found.rend(); ++i) {
    int level = 1;
    if (decision(ctx + (above != 0 ? 0 : std::min(4, 1 + ones)))) {
      ++level;
      while (level < 15 && decision(ctx + 5 + std::min(4 - (cat == 3), above))) ++level;
      if (level == 15) level += exp_golomb(0);
      ++above;
    } else {
      ++ones;
    }
    levels[*i] = bypass() ? -level : level;
  }
  return levels;
}

int SliceParser::read_level(int suffix_length) {
  int prefix = 0;
  while (prefix < 30 && !r_.flag()) ++prefix;
  int code = std::min(15, prefix) << suffix_length;
  // The suffix has mostly suffix_length bits. Prefix 14 with length 0 takes 4, so that with bits
  // 0011 the code is 17, and prefixes from 15 on take prefix - 3.
  const int size = prefix == 14 && suffix_length == 0 ? 4 : prefix >= 15 ? prefix - 3 : suffix_length;
  if (size > 0) code += r_.u(size);
  if (prefix >= 15 && suffix_length == 0) code += 15;
  if (prefix >= 16) code += (1 << (prefix - 3)) - 4096;
  return code;
}

std::vector<int> SliceParser::block_cavlc(int cat, int plane, int x, int y, int size) {
  const int w = cat == 4 && s_.chroma_format_idc < kChroma444 ? 8 : 16,
            h = cat == 4 && s_.chroma_format_idc == kChroma420 ? 8 : 16;
  int table = 0;
  if (cat == 3) {
    table = size == 4 ? h264::kTokenChromaDc420 : size == 8 ? h264::kTokenChromaDc422 : 0;
  } else {
    const Neighbour a = neighbour(4 * x - 1, 4 * y, w, h), b = neighbour(4 * x, 4 * y - 1, w, h);
    const int na = a.mb ? a.mb->total_coeff[plane][a.x + 4 * a.y] : 0;
    const int nb = b.mb ? b.mb->total_coeff[plane][b.x + 4 * b.y] : 0;
    // With both neighbours it is their rounded mean, 3 and 4 giving 4, and otherwise the count of
    // the one that exists, as the other adds 0.
    const int nc = a.mb && b.mb ? (na + nb + 1) / 2 : na + nb;
    table = nc < 2 ? 0 : nc < 4 ? 1 : nc < 8 ? 2 : 3;
  }
  const int token = read_code(
      r_, [&](int i) { return h264::kCoeffToken[table][i / 17][i % 17]; }, 68);
  std::vector<int> levels(size);
  // A token is 17 times the trailing ones plus the number of levels: 38 means 2 ones among 4
  // levels.
  ok_ = ok_ && token >= 0 && token % 17 <= size;
  const int ones = token / 17, total = token % 17;
  if (!ok_ || total == 0) return levels;
  std::vector<int> values;
  int suffix_length = total > 10 && ones < 3 ? 1 : 0;
  for (int i = 0; i < total; ++i) {
    if (i < ones) {
      values.push_back(r_.flag() ? -1 : 1);
      continue;
    }
    // After fewer than three trailing ones the next level can't be 1 or -1, so its code is sent 2
    // smaller.
    const int code = read_level(suffix_length) + (i == ones && ones < 3 ? 2 : 0);
    // Even codes are positive: 2 gives 2 and 3 gives -2.
    values.push_back(code % 2 == 0 ? (code + 2) / 2 : (-code - 1) / 2);
    if (suffix_length == 0) suffix_length = 1;
    if (std::abs(values.back()) > 3 << (suffix_length - 1) && suffix_length < 6) ++suffix_length;
  }
  int zeros = 0;
  if (total < size) {
    const auto code = [&](int i) {
      return size == 4   ? h264::kTotalZerosDc420[total - 1][i]
             : size == 8 ? h264::kTotalZerosDc422[total - 1][i]
                         : h264::kTotalZeros4x4[total - 1][i];
    };
    zeros = read_code(r_, code, std::min(size, 16));
  }
  // Levels are set from the last position down: 3 levels with 2 zeros start at position 4. The
  // zeros left over at the end belong in front of the first level, so no run is read for it.
  for (int i = 0, at = total + zeros - 1; i < total; ++i) {
    ok_ = ok_ && zeros >= 0 && at >= 0 && at < size;
    if (!ok_) return levels;
    levels[at--] = values[i];
    if (zeros == 0 || i == total - 1) continue;
    const int run = read_code(
        r_, [&](int k) { return h264::kRunBefore[std::min(zeros, 7) - 1][k]; }, 15);
    at -= run;
    zeros -= run;
  }
  return levels;
}

}  // namespace h264out::test
