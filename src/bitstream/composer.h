#pragma once

#include <memory_resource>

#include "bitstream/bit_writer.h"
#include "bitstream/sei.h"
#include "records/picture.h"

// Composer writes what stands in front of the slices of a picture: the access unit delimiter, the parameter
// sets and the SEI messages.
namespace h264out {

// Whether a buffering period of the buffer model begins with the picture. It does with IDR pictures, and with
// I pictures that have a sequence parameter set or a recovery point. picture/ marks them kPicBufferingPeriod.
bool begins_buffering_period(const EncoderPicture& picture);

// Says what was written, so that the host can be told.
struct PictureHeaders {
  bool has_sps = false;
  bool has_pps = false;
  size_t pps_begin = 0;  // how many bytes stand in front of the picture parameter sets
  bool has_buffering_period = false;
  bool has_timing = false;
  PicTiming timing;
};

// An object belongs to one thread. It keeps nothing from one picture to the next, so the headers of a picture
// can be written again when it is coded again.
class Composer {
 public:
  explicit Composer(std::pmr::memory_resource* memory) : rbsp_(memory), payload_(memory) {}

  // Appends the headers of a picture to its access unit.
  PictureHeaders compose_picture_headers(const EncoderPicture& picture, BitWriter& out);

  // Appends the unit that closes a stream. Returns false if the settings want none.
  bool compose_end_of_sequence(const InternalSettings& settings, BitWriter& out);

 private:
  BitWriter rbsp_;
  BitWriter payload_;
};

}  // namespace h264out
