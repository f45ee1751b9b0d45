#include "engine/given_access_unit.h"

#include <algorithm>
#include <bit>
#include <cstring>
#include <utility>
#include <vector>

#include "bitstream/bit_edit.h"
#include "bitstream/camera_user_data.h"
#include "bitstream/nal.h"
#include "bitstream/parameter_sets.h"
#include "bitstream/timecode.h"
#include "engine/given_unit_headers.h"
#include "settings/video_types.h"

namespace h264out {
namespace {

// A NAL unit with its start code and the zeros behind it.
struct Unit {
  std::span<const uint8_t> bytes;  // from the start code to the next one
  size_t header;                   // offset of the NAL unit header

  uint8_t type() const { return bytes[header] & 31; }
  bool is_slice() const { return type() == kNalIdrSlice; }
};

// Takes the next unit from the data; false when there is none.
bool next_unit(std::span<const uint8_t>& data, Unit& unit) {
  const auto start_code = [&](size_t from) {
    for (size_t i = from; i + 3 < data.size(); ++i)
      if (data[i] == 0 && data[i + 1] == 0 && data[i + 2] == 1) return i;
    return data.size();
  };
  const size_t begin = start_code(0);
  if (begin == data.size()) return false;
  size_t end = start_code(begin + 3);
  // The zero of a long start code belongs to the unit that it begins.
  if (end < data.size() && data[end - 1] == 0) --end;
  unit = {data.first(end), begin + 3};
  data = data.subspan(end);
  return true;
}

// Returns true if the data begins with a start code of four bytes and, where an access unit delimiter comes
// first, the NAL unit behind that does so, too.
bool begins_as_expected(std::span<const uint8_t> data) {
  constexpr uint8_t kStartCode[] = {0, 0, 0, 1};
  constexpr size_t kDelimiterSize = sizeof(kStartCode) + 2;
  const auto has_start_code = [&](size_t at) {
    return data.size() > at + sizeof(kStartCode) && std::equal(std::begin(kStartCode), std::end(kStartCode),
                                                               data.begin() + static_cast<ptrdiff_t>(at));
  };
  if (!has_start_code(0)) return false;
  return (data[sizeof(kStartCode)] & 31) != kNalAccessUnitDelimiter || has_start_code(kDelimiterSize);
}

// The SEI message that carries the format's time code: user data of one of the sizes that the formats use,
// which begins with their UUID and a name.
constexpr char kName[4] = {'U', 'M', 'I', 'D'};
// The items stand behind the NAL header, the payload type, a size of two bytes, the UUID and the name.
constexpr size_t kItems = 4 + sizeof(kCameraUuid) + sizeof(kName);
constexpr size_t kItemSize = 8;

bool has_time_code(const Unit& unit) {
  const auto message = unit.bytes.subspan(unit.header);
  return message.size() >= kTimeCodeSize && message[1] == 5 && message[2] == 255 &&
         (message[3] == kTimeCodeSize - 255 || message[3] == kLongTimeCodeSize - 255) &&
         std::equal(std::begin(kCameraUuid), std::end(kCameraUuid), message.begin() + 4) &&
         std::equal(std::begin(kName), std::end(kName), message.begin() + 4 + sizeof(kCameraUuid));
}

// Returns the idr_pic_id for a given picture, since consecutive IDR pictures need different ones (7.4.3). The
// id must keep its length in the slice header. If that of the picture's place in the stream has another
// length, the result is odd at every other IDR picture. Only 0 can't be replaced, since no other id has a
// single bit.
uint32_t idr_pic_id_of_same_length(uint32_t given, const EncoderPicture& picture) {
  const uint32_t wanted = picture.idr_pic_id;
  if (given == 0) return 0;
  if (std::bit_width(given + 1) == std::bit_width(wanted + 1)) return wanted;
  // Where the ids run 3, 4, 5, 3, every picture is an IDR picture.
  const bool cyclic = video_type_has(picture.params->settings.VideoType, kTypeCyclicIdrPicId);
  const uint32_t number = cyclic ? picture.coding_number / 2 : wanted;
  return (((given + 1) & ~1u) | ((number + 1) & 1)) - 1;
}

void set_idr_pic_id(std::span<uint8_t> slice, const EncoderPicture& picture) {
  const SeqParams& seq = picture.params->seq;
  BitReader reader(slice);
  reader.read_ue();  // first_mb_in_slice
  reader.read_ue();  // slice_type
  reader.read_ue();  // pic_parameter_set_id
  reader.skip(seq.log2_max_frame_num_minus4 + 4);
  if (!seq.frame_mbs_only_flag && reader.read(1) != 0) reader.skip(1);
  const size_t position = reader.position();
  const uint32_t given = reader.read_ue();
  const auto length = static_cast<int>(reader.position() - position);
  const auto header = slice.first(std::min(reader.position() / 8 + 3, slice.size()));
  // Emulation prevention would move the fields, and a new number must not need any.
  if (reader.ended() || count_emulation_bytes(header) > 0) return;
  overwrite_bits(slice, position, idr_pic_id_of_same_length(given, picture) + 1, length);
  if (count_emulation_bytes(header) > 0) overwrite_bits(slice, position, given + 1, length);
}

bool is_25_hz_family(double rate) {
  return rate == 25 || rate == 50 || rate == 100;
}

// Returns `value` as two binary-coded decimals, with the bits of `old` that `flags` selects.
uint8_t with_decimal(uint8_t old, int32_t value, uint8_t flags) {
  return static_cast<uint8_t>((old & flags) | (value / 10 << 4 | value % 10));
}

void set_time_code(std::span<uint8_t> message, const EncoderPicture& picture) {
  const InternalSettings& settings = picture.params->settings;
  const double rate = static_cast<double>(settings.TimeScale) / settings.NumUnitsInTick;
  const TimeCode time = camera_time_code(picture);
  uint8_t* item = message.data() + kItems - 1;
  if (item[0] != kTimeCodeTag) return;
  item[2] = with_decimal(item[2], time.frames, 0xC0);
  item[3] = with_decimal(item[3], time.seconds, 0x80);
  // With 25 frames a second, the flags beside minutes and hours have other places than with 30 (SMPTE ST
  // 12-1).
  const uint8_t minutes = item[5], hours = item[6];
  if (is_25_hz_family(rate)) {
    item[5] = static_cast<uint8_t>(with_decimal(0, time.minutes, 0) | (minutes & 0x40) << 1);
    item[6] = with_decimal(hours, time.hours, 0xC0);
  } else {
    item[5] = with_decimal(minutes, time.minutes, 0x80);
    item[6] =
        static_cast<uint8_t>(with_decimal(0, time.hours, 0) | (hours & 0x40) << 1 | (hours & 0x80) >> 1);
  }
  // Further items of the message that would contradict the new time are blanked.
  for (int i = 1; i <= 6; ++i) {
    uint8_t* other = item + i * kItemSize;
    if (other[0] == kBinaryGroupTag || (other[0] >= 98 && other[0] <= 100))
      std::memset(other, 0xFF, kItemSize - 1);
  }
}

// Returns true for formats in which every given access unit carries parameter sets, not only the first one.
bool units_carry_parameter_sets(const InternalSettings& settings) {
  return video_type_has(settings.VideoType, kTypeXavcIntraCbg) ||
         video_type_has(settings.VideoType, kTypeXavcIntraVbr) ||
         (video_type_has(settings.VideoType, kTypeRp2027Intra) && settings.WriteSPS != 0 &&
          settings.WritePPS != kPpsWithIdr);
}

// Returns true if the encoder's own pictures carry parameter sets, too. The sets of a given access unit then
// hold for nothing but itself.
bool all_pictures_carry_parameter_sets(const InternalSettings& settings) {
  return units_carry_parameter_sets(settings) && settings.sends_parameter_sets() && settings.WriteSPS != 0 &&
         settings.WritePPS != kPpsWithIdr;
}

// Writes the stream's parameter sets, each in an area of fixed size as the formats have them. Returns where
// the picture parameter set begins.
size_t write_parameter_sets(const EncoderPicture& picture, BitWriter& out, size_t begin,
                            std::pmr::memory_resource* memory) {
  constexpr size_t kArea = 256;
  const bool start_code = picture.params->settings.AnnexB != 0;
  BitWriter scratch(memory);
  write_sps(scratch, out, picture.params->seq, start_code);
  pad_to_size(out, begin, kArea);
  const size_t second = out.bytes_written();
  write_pps(scratch, out, picture.params->seq, *picture.pps, start_code);
  pad_to_size(out, second, kArea);
  write_filler_unit(out, 6, start_code);
  return second;
}

// Returns the NAL units of a picture. Where fields are coded, the host gives both of them together: the
// second begins with the first other NAL unit behind the slices of the first.
std::span<const uint8_t> part_of(const EncoderPicture& picture) {
  std::span<const uint8_t> data = picture.source->given_access_unit, rest = data;
  if (!picture.is_field()) return data;
  Unit unit;
  bool slices = false;
  size_t end = 0;
  while (next_unit(rest, unit)) {
    if (slices && !unit.is_slice()) break;
    slices |= unit.is_slice();
    end += unit.bytes.size();
  }
  return picture.is(kPicFirstField) ? data.first(end) : data.subspan(end);
}

// Returns true for NAL units that may follow the slices without belonging to the picture: the end of a
// sequence or stream, and filler data.
bool may_end_access_unit(const Unit& unit) {
  return unit.type() >= kNalEndOfSequence && unit.type() <= kNalFiller;
}

}  // namespace

const char* find_unusable(std::span<const uint8_t> data, const CodingParams& params,
                          std::pmr::memory_resource* memory) {
  // The decoded picture buffer does not hold a picture that was coded elsewhere, so later ones could not
  // refer to it.
  if (!video_type_has(params.settings.VideoType, kTypeAllIntra))
    return "the video type of this stream takes none";
  if (!begins_as_expected(data)) return "it doesn't begin with a start code of four bytes";
  GivenUnitHeaders headers(params, all_pictures_carry_parameter_sets(params.settings), memory);
  const int expected = params.seq.field_pic_coding ? 2 : 1;
  int pictures = 0, messages = 0;
  bool first = true, in_slices = false, has_sps = false, has_pps = false;
  Unit unit;
  while (next_unit(data, unit)) {
    if (unit.header >= unit.bytes.size()) return "a NAL unit is empty";
    has_sps |= unit.type() == kNalSps;
    has_pps |= unit.type() == kNalPps;
    if (unit.is_slice()) {
      pictures += !in_slices;
    } else if (unit.type() == kNalSei) {
      messages = in_slices ? 1 : messages + 1;
      if (messages == 1 && !has_time_code(unit)) return "its first SEI message is not that of the time code";
    } else if (unit.type() == kNalAccessUnitDelimiter) {
      if (!first && !(in_slices && pictures < expected)) return "it has more than one access unit delimiter";
      messages = 0;
    } else if (unit.type() == kNalSlice) {
      return "not all of its slices are those of an IDR picture";
    } else if (in_slices && !may_end_access_unit(unit)) {
      return "other NAL units follow its slices";
    }
    if (const char* reason = headers.take(unit.bytes.subspan(unit.header))) return reason;
    in_slices = unit.is_slice();
    first = false;
  }
  if (has_sps && !has_pps) return "it has no picture parameter set beside that of the sequence";
  if (pictures == expected) return nullptr;
  return expected == 2 ? "it doesn't hold two fields" : "it doesn't hold one picture";
}

PictureHeaders write_given_access_unit(const EncoderPicture& picture, BitWriter& out,
                                       std::pmr::memory_resource* memory) {
  const bool needs_sets =
      picture.is(kPicNewParameterSets) || units_carry_parameter_sets(picture.params->settings);
  const size_t begin = out.bytes_written();
  write_access_unit_delimiter(out, kPictureI, picture.params->settings.AnnexB != 0);

  std::span<const uint8_t> data = part_of(picture);
  Unit unit;
  PictureHeaders headers;
  bool first = true, first_message = true, after_slices = false;
  while (next_unit(data, unit)) {
    if (unit.type() == kNalAccessUnitDelimiter) continue;
    // The sequence goes on, and this encoder adds its own filler.
    if (after_slices && may_end_access_unit(unit)) continue;
    after_slices = unit.is_slice();
    const bool is_set = unit.type() == kNalSps || unit.type() == kNalPps || unit.type() == kNalFiller;
    if (first && needs_sets && unit.type() != kNalSps) {
      headers.pps_begin = write_parameter_sets(picture, out, begin, memory) - begin;
      headers.has_sps = headers.has_pps = true;
    }
    first = false;
    if (is_set && !needs_sets) continue;
    headers.has_sps |= unit.type() == kNalSps;
    if (unit.type() == kNalPps && !std::exchange(headers.has_pps, true))
      headers.pps_begin = out.bytes_written() - begin;

    std::pmr::vector<uint8_t> bytes(unit.bytes.begin(), unit.bytes.end(), memory);
    const std::span<uint8_t> payload = std::span(bytes).subspan(unit.header + 1);
    if (unit.type() == kNalSei && std::exchange(first_message, false)) set_time_code(payload, picture);
    if (unit.is_slice()) set_idr_pic_id(payload, picture);
    put_bytes(out, bytes);
  }
  return headers;
}

}  // namespace h264out
