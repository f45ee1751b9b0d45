#pragma once

#include <algorithm>

#include "bitstream/cabac_mb.h"
#include "bitstream/cavlc_mb.h"
#include "bitstream/slice_data.h"

namespace h264out {

inline void count_macroblock(SliceStats& stats, const MbInfo& mb) {
  const auto qp = static_cast<uint32_t>(std::max<int>(mb.qp, 0));
  stats.min_qp = std::min(stats.min_qp, qp);
  stats.max_qp = std::max(stats.max_qp, qp);
  stats.qp_sum += qp;
  ++((mb.flags & kMbIntra) != 0 ? stats.intra_mbs : mb.cbp != 0 ? stats.coded_mbs : stats.empty_mbs);
}

template <class Coder>
const int16_t* SliceDataWriter::write(Coder coder, int32_t address, const int16_t* levels) {
  const MbInfo& mb = slice_.mbs[address];
  const MbContext context(slice_, mb, address);
  MacroblockLayer<Coder> layer(coder, context, history_, levels);
  const size_t begin = coder.bits_written();
  const bool coded = layer.code_header();
  const size_t header_end = coder.bits_written();
  if (coded) levels = layer.code_residual();
  stats_.header_bits += header_end - begin;
  stats_.residual_bits += coder.bits_written() - header_end;
  count_macroblock(stats_, mb);
  return levels;
}

template <MotionDetail kDetail>
const int16_t* SliceDataWriter::write_with(int32_t address, const int16_t* levels) {
  return slice_.cabac ? write(CabacMb<CabacEncoder, kDetail>(cabac_), address, levels)
                      : write(CavlcMb<BitWriter, kDetail>(out_), address, levels);
}

}  // namespace h264out
