/*
 * Checks how user data from the host is copied, searched for time codes and ancillary packets, and
 * carried through the queue. The first two tests call copy_user_data() and parse_ancillary()
 * directly and read the reports that the host callbacks write into a shared string; the last sends
 * lists through a whole queue and looks for them on the frames that come out.
 */
#include "input/user_data.h"

#include <cstdarg>
#include <cstring>
#include <numeric>
#include <string>

#include "input/queue_fixture.h"

namespace h264out {
namespace {

// Global because the callback is a plain C function with no argument for a context. The fixture
// clears it for each test.
std::string messages;

void record_message(const char* format, ...) {
  char text[256];
  va_list arguments;
  va_start(arguments, format);
  std::vsnprintf(text, sizeof(text), format, arguments);
  va_end(arguments);
  (messages += text) += '\n';
}

HostFunction message_recorder(const char* name) {
  const bool records = std::strcmp(name, "err_printf") == 0 || std::strcmp(name, "wrn_printf") == 0;
  return records ? reinterpret_cast<HostFunction>(record_message) : nullptr;
}

int count(const std::string& text, const char* part) {
  int found = 0;
  for (size_t at = text.find(part); at != std::string::npos; at = text.find(part, at + 1)) ++found;
  return found;
}

class UserData : public testing::Test {
 protected:
  UserData() { messages.clear(); }

  const HostCallbacks host_{message_recorder};
  UserDataList list_{std::pmr::get_default_resource()};
  AncillaryData ancillary_{std::pmr::get_default_resource()};
};

TEST_F(UserData, InvalidItemsAreLeftOutAndReported) {
  const std::string uuid = "0123456789abcdef";
  HostUserDataItem items[] = {
      {H264OUT_USER_DATA_REGISTERED, 3, "one", 0, nullptr, 0},
      {H264OUT_USER_DATA_REGISTERED, 0, "", 0, nullptr, 0},
      {H264OUT_USER_DATA_UNREGISTERED, 12, uuid.data(), 0, nullptr, 0},
      {3, 3, nullptr, 0, nullptr, 0},
      {H264OUT_USER_DATA_UNREGISTERED, 16, uuid.data(), 0, nullptr, 0},
  };
  for (int i = 0; i < 4; ++i) items[i].next = &items[i + 1];
  copy_user_data(items, list_, host_);
  ASSERT_EQ(list_.size(), 2u);
  EXPECT_EQ(std::string(list_[0].payload.begin(), list_[0].payload.end()), "one");
  EXPECT_EQ(std::string(list_[1].payload.begin(), list_[1].payload.end()), uuid);
  // Four reasons but three skipped items, as the item of type 3 also has a null pointer and is
  // reported for both.
  for (const char* reason :
       {"with 0 size", "less than minimum required 16 bytes", "with NULL pointer", "with incorrect type 3"})
    EXPECT_EQ(count(messages, reason), 1) << reason;
  EXPECT_EQ(count(messages, "was skipped"), 3);
}

TEST_F(UserData, FindsTimeCodeAndAncillaryPackets) {
  const char time[] = "UMID?TIME\x10\x20\x30\x40...";
  std::string vanc(6000, 0);
  // Counting bytes make a copy from a wrong offset show up in the comparison below.
  std::iota(vanc.begin(), vanc.end(), 0);
  vanc.replace(0, 4, "VANC");
  HostUserDataItem packet{H264OUT_USER_DATA_UNREGISTERED, 6000, vanc.data(), 0, nullptr, 0};
  const HostUserDataItem code{H264OUT_USER_DATA_UNREGISTERED, 16, time, 0, &packet, 0};
  copy_user_data(&code, list_, host_);
  ASSERT_TRUE(parse_ancillary(list_, ancillary_, host_));
  // The four bytes behind the TIME tag land at 2, 3, 5 and 6, with 0xFF between the pairs.
  const uint8_t group[8] = {19, 0xFF, 0x10, 0x20, 0xFF, 0x30, 0x40, 0xFF};
  EXPECT_EQ(std::memcmp(ancillary_.time_code, group, 8), 0);
  EXPECT_EQ(ancillary_.binary_group[0], 0);
  // Behind the four bytes of the tag 5996 are left, of which the first 5760 are kept.
  ASSERT_EQ(ancillary_.vanc.size(), 5760u);
  EXPECT_EQ(std::memcmp(ancillary_.vanc.data(), vanc.data() + 4, 5760), 0);
  EXPECT_EQ(count(messages, "data will be cropped"), 1);
}

// The host's memory is its own again when put_frame() returns; each list reaches the frame that it was meant
// for, and no other frame that uses the same slot.
TEST_F(UserData, TravelsWithItsFrame) {
  InternalSettings settings = quick_settings();
  settings.BFramesCount = 2;
  settings.MaxIntraPeriod = 10;
  QueueUnderTest test(coding_params(settings));
  TestPicture picture;
  for (int i = 0; i < 40; ++i) {
    // Numbers from 100 to 139 keep the text at 16 bytes, the least that an unregistered item may
    // have, and put the tens digit of the frame number at byte 10.
    std::string text = "UMID?TIME" + std::to_string(100 + i) + "....";
    HostUserDataItem item{H264OUT_USER_DATA_UNREGISTERED, 16, text.data(), 0, nullptr, 0};
    picture.request.user_data = i % 4 == 1 ? &item : nullptr;
    picture.request.idr_user_data = i % 10 == 5 ? &item : nullptr;
    ASSERT_EQ(test.queue->put_frame(picture.request), SourceQueue::kOk);
    // Overwrites the host's buffer while the frame may still be queued; a kept pointer would now
    // read x.
    text.assign(16, 'x');
    if (i == 39) test.queue->flush();
    while (SourceFrame* frame = test.queue->take_frame()) {
      const int number = frame->input_number;
      EXPECT_EQ(frame->user_data->size(), number % 4 == 1 ? 1u : 0u);
      EXPECT_EQ(frame->ancillary != nullptr, number % 4 == 1);
      if (frame->ancillary) {
        EXPECT_EQ(frame->ancillary->time_code[3], '0' + number / 10);
      }
      ASSERT_EQ(frame->idr_user_data != nullptr, frame->idr && number > 0) << number;
      if (frame->idr_user_data) {
        // A list given with frame 5 waits for the IDR frame at 10, so its tens digit is one lower
        // than that of the frame. The list of frame 35 finds no IDR frame any more.
        EXPECT_EQ(frame->idr_user_data->front().payload[10], '0' + number / 10 - 1);
      }
      test.queue->release_frame(frame);
    }
  }
}

}  // namespace
}  // namespace h264out
