/*
 * Brings recoded pictures into display order: the hook copies each one into a map sorted by order
 * number, and the lowest is written once 17 wait. keep() writes the rest before it closes the
 * file.
 */
#include "recoded_picture_writer.h"

#include <h264out/fourcc.h>

#include <algorithm>

namespace {

RecodedPictureWriter* writer = nullptr;

// A decoder can hold back 16 frames at most. So when 17 pictures wait, the first one in display order can be
// written.
constexpr size_t kMostWaiting = 17;

}  // namespace

RecodedPictureWriter::RecodedPictureWriter(const std::string& name) : file_(name) {
  // The hook is a plain function that can't capture an object, so it finds the writer through this
  // pointer.
  writer = this;
}

RecodedPictureWriter::~RecodedPictureWriter() {
  writer = nullptr;
}

PictureHook RecodedPictureWriter::hook() {
  return [](const RecodedPicture* picture, int32_t, int32_t, int32_t) {
    if (writer != nullptr) writer->add(*picture);
  };
}

void RecodedPictureWriter::add(const RecodedPicture& picture) {
  const size_t sample = std::max(picture.bit_depth_luma, picture.bit_depth_chroma) > 8 ? 2 : 1;
  const int32_t chroma_height = picture.fourcc == H264OUT_FOURCC_I420 ? picture.height / 2 : picture.height;
  std::vector<uint8_t>& bytes = waiting_[picture.order];
  bytes.clear();
  for (int i = 0; i < 3; ++i) {
    const auto* line = static_cast<const uint8_t*>(picture.plane[i]);
    // Leaves out any padding between width and line_size. With 10 bits and 1920 samples, a line
    // has 3840 bytes of luma and 1920 of each chroma plane.
    const size_t width = sample * static_cast<size_t>(i == 0 ? picture.width : picture.width / 2);
    for (int32_t y = 0; y < (i == 0 ? picture.height : chroma_height); ++y, line += picture.line_size[i])
      bytes.insert(bytes.end(), line, line + width);
  }
  if (waiting_.size() >= kMostWaiting) write_first();
}

void RecodedPictureWriter::write_first() {
  const auto first = waiting_.begin();
  file_.write(first->second.data(), first->second.size());
  waiting_.erase(first);
}

void RecodedPictureWriter::keep() {
  while (!waiting_.empty()) write_first();
  file_.keep();
}
