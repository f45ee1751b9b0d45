#pragma once

#include <array>
#include <cstdint>
#include <span>

#include "csc/filters.h"
#include "csc/kernels/kernels.h"
#include "csc/plan.h"
#include "csc/xyz_tables.h"
#include "runtime/memory.h"

namespace h264out {

// A plane of the source frame, or what a stage has made of it.
struct PlaneRef {
  static constexpr int16_t kSource = -1;

  int16_t stage = kSource;
  uint8_t plane = 0;  // of the frame, or of what the stage makes
};

struct RowRef {
  PlaneRef plane;
  int32_t row = 0;
};

// One stage of a conversion, ready to run. Threads share it.
class Stage {
 public:
  static constexpr int32_t kMostInputs = 4;

  explicit Stage(std::span<const PlaneRef> planes);
  virtual ~Stage() = default;

  // The rows that row `row` is made from, at most kMostInputs: those with the same number in all planes that
  // the stage reads, unless it says otherwise. Returns how many.
  virtual int32_t inputs(int32_t row, RowRef* rows) const;
  virtual void make_row(const CscKernels& kernels, int32_t row, uint8_t* const to[3],
                        const uint8_t* const from[kMostInputs], uint8_t* scratch) const = 0;
  // Bytes of scratch for make_row().
  virtual size_t scratch_size() const { return 0; }

 protected:
  const PlaneRef& first_plane() const { return planes_[0]; }

 private:
  std::array<PlaneRef, 3> planes_;
  int32_t plane_count_;
};

// Makes stages for the way between two frames, whose colours are complete.
class StageMaker {
 public:
  StageMaker(const CscFrame& source, const CscFrame& destination, const CscOptions& options,
             XyzTables& tables, std::pmr::memory_resource* memory)
      : source_(source), destination_(destination), options_(options), tables_(tables), memory_(memory) {}

  // `planes` are those that the stage reads. Both throw std::bad_alloc.
  Owned<Stage> make(const PlannedStage& planned, std::span<const PlaneRef> planes);
  // Makes the stage for a plane that reaches the destination as it is.
  Owned<Stage> make_copy(const PictureState& picture, PlaneRef plane);

 private:
  Owned<Stage> make_conversion(const PlannedStage& planned, std::span<const PlaneRef> planes);
  Owned<Stage> make_column_filter(const PlannedStage& planned, std::span<const PlaneRef> planes);
  Owned<Stage> make_row_filter(const PlannedStage& planned, std::span<const PlaneRef> planes);

  // Designs the filter from a sample for every `from` pixels or rows to one for every `to`.
  void design_resampling(FilterDesign& design, const PlannedStage& planned, uint32_t from, uint32_t to,
                         float CscSiting::*direction, FilterCurve curve) const;

  const CscFrame& source_;
  const CscFrame& destination_;
  const CscOptions& options_;
  XyzTables& tables_;
  std::pmr::memory_resource* memory_;
};

}  // namespace h264out
