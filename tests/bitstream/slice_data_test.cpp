/*
 * Writes random slices, reads them back with a parser and compares every macroblock with the one
 * it was made from. While writing, the same macroblocks go through the bit counter, which keeps a
 * state of its own, and its sums are held against the size of the output. Writer, counter and
 * parser must all start at the first macroblock of the slice and go on in order, since the coding
 * of one depends on those before it.
 */
#include "bitstream/slice_data.h"

#include <gtest/gtest.h>

#include "random_slice.h"
#include "slice_parser.h"

namespace h264out::test {
namespace {

// Pictures are 7 macroblocks wide by default, so a slice from 10 starts in the middle of the
// second row, and one from 14 in an MBAFF frame at the second row of pairs. The names become parts
// of test names, so they must be unique and hold only letters and digits.
const SliceOptions kOptions[] = {
    {.name = "I", .type = kSliceI, .pcm = true},
    {.name = "I8x8", .type = kSliceI, .transform_8x8 = true},
    {.name = "IMbaff422",
     .type = kSliceI,
     .mbaff = true,
     .transform_8x8 = true,
     .chroma_format = kChroma422,
     .pcm = true},
    {.name = "IFieldHigh10",
     .type = kSliceI,
     .field_picture = true,
     .depth = 10,
     .depth_chroma = 10,
     .pcm = true},
    {.name = "IDepths",
     .type = kSliceI,
     .chroma_format = kChroma422,
     .depth = 9,
     .depth_chroma = 14,
     .pcm = true},
    {.name = "IMono", .type = kSliceI, .chroma_format = kChroma400, .pcm = true},
    {.name = "I444", .type = kSliceI, .transform_8x8 = true, .chroma_format = kChroma444, .pcm = true},
    {.name = "P", .type = kSliceP, .transform_8x8 = true, .pcm = true},
    {.name = "PMidRow", .type = kSliceP, .first_mb = 10, .refs = 1},
    {.name = "PMbaff", .type = kSliceP, .mbaff = true, .transform_8x8 = true, .first_mb = 14, .refs = 1},
    {.name = "PField", .type = kSliceP, .field_picture = true, .refs = 3},
    {.name = "B", .type = kSliceB, .transform_8x8 = true, .pcm = true, .refs = 3},
    {.name = "BMbaff", .type = kSliceB, .mbaff = true, .transform_8x8 = true, .pcm = true},
    {.name = "BMbaff422",
     .type = kSliceB,
     .mbaff = true,
     .chroma_format = kChroma422,
     .refs = 1,
     .level_bits = 9},
};

class SliceData : public testing::TestWithParam<std::tuple<SliceOptions, bool>> {
 protected:
  const SliceOptions& options() const { return std::get<0>(GetParam()); }
  bool cabac() const { return std::get<1>(GetParam()); }
};

// Levels as the parser returns them: every coded block at its full length.
std::vector<int16_t> full_blocks(const RandomSlice& slice, int address) {
  const MbInfo& mb = slice.mbs()[address];
  std::vector<int16_t> stream = slice.levels(address), result;
  // I_PCM macroblocks carry plain samples, without the masks that precede the levels of a block.
  if ((mb.flags & kMbIPcm) != 0) return stream;
  auto next = stream.begin();
  // A block with levels is stored as one mask for every 16 positions, followed by its nonzero
  // levels only. A mask with bits 0 and 3 set, then 7 and -2, puts 7 at position 0 and -2 at 3. An
  // empty block takes nothing from the stream but still yields its zeros.
  const auto take = [&](int count, int size) {
    std::vector<int16_t> block(size);
    if (count > 0) {
      const auto sets = next;
      next += (size + 15) / 16;
      for (int i = 0; i < size; ++i)
        if ((sets[i / 16] >> i % 16 & 1) != 0) block[i] = *next++;
    }
    result.insert(result.end(), block.begin(), block.end());
  };
  // CABAC codes an 8x8 block as one of 64 levels, CAVLC as four of 16.
  const bool whole = slice.syntax().cabac && (mb.flags & kMbTransform8x8) != 0;
  const bool ac = (mb.flags & kMbI16x16) != 0;
  if (ac) take(mb.total_coeff_dc[0], 16);
  for (int i = 0; i < 16; i += whole ? 4 : 1) {
    // The blocks are coded quadrant by quadrant, but their counts are stored row by row: block 5
    // is at x 3, y 0, thus at index 3.
    const int x = (i & 1) + (i >> 2 & 1) * 2, y = (i >> 1 & 1) + (i >> 3) * 2;
    // A quadrant without its bit adds nothing at all, not even zeros. In Intra 16x16 macroblocks
    // the DC levels came before, which leaves 15 for each block.
    if ((mb.cbp >> (i / 4) & 1) != 0) take(mb.total_coeff[0][x + 4 * y], whole ? 64 : ac ? 15 : 16);
  }
  // Both the length of a chroma DC block and the number of AC blocks in a plane: 4 for 4:2:0, 8
  // for 4:2:2.
  const int format = slice.syntax().chroma_format_idc, blocks = 2 << format;
  for (int plane = 1; plane < 3 && mb.cbp >= 16; ++plane) take(mb.total_coeff_dc[plane], blocks);
  for (int plane = 1; plane < 3 && mb.cbp >= 32; ++plane)
    for (int i = 0; i < blocks; ++i) {
      const int x = format == 3 ? (i & 1) + (i >> 2 & 1) * 2 : i % 2;
      const int y = format == 3 ? (i >> 1 & 1) + (i >> 3) * 2 : i / 2;
      take(mb.total_coeff[plane][x + 4 * y], 15);
    }
  return result;
}

void expect_equal(const RandomSlice& slice, int address, const ParsedMb& parsed) {
  const MbInfo& mb = slice.mbs()[address];
  const bool skip = (mb.flags & kMbSkip) != 0;
  // A fatal failure only leaves this function, so the caller has to look for failures itself.
  ASSERT_EQ(parsed.skip, skip);
  EXPECT_EQ(parsed.field, (mb.flags & kMbField) != 0);
  if (skip) return;
  // In P slices, the stored type is one above the number in the stream.
  EXPECT_EQ(parsed.mb_type, mb.mb_type - (slice.syntax().type == kSliceP));
  EXPECT_EQ(parsed.transform_8x8, (mb.flags & kMbTransform8x8) != 0);
  EXPECT_EQ(parsed.chroma_pred_mode, mb.chroma_pred_mode);
  EXPECT_EQ(parsed.cbp, mb.cbp);
  if ((mb.flags & kMbINxN) != 0) {
    for (int i = 0; i < 16; i += parsed.transform_8x8 ? 4 : 1) {
      const int block = (i & 1) + (i >> 2 & 1) * 2 + ((i >> 1 & 1) + (i >> 3) * 2) * 4;
      const int predicted = mb.intra_mode_pred[block], rem = parsed.intra_rem[i];
      // A negative remainder stands for the predicted mode. Otherwise the predicted mode is left
      // out of the numbering: with 2 predicted, 1 means mode 1 and 2 means mode 3.
      EXPECT_EQ(rem < 0 ? predicted : rem + (rem >= predicted), mb.intra_mode[block]);
    }
  }
  for (int list = 0; list < 2; ++list) {
    for (int quadrant = 0; quadrant < 4; ++quadrant) {
      // A list that is not used has a negative index in the slice, but 0 in the parsed macroblock.
      EXPECT_EQ(parsed.ref_idx[list][quadrant], std::max<int>(mb.ref_idx[list][quadrant], 0));
      EXPECT_EQ(parsed.mvd[list][quadrant][0], mb.mvd[list][quadrant].x);
      EXPECT_EQ(parsed.mvd[list][quadrant][1], mb.mvd[list][quadrant].y);
    }
  }
  // The stream only has a QP difference for these macroblocks, so elsewhere the parsed QP says
  // nothing about the stored one.
  if (mb.cbp != 0 || (mb.flags & kMbI16x16) != 0) {
    EXPECT_EQ(parsed.qp, mb.qp);
  }
  EXPECT_EQ(parsed.levels, full_blocks(slice, address));
}

// What is written reads back, in every kind of slice, and trial coding foretells the size.
TEST_P(SliceData, ReadsBackAndIsCounted) {
  for (uint32_t seed = 1; seed <= 20; ++seed) {
    const RandomSlice slice(options(), cabac(), seed);
    BitWriter writer(std::pmr::get_default_resource());
    SliceDataWriter data(slice.syntax(), writer);
    MbRateState state(slice.syntax());
    uint64_t counted = 0;
    for (size_t mb = options().first_mb; mb < slice.mbs().size(); ++mb) {
      const std::vector<int16_t>& levels = slice.levels(mb);
      const size_t before = writer.bits_written();
      // The writer returns where it stopped reading, which must be the exact end of the levels.
      ASSERT_EQ(data.write_macroblock(mb, levels.data()), levels.data() + levels.size());
      // Copied before the first count, so that both counts start from the same state.
      MbRateState ended_early = state;
      const uint32_t bits = count_macroblock_bits(slice.syntax(), state, slice.mbs()[mb], mb, levels.data());
      counted += bits;
      // Half the full size, in whole bits. A count that may stop there can fall short of it by
      // half a bit at most and never exceeds the full one: for 100 bits, it lies between 49.5 and
      // 100.
      const uint32_t enough = bits / kRateUnit / 2;
      const uint32_t some_bits =
          count_macroblock_bits(slice.syntax(), ended_early, slice.mbs()[mb], mb, levels.data(), enough);
      EXPECT_GE(some_bits + kRateUnit / 2, enough * kRateUnit);
      EXPECT_LE(some_bits, bits);
      // With CAVLC the count is exact for each macroblock. I_PCM is left out, as its alignment
      // depends on the position in the stream, which the counter is not given.
      if (!cabac() && (slice.mbs()[mb].flags & kMbIPcm) == 0) {
        ASSERT_EQ((writer.bits_written() - before) * kRateUnit, bits);
      }
    }
    data.finish();
    if (cabac()) {
      // The arithmetic coder has no whole number of bits for a macroblock, so only the sum over
      // the slice is compared, to within 1 percent.
      EXPECT_NEAR(counted / kRateUnit, writer.bits_written(), writer.bits_written() / 100.0);
    }

    RbspReader reader(writer.bytes());
    SliceParser parser(slice.syntax(), slice.grid(), reader);
    const std::vector<ParsedMb> parsed = parser.parse();
    ASSERT_TRUE(parser.ok());
    // The arithmetic decoder has read the stop bit.
    EXPECT_TRUE(cabac() ? (reader.position() + 7) / 8 == writer.bytes().size() : reader.at_trailing_bits());
    for (size_t mb = options().first_mb; mb < parsed.size(); ++mb) {
      SCOPED_TRACE(testing::Message() << "seed " << seed << ", macroblock " << mb);
      expect_equal(slice, mb, parsed[mb]);
      // After one wrong macroblock the rest would mostly repeat the failure.
      if (HasFailure()) return;
    }
  }
}

// Each kind of slice runs with both entropy coders, under names such as PMbaffCavlc and
// PMbaffCabac.
INSTANTIATE_TEST_SUITE_P(All, SliceData, testing::Combine(testing::ValuesIn(kOptions), testing::Bool()),
                         [](const auto& info) {
                           return std::string(std::get<0>(info.param).name) +
                                  (std::get<1>(info.param) ? "Cabac" : "Cavlc");
                         });

}  // namespace
}  // namespace h264out::test
