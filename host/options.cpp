/*
 * Turns the command line into checked Options, or throws a Failure with the reason.
 * parse_options() walks over the arguments once: flags are handled in place, while options with a
 * value are looked up in kOptions, whose setters parse the value and check its range. Rules
 * between options can be tested only when all are known, so they follow the loop, separately for
 * frames and for streams. The comparison of file names comes last, because it relies on standard
 * output having been renamed to "-" before.
 */
#include "options.h"

#include <h264out/fourcc.h>

#include <algorithm>
#include <cmath>
#include <cstdlib>
#include <filesystem>
#include <functional>
#include <map>
#include <tuple>

#include "failure.h"

const char* const kUsage =
    R"(usage: h264enc [OPTIONS] INPUT OUTPUT

INPUT is a .y4m file, raw frames, or with --recode and --pass-through an H.264 stream. OUTPUT is an H.264
stream. - is standard input or output.

  --size WxH            raw frames: their size,
  --fourcc CODE         their pixel format, as I420 or PXY\8 (the header fourcc.h lists all),
  --rate N[/D]          and how many there are in a second
  --frames N            stop after N frames

  --type N              video type or preset code (5)
  --list-types          show the video types
  --structure N         0 frames, 1 field pairs, 2 MBAFF, -1 what the type prefers (as the file says)
  --performance N       0 fastest to 15 best (9)
  --bitrate N           bits per second, as 800k or 2.5M (as the type has it: 6M for type 5, at any size)
  --qp N                the same quantiser, 0 to 51, for all pictures
  --pass 1, --pass 2    code in two passes, with the statistics in OUTPUT.stats
  --threads N           0: as many as there are processors
  --set FIELD=VALUE     any field of EncoderSettings; arrays with commas

  --recon FILE          the pictures as a decoder will show them: planes Y, Cb, Cr, two bytes a sample
                        above 8 bits
  --messages FILE       the side messages: access unit, id, size, 32-bit words

  --recode              make an H.264 stream smaller: it is coded again at --bitrate, with the same motion;
                        --rate is that of a stream that doesn't tell its own (25)
  --pass-through        deliver an H.264 stream as it is
  --user-data-from FILE the SEI user data of this H.264 stream goes with the frames, in display order
)";

// Reads a decimal number with an optional unit, so 2.5M gives 2500000, while 1.5 is refused since
// it isn't whole after scaling. A double holds whole numbers exactly up to 2^53, far beyond the
// 32-bit limits used in this program's option table.
int64_t parse_number(const std::string& text, const std::string& what, int64_t min, int64_t max) {
  char* end = nullptr;
  double value = std::strtod(text.c_str(), &end);
  const std::string unit = end;
  const bool thousands = unit == "k" || unit == "K";
  if (thousands) value *= 1e3;
  if (unit == "M") value *= 1e6;
  // The first test refuses text without a number, such as an empty one or a lone k. NaN fails the
  // last test, as it equals nothing, not even itself.
  const bool whole =
      end != text.c_str() && (unit.empty() || thousands || unit == "M") && std::nearbyint(value) == value;
  if (!whole) throw Failure(what + ": '" + text + "' is not a whole number");
  // Has to come before the cast, which is undefined for a double that doesn't fit. Infinity counts
  // as whole above and is stopped here.
  if (value < min || value > max)
    throw Failure(what + " takes " + std::to_string(min) + " to " + std::to_string(max) + ", not " + text);
  return static_cast<int64_t>(value);
}

namespace {

// Parses the two numbers around a separator. The second one may be missing if there is a default for it.
std::pair<int32_t, int32_t> parse_pair(const std::string& text, char separator, const std::string& what,
                                       std::optional<int32_t> second = {}) {
  const size_t at = text.find(separator);
  // With a default a missing separator is fine: --rate 25 becomes 25 and 1.
  if (at == std::string::npos && !second) throw Failure(what + ": '" + text + "' has no '" + separator + "'");
  const int32_t max = std::numeric_limits<int32_t>::max();
  const auto number = [&](const std::string& part) {
    return static_cast<int32_t>(parse_number(part, what, 1, max));
  };
  // If there is no separator, substr(0, npos) is the whole text. Both parts must be at least 1, so
  // a parsed pair never contains a zero.
  return {number(text.substr(0, at)), at == std::string::npos ? *second : number(text.substr(at + 1))};
}

// Parses a pixel format: four characters, or three and a byte value behind a backslash.
uint32_t parse_fourcc(const std::string& text) {
  // PXY\8 becomes P, X, Y and the byte 8. A text that ends with the backslash has only four
  // characters and is taken literally below.
  if (text.size() > 4 && text[3] == '\\')
    return H264OUT_FOURCC(text[0], text[1], text[2], parse_number(text.substr(4), "--fourcc", 0, 255));
  if (text.size() != 4) throw Failure("--fourcc: '" + text + "' has no four characters");
  return H264OUT_FOURCC(text[0], text[1], text[2], text[3]);
}

using Setter = std::function<void(Options&, const std::string& name, const std::string& value)>;

// For options where 0 or any other number is a real choice and "not given" must stay
// distinguishable, as with --qp 0. The overload below is for members that have a plain default.
Setter number(std::optional<int32_t> Options::*member, int32_t min, int32_t max) {
  return [=](Options& o, const std::string& name, const std::string& value) {
    o.*member = static_cast<int32_t>(parse_number(value, name, min, max));
  };
}

Setter number(int32_t Options::*member, int32_t min, int32_t max) {
  // The copies in the closure keep the member pointer and limits for as long as the table lives.
  return [=](Options& o, const std::string& name, const std::string& value) {
    o.*member = static_cast<int32_t>(parse_number(value, name, min, max));
  };
}

Setter text(std::string Options::*member) {
  return [=](Options& o, const std::string&, const std::string& value) { o.*member = value; };
}

// The first of --size, --fourcc and --rate creates the raw format and the others fill it in. So
// one of them alone is enough to make the input count as raw, and check_frame_input() then asks
// for the rest.
VideoFormat& raw(Options& o) {
  return o.raw ? *o.raw : o.raw.emplace();
}

constexpr int32_t kMax = std::numeric_limits<int32_t>::max();

// Only options that take a value belong here, because parse_options() consumes the next argument
// for each entry. Given twice, an option keeps its last value, except --set, which collects them
// in order.
const std::map<std::string, Setter> kOptions = {
    {"--size",
     [](Options& o, const std::string& name, const std::string& value) {
       std::tie(raw(o).width, raw(o).height) = parse_pair(value, 'x', name);
     }},
    {"--fourcc",
     [](Options& o, const std::string&, const std::string& value) { raw(o).fourcc = parse_fourcc(value); }},
    {"--rate",
     [](Options& o, const std::string& name, const std::string& value) {
       // Without this, 29.97 would be refused just as no whole number, with no hint at the
       // fraction to use.
       if (value.find('.') != std::string::npos)
         throw Failure("--rate takes whole numbers: 29.97 frames a second are 30000/1001");
       std::tie(raw(o).frames, raw(o).seconds) = parse_pair(value, '/', name, 1);
     }},
    {"--frames", number(&Options::frames, 1, kMax)},
    {"--type", number(&Options::type, 0, kMax)},
    {"--structure", number(&Options::structure, -1, 2)},
    {"--performance", number(&Options::performance, 0, 15)},
    {"--bitrate", number(&Options::bitrate, 1, kMax)},
    {"--qp", number(&Options::qp, 0, 51)},
    {"--pass", number(&Options::pass, 1, 2)},
    {"--threads", number(&Options::threads, 0, kMax)},
    {"--set", [](Options& o, const std::string&, const std::string& value) { o.fields.push_back(value); }},
    {"--recon", text(&Options::reconstruction)},
    {"--messages", text(&Options::messages)},
    {"--user-data-from", text(&Options::user_data_from)},
};

void check_frame_input(const Options& options) {
  // Zero means that the option was not given, since parse_pair() lets no zero through.
  if (options.raw && (options.raw->width == 0 || options.raw->fourcc == 0 || options.raw->frames == 0))
    throw Failure("raw frames need --size, --fourcc and --rate; a .y4m file takes none of them");
  // The name of the statistics file is made from OUTPUT, and "-" gives none.
  if (options.pass != 0 && options.output == "-")
    throw Failure("--pass needs an OUTPUT with a name, for its statistics");
  if (options.qp && options.bitrate)
    throw Failure("--qp and --bitrate exclude each other: a fixed quantiser takes the bits that it needs");
}

// `given` are the names of the options on the command line.
void check_stream_input(const Options& options, const std::vector<std::string>& given) {
  // A list of what is allowed, so a new option in kOptions is refused for streams until it is
  // added here. The names are compared, not the members, since a member with a default doesn't
  // show whether its option was given.
  static constexpr const char* kForStreams[] = {"--bitrate", "--rate", "--set", "--recon", "--messages"};
  for (const std::string& name : given)
    if (std::ranges::find(kForStreams, name) == std::end(kForStreams))
      throw Failure(name + " needs frames as input, not a stream");
  // The list above lets --bitrate through for both modes; here it becomes required for one and
  // forbidden for the other.
  if (options.stream == Options::kRecode && !options.bitrate) throw Failure("--recode needs --bitrate");
  if (options.stream == Options::kPassThrough && options.bitrate)
    throw Failure("--pass-through leaves the bit rate as it is; --recode changes it");
  if (options.stream == Options::kPassThrough && !options.reconstruction.empty())
    throw Failure("--recon shows nothing of a stream that isn't decoded");
}

// Compares resolved paths, so out.264, ./out.264 and a symbolic link to it are the same file.
bool is_same_file(const std::string& name, const std::string& other) {
  namespace fs = std::filesystem;
  // "-" is no path and equals only itself. Callers have to replace it if they mean the file behind
  // it.
  if (name == "-" || other == "-") return name == other;
  // With an error code the filesystem functions don't throw; a path that can't be resolved comes
  // out empty.
  std::error_code error;
  // Without an absolute path, the names of files that don't exist yet keep their spelling.
  const auto path_of = [&error](const std::string& file) {
    return fs::weakly_canonical(fs::absolute(file, error), error);
  };
  const fs::path path = path_of(name);  // empty for a pipe without a name, as /dev/stderr can be one
  // What exists but is no regular file, such as /dev/null, isn't replaced by an output, so it may
  // be named more than once.
  const bool is_device = fs::exists(path, error) && !fs::is_regular_file(path, error);
  return !path.empty() && !is_device && path == path_of(other);
}

// Whether this is /dev/stdout, or a name of the file behind it, as /dev/fd/1 can be one.
bool is_standard_output(const std::string& name) {
  namespace fs = std::filesystem;
  // Errors count as "no". That covers the empty names of outputs that aren't wanted, which
  // parse_options() passes as well.
  std::error_code error;
  return name == "/dev/stdout" ||
         (fs::is_regular_file(name, error) && fs::equivalent(name, "/dev/stdout", error));
}

// An output replaces what has its name: an input must not be lost that way, nor another output.
void check_files(const Options& options) {
  const std::string outputs[] = {options.output, options.reconstruction, options.messages};
  for (const std::string& output : outputs) {
    if (output.empty()) continue;
    // Standard input is looked up as /dev/stdin, so that a file redirected into the program is
    // recognised when it is also named as an output.
    for (const std::string& input : {options.input, options.user_data_from})
      if (is_same_file(output, input == "-" ? "/dev/stdin" : input))
        throw Failure(output + " is an input, too");
    // Starts behind the current element, so each pair is compared once and no output with itself.
    for (const std::string* other = &output + 1; other != std::end(outputs); ++other)
      if (is_same_file(output, *other)) throw Failure(output + " can take one output only");
  }
  // Two inputs may share a named file, as each opens it anew, but standard input can be read only
  // once.
  if (options.input == "-" && options.user_data_from == "-")
    throw Failure("standard input can be one input only");
}

}  // namespace

bool Options::sets(const std::string& field) const {
  // The equals sign keeps longer names apart: bit_rate_mode=1 doesn't count as setting bit_rate.
  return std::ranges::any_of(fields, [&](const std::string& set) { return set.starts_with(field + "="); });
}

Options parse_options(std::span<const char* const> arguments) {
  Options options;
  std::vector<std::string> files, given;
  // The index also moves inside the body, when an option takes its value.
  for (size_t i = 0; i < arguments.size(); ++i) {
    const std::string argument = arguments[i];
    if (argument == "--list-types") {
      options.list_types = true;
    } else if (argument == "--help" || argument == "-h") {
      options.help = true;
    } else if (argument == "--recode" || argument == "--pass-through") {
      const Options::Stream stream = argument == "--recode" ? Options::kRecode : Options::kPassThrough;
      // Repeating the same flag is harmless; only the other one is refused.
      if (options.stream != Options::kNone && options.stream != stream)
        throw Failure("--recode and --pass-through exclude each other");
      // Flags are not added to `given`, so check_stream_input() doesn't trip over --recode itself.
      options.stream = stream;
    } else if (argument == "-" || argument[0] != '-') {
      files.push_back(argument);
    } else {
      const auto option = kOptions.find(argument);
      if (option == kOptions.end()) throw Failure("there is no option " + argument + "; see --help");
      // The next argument is the value whatever it looks like, which is what lets --structure -1
      // work.
      if (++i == arguments.size()) throw Failure(argument + " needs a value");
      option->second(options, argument, arguments[i]);
      given.push_back(argument);
    }
  }
  // Leaves before the files are counted, so --help needs no INPUT and OUTPUT. Errors in the
  // arguments themselves have been thrown already.
  if (options.list_types || options.help) return options;
  if (files.size() != 2) throw Failure("needs an INPUT and an OUTPUT; see --help");
  options.input = files[0];
  options.output = files[1];
  // Opened by name, a file behind standard output would be replaced, and lose what others have written.
  for (std::string* const output : {&options.output, &options.reconstruction, &options.messages})
    if (is_standard_output(*output)) *output = "-";
  // The checks see the renamed outputs: --pass with /dev/stdout is refused like "-", and two
  // outputs that both lead to standard output are found to be the same.
  if (options.stream == Options::kNone) {
    check_frame_input(options);
  } else {
    check_stream_input(options, given);
  }
  check_files(options);
  return options;
}
