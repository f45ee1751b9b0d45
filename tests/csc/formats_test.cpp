/*
 * Checks where the planes of a picture lie when it is stored in one buffer under a four-character
 * code. The first test walks the public list and bounds the size of each layout, the second
 * compares exact line sizes, offsets and totals and then tries requests that must be refused. The
 * last one turns layouts into the plane pointers of a frame. Nothing is converted here.
 */
#include "csc/formats.h"

#include <gtest/gtest.h>
#include <h264out/fourcc.h>

#include "csc/csc.h"

namespace h264out {
namespace {

// Compares the library's table with the list that hosts compile.
TEST(Formats, AreThoseOfThePublicList) {
  struct Listed {
    uint32_t code;
    uint32_t bits;  // per pixel
  };
  const Listed list[] = {
#define H264OUT_LISTED(name, a, b, c, d, bits) {H264OUT_FOURCC(a, b, c, d), bits},
      H264OUT_FOURCC_LIST(H264OUT_LISTED)
#undef H264OUT_LISTED
  };
  ASSERT_EQ(std::size(list), csc_fourccs().size());
  for (const Listed& listed : list) {
    SCOPED_TRACE(std::string(reinterpret_cast<const char*>(&listed.code), 4));
    const auto layout = csc_plane_layout(listed.code, 48, 32, 0);
    ASSERT_TRUE(layout);
    // Some layouts have gaps.
    const uint32_t dense = 48 * 32 * listed.bits / 8;
    EXPECT_GE(layout->size, dense);
    // The bound leaves room for chroma rows as long as those of luma: at 12 bits dense is 2304,
    // and IMC1 takes 1536 + 768 + 768 = 3072, just the limit.
    EXPECT_LE(layout->size, dense * 4 / 3);
  }
}

TEST(Formats, LayOutPicturesInOneBuffer) {
  struct Case {
    uint32_t code, width, height;
    int32_t line_size;
    // Entries that a row leaves out are zero, so a format with fewer planes must report zeros for
    // the others.
    std::array<int32_t, 3> lines, offsets;
    uint32_t size;
  };
  for (const Case& c : {
           // Offsets count from the first row of luma. With -2000 in the I420 row below, the last
           // of 576 rows is at -1150000, and chroma begins one of its own rows further down, at
           // -1151000.
           Case{csc_fourcc("YV12"), 722, 578, 0, {722, 361, 361}, {0, 417316, 521645}, 625974},
           {csc_fourcc("I420"), 720, 576, -2000, {-2000, -1000, -1000}, {0, -1151000, -1439000}, 1728000},
           {csc_fourcc("NV24"), 20, 10, -20, {-20, -40}, {0, -220}, 600},
           {csc_fourcc("IMC4"), 32, 24, -32, {-32, -32, -32}, {0, -768, -752}, 1152},
           {csc_fourcc("v210"), 720, 2, 0, {1920}, {0}, 3840},
           {csc_fourcc("v210"), 722, 2, 0, {2048}, {0}, 4096},
           {csc_fourcc("NV24"), 20, 10, 0, {20, 40}, {0, 200}, 600},
           {csc_fourcc("211P"), 20, 10, 0, {10, 5, 5}, {0, 100, 150}, 200},
           {csc_fourcc("IMC1"), 32, 24, 0, {32, 32, 32}, {0, 1024, 1536}, 1920},
           {csc_fourcc("IMC3"), 32, 24, 0, {32, 32, 32}, {0, 1024, 1536}, 1920},
           {csc_fourcc("IMC4"), 32, 24, 0, {32, 32, 32}, {0, 768, 784}, 1152},
       }) {
    const auto layout = csc_plane_layout(c.code, c.width, c.height, c.line_size);
    ASSERT_TRUE(layout);
    EXPECT_EQ(layout->line_size, c.lines);
    EXPECT_EQ(layout->offset, c.offsets);
    EXPECT_EQ(layout->size, c.size);
  }
  // Refused in turn: a width that ends inside a group of 8 pixels, an odd height with halved
  // chroma, a size of 2^64 bytes that would wrap to 0 in 64 bits, and an unknown code.
  EXPECT_FALSE(csc_plane_layout(csc_fourcc("Y41P"), 722, 578, 0));
  EXPECT_FALSE(csc_plane_layout(csc_fourcc("YV12"), 722, 577, 0));
  EXPECT_FALSE(csc_plane_layout(csc_fourcc("BGRA"), 1u << 31, 1u << 31, 0));
  EXPECT_FALSE(csc_plane_layout(csc_fourcc("ABCD"), 16, 16, 0));
}

TEST(Formats, BecomeFramesWithTheirPlanesInOrder) {
  uint8_t buffer[1];
  // Plane 1 is Cr in both cases, although I420 stores Cb first: luma takes 16 bytes and each
  // chroma plane 4, so Cr is at 20 in I420 and at 16 in YV12.
  for (const auto& [name, cr, cb] : {std::tuple{csc_fourcc("I420"), 20, 16}, {csc_fourcc("YV12"), 16, 20}}) {
    CscFrame frame;
    ASSERT_EQ(csc_frame_from_layout(frame, buffer, *csc_plane_layout(name, 4, 4, 0)), CscResult::kOk);
    EXPECT_EQ(frame.plane[1], buffer + cr);
    EXPECT_EQ(frame.plane[2], buffer + cb);
  }
  CscFrame frame;
  EXPECT_EQ(csc_frame_from_fourcc(frame, {16, 16, csc_fourcc("ABCD")}), CscResult::kInvalid);
}

}  // namespace
}  // namespace h264out
