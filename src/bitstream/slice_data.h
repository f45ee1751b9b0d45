#pragma once

#include <cstdint>

#include "bitstream/bit_writer.h"
#include "bitstream/cabac_engine.h"
#include "bitstream/mb_syntax_context.h"
#include "records/picture.h"

// slice_data() of a slice, in CAVLC or CABAC as SliceSyntax says. Nothing here changes a macroblock record.
namespace h264out {

SliceSyntax slice_syntax(const EncPicture& picture, const SliceInfo& slice, const MbInfo* mbs);

// Writes the slice behind its header:
//
//   SliceDataWriter data(syntax, writer);
//   for (every macroblock in decoding order) levels = data.write_macroblock(address, levels);
//   data.finish();
class SliceDataWriter {
 public:
  SliceDataWriter(const SliceSyntax& slice, BitWriter& out);
  SliceDataWriter(const SliceDataWriter&) = delete;

  // `levels` is the macroblock's part of the coefficient stream; returns its end.
  const int16_t* write_macroblock(int32_t address, const int16_t* levels);

  // Ends the slice and its RBSP.
  void finish();

  const RcSliceStats& stats() const { return stats_; }
  uint64_t cabac_bins() const { return cabac_.bins(); }

 private:
  template <MotionDetail kDetail>
  const int16_t* write_with(int32_t address, const int16_t* levels);
  template <class Coder>
  const int16_t* write(Coder coder, int32_t address, const int16_t* levels);

  const SliceSyntax slice_;
  BitWriter& out_;
  CabacContexts contexts_;
  CabacOutput cabac_output_;
  CabacEncoder cabac_;
  MbHistory history_;
  RcSliceStats stats_;
};

// What a decoder of the slice would know in front of a macroblock. Trial coding copies it for each candidate,
// and goes on with the copy of the candidate that is kept.
struct MbRateState {
  explicit MbRateState(const SliceSyntax& slice);

  CabacContexts contexts;
  MbHistory history;
};

// Rates are counted in these parts of a bit.
inline constexpr uint32_t kRateUnit = 1 << 16;

// The bits that the macroblock would take, in 1 / kRateUnit: exact for CAVLC, estimated for CABAC. `mb`
// stands for the record at its address, and the state moves on behind it.
uint32_t count_macroblock_bits(const SliceSyntax& slice, MbRateState& state, const MbInfo& mb,
                               int32_t address, const int16_t* levels);

}  // namespace h264out
