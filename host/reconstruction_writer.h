// Writes the pictures that the encoder reconstructs to a file, in display order.
#pragma once

#include <h264out/h264out.h>

#include <deque>
#include <map>
#include <vector>

#include "output_file.h"

class ReconstructionWriter {
 public:
  // `settings` are those of the encoder.
  ReconstructionWriter(const std::string& name, const EncoderSettings& settings);

  // Returns the preview record to give with the next frame. Frames come in display order.
  PreviewFrame* next_preview();

  // To be called when every frame is coded. Throws a Failure, also if a picture is missing.
  void keep();

 private:
  struct Preview : PreviewFrame {
    ReconstructionWriter* writer;
    int64_t index;
  };

  void write(const Preview& preview);

  OutputFile file_;
  std::vector<uint8_t> picture_;
  Preview first_;
  std::deque<Preview> previews_;                     // the encoder holds pointers to them
  std::map<int64_t, std::vector<uint8_t>> waiting_;  // until those before them are coded
  int64_t written_ = 0;
};
