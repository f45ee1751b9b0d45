/*
 * Compares what was asked for with the settings that the encoder uses, and prints remarks on the
 * differences. Explicit requests, and some properties of the input, become wishes that are tied to
 * a field of the settings and checked one by one. Separate checks then cover what a comparison of
 * single fields can't show, such as the speed of playback, the number of lines, the limit of the
 * level and lost precision. A coded stream as input takes a short way with fewer checks.
 */
#include "remarks.h"

#include <h264out/h264out.h>

#include <algorithm>
#include <cctype>
#include <cmath>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <filesystem>
#include <initializer_list>
#include <vector>

#include "console.h"
#include "fields.h"
#include "type_defaults.h"

namespace {

// Something that the user has asked for, and the field of the settings that holds it.
struct Wish {
  // The start of the remark: the option as it was given, or a property of the input.
  std::string words;
  std::string field;
  // The wanted value as text. It must have the form that values_of() returns, because
  // is_followed() compares the two as strings first.
  std::string values;
};

// tell_changes() recognises the wish by these words and then explains it in a sentence of its own.
constexpr char kInterlacedInput[] = "interlaced input";

std::vector<Wish> wishes(const Options& options, const VideoFormat& format, const EncoderSettings& settings) {
  std::vector<Wish> all;
  // Reads the value back from the settings, so that it has the same form as the accepted one,
  // however the user typed it.
  const auto add = [&](const std::string& words, const std::string& field) {
    all.push_back({words, field, values_of(settings, field)});
  };
  // A negative --structure counts as not given, so interlaced input can still add its wish. That
  // wish asks for mode 1 at least, even if the settings hold 0. An explicit --set interlace_mode
  // takes its place.
  if (options.structure && *options.structure >= 0)
    all.push_back({"--structure", "interlace_mode", std::to_string(*options.structure)});
  else if (format.is_interlaced() && !options.sets("interlace_mode"))
    all.push_back({kInterlacedInput, "interlace_mode", std::to_string(std::max(settings.interlace_mode, 1))});
  if (format.field_order == FieldOrder::kBottomFirst) add("field order of the input", "field_order");
  if (options.bitrate) all.push_back({"--bitrate", "bit_rate", std::to_string(*options.bitrate)});
  // --qp is checked by quant_pP alone; reason_to_ignore() tells it from --set quant_pP by its
  // words.
  if (options.qp) all.push_back({"--qp", "quant_pP", std::to_string(*options.qp)});
  for (const std::string& field : options.fields) add("--set " + field, field.substr(0, field.find('=')));
  return all;
}

bool is_one_of(const std::string& field, std::initializer_list<const char*> fields) {
  return std::ranges::find(fields, field) != fields.end();
}

// Returns true if the encoder does what was asked for. Automatic values become real ones, and buffer models
// round rates and sizes.
bool is_followed(const Wish& wish, const std::string& values) {
  if (values == wish.values) return true;
  if (wish.field == "level_id") return wish.values == std::to_string(H264OUT_LEVEL_AUTO);
  if (wish.field == "log2_max_frame_num") return wish.values == "0";
  // From here on only rates and the buffer size have a tolerance; other fields must match exactly.
  if (!is_one_of(wish.field, {"bit_rate", "max_bit_rate", "bit_rate_buffer_size"})) return false;
  constexpr int64_t kSmallestUnit = 64, kRounding = 100;  // bits a second (E.2.2), and one in a hundred
  const int64_t wanted = std::strtoll(wish.values.c_str(), nullptr, 10);
  const int64_t given = std::strtoll(values.c_str(), nullptr, 10);
  // For 5000000 wanted, 50000 more or less is accepted. For 5000, one in a hundred is just 50, so
  // the limit is 64.
  return std::abs(wanted - given) <= std::max(wanted / kRounding, kSmallestUnit);
}

// Returns true for formats whose tools are fixed: they are the same at every performance level.
bool has_fixed_tools(const EncoderSettings& settings) {
  // Applies levels 0 and 15 to two copies of the same settings. If the copies are still equal byte
  // for byte, the level has changed nothing.
  EncoderSettings fastest = settings, best = settings;
  h264OutVideoPerformance(&fastest, nullptr, 0, nullptr);
  h264OutVideoPerformance(&best, nullptr, 15, nullptr);
  return std::memcmp(&fastest, &best, sizeof best) == 0;
}

// Returns why a wish is not fulfilled, though the encoder keeps the value. Empty if it is.
std::string reason_to_ignore(const Wish& wish, const EncoderSettings& checked, const std::string& type) {
  const std::string& field = wish.field;
  const int32_t mode = checked.bit_rate_mode;
  // Only the intra formats of cameras have this mode; for others it means constant quantisers.
  const bool has_own_rate = mode == H264OUT_RATE_INTRA && has_fixed_tools(checked);
  // Intra mode without fixed tools lands here as well: it counts as a mode with given quantisers,
  // so a bit rate has no effect in it.
  const bool has_quantisers = !has_own_rate && mode != H264OUT_RATE_CBR && mode != H264OUT_RATE_VBR;
  if (is_one_of(field, {"cpb_flag", "smooth_factor", "grain_mode", "slice_mode", "enable_intra_pcm",
                        "enable_inter_pcm"}))
    return "has no effect: the encoder has no use for it";
  const bool is_quantiser = is_one_of(field, {"quant_pI", "quant_pP", "quant_pB"});
  // Must stand before the next test, which also matches quant_pI and quant_pP and would say that
  // they have no effect at all.
  if (has_own_rate && (wish.words == "--qp" || field == "quant_pI"))
    return "only limits the first picture: " + type + " has a bit rate of its own";
  if (has_own_rate && (field == "bit_rate" || is_quantiser))
    return "has no effect: " + type + " has a bit rate of its own";
  if (has_quantisers && field == "bit_rate")
    return "has no effect: the quantisers are given, whatever bits they take";
  if (!has_quantisers && is_quantiser)
    return "has no effect: with bit_rate_mode=" + std::to_string(mode) +
           " the quantisers follow from the bit rate";
  return "";
}

// Says whatever the encoder does not do as it was asked to.
void tell_changes(const std::vector<Wish>& wishes, EncoderSettings checked, const std::string& type) {
  // The range of the stream follows from the conversion, so the flag is set to match it before the
  // wishes are compared. This changes only the local copy; the caller's settings stay as they are.
  checked.video_full_range = checked.convert_pixel_range == H264OUT_RANGE_LIMITED_TO_FULL ||
                             checked.convert_pixel_range == H264OUT_RANGE_KEEP_FULL;
  for (const Wish& wish : wishes) {
    const std::string values = values_of(checked, wish.field);
    // The reason comes before the comparison of values: an ignored field can still hold the wanted
    // value and would otherwise pass as followed.
    const std::string reason = reason_to_ignore(wish, checked, type);
    if (!reason.empty())
      say("h264enc: " + wish.words + " " + reason);
    else if (is_followed(wish, values))
      continue;
    else if (wish.words == kInterlacedInput)
      say("h264enc: the input is interlaced, but " + type + " is progressive");
    else if (wish.field == "video_full_range")
      say("h264enc: " + wish.words + ": this follows from convert_pixel_range, which has the value " +
          values_of(checked, "convert_pixel_range"));
    else
      say("h264enc: " + wish.words + ": " + type + " has " + wish.field + "=" + values + ", not " +
          wish.values);
  }
}

// A coded stream as input keeps nearly everything.
void tell_what_a_stream_keeps(const std::vector<std::string>& assignments) {
  for (const std::string& assignment : assignments) {
    const std::string field = assignment.substr(0, assignment.find('='));
    // Fields in this list are passed over in silence, any other gets the remark: --set bit_rate=4M
    // prints nothing, --set quant_pI=20 does.
    if (!is_one_of(field, {"bit_rate", "max_bit_rate", "bit_rate_mode", "bit_rate_buffer_size",
                           "vbv_buffer_fullness", "vbv_buffer_fullness_trg", "vbv_buffer_units",
                           "cpb_removal_delay", "bit_rate_scale", "cpb_size_scale", "hrd_maintain",
                           "entropy_coding_mode", "frame_rate", "num_units_in_tick", "time_scale",
                           "stream_type", "write_seq_end_code", "timestamp_offset", "cpu_opt"}))
      say("h264enc: --set " + assignment + " has no effect: the stream keeps what it has");
  }
}

// Says when the video would play at another speed. With pull-down, frames have no constant duration.
void tell_frame_rate(const EncoderSettings& settings, const EncoderSettings& checked) {
  const double rate = static_cast<double>(checked.time_scale) / checked.num_units_in_tick;
  // The tolerance absorbs rounded rates. 30000/1001 is about 29.97, so a wanted 29.97 passes,
  // while 30 is 0.03 away and is reported.
  if (checked.video_pulldown_flag != 0 || std::abs(rate - settings.frame_rate) <= 0.01) return;
  char line[120];
  std::snprintf(line, sizeof line, "h264enc: the video has %.2f frames/s, but the stream says %.2f",
                settings.frame_rate, rate);
  say(line);
}

// Says when interlaced pictures do not keep their lines as they are.
void tell_lines(const VideoFormat& format, const EncoderSettings& checked, const std::string& type) {
  // Both remarks concern interlaced coding only. An even height that is not a multiple of 4 leaves
  // a remainder of 2, hence the 2 that is added: 1078 lines become 1080.
  if (checked.interlace_mode == H264OUT_PROGRESSIVE) return;
  // Each field has whole lines of chroma, and cropping removes them in both (7.4.2.1.1).
  if (checked.chroma_format == H264OUT_CHROMA_420 && checked.height % 4 != 0)
    say("h264enc: the stream has " + std::to_string(checked.height + 2) +
        " lines: their number is a multiple of 4 if it is interlaced");
  if (checked.bit_rate_mode == H264OUT_RATE_INTRA && format.field_order == FieldOrder::kBottomFirst)
    say("h264enc: the stream of " + type + " does not tell that the bottom field comes first");
}

// Without a buffer model, the check of the settings allows any rate, but the stream keeps to that of its
// level.
void tell_rate_limit(const Options& options, const EncoderSettings& checked, const std::string& type) {
  if (!options.bitrate || checked.hrd_maintain != 0) return;
  // Lets the encoder's own check judge the rate: a copy of the settings gets a buffer model with
  // this rate as both average and maximum, so no table of levels is needed here.
  const auto fits_level = [&checked](int32_t bit_rate) {
    EncoderSettings settings = checked;
    settings.hrd_maintain = 1;
    settings.bit_rate = settings.max_bit_rate = bit_rate;
    settings.vbv_buffer_units = H264OUT_BUFFER_BITS;
    // Half a second of data: at 25 frames/s that is 12.5 frames.
    settings.bit_rate_buffer_size = bit_rate / 2;  // small, but more than four frames
    return is_accepted(settings);
  };
  constexpr int32_t kLowRate = 64000;  // every level allows it
  // The second trial is a control. If even the low rate is refused, the cause is something other
  // than the rate, and blaming --bitrate would be wrong.
  if (!fits_level(checked.bit_rate) && fits_level(kLowRate))
    say("h264enc: --bitrate is above what the H.264 level of " + type + " allows: the stream gets less");
}

void tell_aspect_ratio(const VideoFormat& format, const EncoderSettings& settings) {
  const auto text = [](int32_t width, int32_t height) {
    return std::to_string(width) + ":" + std::to_string(height);
  };
  const std::string input = text(format.sample_width, format.sample_height),
                    stream = text(settings.sar_width, settings.sar_height);
  // A ratio with a 0 in it is not known, so there is nothing to compare.
  if (format.sample_width > 0 && format.sample_height > 0 && input != stream)
    say("h264enc: the input has samples of " + input + ", the stream of " + stream);
}

// Returns a text such as "4:2:2 with 10 bits".
std::string describe_samples(int32_t chroma, int32_t depth) {
  // Needs a number of three digits: 420 becomes "4:2:0". For input without chroma the caller
  // therefore passes 400, not 0.
  const std::string digits = std::to_string(chroma);
  return digits.substr(0, 1) + ":" + digits.substr(1, 1) + ":" + digits.substr(2) + " with " +
         std::to_string(depth) + " bits";
}

// Says when the stream keeps less than the file has, and which options keep more.
void tell_lost_precision(const VideoFormat& format, const EncoderSettings& settings) {
  const int32_t chroma = settings.chroma_format == H264OUT_CHROMA_422 ? 422 : 420;
  // The numbers sort the formats by how much chroma they keep, 420 before 422 before 444. An
  // unknown value is 0 and so never exceeds that of the stream.
  if (format.chroma <= chroma && format.depth <= settings.bit_depth_luma) return;
  std::string line = "h264enc: the input has " +
                     describe_samples(format.chroma != 0 ? format.chroma : 400, format.depth) +
                     ", the stream " + describe_samples(chroma, settings.bit_depth_luma);

  // Builds the settings that would keep more. For input in 4:2:2 with 10 bits and a stream in
  // 4:2:0 with 8, these are the High 4:2:2 profile, 4:2:2 and 10 bits.
  EncoderSettings better = settings;
  const bool full_rows = std::max(format.chroma, chroma) > 420;
  better.profile_id = full_rows ? H264OUT_PROFILE_HIGH_422 : H264OUT_PROFILE_HIGH_10;
  better.chroma_format = full_rows ? H264OUT_CHROMA_422 : H264OUT_CHROMA_420;
  // Never less than the stream has now, and 10 at most: input with 12 bits leads to a proposal of
  // 10.
  better.bit_depth_luma = better.bit_depth_chroma = std::clamp(format.depth, settings.bit_depth_luma, 10);
  std::string options;
  // Names just the fields that differ from the present settings, so the user can add the text to
  // the command line as it is.
  for (const char* const field : {"profile_id", "chroma_format", "bit_depth_luma", "bit_depth_chroma"})
    if (values_of(better, field) != values_of(settings, field))
      options += std::string(" --set ") + field + "=" + values_of(better, field);
  // The proposal is printed only if the encoder accepts the whole combination. The loss itself is
  // reported in either case.
  if (!options.empty() && is_accepted(better)) line += "; more is kept with" + options;
  say(line);
}

// Says when the name of the output promises a container.
void tell_container(const std::string& output) {
  std::string ending = std::filesystem::path(output).extension();
  // Lower case lets ".MP4" match too. The parameter is an unsigned char because tolower() is not
  // defined for negative values other than EOF.
  std::ranges::transform(ending, ending.begin(), [](unsigned char c) { return std::tolower(c); });
  for (const char* const container :
       {".mp4", ".m4v", ".mov", ".mkv", ".ts", ".m2ts", ".mts", ".mxf", ".avi", ".flv", ".3gp", ".webm"})
    if (ending == container)
      say("h264enc: " + output + " gets a raw H.264 stream, not a container; mkvmerge makes one of it");
}

}  // namespace

void say_what_changes(const Options& options, const VideoFormat& format, const EncoderSettings& settings,
                      const EncoderSettings& checked, const std::string& type) {
  tell_container(options.output);
  // The checks below compare the input's format and the encoder settings, so a coded stream leaves
  // before them.
  if (options.stream != Options::kNone) return tell_what_a_stream_keeps(options.fields);
  tell_changes(wishes(options, format, settings), checked, type);
  if (!options.user_data_from.empty() && checked.stream_type == 0)
    say("h264enc: --user-data-from has no effect: with stream_type=0 there is no SEI user data");
  if (options.performance && has_fixed_tools(settings))
    say("h264enc: --performance has no effect: the tools of " + type + " are fixed");
  const bool is_progressive = checked.interlace_mode == H264OUT_PROGRESSIVE;
  // is_interlaced() is false for mixed input, so wishes() has added nothing for it, and it needs
  // this remark of its own. Any --structure shows that the user has chosen, and silences it.
  if (format.field_order == FieldOrder::kMixed && is_progressive && !options.structure)
    say("h264enc: some frames of the input are interlaced, the stream is not; --structure 2 allows for both");
  tell_frame_rate(settings, checked);
  tell_lines(format, checked, type);
  tell_rate_limit(options, checked, type);
  tell_aspect_ratio(format, checked);
  if (format.full_range && checked.video_type == H264OUT_TYPE_AVC_INTRA_HD)
    say("h264enc: the input has full range, but " + type + " says limited range: convert the input first");
  // Takes the checked settings, since the loss depends on what the stream really gets, not on what
  // was requested.
  tell_lost_precision(format, checked);
}
