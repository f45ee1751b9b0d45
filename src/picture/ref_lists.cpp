/*
 * Builds the reference lists of P and B pictures in two ways: as a decoder derives them, and as
 * the encoder prefers them. Both start from the frames whose idr_pic_id matches the picture's,
 * then filter and sort them by order count or frame number. For B pictures, past and future
 * references are joined, in opposite order for the two lists. Field pictures take fields of both
 * parities in turn, beginning with their own. The results hold pointers to the caller's pictures,
 * not copies.
 */
#include "picture/ref_lists.h"

#include <algorithm>
#include <functional>

namespace h264out {
namespace {

bool newer(const DpbPicture* a, const DpbPicture* b) {
  return a->frame_num > b->frame_num;
}
bool shown_later(const DpbPicture* a, const DpbPicture* b) {
  return a->poc > b->poc;
}
bool shown_earlier(const DpbPicture* a, const DpbPicture* b) {
  return a->poc < b->poc;
}

bool is_b(const DpbPicture* picture) {
  return picture->type == kPictureB || picture->type == kPictureBRef;
}

template <class Condition, class Order>
RefList selected(std::span<DpbPicture* const> from, Condition condition, Order order,
                 std::pmr::memory_resource* memory) {
  RefList result(memory);
  std::copy_if(from.begin(), from.end(), std::back_inserter(result), condition);
  std::stable_sort(result.begin(), result.end(), order);
  return result;
}

void append(RefList& list, const RefList& more) {
  list.insert(list.end(), more.begin(), more.end());
}

// Takes fields from two lists in turn, beginning with the first list, and then the rest of the longer one.
RefList alternated(const RefList& same_parity, const RefList& opposite_parity) {
  RefList result(same_parity.get_allocator());
  const size_t pairs = std::min(same_parity.size(), opposite_parity.size());
  // With one and three fields the result is s0, o0, o1, o2. For equal sizes `longer` is the second
  // list, of which nothing is left to append.
  const RefList& longer = same_parity.size() > pairs ? same_parity : opposite_parity;
  for (size_t i = 0; i < pairs; ++i) {
    result.push_back(same_parity[i]);
    result.push_back(opposite_parity[i]);
  }
  result.insert(result.end(), longer.begin() + static_cast<ptrdiff_t>(pairs), longer.end());
  return result;
}

// Returns the fields of these frames that are still used for reference, with alternating parity.
RefList fields_of(const RefList& frames, bool bottom_first) {
  RefList parity[2] = {RefList(frames.get_allocator()), RefList(frames.get_allocator())};
  for (const DpbPicture* frame : frames)
    for (int p = 0; p < 2; ++p)
      if (frame->fields[p]->held) parity[p].push_back(frame->fields[p]);
  return alternated(parity[bottom_first], parity[!bottom_first]);
}

// Gives list 1 another first entry when both lists came out alike, as they do if all references
// lie on one side: twice {8, 4} becomes {8, 4} and {4, 8}.
void exchange_if_equal(RefList lists[2]) {
  if (lists[1].size() > 1 && lists[0] == lists[1]) std::swap(lists[1][0], lists[1][1]);
}

// Removes references that are shown before the newest I picture in the list. If even the first entry is one
// of them, only the second one stays: the I picture is then the other field of the same frame.
void cut_behind_intra(RefList& list) {
  int32_t intra_poc = INT32_MIN;
  for (const DpbPicture* picture : list)
    if (picture->type == kPictureI) intra_poc = std::max(intra_poc, picture->poc & ~1);
  const auto end =
      std::find_if(list.begin(), list.end(), [&](const DpbPicture* p) { return p->poc < intra_poc; });
  if (end == list.begin() && list.size() > 1) std::rotate(list.begin(), list.begin() + 1, list.end());
  list.resize(std::min(list.size(), std::max<size_t>(1, static_cast<size_t>(end - list.begin()))));
}

RefListPair chosen_for_frame(const EncoderPicture& picture, std::span<DpbPicture* const> frames,
                             std::pmr::memory_resource* memory) {
  const InternalSettings& settings = picture.params->settings;
  RefListPair result(memory);
  const bool is_p = picture.type == kPictureP;
  RefList past = selected(
      frames,
      [&](const DpbPicture* p) { return p->poc <= picture.poc && !(is_p && p->type == kPictureBRef); },
      shown_later, memory);
  if (settings.IsolatedGops != 0 && !past.empty()) cut_behind_intra(past);
  if (!is_p && settings.ConstrainedME == 0) {
    // Keeps reference B pictures only in front of the nearest picture of another type. Past order
    // counts 12 (B), 8 (P), 6 (B) and 4 (P) become 12, 8, 4, and `pruned` is set. If all are B
    // pictures, nothing is removed.
    const auto anchor = std::find_if_not(past.begin(), past.end(), is_b);
    if (anchor != past.end()) {
      const auto end = std::remove_if(anchor + 1, past.end(), is_b);
      result.pruned = end != past.end();
      past.erase(end, past.end());
    }
  }
  result.past = static_cast<int>(past.size());
  result.list[0] = past;
  if (is_p) return result;

  const RefList future = selected(
      frames, [&](const DpbPicture* p) { return p->poc > picture.poc; }, shown_earlier, memory);
  result.future = static_cast<int>(future.size());
  result.list[1] = future;
  append(result.list[1], past);
  append(result.list[0], future);
  exchange_if_equal(result.list);
  // Only list 1 has the pictures that are shown later, unless there are no others.
  if (picture.poc >= 1 && !past.empty()) result.list[0].resize(past.size());
  return result;
}

RefListPair chosen_for_field(const EncoderPicture& picture, std::span<DpbPicture* const> frames,
                             std::pmr::memory_resource* memory) {
  const InternalSettings& settings = picture.params->settings;
  RefListPair result(memory);
  const bool is_p = picture.type == kPictureP;
  RefList lists[2][2] = {{RefList(memory), RefList(memory)}, {RefList(memory), RefList(memory)}};
  for (int parity = 0; parity < 2; ++parity) {
    RefList fields(memory);
    for (const DpbPicture* frame : frames)
      if (frame->fields[parity]->held) fields.push_back(frame->fields[parity]);
    // P fields are selected by frame number but still sorted by order count. B fields are selected
    // by order count, and equality is allowed.
    const RefList past = selected(
        fields,
        [&](const DpbPicture* p) {
          if (!is_p) return p->poc <= picture.poc;
          return p->frame_num <= picture.frame_num &&
                 !(settings.ConstrainedME != 0 && p->type == kPictureBRef);
        },
        shown_later, memory);
    result.past += static_cast<int>(past.size());
    lists[0][parity] = past;
    if (is_p) continue;
    const RefList future = selected(
        fields, [&](const DpbPicture* p) { return p->poc > picture.poc; }, shown_earlier, memory);
    result.future += static_cast<int>(future.size());
    append(lists[0][parity], future);
    lists[1][parity] = future;
    append(lists[1][parity], past);
  }
  const bool bottom = picture.is_bottom();
  for (int l = 0; l < (is_p ? 1 : 2); ++l) result.list[l] = alternated(lists[l][bottom], lists[l][!bottom]);
  if (!is_p) exchange_if_equal(result.list);

  const bool limited = settings.IsolatedGops != 0 || !picture.is(kPicFirstField);
  if (!result.list[0].empty() && (is_p ? limited : settings.IsolatedGops != 0)) {
    cut_behind_intra(result.list[0]);
    RefList& list1 = result.list[1];
    // List 1 must not reach further than list 0 now does: if list 0 ends with 8, {12, 8, 4}
    // becomes {12, 8}. For P fields list 1 is empty, so nothing happens.
    const auto last = std::find(list1.begin(), list1.end(), result.list[0].back());
    if (last != list1.end()) list1.erase(last + 1, list1.end());
  }
  // The minimum is needed because the cut may have left fewer entries than `past` counts, and
  // resizing upwards would add null pointers.
  if (!is_p && picture.poc >= 1 && result.past > 0)
    result.list[0].resize(std::min(result.list[0].size(), static_cast<size_t>(result.past)));
  return result;
}

RefList of_this_period(const EncoderPicture& picture, std::span<DpbPicture* const> references,
                       std::pmr::memory_resource* memory) {
  RefList result(memory);
  for (DpbPicture* frame : references)
    if (frame->idr_pic_id == picture.idr_pic_id) result.push_back(frame);
  return result;
}

}  // namespace

RefListPair initial_ref_lists(const EncoderPicture& picture, std::span<DpbPicture* const> references,
                              std::pmr::memory_resource* memory) {
  const RefList frames = of_this_period(picture, references, memory);
  RefListPair result(memory);
  const auto all = [](const DpbPicture*) { return true; };
  if (picture.type == kPictureP) {
    result.list[0] = selected(frames, all, newer, memory);
  } else {
    // A field may refer to the other field of its frame, which has the smaller order count.
    const auto past = [&](const DpbPicture* p) { return p->poc <= picture.poc; };
    result.list[0] = selected(frames, past, shown_later, memory);
    result.list[1] = selected(frames, std::not_fn(past), shown_earlier, memory);
    // The copy is needed because list 0 grows on the next line; without it, list 1 would get its
    // future frames twice.
    const RefList list0 = result.list[0];
    append(result.list[0], result.list[1]);
    append(result.list[1], list0);
  }
  // Frames are sorted first and split into fields afterwards. The lists are compared only then,
  // since exchanging frames before would alter the alternation.
  if (picture.is_field())
    for (RefList& list : result.list) list = fields_of(list, picture.is_bottom());
  if (picture.type != kPictureP) exchange_if_equal(result.list);
  return result;
}

RefListPair chosen_ref_lists(const EncoderPicture& picture, std::span<DpbPicture* const> references,
                             std::pmr::memory_resource* memory) {
  const RefList frames = of_this_period(picture, references, memory);
  return picture.is_field() ? chosen_for_field(picture, frames, memory)
                            : chosen_for_frame(picture, frames, memory);
}

}  // namespace h264out
