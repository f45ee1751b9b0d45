#pragma once

#include <semaphore.h>

#include <cstddef>
#include <cstdint>

#include "engine/statistics.h"
#include "records/picture.h"

namespace h264out {

// Reports every picture to an outside program that watches the quality. That program makes a block of shared
// memory, into which the encoder writes a record for each picture, and a semaphore, which is posted after
// each record. Without such a program, nothing happens.
class QualityMonitor {
 public:
  // Looks for the objects of a monitor. Only those of the same user are trusted.
  explicit QualityMonitor(const CodingParams& params);
  ~QualityMonitor();
  QualityMonitor(const QualityMonitor&) = delete;
  QualityMonitor& operator=(const QualityMonitor&) = delete;

  // Returns true if a monitor is there. Quality then has to be measured for it.
  static bool is_present();

  // Writes a record, and waits up to a second while the monitor reads. If it is still not done then, nothing
  // is written any more.
  void write(const EncoderPicture& picture, uint32_t bits, const QualityFigures& psnr);

 private:
  struct Block;
  void close();

  Block* block_ = nullptr;
  size_t size_ = 0;
  uint32_t capacity_ = 0;  // records
  sem_t* event_ = nullptr;
};

}  // namespace h264out
