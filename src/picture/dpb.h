#pragma once

#include <cstdint>
#include <memory>
#include <memory_resource>

#include "records/picture.h"
#include "runtime/cpu_level.h"

namespace h264out {

// The decoded picture buffer of the stream, and the reconstruction buffers of the pictures in flight. Only
// the loop's thread uses it.
class CDPBQueue {
 public:
  // `in_flight`: pictures coded at the same time, each of which has a buffer beside the references. Throws
  // std::bad_alloc.
  CDPBQueue(std::shared_ptr<const CodingParams> params, int32_t in_flight, CpuLevel level,
            std::pmr::memory_resource* memory);
  ~CDPBQueue();

  // When a picture is taken: the buffer that it is reconstructed in. Buffers are used in turn, so that those
  // which a picture in flight refers to are overwritten last.
  DpbPicture* GetPictureBuffer(const EncPicture& picture);

  // When the predecessor is reconstructed and stored: fills the picture's reference lists, weights and
  // marking.
  void PreparePicture(EncPicture& picture);

  // When the picture is deblocked and padded, once for each picture however often it is coded: marks
  // references, or frees the buffer.
  void StorePicture(const EncPicture& picture);

  // New settings at an IDR picture, with no picture in flight.
  void set_params(std::shared_ptr<const CodingParams> params);

 private:
  struct State;
  std::unique_ptr<State> state_;
};

}  // namespace h264out
