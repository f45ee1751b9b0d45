// Tests what happens to pictures that no quantiser brings within their limits.
#include "engine/size_gate.h"

#include <gtest/gtest.h>

#include <cstdarg>
#include <cstring>
#include <string>
#include <vector>

#include "input/queue_fixture.h"

namespace h264out {
namespace {

// Global because the printer is a plain function without a context argument; the SizeGate
// constructor empties it for each test.
std::vector<std::string> warnings;

void keep_warning(const char* format, ...) {
  char text[256];
  va_list arguments;
  va_start(arguments, format);
  std::vsnprintf(text, sizeof text, format, arguments);
  va_end(arguments);
  warnings.push_back(text);
}
HostFunction keeps_warnings(const char* name) {
  return std::strcmp(name, "wrn_printf") == 0 ? reinterpret_cast<HostFunction>(keep_warning) : nullptr;
}

// 40,000 bits arrive between two pictures, and 100,000 are in the buffer at first.
struct SizeGate : testing::Test {
  SizeGate() {
    InternalSettings settings;
    settings.RCMode = kConstantRate;
    settings.AvgBitrate = settings.HssRate = settings.CpbSize = 1'000'000;
    settings.CpbFullnessUnits = 0;
    // Counts as percent here: 10% of 1,000,000 bits are the 100,000 named above.
    settings.CpbFullness = 10;
    settings.MaxFrameSize.fill(200'000);
    settings.MinFrameSize.fill(50'000);
    params = coding_params(settings, 352, 288);
    controller = RateControl::create(params, nullptr, std::pmr::get_default_resource());
    picture.params = params;
    picture.source = &source;
    picture.flags = kPicFrame | kPicBufferingPeriod;
    picture.duration_ticks = 2;
    warnings.clear();
  }

  // Codes a picture of this size at the highest QP, and returns its size with padding.
  int64_t code(PictureType type, int64_t bits, bool skipped) {
    picture.type = type;
    picture.skip_picture = skipped;
    picture.coarse_chroma = true;
    // At the highest QP, marked as risen, there is no coarser quantiser left to try, so the
    // verdict has to be kAccept whatever the size.
    SizeChecks checks{.qp_rose = true};
    int32_t qp = kMaxQp;
    PictureSize size{.total_bits = bits, .slice_bits = bits};
    EXPECT_EQ(judge_picture_size(*controller, picture, qp, size, checks), LoopServices::Verdict::kAccept);
    // The padding has to be in the size before the controller and the warnings see it, as it takes
    // bits from the buffer too.
    size.total_bits += checks.extra_bits;
    controller->end_picture(picture, size, true);
    limits.check(*controller, picture, size);
    picture.ticks_since_bp = 2;
    picture.display_number += 2;
    picture.coding_number += 2;
    return size.total_bits;
  }

  // limits is constructed from host, so host has to stay declared before it.
  HostCallbacks host{keeps_warnings};
  LimitWarnings limits{host};
  std::shared_ptr<const CodingParams> params;
  Owned<RateControl> controller;
  SourceFrame source{std::pmr::get_default_resource()};
  EncoderPicture picture;
};

// Picture 0 leaves 30,000 of 100,000 bits, and 40,000 arrive. Padded from 400 to the minimum of
// 50,000, picture 1 leaves 20,000 of 70,000, and picture 2 leaves 10,000 of 60,000. Picture 3
// finds 50,000, of which 160 must stay: its 49,840 miss the minimum and bring the warning.
TEST_F(SizeGate, PadsSkippedPicturesAsFarAsTheBufferAllows) {
  EXPECT_EQ(code(kPictureI, 70'000, false), 70'000);
  EXPECT_EQ(code(kPictureP, 400, true), 50'000);
  EXPECT_EQ(warnings, std::vector<std::string>());
  EXPECT_EQ(code(kPictureP, 400, true), 50'000);
  EXPECT_EQ(code(kPictureP, 400, true), 49'840);  // 160 bits always stay
  ASSERT_EQ(warnings.size(), 1);
  EXPECT_NE(warnings[0].find("picture 3 on: the buffer has no room"), std::string::npos) << warnings[0];
}

// Picture 0 wants 150,000 of 100,000 bits and warns at once. Picture 1 breaks the limit again
// without a text of its own; sum_up adds the one with the count.
TEST_F(SizeGate, WarnsOnceAndCountsAtTheEnd) {
  code(kPictureI, 150'000, false);
  code(kPictureI, 250'000, false);
  limits.sum_up();
  ASSERT_EQ(warnings.size(), 2);
  EXPECT_NE(warnings[0].find("picture 0 on: the buffer runs empty"), std::string::npos) << warnings[0];
  EXPECT_NE(warnings[1].find(": 2."), std::string::npos) << warnings[1];
}

}  // namespace
}  // namespace h264out
