// Writes the pictures of a stream that is coded again to a file, in display order.
#pragma once

#include <h264out/session.h>

#include <cstdint>
#include <map>
#include <vector>

#include "output_file.h"

class RecodedPictureWriter {
 public:
  explicit RecodedPictureWriter(const std::string& name);
  ~RecodedPictureWriter();

  // Returns the function that the encoder calls for every picture. It belongs to the one writer that exists;
  // there can't be two at a time.
  static PictureHook hook();

  // To be called when the stream has ended. Throws a Failure.
  void keep();

 private:
  void add(const RecodedPicture& picture);
  void write_first();

  OutputFile file_;
  std::map<int64_t, std::vector<uint8_t>> waiting_;  // by RecodedPicture::order
};
