/*
 * Replays how a decoder fills and empties its picture buffer, to find out whether the stream
 * announces enough frames for it. Traced access units first become pictures with absolute removal
 * and output times and their marking commands. These go in coding order through one buffer, whose
 * fill after each picture gives the peak that is held against the announced limit. The buffer
 * depends on that order, since it pairs a second field with the picture directly before and reads
 * frame numbers relative to the present one.
 */
#include "stream/decoded_picture_buffer.h"

#include <algorithm>

namespace {

class FrameBuffers {
 public:
  void decode(const DecodedPicture& picture) {
    const bool second = picture.field && first_field_ != nullptr && first_field_->bottom != picture.bottom &&
                        first_field_->frame_num == picture.frame_num && !picture.idr;
    // Marking comes first, so that a reference dropped now can leave in the next step, and so that
    // the window counts only frames from before this picture, which is stored last.
    mark(picture, second);
    std::erase_if(frames_, [&](const Frame& frame) {
      return !frame.is_reference() && frame.output <= picture.removal;
    });
    store(picture, second);
    // Points into the caller's pictures, which must outlive the next call. After a second field it
    // is null, so a third field begins a new frame.
    first_field_ = picture.field && !second ? &picture : nullptr;
  }

  int64_t held() const { return static_cast<int64_t>(frames_.size()); }

 private:
  struct Frame {
    int64_t frame_num;
    int64_t output;  // of the later field
    bool marked[2];  // used for reference, by parity
    bool open;       // waits for its second field
    bool is_reference() const { return marked[0] || marked[1]; }
  };

  // Marks references (8.2.5).
  void mark(const DecodedPicture& picture, bool second) {
    if (picture.idr) {
      for (Frame& frame : frames_) frame.marked[0] = frame.marked[1] = false;
    } else if (picture.reference && picture.adaptive_marking) {
      for (const int64_t difference : picture.unmarked) unmark(picture, difference);
    } else if (picture.reference && !second) {
      slide_window(picture);
    }
  }

  // A larger frame number than the present one is from before the counter wrapped. With a maximum
  // of 16 and the present number 2, frame 15 becomes -1 and so counts as older than frame 1.
  static int64_t frame_num_wrap(const DecodedPicture& picture, const Frame& frame) {
    return frame.frame_num > picture.frame_num ? frame.frame_num - picture.max_frame_num : frame.frame_num;
  }

  void slide_window(const DecodedPicture& picture) {
    const auto references = std::ranges::count_if(frames_, &Frame::is_reference);
    if (references < std::max<int64_t>(picture.max_references, 1)) return;
    Frame* oldest = nullptr;
    for (Frame& frame : frames_)
      if (frame.is_reference() &&
          (oldest == nullptr || frame_num_wrap(picture, frame) < frame_num_wrap(picture, *oldest)))
        oldest = &frame;
    oldest->marked[0] = oldest->marked[1] = false;
  }

  // Carries out the marking operation 1 (8.2.5.4.1).
  void unmark(const DecodedPicture& picture, int64_t difference) {
    // Fields are numbered twice as finely, those of the present parity odd. At frame_num 5, a
    // difference of 0 gives 11 - 1 = 10, the opposite field of frame 5, and 1 gives 9, the field
    // of the same parity in frame 4. For whole frames both parities match and lose their mark
    // together.
    const int64_t current = picture.field ? 2 * picture.frame_num + 1 : picture.frame_num;
    const int64_t number = current - (difference + 1);
    for (Frame& frame : frames_)
      for (int parity = 0; parity < 2; ++parity) {
        const int64_t wrap = frame_num_wrap(picture, frame);
        const int64_t own = picture.field ? 2 * wrap + (parity == picture.bottom) : wrap;
        if (own == number) frame.marked[parity] = false;
      }
  }

  // Stores the picture unless it is shown at once and not needed any longer (C.2.4).
  void store(const DecodedPicture& picture, bool second) {
    const auto open = std::ranges::find_if(frames_, &Frame::open);
    const bool joins = second && open != frames_.end();
    if (!joins && !picture.reference && picture.output <= picture.removal) return;
    // An unpaired field's frame closes once another frame begins, so that no later field joins it.
    for (Frame& frame : frames_)
      if (!joins) frame.open = false;
    Frame& frame = joins ? *open : frames_.emplace_back(Frame{picture.frame_num, 0, {}, picture.field});
    if (joins) frame.open = false;
    frame.output = std::max(frame.output, picture.output);
    for (int parity = 0; parity < 2; ++parity)
      if (!picture.field || parity == picture.bottom) frame.marked[parity] = picture.reference;
  }

  std::vector<Frame> frames_;
  const DecodedPicture* first_field_ = nullptr;  // the picture before, if its second field may follow
};

}  // namespace

std::vector<DecodedPicture> read_pictures(const std::vector<TracedUnit>& units) {
  std::vector<DecodedPicture> pictures;
  DecodedPicture announced;  // by the last sequence parameter set
  int64_t period = 0;
  for (const TracedUnit& unit : units) {
    if (unit.has("max_num_ref_frames")) {
      announced.max_references = unit["max_num_ref_frames"];
      announced.max_frame_num = int64_t{16} << unit["log2_max_frame_num_minus4"];
      announced.frame_buffers = unit("max_dec_frame_buffering", 16);
    }
    const bool begins_period = unit.has("initial_cpb_removal_delay");
    if (!unit.has("dpb_output_delay") || (pictures.empty() && !begins_period)) return {};
    DecodedPicture picture = announced;
    // Delays count from the last picture that began a period, even for one that begins the next.
    // With a period at 40, a delay of 12 gives 52, and only then may period move there.
    picture.removal = pictures.empty() ? 0 : period + unit["cpb_removal_delay"];
    picture.output = picture.removal + unit["dpb_output_delay"];
    if (begins_period) period = picture.removal;
    picture.idr = unit.slice("nal_unit_type") == 5;
    // Where nothing is predicted from another picture, none is kept.
    picture.reference = unit.slice("nal_ref_idc") != 0 && announced.max_references > 0;
    picture.field = unit.slice("field_pic_flag") != 0;
    picture.bottom = unit.slice("bottom_field_flag") != 0;
    picture.frame_num = unit.slice("frame_num");
    picture.adaptive_marking = unit.slice("adaptive_ref_pic_marking_mode_flag") != 0;
    picture.unmarked = unit.slice.all("difference_of_pic_nums_minus1");
    pictures.push_back(picture);
  }
  return pictures;
}

int64_t frames_held(const std::vector<DecodedPicture>& pictures) {
  FrameBuffers buffers;
  int64_t most = 0;
  for (const DecodedPicture& picture : pictures) {
    buffers.decode(picture);
    most = std::max(most, buffers.held());
  }
  return most;
}

std::string frame_buffer_fault(const std::vector<TracedUnit>& units) {
  const std::vector<DecodedPicture> pictures = read_pictures(units);
  if (pictures.empty()) return {};
  const int64_t held = frames_held(pictures), announced = pictures[0].frame_buffers;
  if (held <= announced) return {};
  return "a decoder needs " + std::to_string(held) + " frame buffers to keep the output times, not " +
         std::to_string(announced);
}
