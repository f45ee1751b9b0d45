#include "engine/quality_monitor.h"

#include <fcntl.h>
#include <sys/mman.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <chrono>
#include <cstddef>
#include <thread>

namespace h264out {
namespace {

constexpr char kBlockName[] = "/PsnrQuality";
constexpr char kEventName[] = "/PsnrQualityEvent";
constexpr char kEventObject[] = "/sem.PsnrQualityEvent";  // the file in which Linux keeps the semaphore

struct Record {
  float psnr_y, psnr_u, psnr_v;
  uint32_t bits;
  uint32_t activity;  // mean of the masking values
  uint32_t fullness;
  uint32_t reserved;
  uint8_t detail;  // 0 to 100
  uint8_t type;
  uint8_t qp;
  uint8_t reserved2;
};
static_assert(sizeof(Record) == 32);

// An object in shared memory. It is only used if it exists and belongs to the same user.
class OwnObject {
 public:
  explicit OwnObject(const char* name) : file_(shm_open(name, O_RDWR, 0)) {
    struct stat status;
    if (file_ >= 0 && fstat(file_, &status) == 0 && status.st_uid == geteuid())
      size_ = static_cast<size_t>(status.st_size);
  }
  ~OwnObject() {
    if (file_ >= 0) close(file_);
  }
  OwnObject(const OwnObject&) = delete;

  size_t size() const { return size_; }  // 0: there is none
  void* map() const { return mmap(nullptr, size_, PROT_READ | PROT_WRITE, MAP_SHARED, file_, 0); }

 private:
  const int file_;
  size_t size_ = 0;
};

}  // namespace

// The block of shared memory, as the monitor lays it out.
struct QualityMonitor::Block {
  uint32_t size;  // the monitor writes this and the next three
  uint32_t capacity;
  std::atomic<uint32_t> busy;  // not 0 while the monitor reads
  uint32_t header_words;
  uint32_t reserved[12];
  uint32_t pictures;
  uint32_t count[3];  // by type: I, P, B
  uint32_t mean_bits[3];
  uint32_t width, height;
  uint32_t reserved2[7];
  Record records[1];
};

bool QualityMonitor::is_present() {
  return OwnObject(kBlockName).size() >= offsetof(Block, records);
}

QualityMonitor::QualityMonitor(const CodingParams& params) {
  static_assert(offsetof(Block, pictures) == 64 && offsetof(Block, width) == 92 &&
                offsetof(Block, records) == 128);
  const OwnObject object(kBlockName);
  void* const memory = object.size() >= offsetof(Block, records) ? object.map() : MAP_FAILED;
  if (memory == MAP_FAILED) return;
  block_ = static_cast<Block*>(memory);
  size_ = object.size();
  // The monitor's word for its capacity is only believed as far as there is memory.
  capacity_ =
      std::min(block_->capacity, static_cast<uint32_t>((size_ - offsetof(Block, records)) / sizeof(Record)));
  if (OwnObject(kEventObject).size() != 0) event_ = sem_open(kEventName, 0);
  if (event_ == SEM_FAILED) event_ = nullptr;
  block_->pictures = 0;
  block_->width = static_cast<uint32_t>(params.luma.aligned_width);
  block_->height = static_cast<uint32_t>(params.luma.aligned_height);
}

QualityMonitor::~QualityMonitor() {
  close();
}

void QualityMonitor::close() {
  if (block_) munmap(block_, size_);
  if (event_) sem_close(event_);
  block_ = nullptr;
  event_ = nullptr;
}

void QualityMonitor::write(const EncoderPicture& picture, uint32_t bits, const QualityFigures& psnr) {
  if (!block_) return;
  const uint32_t number = block_->pictures;  // read once: the monitor can write it
  if (number == 0) {
    std::fill_n(block_->count, 3, 0u);
    std::fill_n(block_->mean_bits, 3, 0u);
  }
  if (number < capacity_)
    block_->records[number] = {static_cast<float>(psnr.y),
                               static_cast<float>(psnr.u),
                               static_cast<float>(psnr.v),
                               bits,
                               picture.source->masking_mean,
                               picture.cpb_fullness_begin,
                               0,
                               static_cast<uint8_t>(std::min(picture.source->high_frequency_ratio, 100u)),
                               static_cast<uint8_t>(picture.type),
                               static_cast<uint8_t>(picture.avg_qp),
                               0};
  if (picture.type <= kPictureB) {
    uint32_t& count = block_->count[picture.type];
    uint32_t& mean = block_->mean_bits[picture.type];
    mean = static_cast<uint32_t>((uint64_t{mean} * count + bits) / (uint64_t{count} + 1));
    ++count;
  }
  block_->pictures = number + 1;
  if (event_) sem_post(event_);

  using namespace std::chrono_literals;
  for (int i = 0; i < 200; ++i) {
    if (block_->busy == 0) return;
    std::this_thread::sleep_for(5ms);
  }
  close();
}

}  // namespace h264out
