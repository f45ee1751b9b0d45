#pragma once

#include <semaphore.h>

#include <cstddef>
#include <cstdint>

#include "engine/statistics.h"
#include "records/picture.h"

namespace h264out {

// An outside program may watch the quality of the pictures. It makes a block of shared memory, into which the
// encoder writes a record for each picture, and a semaphore that is posted after it. Mostly there is none,
// and nothing happens.
class QualityMonitor {
 public:
  // Only objects of the same user are trusted.
  explicit QualityMonitor(const CodingParams& params);
  ~QualityMonitor();
  QualityMonitor(const QualityMonitor&) = delete;
  QualityMonitor& operator=(const QualityMonitor&) = delete;

  // Whether somebody watches: then quality has to be measured.
  static bool is_present();

  // Gives the monitor a moment to read. One that does not come back is left alone from then on.
  void write(const EncPicture& picture, uint32_t bits, const QualityFigures& psnr);

 private:
  struct Block;
  void close();

  Block* block_ = nullptr;
  size_t size_ = 0;
  uint32_t capacity_ = 0;  // records
  sem_t* event_ = nullptr;
};

}  // namespace h264out
