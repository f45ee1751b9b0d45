#pragma once

#include <cstdint>
#include <memory_resource>

#include "bitstream/bit_writer.h"
#include "bitstream/sei.h"
#include "records/picture.h"

// What stands in front of the slices of a picture: delimiter, parameter sets and SEI messages.
namespace h264out {

// True for the pictures with which a buffering period of the buffer model begins: IDR pictures, and I
// pictures with a sequence parameter set or a recovery point. picture/ marks them kPicBufferingPeriod.
bool begins_buffering_period(const EncPicture& picture);

// What was written, for the host.
struct PictureHeaders {
  bool has_sps = false;
  bool has_pps = false;
  size_t pps_begin = 0;  // bytes in front of the picture parameter sets
  bool has_buffering_period = false;
  bool has_timing = false;
  PicTiming timing;
};

// Belongs to one thread. It keeps nothing from one picture to the next, so that a picture can be composed
// again when it is coded again.
class CComposer {
 public:
  explicit CComposer(std::pmr::memory_resource* memory) : rbsp_(memory), payload_(memory) {}

  // Appends to the access unit.
  PictureHeaders ComposePictureHeaders(const EncPicture& picture, BitWriter& out);

  // The unit that closes a stream; false if the settings want none.
  bool WriteEndOfSequence(const InternalSettings& settings, BitWriter& out);

 private:
  BitWriter rbsp_;
  BitWriter payload_;
};

}  // namespace h264out
