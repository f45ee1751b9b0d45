#pragma once

#include <h264out/session.h>

#include <cstdint>

namespace h264out {

// The position of a frame among the host's chapters.
struct ChapterPosition {
  int32_t distance = -1;  // frames until the next announced chapter, 0 at the start of any, -1: none follows
  bool near = false;      // a chapter begins closer than `bound` frames, before or after this one
  bool idr = false;       // this one begins with an IDR picture
};

// Finds the position of frame number `frame`. `chapters` is the host's list, or null.
ChapterPosition find_chapter(const ChapterPoint* chapters, uint32_t frame, int32_t bound);

}  // namespace h264out
