#pragma once

#include <cstdint>
#include <memory_resource>
#include <span>

#include "bitstream/bit_writer.h"
#include "reader/picture_reader.h"
#include "transrate/picture_numbers.h"
#include "transrate/picture_recoder.h"
#include "transrate/rate.h"
#include "transrate/stream_headers.h"

namespace h264out {

// What the host is told about a picture of a stream.
struct StreamPictureInfo {
  PictureType type = kPictureI;  // of the first slice
  bool idr = false;
  uint32_t idr_pic_id = 0;
  bool field = false, second_field = false;
  int32_t display = 0;       // position in display order, in fields
  int32_t output_delay = 0;  // fields from decoding to display, with which no picture is late
  bool tells_delay = false;  // or else the delay is inferred, and mostly far too long
  double frame_rate = 25;
};

// Codes a stream again at another rate, picture by picture:
//
//   for (every NAL unit) {
//     if (const char* reason = recoder.take(unit)) { a picture is lost: this one, or the one before }
//     if (recoder.has_picture()) use(recoder.code(timing for recoder.info()));
//   }
class Recoder {
 public:
  struct Target {
    int64_t bit_rate;
    bool cabac;         // entropy coder of the new stream
    double frame_rate;  // where the stream doesn't tell its own

    bool operator==(const Target&) const = default;
  };
  struct Setup {
    Target target;
    bool shown;  // the host asks for previews of the pictures
    CpuLevel level;
  };
  Recoder(const Setup& setup, std::pmr::memory_resource* memory);

  // Sets the target of the next stream. Called before its first unit.
  void set_target(const Target& target);

  // Returns null, or why a picture is lost (see PictureReader::take).
  const char* take(std::span<const uint8_t> unit);
  void drop_picture() { reader_.drop_picture(); }
  // The stream has ended, or goes on at another place. Returns null, or why the last picture is lost.
  const char* finish();

  // Whether the last slice has begun a picture.
  bool has_begun() const { return reader_.slices() == 1; }
  // Whether a whole picture has been read.
  bool has_picture() { return reader_.complete() != nullptr; }
  const StreamPictureInfo& info() const { return info_; }
  // Codes it, as an IDR picture with this `idr_pic_id`. Returns its access unit, which is valid until the
  // next call.
  std::span<const uint8_t> code(const HeaderTiming& timing, uint32_t idr_pic_id);

  // The picture that was coded last. The planes are those of its whole frame, without cropping.
  struct Shown {
    std::shared_ptr<const SeqParams> seq;
    PictureView view;
    bool whole = false;  // every field has come
    int64_t order = 0;   // rises in display order
  };
  const Shown& shown() const { return shown_; }

 private:
  void describe_picture();
  void use_sequence(const std::shared_ptr<const SeqParams>& seq);

  Target target_;
  const bool shown_to_host_;
  PictureReader reader_;
  PictureRecoder recoder_;
  StreamHeaders headers_;
  TransrateRate rate_;
  PictureNumbers numbers_;
  BitWriter rbsp_, unit_;
  int format_ = 0;
  std::shared_ptr<const SeqParams> seq_;
  int64_t input_bytes_ = 0;  // since the last picture, with everything that belongs to the next one
  StreamPictureInfo info_;
  Shown shown_;
  int64_t epoch_ = 0;  // how many times order counts have begun anew
};

}  // namespace h264out
