#pragma once

#include <array>
#include <cstdint>
#include <memory_resource>
#include <vector>

#include "reader/order_counts.h"
#include "reader/stream_picture.h"

namespace h264out {

// The decoded picture buffer of a stream, as far as later pictures refer to it: frames, their marking (clause
// 8.2.5) and the reference lists of each slice (clause 8.2.4).
class StreamReferences {
 public:
  // A frame that the stream has left out. It gets the samples of another one.
  struct Fill {
    int32_t to, from;  // StreamFrame::planes
  };

  explicit StreamReferences(std::pmr::memory_resource* memory);

  // Forgets every picture.
  void reset(const SeqParams& seq);

  // Begins the picture that this slice belongs to, and sets its members. It may be the second field of the
  // last frame. `fills` gets the frames that a gap in frame_num has left out, in their order.
  void begin_picture(const StreamSlice& slice, StreamPicture& picture, std::pmr::vector<Fill>& fills);

  void make_lists(StreamSlice& slice, const StreamPicture& picture);

  // Marks the picture, and those that its first slice names.
  void finish_picture(const StreamPicture& picture);
  // Forgets a picture that was begun. If it is a field, the other one of its frame stays alone.
  void drop_picture(const StreamPicture& picture);

 private:
  struct Target {  // what a picture number stands for
    StreamFrame* frame = nullptr;
    FieldMask fields = 0;
  };
  struct InitialList {
    int count = 0;
    std::array<RefPicture, 2 * kStreamFrames> entries;
    void add(StreamFrame* frame, PictureStructure structure, bool long_term);
  };
  struct FrameOrder {  // frames in their order, from which lists of fields are made, too
    int count = 0;
    std::array<StreamFrame*, kStreamFrames> frames;
  };

  StreamFrame& take_frame();
  void fill_gap(const StreamSlice& slice, std::pmr::vector<Fill>& fills);
  bool is_second_field(const StreamSlice& slice) const;

  // These deal with picture numbers (clause 8.2.4.1).
  void number_frames(uint32_t frame_num);
  int32_t current_pic_num(const SliceHeaderFields& header) const;
  Target find(int64_t number, bool long_term, PictureStructure structure);

  template <class Wanted, class Key>
  FrameOrder order(Wanted wanted, Key key);
  void add_fields(InitialList& list, const FrameOrder& frames, bool long_term, PictureStructure first) const;
  void add_short_term(InitialList& list, const FrameOrder& frames, PictureStructure structure) const;
  InitialList initial_list(int list, const StreamSlice& slice, const StreamPicture& picture);
  void modify(int list, StreamSlice& slice, PictureStructure structure);
  void complete(int list, StreamSlice& slice, PictureStructure structure);

  void slide_window(int most, const StreamFrame* current);
  void apply(const RefMarking& marking, const StreamPicture& picture);
  void release_long_term(int64_t index, const StreamFrame* but);
  int references() const;

  std::array<StreamFrame, kStreamFrames> frames_;
  OrderCounts order_counts_;
  OrderCounts::Counts counts_;  // of the current picture
  StreamFrame* current_ = nullptr;
  StreamFrame* last_reference_ = nullptr;
  int capacity_ = 1;
  uint32_t max_frame_num_ = 16;
  uint32_t previous_frame_num_ = 0;  // PrevRefFrameNum
  bool started_ = false;
  bool restart_was_lost_ = false;  // with the picture that began the order counts anew
  uint32_t next_id_ = 1;
};

}  // namespace h264out
