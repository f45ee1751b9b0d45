/*
 * Reads the option bits and records that come with a frame, and merges them with the frame, the
 * chapters and the settings into one request for the engine. take() has to run before
 * make_request(), which only reads the options. Between frames, take() clears what belongs to a
 * single frame and leaves the lasting options alone. Records are passed on as pointers, not
 * copied, so the host has to keep them valid while they are in use.
 */
#include "api/frame_options.h"

#include <h264out/encoder_settings.h>

#include <algorithm>

#include "api/chapters.h"
#include "api/option_records.h"
#include "records/source_frame.h"
#include "settings/frame_timing.h"

namespace h264out {
namespace {

// The host may skip numbers of fields. Skips are limited, so that the numbers of all later fields fit into 32
// bits.
constexpr int64_t kMostSkippedFields = 1 << 29;

// Converts a fullness from the host's units to bits. In per cent and in bits, the host counts the free part
// of the buffer.
int32_t fullness_bits(int32_t fullness, const InternalSettings& settings) {
  // The sums below are done in 64 bits, since a product such as 45000 * 8000000 doesn't fit into
  // 32. With these as fullness and HssRate, the default case gives 4000000 bits. In per cent, a
  // fullness of 30 and a size of 1000000 give 700000.
  const int64_t size = settings.CpbSize;
  int64_t bits = 0;
  switch (settings.CpbFullnessUnits) {
    case H264OUT_BUFFER_PERCENT:
      bits = (100 - int64_t{fullness}) * size / 100;
      break;
    case H264OUT_BUFFER_BITS:
      bits = size - fullness;
      break;
    default:
      bits = int64_t{fullness} * settings.HssRate / 90000;
  }
  // Values out of range are moved to the nearest end: 120 per cent would be less than nothing and
  // becomes 0.
  return static_cast<int32_t>(std::clamp<int64_t>(bits, 0, size));
}

// An empty access unit counts as not given, so the frame itself is encoded. A stream piece counts
// even if it is empty.
bool replaces_frame(const ExternalData& data) {
  return data.type == H264OUT_EXTERNAL_STREAM ||
         (data.type == H264OUT_EXTERNAL_ACCESS_UNIT && data.size != 0);
}

// Returns the record that the data leads to through two links, or null.
const ExternalPreviewLink* find_preview_link(const ExternalData& data) {
  const auto* const first = static_cast<const ExternalData*>(data.link);
  const auto* const second = first != nullptr ? static_cast<const ExternalData*>(first->link) : nullptr;
  return second != nullptr ? static_cast<const ExternalPreviewLink*>(second->link) : nullptr;
}

}  // namespace

void FrameOptions::take(uint32_t options, void* const* records) {
  OptionRecords reader(options, records);
  idr_user_data = nullptr;
  user_data = nullptr;
  fullness_target = nullptr;
  external = nullptr;
  const FrameNumberStep* step = nullptr;
  const FramePicStruct* display = nullptr;
  const void* unread = nullptr;

  reader.take(H264OUT_FRAME_SOURCE_PREVIEW, source_preview);
  reader.take(H264OUT_FRAME_RECONSTRUCTED_PREVIEW, recon_preview);
  reader.take(H264OUT_FRAME_IDR_USER_DATA, idr_user_data);
  reader.take(H264OUT_FRAME_USER_DATA, user_data);
  reader.take(H264OUT_FRAME_FULLNESS_TARGET, fullness_target);
  reader.take(H264OUT_FRAME_TIME_STAMP, time_stamp);
  reader.take(H264OUT_FRAME_NUMBER_STEP, step);
  reader.take(H264OUT_FRAME_PIC_STRUCT, display);
  reader.take(H264OUT_FRAME_RESERVED, unread);
  reader.peek(H264OUT_FRAME_EXTERNAL_DATA, external);
  // From here on, a non-null `external` means that its data matters, so later code needs no second
  // check.
  if (external != nullptr && !replaces_frame(*external)) external = nullptr;
  const bool wants_previews =
      reader.has(H264OUT_FRAME_SOURCE_PREVIEW) || reader.has(H264OUT_FRAME_RECONSTRUCTED_PREVIEW);
  // A piece without a link keeps the picture record of an earlier one.
  if (external != nullptr && external->type == H264OUT_EXTERNAL_STREAM && wants_previews)
    if (const ExternalPreviewLink* link = find_preview_link(*external)) decoded_picture = link;
  request_idr = reader.has(H264OUT_FRAME_REQUEST_IDR);

  // Steps add up over the session: 2 and then 4 fields give an offset of 6. The sum is formed in
  // 64 bits and limited before it is narrowed.
  if (step != nullptr)
    number_offset = static_cast<int32_t>(
        std::clamp(int64_t{number_offset} + step->fields, -kMostSkippedFields, kMostSkippedFields));
  const bool known = display != nullptr && display->pic_struct <= kShowFrameThrice;
  pic_struct = known ? static_cast<uint8_t>(display->pic_struct) : uint8_t{kShowFrame};
}

EncodeRequest make_request(const FrameDescriptor& frame, const FrameOptions& options,
                           const ChapterPoint* chapters, const InternalSettings& settings,
                           uint32_t frames_received) {
  EncodeRequest request;
  request.frame.width = frame.plane[0].width;
  request.frame.height = frame.plane[0].height;
  request.frame.fourcc = frame.fourcc;
  for (size_t i = 0; i < request.frame.plane.size(); ++i) {
    // The conversion only reads a source, though its frames have writable planes.
    request.frame.plane[i] = static_cast<uint8_t*>(const_cast<void*>(frame.plane[i].data));
    request.frame.line_size[i] = frame.plane[i].line_size;
  }
  // make_size_even() may have filled in the other planes of a frame that came in one piece. Such a
  // frame no longer counts as single here.
  request.single_plane = frame.plane[1].data == nullptr && frame.plane[2].data == nullptr;

  // Both offsets count fields, and chapters count frames: 10 and 4 fields make 7 frames. A
  // negative offset works as well, because the addition to `frames_received` wraps: -1 and 5 give
  // 4.
  const int32_t offset = (settings.PicNumOffset + options.number_offset) / 2;
  const ChapterPosition chapter = find_chapter(chapters, offset + frames_received, settings.MinIntraPeriod);
  request.chapter_distance = chapter.distance;
  if (chapter.distance == 0) request.type_request = chapter.idr ? kRequestIdr : kRequestIntra;
  // This comes second, so the host's request replaces that of a chapter, but only if no chapter is
  // near. With a MinIntraPeriod of 10 and a chapter 4 frames ahead, the host's request is dropped.
  if (options.request_idr && !chapter.near) request.type_request = kRequestIdrUnlessNear;

  request.pic_struct = options.pic_struct;
  if (options.fullness_target != nullptr)
    request.fullness_target = fullness_bits(options.fullness_target->fullness, settings);
  // Without SEI messages there is nothing to carry user data, so the request keeps its defaults.
  if (settings.sends_sei()) {
    request.idr_user_data = options.idr_user_data;
    request.user_data = options.user_data;
  }
  request.private_data = options.time_stamp;
  request.private_size = options.time_stamp != nullptr ? sizeof(FrameTimeStamp) : 0;
  request.number_offset = options.number_offset;
  request.source_preview = options.source_preview;
  request.recon_preview = options.recon_preview;
  // put_frame() has dealt with stream pieces before this point, so this is an access unit that
  // replaces the frame.
  if (options.external != nullptr) {
    request.given_access_unit = static_cast<const uint8_t*>(options.external->data);
    request.given_size = options.external->size;
  }
  return request;
}

}  // namespace h264out
