/*
 * Decodes the CAVLC elements of a slice: a block's coeff_token gives the number of levels, then
 * come the levels, the total of zeros and the runs between them. Codes are looked up in tables
 * that are filled once from the code lists and indexed by leading zeros. begin_blocks() must have
 * set grid_ before token_class() is used, since that picks the table from the counts of
 * neighbouring blocks. Errors set failed_ or fail the bit reader, and reading may go on
 * afterwards.
 */
#include "reader/cavlc_reader.h"

#include <algorithm>
#include <array>
#include <bit>

#include "h264/vlc_tables.h"

namespace h264out {
namespace {

// Decodes variable-length codes of up to 16 bits that have few bits after their first 1.
class CodeTable {
 public:
  struct Entry {
    uint8_t value = 0, length = 0;  // length 0: no code
  };

  // Enters a code under every pattern of the five bits behind its first 1 that starts with its
  // own. 00101 has two zeros and 01 behind the 1, so it fills places 8 to 15 of row 2. At most
  // five bits may follow the first 1.
  void add(h264::VlcCode code, int value) {
    if (code.length == 0) return;
    const Entry entry = {static_cast<uint8_t>(value), static_cast<uint8_t>(code.length)};
    if (code.bits == 0) {  // a code of zeros only is complete, whatever follows it
      for (int zeros = code.length; zeros <= 16; ++zeros) entries_[zeros].fill(entry);
      return;
    }
    const int behind = std::bit_width(code.bits) - 1;
    const int open = kBehind - behind;
    const int first = (code.bits ^ 1 << behind) << open;
    for (int i = 0; i < 1 << open; ++i) entries_[code.length - behind - 1][first + i] = entry;
  }

  int read(RbspReader& in) const {
    const uint32_t bits = in.peek32();
    // The limit of 16 keeps the row inside the table. A place without a code fails the reader and
    // returns 0.
    const int zeros = std::min(std::countl_zero(bits), 16);
    const Entry entry = entries_[zeros][bits << zeros << 1 >> (32 - kBehind)];
    entry.length != 0 ? in.skip(entry.length) : in.fail();
    return entry.value;
  }

 private:
  static constexpr int kBehind = 5;
  // By leading zeros and the bits behind the first 1.
  std::array<std::array<Entry, 1 << kBehind>, 17> entries_;
};

// Inverts the code lists: the place of a code in its list becomes the value that read() returns.
// Rows start at 0 for a count or number of zeros of 1.
struct Tables {
  Tables() {
    for (int c = 0; c < 6; ++c)
      for (int ones = 0; ones < 4; ++ones)
        for (int total = ones; total <= 16; ++total)
          coeff_token[c].add(h264::kCoeffToken[c][ones][total], 4 * total + ones);
    add_rows(total_zeros_4x4, h264::kTotalZeros4x4);
    add_rows(total_zeros_420, h264::kTotalZerosDc420);
    add_rows(total_zeros_422, h264::kTotalZerosDc422);
    add_rows(run_before, h264::kRunBefore);
    for (int inter = 0; inter < 2; ++inter)
      for (int cbp = 0; cbp < 48; ++cbp)
        pattern[inter][h264::kCbpCodeNum[inter][cbp]] = static_cast<uint8_t>(cbp);
  }

  template <size_t kRows, size_t kCodes>
  static void add_rows(CodeTable (&tables)[kRows], const h264::VlcCode (&codes)[kRows][kCodes]) {
    for (size_t row = 0; row < kRows; ++row)
      for (size_t value = 0; value < kCodes; ++value)
        tables[row].add(codes[row][value], static_cast<int>(value));
  }

  CodeTable coeff_token[6];  // 4 * total coefficients + trailing ones
  CodeTable total_zeros_4x4[15], total_zeros_420[3], total_zeros_422[7];
  CodeTable run_before[7];
  uint8_t pattern[2][48];
};
const Tables kTables;

}  // namespace

bool CavlcReader::skip_flag(const MbContext&, bool) {
  // A run of 2 answers true, true, false and leaves -1, so the call after that reads the next run.
  // The limit keeps a huge run positive as int32_t.
  if (skip_run_ < 0) skip_run_ = static_cast<int32_t>(std::min(in_.ue(), 1u << 30));
  return skip_run_-- > 0;
}

void CavlcReader::coded_block_pattern(const MbContext& c, MbInfo& mb) {
  const uint32_t code = in_.ue();
  // An invalid code leaves mb.cbp as it was.
  if (code < 48)
    mb.cbp = kTables.pattern[!c.is(kMbIntra)][code];
  else
    failed_ = true;
}

int CavlcReader::dc_block(const MbContext& c, BlockKind kind, int, int size, const uint8_t* scan,
                          int16_t* levels) {
  const int of_chroma = size == 4 ? h264::kTokenChromaDc420 : h264::kTokenChromaDc422;
  return coded_block(kind == kChromaDcBlock ? of_chroma : token_class(c, 0), size, scan, levels);
}

// The CoeffTokenClass that follows from nC (clause 9.2.1).
int CavlcReader::token_class(const MbContext& c, int block) const {
  static constexpr uint8_t kClass[17] = {0, 0, 1, 1, 2, 2, 2, 2, 3, 3, 3, 3, 3, 3, 3, 3, 3};
  const int x = block & 3, y = block >> 2, plane = grid_.plane;
  const uint8_t* const own = c.mb.total_coeff[plane];
  const MbContext::Block beside = x == 0 ? grid_.left_of(c, y) : MbContext::Block{&c.mb, y};
  const bool has_a = beside.mb != nullptr, has_b = y > 0 || c.b;
  const int a =
      !has_a ? 0 : beside.mb->total_coeff[plane][block_index(x == 0 ? grid_.columns - 1 : x - 1, beside.row)];
  const int b = y > 0 ? own[block - 4] : c.b ? c.b->total_coeff[plane][block_index(x, grid_.rows - 1)] : 0;
  // With one neighbour the sum is just its count; with two it is the rounded mean: 3 and 4 give 4,
  // class 2.
  return kClass[has_a && has_b ? (a + b + 1) >> 1 : a + b];
}

int CavlcReader::coded_block(int token_class, int size, const uint8_t* scan, int16_t* levels) {
  const int token = kTables.coeff_token[token_class].read(in_);
  const int count = token >> 2;
  if (count == 0) return 0;
  if (count > size) {
    failed_ = true;
    return 0;
  }
  int16_t found[16];  // the last level comes first
  read_levels(found, count, token & 3);

  int zeros = 0;
  // A full block has no zeros and no code for them. Otherwise count - 1 stays within the tables of
  // each size.
  if (count < size) {
    const CodeTable& table = size > 8    ? kTables.total_zeros_4x4[count - 1]
                             : size == 4 ? kTables.total_zeros_420[count - 1]
                                         : kTables.total_zeros_422[count - 1];
    zeros = table.read(in_);
  }
  // Place of the highest level: 3 levels and 4 zeros put it at 6. The table for 16 places also
  // serves blocks of 15, so the sum can be too large.
  int at = count + zeros - 1;
  if (at >= size) {
    failed_ = true;
    return 0;
  }
  levels[scan[at]] = found[0];
  for (int i = 1; i < count; ++i) {
    // This is the run below the previous level. The lowest level has no code, as the zeros left
    // over lie below it.
    const int run = zeros > 0 ? kTables.run_before[std::min(zeros, 7) - 1].read(in_) : 0;
    zeros -= run;
    at -= run + 1;
    // at equals the levels still to place after this one plus zeros, so zeros >= 0 also keeps at
    // from going negative.
    if (zeros < 0) {
      failed_ = true;
      return 0;
    }
    levels[scan[at]] = found[i];
  }
  return count;
}

// Reads the levels of a block (clause 9.2.2).
void CavlcReader::read_levels(int16_t* found, int count, int ones) {
  for (int i = 0; i < ones; ++i) found[i] = in_.flag() ? -1 : 1;
  int suffix_length = count > 10 && ones < 3;
  for (int i = ones; i < count; ++i) {
    int code = read_level(suffix_length);
    // With fewer than three trailing ones this level cannot be 1 or -1, so the code leaves those
    // two values out.
    if (i == ones && ones < 3) code += 2;
    // Even codes are positive, odd ones negative: 0 to 3 stand for 1, -1, 2, -2.
    const int size = (code + 2) >> 1;
    if (size > INT16_MAX) failed_ = true;
    found[i] = static_cast<int16_t>((code & 1) != 0 ? -size : size);
    // The first step makes the length at least 1, which the shift below needs. A first level of
    // size 4 thus goes from 0 to 2 at once.
    suffix_length += suffix_length == 0;
    suffix_length += size > 3 << (suffix_length - 1) && suffix_length < 6;
  }
}

// Reads levelCode from level_prefix and level_suffix (clause 9.2.2.1).
int CavlcReader::read_level(int suffix_length) {
  constexpr int kLongestPrefix = 20;
  const int prefix = std::countl_zero(in_.peek32());
  in_.skip(static_cast<size_t>(prefix) + 1);
  if (prefix < 14 || (prefix == 14 && suffix_length > 0))
    return (prefix << suffix_length) + static_cast<int>(in_.u(suffix_length));
  // Without a suffix length, prefix 14 still has four bits and covers 14 to 29; prefix 15 goes on
  // from 30.
  if (prefix == 14) return 14 + static_cast<int>(in_.u(4));
  // The limit keeps the shifts and sums below within an int.
  if (prefix > kLongestPrefix) {
    failed_ = true;
    return 0;
  }
  int code = (15 << suffix_length) + static_cast<int>(in_.u(prefix - 3));
  if (suffix_length == 0) code += 15;
  // Prefix 15 has 12 suffix bits, or 4096 codes. Prefix 16 starts 8192 - 4096 = 4096 higher, right
  // behind them.
  return code + (prefix > 15 ? (1 << (prefix - 3)) - 4096 : 0);
}

}  // namespace h264out
