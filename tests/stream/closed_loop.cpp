/*
 * Runs a clip through the encoder and a decoder in a working folder, then compares the two sets of
 * pictures byte by byte. Each step runs only if the one before it succeeded: encode, decode,
 * compare, check the headers. ffprobe is asked for the picture format and the coding order only
 * when the pictures differ, to turn a differing byte into a picture, a plane and a macroblock.
 */
#include "stream/closed_loop.h"

#include <algorithm>
#include <sstream>

#include "stream/decoded_picture_buffer.h"
#include "stream/decoder.h"
#include "stream/header_trace.h"

namespace {

using testing::AssertionFailure;
using testing::AssertionResult;
using testing::AssertionSuccess;

// Widths and heights count samples, while the three size methods count bytes. 352x288 in 4:2:0
// with 8 bits gives 101376 + 2 * 25344 = 152064 bytes for a picture.
struct PictureFormat {
  size_t width = 0, height = 0, chroma_width = 0, chroma_height = 0, sample_size = 1;

  size_t luma_size() const { return width * height * sample_size; }
  size_t chroma_size() const { return chroma_width * chroma_height * sample_size; }
  size_t size() const { return luma_size() + 2 * chroma_size(); }
};

// Both lists share one index, the place in display order, which is also the place of the picture
// in the YUV files.
struct DecodedPictures {
  PictureFormat format;
  std::vector<size_t> coding_order;  // the place of each picture in coding order, in display order
  std::string types;                 // I, P or B, in display order
};

// If ffprobe prints nothing usable, the format keeps its zeros, and compare_pictures takes the
// size 0 as a failure.
DecodedPictures ask_decoder(const WorkFolder& folder) {
  std::string lines;
  folder.run(
      "ffprobe -v quiet -show_entries stream=width,height,pix_fmt:frame=coded_picture_number,pict_type"
      " -of default=noprint_wrappers=1 stream.264",
      lines);
  DecodedPictures pictures;
  PictureFormat& format = pictures.format;
  std::istringstream fields(lines);
  for (std::string field; std::getline(fields, field);) {
    const size_t equals = field.find('=');
    if (equals == std::string::npos) continue;
    const std::string name = field.substr(0, equals), value = field.substr(equals + 1);
    if (name == "width") format.width = std::stoul(value);
    if (name == "height") format.height = std::stoul(value);
    if (name == "pict_type") pictures.types += value;
    if (name == "coded_picture_number") pictures.coding_order.push_back(std::stoul(value));
    // The chroma size is derived from width and height, so their lines have to come before this
    // one. A name such as yuv420p10le ends with "le" and means two bytes for each sample.
    if (name == "pix_fmt") {
      format.chroma_width = format.width / 2;
      format.chroma_height = value.starts_with("yuv422") ? format.height : format.height / 2;
      format.sample_size = value.ends_with("le") ? 2 : 1;
    }
  }
  return pictures;
}

// Where two pictures of this format differ first: luma before chroma, from top to bottom.
std::string first_difference(const PictureFormat& format, std::string_view ours, std::string_view decoded) {
  // The two views must have the same length and differ somewhere; otherwise this would point past
  // the last sample.
  const auto different = std::mismatch(ours.begin(), ours.end(), decoded.begin()).first;
  size_t sample = static_cast<size_t>(different - ours.begin()) / format.sample_size;
  const size_t luma = format.width * format.height, chroma = format.chroma_width * format.chroma_height;
  // With 352x288 in 4:2:0, sample 130000 is 28624 past luma, which makes plane 2 and leaves 3280
  // there: x 112, y 18 at a width of 176. Scaled to luma that is 224,36, so macroblock 14,2.
  const size_t plane = sample < luma ? 0 : 1 + (sample - luma) / chroma;
  sample -= plane == 0 ? 0 : luma + (plane - 1) * chroma;
  const size_t width = plane == 0 ? format.width : format.chroma_width;
  const size_t height = plane == 0 ? format.height : format.chroma_height;
  const size_t x = sample % width, y = sample / width;
  std::ostringstream text;
  text << "macroblock " << x * format.width / width / 16 << "," << y * format.height / height / 16
       << " (plane " << plane << ", sample " << x << "," << y << ")";
  return text.str();
}

// The cause is nearly always in the first picture in coding order that differs.
AssertionResult compare_pictures(const WorkFolder& folder) {
  const std::string ours = folder.read("recon.yuv"), decoded = folder.read("decoded.yuv");
  // Two empty files are equal too, but must not pass as success.
  if (ours == decoded && !ours.empty()) return AssertionSuccess();
  const DecodedPictures pictures = ask_decoder(folder);
  const size_t size = pictures.format.size();
  // Equal sizes let both files be cut at the same offsets, and a size of 0 would make every cut
  // empty.
  if (ours.size() != decoded.size() || size == 0)
    return AssertionFailure() << "the decoder shows " << decoded.size() << " bytes of pictures, the encoder "
                              << ours.size() << "; one picture has " << size;

  const auto picture = [&](const std::string& all, size_t i) {
    return std::string_view(all).substr(i * size, size);
  };
  std::vector<size_t> different;
  for (size_t i = 0; i < pictures.coding_order.size(); ++i)
    if (picture(ours, i) != picture(decoded, i)) different.push_back(i);
  // Reached when the files differ only outside the pictures that ffprobe lists.
  if (different.empty()) return AssertionFailure() << "the pictures differ in a part that the decoder hides";
  // If the coding order is 0, 2, 1 in display order and the last two pictures differ, index 2 is
  // chosen, since it was coded before index 1.
  const size_t first = *std::min_element(different.begin(), different.end(), [&](size_t a, size_t b) {
    return pictures.coding_order[a] < pictures.coding_order[b];
  });
  return AssertionFailure() << different.size() << " pictures differ; in coding order the first is "
                            << pictures.types[first] << " picture " << pictures.coding_order[first]
                            << " (in display order " << first << "), from "
                            << first_difference(pictures.format, picture(ours, first),
                                                picture(decoded, first))
                            << " on";
}

// Checks that the headers hold these elements, and announce enough frame buffers.
AssertionResult check_headers(const std::string& stream, const std::vector<HeaderElement>& elements) {
  const std::vector<TracedUnit> units = trace_units(stream);
  if (const std::string fault = frame_buffer_fault(units); !fault.empty()) return AssertionFailure() << fault;
  for (const HeaderElement& element : elements) {
    // An element can occur several times in a unit; one value that is high enough, in one unit of
    // the stream, is sufficient.
    const auto holds_it = [&](const TracedUnit& unit) {
      return std::ranges::any_of(unit.all(element.name),
                                 [&](int64_t value) { return value >= element.minimum; });
    };
    if (std::ranges::none_of(units, holds_it))
      return AssertionFailure() << "the stream has no " << element.name << " from " << element.minimum
                                << " on";
  }
  return AssertionSuccess();
}

}  // namespace

AssertionResult closes_loop(const std::string& clip, const std::string& options,
                            const std::vector<HeaderElement>& expected_elements, CodedClip* coded) {
  const WorkFolder folder;
  const std::string command =
      MAKE_CLIP " " + clip + " | timeout -k 5 600 " H264ENC " " + options + " - stream.264 --recon recon.yuv";
  std::string messages;
  AssertionResult result = AssertionSuccess();
  if (!folder.run(command, messages)) result = AssertionFailure() << "the encoder fails:\n" << messages;
  if (result) result = decode(folder);
  if (result) result = compare_pictures(folder);
  if (result) result = check_headers(folder.read("stream.264"), expected_elements);
  // This is filled after a failed step too, so the caller has to look at the result before relying
  // on it.
  if (coded != nullptr) *coded = {folder.read("stream.264"), folder.read("decoded.yuv")};
  // A failure ends with the whole command, so that it can be repeated by hand.
  if (!result) result << "\n" << command;
  return result;
}
