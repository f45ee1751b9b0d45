#pragma once

#include <cstdint>
#include <memory_resource>
#include <optional>
#include <span>

#include "bitstream/bit_writer.h"
#include "reader/order_counts.h"
#include "reader/parameter_set_reader.h"
#include "transrate/picture_numbers.h"
#include "transrate/recoder.h"

namespace h264out {

// Hands the NAL units of a stream on as they are, and tells where its pictures begin.
//
//   for (every NAL unit) {
//     if (const char* reason = pass.take(unit)) { the unit is lost }
//     if (!pass.run().empty()) deliver(pass.run(), pass.picture());
//   }
//   pass.finish(), and once more as above
class PassThrough {
 public:
  // `frame_rate` is for streams that don't tell their own.
  PassThrough(double frame_rate, std::pmr::memory_resource* memory);

  void set_frame_rate(double frame_rate) { frame_rate_ = frame_rate; }  // of the next stream

  // Returns null, or why the unit can't be used. Everything up to the next picture is dropped then, but for
  // parameter sets.
  const char* take(std::span<const uint8_t> unit);
  void drop_picture();
  // The stream has ended: what waits for a slice is not held any longer.
  void finish();

  // The units that can be delivered since the last call. They end with a slice, or belong to the last
  // picture.
  std::span<const uint8_t> run() const { return complete_ ? run_.bytes() : std::span<const uint8_t>(); }
  // The picture that begins with them, if one does.
  const std::optional<StreamPictureInfo>& picture() const { return picture_; }

 private:
  const char* add(std::span<const uint8_t> unit);
  void add_in_front(std::span<const uint8_t> delimiter);
  const char* read_slice(std::span<const uint8_t> unit);
  bool begins_picture(const StreamSlice& slice) const;
  void begin_picture();

  double frame_rate_;
  ParameterSets sets_;
  OrderCounts order_counts_;
  PictureNumbers numbers_;
  BitWriter run_;
  BitWriter new_sets_;  // parameter sets since the last slice, which are also in run_
  bool complete_ = false;
  bool dropping_ = false;   // the rest of a picture is dropped
  bool delimited_ = false;  // an access unit delimiter came since the last slice
  StreamSlice slice_, last_;
  bool has_last_ = false;
  OrderCounts::Counts counts_;  // of the last picture
  bool awaits_second_field_ = false;
  std::optional<StreamPictureInfo> picture_;
};

}  // namespace h264out
