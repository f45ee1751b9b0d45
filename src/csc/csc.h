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
  kCscPrimariesBt709 = 0,
  kCscPrimariesBt470M = 1,
  kCscPrimariesBt470BG = 2,
  kCscPrimariesSmpte170M = 3,
  kCscPrimariesOwn = 4,  // those in primary_xy
  kCscPrimariesBt2020 = 5,
};

enum CscTransfer : uint32_t {
  kCscTransferBt709 = 0,
  kCscTransferBt470M = 1,
  kCscTransferBt470BG = 2,
  kCscTransferSmpte240M = 3,
  kCscTransferLinear = 4,
  kCscTransferBt2020 = 5,
};

enum CscMatrix : uint32_t {
  kCscMatrixBt709 = 0,
  kCscMatrixBt601 = 1,
  kCscMatrixSmpte240M = 2,
  kCscMatrixOwn = 3,  // that of kr and kb
  kCscMatrixBt2020 = 4,
  kCscMatrixFcc = 6,
};

// A colour standard. Two frames with different ones are converted from one to the other.
struct CscColour {
  uint32_t primaries = kCscPrimariesBt709;  // CscPrimaries
  std::array<float, 8> primary_xy{};        // x and y of red, green, blue and white
  uint32_t transfer = kCscTransferBt709;    // CscTransfer; it is only compared
  uint32_t matrix = kCscMatrixBt709;        // CscMatrix
  float kr = 0;                             // luma weights of red and blue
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
  kCscFrameProgressive = 0x1,  // without it the two fields are filtered apart
  kCscFrameFullRange = 0x4,    // from 0 to the largest code; without it from 16 to 235, scaled to the depth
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
  kCscOptionFloat = 0x1,           // colours are computed in float instead of fixed point
  kCscOptionFieldSwap = 0x2,       // rows 2k and 2k + 1 change places
  kCscOptionNoSse2 = 0x4,          // plain kernels only; they round floats as kernels do at the end of a row
  kCscOptionNoSse41 = 0x8,         // no kernels of this level or above
  kCscOptionSingleThread = 0x10,   // everything runs on the calling thread
  kCscOptionKeepPositions = 0x40,  // chroma lies where the frames' sample_pos say, not in the centre
  kCscOptionNoAvx2 = 0x100,        // no kernels of this level
};

enum CscDeinterlacing : uint32_t {
  kCscFieldsKept = 0,  // no deinterlacing
  kCscFieldsBlended = 1,
  kCscFieldsEvenRows = 2,  // the odd ones are interpolated
  kCscFieldsOddRows = 3,
};

// The curve that gives the weights of resizing filters. Codes without a name mean the cubic one.
enum CscFilter : int32_t {
  kCscFilterCubic = 0,
  kCscFilterLanczos = 1,
  kCscFilterMitchell = 2,  // Mitchell-Netravali
  kCscFilterQuadratic = 3,
  kCscFilterNarrowGaussian = 4,
  kCscFilterWideGaussian = 5,
};

// The luminance of white in CIE XYZ. Codes without a name mean the same as the last one.
enum CscWhite : uint32_t {
  kCscWhiteCinema = 0,   // 48 cd/m2
  kCscWhiteUnknown = 1,  // refused
  kCscWhiteOwn = 2,      // ref_white
};

// The exported functions only set `chroma_v_mode`, `threads` and `pool`. The other options, and the stages
// that carry them out, serve programs that link this module.
struct CscOptions {
  uint32_t option_bits = 0;                 // CscOptionBits
  int32_t filter = kCscFilterCubic;         // CscFilter
  uint32_t chroma_v_mode = kCscFieldsKept;  // CscDeinterlacing, of luma as well as chroma
  int32_t luma_offset = 0;                  // -100 to 100: per cent of half the range, added to luma
  bool square_chroma = false;  // sources with unequal horizontal and vertical sampling pass through 4:4:4
  bool flip = false;           // the picture is written upside down
  int32_t threads = 0;         // stripes of the picture; 0: as many as there are processors
  int32_t sharpen = 0;         // -100 (soft) to 100, of luma
  bool gamma22 = false;        // RGB from and to CIE XYZ has a gamma of 2.2 instead of the sRGB curve
  uint32_t ref_white_mode = kCscWhiteCinema;  // CscWhite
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
