/*
 * Runs convert_frame() on small pictures and checks the samples that come out. Expected values are
 * worked out by hand, follow from an even ramp, or come from a second way through the converter
 * that has to give the same bytes. Frame owns the memory of a picture, and most tests go through
 * convert(), whose context is shared by the whole program. Tests of memory, errors and guarded
 * frames make contexts of their own. GuardedFrame puts planes in front of a page without access,
 * so that a step too far ends the program.
 */
#include "csc/csc.h"

#include <gtest/gtest.h>
#include <sys/mman.h>
#include <unistd.h>

#include <atomic>
#include <limits>
#include <list>
#include <optional>
#include <random>

#include "csc/card_frames.h"
#include "csc/colour.h"
#include "runtime/memory.h"
#include "runtime/thread_pool.h"

namespace h264out {
namespace {

using test_card::Picture;

// The resource is complete before the static context in convert() is made from it, and so it is
// destroyed after that context.
std::pmr::memory_resource* host_memory() {
  static HostMemory memory;
  return &memory;
}

// A frame of the converter with planes of its own.
struct Frame {
  Frame(CscFormat format, uint32_t width, uint32_t height, bool full_range = false) {
    const CscFormatInfo& info = csc_format_info(format);
    desc.format = format;
    desc.width = width;
    desc.height = height;
    // Most tests want whole pictures, and those about fields clear this mark. The range has to be
    // set after this line, which overwrites all flags.
    desc.flags = kCscFrameProgressive;
    set_range(desc, full_range);
    for (uint32_t i = 0; i < info.planes(); i++) {
      // Rows follow each other without gaps, and all samples begin as 0.
      planes[i].resize(info.row_bytes(i, width) * info.plane_rows(i, height));
      desc.line_size[i] = static_cast<int32_t>(info.row_bytes(i, width));
      desc.plane[i] = planes[i].data();
    }
  }
  // A copy would keep pointing to the planes of the original.
  Frame(const Frame&) = delete;

  // Here x counts bytes, not pixels: red of pixel 0 in BGRA is at x = 2. word() counts samples of
  // 16 bits instead.
  uint8_t& at(uint32_t plane, uint32_t x, uint32_t y) { return planes[plane][y * desc.line_size[plane] + x]; }
  uint16_t word(uint32_t plane, uint32_t x, uint32_t y) {
    uint16_t value;
    std::memcpy(&value, &at(plane, 2 * x, y), 2);
    return value;
  }
  void fill(uint32_t plane, std::initializer_list<int> bytes) {
    for (size_t i = 0; i < planes[plane].size(); i++) {
      // The pattern runs through the whole plane without starting anew at each row, so rows should
      // be a multiple of it in length.
      planes[plane][i] = static_cast<uint8_t>(bytes.begin()[i % bytes.size()]);
    }
  }
  void randomise(uint32_t seed) {
    // Equal seeds give equal pictures, so a failure can be repeated.
    std::minstd_rand random(seed);
    for (auto& plane : planes) {
      for (uint8_t& byte : plane) byte = static_cast<uint8_t>(random() >> 8);
    }
  }

  CscFrame desc;
  std::array<std::vector<uint8_t>, 3> planes;
};

CscResult convert(const Frame& destination, const Frame& source, CscOptions options = {.threads = 1}) {
  // One context serves calls with changing formats, sizes and options, so whatever it keeps from
  // one call must not show in the next.
  static const CscContextPtr context = make_csc_context(host_memory());
  return convert_frame(*context, destination.desc, source.desc, options);
}

TEST(Convert, ScalesTheRangeOfFullRangeSources) {
  Frame coded(CscFormat::kI420, 16, 16);
  // Full range is squeezed into 16 to 235: 10 becomes 16 + 10 * 219 / 255 = 24.6, so 25, and 128
  // becomes 125.9, so 126. Grey has chroma 128 throughout.
  for (const auto& [grey, luma] : {std::pair{0, 16}, {10, 25}, {128, 126}, {255, 235}}) {
    Frame source(CscFormat::kBGRA, 16, 16, true);
    source.fill(0, {grey, grey, grey, 0});
    ASSERT_EQ(convert(coded, source), CscResult::kOk);
    EXPECT_EQ(coded.at(0, 5, 5), luma);
    EXPECT_EQ(coded.at(1, 5, 5), 128);
  }
  // Y'CbCr keeps its codes, unless it is said to have the full range too.
  for (const auto& [full, luma] : {std::pair{false, 235}, {true, 218}}) {
    Frame source(CscFormat::kYUY2, 16, 16, full);
    source.fill(0, {235, 128});
    ASSERT_EQ(convert(coded, source), CscResult::kOk);
    EXPECT_EQ(coded.at(0, 5, 5), luma);
  }
}

TEST(Convert, Deinterlaces) {
  Frame source(CscFormat::kI420, 32, 32);
  // Even rows are black and odd ones white, so every output row shows which field it was made
  // from. Chroma does the same with 100 and 200.
  for (uint32_t y = 0; y < 32; y++) std::fill_n(&source.at(0, 0, y), 32, y % 2 == 0 ? 16 : 235);
  for (uint32_t y = 0; y < 16; y++) std::fill_n(&source.at(1, 0, y), 16, y % 2 == 0 ? 100 : 200);
  source.fill(2, {128});
  // Mode 2 gives the field of the even rows, mode 3 that of the odd ones, and mode 1 the mean of
  // both: 125.5 for luma and 150 for chroma.
  for (const auto& [mode, luma, chroma] : {std::tuple{2u, 16, 100}, {3u, 235, 200}, {1u, 126, 150}}) {
    for (const CscFormat format : {CscFormat::kI420, CscFormat::kI422}) {
      Frame coded(format, 32, 32);
      ASSERT_EQ(convert(coded, source, {.chroma_v_mode = mode, .threads = 1}), CscResult::kOk);
      // Rows near the edges are left out.
      for (uint32_t y = 4; y < 12; y++) {
        EXPECT_NEAR(coded.at(0, 7, y), luma, 1) << mode;
        EXPECT_NEAR(coded.at(1, 7, y), chroma, 2) << mode;
      }
    }
  }
}

TEST(Convert, KeepsFieldsApartWithoutTheProgressiveMark) {
  // The two fields have different colours, and stay so in 4:2:2.
  Frame source(CscFormat::kI420, 32, 32), coded(CscFormat::kI422, 32, 32);
  for (uint32_t y = 0; y < 16; y++) std::fill_n(&source.at(1, 0, y), 16, y % 2 == 0 ? 100 : 200);
  // Clearing all flags takes away the progressive mark on both sides.
  source.desc.flags = coded.desc.flags = 0;
  ASSERT_EQ(convert(coded, source), CscResult::kOk);
  // Each output row takes its chroma from the field of the same parity. A filter across the whole
  // frame would mix 100 and 200.
  for (uint32_t y = 0; y < 32; y++) EXPECT_EQ(coded.at(1, 3, y), y % 2 == 0 ? 100 : 200);
}

// An interlaced picture that rises evenly does so in any size and sampling: the rows of both fields stay
// where they lie in the frame (H.264 figure 6-2), though each is made from its own field alone.
TEST(Convert, LeavesFieldsInPlace) {
  struct Case {
    CscFormat from, to;
    uint32_t from_height, to_height;
  };
  for (const Case& c : {Case{CscFormat::kI420, CscFormat::kI420, 28, 16},
                        {CscFormat::kI420, CscFormat::kI420, 16, 28},
                        {CscFormat::kI422, CscFormat::kI420, 32, 32},
                        {CscFormat::kI420, CscFormat::kI422, 32, 32},
                        {CscFormat::kI422, CscFormat::kYUV9, 32, 32},
                        {CscFormat::kX210, CscFormat::kX010, 32, 32}}) {
    Frame source(c.from, 32, c.from_height, true), coded(c.to, 32, c.to_height, true);
    // Only the range mark stays, which makes both frames interlaced.
    source.desc.flags = coded.desc.flags = kCscFrameFullRange;
    const bool words = csc_format_info(c.from).depth > 8;
    const auto rows = [](const Frame& frame, uint32_t plane) {
      return csc_format_info(frame.desc.format).plane_rows(plane, frame.desc.height);
    };
    for (uint32_t plane = 0; plane < 3; plane++) {
      for (uint32_t y = 0; y < rows(source, plane); y++) {
        // The value depends on where the centre of the row lies within the height, so the same
        // formula holds for every plane and any number of rows.
        const auto code = static_cast<uint16_t>(240 * (y + 0.5) / rows(source, plane) + 0.5);
        // The width never changes here and only column 2 is compared, so the left columns are
        // enough.
        for (uint32_t x = 0; x < 8; x++)
          std::memcpy(&source.at(plane, words ? 2 * x : x, y), &code, 1 + words);
      }
    }
    ASSERT_EQ(convert(coded, source), CscResult::kOk);
    for (uint32_t plane = 0; plane < 3; plane++) {
      const uint32_t count = rows(coded, plane);
      // The middle quarter is compared: rows 12 to 19 of 32.
      for (uint32_t y = count * 3 / 8; y < count * 5 / 8; y++) {  // at the edges filters find less
        const int found = words ? coded.word(plane, 2, y) : coded.at(plane, 2, y);
        EXPECT_NEAR(found, 240 * (y + 0.5) / count, 2.5) << plane << ", " << y;
      }
    }
  }
}

// A part of a picture comes out as it does in the whole, if the converter may look around it.
TEST(Convert, ReadsWhatLiesAroundThePicture) {
  Frame whole(CscFormat::kI420, 32, 64, true), expected(CscFormat::kI422, 32, 64, true);
  Frame result(CscFormat::kI422, 32, 32, true);
  whole.randomise(5);
  ASSERT_EQ(convert(expected, whole), CscResult::kOk);
  // The descriptor is narrowed in place while the planes keep all their memory, so the samples
  // around the part can be read.
  CscFrame& part = whole.desc;
  part.width = 16, part.extra_left = part.extra_right = 8;  // all of its columns
  part.height = 32, part.extra_top = part.extra_bottom = 16;
  // Each plane has to start at the first sample of the part: 8 columns and 16 rows into luma, half
  // of both in 4:2:0 chroma.
  for (const auto& [plane, left, top] : {std::tuple{0, 8, 16}, {1, 4, 8}, {2, 4, 8}}) {
    part.plane[plane] += left + top * part.line_size[plane];
  }
  ASSERT_EQ(convert(result, whole), CscResult::kOk);
  for (uint32_t plane = 0; plane < 3; plane++) {
    // The part begins at row 16 of the picture. In 4:2:2 this holds for chroma too, so all planes
    // of the expected result are compared from there.
    const auto begin = expected.planes[plane].begin() + 16 * expected.desc.line_size[plane];
    EXPECT_TRUE(std::equal(result.planes[plane].begin(), result.planes[plane].end(), begin));
  }
}

TEST(Convert, KeepsPositionsIfAsked) {
  // Rows of chroma that lie on rows of luma come through as they are.
  Frame source(CscFormat::kI420, 32, 32), coded(CscFormat::kI422, 32, 32);
  source.randomise(3);
  source.desc.sample_pos = coded.desc.sample_pos = {CscSiting{0, 0}, CscSiting{0, 0}};
  set_range(source.desc, true), set_range(coded.desc, true);
  ASSERT_EQ(convert(coded, source, {.option_bits = kCscOptionKeepPositions}), CscResult::kOk);
  // Row y of the 4:2:0 chroma lies where row 2 * y of 4:2:2 does, so it has to arrive unchanged.
  // The odd rows in between are new and not compared.
  for (uint32_t y = 0; y < 16; y++) EXPECT_EQ(coded.at(1, 5, 2 * y), source.at(1, 5, y));
}

// A picture that rises evenly from corner to corner does so in any size, up to its edges.
TEST(Convert, Resizes) {
  // These sizes cover both directions, one case that shrinks rows four times but columns only
  // twice, and one that grows in height while it shrinks in width.
  for (const auto& [from_width, from_height, to_width, to_height] : {std::tuple{128u, 72u, 192u, 108u},
                                                                     {192u, 108u, 128u, 72u},
                                                                     {64u, 36u, 128u, 72u},
                                                                     {128u, 72u, 64u, 18u},
                                                                     {130u, 70u, 126u, 74u}}) {
    for (const CscFormat format : {CscFormat::kI420, CscFormat::kX010}) {
      Frame source(format, from_width, from_height), coded(format, to_width, to_height);
      const bool words = format == CscFormat::kX010;
      const auto expected = [](uint32_t x, uint32_t y, uint32_t width, uint32_t height) {
        // Values run from about 30 to 210, within the limited range, so nothing is cut off.
        // Positions are those of sample centres, which makes the formula independent of the size.
        return 30 + 90 * (x + 0.5) / width + 90 * (y + 0.5) / height;
      };
      for (uint32_t plane = 0; plane < 3; plane++) {
        const uint32_t width = from_width / (plane == 0 ? 1 : 2), height = from_height / (plane == 0 ? 1 : 2);
        for (uint32_t y = 0; y < height; y++) {
          for (uint32_t x = 0; x < width; x++) {
            const double value = expected(x, y, width, height);
            // Ten bits hold four times the value. The comparison divides by 4 again, so both
            // formats share one tolerance.
            const auto code = static_cast<uint16_t>(words ? 4 * value : value + 0.5);
            std::memcpy(&source.at(plane, words ? 2 * x : x, y), &code, words ? 2 : 1);
          }
        }
      }
      ASSERT_EQ(convert(coded, source), CscResult::kOk);
      for (uint32_t plane = 0; plane < 3; plane++) {
        const uint32_t width = to_width / (plane == 0 ? 1 : 2), height = to_height / (plane == 0 ? 1 : 2);
        for (uint32_t y = 0; y < height; y++) {
          for (uint32_t x = 0; x < width; x++) {
            const double found = words ? coded.word(plane, x, y) / 4.0 : coded.at(plane, x, y);
            ASSERT_NEAR(found, expected(x, y, width, height), 2.5) << plane << ": " << x << ", " << y;
          }
        }
      }
    }
  }
}

// Rows come out as the columns of the transposed picture do, though their kernels have nothing in common.
TEST(Convert, ResizesRowsLikeColumns) {
  constexpr uint32_t kOther = 3;  // the size that stays
  for (const auto& [from, to] : {std::pair{128u, 192u}, {192u, 128u}, {130u, 63u}, {5u, 64u}, {700u, 129u}}) {
    for (const CscFormat format : {CscFormat::kI444, CscFormat::kX416}) {
      const uint32_t bytes = format == CscFormat::kX416 ? 2 : 1;
      // Only plane 0 is turned, as only that one is compared. Samples move whole, with both their
      // bytes.
      const auto transpose = [&](Frame& target, Frame& source) {
        for (uint32_t y = 0; y < source.desc.height; y++) {
          for (uint32_t x = 0; x < source.desc.width; x++) {
            std::memcpy(&target.at(0, y * bytes, x), &source.at(0, x * bytes, y), bytes);
          }
        }
      };
      Frame wide(format, from, kOther, true), tall(format, kOther, from, true);
      Frame resized_wide(format, to, kOther, true), resized_tall(format, kOther, to, true);
      Frame expected(format, to, kOther, true);
      wide.randomise(from);
      transpose(tall, wide);
      ASSERT_EQ(convert(resized_wide, wide), CscResult::kOk);
      ASSERT_EQ(convert(resized_tall, tall), CscResult::kOk);
      transpose(expected, resized_tall);
      // The bytes have to be equal, without any tolerance, so the two kernels must also round
      // alike.
      EXPECT_EQ(resized_wide.planes[0], expected.planes[0]) << from << " to " << to;
    }
  }
}

TEST(Convert, InterpolatesChroma) {
  Frame source(CscFormat::kI420, 32, 64), shown(CscFormat::kBGRA, 32, 64, true);
  source.fill(0, {126});
  source.fill(2, {128});
  // Cr rises by 4 with each of its rows, which is 2 for every row of luma. At 64 to 188 red is
  // never cut off.
  for (uint32_t y = 0; y < 32; y++) std::fill_n(&source.at(1, 0, y), 16, 64 + 4 * y);
  ASSERT_EQ(convert(shown, source), CscResult::kOk);
  // Red rises with every row, and not only where a new row of chroma begins.
  for (uint32_t y = 2; y < 62; y++) EXPECT_NEAR(shown.at(0, 2, y + 1) - shown.at(0, 2, y), 3.6, 2.5);
}

// No result depends on how a frame is divided among threads, or on the level of the processor.
TEST(Convert, GivesTheSameForAllThreadsAndLevels) {
  SharedThreadPool pool(2, host_memory());
  // The first variant, with one thread, is what all the others are compared with. The last three
  // switch off levels of the processor.
  const CscOptions variants[] = {{.threads = 1},
                                 {.threads = 3},
                                 {.threads = 8},
                                 {.threads = 5, .pool = &pool},
                                 {.option_bits = kCscOptionNoAvx2, .threads = 2},
                                 {.option_bits = kCscOptionNoSse41, .threads = 2},
                                 {.option_bits = kCscOptionNoSse2, .threads = 2}};
  // The source is always 204 by 132, so other sizes add resizing to the conversion.
  struct Case {
    CscFormat from, to;
    uint32_t width, height;  // of the result
    uint32_t chroma_v_mode = 0;
  };
  for (const Case& c : {Case{CscFormat::kBGRA, CscFormat::kI420, 204, 132},
                        {CscFormat::kBGRA, CscFormat::kX010, 160, 90, 1},
                        {CscFormat::kI420, CscFormat::kI420, 204, 132},
                        {CscFormat::kYUV9, CscFormat::kI444, 204, 140},
                        {CscFormat::kR30P, CscFormat::kX210, 204, 132},
                        {CscFormat::kX016, CscFormat::kBGR3, 100, 66, 3},
                        {CscFormat::kV210, CscFormat::kI420, 204, 132, 2}}) {
    // Formats that differ get a source of full range for a result of limited range, so codes are
    // scaled as well.
    Frame source(c.from, 204, 132, c.from != c.to);  // equal formats are copied
    source.randomise(7);
    std::optional<std::array<std::vector<uint8_t>, 3>> first;
    // The options are taken by value because each case puts its own chroma mode into them.
    for (CscOptions options : variants) {
      options.chroma_v_mode = c.chroma_v_mode;
      Frame result(c.to, c.width, c.height);
      ASSERT_EQ(convert(result, source, options), CscResult::kOk);
      if (!first) first = result.planes;
      EXPECT_EQ(result.planes, *first)
          << static_cast<int>(c.from) << ", " << options.threads << " threads, bits " << options.option_bits;
    }
  }
}

// A plane at the end of its memory: the next page may be neither read nor written.
class GuardedPlane {
 public:
  explicit GuardedPlane(size_t size) : size_(size) {
    const auto page = static_cast<size_t>(sysconf(_SC_PAGESIZE));
    // The size is rounded up to whole pages, with one more for the guard: 5000 bytes with pages of
    // 4096 map 8192 + 4096 bytes.
    mapped_ = (size + page - 1) / page * page + page;
    pages_ = mmap(nullptr, mapped_, PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANONYMOUS, -1, 0);
    if (pages_ == MAP_FAILED) throw std::bad_alloc();
    mprotect(static_cast<uint8_t*>(pages_) + mapped_ - page, page, PROT_NONE);
    // The data is pushed against the guard page, in this example to offset 3192. The first byte
    // behind it then faults at once, while bytes before it are only the unused start of the
    // mapping.
    data_ = static_cast<uint8_t*>(pages_) + mapped_ - page - size;
  }
  ~GuardedPlane() { munmap(pages_, mapped_); }
  // A copy would unmap the same pages twice.
  GuardedPlane(const GuardedPlane&) = delete;

  uint8_t* data() { return data_; }
  size_t size() const { return size_; }

 private:
  void* pages_;
  size_t mapped_;
  uint8_t* data_;
  size_t size_;
};

// The planes of a frame, one behind the other up to the end of their memory: as they are, or upside down with
// odd addresses and line sizes.
class GuardedFrame {
 public:
  GuardedFrame(const CscFrame& frame, bool odd) : desc(frame) {
    const CscFormatInfo& info = csc_format_info(frame.format);
    for (uint32_t i = 0; i < info.planes(); i++) {
      const auto row = static_cast<int32_t>(info.row_bytes(i, frame.width));
      // The line size becomes odd in any case: a row of 32 bytes gets 33, and one of 33 gets 35.
      const int32_t line = odd ? row + 1 + row % 2 : row;
      const auto rows = static_cast<int32_t>(info.plane_rows(i, frame.height));
      // No gap follows the last row, so that it reaches the guard page. For odd frames with rows
      // of even length one byte is added, which makes the address of that row odd.
      GuardedPlane& plane = planes.emplace_back(size_t{1} * line * (rows - 1) + row + (odd && row % 2 == 0));
      // Upside down, the first row of the picture is the last one in memory, and the negative line
      // size leads back to the start.
      desc.plane[i] = odd ? plane.data() + ptrdiff_t{line} * (rows - 1) : plane.data();
      desc.line_size[i] = odd ? -line : line;
    }
  }
  void copy_rows(const CscFrame& other, bool from_other) {
    const CscFormatInfo& info = csc_format_info(desc.format);
    for (uint32_t i = 0; i < info.planes(); i++) {
      // y is signed, so that it can be multiplied with a negative line size.
      for (ptrdiff_t y = 0; y < info.plane_rows(i, desc.height); y++) {
        uint8_t* own = desc.plane[i] + y * desc.line_size[i];
        uint8_t* others = other.plane[i] + y * other.line_size[i];
        // Only the bytes of the picture are copied, not the gaps between rows.
        std::memcpy(from_other ? own : others, from_other ? others : own, info.row_bytes(i, desc.width));
      }
    }
  }

  CscFrame desc;
  // A list builds each plane in place and never moves it, which GuardedPlane would not allow.
  std::list<GuardedPlane> planes;
};

// Frames in every code, whose last byte ends a page, are converted and then converted back through another
// size.
TEST(Convert, TouchesNothingOutsideOfFrames) {
  const CscContextPtr context = make_csc_context(host_memory());
  for (const CscFourcc& code : csc_fourccs()) {
    // Some layouts want widths in larger steps, so the width grows until the layout accepts it.
    uint32_t width = 202;
    while (!csc_frame_size_fits(code.code, width, 16)) width += 2;
    Frame given(code.format, width, 16), coded(CscFormat::kX210, width, 16), shown(code.format, width, 16);
    given.randomise(code.code);
    // Random bytes would give NaNs and infinities among the floats.
    if (csc_format_info(code.format).group_bytes == 16) given.fill(0, {0, 0, 0, 63});  // floats of 0.5
    // These two conversions between plain frames give the expected results. The guarded frames
    // below have to reproduce them byte by byte.
    ASSERT_EQ(convert(coded, given), CscResult::kOk);
    ASSERT_EQ(convert(shown, coded), CscResult::kOk);
    for (const bool odd : {false, true}) {
      GuardedFrame source(given.desc, odd), destination(shown.desc, odd);
      source.copy_rows(given.desc, true);
      Frame coded_again(CscFormat::kX210, width, 16), shown_again(code.format, width, 16);
      // First only the source is guarded, which catches reading too far.
      ASSERT_EQ(convert_frame(*context, coded_again.desc, source.desc, {.threads = 1}), CscResult::kOk);
      EXPECT_EQ(coded_again.planes, coded.planes) << static_cast<int>(code.format);
      // Then only the destination is guarded, which catches writing too far. Its rows are copied
      // into a plain frame, since upside down planes can't be compared directly.
      ASSERT_EQ(convert_frame(*context, destination.desc, coded.desc, {.threads = 1}), CscResult::kOk);
      destination.copy_rows(shown_again.desc, false);
      EXPECT_EQ(shown_again.planes, shown.planes) << static_cast<int>(code.format);
    }
  }
}

// These pictures are smaller than the reach of the filters.
TEST(Convert, TakesTheSmallestFrames) {
  const CscContextPtr context = make_csc_context(host_memory());
  for (const CscFourcc& code : csc_fourccs()) {
    // The width is settled first with 4 rows, then the height at this width, so each layout gets
    // the smallest frame that it accepts in this order.
    uint32_t width = 2, height = 2;
    while (!csc_frame_size_fits(code.code, width, 4)) width += 2;
    while (!csc_frame_size_fits(code.code, width, height)) height += 2;
    const Frame layout(code.format, width, height);
    // The samples stay 0 as mapped. What counts here is the result code and that the guard page is
    // not touched.
    const GuardedFrame source(layout.desc, false);
    for (const auto& [to_width, to_height] : {std::pair{width, height}, {2u, 2u}, {22u, 18u}}) {
      for (const CscFormat format : {CscFormat::kI420, CscFormat::kX210}) {
        const Frame coded(format, to_width, to_height);
        for (uint32_t mode = 0; mode < 4; mode++) {
          EXPECT_EQ(convert_frame(*context, coded.desc, source.desc, {.chroma_v_mode = mode}),
                    CscResult::kOk);
        }
        // As fields the picture has only half the rows for each filter.
        CscFrame interlaced = source.desc;
        interlaced.flags = 0;
        EXPECT_EQ(convert_frame(*context, coded.desc, interlaced, {}), CscResult::kOk);
      }
    }
  }
}

TEST(Convert, RefusesWhatCannotBe) {
  const Frame good(CscFormat::kBGRA, 32, 32);
  const auto result_of = [&](auto change) {
    Frame destination(CscFormat::kI420, 32, 32);
    // The change is made to copies of the descriptors, so the planes and the good frames remain
    // for the second conversion.
    CscFrame to = destination.desc, from = good.desc;
    CscOptions options{.threads = 1};
    change(to, from, options);
    // A new context for each change keeps the cases apart.
    const CscContextPtr context = make_csc_context(host_memory());
    const CscResult result = convert_frame(*context, to, from, options);
    // The context works on.
    EXPECT_EQ(convert_frame(*context, destination.desc, good.desc, {.threads = 1}), CscResult::kOk);
    return result;
  };
  using Change = void (*)(CscFrame&, CscFrame&, CscOptions&);
  // These lambdas capture nothing and so convert to plain function pointers. Among the limits, 127
  // is one byte less than 32 pixels of BGRA need, and 15 one less than a row of chroma. Negative
  // line sizes are held to the same length. A left margin of 32 leaves no room for the picture.
  constexpr Change kInvalid[] = {
      [](auto&, auto& from, auto&) { from.format = CscFormat::kNone; },
      [](auto&, auto& from, auto&) { from.plane[0] = nullptr; },
      [](auto&, auto& from, auto&) { from.width = 0; },
      [](auto&, auto& from, auto&) { from.width = static_cast<uint32_t>(-32); },
      [](auto&, auto& from, auto&) { from.line_size[0] = 127; },
      [](auto&, auto& from, auto&) { from.line_size[0] = -127; },
      [](auto& to, auto&, auto&) { to.line_size[2] = 15; },
      [](auto& to, auto&, auto&) { to.width = 31; },
      [](auto& to, auto&, auto&) { to.height = 31; },
      [](auto& to, auto&, auto&) { to.flags = 0; },
      [](auto&, auto& from, auto&) { from.colour.matrix = 3, from.colour.kr = 1.5f; },
      [](auto&, auto& from, auto&) { from.sample_pos[1].vertical = 0.6f; },
      [](auto&, auto&, auto& options) { options.ref_white_mode = kCscWhiteUnknown; },
      [](auto&, auto&, auto& options) { options.margin_left = 32; },
      [](auto&, auto&, auto& options) { options.margin_top = 1; },
  };
  for (size_t i = 0; i < std::size(kInvalid); i++) {
    EXPECT_EQ(result_of(kInvalid[i]), CscResult::kInvalid) << "change " << i;
  }
  // Each value is valid by itself here, but sharpening works on luma and the way from RGB to RGB
  // has none. That gives a result code of its own.
  EXPECT_EQ(result_of([](auto& to, auto& from, auto& options) {
              from.format = to.format = CscFormat::kR24P;  // has no luma
              from.plane = to.plane;
              from.line_size = to.line_size = {32, 32, 32};
              options.sharpen = 1;
            }),
            CscResult::kNoPlan);
}

// Rows of some layouts consist of whole groups of pixels, so 1.5 bytes per pixel can be too few.
TEST(Convert, WantsWholeGroupsInLines) {
  const Frame source(CscFormat::kI420, 852, 16);
  // One byte behind the last row keeps a mark, which shows at the end whether anything was written
  // past the frame.
  std::vector<uint8_t> memory(16 * 1284 + 1, 0xA5);
  CscFrame shown = source.desc;
  shown.format = CscFormat::kY41P;
  shown.plane = {memory.data()};
  const CscContextPtr context = make_csc_context(host_memory());
  // Y41P packs 8 pixels into 12 bytes. 852 pixels need 107 groups, which is 1284 bytes, while 852
  // * 1.5 is only 1278.
  for (const auto& [line_size, result] : {std::pair{1278, CscResult::kInvalid}, {1284, CscResult::kOk}}) {
    shown.line_size = {line_size};
    EXPECT_EQ(convert_frame(*context, shown, source.desc, {.threads = 1}), result);
  }
  EXPECT_EQ(memory.back(), 0xA5);
}

// The first sample of each plane that a picture of one colour is converted to.
std::array<int, 3> converted(CscFormat to, CscFormat from, std::initializer_list<int> bytes, bool full_range,
                             CscOptions options = {.threads = 1}) {
  Frame source(from, 16, 16, full_range), coded(to, 16, 16);
  // Every plane gets the same pattern, so a single byte fills all samples with one value, and for
  // words both their bytes.
  for (uint32_t i = 0; i < csc_format_info(from).planes(); i++) source.fill(i, bytes);
  EXPECT_EQ(convert(coded, source, options), CscResult::kOk);
  const bool words = csc_format_info(to).depth > 8;
  std::array<int, 3> codes;
  // Reads plane 0 to 2, so the target format must have three planes.
  for (uint32_t i = 0; i < 3; i++) codes[i] = words ? coded.word(i, 0, 0) : coded.at(i, 0, 0);
  return codes;
}

using Codes = std::array<int, 3>;  // Y, Cr, Cb

TEST(Convert, ChangesDepth) {
  EXPECT_EQ(converted(CscFormat::kX010, CscFormat::kYUY2, {235, 128}, false), (Codes{937, 511, 511}));
  EXPECT_EQ(converted(CscFormat::kX010, CscFormat::kBGRA, {255}, true), (Codes{938, 513, 513}));
  // Samples above the depth count as its largest.
  EXPECT_EQ(converted(CscFormat::kX010, CscFormat::kX010, {255}, false), (Codes{1023, 1023, 1023}));
  EXPECT_EQ(converted(CscFormat::kX010, CscFormat::kY10, {255}, false)[0], 1023);
  // 10 bits come through as such.
  Frame source(CscFormat::kY210, 1024, 16), coded(CscFormat::kX010, 1024, 16);
  // Row by row, luma runs through all 1024 codes. Y210 keeps its 10 bits at the top of each word,
  // and luma is every second word, 4 bytes apart.
  for (uint32_t y = 0; y < 16; y++) {
    for (uint32_t x = 0; x < 1024; x++) {
      const auto word = static_cast<uint16_t>(x << 6);
      std::memcpy(&source.at(0, 4 * x, y), &word, 2);
    }
  }
  ASSERT_EQ(convert(coded, source), CscResult::kOk);
  for (uint32_t x = 0; x < 1024; x++) EXPECT_EQ(coded.word(0, x, 3), x);
}

// The kernels split their products to fit vectors. Whole ones give the same, to the bit.
TEST(Convert, MatricesAreExactInFixedPoint) {
  // An odd width leaves pixels over after the last full vector, so the code for the rest is
  // compared as well.
  constexpr uint32_t kWidth = 1001;
  for (const auto& [rgb_format, ycc_format] : {std::pair{CscFormat::kR24P, CscFormat::kI444},
                                               {CscFormat::kR30P, CscFormat::kX410},
                                               {CscFormat::kR48P, CscFormat::kX416}}) {
    const int depth = csc_format_info(rgb_format).depth;
    // With 10 bits the centre is 512 and the largest code 1023.
    const int64_t centre = 1 << (depth - 1), largest = 2 * centre - 1;
    const auto codes = [&](Frame& frame, uint32_t x) {
      std::array<int64_t, 3> all;
      for (uint32_t i = 0; i < 3; i++) all[i] = depth > 8 ? frame.word(i, x, 0) : frame.at(i, x, 0);
      return all;
    };
    // Each product loses its lower bits before the sum is made, and the order matters: 1.5 and 1.5
    // add up to 2 in this way, not to 3.
    const auto times = [&](int64_t value, const FixedFactor& f) {
      return (value << f.lift) * f.factor >> (depth > 8 ? 32 : 16);
    };
    // Half a step is added for rounding. Without a shift this half is 0, so the value stays as it
    // is.
    const auto down = [](int64_t value, int32_t shift) { return (value + (1 << shift) / 2) >> shift; };
    const auto bound = [&](std::array<int64_t, 3> all) {
      for (int64_t& code : all) code = std::clamp<int64_t>(code, 0, largest);
      return all;
    };
    Frame rgb(rgb_format, kWidth, 1, true), ycc(ycc_format, kWidth, 1, true),
        back(rgb_format, kWidth, 1, true);
    rgb.randomise(1);
    // Random words have to be cut to 10 bits, or they would lie above the depth. The mask keeps 2
    // bits of the upper byte.
    for (uint32_t i = 0; depth == 10 && i < 3; i++) {
      for (uint32_t x = 0; x < kWidth; x++) rgb.at(i, 2 * x + 1, 0) &= 3;
    }
    ASSERT_EQ(convert(ycc, rgb), CscResult::kOk);
    ASSERT_EQ(convert(back, ycc), CscResult::kOk);
    // The frames name no colours, so the defaults are completed here to get the same numbers.
    const CscColour colour = complete_colour({});
    const RgbToYccNumbers m = rgb_to_ycc_numbers(colour, colour, depth > 8);
    const YccToRgbNumbers n = ycc_to_rgb_numbers(colour, colour, depth > 8);
    for (uint32_t x = 0; x < kWidth; x++) {
      const auto [r, g, b] = codes(rgb, x);
      const int64_t luma =
          down(times(r, m.fixed_red) + times(g, m.fixed_green) + times(b, m.fixed_blue), m.luma_shift);
      // Chroma is made from the rounded luma before it is bounded, so a change of that order would
      // show here.
      ASSERT_EQ(codes(ycc, x), bound({luma, centre + down(times(r - luma, m.fixed_cr), m.chroma_shift),
                                      centre + down(times(b - luma, m.fixed_cb), m.chroma_shift)}));
      // The way back starts from the stored codes, which have been bounded. Plane 1 holds Cr and
      // plane 2 Cb.
      const auto [y, cr, cb] = codes(ycc, x);
      const int64_t green = times(cb - centre, n.fixed_green_cb) + times(cr - centre, n.fixed_green_cr);
      ASSERT_EQ(codes(back, x), bound({y + down(times(cr - centre, n.fixed_red_cr), n.red_shift),
                                       y + down(green, n.green_shift),
                                       y + down(times(cb - centre, n.fixed_blue_cb), n.blue_shift)}));
    }
  }
}

TEST(Convert, DecodesCinemaColours) {
  const Codes white{235, 128, 128};
  EXPECT_EQ(converted(CscFormat::kI420, CscFormat::kXYZ8, {242, 247, 255}, false), white);
  EXPECT_EQ(converted(CscFormat::kI420, CscFormat::kXYZ8, {175, 136, 54}, false), (Codes{60, 240, 96}));
  // The tables follow the depth of the frames, forwards and back, and are long enough for any word.
  EXPECT_EQ(converted(CscFormat::kX010, CscFormat::kPXY10, {255}, false)[0], 940);
  // Read as little-endian words these are 0x0F2F, 0x0F7B and 0x0FFF, nearly the same white in 12
  // bits.
  EXPECT_EQ(converted(CscFormat::kI420, CscFormat::kXYZ12, {0x2F, 0x0F, 0x7B, 0x0F, 0xFF, 0x0F}, false),
            white);
  EXPECT_EQ(converted(CscFormat::kI420, CscFormat::kXYZ8, {242, 247, 255}, false), white);
  // These planes have fewer bits than the picture.
  EXPECT_EQ(converted(CscFormat::kX010, CscFormat::kPXY8, {247}, false)[0], 937);
  // Three conversions of the same codes differ only in their options. As the context is shared,
  // tables made for one setting must not serve the next.
  const Codes dark = converted(CscFormat::kI420, CscFormat::kXYZ8, {100}, true);
  const Codes gamma =
      converted(CscFormat::kI420, CscFormat::kXYZ8, {100}, true, {.threads = 1, .gamma22 = true});
  const Codes bright = converted(CscFormat::kI420, CscFormat::kXYZ8, {100}, true,
                                 {.threads = 1, .ref_white_mode = kCscWhiteOwn, .ref_white = 24});
  EXPECT_NE(gamma, dark);
  EXPECT_GT(bright[0], dark[0] + 10);
}

TEST(Convert, RoundsFloats) {
  // 0.9999 is white, and what lies beyond it too.
  for (const float value : {0.9999f, 2.0f, 1e10f, std::numeric_limits<float>::infinity()}) {
    Frame source(CscFormat::kB32F, 18, 16, true), coded(CscFormat::kI420, 18, 16);
    for (size_t i = 0; i < source.planes[0].size(); i += 4) std::memcpy(&source.planes[0][i], &value, 4);
    ASSERT_EQ(convert(coded, source), CscResult::kOk);
    // The first and the last column are checked. The last one lies behind the first 16 pixels,
    // where a loop over vectors may have ended.
    EXPECT_EQ(coded.at(0, 0, 0), 235) << value;
    EXPECT_EQ(coded.at(0, 17, 0), 235) << value;
  }
}

// A bright sample on a darker ground.
struct Spot : Frame {
  // Only luma is drawn, and the chroma planes stay 0.
  Spot() : Frame(CscFormat::kI420, 16, 16, true) {
    fill(0, {100});
    at(0, 7, 5) = 200;
  }
};

TEST(Convert, AdjustsLuma) {
  const Spot source;
  Frame result(CscFormat::kI420, 16, 16, true);
  struct Case {
    CscOptions options;
    int spot, beside, ground;
  };
  // An offset of -100 takes 127 away here: 200 becomes 73, and the ground of 100 stops at 0.
  // Sharpening leaves the even ground alone, raises the spot up to the limit of 255 and darkens
  // what lies beside it. A negative value blurs instead.
  for (const Case& c : {Case{{.luma_offset = 40}, 250, 150, 150},
                        {{.luma_offset = -100}, 73, 0, 0},
                        {{.sharpen = 100}, 255, 62, 100},
                        {{.sharpen = -100}, 103, 112, 100}}) {
    ASSERT_EQ(convert(result, source, c.options), CscResult::kOk);
    EXPECT_EQ(result.at(0, 7, 5), c.spot);
    EXPECT_EQ(result.at(0, 8, 5), c.beside);
    EXPECT_EQ(result.at(0, 0, 0), c.ground);
  }
}

TEST(Convert, MovesRows) {
  const Spot source;
  Frame result(CscFormat::kI420, 16, 16, true);
  ASSERT_EQ(convert(result, source, {.option_bits = kCscOptionFieldSwap}), CscResult::kOk);
  // Swapping fields exchanges the rows of each pair, so row 5 moves to row 4.
  EXPECT_EQ(result.at(0, 7, 4), 200);
  ASSERT_EQ(convert(result, source, {.flip = true}), CscResult::kOk);
  // Upside down, row 5 of 16 becomes row 15 - 5 = 10.
  EXPECT_EQ(result.at(0, 7, 10), 200);
}

TEST(Convert, ResizesWithTheFilterAskedFor) {
  const Spot source;
  // The filter is the index, so the order has to follow the numbers of the filters.
  constexpr int kPeaks[] = {195, 195, 176, 125, 143, 115};  // of the curves, a tenth of a sample off
  for (int32_t filter = kCscFilterCubic; filter <= kCscFilterWideGaussian; filter++) {
    Frame result(CscFormat::kI420, 40, 40, true);
    ASSERT_EQ(convert(result, source, {.filter = filter}), CscResult::kOk);
    // The picture grows 2.5 times. Column 18 has its centre at 18.5 / 2.5 = 7.4 and row 13 at 5.4,
    // while the centre of the spot is at 7.5 and 5.5.
    EXPECT_NEAR(result.at(0, 18, 13), kPeaks[filter], 5) << filter;
    // This sample lies at 12.2 in the source, more than four samples away from the spot in both
    // directions, so every filter has to give plain ground.
    EXPECT_EQ(result.at(0, 30, 30), 100) << filter;
  }
}

TEST(Convert, LeavesMargins) {
  const Spot source;
  // The margins take 4 + 12 of 32 columns and 2 + 6 of 24 rows, which leaves exactly 16 by 16. The
  // picture is not resized and can be compared with a conversion without margins.
  const CscOptions options{.margin_left = 4, .margin_top = 2, .margin_right = 12, .margin_bottom = 6};
  struct Case {
    CscFormat format;
    std::array<uint8_t, 4> black;  // of the first plane
    uint32_t bytes;                // of a pixel of it
  };
  for (const Case& c : {Case{CscFormat::kI420, {16, 16, 16, 16}, 1},
                        {CscFormat::kVUYA, {128, 128, 16, 255}, 4},
                        {CscFormat::kUYVY, {128, 16, 128, 16}, 2},
                        {CscFormat::kBGRA, {16, 16, 16, 255}, 4}}) {
    Frame result(c.format, 32, 24);
    ASSERT_EQ(convert(result, source, options), CscResult::kOk);
    Frame inside(c.format, 16, 16);
    ASSERT_EQ(convert(inside, source), CscResult::kOk);
    for (uint32_t y = 0; y < 24; y++) {
      for (uint32_t x = 0; x < 32 * c.bytes; x++) {
        // x counts bytes, so columns are multiplied by the bytes of a pixel: in BGRA the picture
        // goes from byte 16 to byte 79.
        const bool margin = y < 2 || y >= 18 || x < 4 * c.bytes || x >= 20 * c.bytes;
        const int expected = margin ? c.black[x % 4] : inside.at(0, x - 4 * c.bytes, y - 2);
        ASSERT_EQ(result.at(0, x, y), expected) << static_cast<int>(c.format) << ": " << x << ", " << y;
      }
    }
  }
}

// A memory resource that counts what it gives.
class CountingMemory final : public std::pmr::memory_resource {
 public:
  int count() const { return count_; }

 private:
  void* do_allocate(size_t size, size_t alignment) override {
    // Only what is given out is counted, not what comes back, so a block that is freed and
    // requested again for each frame would show.
    count_++;
    return host_memory()->allocate(size, alignment);
  }
  void do_deallocate(void* block, size_t size, size_t alignment) override {
    host_memory()->deallocate(block, size, alignment);
  }
  bool do_is_equal(const std::pmr::memory_resource& other) const noexcept override { return this == &other; }

  // The resource may be asked by several threads at once.
  std::atomic<int> count_ = 0;
};

TEST(Convert, AllocatesForTheFirstFrameAlone) {
  CountingMemory memory;
  // The pool takes its memory elsewhere, so the count is that of the context alone.
  SharedThreadPool pool(2, host_memory());
  const CscContextPtr context = make_csc_context(&memory);
  int count = 0;
  for (int i = 0; i < 5; i++) {
    // Table lookups, a change of depth and resizing in both directions come together here, to need
    // as many buffers as possible. The frames own their planes, which are not counted.
    const Frame source(CscFormat::kXYZ8, 64, 64), result(CscFormat::kX010, 96, 48);
    ASSERT_EQ(convert_frame(*context, result.desc, source.desc, {.threads = 3, .pool = &pool}),
              CscResult::kOk);
    // The first frame may allocate what it likes. The four that follow have the same formats and
    // sizes and must not add to the count.
    if (i == 0) count = memory.count();
  }
  EXPECT_EQ(memory.count(), count);
}

}  // namespace
}  // namespace h264out
