// A program that watches the quality, as it sees the encoder.
#include "engine/quality_monitor.h"

#include <dlfcn.h>
#include <fcntl.h>
#include <gtest/gtest.h>
#include <sys/mman.h>
#include <unistd.h>

#include <cstddef>
#include <string>

#include "engine/engine.h"
#include "input/queue_fixture.h"

namespace {

// The names are the same for every process, and tests run side by side: those of this program get a suffix.
std::string own_name(const char* name) {
  return name + std::to_string(getpid());
}
template <class Function>
Function system_function(const char* name) {
  // RTLD_NEXT skips this program's own definitions and finds the library's; without it the two
  // wrappers below would call themselves without end.
  return reinterpret_cast<Function>(dlsym(RTLD_NEXT, name));
}

}  // namespace

extern "C" int shm_open(const char* name, int flags, mode_t mode) {
  return system_function<int (*)(const char*, int, mode_t)>("shm_open")(own_name(name).c_str(), flags, mode);
}
// Whatever follows the flags is dropped, and 0600 and a count of 0 are passed instead. That is why
// Monitor can give O_CREAT without them; where the flag is missing, sem_open ignores both.
extern "C" sem_t* sem_open(const char* name, int flags, ...) noexcept {
  return system_function<sem_t* (*)(const char*, int, ...)>("sem_open")(own_name(name).c_str(), flags, 0600,
                                                                        0);
}

namespace h264out {
namespace {

// Lies in shared memory, so the order and width of the fields have to stay as they are. Two groups
// of 16 words come before the records, 2 * 64 = 128 bytes, and a record takes 12 + 16 + 4 = 32.
struct MonitorBlock {
  struct Record {
    float psnr[3];
    uint32_t bits, activity, fullness, reserved;
    uint8_t detail, type, qp, reserved2;
  };

  uint32_t size, capacity, busy, header_words, reserved[12];
  uint32_t pictures, count[3], mean_bits[3], width, height, reserved2[7];
  Record records[8];
};
static_assert(offsetof(MonitorBlock, records) == 128);

class Monitor {
 public:
  Monitor() {
    // O_EXCL refuses a block that is already there. A new one is empty until ftruncate gives it
    // its length in zeros, so every field starts at 0.
    const int file = shm_open("/PsnrQuality", O_RDWR | O_CREAT | O_EXCL, 0600);
    EXPECT_EQ(ftruncate(file, sizeof(MonitorBlock)), 0);
    block = static_cast<MonitorBlock*>(
        mmap(nullptr, sizeof(MonitorBlock), PROT_READ | PROT_WRITE, MAP_SHARED, file, 0));
    close(file);
    event = sem_open("/PsnrQualityEvent", O_CREAT | O_EXCL);
  }
  ~Monitor() {
    munmap(block, sizeof(MonitorBlock));
    sem_close(event);
    // The unlink functions are not wrapped above, so the suffix has to be added here.
    shm_unlink(own_name("/PsnrQuality").c_str());
    sem_unlink(own_name("/PsnrQualityEvent").c_str());
  }

  MonitorBlock* block;
  sem_t* event;
};

// Compares every picture that comes out with what the monitor has got.
class MonitoredOutput final : public VideoCallback {
 public:
  bool on_coded_picture(const OutputRecord& record) override {
    const MonitorBlock& block = *monitor.block;
    ++pictures;
    if (pictures > kWatched) return true;
    EXPECT_EQ(block.pictures, pictures);
    // Takes one post for each picture without blocking, and so fails if there was none before this
    // callback.
    EXPECT_EQ(sem_trywait(monitor.event), 0);
    // There are 8 records for 12 watched pictures; 9 to 12 are checked by the count and the
    // semaphore alone.
    if (pictures <= std::size(block.records)) {
      const MonitorBlock::Record& seen = block.records[pictures - 1];
      EXPECT_EQ(seen.bits, 8 * static_cast<uint32_t>(record.size));
      EXPECT_EQ(seen.type, record.picture_type);
      EXPECT_EQ(seen.psnr[0], static_cast<float>(engine->statistics().picture_psnr.y));
      EXPECT_GT(seen.psnr[0], 20);
    }
    if (pictures == kWatched) monitor.block->busy = 1;  // and it never comes back
    return true;
  }
  void on_preview_frame(const PreviewPicture&) override {}

  static constexpr uint32_t kWatched = 12;
  Monitor monitor;
  EncoderEngine* engine = nullptr;
  uint32_t pictures = 0;
};

TEST(QualityMonitor, SeesEveryPictureAndStopsNone) {
  const HostCallbacks host(nullptr, HostCallbacks::MissingPrinters::kAreSilent);
  HostMemory memory;
  MonitoredOutput output;
  output.monitor.block->capacity = 1000;  // more than there is memory
  EncoderEngine engine(host, &memory);
  output.engine = &engine;
  ASSERT_TRUE(engine.set_settings(quick_settings(), {64, 48}));
  ASSERT_TRUE(engine.start(output, nullptr));
  for (uint32_t i = 0; i < 15; ++i)
    EXPECT_EQ(engine.put_frame(TestPicture(64, 48, i).request), EncoderEngine::kAccepted);
  EXPECT_TRUE(engine.flush());
  engine.stop();
  EXPECT_EQ(output.pictures, 15u);
  // Of the 15 pictures, 12 are watched. The 13th is still counted although busy is set by then;
  // the last two are not.
  EXPECT_EQ(output.monitor.block->pictures, MonitoredOutput::kWatched + 1);
  EXPECT_EQ(output.monitor.block->width, 64u);
}

TEST(QualityMonitor, OfAnotherUserIsIgnored) {
  const Monitor monitor;
  EXPECT_TRUE(QualityMonitor::is_present());
  const int file = shm_open("/PsnrQuality", O_RDWR, 0);
  // Where the owner cannot be changed, the test has checked the block of its own user and skips
  // the rest.
  const bool given_away = fchown(file, geteuid() + 1, getegid()) == 0;
  close(file);
  if (!given_away) GTEST_SKIP() << "only root can give a file away";
  EXPECT_FALSE(QualityMonitor::is_present());
}

}  // namespace
}  // namespace h264out
