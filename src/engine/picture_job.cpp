/*
 * Allocates the buffers of one slot and builds its slice coders, which share the same macroblock
 * arrays.
 */
#include "engine/picture_job.h"

namespace h264out {

PictureJob::PictureJob(const CodingParams& params, SharedThreadPool& pool, Bell& bell, CpuLevel level,
                       std::pmr::memory_resource* memory)
    : mbs(memory),
      filter_info(memory),
      hints(memory),
      qp_map(memory),
      slice_info(divide_picture(params, memory)),
      slices(memory),
      access_unit(memory, static_cast<size_t>(params.luma.area) / 2),
      analysis(pool, &bell),
      filter(pool, &bell),
      entropy(pool, &bell) {
  // With field coding a picture is a single field and has half of the macroblocks: 8160 become
  // 4080.
  const size_t count = static_cast<size_t>(params.mb_map.area) >> params.seq.field_pic_coding;
  mbs.resize(count);
  filter_info.resize(count);
  hints.resize(count);
  qp_map.resize(count);
  // The arrays have their final size by now; resizing them later could move them away from the
  // slice coders.
  const MbRecords records{mbs, filter_info, hints};
  for (size_t i = 0; i < slice_info.size(); ++i)
    slices.push_back(make_owned<SliceCoder>(memory, params, slice_info[i], static_cast<int>(i), records, pool,
                                            level, memory));
}

}  // namespace h264out
