// Tests that a decoder's buffer is kept when the rate changes while the session runs.
#include <ostream>

#include "api/watched_session.h"
#include "stream/coded_picture_buffer.h"

namespace {

constexpr int kGop = 20, kChange = 3 * kGop, kFrames = 14 * kGop;

// Rates and buffer size are in units of 1024 bits, which a stream can announce exactly.
struct Rate {
  int32_t mode, average, highest, buffer;
};
Rate constant(int32_t rate, int32_t buffer) {
  return {H264OUT_RATE_CBR, rate, rate, buffer};
}
Rate variable(int32_t average, int32_t highest, int32_t buffer) {
  return {H264OUT_RATE_VBR, average, highest, buffer};
}

EncoderSettings settings_for(const Rate& rate, int32_t parallel_pictures) {
  EncoderSettings s = quick_settings();
  s.level_id = 30;
  s.bit_rate_mode = rate.mode;
  s.bit_rate = 1024 * rate.average;
  s.max_bit_rate = 1024 * rate.highest;
  s.vbv_buffer_units = H264OUT_BUFFER_PERCENT;
  s.bit_rate_buffer_size = 1024 / 8 * rate.buffer;
  s.hrd_maintain = 1;
  s.live_mode = 0;  // live streams have no buffering periods
  s.idr_interval = kGop;
  s.idr_frequency = 1;
  s.vcsd_mode = s.adaptive_b_frames = 0;
  s.reordering_delay = 3;
  s.num_parallel_pics = parallel_pictures;
  return s;
}

// Codes still frames, which let the buffer fill, and changing ones, which empty it, in turns of `stretch`
// frames.
std::vector<AccessUnit> code(const Rate& before, const Rate& after, int32_t parallel_pictures, int stretch) {
  WatchedSession session(settings_for(before, parallel_pictures));
  for (int i = 0; i < kFrames; ++i) {
    if (i == kChange) session.update(settings_for(after, parallel_pictures));
    session.put(SmallPicture(i / stretch % 2 == 0 ? 0 : static_cast<uint32_t>(i), 0));
  }
  session.done();
  return read_access_units(trace_units({session.stream.bytes.begin(), session.stream.bytes.end()}));
}

void expect_announced(const AccessUnit& unit, const Rate& rate) {
  EXPECT_EQ(unit.bit_rate, 1024 * rate.highest);
  EXPECT_EQ(unit.buffer_size, 1024 * rate.buffer);
  EXPECT_EQ(unit.constant_rate, rate.mode == H264OUT_RATE_CBR);
}

struct Change {
  std::string name;
  Rate before, after;
  // A constant rate whose buffer cannot take what would arrive until its first picture leaves has to begin
  // late, as a variable one does: the pictures before it are out, and can get no filler.
  bool may_begin_late = false;

  friend std::ostream& operator<<(std::ostream& out, const Change& change) { return out << change.name; }
};

class RateChanges : public testing::TestWithParam<Change> {};

TEST_P(RateChanges, KeepTheBuffer) {
  const Change& change = GetParam();
  // At the change the buffer is full, has just lost large pictures, or is nearly empty.
  for (const auto& [stretch, parallel_pictures] :
       {std::pair{kChange, 2}, {kChange - 3, 3}, {kChange / 2, 3}}) {
    SCOPED_TRACE(testing::Message() << "stretches of " << stretch);
    std::vector<AccessUnit> units = code(change.before, change.after, parallel_pictures, stretch);
    ASSERT_EQ(units.size(), kFrames);
    expect_announced(units[kChange - 1], change.before);
    expect_announced(units[kChange], change.after);

    const BufferRun from_change = run_buffer({units.begin() + kChange, units.end()});
    EXPECT_EQ(from_change.faults, std::vector<std::string>()) << "for a decoder that starts at the change";
    if (change.after.mode == H264OUT_RATE_CBR) {
      EXPECT_NEAR(from_change.average_rate / 1024, change.after.average, 0.15 * change.after.average);
    }
    if (change.may_begin_late) units[kChange].constant_rate = false;
    EXPECT_EQ(run_buffer(units).faults, std::vector<std::string>());
  }
}

INSTANTIATE_TEST_SUITE_P(
    Buffer, RateChanges,
    testing::Values(Change{"ConstantUpWithItsBuffer", constant(100, 100), constant(300, 300)},
                    Change{"ConstantUp", constant(100, 100), constant(300, 100), true},
                    Change{"ConstantDown", constant(300, 100), constant(100, 100)},
                    Change{"ConstantDownWithItsBuffer", constant(300, 300), constant(100, 100)},
                    Change{"LargerBuffer", constant(200, 100), constant(200, 200)},
                    Change{"SmallerBuffer", constant(200, 200), constant(200, 60), true},
                    Change{"HigherMaximum", variable(100, 150, 150), variable(200, 300, 150)},
                    Change{"LowerMaximum", variable(200, 400, 150), variable(100, 120, 150)},
                    Change{"VariableSmallerBuffer", variable(150, 200, 300), variable(150, 200, 60)},
                    Change{"ConstantToVariable", constant(150, 150), variable(150, 200, 150)},
                    Change{"VariableToConstant", variable(150, 300, 150), constant(150, 150)},
                    Change{"VariableToItsMaximum", variable(100, 150, 150), constant(150, 150), true}),
    [](const auto& info) { return info.param.name; });

}  // namespace
