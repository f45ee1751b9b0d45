#pragma once

#include <cstdint>

#include "bitstream/bit_writer.h"
#include "bitstream/cabac_engine.h"
#include "bitstream/mb_syntax_context.h"
#include "records/picture.h"

// SliceDataWriter writes the slice_data() of a slice, in CAVLC or CABAC as SliceSyntax says. Nothing here
// changes a macroblock record.
namespace h264out {

SliceSyntax slice_syntax(const EncoderPicture& picture, const SliceInfo& slice, const MbInfo* mbs);

// Writes the slice behind its header:
//
//   SliceDataWriter data(syntax, writer);
//   for (every macroblock in decoding order) levels = data.write_macroblock(address, levels);
//   data.finish();
class SliceDataWriter {
 public:
  SliceDataWriter(const SliceSyntax& slice, BitWriter& out);
  SliceDataWriter(const SliceDataWriter&) = delete;

  // Writes a macroblock. `levels` points to its part of the coefficient stream (see mb_info.h). Returns the
  // end of that part, where the next macroblock begins.
  const int16_t* write_macroblock(int32_t address, const int16_t* levels);

  // Ends the slice and its RBSP.
  void finish();

  const SliceStats& stats() const { return stats_; }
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
  SliceStats stats_;
};

// What a decoder of the slice would know in front of a macroblock. Trial coding copies it for each candidate,
// and goes on with the copy of the candidate that is kept.
struct MbRateState {
  explicit MbRateState(const SliceSyntax& slice);

  CabacContexts contexts;
  MbHistory history;
};

// Rates are counted in parts of a bit. So many make a whole one.
inline constexpr uint32_t kRateUnit = 1 << 16;

// Returns how many bits the macroblock would take, in 1 / kRateUnit. They are exact for CAVLC and an estimate
// for CABAC. `mb` stands for the record at its address, and the state moves on behind it. Once `enough_bits`
// whole bits are counted, the function may stop; the state is of no use then.
uint32_t count_macroblock_bits(const SliceSyntax& slice, MbRateState& state, const MbInfo& mb,
                               int32_t address, const int16_t* levels, uint32_t enough_bits = UINT32_MAX);

}  // namespace h264out
