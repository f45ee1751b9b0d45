#pragma once

#include <gtest/gtest.h>
#include <unistd.h>

#include <cstdint>
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <iterator>
#include <string>
#include <vector>

// The pictures that an independent decoder sees, in display order and in planes. It must not complain.
inline std::vector<uint8_t> decoded_pictures(const std::vector<uint8_t>& stream) {
  const std::string name = testing::TempDir() + "h264out_decoder" + std::to_string(getpid());
  std::ofstream(name + ".264", std::ios::binary)
      .write(reinterpret_cast<const char*>(stream.data()), static_cast<std::streamsize>(stream.size()));
  // The tool that writes the pictures misses time stamps, which an elementary stream has not.
  const std::string command = "ffmpeg -nostdin -y -v repeat+warning -threads 1 -f h264 -i '" + name +
                              ".264' -fps_mode passthrough -f rawvideo '" + name +
                              ".yuv' 2>&1 | grep -v 'non monotonically increasing dts'";
  EXPECT_NE(std::system(command.c_str()), 0) << "the decoder complains";
  std::ifstream file(name + ".yuv", std::ios::binary);
  std::vector<uint8_t> pictures(std::istreambuf_iterator<char>(file), {});
  for (const char* extension : {".264", ".yuv"}) std::filesystem::remove(name + extension);
  return pictures;
}
