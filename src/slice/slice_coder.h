#pragma once

#include <cstdint>
#include <memory>
#include <memory_resource>
#include <optional>
#include <span>
#include <vector>

#include "bitstream/bit_writer.h"
#include "bitstream/nal.h"
#include "bitstream/slice_data.h"
#include "h264/mb_info.h"
#include "records/picture.h"
#include "runtime/cpu_level.h"
#include "runtime/memory.h"
#include "runtime/spares.h"
#include "runtime/thread_pool.h"
#include "settings/coding_params.h"

namespace h264out {

template <class Pixel>
struct SliceMbContext;

// Tables that every macroblock of a picture reads and that depend only on its settings: quantisers and vector
// costs. Immutable; the engine keeps them with each picture, and makes new ones when the settings change.
struct SliceTools;
std::shared_ptr<const SliceTools> make_slice_tools(const CodingParams& params,
                                                   std::pmr::memory_resource* memory);

// The division of a picture into slices: the first five members of each SliceInfo.
std::pmr::vector<SliceInfo> divide_picture(const CodingParams& params, std::pmr::memory_resource* memory);

// Records of the macroblocks of the picture in a slot, one of each per macroblock. The engine owns them.
struct MbRecords {
  std::span<MbInfo> info;
  std::span<MbFilterInfo> filter;
  std::span<MbSearchHint> hints;
};

// What a slice tells the loop.
struct SliceReport {
  uint64_t bits = 0;           // of the final coding of all macroblocks, as the analysis measured them
  SliceStats analysis;         // min_qp, max_qp and qp_sum only
  SliceStats entropy;          // counted while writing
  uint64_t bins = 0;           // CABAC bins written
  bool reconstructed = false;  // the loop filter has finished the picture
};

// One slice of a picture slot, reused for every picture that passes through the slot. A picture is coded in
// two passes: analyse() decides and reconstructs every macroblock, write() turns the decisions into slice
// data. The loop may ask for analyse() again, at another QP, before or after write(); nothing of an earlier
// pass shows in the next.
class SliceCoder {
 public:
  // Throws std::bad_alloc. All arguments outlive the slice.
  SliceCoder(const CodingParams& params, const SliceInfo& division, int index, const MbRecords& records,
             SharedThreadPool& pool, CpuLevel level, std::pmr::memory_resource* memory);
  ~SliceCoder();
  SliceCoder(const SliceCoder&) = delete;
  SliceCoder& operator=(const SliceCoder&) = delete;

  // Both run as pool tasks, one at a time for a slice; the slices of a picture run side by side. The
  // picture's references, QP, QP map and parameters are final, and its recon is written by analyse() alone.
  // An auxiliary picture comes with the parameters of a 4:0:0 sequence, and with alpha planes as its luma.
  //
  // With `follow_analysis`, rows that are analysed are also written, and filtered if the slice is the whole
  // picture, while later ones are still analysed. That is in vain if the analysis has to be repeated.
  void analyse(const EncoderPicture& picture, const SliceTools& tools, bool follow_analysis = true);
  // Writes what analyse() has not written yet; once for each analyse().
  void write(const EncoderPicture& picture);

  const SliceInfo& info() const { return info_; }
  const SliceReport& report() const { return report_; }
  const BitWriter& data() const { return data_; }  // slice header and slice data, trailing bits included
  const NalUnitHeader& nal() const { return nal_; }

 private:
  template <class Pixel>
  using Contexts = Spares<SliceMbContext<Pixel>>;  // one for each row that is coded at the same time
  class RowFinisher;

  template <class Pixel>
  void analyse_rows(const EncoderPicture& picture, const SliceTools& tools, bool follow_analysis,
                    Contexts<Pixel>& contexts);
  template <class Pixel>
  Owned<SliceMbContext<Pixel>> make_context() const;
  void start(const EncoderPicture& picture);
  int32_t first_mb_of_row(const CodingParams& params, int row) const;
  // Fills in a row that begins with `qp`: the whole row, or the macroblocks up to the first one that sends a
  // QP of its own. Returns the last QP that was sent there, if there is one.
  std::optional<int> fill_filter_info(const EncoderPicture& picture, int slice_row, int qp, bool whole_row);
  void begin_writing(const EncoderPicture& picture);
  void write_row(const EncoderPicture& picture, int row);
  int16_t* levels_of_row(int row) { return levels_.data() + static_cast<size_t>(row) * levels_per_row_; }

  const int index_;
  const CpuLevel level_;
  const MbRecords records_;
  SharedThreadPool& pool_;
  std::pmr::memory_resource* const memory_;
  SliceInfo info_;
  SliceReport report_;
  NalUnitHeader nal_;
  BitWriter data_;
  std::optional<SliceDataWriter> writer_;
  int written_rows_ = 0;  // by analyse()
  const size_t levels_per_row_;
  UnsetVector<int16_t> levels_;
  Contexts<uint8_t> contexts8_;  // only those for the sample type of the stream are used
  Contexts<uint16_t> contexts16_;
};

}  // namespace h264out
