#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <span>

#include "csc/format_names.h"

// The pixel layouts and the codes by which hosts name them. Everything that is known of a code is one row of
// one table here.
namespace h264out {

inline constexpr auto kCscFormatCount = static_cast<uint32_t>(CscFormat::kNone);

enum class CscModel : uint8_t { kYcc, kRgb, kXyz };
enum class CscPacking : uint8_t {
  kPlanar,      // one component per plane
  kSemiPlanar,  // luma, and a plane of chroma pairs
  kPacked,      // one plane of groups of pixels, or of luma alone
};

struct CscFormatInfo {
  CscModel model = CscModel::kYcc;
  CscPacking packing = CscPacking::kPlanar;
  uint8_t depth = 8;  // bits of a sample; fields of 5 and 6 bits are widened to 8
  // Pixels per sample.
  uint8_t luma_h = 1;
  uint8_t chroma_v = 1;
  uint8_t chroma_h = 1;
  // The size of a packed group. In the other layouts it is that of one sample.
  uint8_t group_bytes = 1;
  uint8_t group_pixels = 1;

  uint32_t planes() const {
    return packing == CscPacking::kPlanar ? 3 : packing == CscPacking::kPacked ? 1 : 2;
  }
  // The smallest part of a plane's row with whole samples.
  struct Unit {
    uint8_t bytes;
    uint8_t pixels;
  };
  Unit unit(uint32_t plane) const;
  // Bytes of a row of `width` pixels, with all of its last unit.
  uint64_t row_bytes(uint32_t plane, uint32_t width) const;
  uint32_t plane_rows(uint32_t plane, uint32_t height) const;
};

// What is known of a layout, which is not kNone.
const CscFormatInfo& csc_format_info(CscFormat format);

// The planar Y'CbCr layout of pictures to be coded, by chroma_format_idc and bit depth; for 4:0:0 it is that
// of 4:2:0. Returns kNone if there is none.
CscFormat csc_coding_format(uint32_t chroma_format_idc, uint32_t bit_depth);

// One of the codes that hosts may use.
struct CscFourcc {
  uint32_t code = 0;
  CscFormat format = CscFormat::kNone;
  bool exchanged = false;         // planes are given as Y, Cb, Cr
  bool limited_range = false;     // names the limited range of a layout that also has a code for the full one
  bool full_range_input = false;  // of frames to be encoded, unless the settings say otherwise
  bool preview = false;           // hosts may ask for previews in it
  // How chroma planes follow luma in one buffer: without gaps; with the line size of luma, each beginning at
  // a multiple of 16 lines; or side by side in lines as long as those of luma.
  enum Placement : uint8_t { kDense, kAligned, kSideBySide } placement = kDense;
};

constexpr uint32_t csc_fourcc(const char (&name)[5]) {
  uint32_t code = 0;
  for (int i = 3; i >= 0; i--) code = code << 8 | static_cast<uint8_t>(name[i]);
  return code;
}

std::span<const CscFourcc> csc_fourccs();  // all of them, for tests
// Returns null for an unknown code.
const CscFourcc* find_csc_fourcc(uint32_t code);

// Whether frames of this size can be encoded from this layout: chroma samples and groups of pixels must come
// out even. False for an unknown code.
bool csc_frame_size_fits(uint32_t fourcc, uint32_t width, uint32_t height);

// Where the planes of a picture lie that a host gives as one buffer.
struct CscPlaneLayout {
  uint32_t width = 0;
  uint32_t height = 0;
  uint32_t fourcc = 0;
  uint32_t planes = 0;
  std::array<int32_t, 3> line_size{};
  std::array<int32_t, 3> offset{};  // from the first line of the picture
  uint32_t size = 0;                // of the buffer in bytes
};

// The usual layout of such a buffer. `line_size` is that of the first plane, negative where the picture lies
// upside down, and 0 for lines without gaps. Returns nothing if the size doesn't fit the code or the buffer
// would have 2^31 bytes or more.
std::optional<CscPlaneLayout> csc_plane_layout(uint32_t fourcc, uint32_t width, uint32_t height,
                                               int32_t line_size);

}  // namespace h264out
