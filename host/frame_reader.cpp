/*
 * Delivers video frames one at a time from a single buffer, whose size is worked out once from the
 * format. The format comes from the caller for raw video, or from the header line of a .y4m file,
 * which has to be consumed before the first frame is read. Each read() then takes a frame header,
 * if the file has them, and the frame's bytes. Problems found while opening are thrown, but those
 * found while reading end the input and are kept as a fault, so that frames already delivered
 * aren't lost.
 */
#include "frame_reader.h"

#include <h264out/fourcc.h>

#include <cstdio>
#include <cstdlib>
#include <map>
#include <sstream>
#include <string_view>

#include "failure.h"

namespace {

// Also serves as the list of known formats: frame_size() refuses a code that is missing here.
const std::map<uint32_t, uint32_t> kBitsPerPixel = {
#define BITS_PER_PIXEL(name, a, b, c, d, bits) {H264OUT_FOURCC_##name, bits},
    H264OUT_FOURCC_LIST(BITS_PER_PIXEL)
#undef BITS_PER_PIXEL
};

// The next multiple of `unit`, or the value itself if it is one: 50 becomes 96 for a unit of 48.
size_t round_up(size_t value, size_t unit) {
  return (value + unit - 1) / unit * unit;
}

// Refuses sizes that can't be encoded. They must be even; formats that store fewer chroma samples need
// multiples of larger numbers.
void check_size(const VideoFormat& format) {
  struct Unit {
    int32_t width = 2, height = 2;
  };
  static const std::map<uint32_t, Unit> kUnits = {
      {H264OUT_FOURCC_YVU9, {4, 4}}, {H264OUT_FOURCC_YUV9, {4, 4}}, {H264OUT_FOURCC_410P, {4, 2}},
      {H264OUT_FOURCC_411P, {4, 2}}, {H264OUT_FOURCC_CLJR, {4, 2}}, {H264OUT_FOURCC_211P, {4, 2}},
      {H264OUT_FOURCC_Y211, {4, 2}}, {H264OUT_FOURCC_Y41P, {8, 2}}, {H264OUT_FOURCC_Y411, {8, 2}}};
  const auto found = kUnits.find(format.fourcc);
  // A format without an entry needs even sides only.
  const Unit unit = found != kUnits.end() ? found->second : Unit{};
  const std::string size = std::to_string(format.width) + "x" + std::to_string(format.height);
  const auto check = [&size](const char* side, int32_t length, int32_t multiple) {
    if (length % multiple == 0) return;
    throw Failure("frames of " + size + " can't be encoded: the " + side + " must be " +
                  (multiple == 2 ? "even" : "a multiple of " + std::to_string(multiple)));
  };
  check("width", format.width, unit.width);
  check("height", format.height, unit.height);
  // The limit is 268435456 pixels. Widening first keeps the product from overflowing 32 bits.
  if (int64_t{format.width} * format.height > 1 << 28) throw Failure("frames of " + size + " are too large");
}

// Returns the bytes of a frame whose rows follow each other without a gap.
size_t frame_size(const VideoFormat& format) {
  const auto bits_per_pixel = kBitsPerPixel.find(format.fourcc);
  if (bits_per_pixel == kBitsPerPixel.end()) throw Failure("the encoder does not know this --fourcc");
  const size_t width = format.width, height = format.height;
  check_size(format);
  switch (format.fourcc) {
    case H264OUT_FOURCC_v210:
      // Each 48 pixels take 128 bytes, and a row is filled up to whole groups: a width of 1280
      // counts as 27 groups, so 3456 bytes.
      return round_up(width, 48) / 48 * 128 * height;
    case H264OUT_FOURCC_IMC1:
    case H264OUT_FOURCC_IMC3:
      // The first two planes are padded to multiples of 16 rows, the last one isn't. A height of
      // 1080 gives 1088 + 544 + 540 = 2172 rows of `width` bytes.
      return width * (round_up(height, 16) + round_up(height / 2, 16) + height / 2);
    default:
      // Dividing last keeps fractions of a byte per pixel: 352x288 at 12 bits is 101376 * 12 / 8 =
      // 152064 bytes.
      return width * height * bits_per_pixel->second / 8;
  }
}

constexpr std::string_view kY4mSignature = "YUV4MPEG2";

const std::map<std::string, uint32_t> kY4mColourSpaces = {
    {"420", H264OUT_FOURCC_I420},      {"420jpeg", H264OUT_FOURCC_I420}, {"420mpeg2", H264OUT_FOURCC_I420},
    {"420paldv", H264OUT_FOURCC_I420}, {"422", H264OUT_FOURCC_I422},     {"444", H264OUT_FOURCC_I444},
    {"mono", H264OUT_FOURCC_GRAY},     {"420p9", H264OUT_FOURCC_X009},   {"422p9", H264OUT_FOURCC_X209},
    {"444p9", H264OUT_FOURCC_X409},    {"mono9", H264OUT_FOURCC_Y09},    {"420p10", H264OUT_FOURCC_X010},
    {"422p10", H264OUT_FOURCC_X210},   {"444p10", H264OUT_FOURCC_X410},  {"mono10", H264OUT_FOURCC_Y10},
    {"420p12", H264OUT_FOURCC_X012},   {"422p12", H264OUT_FOURCC_X212},  {"444p12", H264OUT_FOURCC_X412},
    {"mono12", H264OUT_FOURCC_Y12},    {"420p14", H264OUT_FOURCC_X014},  {"422p14", H264OUT_FOURCC_X214},
    {"444p14", H264OUT_FOURCC_X414},   {"mono14", H264OUT_FOURCC_Y14},   {"420p16", H264OUT_FOURCC_X016},
    {"422p16", H264OUT_FOURCC_X216},   {"444p16", H264OUT_FOURCC_X416},  {"mono16", H264OUT_FOURCC_Y16}};

// The name of a colour space begins with its chroma format. A depth above 8 bits stands from the fifth
// character on, as in 420p10 and mono10.
void take_colour_space(const std::string& name, VideoFormat& format) {
  const auto space = kY4mColourSpaces.find(name);
  if (space == kY4mColourSpaces.end()) throw Failure("y4m frames in " + name + " can't be encoded");
  format.fourcc = space->second;
  // Reads the leading digits: 420p10 gives 420. The mono names have none, so their chroma is 0.
  format.chroma = std::atoi(name.c_str());
  // Letters at this place give 0, which stands for 8 bits: 420jpeg leaves "peg", 420p10 leaves
  // "10".
  const int32_t depth = name.size() > 4 ? std::atoi(name.c_str() + 4) : 0;
  format.depth = depth != 0 ? depth : 8;
}

VideoFormat y4m_format(InputFile& file) {
  const std::string header = file.read_line();
  // A read error can leave the line empty as well, so it is reported before the file is called
  // empty.
  if (!file.fault().empty()) throw Failure(file.fault());
  if (header.empty() && file.has_ended()) throw Failure(file.name() + " is empty");
  VideoFormat format;
  // Holds if the header has no C field; a later one replaces it.
  take_colour_space("420", format);
  std::istringstream fields(header);
  std::string field;
  fields >> field;
  if (field != kY4mSignature)
    throw Failure(
        "the input is no .y4m file, which ffmpeg can make of other videos; raw frames need --size, --fourcc "
        "and --rate, an H.264 stream --recode");
  // Fields may come in any order, and unknown ones are skipped. The extraction never yields an
  // empty field, so field[0] and substr(1) are valid.
  while (fields >> field) {
    const std::string value = field.substr(1);
    if (field[0] == 'W') format.width = std::atoi(value.c_str());
    if (field[0] == 'H') format.height = std::atoi(value.c_str());
    if (field[0] == 'C') take_colour_space(value, format);
    if (field[0] == 'A') std::sscanf(value.c_str(), "%d:%d", &format.sample_width, &format.sample_height);
    if (field == "It") format.field_order = FieldOrder::kTopFirst;
    if (field == "Ib") format.field_order = FieldOrder::kBottomFirst;
    if (field == "Im") format.field_order = FieldOrder::kMixed;
    if (field == "XCOLORRANGE=FULL") format.full_range = true;
    // F30000:1001 means 30000 frames in 1001 seconds.
    if (field[0] == 'F') std::sscanf(value.c_str(), "%d:%d", &format.frames, &format.seconds);
  }
  // atoi() turns a value without digits into 0, so an unreadable size ends up here as well as a
  // missing one.
  if (format.width < 1 || format.height < 1) throw Failure("the y4m header has no size");
  if (format.frames < 1 || format.seconds < 1) throw Failure("the y4m header has no frame rate");
  return format;
}

}  // namespace

// Input shorter than the signature is no match.
bool is_y4m(std::span<const uint8_t> bytes) {
  return std::string_view(reinterpret_cast<const char*>(bytes.data()), bytes.size())
      .starts_with(kY4mSignature);
}

// file_ is declared before format_ and so is open when y4m_format() reads from it. Afterwards the
// file stands at the first frame.
FrameReader::FrameReader(const std::string& path, const std::optional<VideoFormat>& raw)
    : file_(path), has_headers_(!raw) {
  format_ = raw ? *raw : y4m_format(file_);
  frame_.resize(frame_size(format_));
}

const uint8_t* FrameReader::read() {
  if (has_headers_) {
    const std::string header = file_.read_line();
    // Nothing left where a header would begin is the regular end; the fault is empty then, unless
    // reading failed. Further text behind FRAME is ignored.
    if (header.empty() && file_.has_ended()) return end(file_.fault());
    if (!header.starts_with("FRAME")) return end(file_.name() + " is damaged: a frame has no header");
  }
  const size_t size = file_.read(frame_.data(), frame_.size());
  // Raw video may end between two frames, so no bytes at all is a proper end. Behind a y4m frame
  // header it isn't, and falls through to the test for a short frame.
  if (!file_.fault().empty() || (size == 0 && !has_headers_)) return end(file_.fault());
  // Tested before the length, so that a .y4m file smaller than one raw frame gets this message and
  // not the one about a cut frame.
  if (!has_headers_ && is_y4m({frame_.data(), size}))
    return end(file_.name() + " is a .y4m file, which takes no --size, --fourcc and --rate");
  if (size < frame_.size()) return end(file_.name() + " ends in the middle of a frame");
  return frame_.data();
}

const uint8_t* FrameReader::end(const std::string& fault) {
  fault_ = fault;
  return nullptr;
}
