#pragma once

#include <memory_resource>
#include <span>
#include <vector>

#include "reader/parameter_set_reader.h"
#include "reader/references.h"
#include "reader/stream_picture.h"

namespace h264out {

// Gathers the slices of a stream into pictures, with everything that a decoder knows of them but the samples.
//
//   for (every NAL unit) {
//     if (const char* reason = reader.take(unit)) { a picture is lost: this one, or the one before; }
//     if (StreamPicture* picture = reader.complete()) { use(*picture); reader.finish_picture(); }
//   }
class PictureReader {
 public:
  explicit PictureReader(std::pmr::memory_resource* memory);

  // Takes a slice or a parameter set, and ignores all other kinds. Returns null, or why a picture is lost:
  // that of the unit, or an incomplete one that ends where the unit begins the next. Either way, the next
  // unit can follow.
  const char* take(std::span<const uint8_t> unit);

  // The picture, if its last macroblock has been read, else null.
  StreamPicture* complete();
  // Marks references after a complete picture, and makes room for the next one.
  void finish_picture();

  // How many slices of the picture in progress have been read.
  size_t slices() const { return begun_ ? picture_.slices.size() : 0; }
  // Forgets the picture in progress, and ignores the rest of its slices.
  void drop_picture();

  // The frames that a gap in frame_num has left out before this picture, in their order. The caller fills
  // them, and then clears the list.
  std::pmr::vector<StreamReferences::Fill>& fills() { return fills_; }
  // A number that changes with the format of the frames. Those of earlier formats are no longer referred to.
  int format() const { return format_; }

  ParameterSets& parameter_sets() { return sets_; }

 private:
  const char* take_slice(std::span<const uint8_t> unit, const NalUnitHeader& nal);
  const char* read_header(std::span<const uint8_t> unit, StreamSlice& slice);
  bool is_of_next_picture(const StreamSlice& slice) const;
  const char* add_slice(StreamSlice&& slice);
  const char* lose_picture(const char* reason);
  void begin_picture(const StreamSlice& slice);
  void set_format(const SeqParams& seq);
  void clear_picture();

  std::pmr::memory_resource* const memory_;
  ParameterSets sets_;
  StreamReferences references_;
  std::pmr::vector<StreamReferences::Fill> fills_;
  std::shared_ptr<const SeqParams> seq_;
  int format_ = 0;

  StreamPicture picture_;  // if it is dropped, a slice stays to tell which of the next ones belong to it
  bool begun_ = false;
  bool dropping_ = false;                                       // slices of a dropped picture may follow
  std::pmr::vector<uint8_t> payload_;                           // of a parameter set
  std::pmr::vector<std::pmr::vector<uint8_t>> spare_payloads_;  // of earlier slices, to be used again
  std::pmr::vector<MbInfo> mbs_;
  std::pmr::vector<MbParts> parts_;
  std::pmr::vector<MbLevels> levels_;
};

}  // namespace h264out
