#pragma once

#include <array>
#include <memory_resource>
#include <vector>

#include "csc/csc.h"

namespace h264out {

inline constexpr uint32_t kPlanes = 3;  // the most that a picture has
// Stripes of a picture begin at multiples of this: there every chroma plane begins a new row.
inline constexpr int32_t kRowCycle = 4;

// One component of a picture at some point of its conversion. In planar pictures it is the plane with the
// same number.
struct ComponentState {
  uint32_t width = 0;  // of the picture, in pixels
  uint32_t height = 0;
  uint8_t v = 1;  // pixels per sample
  uint8_t h = 1;
  uint8_t depth = 8;
  uint32_t black = 0;
  uint32_t white = 255;

  uint32_t samples() const { return (width + h - 1) / h; }
  uint32_t rows() const { return (height + v - 1) / v; }
  int32_t largest_code() const { return (1 << depth) - 1; }
  bool has_words() const { return depth > 8; }  // of 16 bits, else bytes
};

struct PictureState {
  CscModel model = CscModel::kYcc;
  CscFormat format = CscFormat::kNone;  // kNone where the planes are changed one after the other
  bool full_range = false;
  std::array<ComponentState, kPlanes> components;

  uint32_t planes() const;
  // Bytes of a row of one of its planes.
  size_t row_bytes(uint32_t plane) const;
};

// What a frame is like at either end.
PictureState state_of(const CscFrame& frame);

// The planar layout with the same samples as `format`.
CscFormat planar_twin(CscFormat format);

enum class StageKind : uint8_t {
  // These work on all planes.
  kConvert,         // from one layout to another; between semi-planar and planar ones, chroma alone
  kChangeStandard,  // to another colour standard
  // These work on one plane.
  kOffset,
  kSharpen,
  kChromaV,  // change the sampling; or keep it, and filter fields
  kChromaH,
  kScaleV,  // change the size
  kScaleH,
  kChangeRange,  // and the depth
  kSwapFields,
};

// What vertical filters take for neighbours.
enum class Fields : uint8_t {
  kTogether,  // all rows
  kApart,     // every other row
  kBlended,   // all rows, and the filter is wide enough to even them out
  kEvenKept,  // every other row, from which the ones between are made anew
  kOddKept,
};

struct PlannedStage {
  StageKind kind;
  uint8_t plane = 0;  // for stages that work on one
  Fields fields = Fields::kTogether;
  PictureState before;
  PictureState after;
};

using Plan = std::pmr::vector<PlannedStage>;

// Whether a stage only converts chroma: luma is the same in a semi-planar layout and its planar twin.
bool is_for_chroma_alone(const PlannedStage& planned);

// Planes `first` to before `end`.
struct PlaneSpan {
  uint32_t first = 0;
  uint32_t end = 0;
};
// The planes that a stage reads of the picture before it, or writes of the picture after it.
PlaneSpan planes_of(const PlannedStage& planned, const PictureState& picture);

// The stages that turn `source` into `destination`, both valid and with complete colours. Planes that no
// stage touches are copied. Throws std::bad_alloc.
CscResult plan_stages(Plan& plan, const CscFrame& destination, const CscFrame& source,
                      const CscOptions& options);

}  // namespace h264out
