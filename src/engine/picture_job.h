#pragma once

#include <cstdint>
#include <memory>
#include <memory_resource>
#include <vector>

#include "bitstream/bit_writer.h"
#include "bitstream/composer.h"
#include "engine/video_callback.h"
#include "picture/rate_control.h"
#include "records/picture.h"
#include "runtime/memory.h"
#include "runtime/thread_pool.h"
#include "slice/slice_coder.h"

namespace h264out {

// A slot for one picture in flight. It holds what is allocated once and then used by every picture that
// passes through.
struct PictureJob {
  // `bell` is rung whenever some of the slot's work has ended. Throws std::bad_alloc.
  PictureJob(const CodingParams& params, SharedThreadPool& pool, Bell& bell, CpuLevel level,
             std::pmr::memory_resource* memory);

  EncoderPicture* picture = nullptr;
  std::shared_ptr<const SliceTools> tools;

  bool follow_analysis = true;  // filtering and writing follow the analysis row by row (see SliceCoder)
  bool starts_over = false;     // the picture is analysed again, after later ones

  AlignedVector<MbInfo> mbs;
  AlignedVector<MbFilterInfo> filter_info;
  AlignedVector<MbSearchHint> hints;
  std::pmr::vector<int8_t> qp_map;
  std::pmr::vector<SliceInfo> slice_info;  // what the loop filter needs, copied when the analysis has ended
  std::pmr::vector<Owned<SliceCoder>> slices;
  BitWriter access_unit;
  PictureHeaders headers;  // in front of its slices

  // The size of the picture: what each controller carries from check to check, and what the host is told.
  SizeChecks planning_checks, committed_checks;
  int32_t qp = 0;            // of the current pass; above kMaxQp: none fits
  double size_ratio = 1;     // real size of its picture type against the estimate
  int64_t raw_estimate = 0;  // of the slices, before the ratio
  SizeHistory sizes;
  double fetch_ms = 0;  // when the picture was taken

  // These are declared last, so that they are destroyed before anything that their tasks use.
  ForkJoin analysis, filter, entropy;
};

}  // namespace h264out
