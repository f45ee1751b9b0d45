/*
 * Gives the encoder one preview record per frame, with planes that lie in a single shared buffer.
 * On each notification the buffer is copied under the index of its frame, and copies are written
 * as soon as no earlier frame is missing.
 */
#include "reconstruction_writer.h"

#include <algorithm>

#include "failure.h"

ReconstructionWriter::ReconstructionWriter(const std::string& name, const EncoderSettings& settings)
    : file_(name), first_{} {
  const bool is_422 = settings.chroma_format == H264OUT_CHROMA_422;
  const int32_t depth = std::max(settings.bit_depth_luma, settings.bit_depth_chroma);
  const int32_t sample = depth > 8 ? 2 : 1;
  const int32_t luma = settings.width * sample;
  const int32_t chroma = luma / 2;
  const size_t luma_size = static_cast<size_t>(luma) * settings.height;
  // 1920x1080 in 4:2:0 with 8 bits has 2073600 bytes of luma and 518400 for each chroma plane.
  const size_t chroma_size = luma_size / (is_422 ? 2 : 4);
  picture_.resize(luma_size + 2 * chroma_size);

  first_.width = settings.width;
  first_.height = settings.height;
  first_.plane[0] = picture_.data();
  first_.plane[1] = picture_.data() + luma_size;
  first_.plane[2] = picture_.data() + luma_size + chroma_size;
  first_.line_size[0] = luma;
  first_.line_size[1] = first_.line_size[2] = chroma;
  if (depth <= 8) {
    first_.fourcc = is_422 ? H264OUT_FOURCC_I422 : H264OUT_FOURCC_I420;
  } else {
    // These formats have Cr before Cb.
    std::swap(first_.plane[1], first_.plane[2]);
    first_.fourcc = H264OUT_FOURCC('W', is_422 ? '2' : '0', depth == 9 ? '0' : '1', depth == 9 ? '9' : '0');
  }
  first_.notify = [](PreviewFrame* preview) {
    const Preview& p = *static_cast<Preview*>(preview);
    p.writer->write(p);
  };
  first_.writer = this;
}

PreviewFrame* ReconstructionWriter::next_preview() {
  // Adding to the end of a deque leaves the earlier records where they are, so pointers to them
  // stay valid.
  previews_.push_back(first_);
  previews_.back().index = static_cast<int64_t>(previews_.size()) - 1;
  return &previews_.back();
}

void ReconstructionWriter::write(const Preview& preview) {
  waiting_[preview.index] = picture_;
  // If picture 2 comes after picture 0, it waits; picture 1 then releases both.
  for (; !waiting_.empty() && waiting_.begin()->first == written_; ++written_) {
    const auto first = waiting_.begin();
    file_.write(first->second.data(), first->second.size());
    waiting_.erase(first);
  }
}

void ReconstructionWriter::keep() {
  // Checked before the file gets its name, so that an incomplete sequence never passes for a whole
  // one.
  if (written_ != static_cast<int64_t>(previews_.size()))
    throw Failure("the encoder has shown " + std::to_string(written_) + " of " +
                  std::to_string(previews_.size()) + " pictures");
  file_.keep();
}
