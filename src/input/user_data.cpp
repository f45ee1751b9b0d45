/*
 * Copies the user data that a host attaches to a frame, and later picks the time code, binary
 * group and VANC packet out of such a copy. The first step drops malformed items, so the second
 * relies on the lengths checked there. Both steps take their memory from the list's own resource,
 * and report a shortage through the host's callbacks instead of throwing.
 */
#include "input/user_data.h"

#include <algorithm>
#include <cstdint>
#include <span>
#include <string_view>

namespace h264out {
namespace {

constexpr size_t kMaxVancSize = 5760;

// One bad item can cause several messages. Null data with size 0, for instance, reports the
// pointer, the size and the skipping, but not the missing UUID. The address only labels the item
// in the messages and is cut to the width of unsigned.
bool is_valid(const HostUserDataItem& item, const HostCallbacks& host) {
  const auto address = static_cast<unsigned>(reinterpret_cast<uintptr_t>(&item));
  const bool known = item.type == H264OUT_USER_DATA_REGISTERED || item.type == H264OUT_USER_DATA_UNREGISTERED;
  const bool has_uuid = item.type != H264OUT_USER_DATA_UNREGISTERED || item.size >= kUuidSize;
  if (item.data && item.size > 0 && known && has_uuid) return true;

  if (!item.data) host.err_printf("H.264/AVC Error: invalid user data 0x%x with NULL pointer", address);
  if (item.size == 0) host.err_printf("H.264/AVC Error: invalid user data 0x%x with 0 size", address);
  if (!known)
    host.err_printf("H.264/AVC Error: invalid user data 0x%x with incorrect type %d", address, item.type);
  if (!has_uuid && item.size > 0)
    host.err_printf(
        "H.264/AVC Error: invalid unregistered user data 0x%x with payload size less than minimum required "
        "16 bytes",
        address);
  host.err_printf("H.264/AVC Error: invalid user data 0x%x was skipped", address);
  return false;
}

// The size is compared first, because subspan() must not reach past the end: four letters at
// position 5 need at least 9 bytes.
bool has_text(std::span<const uint8_t> payload, size_t position, std::string_view text) {
  return payload.size() >= position + text.size() &&
         std::ranges::equal(payload.subspan(position, text.size()), text);
}

// Reads up to payload[12], while the tags matched by the caller prove only 9 bytes. The rest
// follows from is_valid(), which lets unregistered items into the list only from kUuidSize bytes
// on.
void fill_group(uint8_t group[8], uint8_t tag, std::span<const uint8_t> payload) {
  const uint8_t bytes[8] = {tag, 0xFF, payload[9], payload[10], 0xFF, payload[11], payload[12], 0xFF};
  std::ranges::copy(bytes, group);
}

}  // namespace

void copy_user_data(const HostUserDataItem* items, UserDataList& list, const HostCallbacks& host) try {
  list.clear();
  for (const HostUserDataItem* item = items; item; item = item->next) {
    if (!is_valid(*item, host)) continue;
    UserDataItem copy(list.get_allocator().resource());
    copy.kind = item->type;
    const auto* data = static_cast<const uint8_t*>(item->data);
    copy.payload.assign(data, data + item->size);
    list.push_back(std::move(copy));
  }
} catch (const std::bad_alloc&) {
  host.err_printf(
      "H.264/AVC Error: Unable to allocate memory buffer for user data copy due to lack of free memory");
}

bool parse_ancillary(const UserDataList& list, AncillaryData& found, const HostCallbacks& host) try {
  found = AncillaryData(list.get_allocator().resource());
  bool any = false;
  for (const UserDataItem& item : list) {
    const std::span<const uint8_t> payload = item.payload;
    if (item.kind != H264OUT_USER_DATA_UNREGISTERED) continue;
    if (has_text(payload, 0, "UMID") && has_text(payload, 5, "TIME")) {
      fill_group(found.time_code, kTimeCodeTag, payload);
    } else if (has_text(payload, 0, "UMID") && has_text(payload, 5, "BINA")) {
      fill_group(found.binary_group, kBinaryGroupTag, payload);
    } else if (has_text(payload, 0, "VANC")) {
      if (payload.size() - 4 > kMaxVancSize)
        host.wrn_printf(
            "H.264/AVC Warning: User data packet size exceeds the maximum capacity for SEI message type-2 "
            "for Panasonic presets, data will be cropped");
      // A payload of 6000 bytes has 5996 after its tag, of which 5760 are kept. The subtraction
      // cannot wrap, as the tag has matched. If there are several packets, the last one wins.
      const auto packet = payload.subspan(4, std::min(payload.size() - 4, kMaxVancSize));
      found.vanc.assign(packet.begin(), packet.end());
    } else {
      continue;
    }
    any = true;
  }
  return any;
} catch (const std::bad_alloc&) {
  host.err_printf(
      "H.264/AVC Error: Unable to allocate memory buffer for VANC packets copy due to lack of free memory");
  // A packet was there, though it could not be copied. Groups found before it stay valid.
  return true;
}

}  // namespace h264out
