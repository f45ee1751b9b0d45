#include "settings/frame_buffers.h"

#include <algorithm>
#include <array>
#include <functional>

#include "settings/b_frame_order.h"
#include "settings/frame_timing.h"

namespace h264out {
namespace {

// Whether the stream will have output times. At a constant rate it will, even if clamping has not yet
// switched on the buffer model.
bool have_output_times(const InternalSettings& settings) {
  const int32_t mode = settings.RCMode;
  return mode == kConstantRate || ((mode == kVariableRate || mode == kQuantiserRatio) && settings.uses_hrd());
}

// A decoder that is fed with groups of pictures and counts the frames that it holds. Times are in field
// periods.
class OutputModel {
 public:
  OutputModel(const InternalSettings& settings, int32_t references)
      : settings_(settings), references_(references), delay_(initial_output_delay(settings)) {}

  int32_t most_frames() const { return most_frames_; }

  // Feeds an anchor and then the B frames that are displayed before it.
  void add_group(size_t b_frames) {
    std::array<Shown, kMostBFrames + 1> shown;
    for (size_t i = 0; i <= b_frames; ++i) {
      shown[i] = {next_shown_,
                  static_cast<int32_t>(field_count_of(pic_struct_of_frame(settings_, frames_++, 0)))};
      next_shown_ += shown[i].duration;
    }
    add(shown[b_frames], true);
    for (size_t i = 0; i < b_frames; ++i) {
      const BFramePlace place = settings_.BFramesReference != 0 ? b_frame_order(settings_, b_frames)[i]
                                                                : BFramePlace{static_cast<uint8_t>(i), 0};
      add(shown[place.position], place.level > 0);
    }
  }

 private:
  struct Shown {
    int32_t time, duration;
  };
  struct Held {
    int32_t last_output;
    bool reference;
  };

  void add(const Shown& frame, bool reference) {
    const int32_t now = next_decoded_;
    next_decoded_ += frame.duration;
    if (reference) slide_window();
    const auto end = std::remove_if(held_.begin(), held_.begin() + count_, [&](const Held& held) {
      return !held.reference && held.last_output <= now;
    });
    count_ = static_cast<int32_t>(end - held_.begin());

    const int32_t output = std::max(frame.time + delay_, now);
    if (!reference && output == now) return;
    const bool fields = settings_.InterlaceMode == kFieldCoding;
    held_[static_cast<size_t>(count_++)] = {output + (fields ? frame.duration / 2 : 0), reference};
    most_frames_ = std::max(most_frames_, count_);
  }

  // Makes room for one more reference (8.2.5.3).
  void slide_window() {
    const auto end = held_.begin() + count_;
    if (std::count_if(held_.begin(), end, std::mem_fn(&Held::reference)) < references_) return;
    const auto oldest = std::find_if(held_.begin(), end, std::mem_fn(&Held::reference));
    if (oldest != end) oldest->reference = false;
  }

  const InternalSettings& settings_;
  const int32_t references_, delay_;
  int32_t frames_ = 0, next_shown_ = 0, next_decoded_ = 0;
  std::array<Held, 64> held_;  // 16 references, and the frames of the longest delay
  int32_t count_ = 0, most_frames_ = 0;
};

}  // namespace

int32_t needed_frame_buffers(const InternalSettings& settings, int32_t references) {
  if (settings.BFramesCount <= 0 || references <= 0 || !have_output_times(settings)) return references;
  // Groups may end early, and any length may follow on any other.
  OutputModel model(settings, references);
  const auto longest = static_cast<size_t>(std::min(settings.BFramesCount, kMostBFrames));
  for (size_t before = 0; before <= longest; ++before)
    for (size_t behind = 0; behind <= longest; ++behind) {
      model.add_group(before);
      model.add_group(behind);
    }
  return std::max(references, model.most_frames());
}

}  // namespace h264out
