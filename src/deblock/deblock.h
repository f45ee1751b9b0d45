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
  const EncPicture* picture = nullptr;  // its recon is filtered in place, then padded
  std::span<const SliceInfo> slices;
  std::span<const MbInfo> mbs;
  std::span<const MbFilterInfo> filter;
};

// Filters single rows of a picture (of macroblock pairs, in MBAFF frames), in order. A row may be filtered
// when it and the one below it are analysed.
class RowFilter {
 public:
  virtual ~RowFilter() = default;
  virtual void filter_row(int row) const = 0;
};
// Returns null if the picture is not filtered.
Owned<RowFilter> make_row_filter(const DeblockJob& job, CpuLevel level, std::pmr::memory_resource* memory);

// Filters the picture as clause 8.7 asks (not at all with kFilterOff) and pads every plane. Rows run as a
// wavefront on the pool; those before `first_row` have been filtered already. It returns when all is done, and
// runs inside a task of the pool.
void dbf_picture(const DeblockJob& job, SharedThreadPool& pool, CpuLevel level,
                 std::pmr::memory_resource* memory, int first_row = 0);

}  // namespace h264out
