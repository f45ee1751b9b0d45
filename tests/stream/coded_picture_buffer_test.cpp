// Every stream can be decoded with the buffer that it announces, and has the rate that it was asked for.
#include "stream/coded_picture_buffer.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cstdio>
#include <ostream>
#include <sstream>

#include "stream/clips.h"
#include "stream/decoded_picture_buffer.h"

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

  // The buffer is smaller only when the first access unit that says so leaves it.
  units = steady_stream(true);
  for (size_t i = 8; i < units.size(); ++i) units[i].buffer_size = 900;
  EXPECT_TRUE(faults(units).starts_with(
      "access unit 8 of 500 bits: overflow, bits too many: 100\n"
      "access unit 8 of 500 bits: its initial delay is longer than the buffer: 90000\n"));

  units = steady_stream(false);
  units[6].removal_delay = units[5].removal_delay;
  EXPECT_EQ(faults(units), "access unit 6 of 500 bits: leaves no later than the one before, at 3.5\n");
}

// Pictures of the same length, each shown as many ticks after its removal as its delay says.
std::vector<DecodedPicture> pictures(const std::vector<std::pair<bool, int>>& references_and_delays) {
  std::vector<DecodedPicture> all;
  DecodedPicture picture = {.max_references = 3};
  for (const auto& [reference, delay] : references_and_delays) {
    picture.idr = all.empty();
    picture.reference = reference;
    picture.output = picture.removal + delay;
    all.push_back(picture);
    picture.removal += 2;
    picture.frame_num += reference;
  }
  return all;
}

TEST(FrameBuffers, HoldReferencesAndWhatWaits) {
  // Plain B pictures are shown at once.
  EXPECT_EQ(frames_held(pictures({{true, 2}, {true, 6}, {false, 0}, {false, 0}, {true, 6}, {false, 0}})), 3);
  // Of three B pictures with a reference among them, the last one waits for a frame period.
  std::vector<DecodedPicture> group =
      pictures({{true, 4}, {true, 10}, {true, 4}, {false, 0}, {false, 2}, {true, 10}});
  EXPECT_EQ(frames_held(group), 4);
  // Unless the first frame is no reference any more.
  group[2].adaptive_marking = true;
  group[2].unmarked = {1};
  EXPECT_EQ(frames_held(group), 3);
}

// The last reference to slide out of the window has a second field that is still to be shown.
TEST(FrameBuffers, HoldFieldsUntilBothAreShown) {
  std::vector<DecodedPicture> fields;
  for (int i = 0; i < 8; ++i)
    fields.push_back({.removal = i,
                      .output = i + 2,
                      .idr = i == 0,
                      .reference = true,
                      .field = true,
                      .bottom = i % 2 == 1,
                      .frame_num = i / 2,
                      .max_references = 1});
  EXPECT_EQ(frames_held(fields), 2);
}

// With these settings, more frames wait than there are references.
TEST(FrameBuffers, AreAnnounced) {
  const std::string pyramid =
      " --set b_slice_reference=1 --set b_slice_pyramid=1 --set num_reference_frames=4";
  const std::string rows[] = {
      "--type 2",
      "--type 2 --structure 1",
      "--type 24",
      "--type 37",
      "--type 43",
      "--type 5 --bitrate 300k --set video_pulldown_flag=1 --set b_slice_reference=0",
      "--type 5 --bitrate 300k --set reordering_delay=5" + pyramid,
      "--type 5 --bitrate 300k --set reordering_delay=8" + pyramid,
      "--type 5 --bitrate 300k --structure 1 --set reordering_delay=8" + pyramid,
  };
  for (const std::string& options : rows) {
    const std::vector<TracedUnit> units =
        trace_units(encode_clip("motion 352x288 24 420 30000:1001", "--performance 3 " + options));
    EXPECT_FALSE(read_pictures(units).empty()) << options;
    EXPECT_EQ(frame_buffer_fault(units), "") << options;
  }
}

struct Clip {
  std::string size;
  std::vector<std::string> scenes;
};

struct CodedStream {
  std::vector<AccessUnit> units;
  std::string frame_buffer_fault;
  std::vector<double> fullness;  // before each removal, as the encoder tells it
};

// Codes a clip, with these options of h264enc one after the other, and reads the last stream.
CodedStream code(const Clip& clip, const std::vector<std::string>& options) {
  const WorkFolder folder;
  for (const std::string& pass : options) {
    std::string messages;
    EXPECT_TRUE(folder.run(draw_scenes(clip.scenes, clip.size) + " | timeout -k 5 300 " H264ENC " " + pass +
                               " --messages log - stream.264",
                           messages))
        << messages;
  }
  CodedStream coded;
  const std::vector<TracedUnit> units = trace_units(folder.read("stream.264"));
  coded.units = read_access_units(units);
  coded.frame_buffer_fault = frame_buffer_fault(units);
  std::istringstream log(folder.read("log"));
  for (std::string line; std::getline(log, line);)
    if (int fullness; std::sscanf(line.c_str(), "%*d 0xF000002 %*d %d", &fullness) == 1)
      coded.fullness.push_back(fullness);
  return coded;
}

void expect_kept_buffer(const CodedStream& coded, size_t pictures) {
  ASSERT_EQ(coded.units.size(), pictures);
  ASSERT_GT(coded.units[0].bit_rate, 0);
  const auto begins_period = [](const AccessUnit& unit) { return unit.begins_period; };
  EXPECT_GE(std::count_if(coded.units.begin(), coded.units.end(), begins_period), 3);
  EXPECT_EQ(run_buffer(coded.units).faults, std::vector<std::string>());
  EXPECT_EQ(coded.frame_buffer_fault, "");
}

struct Named {
  std::string name;

  friend std::ostream& operator<<(std::ostream& out, const Named& named) { return out << named.name; }
};

struct Type : Named {
  int number;
  std::string size;
  size_t pictures;  // the number for 25 frames; each field counts as one
};

class TypeDefaults : public testing::TestWithParam<Type> {};

TEST_P(TypeDefaults, KeepTheBuffer) {
  const Clip clip = {GetParam().size, {"motion 8", "cuts 12", "still 5"}};
  const std::string type = std::to_string(GetParam().number);
  expect_kept_buffer(code(clip, {"--structure -1 --performance 3 --type " + type}), GetParam().pictures);
}

INSTANTIATE_TEST_SUITE_P(Buffer, TypeDefaults,
                         testing::Values(Type{"BluRay", 8, "720x576", 50},
                                         Type{"BluRayHdmv", 9, "720x576", 50},
                                         Type{"Avchd", 14, "720x576", 50}, Type{"OneSeg", 16, "320x240", 25},
                                         Type{"DvbSd", 27, "720x576", 50}, Type{"DvbHd", 28, "720x576", 50},
                                         Type{"Iptv", 30, "720x576", 25},
                                         Type{"HdDvdAndBluRay", 64, "720x576", 50}),
                         [](const auto& info) { return info.param.name; });

// Checks that the fullness which the host is told is that of a decoder's buffer. The encoder counts time, not
// bits, so a variable rate may have paused meanwhile; and it does not know that the stream ends.
void expect_true_fullness(const CodedStream& coded, const std::vector<double>& fullness) {
  ASSERT_EQ(coded.fullness.size(), fullness.size());
  constexpr double kRounding = 8;
  constexpr size_t kPicturesInBuffer = 60;
  for (size_t i = 0; i + kPicturesInBuffer < fullness.size(); ++i) {
    ASSERT_GE(coded.fullness[i], fullness[i] - kRounding) << "access unit " << i;
    if (coded.units[i].constant_rate) {
      ASSERT_LE(coded.fullness[i], fullness[i] + kRounding) << "access unit " << i;
    }
  }
}

struct LongRun : Named {
  std::string options;
  size_t pictures;
  std::vector<std::string> passes;
  double below, above;  // by how much the average may miss the rate, in percent
  int rate = 256;       // in kbit/s
};

class AverageRate : public testing::TestWithParam<LongRun> {};

TEST_P(AverageRate, IsKeptWithTheBuffer) {
  const LongRun& run = GetParam();
  const Clip clip = {"112x96", {"still 250", "motion 430", "cuts 200", "noise 20", "fade 100"}};
  std::vector<std::string> options;
  for (const std::string& pass : run.passes)
    options.push_back("--performance 3 --bitrate " + std::to_string(run.rate) +
                      "k --set vbv_buffer_units=1 " + run.options + pass);
  const CodedStream coded = code(clip, options);
  expect_kept_buffer(coded, run.pictures);
  const BufferRun buffer = run_buffer(coded.units);
  expect_true_fullness(coded, buffer.fullness);
  const double percent = buffer.average_rate / (10 * run.rate);
  EXPECT_GE(percent, 100 - run.below);
  EXPECT_LE(percent, 100 + run.above);
}

// A buffer for one second. The host gives its free part: a tenth at first, and any at the end.
const std::string kConstant =
    "--set bit_rate_mode=0 --set bit_rate_buffer_size=256000 --set vbv_buffer_fullness=25600"
    " --set vbv_buffer_fullness_trg=256000 ";
const std::string kVariable =
    "--set bit_rate_mode=2 --set max_bit_rate=512000 --set bit_rate_buffer_size=512000"
    " --set vbv_buffer_fullness=51200 --set vbv_buffer_fullness_trg=512000 ";
// A plan that leaves out the buffer gives a third of these bits to the noise.
const std::string kNoiseInPlan =
    "--set bit_rate_mode=2 --set max_bit_rate=800000 --set bit_rate_buffer_size=800000 ";
const std::string kFields = "--structure 1 ";

INSTANTIATE_TEST_SUITE_P(
    Buffer, AverageRate,
    testing::Values(LongRun{"Constant", kConstant, 1000, {""}, 3, 3},
                    LongRun{"ConstantFields", kConstant + kFields, 2000, {""}, 3, 3},
                    LongRun{"ConstantTwice", kConstant, 1000, {"--pass 1", "--pass 2"}, 2, 2},
                    LongRun{"Variable", kVariable, 1000, {""}, 3, 3},
                    LongRun{"VariableFields", kVariable + kFields, 2000, {""}, 3, 3},
                    LongRun{"TwoPasses", kVariable, 1000, {"--pass 1", "--pass 2"}, 2, 2},
                    LongRun{"TwoPassesWithNoise", kNoiseInPlan, 1000, {"--pass 1", "--pass 2"}, 4, 4, 400}),
    [](const auto& info) { return info.param.name; });

}  // namespace
