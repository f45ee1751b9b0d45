/*
 * Walks a host's chapter list up to its end marker to find how one frame number lies relative to
 * the chapters.
 */
#include "api/chapters.h"

#include <cstdlib>

namespace h264out {

ChapterPosition find_chapter(const ChapterPoint* chapters, uint32_t frame, int32_t bound) {
  ChapterPosition position;
  if (chapters == nullptr) return position;
  for (const ChapterPoint* chapter = chapters; chapter->frame != H264OUT_CHAPTERS_END; ++chapter) {
    // The unsigned difference wraps, so distances hold across the 32-bit turn: chapter 2 seen from
    // frame 4294967295 gives 3.
    const int32_t distance = static_cast<int32_t>(chapter->frame - frame);
    if (std::abs(int64_t{distance}) < bound) position.near = true;
    if (distance == 0) {
      position.distance = 0;
      position.idr = (chapter->flags & H264OUT_CHAPTER_IDR) != 0;
      return position;
    }
    // Keeping the smallest distance means that the list needs no order.
    const bool next = position.distance < 0 || distance < position.distance;
    if ((chapter->flags & H264OUT_CHAPTER_ANNOUNCE) != 0 && distance > 0 && next)
      position.distance = distance;
  }
  return position;
}

}  // namespace h264out
