#pragma once

#include <cstdint>
#include <memory>
#include <memory_resource>

#include "inque/source_queue.h"
#include "records/picture.h"

namespace h264out {

// Turns the frames of the input queue into pictures: one for a frame, two for a pair of fields. Only the
// loop's thread uses it.
class CEncQueue {
 public:
  // `pictures`: records in flight at most. Throws std::bad_alloc.
  CEncQueue(std::shared_ptr<const CodingParams> params, src_queue_c& source, int32_t pictures,
            std::pmr::memory_resource* memory);
  ~CEncQueue();

  // The next picture in coding order with the first group of EncPicture's members filled in, or null. Never
  // blocks.
  EncPicture* NextPicture();
  // After output: the record is free again, and the source frame goes back with its last picture.
  void ReleasePicture(EncPicture* picture);

  // The frame that the next picture will be made of, or null. Never blocks. It can be looked at before it is
  // taken, since an IDR picture may have to wait for new settings.
  const SourceFrame* Peek();
  // Settings of the pictures taken from now on.
  void set_params(std::shared_ptr<const CodingParams> params);
  // After a flush: picture numbers go on, the next picture is an IDR picture.
  void Reset();

 private:
  struct State;
  std::unique_ptr<State> state_;
};

}  // namespace h264out
