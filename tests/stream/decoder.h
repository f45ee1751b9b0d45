// Runs the independent decoder, which is FFmpeg's. Tests leave out what it does wrongly; these faults were
// seen in version 5.1.
#pragma once

#include <gtest/gtest.h>

#include <cstdint>
#include <sstream>
#include <string>
#include <vector>

#include "stream/work_folder.h"

// Lets the independent decoder make decoded.yuv of stream.264. It must have nothing to complain about. Where
// a stream does not say how far pictures are reordered, "-strict 1" makes the decoder infer it as E.2.1 says,
// and not guess it from the first pictures.
inline testing::AssertionResult decode(const WorkFolder& folder, const std::string& options = "") {
  std::string messages, complaints;
  const bool good =
      folder.run("ffmpeg " + options +
                     " -v repeat+warning -threads 1 -strict 1 -probesize 1G -f h264 -i stream.264 -fps_mode "
                     "passthrough "
                     "-f rawvideo decoded.yuv",
                 messages);
  std::istringstream lines(messages);
  for (std::string line; std::getline(lines, line);)
    // The tool that writes the pictures misses time stamps, which an elementary stream has not.
    if (line.find("non monotonically increasing dts") == std::string::npos) complaints += line + "\n";
  if (good && complaints.empty()) return testing::AssertionSuccess();
  return testing::AssertionFailure() << "the decoder complains:\n" << complaints.substr(0, 1000);
}

// Decodes a stream. The pictures come in display order, plane by plane.
inline std::vector<uint8_t> decoded_pictures(const std::vector<uint8_t>& stream,
                                             const std::string& options = "") {
  const WorkFolder folder;
  folder.write("stream.264", stream);
  EXPECT_TRUE(decode(folder, options));
  const std::string pictures = folder.read("decoded.yuv");
  return {pictures.begin(), pictures.end()};
}
