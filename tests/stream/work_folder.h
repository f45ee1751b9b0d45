#pragma once

#include <gtest/gtest.h>

#include <cstdint>
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <iterator>
#include <span>
#include <sstream>
#include <stdexcept>
#include <string>

inline std::string read_file(const std::filesystem::path& path) {
  std::ifstream file(path, std::ios::binary);
  return {std::istreambuf_iterator<char>(file), {}};
}

// A folder of its own for the files of one run.
class WorkFolder {
 public:
  WorkFolder() {
    std::string name = testing::TempDir() + "h264out_stream_XXXXXX";
    if (mkdtemp(name.data()) == nullptr) throw std::runtime_error("cannot make a folder like " + name);
    path_ = name;
  }
  ~WorkFolder() { std::filesystem::remove_all(path_); }
  WorkFolder(const WorkFolder&) = delete;
  WorkFolder& operator=(const WorkFolder&) = delete;

  // Runs a command inside the folder. False: it has failed; `output` holds what it has said in both cases.
  bool run(const std::string& command, std::string& output) const {
    const std::string shell =
        "cd '" + path_.string() + "' && { " + command + " ; } >output.txt 2>&1 </dev/null";
    const bool good = std::system(shell.c_str()) == 0;
    output = read_file(path_ / "output.txt");
    return good;
  }

  std::string read(const char* name) const { return read_file(path_ / name); }
  void write(const char* name, std::span<const uint8_t> bytes) const {
    std::ofstream(path_ / name, std::ios::binary)
        .write(reinterpret_cast<const char*>(bytes.data()), static_cast<std::streamsize>(bytes.size()));
  }

 private:
  std::filesystem::path path_;
};

// Lets the independent decoder make decoded.yuv of stream.264. It must have nothing to complain about.
// Where a stream does not say how far pictures are reordered, "-strict 1" makes the decoder infer it as E.2.1
// says, and not guess it from the first pictures.
inline testing::AssertionResult decode(const WorkFolder& folder) {
  std::string messages, complaints;
  const bool good = folder.run(
      "ffmpeg -v repeat+warning -threads 1 -strict 1 -probesize 1G -i stream.264 -fps_mode passthrough "
      "-f rawvideo decoded.yuv",
      messages);
  std::istringstream lines(messages);
  for (std::string line; std::getline(lines, line);)
    // The tool that writes the pictures misses time stamps, which an elementary stream has not.
    if (line.find("non monotonically increasing dts") == std::string::npos) complaints += line + "\n";
  if (good && complaints.empty()) return testing::AssertionSuccess();
  return testing::AssertionFailure() << "the decoder complains:\n" << complaints.substr(0, 1000);
}
