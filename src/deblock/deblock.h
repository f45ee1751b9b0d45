#pragma once

#include <memory_resource>
#include <span>

#include "h264/mb_info.h"
#include "records/picture.h"
#include "runtime/cpu_level.h"
#include "runtime/thread_pool.h"

namespace h264out {

// What the loop filter reads of a picture. It runs beside the entropy writers, which read the same MbInfo
// records: it writes nothing but the samples of the reconstructed picture.
struct DeblockJob {
  const EncPicture* picture = nullptr;  // its recon is filtered in place, then padded
  std::span<const SliceInfo> slices;
  std::span<const MbInfo> mbs;
  std::span<const MbFilterInfo> filter;
};

// Filters the picture as clause 8.7 asks (not at all with kFilterOff) and pads every plane. Rows run as a
// wavefront on the pool. It returns when all is done, and runs inside a task of the pool.
void dbf_picture(const DeblockJob& job, SharedThreadPool& pool, CpuLevel level,
                 std::pmr::memory_resource* memory);

}  // namespace h264out
