/*
 * Writes bits, NAL units and filler, then reads them back or compares them with bytes worked out
 * by hand. The random generators have fixed seeds, so a failure repeats. Reads have to follow the
 * writes in order and width, as the stream holds no lengths of its own. The BitEdit cases change a
 * copy of the finished bytes, while the writer keeps the original to compare with.
 */
#include "bitstream/nal.h"

#include <gtest/gtest.h>

#include <random>

#include "bit_reader.h"
#include "bitstream/bit_edit.h"

namespace h264out::test {
namespace {

std::pmr::memory_resource* const kMemory = std::pmr::get_default_resource();
using Bytes = std::vector<uint8_t>;

Bytes written(const BitWriter& writer) {
  return {writer.bytes().begin(), writer.bytes().end()};
}

// Codes of every length across the growth of a small buffer.
TEST(BitWriter, ReadsBack) {
  std::mt19937_64 random(1);
  std::vector<std::pair<uint64_t, int>> codes;
  BitWriter writer(kMemory, 1);
  BitCounter counter;
  for (int i = 0; i < 5000; ++i) {
    const int n = random() % 64;
    codes.emplace_back(random(), n);
    put_bits(writer, codes.back().first, n);  // only the n low bits count
    put_bits(counter, codes.back().first, n);
  }
  EXPECT_EQ(writer.bits_written(), counter.bits_written());
  put_trailing_bits(writer);
  RbspReader reader(writer.bytes());
  for (const auto& [value, n] : codes) {
    // The reader is asked for at most 32 bits at a time, high part first: a code of 40 bits is
    // read as 8 bits, moved up by 32, and then 32 more.
    const uint64_t high = n > 32 ? uint64_t{reader.u(n - 32)} << 32 : 0;
    ASSERT_EQ(high | reader.u(std::min(n, 32)), value & ((uint64_t{1} << n) - 1));
  }
  EXPECT_TRUE(reader.at_trailing_bits());
}

TEST(BitWriter, ExpGolomb) {
  // 254 and 255 lie on either side of a change of length: 254 + 1 has 8 bits and a code of 15, 255
  // + 1 has 9 bits and a code of 17. 0xFFFFFFFE is the largest value of ue(v).
  constexpr uint32_t kUnsigned[] = {0, 1, 2, 254, 255, 65535, 0x7FFFFFFF, 0xFFFFFFFE};
  constexpr int32_t kSigned[] = {0, 1, -1, 2, -2, 32768, -0x7FFFFFFF, 0x7FFFFFFF};
  BitWriter writer(kMemory);
  for (uint32_t value : kUnsigned) put_ue(writer, value);
  for (int32_t value : kSigned) put_se(writer, value);
  // With a largest value of 1 the code is one inverted bit, so this 0 reads back as 1. With a
  // larger one it is plain ue(v).
  put_te(writer, 0, 1);
  put_te(writer, 2, 2);
  put_trailing_bits(writer);
  RbspReader reader(writer.bytes());
  for (uint32_t value : kUnsigned) EXPECT_EQ(reader.ue(), value);
  for (int32_t value : kSigned) EXPECT_EQ(reader.se(), value);
  EXPECT_EQ(reader.u(1), 1u);
  EXPECT_EQ(reader.ue(), 2u);
  EXPECT_TRUE(reader.at_trailing_bits());
}

TEST(Nal, EmulationPrevention) {
  // Payloads before and after escaping. A 3 goes in after two zeros if the next byte is 3 or less,
  // and the count of zeros then starts again: four zeros and 0x80 take only one.
  const std::pair<Bytes, Bytes> kCases[] = {
      {{0, 0, 1, 0, 0, 0}, {0, 0, 3, 1, 0, 0, 3, 0}},
      {{0, 0, 4}, {0, 0, 4}},
      {{0, 0, 0, 0, 0x80}, {0, 0, 3, 0, 0, 0x80}},
      {{0, 5, 0, 0, 3, 0x80}, {0, 5, 0, 0, 3, 3, 0x80}},
      {{0x80}, {0x80}},
      {{}, {}},
  };
  for (const auto& [rbsp, expected] : kCases) {
    BitWriter out(kMemory);
    write_nal_unit(rbsp, out, {.ref_idc = 3, .type = kNalSps, .start_code = false});
    Bytes unit = {0x67};
    unit.insert(unit.end(), expected.begin(), expected.end());
    EXPECT_EQ(written(out), unit);
    EXPECT_EQ(count_emulation_bytes(rbsp), expected.size() - rbsp.size());
  }
  // Long runs, against the reader.
  std::mt19937 random(2);
  Bytes rbsp(100000);
  for (uint8_t& byte : rbsp) byte = random() % 3 == 0 ? random() % 5 : 0;
  rbsp.push_back(0x80);
  BitWriter out(kMemory);
  write_nal_unit(rbsp, out, {.type = kNalSlice});
  EXPECT_EQ(split_stream(out.bytes()).at(0).rbsp, rbsp);
}

TEST(Nal, Filler) {
  BitWriter out(kMemory);
  EXPECT_EQ(write_filler_unit(out, 5, true), 0u);
  EXPECT_EQ(out.bytes_written(), 0u);
  // The size counts the start code, the header and the final 0x80, so 6 is the least that fits.
  // The result leaves out the first 5 bytes.
  EXPECT_EQ(write_filler_unit(out, 6, true), 1u);
  EXPECT_EQ(written(out), (Bytes{0, 0, 0, 1, 12, 0x80}));
  EXPECT_EQ(write_filler_unit(out, 1000, true), 995u);
  EXPECT_EQ(out.bytes_written(), 1006u);
}

TEST(Nal, ZeroWordsAndStuffing) {
  BitWriter out(kMemory);
  fill_bytes(out, 0xFF, 10);
  append_cabac_zero_words(out, 10, 1);
  EXPECT_EQ(out.bytes_written(), 10u);
  append_cabac_zero_words(out, 0, 4);
  EXPECT_EQ(out.bytes_written(), 16u);
  // Words add three bytes each, so the step from 16 passes 18 and ends at 19.
  append_cabac_zero_words(out, 18, 1);
  EXPECT_EQ(out.bytes_written(), 19u);
  clear_bits(out);
  append_zero_bytes(out, 5, true);
  EXPECT_EQ(written(out), (Bytes{0, 0, 3, 0, 0}));
  // The bound of clause 7.4.2.10: bins <= 32 / 3 x bytes + raw bits x macroblocks / 32.
  for (const uint64_t bins : {0ull, 960000ull, 1000000ull, 123456789ull}) {
    const double bytes = min_slice_bytes(bins, 10000, 3072);
    EXPECT_GE(32 / 3.0 * bytes + 3072 * 10000 / 32.0, bins);
    // One byte less would break the bound, so the result is the smallest. The raw bits alone allow
    // 960000 bins; up to there the result can be 0, and std::max keeps the check true for -1
    // bytes.
    EXPECT_LT(32 / 3.0 * (bytes - 1) + 3072 * 10000 / 32.0, std::max(bins, uint64_t{960000}));
  }
}

// A field of a coded slice header changes, and nothing else.
TEST(BitEdit, ReplacesAnIdentifierInPlace) {
  BitWriter writer(kMemory);
  put_ue(writer, 0);  // first_mb_in_slice
  put_ue(writer, 7);
  put_ue(writer, 0);
  put_bits(writer, 5, 4);  // frame_num
  put_ue(writer, 3);       // idr_pic_id
  put_bits(writer, 0x123456789, 40);
  put_trailing_bits(writer);
  Bytes slice = written(writer);

  BitReader reader(slice);
  EXPECT_EQ(reader.read_ue(), 0u);
  EXPECT_EQ(reader.read_ue(), 7u);
  EXPECT_EQ(reader.read_ue(), 0u);
  EXPECT_EQ(reader.read(4), 5u);
  const size_t position = reader.position();
  EXPECT_EQ(reader.read_ue(), 3u);
  // 3 is coded as 00100 and 5 as 00110, which is 6 in 5 bits. An equal length keeps all later bits
  // in place.
  overwrite_bits(slice, position, 6, 5);  // the code of 5 is as long

  BitReader changed(slice);
  changed.skip(static_cast<int>(position));
  EXPECT_EQ(changed.read_ue(), 5u);
  EXPECT_EQ(changed.read(8), 0x01u);
  EXPECT_EQ(changed.read(32), 0x23456789u);
  overwrite_bits(slice, position, 4, 5);
  EXPECT_EQ(slice, written(writer));
}

TEST(BitEdit, StopsAtTheEnd) {
  const Bytes zeros(3);
  BitReader reader(zeros);
  reader.read_ue();
  EXPECT_TRUE(reader.ended());
  EXPECT_EQ(reader.read(32), 1u);
  Bytes byte = {0};
  // Only two of the eight bits fit after position 6; the rest are dropped.
  overwrite_bits(byte, 6, 0xFF, 8);
  EXPECT_EQ(byte, Bytes{3});
}

}  // namespace
}  // namespace h264out::test
