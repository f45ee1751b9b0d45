/*
 * Answers what a frame in a given FourCC looks like in memory: how many bytes a row takes, how
 * many rows a plane has and where each plane starts. Two tables, both built at compile time, carry
 * the facts: kFourccs leads from a code to a format and its marks, and the format's number is the
 * index into kFormats. The functions below only read these tables, so they can be called in any
 * order. csc_plane_layout joins them all: it checks the size, then derives line sizes, offsets and
 * the total from the two table rows.
 */
#include "csc/formats.h"

#include <algorithm>
#include <cstdlib>

namespace h264out {
namespace {

using F = CscFormat;

// Relies on the nine depths of a family being neighbours in CscFormat: kI420 at depth 10 is two
// further on, kX010. A depth outside 8 to 16 would land in another family, so callers have to keep
// to that range.
constexpr CscFormat at_depth(CscFormat family, uint32_t depth) {
  return static_cast<CscFormat>(static_cast<uint32_t>(family) + depth - 8);
}

// Indexed by the value of CscFormat. The numbers after the packing are the depth, the pixels per
// luma sample across, the rows and then the pixels per chroma sample, the bytes of a group and,
// where given, its pixels.
constexpr auto kFormats = [] {
  using enum CscModel;
  using enum CscPacking;
  std::array<CscFormatInfo, kCscFormatCount> formats;
  // Places an entry by the format's own number, so the order of the calls below need not follow
  // the enumeration.
  const auto set = [&](CscFormat format, const CscFormatInfo& info) {
    formats[static_cast<uint32_t>(format)] = info;
  };
  for (uint8_t depth = 8; depth <= 16; depth++) {
    const uint8_t bytes = depth > 8 ? 2 : 1;
    set(at_depth(F::kI444, depth), {kYcc, kPlanar, depth, 1, 1, 1, bytes});
    set(at_depth(F::kI422, depth), {kYcc, kPlanar, depth, 1, 1, 2, bytes});
    set(at_depth(F::kI420, depth), {kYcc, kPlanar, depth, 1, 2, 2, bytes});
    set(at_depth(F::kR24P, depth), {kRgb, kPlanar, depth, 1, 1, 1, bytes});
    set(at_depth(F::kPXY8, depth), {kXyz, kPlanar, depth, 1, 1, 1, bytes});
    // Luma alone counts as 4:2:2 with its chroma left out.
    set(at_depth(F::kGRAY, depth), {kYcc, kPacked, depth, 1, 1, 2, bytes});
  }
  set(F::k410P, {kYcc, kPlanar, 8, 1, 2, 4, 1});
  set(F::k411P, {kYcc, kPlanar, 8, 1, 1, 4, 1});
  set(F::k211P, {kYcc, kPlanar, 8, 2, 1, 4, 1});
  set(F::kYUV9, {kYcc, kPlanar, 8, 1, 4, 4, 1});

  // The 1 is the size of a single sample; unit() doubles it for the plane that holds chroma in
  // pairs. Which chroma component comes first does not change any size, so both formats share an
  // entry.
  for (const F format : {F::kNV12, F::kNV21}) set(format, {kYcc, kSemiPlanar, 8, 1, 2, 2, 1});
  set(F::kNV24, {kYcc, kSemiPlanar, 8, 1, 1, 1, 1});
  // P010 keeps its ten bits at the top of 16-bit words, so it can be described just like P016.
  for (const F format : {F::kP010, F::kP016}) set(format, {kYcc, kSemiPlanar, 16, 1, 2, 2, 2});
  for (const F format : {F::kP210, F::kP216}) set(format, {kYcc, kSemiPlanar, 16, 1, 1, 2, 2});

  for (const F format : {F::kVUYA, F::kAYUV}) set(format, {kYcc, kPacked, 8, 1, 1, 1, 4});
  set(F::kY410, {kYcc, kPacked, 10, 1, 1, 1, 4});
  set(F::kY416, {kYcc, kPacked, 16, 1, 1, 1, 8});
  set(F::kY32F, {kYcc, kPacked, 8, 1, 1, 1, 16});
  // Two pixels share one pair of chroma samples, so the smallest piece of a row is four bytes for
  // two pixels.
  for (const F format : {F::kUYVY, F::kYUY2, F::kYVYU, F::kVYUY})
    set(format, {kYcc, kPacked, 8, 1, 1, 2, 4, 2});
  set(F::kY210, {kYcc, kPacked, 10, 1, 1, 2, 8, 2});
  for (const F format : {F::kY216, F::kV216}) set(format, {kYcc, kPacked, 16, 1, 1, 2, 8, 2});
  set(F::kV210, {kYcc, kPacked, 10, 1, 1, 2, 16, 6});
  set(F::kY41P, {kYcc, kPacked, 8, 1, 1, 4, 12, 8});
  set(F::kCLJR, {kYcc, kPacked, 8, 1, 1, 4, 4, 4});
  set(F::kY211, {kYcc, kPacked, 8, 2, 1, 4, 4, 4});

  for (const F format : {F::kBGRA, F::kARGB, F::kRGBA, F::kBGR4}) set(format, {kRgb, kPacked, 8, 1, 1, 1, 4});
  for (const F format : {F::kRGB3, F::kBGR3}) set(format, {kRgb, kPacked, 8, 1, 1, 1, 3});
  for (const F format : {F::kR555, F::kR565}) set(format, {kRgb, kPacked, 8, 1, 1, 1, 2});
  for (const F format : {F::kAR10, F::kAB10, F::kDPX10}) set(format, {kRgb, kPacked, 10, 1, 1, 1, 4});
  for (const F format : {F::kB64A, F::kARGB64BE}) set(format, {kRgb, kPacked, 16, 1, 1, 1, 8});
  set(F::kB32F, {kRgb, kPacked, 8, 1, 1, 1, 16});
  set(F::kXYZ8, {kXyz, kPacked, 8, 1, 1, 1, 3});
  set(F::kXYZ12, {kXyz, kPacked, 12, 1, 1, 1, 6});
  return formats;
}();

// Bits that mark the rows of the table below.
constexpr uint32_t kExchanged = 1;
// Separate bits rather than a choice, because a row may carry this one and kFull together, as
// "UyVy" does, or neither.
constexpr uint32_t kLimited = 2;
constexpr uint32_t kFull = 4;
constexpr uint32_t kPreview = 8;
// Chroma planes keep the line size of luma, and each plane before the last is padded to a multiple
// of 16 rows.
constexpr uint32_t kAligned = 16;
// Both chroma planes share the same lines, the second one starting half a line after the first.
constexpr uint32_t kSideBySide = 32;

// The array reference admits only names of four characters and the terminator; another length does
// not compile. Without a placement mark the planes are dense, and kAligned would win over
// kSideBySide.
constexpr CscFourcc row(const char (&name)[5], CscFormat format, uint32_t marks = 0) {
  return {csc_fourcc(name),
          format,
          (marks & kExchanged) != 0,
          (marks & kLimited) != 0,
          (marks & kFull) != 0,
          (marks & kPreview) != 0,
          marks & kAligned      ? CscFourcc::kAligned
          : marks & kSideBySide ? CscFourcc::kSideBySide
                                : CscFourcc::kDense};
}

// clang-format off
constexpr CscFourcc kFourccs[] = {
    row("I420", F::kI420, kExchanged | kPreview),
    row("IYUV", F::kI420, kExchanged | kPreview),
    row("YV12", F::kI420, kPreview),
    row("IMC1", F::kI420, kPreview | kAligned),
    row("IMC2", F::kI420, kPreview | kSideBySide),
    row("IMC3", F::kI420, kExchanged | kPreview | kAligned),
    row("IMC4", F::kI420, kExchanged | kPreview | kSideBySide),
    row("NV12", F::kNV12, kPreview),
    row("NV21", F::kNV21, kPreview),
    row("NV24", F::kNV24, kPreview),
    row("P010", F::kP010, kPreview),
    row("P016", F::kP016, kPreview),
    row("P210", F::kP210, kPreview),
    row("P216", F::kP216, kPreview),
    row("I422", F::kI422, kExchanged | kPreview),
    row("YV16", F::kI422, kPreview),
    row("I444", F::kI444, kExchanged | kPreview),
    row("YV24", F::kI444, kPreview),
    row("YUV9", F::kYUV9, kExchanged | kPreview),
    row("YVU9", F::kYUV9, kPreview),
    row("410P", F::k410P),
    row("411P", F::k411P),
    row("211P", F::k211P),

    row("W009", F::kX009, kPreview), row("X009", F::kX009, kExchanged),
    row("W010", F::kX010, kPreview), row("X010", F::kX010, kExchanged),
    row("W011", F::kX011, kPreview), row("X011", F::kX011, kExchanged),
    row("W012", F::kX012, kPreview), row("X012", F::kX012, kExchanged),
    row("W013", F::kX013),           row("X013", F::kX013, kExchanged),
    row("W014", F::kX014),           row("X014", F::kX014, kExchanged),
    row("W015", F::kX015),           row("X015", F::kX015, kExchanged),
    row("W016", F::kX016, kPreview), row("X016", F::kX016, kExchanged),
    row("W209", F::kX209, kPreview), row("X209", F::kX209, kExchanged),
    row("W210", F::kX210, kPreview), row("X210", F::kX210, kExchanged),
    row("W211", F::kX211, kPreview), row("X211", F::kX211, kExchanged),
    row("W212", F::kX212, kPreview), row("X212", F::kX212, kExchanged),
    row("W213", F::kX213),           row("X213", F::kX213, kExchanged),
    row("W214", F::kX214),           row("X214", F::kX214, kExchanged),
    row("W215", F::kX215),           row("X215", F::kX215, kExchanged),
    row("W216", F::kX216, kPreview), row("X216", F::kX216, kExchanged),
    row("W409", F::kX409, kPreview), row("X409", F::kX409, kExchanged),
    row("W410", F::kX410, kPreview), row("X410", F::kX410, kExchanged),
    row("W411", F::kX411, kPreview), row("X411", F::kX411, kExchanged),
    row("W412", F::kX412, kPreview), row("X412", F::kX412, kExchanged),
    row("W413", F::kX413),           row("X413", F::kX413, kExchanged),
    row("W414", F::kX414),           row("X414", F::kX414, kExchanged),
    row("W415", F::kX415),           row("X415", F::kX415, kExchanged),
    row("W416", F::kX416, kPreview), row("X416", F::kX416, kExchanged),

    row("VUYA", F::kVUYA, kPreview),
    row("AYUV", F::kAYUV, kPreview),
    row("Y410", F::kY410, kPreview),
    row("Y416", F::kY416, kPreview),
    row("Y32F", F::kY32F),
    row("UYVY", F::kUYVY, kPreview),
    row("UyVy", F::kUYVY, kPreview | kLimited | kFull),
    row("YUY2", F::kYUY2, kPreview),
    row("YUYV", F::kYUY2, kPreview),
    row("YuYv", F::kYUY2, kPreview | kLimited | kFull),
    row("YVYU", F::kYVYU),
    row("VYUY", F::kVYUY, kPreview),
    row("Y210", F::kY210, kPreview),
    row("Y216", F::kY216, kPreview),
    row("v216", F::kV216),
    row("v210", F::kV210, kPreview),
    row("Y411", F::kY41P),
    row("Y41P", F::kY41P, kPreview),
    row("CLJR", F::kCLJR),
    row("Y211", F::kY211, kPreview),
    row("GRAY", F::kGRAY),
    row(" Y09", F::kY09), row(" Y10", F::kY10), row(" Y11", F::kY11), row(" Y12", F::kY12),
    row(" Y13", F::kY13), row(" Y14", F::kY14), row(" Y15", F::kY15), row(" Y16", F::kY16),

    row("BGRA", F::kBGRA, kPreview | kFull),
    row("R32C", F::kBGRA, kPreview | kLimited),
    row("ARGB", F::kARGB, kPreview | kFull),
    row("argb", F::kARGB, kPreview | kLimited),
    row("RGBA", F::kRGBA, kPreview),
    row("BGR4", F::kBGR4, kPreview | kFull),
    row("BGR3", F::kBGR3, kPreview | kFull),
    row("R24C", F::kBGR3, kPreview | kLimited),
    row("RGB3", F::kRGB3),
    row("R555", F::kR555, kPreview | kFull),
    row("R565", F::kR565, kPreview | kFull),
    row("B32F", F::kB32F, kFull),
    row("AR10", F::kAR10),
    row("AB10", F::kAB10),
    row("DPX\x0A", F::kDPX10),
    row("b64a", F::kB64A),
    row("R24P", F::kR24P), row("R27P", F::kR27P), row("R30P", F::kR30P),
    row("R33P", F::kR33P), row("R36P", F::kR36P), row("R39P", F::kR39P),
    row("R42P", F::kR42P), row("R45P", F::kR45P), row("R48P", F::kR48P),

    row("XYZ\x08", F::kXYZ8),
    row("XYZ\x0C", F::kXYZ12),
    row("PXY\x08", F::kPXY8),  row("PXY\x09", F::kPXY9),  row("PXY\x0A", F::kPXY10),
    row("PXY\x0B", F::kPXY11), row("PXY\x0C", F::kPXY12), row("PXY\x0D", F::kPXY13),
    row("PXY\x0E", F::kPXY14), row("PXY\x0F", F::kPXY15), row("PXY\x10", F::kPXY16),
};
// clang-format on

constexpr uint32_t divide_up(uint32_t value, uint32_t divisor) {
  // Adding the remainder's test instead of divisor - 1 beforehand keeps large values from wrapping
  // around. 5 divided by 2 gives 2 + 1 = 3.
  return value / divisor + (value % divisor != 0);
}

// Meant for values from 0 up, since the division truncates towards zero. 1080 rows in units of 16
// become 1088.
constexpr int64_t round_up(int64_t value, int64_t unit) {
  return (value + unit - 1) / unit * unit;
}

// Bytes of a line without gaps. Lines of v210 are always padded to whole groups of 48 pixels.
int64_t shortest_line(CscFormat format, uint32_t width) {
  const auto bytes = static_cast<int64_t>(csc_format_info(format).row_bytes(0, width));
  // 128 bytes are eight groups of 16 bytes. A width of 1280 needs 214 groups or 3424 bytes, which
  // are padded to 3456.
  return format == F::kV210 ? round_up(bytes, 128) : bytes;
}

}  // namespace

// The smallest piece that a row of the plane is made of, in bytes and in pixels covered. For
// chroma at half width it is one byte for two pixels in I420, but two bytes for two pixels in
// NV12.
CscFormatInfo::Unit CscFormatInfo::unit(uint32_t plane) const {
  if (packing == CscPacking::kPacked) return {group_bytes, group_pixels};
  const bool pairs = packing == CscPacking::kSemiPlanar && plane == 1;
  return {static_cast<uint8_t>(pairs ? 2 * group_bytes : group_bytes), plane == 0 ? luma_h : chroma_h};
}

// A unit that is only partly used still counts in full: five pixels of YUY2 take three groups, 12
// bytes. The product is formed in 64 bits because a large width times the bytes of a unit can
// exceed 32.
uint64_t CscFormatInfo::row_bytes(uint32_t plane, uint32_t width) const {
  const Unit part = unit(plane);
  return uint64_t{divide_up(width, part.pixels)} * part.bytes;
}

// Rounds up so that an odd last row still has chroma: 5 rows of I420 have 3 rows of it.
uint32_t CscFormatInfo::plane_rows(uint32_t plane, uint32_t height) const {
  return plane == 0 ? height : divide_up(height, chroma_v);
}

// The format is used as an index without a check, so kNone, which csc_coding_format returns on
// failure, must be sorted out first. The reference stays valid for the whole run.
const CscFormatInfo& csc_format_info(CscFormat format) {
  return kFormats[static_cast<uint32_t>(format)];
}

// The position in kFamilies is chroma_format_idc, so 2 with a depth of 10 gives kX210. Monochrome,
// 0, is treated as 4:2:0.
CscFormat csc_coding_format(uint32_t chroma_format_idc, uint32_t bit_depth) {
  constexpr F kFamilies[] = {F::kI420, F::kI420, F::kI422, F::kI444};
  // Must come before the lookup: it guards both the index into kFamilies and the range that
  // at_depth needs.
  if (chroma_format_idc >= std::size(kFamilies) || bit_depth < 8 || bit_depth > 16) return F::kNone;
  return at_depth(kFamilies[chroma_format_idc], bit_depth);
}

std::span<const CscFourcc> csc_fourccs() {
  return kFourccs;
}

// Compares whole codes, so "UYVY" and "UyVy" are different rows. The result points into the
// constant table and needs no release; an unknown code gives null.
const CscFourcc* find_csc_fourcc(uint32_t code) {
  const auto* found = std::ranges::find(kFourccs, code, &CscFourcc::code);
  return found == std::end(kFourccs) ? nullptr : found;
}

bool csc_frame_size_fits(uint32_t fourcc, uint32_t width, uint32_t height) {
  const CscFourcc* code = find_csc_fourcc(fourcc);
  if (code == nullptr || width == 0 || height == 0) return false;
  const CscFormatInfo& info = csc_format_info(code->format);
  // Rows of v210 may end inside a group.
  const uint32_t unit = code->format == F::kV210 ? 2 : std::max(info.group_pixels, info.chroma_h);
  // Chroma samples and groups must come out whole: I420 needs an even width and height, Y41P a
  // width in multiples of 8, and YUV9 multiples of 4 both ways.
  return width % unit == 0 && height % info.chroma_v == 0;
}

// Offsets count from the first row of luma, which is always at 0. With a negative line size the
// rows go backwards in memory, so the other planes get negative offsets, while the size stays
// positive.
std::optional<CscPlaneLayout> csc_plane_layout(uint32_t fourcc, uint32_t width, uint32_t height,
                                               int32_t line_size) {
  // Passing this check also proves that the code is in the table, which the dereference below
  // depends on.
  if (!csc_frame_size_fits(fourcc, width, height)) return std::nullopt;
  const CscFourcc& code = *find_csc_fourcc(fourcc);
  const CscFormatInfo& info = csc_format_info(code.format);
  // A line size of 0 asks for the shortest line. Any other is taken as it is, so the caller must
  // make it long enough for the width.
  const int64_t luma = line_size != 0 ? line_size : shortest_line(code.format, width);
  // Dividing the limit instead of multiplying bounds the luma plane to 31 bits before any product
  // is formed, and keeps the 64-bit sums below from overflowing.
  if (height > INT32_MAX || std::abs(luma) > INT32_MAX / int64_t{height}) return std::nullopt;

  // Dense planes keep the proportion of their rows.
  const auto proportion = [&](uint32_t plane) { return static_cast<int64_t>(info.row_bytes(plane, 8)); };
  // Eight pixels hold whole units in the planar formats, so the ratio is exact: 4 to 8 bytes for
  // I420, which turns luma lines of 1920 into chroma lines of 960, and 8 to 8 for NV12.
  const int64_t chroma = code.placement == CscFourcc::kDense ? luma * proportion(1) / proportion(0) : luma;
  const int64_t unit = code.placement == CscFourcc::kAligned ? 16 : 1;
  const int64_t chroma_rows = info.plane_rows(1, height);
  const int64_t second = luma * round_up(height, unit);
  // The half line is added as a positive amount even when rows run backwards, because bytes within
  // a row still run forwards.
  const int64_t third =
      second +
      (code.placement == CscFourcc::kSideBySide ? std::abs(luma) / 2 : chroma * round_up(chroma_rows, unit));

  CscPlaneLayout layout{width, height, fourcc, info.planes()};
  const int64_t lines[] = {luma, chroma, chroma};
  const int64_t offsets[] = {0, second, third};
  // A single plane ends with the picture's own rows; otherwise the last plane holds chroma. Its
  // rows are not padded, even in aligned layouts.
  const int64_t last_rows = layout.planes == 1 ? int64_t{height} : chroma_rows;
  // Side by side, the chroma planes end together after chroma_rows full lines. At 1920 x 1080,
  // IMC4 ends at 2073600 + 1920 * 540 = 3110400, the same as dense I420.
  const int64_t end = code.placement == CscFourcc::kSideBySide
                          ? second + luma * chroma_rows
                          : offsets[layout.planes - 1] + lines[layout.planes - 1] * last_rows;
  // The end is negative for bottom-up frames, so its magnitude is tested. Larger frames would not
  // fit the 32-bit fields filled below.
  if (std::abs(end) > INT32_MAX) return std::nullopt;
  // In a frame that is stored bottom-up, the first row of a plane is its last one in memory. So between the
  // first rows of luma and chroma there is a line of chroma more, and one of luma less.
  const int64_t shift = luma < 0 ? chroma - luma : 0;
  for (uint32_t plane = 0; plane < layout.planes; plane++) {
    layout.line_size[plane] = static_cast<int32_t>(lines[plane]);
    // I420 at 320 x 240 with lines of -320 has a shift of -160 + 320 = 160. The first chroma plane
    // starts at -76800 + 160 = -76640, so its first row ends at -76480, just where the last row of
    // luma begins.
    layout.offset[plane] = static_cast<int32_t>(offsets[plane] + (plane > 0 ? shift : 0));
  }
  layout.size = static_cast<uint32_t>(std::abs(end));
  return layout;
}

}  // namespace h264out
