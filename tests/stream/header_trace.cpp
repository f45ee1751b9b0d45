#include "stream/header_trace.h"

#include <gtest/gtest.h>
#include <unistd.h>

#include <algorithm>
#include <cstdio>
#include <fstream>
#include <sstream>
#include <stdexcept>

namespace {

std::string output_of(const std::string& command) {
  FILE* const pipe = popen(command.c_str(), "r");
  if (pipe == nullptr) throw std::runtime_error("cannot start " + command);
  std::string output;
  char piece[65536];
  while (const size_t size = std::fread(piece, 1, sizeof piece, pipe)) output.append(piece, size);
  if (pclose(pipe) != 0) throw std::runtime_error("failed: " + command);
  return output;
}

}  // namespace

std::string encode_clip(const std::string& clip, const std::string& options) {
  return output_of(MAKE_CLIP " " + clip + " | timeout 120 " H264ENC " " + options + " - -");
}

std::vector<int64_t> TracedUnit::all(const std::string& name) const {
  std::vector<int64_t> values;
  for (const auto& [element, value] : elements)
    if (element == name) values.push_back(value);
  return values;
}

int TracedUnit::count_of(int nal_unit_type) const {
  return static_cast<int>(std::ranges::count(all("nal_unit_type"), nal_unit_type));
}

// Reads lines like "[trace_headers @ 0x1] Packet: 99 bytes" and "[trace_headers @ 0x1] 42 cbr_flag[0] 1 = 1".
std::vector<TracedUnit> trace_headers(const std::string& stream) {
  const std::string file = testing::TempDir() + "h264out_trace_" + std::to_string(getpid()) + ".264";
  std::ofstream(file, std::ios::binary) << stream;
  std::istringstream lines(output_of("ffmpeg -nostdin -nostats -xerror -f h264 -i '" + file +
                                     "' -c copy -bsf:v trace_headers -f null - 2>&1; result=$?; rm '" + file +
                                     "'; exit $result"));
  std::vector<TracedUnit> units;
  for (std::string line; std::getline(lines, line);) {
    if (!line.starts_with("[trace_headers")) continue;
    std::istringstream words(line.substr(line.find(']') + 1));
    std::string first, second;
    words >> first >> second;
    if (first == "Packet:")
      units.emplace_back().size = std::stoul(second);
    else if (const size_t equals = line.rfind(" = "); !units.empty() && equals != std::string::npos)
      units.back().elements.emplace_back(second.substr(0, second.find('[')),
                                         std::stoll(line.substr(equals + 3)));
  }
  return units;
}
