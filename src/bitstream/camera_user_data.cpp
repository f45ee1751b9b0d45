/*
 * Fills an area of fixed size at the front of a picture with user data messages.
 * write_fixed_user_data() builds a time code message and a VANC message from the picture's
 * ancillary data, while write_user_data_area() writes the caller's own list of payloads. Both note
 * where the area begins, shorten messages that would run past its end, and pad the remainder, so
 * that the size does not depend on the content.
 */
#include "bitstream/camera_user_data.h"

#include <algorithm>
#include <array>
#include <vector>

#include "bitstream/nal.h"
#include "h264/chroma_format.h"
#include "settings/video_types.h"

namespace h264out {
namespace {

constexpr size_t kSector = 512;

struct FixedUnit {
  size_t area;     // how many bytes the NAL unit takes, with what fills it up
  size_t payload;  // how many bytes its message has
};

bool is_720_lines(const CodingParams& params) {
  return params.luma.aligned_height == 720;
}

// A message of fixed size. What is not set has the value 0xFF.
class FixedMessage {
 public:
  // The size must cover the UUID and the four letters and must not exceed the 5780 bytes of the
  // buffer. The zero that ends the name is not copied.
  FixedMessage(size_t size, const char (&name)[5]) : size_(size) {
    bytes_.fill(0xFF);
    std::copy(std::begin(kCameraUuid), std::end(kCameraUuid), bytes_.begin());
    std::copy_n(name, 4, content());
  }

  // Returns what stands behind the UUID.
  uint8_t* content() { return bytes_.data() + kUuidSize; }
  size_t content_size() const { return size_ - kUuidSize; }
  std::span<const uint8_t> bytes() const { return {bytes_.data(), size_}; }

 private:
  std::array<uint8_t, 5780> bytes_;
  const size_t size_;
};

// Puts one decimal digit in each half of the byte: 59 becomes 0x59. Hundreds are dropped.
uint8_t bcd(int value) {
  return static_cast<uint8_t>(value / 10 % 10 << 4 | value % 10);
}

// Bytes 1, 4 and 7 are not written and keep the 0xFF of the message. Frame 29 with drop_frame set
// gives 0x29 | 0x40 = 0x69.
void put_time_code(uint8_t* group, const EncoderPicture& picture) {
  const TimeCode time = camera_time_code(picture);
  group[0] = kTimeCodeTag;
  group[2] = bcd(time.frames) | (time.drop_frame ? 0x40 : 0);
  group[3] = bcd(time.seconds);
  group[5] = bcd(time.minutes);
  group[6] = bcd(time.hours);
}

void write_time_code(SeiWriter& sei, const EncoderPicture& picture, size_t size) {
  const InternalSettings& settings = picture.params->settings;
  const AncillaryData* ancillary = picture.source->ancillary;
  FixedMessage message(size, "UMID");
  uint8_t* content = message.content();
  // A first byte of 0 means that the source brought no time code, and one is then computed from
  // the picture's position. The binary group below follows the same rule, but falls back to its
  // tag alone.
  if (ancillary && ancillary->time_code[0] != 0)
    std::copy(std::begin(ancillary->time_code), std::end(ancillary->time_code), content + 4);
  else
    put_time_code(content + 4, picture);
  content[12] = kBinaryGroupTag;
  if (ancillary && ancillary->binary_group[0] != 0)
    std::copy(std::begin(ancillary->binary_group), std::end(ancillary->binary_group), content + 12);
  content[20] = 0x60;
  // A class of 0 leaves the byte at 0xFF.
  if (const int mbit_class = video_type_mbit_class(settings.VideoType)) content[23] = mbit_class;
  content[25] = settings.FormatClassCode;
  content[26] = 0x10;
  sei.add(kPayloadUserDataUnregistered, message.bytes());
  sei.close();
}

void write_vanc(SeiWriter& sei, const EncoderPicture& picture, size_t size, size_t end) {
  FixedMessage message(size, "VANC");
  // Data beyond the room behind the four letters is cut off, and shorter data leaves 0xFF at the
  // end. Without ancillary data the message is still written, so the layout stays the same.
  if (const AncillaryData* ancillary = picture.source->ancillary)
    std::copy_n(ancillary->vanc.begin(), std::min(ancillary->vanc.size(), message.content_size() - 4),
                message.content() + 4);
  sei.add(kPayloadUserDataUnregistered, message.bytes().first(sei.fitting_size(message.bytes(), end)));
  sei.close();
}

}  // namespace

size_t user_data_area(const CodingParams& params) {
  return is_720_lines(params) ? 5120 : 9216;
}

TimeCode camera_time_code(const EncoderPicture& picture) {
  const InternalSettings& settings = picture.params->settings;
  const double rate = static_cast<double>(settings.TimeScale) / settings.NumUnitsInTick;
  // Two fields make a frame, so fields 4 and 5 both get the time code of frame 2.
  return frame_to_timecode(picture.presentation_field() / 2, rate, settings.NonStandardRate != 0);
}

void write_fixed_user_data(SeiWriter& sei, const EncoderPicture& picture) {
  const CodingParams& params = *picture.params;
  const bool p2 = video_type_has(params.settings.VideoType, kTypeP2Intra);
  const bool small = !p2 && params.seq.chroma_format_idc == kChroma420;
  const FixedUnit time_code = p2 ? FixedUnit{506, kTimeCodeSize} : FixedUnit{512, kLongTimeCodeSize};
  FixedUnit vanc = {user_data_area(params) - 512, is_720_lines(params) ? 2900u : 5780u};
  // Replaces the size chosen by picture height, so both messages together take 1024 bytes here.
  if (small) vanc = {512, 503};
  // Only the sum of the two areas is used. The VANC message gets whatever the time code leaves
  // free before begin + area, and the padding follows both.
  const size_t begin = sei.out().bytes_written(), area = time_code.area + vanc.area;
  write_time_code(sei, picture, time_code.payload);
  write_vanc(sei, picture, vanc.payload, begin + area);
  pad_to_size(sei.out(), begin, area);
}

// Needs picture.source->user_data to be set. An empty list is allowed and leaves an area of
// padding alone.
void write_user_data_area(SeiWriter& sei, const EncoderPicture& picture) {
  constexpr size_t kDelimiterSize = 6;
  const CodingParams& params = *picture.params;
  BitWriter& out = sei.out();
  // An access unit delimiter in front is part of the area. Parameter sets have an area of their own.
  const size_t begin = out.bytes_written() > kDelimiterSize ? out.bytes_written() : 0;
  const size_t area = user_data_area(params);
  const bool sectors = video_type_has(params.settings.VideoType, kTypeRp2027Intra);
  const auto end_of_sector = [&](size_t at) {
    // Rounds up to whole sectors counted from begin. With begin at 0, 700 becomes 1024, and 1024
    // stays as it is.
    return begin + (at - begin + kSector - 1) / kSector * kSector;
  };

  const UserDataList& items = *picture.source->user_data;
  std::pmr::vector<uint8_t> payload(items.get_allocator());
  for (const UserDataItem& item : items) {
    payload = item.payload;
    // The message has to start with a full UUID, so a shorter payload is extended. If not even the
    // UUID fits in what is left of the area, this item and all later ones are dropped.
    if (payload.size() < kUuidSize) payload.resize(kUuidSize, 0xFF);
    payload.resize(sei.fitting_size(payload, begin + area));
    if (payload.size() < kUuidSize) break;
    if (sectors && !sei.single_messages() && &item == &items.back()) {
      // When messages share a NAL unit, the last payload itself is stretched with 0xFF to the end
      // of its sector. The larger payload can need another byte for its size, so it is then cut
      // back to what fits.
      const size_t end = end_of_sector(sei.end_with(payload));
      payload.resize(payload.size() + end - sei.end_with(payload), 0xFF);
      payload.resize(sei.fitting_size(payload, end));
    }
    sei.add(kPayloadUserDataUnregistered, payload);
    // The sector's end is already a position in the whole writer, so the padding counts from 0 and
    // not from begin.
    if (sectors && sei.single_messages()) pad_to_size(out, 0, end_of_sector(out.bytes_written()));
  }
  sei.close();
  pad_to_size(out, begin, area);
}

}  // namespace h264out
