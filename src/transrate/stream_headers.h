#pragma once

#include <cstdint>
#include <memory>
#include <memory_resource>

#include "bitstream/bit_writer.h"
#include "reader/stream_picture.h"

namespace h264out {

// When a picture leaves the coded picture buffer of the new stream, and what its clock shows. Delays are in
// field periods, those of the first picture in 90 kHz units.
struct HeaderTiming {
  uint32_t cpb_removal_delay = 0;
  uint32_t dpb_output_delay = 0;
  uint32_t initial_cpb_removal_delay = 0;  // of an IDR picture
  uint32_t initial_cpb_removal_delay_offset = 0;
  uint32_t clock_field = 0;  // fields from midnight
};

// Writes what stands in front of the slices of a picture that was coded again: the delimiter, parameter sets
// where they are due, and timing.
class StreamHeaders {
 public:
  StreamHeaders(int64_t bit_rate, bool cabac, std::pmr::memory_resource* memory)
      : bit_rate_(bit_rate), cabac_(cabac), rbsp_(memory), payload_(memory) {}

  // Takes the bit rate and the entropy coder of another stream.
  void change(int64_t bit_rate, bool cabac) { bit_rate_ = bit_rate, cabac_ = cabac; }

  void write(const StreamPicture& picture, const HeaderTiming& timing, BitWriter& out);
  // Has every parameter set written again before it is used.
  void forget() { seq_ = {}, pic_ = {}; }

 private:
  void write_parameter_sets(const StreamPicture& picture, BitWriter& out);
  void write_timing(const StreamPicture& picture, const HeaderTiming& timing, BitWriter& out);

  int64_t bit_rate_;
  bool cabac_;
  BitWriter rbsp_, payload_;
  SeqParams written_;  // the last one, as it was written
  // The input's sets that were written last, by id.
  std::array<std::shared_ptr<const SeqParams>, 32> seq_;
  std::array<std::shared_ptr<const PicParams>, 256> pic_;
};

// The sequence parameter set of the new stream.
SeqParams recoded_seq_params(const SeqParams& input, int64_t bit_rate, bool cabac);

}  // namespace h264out
