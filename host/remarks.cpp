#include "remarks.h"

#include <algorithm>
#include <cstdlib>
#include <vector>

#include "console.h"
#include "fields.h"
#include "type_defaults.h"

namespace {

// Something that the user has asked for, and the field of the settings that holds it.
struct Wish {
  std::string words;
  std::string field;
  std::string values;
};

std::vector<Wish> wishes(const Options& options, const VideoFormat& format, const EncoderSettings& settings) {
  std::vector<Wish> all;
  const auto add = [&](const std::string& words, const std::string& field) {
    all.push_back({words, field, values_of(settings, field)});
  };
  const bool sets_structure = std::ranges::any_of(
      options.fields, [](const std::string& field) { return field.starts_with("interlace_mode="); });
  if (options.structure && *options.structure >= 0)
    all.push_back({"--structure", "interlace_mode", std::to_string(*options.structure)});
  else if (format.field_order != FieldOrder::kProgressive && !sets_structure)
    all.push_back(
        {"interlaced input", "interlace_mode", std::to_string(std::max(settings.interlace_mode, 1))});
  if (format.field_order == FieldOrder::kBottomFirst) add("field order of the input", "field_order");
  if (options.bitrate) add("--bitrate", "bit_rate");
  if (options.qp) add("--qp", "bit_rate_mode");
  for (const std::string& field : options.fields) add("--set " + field, field.substr(0, field.find('=')));
  return all;
}

// Returns true if the encoder does what was asked for. An automatic level becomes a real one, and buffer
// models round rates and sizes.
bool is_followed(const Wish& wish, const std::string& values) {
  if (values == wish.values) return true;
  if (wish.field == "level_id") return wish.values == std::to_string(H264OUT_LEVEL_AUTO);
  constexpr long kLargeNumber = 100000, kRounding = 1000;  // of one in a thousand
  const long wanted = std::strtol(wish.values.c_str(), nullptr, 10);
  const long given = std::strtol(values.c_str(), nullptr, 10);
  return wanted >= kLargeNumber && std::labs(wanted - given) <= wanted / kRounding;
}

// Says whatever the encoder does not do as it was asked to.
void tell_changes(const std::vector<Wish>& wishes, EncoderSettings checked, const std::string& type) {
  checked.video_full_range = checked.convert_pixel_range == H264OUT_RANGE_LIMITED_TO_FULL ||
                             checked.convert_pixel_range == H264OUT_RANGE_KEEP_FULL;
  for (const Wish& wish : wishes) {
    const std::string values = values_of(checked, wish.field);
    if (wish.field == "bit_rate" && checked.bit_rate_mode == H264OUT_RATE_INTRA)
      say("h264enc: " + wish.words + ": the pictures of " + type + " have a fixed size");
    else if (is_followed(wish, values))
      continue;
    else if (wish.field == "video_full_range")
      say("h264enc: " + wish.words + ": this follows from convert_pixel_range, which has the value " +
          values_of(checked, "convert_pixel_range"));
    else
      say("h264enc: " + wish.words + ": " + type + " has " + wish.field + "=" + values + ", not " +
          wish.values);
  }
}

void tell_aspect_ratio(const VideoFormat& format, const EncoderSettings& settings) {
  const auto text = [](int32_t width, int32_t height) {
    return std::to_string(width) + ":" + std::to_string(height);
  };
  const std::string input = text(format.sample_width, format.sample_height),
                    stream = text(settings.sar_width, settings.sar_height);
  if (format.sample_width > 0 && format.sample_height > 0 && input != stream)
    say("h264enc: the input has samples of " + input + ", the stream of " + stream);
}

// Returns a text such as "4:2:2 with 10 bits".
std::string describe_samples(int32_t chroma, int32_t depth) {
  const std::string digits = std::to_string(chroma);
  return digits.substr(0, 1) + ":" + digits.substr(1, 1) + ":" + digits.substr(2) + " with " +
         std::to_string(depth) + " bits";
}

// Says when the stream keeps less than the file has, and which options keep more.
void tell_lost_precision(const VideoFormat& format, const EncoderSettings& settings) {
  const int32_t chroma = settings.chroma_format == H264OUT_CHROMA_422 ? 422 : 420;
  if (format.chroma <= chroma && format.depth <= settings.bit_depth_luma) return;
  std::string line = "h264enc: the input has " +
                     describe_samples(format.chroma != 0 ? format.chroma : 400, format.depth) +
                     ", the stream " + describe_samples(chroma, settings.bit_depth_luma);

  EncoderSettings better = settings;
  const bool full_rows = std::max(format.chroma, chroma) > 420;
  better.profile_id = full_rows ? H264OUT_PROFILE_HIGH_422 : H264OUT_PROFILE_HIGH_10;
  better.chroma_format = full_rows ? H264OUT_CHROMA_422 : H264OUT_CHROMA_420;
  better.bit_depth_luma = better.bit_depth_chroma = std::clamp(format.depth, settings.bit_depth_luma, 10);
  std::string options;
  for (const char* const field : {"profile_id", "chroma_format", "bit_depth_luma", "bit_depth_chroma"})
    if (values_of(better, field) != values_of(settings, field))
      options += std::string(" --set ") + field + "=" + values_of(better, field);
  if (!options.empty() && is_accepted(better)) line += "; more is kept with" + options;
  say(line);
}

}  // namespace

void say_what_changes(const Options& options, const VideoFormat& format, const EncoderSettings& settings,
                      const EncoderSettings& checked, const std::string& type) {
  tell_changes(wishes(options, format, settings), checked, type);
  tell_aspect_ratio(format, checked);
  tell_lost_precision(format, checked);
}
