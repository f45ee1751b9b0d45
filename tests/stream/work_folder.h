#pragma once

#include <gtest/gtest.h>

#include <cstdint>
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <iterator>
#include <span>
#include <stdexcept>
#include <string>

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

  // Runs a command inside the folder. Returns false if it has failed. In both cases `output` gets what it has
  // printed.
  bool run(const std::string& command, std::string& output) const {
    const std::string shell =
        "cd '" + path_.string() + "' && { " + command + " ; } >output.txt 2>&1 </dev/null";
    const bool good = std::system(shell.c_str()) == 0;
    output = read("output.txt");
    return good;
  }

  std::string read(const char* name) const {
    std::ifstream file(path_ / name, std::ios::binary);
    return {std::istreambuf_iterator<char>(file), {}};
  }
  void write(const char* name, std::span<const uint8_t> bytes) const {
    std::ofstream(path_ / name, std::ios::binary)
        .write(reinterpret_cast<const char*>(bytes.data()), static_cast<std::streamsize>(bytes.size()));
  }

 private:
  std::filesystem::path path_;
};
