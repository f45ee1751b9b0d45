// The reference pictures of a decoder that follows a stream's slice headers: clauses 8.2.4.2 and 8.2.5.
#pragma once

#include <algorithm>
#include <cstdint>
#include <utility>
#include <vector>

#include "records/picture.h"

namespace h264out::test {

// Models the short-term references of a decoder, so that an encoder's choices can be compared with
// what a stream implies. For each picture in decoding order, initial_lists(), has() and confuses()
// describe the state before it, and store() then applies its marking and adds it. Frame numbers
// are kept whole and are reduced to the slice header's range just in confuses().
class DecoderReferences {
 public:
  explicit DecoderReferences(const SeqParams& seq)
      : max_frames_(std::max(seq.max_num_ref_frames, 1)),
        max_frame_num_(16u << seq.log2_max_frame_num_minus4) {}

  // A frame (parity -1) or one of its fields, by frame_num.
  struct Entry {
    uint32_t frame_num;
    int parity;
    friend bool operator==(const Entry&, const Entry&) = default;
  };
  using List = std::vector<Entry>;

  std::pair<List, List> initial_lists(const EncoderPicture& picture) const {
    std::vector<Frame> before, behind;
    const bool is_p = picture.type == kPictureP;
    for (const Frame& frame : frames_) {
      if (!picture.is_field() && !(frame.marked[0] && frame.marked[1])) continue;
      // The first field of a frame can be a reference for its second, so for fields an equal order
      // count also goes into the first group.
      const bool earlier =
          is_p || (picture.is_field() ? frame.poc() <= picture.poc : frame.poc() < picture.poc);
      (earlier ? before : behind).push_back(frame);
    }
    std::ranges::sort(before, std::greater(),
                      [is_p](const Frame& f) { return is_p ? static_cast<int64_t>(f.frame_num) : f.poc(); });
    std::ranges::sort(behind, std::less(), &Frame::poc);
    List lists[2];
    for (int l = 0; l < (is_p ? 1 : 2); ++l) {
      // Both groups are sorted with the nearest frame first. With references at 0, 4 and 8 and a
      // picture at 6, the first list is 4 0 8 and the second 8 4 0.
      std::vector<Frame> ordered = l == 0 ? before : behind;
      const std::vector<Frame>& rest = l == 0 ? behind : before;
      ordered.insert(ordered.end(), rest.begin(), rest.end());
      lists[l] = picture.is_field() ? fields_of(ordered, picture.is_bottom()) : frames_of(ordered);
    }
    // Happens when all references lie on one side. For P pictures the second list is empty and
    // stays so.
    if (lists[1].size() > 1 && lists[0] == lists[1]) std::swap(lists[1][0], lists[1][1]);
    return {lists[0], lists[1]};
  }

  bool has(const Entry& entry) const {
    return std::ranges::any_of(frames_, [&](const Frame& f) {
      return f.frame_num == entry.frame_num &&
             (entry.parity < 0 ? f.marked[0] && f.marked[1] : f.marked[entry.parity]);
    });
  }

  // Whether a reference has the frame_num of a new frame, as far as a slice header holds it (7.4.3).
  bool confuses(const EncoderPicture& picture) const {
    // With a range of 16, frames 3 and 19 look the same in a slice header.
    return picture.is_first() && !picture.is(kPicIdr) && std::ranges::any_of(frames_, [&](const Frame& f) {
             return (picture.frame_num - f.frame_num) % max_frame_num_ == 0;
           });
  }

  // Stores a decoded picture. Returns false if more frames are left than the stream allows.
  bool store(const EncoderPicture& picture) {
    if (!picture.is(kPicReference)) return true;
    if (picture.is(kPicIdr)) frames_.clear();
    const bool second_field = picture.is_field() && !picture.is(kPicFirstField);
    // Explicit marking replaces the sliding window, which drops the lowest frame number when a new
    // frame finds the store full. A second field needs no place of its own.
    if (picture.adaptive_marking)
      control(picture);
    else if (!second_field && frames_.size() == max_frames_)
      frames_.erase(std::ranges::min_element(frames_, std::less(), &Frame::frame_num));
    if (!second_field) frames_.push_back({picture.frame_num, {}, {}});
    // A second field joins the entry of its first field, which must therefore be the last one
    // stored.
    Frame& frame = frames_.back();
    for (int parity = 0; parity < 2; ++parity) {
      if (picture.is_field() && parity != picture.is_bottom()) continue;
      frame.marked[parity] = true;
      frame.order_count[parity] = picture.is_field() ? picture.poc : picture.poc + parity;
    }
    return frames_.size() <= max_frames_;
  }

 private:
  struct Frame {
    uint32_t frame_num;
    bool marked[2];
    int32_t order_count[2];
    int64_t poc() const {
      return !marked[0]   ? order_count[1]
             : !marked[1] ? order_count[0]
                          : std::min(order_count[0], order_count[1]);
    }
  };

  static List frames_of(const std::vector<Frame>& frames) {
    List list;
    for (const Frame& frame : frames) list.push_back({frame.frame_num, -1});
    return list;
  }
  // The fields of these frames in the order of an initial list (8.2.4.2.5).
  static List fields_of(const std::vector<Frame>& frames, int parity) {
    List list;
    size_t next[2] = {0, 0};
    // Takes the next marked field of one parity and skips frames that lack it. The parities
    // alternate until one runs out, then the rest of the other follows: from A with both fields, B
    // with a bottom field and C with both, a top field gets A top, A bottom, C top, B bottom, C
    // bottom.
    const auto take = [&](int p) {
      while (next[p] < frames.size() && !frames[next[p]].marked[p]) ++next[p];
      if (next[p] == frames.size()) return false;
      list.push_back({frames[next[p]++].frame_num, p});
      return true;
    };
    while (take(parity)) parity = 1 - parity;
    while (take(1 - parity)) continue;
    return list;
  }

  // Carries out the marking operations of a picture (8.2.5.4.1).
  void control(const EncoderPicture& picture) {
    const int64_t current = picture.is_field() ? 2 * picture.frame_num + 1 : picture.frame_num;
    for (const RefMarking& marking : picture.marking) {
      if (marking.operation == kEndOfMarking) break;
      const int64_t number = current - marking.value - 1;
      for (Frame& frame : frames_)
        for (int parity = 0; parity < 2; ++parity) {
          // Fields of the current parity have odd numbers, the others even ones. For a field of
          // frame 5, current is 11; a value of 2 gives 8, the opposite field of frame 4.
          const int64_t of_field = 2 * frame.frame_num + (parity == picture.is_bottom());
          if (number == (picture.is_field() ? of_field : frame.frame_num)) frame.marked[parity] = false;
        }
    }
    std::erase_if(frames_, [](const Frame& f) { return !f.marked[0] && !f.marked[1]; });
  }

  const size_t max_frames_;
  const uint32_t max_frame_num_;
  std::vector<Frame> frames_;  // in decoding order
};

}  // namespace h264out::test
