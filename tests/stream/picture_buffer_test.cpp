// Every stream can be decoded with the buffer that it announces, and has the rate that it was asked for.
#include "stream/picture_buffer.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cstdio>

namespace {

// 1000 bits arrive in a second and 500 leave with every picture, from a buffer of 1500 that held 1000 at
// first.
std::vector<AccessUnit> steady_stream(bool constant_rate) {
  AccessUnit unit = {.bits = 500, .bit_rate = 1000, .buffer_size = 1500, .constant_rate = constant_rate};
  unit.clock_tick = 0.25;
  std::vector<AccessUnit> units;
  for (int i = 0; i < 12; ++i) {
    unit.begins_period = i % 4 == 0;
    unit.initial_delay = unit.begins_period ? 90000 : 0;
    unit.offset = unit.begins_period ? 45000 : 0;
    unit.removal_delay = i == 0 ? 0 : 2 * ((i - 1) % 4 + 1);
    units.push_back(unit);
  }
  return units;
}

std::string faults(const std::vector<AccessUnit>& units) {
  std::string all;
  for (const std::string& fault : run_buffer(units).faults) all += fault + "\n";
  return all;
}

TEST(PictureBuffer, TakesASteadyStream) {
  for (const bool constant_rate : {true, false}) {
    const BufferRun run = run_buffer(steady_stream(constant_rate));
    EXPECT_EQ(run.faults, std::vector<std::string>());
    EXPECT_DOUBLE_EQ(run.average_rate, 1000);
    EXPECT_DOUBLE_EQ(run.fullness[5], 1000);
  }
}

TEST(PictureBuffer, FindsWhatBreaksIt) {
  std::vector<AccessUnit> units = steady_stream(true);
  units[6].bits = 1001;
  EXPECT_NE(faults(units).find("access unit 6 of 1001 bits: underflow, bits missing: 1\n"),
            std::string::npos);

  // Too little to keep a constant rate going; a variable one pauses.
  for (const bool constant_rate : {true, false}) {
    units = steady_stream(constant_rate);
    for (size_t i = 4; i < 8; ++i) units[i].bits = 300;
    EXPECT_EQ(
        faults(units).find("access unit 7 of 300 bits: overflow, bits too many: 100\n") != std::string::npos,
        constant_rate);
  }

  units = steady_stream(true);
  units[4].initial_delay = 80000;
  EXPECT_EQ(faults(units), "access unit 4 of 500 bits: its initial delay is 80000 and should be 90000\n");

  units = steady_stream(false);
  units[6].removal_delay = units[5].removal_delay;
  EXPECT_EQ(faults(units), "access unit 6 of 500 bits: leaves no later than the one before, at 3.5\n");
}

struct Stream {
  std::string name;
  std::vector<std::string> scenes;  // arguments of make_clip: scene and number of frames
  std::string size;
  std::string options;          // of h264enc
  size_t pictures = 0;          // fields count each
  int64_t rate = 0;             // 0: not checked
  double below = 0, above = 0;  // by how much the average may miss it, in percent
};

void PrintTo(const Stream& stream, std::ostream* out) {
  *out << stream.name;
}

struct CodedStream {
  std::vector<AccessUnit> units;
  std::vector<double> fullness;  // before each removal, as the encoder tells it; in the unit of the settings
};

CodedStream code(const Stream& stream) {
  std::string clip;
  for (const std::string& scene : stream.scenes) {
    const size_t space = scene.find(' ');
    clip += MAKE_CLIP " " + scene.substr(0, space) + " " + stream.size + scene.substr(space);
    clip += clip.find(';') == std::string::npos ? "; " : " | tail -n +2; ";  // there is one header
  }
  const std::string command = "log=$(mktemp); { " + clip + "} | timeout 120 " H264ENC " " + stream.options +
                              " --messages $log - - | ffmpeg -nostats -f h264 -i - -c copy"
                              " -bsf:v trace_headers -f null - 2>&1; grep 0xF000002 $log; rm $log";
  CodedStream coded;
  HeaderTrace trace;
  std::FILE* const pipe = popen(command.c_str(), "r");
  if (pipe == nullptr) return coded;
  for (char line[1000]; std::fgets(line, sizeof line, pipe) != nullptr;) {
    int fullness;
    if (std::sscanf(line, "%*d 0xF000002 %*d %d", &fullness) == 1)
      coded.fullness.push_back(fullness);
    else
      trace.add_line(line);
  }
  pclose(pipe);
  coded.units = trace.access_units();
  return coded;
}

// What the host is told is what a decoder has. It counts time, not bits, so a variable rate may have paused
// meanwhile; and it does not know that the stream ends.
void compare_fullness(const CodedStream& coded, const BufferRun& run) {
  ASSERT_EQ(coded.fullness.size(), run.fullness.size());
  constexpr double kRounding = 8;
  constexpr size_t kPicturesInBuffer = 60;
  for (size_t i = 0; i + kPicturesInBuffer < run.fullness.size(); ++i) {
    ASSERT_GE(coded.fullness[i], run.fullness[i] - kRounding) << "access unit " << i;
    if (coded.units[i].constant_rate) {
      ASSERT_LE(coded.fullness[i], run.fullness[i] + kRounding) << "access unit " << i;
    }
  }
}

class BufferedStream : public testing::TestWithParam<Stream> {};

TEST_P(BufferedStream, KeepsTheBufferAndTheRate) {
  const Stream& stream = GetParam();
  const CodedStream coded = code(stream);
  ASSERT_EQ(coded.units.size(), stream.pictures);
  ASSERT_GT(coded.units[0].bit_rate, 0);
  EXPECT_GE(std::count_if(coded.units.begin(), coded.units.end(),
                          [](const AccessUnit& unit) { return unit.begins_period; }),
            3);
  const BufferRun run = run_buffer(coded.units);
  EXPECT_EQ(run.faults, std::vector<std::string>());
  if (stream.rate == 0) return;
  compare_fullness(coded, run);
  const double miss = 100 * (run.average_rate / static_cast<double>(stream.rate) - 1);
  EXPECT_GE(miss, -stream.below);
  EXPECT_LE(miss, stream.above);
}

// A type with its own defaults, at a size that it takes.
Stream type(const std::string& name, int number, const std::string& size, size_t pictures) {
  return {.name = name,
          .scenes = {"motion 8", "cuts 12", "still 5"},
          .size = size,
          .options = "--structure -1 --performance 3 --type " + std::to_string(number),
          .pictures = pictures};
}

// A buffer for a second at the highest rate.
Stream long_run(const std::string& name, const std::string& options, size_t pictures, double below,
                double above) {
  return {.name = name,
          .scenes = {"still 250", "motion 430", "cuts 200", "noise 20", "fade 100"},
          .size = "112x96",
          .options = "--performance 3 --bitrate 256k --set vbv_buffer_units=1 " + options,
          .pictures = pictures,
          .rate = 256000,
          .below = below,
          .above = above};
}

// The host counts what is free in the buffer: a tenth at first, and as much as there is at the end.
const std::string kConstant =
    "--set bit_rate_mode=0 --set bit_rate_buffer_size=256000 --set vbv_buffer_fullness=25600"
    " --set vbv_buffer_fullness_trg=256000 ";
const std::string kVariable =
    "--set bit_rate_mode=2 --set max_bit_rate=512000 --set bit_rate_buffer_size=512000"
    " --set vbv_buffer_fullness=51200 --set vbv_buffer_fullness_trg=512000 ";

INSTANTIATE_TEST_SUITE_P(Types, BufferedStream,
                         testing::Values(type("BluRay", 8, "720x576", 50),
                                         type("BluRayHdmv", 9, "720x576", 50),
                                         type("Avchd", 14, "720x576", 50), type("OneSeg", 16, "320x240", 25),
                                         type("DvbSd", 27, "720x576", 50), type("DvbHd", 28, "720x576", 50),
                                         type("Iptv", 30, "720x576", 25),
                                         type("HdDvdAndBluRay", 64, "720x576", 50)),
                         [](const auto& info) { return info.param.name; });

INSTANTIATE_TEST_SUITE_P(
    LongRuns, BufferedStream,
    testing::Values(long_run("ConstantRateFrames", kConstant, 1000, 3, 3),
                    long_run("ConstantRateFields", kConstant + "--structure 1", 2000, 3, 3),
                    long_run("VariableRateFrames", kVariable, 1000, 10, 5),
                    long_run("VariableRateFields", kVariable + "--structure 1", 2000, 10, 5)),
    [](const auto& info) { return info.param.name; });

}  // namespace
