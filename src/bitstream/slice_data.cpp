#include "bitstream/slice_data.h"

#include <algorithm>

#include "bitstream/cabac_mb.h"
#include "bitstream/cavlc_mb.h"

namespace h264out {
namespace {

void count_macroblock(RcSliceStats& stats, const MbInfo& mb) {
  const auto qp = static_cast<uint32_t>(std::max<int>(mb.qp, 0));
  stats.min_qp = std::min(stats.min_qp, qp);
  stats.max_qp = std::max(stats.max_qp, qp);
  stats.qp_sum += qp;
  ++((mb.flags & kMbIntra) != 0 ? stats.intra_mbs : mb.cbp != 0 ? stats.coded_mbs : stats.empty_mbs);
}

template <class Coder>
uint32_t count_with(Coder coder, const MbContext& context, MbHistory& history, const int16_t* levels) {
  MacroblockLayer<Coder> layer(coder, context, history, levels);
  if (layer.code_header()) layer.code_residual();
  return static_cast<uint32_t>(coder.bits_written());
}

}  // namespace

SliceSyntax slice_syntax(const EncPicture& picture, const SliceInfo& slice, const MbInfo* mbs) {
  const SeqParams& seq = picture.params->seq;
  const RefLists& refs = picture.refs[picture.is_field() ? 1 : 0];
  return {.mbs = mbs,
          .width = seq.pic_width_in_mbs_minus1 + 1,
          .type = slice_type(picture.type),
          .qp = slice.qp,
          .cabac = picture.pps->entropy_coding_mode_flag,
          .mbaff = seq.mb_adaptive_frame_field_flag,
          .transform_8x8_mode = picture.pps->transform_8x8_mode_flag,
          .chroma_format_idc = static_cast<uint8_t>(seq.chroma_format_idc),
          .bit_depth_luma = static_cast<uint8_t>(seq.bit_depth_luma_minus8 + 8),
          .bit_depth_chroma = static_cast<uint8_t>(seq.bit_depth_chroma_minus8 + 8),
          .num_ref_idx_active = {refs.count[0], refs.count[1]}};
}

SliceDataWriter::SliceDataWriter(const SliceSyntax& slice, BitWriter& out)
    : slice_(slice),
      out_(out),
      contexts_(cabac_init_contexts(slice.type == kSliceI, slice.qp)),
      cabac_output_(out),
      cabac_(contexts_, cabac_output_),
      history_{.qp = slice.qp} {}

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

const int16_t* SliceDataWriter::write_macroblock(int32_t address, const int16_t* levels) {
  return slice_.cabac ? write(CabacMb(cabac_), address, levels) : write(CavlcMb(out_), address, levels);
}

void SliceDataWriter::finish() {
  if (slice_.cabac) return cabac_.finish();  // its last bit is the stop bit
  if (history_.skip_run > 0) bits_put_ue(out_, history_.skip_run);
  bits_trailing(out_);
}

MbRateState::MbRateState(const SliceSyntax& slice) : history{.qp = slice.qp} {
  if (slice.cabac) contexts = cabac_init_contexts(slice.type == kSliceI, slice.qp);
}

uint32_t count_macroblock_bits(const SliceSyntax& slice, MbRateState& state, const MbInfo& mb,
                               int32_t address, const int16_t* levels) {
  const MbContext context(slice, mb, address);
  if (slice.cabac) {
    CabacCost cost(state.contexts);
    count_with(CabacMb(cost), context, state.history, levels);
    return cost.bits_written(kRateUnit);
  }
  BitCounter counter;
  return kRateUnit * count_with(CavlcMb(counter), context, state.history, levels);
}

}  // namespace h264out
