#pragma once

#include <memory_resource>
#include <span>

#include "h264/mb_info.h"
#include "records/picture.h"
#include "runtime/cpu_level.h"
#include "runtime/memory.h"
#include "runtime/thread_pool.h"

namespace h264out {

// What the loop filter reads of a picture. It runs beside the entropy writers, which read the same MbInfo
// records: it writes nothing but the samples of the reconstructed picture.
struct DeblockJob {
  const EncoderPicture* picture = nullptr;  // its recon is filtered in place, then padded
  std::span<const SliceInfo> slices;
  std::span<const MbInfo> mbs;
  std::span<const MbFilterInfo> filter;
};

// Finishes a picture row by row, from the top: filters each row (of macroblock pairs in MBAFF frames) as
// clause 8.7 asks, and pads what is final if others refer to the picture. A row can be finished when it and
// the row below, whose intra prediction needs unfiltered samples, are analysed.
class Deblocker {
 public:
  virtual ~Deblocker() = default;
  virtual void finish_row(int row) const = 0;
};
// What `job` points to must outlive the filter. Throws std::bad_alloc.
Owned<Deblocker> make_deblocker(const DeblockJob& job, CpuLevel level, std::pmr::memory_resource* memory);

// Finishes all rows of an analysed picture, as a wavefront on the pool. It returns when all is done, and runs
// inside a task of the pool.
void deblock_picture(const DeblockJob& job, SharedThreadPool& pool, CpuLevel level,
                     std::pmr::memory_resource* memory);

}  // namespace h264out
