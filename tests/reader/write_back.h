#pragma once

#include <cstdint>
#include <memory>
#include <span>
#include <vector>

#include "bitstream/bit_writer.h"
#include "bitstream/mb_syntax_context.h"
#include "reader/nal_splitter.h"
#include "reader/stream_picture.h"

namespace h264out::test {

// Writes pictures that were read, with either entropy coder.
class PictureWriter {
 public:
  enum class Motion {
    as_read,
    // Skipped, direct and large partitions become small ones, with the vectors that the reader has derived.
    // The decoded pictures stay the same if these are right.
    in_small_parts,
  };
  explicit PictureWriter(bool cabac, Motion motion = Motion::as_read) : cabac_(cabac), motion_(motion) {}

  void write(const StreamPicture& picture);
  std::vector<uint8_t> stream() const { return {out_.bytes().begin(), out_.bytes().end()}; }

 private:
  void write_parameter_sets(const StreamSlice& slice);
  void write_slice(const StreamPicture& picture, const StreamSlice& slice);
  void split_motion(const SliceSyntax& syntax, int32_t address);

  const bool cabac_;
  const Motion motion_;
  BitWriter scratch_{std::pmr::get_default_resource()}, out_{std::pmr::get_default_resource()};
  std::shared_ptr<const SeqParams> seq_;
  std::shared_ptr<const PicParams> pic_;
  std::vector<MbInfo> mbs_;
  std::vector<MbParts> parts_;
};

// Calls take(unit) for each NAL unit of a byte stream.
template <class Function>
void for_each_unit(std::span<const uint8_t> stream, Function take) {
  NalSplitter splitter(std::pmr::get_default_resource());
  while (!stream.empty()) {
    stream = stream.subspan(splitter.feed(stream));
    if (splitter.complete()) take(splitter.unit());
  }
  if (splitter.finish()) take(splitter.unit());
}

// Reads a byte stream and writes it back. Fails the test if something cannot be read.
std::vector<uint8_t> write_back(const std::vector<uint8_t>& stream, PictureWriter writer);

}  // namespace h264out::test
