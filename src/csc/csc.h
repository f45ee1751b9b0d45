#pragma once

#include <array>
#include <cstdint>
#include <memory>
#include <memory_resource>

#include "csc/formats.h"

// Conversion between any two pixel layouts, sizes, ranges and colour standards.
//
// A user keeps one context, describes two frames and calls convert_frame(). What a conversion needs is
// planned when frames or options first look like this, and kept: a call that only brings other planes plans
// nothing and allocates nothing. One context serves one thread at a time; any number of contexts may share a
// pool. Threads that convert are in the default floating-point mode, as all are inside the library.
namespace h264out {

class SharedThreadPool;

enum class CscResult : int32_t {
  kOk = 0,
  kNoMemory = 1,
  kInvalid = 2,  // frames or options that make no sense, or don't fit each other
  kNoPlan = 3,   // there is no way from one frame to the other
};

// A primaries, transfer or matrix code that has no name below means BT.709.
enum CscPrimaries : uint32_t {
  CSC_PRIMARIES_BT709 = 0,
  CSC_PRIMARIES_BT470M = 1,
  CSC_PRIMARIES_BT470BG = 2,
  CSC_PRIMARIES_SMPTE170M = 3,
  CSC_PRIMARIES_OWN = 4,  // those in primary_xy
  CSC_PRIMARIES_BT2020 = 5,
};

enum CscTransfer : uint32_t {
  CSC_TRANSFER_BT709 = 0,
  CSC_TRANSFER_BT470M = 1,
  CSC_TRANSFER_BT470BG = 2,
  CSC_TRANSFER_SMPTE240M = 3,
  CSC_TRANSFER_LINEAR = 4,
  CSC_TRANSFER_BT2020 = 5,
};

enum CscMatrix : uint32_t {
  CSC_MATRIX_BT709 = 0,
  CSC_MATRIX_BT601 = 1,
  CSC_MATRIX_SMPTE240M = 2,
  CSC_MATRIX_OWN = 3,  // that of kr and kb
  CSC_MATRIX_BT2020 = 4,
  CSC_MATRIX_FCC = 6,
};

// A colour standard. Two frames with different ones are converted from one to the other.
struct CscColour {
  uint32_t primaries = CSC_PRIMARIES_BT709;  // CscPrimaries
  std::array<float, 8> primary_xy{};         // x and y of red, green, blue and white
  uint32_t transfer = CSC_TRANSFER_BT709;    // CscTransfer; it is only compared
  uint32_t matrix = CSC_MATRIX_BT709;        // CscMatrix
  float kr = 0;                              // luma weights of red and blue
  float kb = 0;

  bool operator==(const CscColour&) const = default;
};

// Where the samples of a plane lie, in units of the distance between them, -0.5 to 0.5. 0.5 is the centre of
// the area that a sample stands for.
struct CscSiting {
  float vertical = 0.5f;
  float horizontal = 0.5f;

  bool operator==(const CscSiting&) const = default;
};

enum CscFrameFlags : uint32_t {
  CSC_FRAME_PROGRESSIVE = 0x1,  // without it the two fields are filtered apart
  CSC_FRAME_FULL_RANGE = 0x4,   // from 0 to the largest code; without it from 16 to 235, scaled to the depth
};

// One frame. Its planes stay the caller's; those of a source are only read.
struct CscFrame {
  CscFormat format = CscFormat::kNone;
  uint32_t width = 0;
  uint32_t height = 0;
  // The planes of Y'CbCr are always in the order Y, Cr, Cb here. Line sizes are in bytes, and negative where
  // a picture lies upside down in memory.
  std::array<uint8_t*, 3> plane{};
  std::array<int32_t, 3> line_size{};
  // The pixels around a source picture that may be read, too.
  uint32_t extra_left = 0;
  uint32_t extra_right = 0;
  uint32_t extra_top = 0;
  uint32_t extra_bottom = 0;
  CscColour colour;
  std::array<CscSiting, 2> sample_pos{};  // of luma or RGB planes, and of chroma planes
  uint32_t flags = 0;                     // CscFrameFlags

  bool operator==(const CscFrame&) const = default;
};

enum CscOptionBits : uint32_t {
  CSC_OPT_FLOAT = 0x1,            // colours are computed in float instead of fixed point
  CSC_OPT_FIELD_SWAP = 0x2,       // rows 2k and 2k + 1 change places
  CSC_OPT_NO_SSE2 = 0x4,          // plain kernels only; they round floats as kernels do at the end of a row
  CSC_OPT_NO_SSE41 = 0x8,         // no kernels of this level or above
  CSC_OPT_SINGLE_THREAD = 0x10,   // everything runs on the calling thread
  CSC_OPT_KEEP_POSITIONS = 0x40,  // chroma lies where the frames' sample_pos say, not in the centre
  CSC_OPT_NO_AVX2 = 0x100,        // no kernels of this level
};

enum CscDeinterlacing : uint32_t {
  CSC_FIELDS_KEPT = 0,  // no deinterlacing
  CSC_FIELDS_BLENDED = 1,
  CSC_FIELDS_EVEN_ROWS = 2,  // the odd ones are interpolated
  CSC_FIELDS_ODD_ROWS = 3,
};

// The curve that gives the weights of resizing filters. Codes without a name mean the cubic one.
enum CscFilter : int32_t {
  CSC_FILTER_CUBIC = 0,
  CSC_FILTER_LANCZOS = 1,
  CSC_FILTER_MITCHELL = 2,  // Mitchell-Netravali
  CSC_FILTER_QUADRATIC = 3,
  CSC_FILTER_NARROW_GAUSSIAN = 4,
  CSC_FILTER_WIDE_GAUSSIAN = 5,
};

// The luminance of white in CIE XYZ. Codes without a name mean the same as the last one.
enum CscWhite : uint32_t {
  CSC_WHITE_CINEMA = 0,   // 48 cd/m2
  CSC_WHITE_UNKNOWN = 1,  // refused
  CSC_WHITE_OWN = 2,      // ref_white
};

// The exported functions only set `chroma_v_mode`, `threads` and `pool`. The other options, and the stages
// that carry them out, serve programs that link this module.
struct CscOptions {
  uint32_t option_bits = 0;                  // CscOptionBits
  int32_t filter = CSC_FILTER_CUBIC;         // CscFilter
  uint32_t chroma_v_mode = CSC_FIELDS_KEPT;  // CscDeinterlacing, of luma as well as chroma
  int32_t luma_offset = 0;                   // -100 to 100: per cent of half the range, added to luma
  bool square_chroma = false;  // sources with unequal horizontal and vertical sampling pass through 4:4:4
  bool flip = false;           // the picture is written upside down
  int32_t threads = 0;         // stripes of the picture; 0: as many as there are processors
  int32_t sharpen = 0;         // -100 (soft) to 100, of luma
  bool gamma22 = false;        // RGB from and to CIE XYZ has a gamma of 2.2 instead of the sRGB curve
  uint32_t ref_white_mode = CSC_WHITE_CINEMA;  // CscWhite
  float ref_white = 0;
  // Widths of black margins around the picture in the destination, in pixels and rows.
  uint32_t margin_left = 0;
  uint32_t margin_top = 0;
  uint32_t margin_right = 0;
  uint32_t margin_bottom = 0;
  SharedThreadPool* pool = nullptr;  // runs all stripes but the first; null: the context makes its own

  bool operator==(const CscOptions&) const = default;
};

struct CscContext;
struct CscDestroy {
  void operator()(CscContext* context) const noexcept;
};
using CscContextPtr = std::unique_ptr<CscContext, CscDestroy>;

// Makes a context that takes its memory from `memory`, which outlives it. Returns null if there is not
// enough.
CscContextPtr make_csc_context(std::pmr::memory_resource* memory);

// Converts `source` into the planes of `destination` and returns when all of it is written. After a failure
// the destination's content is undefined and the context can be used again.
[[nodiscard]] CscResult convert_frame(CscContext& context, const CscFrame& destination,
                                      const CscFrame& source, const CscOptions& options);

// A frame as hosts describe it: the planes are in the order of their code.
struct CscFourccFrame {
  uint32_t width = 0;
  uint32_t height = 0;
  uint32_t fourcc = 0;
  std::array<uint8_t*, 3> plane{};
  std::array<int32_t, 3> line_size{};
};

// These describe a progressive frame that is given plane by plane, or in one buffer at `base`. They mark it
// as full range, except for those codes that name the limited range, and return kInvalid for an unknown code.
[[nodiscard]] CscResult csc_frame_from_fourcc(CscFrame& frame, const CscFourccFrame& picture);
[[nodiscard]] CscResult csc_frame_from_layout(CscFrame& frame, uint8_t* base, const CscPlaneLayout& layout);

}  // namespace h264out
