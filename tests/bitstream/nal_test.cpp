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
    bits_put(writer, codes.back().first, n);  // only the n low bits count
    bits_put(counter, codes.back().first, n);
  }
  EXPECT_EQ(writer.bits_written(), counter.bits_written());
  bits_trailing(writer);
  RbspReader reader(writer.bytes());
  for (const auto& [value, n] : codes) {
    const uint64_t high = n > 32 ? uint64_t{reader.u(n - 32)} << 32 : 0;
    ASSERT_EQ(high | reader.u(std::min(n, 32)), value & ((uint64_t{1} << n) - 1));
  }
  EXPECT_TRUE(reader.at_trailing_bits());
}

TEST(BitWriter, ExpGolomb) {
  constexpr uint32_t kUnsigned[] = {0, 1, 2, 254, 255, 65535, 0x7FFFFFFF, 0xFFFFFFFE};
  constexpr int32_t kSigned[] = {0, 1, -1, 2, -2, 32768, -0x7FFFFFFF, 0x7FFFFFFF};
  BitWriter writer(kMemory);
  for (uint32_t value : kUnsigned) bits_put_ue(writer, value);
  for (int32_t value : kSigned) bits_put_se(writer, value);
  bits_put_te(writer, 0, 1);
  bits_put_te(writer, 2, 2);
  bits_trailing(writer);
  RbspReader reader(writer.bytes());
  for (uint32_t value : kUnsigned) EXPECT_EQ(reader.ue(), value);
  for (int32_t value : kSigned) EXPECT_EQ(reader.se(), value);
  EXPECT_EQ(reader.u(1), 1u);
  EXPECT_EQ(reader.ue(), 2u);
  EXPECT_TRUE(reader.at_trailing_bits());
}

TEST(Nal, EmulationPrevention) {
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
    nal_write_unit(rbsp, out, {.ref_idc = 3, .type = kNalSps, .start_code = false});
    Bytes unit = {0x67};
    unit.insert(unit.end(), expected.begin(), expected.end());
    EXPECT_EQ(written(out), unit);
    EXPECT_EQ(nal_count_emulation_bytes(rbsp), expected.size() - rbsp.size());
  }
  // Long runs, against the reader.
  std::mt19937 random(2);
  Bytes rbsp(100000);
  for (uint8_t& byte : rbsp) byte = random() % 3 == 0 ? random() % 5 : 0;
  rbsp.push_back(0x80);
  BitWriter out(kMemory);
  nal_write_unit(rbsp, out, {.type = kNalSlice});
  EXPECT_EQ(split_stream(out.bytes()).at(0).rbsp, rbsp);
}

TEST(Nal, Filler) {
  BitWriter out(kMemory);
  EXPECT_EQ(nal_write_filler(out, 5, true), 0u);
  EXPECT_EQ(out.bytes_written(), 0u);
  EXPECT_EQ(nal_write_filler(out, 6, true), 1u);
  EXPECT_EQ(written(out), (Bytes{0, 0, 0, 1, 12, 0x80}));
  EXPECT_EQ(nal_write_filler(out, 1000, true), 995u);
  EXPECT_EQ(out.bytes_written(), 1006u);
}

TEST(Nal, ZeroWordsAndStuffing) {
  BitWriter out(kMemory);
  bits_fill_bytes(out, 0xFF, 10);
  nal_append_cabac_zero_words(out, 10, 1);
  EXPECT_EQ(out.bytes_written(), 10u);
  nal_append_cabac_zero_words(out, 0, 4);
  EXPECT_EQ(out.bytes_written(), 16u);
  nal_append_cabac_zero_words(out, 18, 1);
  EXPECT_EQ(out.bytes_written(), 19u);
  bits_reset(out);
  nal_append_zero_bytes(out, 5, true);
  EXPECT_EQ(written(out), (Bytes{0, 0, 3, 0, 0}));
  // The bound of clause 7.4.2.10: bins <= 32 / 3 x bytes + raw bits x macroblocks / 32.
  for (const uint64_t bins : {0ull, 960000ull, 1000000ull, 123456789ull}) {
    const double bytes = nal_min_slice_bytes(bins, 10000, 3072);
    EXPECT_GE(32 / 3.0 * bytes + 3072 * 10000 / 32.0, bins);
    EXPECT_LT(32 / 3.0 * (bytes - 1) + 3072 * 10000 / 32.0, std::max(bins, uint64_t{960000}));
  }
}

// A field of a coded slice header changes, and nothing else.
TEST(BitEdit, ReplacesAnIdentifierInPlace) {
  BitWriter writer(kMemory);
  bits_put_ue(writer, 0);  // first_mb_in_slice
  bits_put_ue(writer, 7);
  bits_put_ue(writer, 0);
  bits_put(writer, 5, 4);  // frame_num
  bits_put_ue(writer, 3);  // idr_pic_id
  bits_put(writer, 0x123456789, 40);
  bits_trailing(writer);
  Bytes slice = written(writer);

  BitReader reader(slice);
  EXPECT_EQ(reader.read_ue(), 0u);
  EXPECT_EQ(reader.read_ue(), 7u);
  EXPECT_EQ(reader.read_ue(), 0u);
  EXPECT_EQ(reader.read(4), 5u);
  const size_t position = reader.position();
  EXPECT_EQ(reader.read_ue(), 3u);
  bits_overwrite(slice, position, 6, 5);  // the code of 5 is as long

  BitReader changed(slice);
  changed.skip(static_cast<int>(position));
  EXPECT_EQ(changed.read_ue(), 5u);
  EXPECT_EQ(changed.read(8), 0x01u);
  EXPECT_EQ(changed.read(32), 0x23456789u);
  bits_overwrite(slice, position, 4, 5);
  EXPECT_EQ(slice, written(writer));
}

TEST(BitEdit, StopsAtTheEnd) {
  const Bytes zeros(3);
  BitReader reader(zeros);
  reader.read_ue();
  EXPECT_TRUE(reader.ended());
  EXPECT_EQ(reader.read(32), 1u);
  Bytes byte = {0};
  bits_overwrite(byte, 6, 0xFF, 8);
  EXPECT_EQ(byte, Bytes{3});
}

}  // namespace
}  // namespace h264out::test
