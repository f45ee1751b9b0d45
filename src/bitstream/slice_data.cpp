/*
 * Writes the macroblocks of a slice as slice data, and counts the bits that a macroblock would
 * take without writing it. A SliceDataWriter takes the macroblocks in order and then needs
 * finish(), which writes what is still pending. Counting runs MacroblockLayer with a coder that
 * only adds up the cost, and moves the caller's MbRateState on where the writer uses its own
 * contexts and history.
 */
#include "bitstream/slice_data.h"

#include "bitstream/slice_data.inl"

namespace h264out {

// This one is compiled in small_parts.cpp. If both were compiled here, the compiler would inline less in
// either of them, and the encoder would be slower.
extern template const int16_t* SliceDataWriter::write_with<MotionDetail::blocks>(int32_t, const int16_t*);

namespace {

template <class Coder>
uint32_t count_with(Coder coder, const MbContext& context, MbHistory& history, const int16_t* levels,
                    uint32_t enough_bits) {
  MacroblockLayer<Coder> layer(coder, context, history, levels);
  // If code_header() returns false, no residual is coded. The lambda can end the residual early,
  // so a result of `enough_bits` or more may be lower than the full count.
  if (layer.code_header()) layer.code_residual_until([&] { return coder.bits_written() >= enough_bits; });
  return static_cast<uint32_t>(coder.bits_written());
}

}  // namespace

SliceSyntax slice_syntax(const EncoderPicture& picture, const SliceInfo& slice, const MbInfo* mbs) {
  const SeqParams& seq = picture.params->seq;
  const RefLists& refs = picture.refs[picture.is_field() ? 1 : 0];
  // Members that are not named here, such as `parts` and `cabac_init_idc`, keep their defaults.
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
      contexts_(initial_cabac_contexts(slice.type == kSliceI, slice.qp, slice.cabac_init_idc)),
      cabac_output_(out),
      cabac_(contexts_, cabac_output_),
      history_{.qp = slice.qp} {}

const int16_t* SliceDataWriter::write_macroblock(int32_t address, const int16_t* levels) {
  if (slice_.parts) [[unlikely]]
    return write_with<MotionDetail::blocks>(address, levels);
  return write_with<MotionDetail::quadrants>(address, levels);
}

void SliceDataWriter::finish() {
  if (slice_.cabac) return cabac_.finish();  // its last bit is the stop bit
  // CAVLC sends a run of skipped macroblocks in front of the next coded one. At the end of the
  // slice none follows, so the run is written here; without it the last skipped macroblocks would
  // be missing.
  if (history_.skip_run > 0) put_ue(out_, history_.skip_run);
  put_trailing_bits(out_);
}

MbRateState::MbRateState(const SliceSyntax& slice) : history{.qp = slice.qp} {
  if (slice.cabac) contexts = initial_cabac_contexts(slice.type == kSliceI, slice.qp);
}

uint32_t count_macroblock_bits(const SliceSyntax& slice, MbRateState& state, const MbInfo& mb,
                               int32_t address, const int16_t* levels, uint32_t enough_bits) {
  const MbContext context(slice, mb, address);
  if (slice.cabac) {
    CabacCost cost(state.contexts);
    // The whole bits that count_with() returns are ignored here, because `cost` can give its sum
    // in 1 / kRateUnit.
    count_with(CabacMb<CabacCost, MotionDetail::quadrants>(cost), context, state.history, levels,
               enough_bits);
    return cost.bits_written(kRateUnit);
  }
  BitCounter counter;
  return kRateUnit * count_with(CavlcMb<BitCounter, MotionDetail::quadrants>(counter), context, state.history,
                                levels, enough_bits);
}

}  // namespace h264out
