#pragma once

#include <cstdint>
#include <deque>
#include <memory>
#include <memory_resource>
#include <vector>

#include "picture/weighted_pred.h"
#include "records/picture.h"
#include "runtime/memory.h"
#include "runtime/plane_memory.h"

namespace h264out {

// The decoded picture buffer of the stream, and the reconstruction buffers of the pictures in flight. The
// loop's thread uses it, or the host's while the loop is idle.
class DecodedPictureBuffer {
 public:
  // `in_flight` is the number of pictures that are coded at the same time. Each has a buffer beside those of
  // the references. Throws std::bad_alloc.
  DecodedPictureBuffer(std::shared_ptr<const CodingParams> params, int32_t in_flight, CpuLevel level,
                       std::pmr::memory_resource* memory);

  // Returns the buffer in which a picture is reconstructed. Called when the picture is taken. Buffers are
  // used in turn, so that those which a picture in flight refers to are overwritten last.
  DpbPicture* take_buffer(const EncoderPicture& picture);

  // Fills in the picture's reference lists, weights and marking. Called when the picture before it is
  // reconstructed and stored.
  void prepare_picture(EncoderPicture& picture);
  // Makes the weighted planes of the picture's references again, after later pictures have had them for
  // theirs.
  void weigh_again(const EncoderPicture& picture) const;

  // Marks the picture as a reference, or frees its buffer. Called when it is deblocked and padded, and only
  // once, however often it is coded.
  void store_picture(const EncoderPicture& picture);

  // Takes new settings. Called in front of an IDR picture, with no picture in flight.
  void set_params(std::shared_ptr<const CodingParams> params);

 private:
  struct Buffer {
    Buffer(const CodingParams& params, int number, std::pmr::memory_resource* memory);
    void add_weighted_plane(const CodingParams& params);

    AlignedVector<uint8_t> planes[3];
    UnsetVector<uint8_t> weighted_luma;  // written as a whole, and in few streams ever
    AlignedVector<MbMotion> motion;      // of a frame, or of the top and then the bottom field
    DpbPicture frame, field[2];
  };

  void build_lists(EncoderPicture& picture);
  void choose_marking(EncoderPicture& picture);
  void unmark(const EncoderPicture& picture);
  void free_if_unused(DpbPicture* frame);

  std::shared_ptr<const CodingParams> params_;
  const int32_t in_flight_;
  std::pmr::memory_resource* const memory_;
  const WeightEstimator weights_;
  PlaneMemory plane_memory_;
  std::pmr::vector<Owned<Buffer>> buffers_;
  std::pmr::deque<DpbPicture*> free_;         // frame views
  std::pmr::vector<DpbPicture*> references_;  // frame views, oldest first
  DpbPicture* open_pair_ = nullptr;           // frame view that waits for its second field
};

}  // namespace h264out
