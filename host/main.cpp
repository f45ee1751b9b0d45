// h264enc: encodes a video file. An example of a program that uses the encoder.
#include <fcntl.h>
#include <h264out/h264out.h>
#include <unistd.h>

#include <array>
#include <optional>
#include <span>
#include <string>
#include <vector>

#include "console.h"
#include "failure.h"
#include "frame_reader.h"
#include "options.h"
#include "recoded_picture_writer.h"
#include "reconstruction_writer.h"
#include "session.h"
#include "settings.h"
#include "signals.h"
#include "statistics_file.h"
#include "user_data_reader.h"

namespace {

// Says so if something in a coded stream can't be used, and returns false then.
bool is_intact(const std::string& stream, const std::string& damage) {
  if (!damage.empty()) say("h264enc: parts of " + stream + " are left out; the first error was: " + damage);
  return damage.empty();
}

// What has been read is coded and kept, also if the input ends before its time: by a signal, or by a fault.
// Returns false if it does. Without frames there is nothing to keep, and `if_empty` says so.
bool ends_well(const std::string& fault, bool has_frames, const std::string& if_empty) {
  const std::string reason = is_interrupted() ? "interrupted" : fault;
  if (!has_frames) throw Failure(reason.empty() ? if_empty : reason);
  if (!reason.empty()) say("h264enc: " + reason + "; finishing the stream");
  answer_signals();
  return reason.empty();
}

void warn_of_size(double bit_rate, int32_t wanted) {
  if (bit_rate > 1.1 * wanted) say("warning: the stream can't be made as small as the bit rate asks");
}

void warn_of_filler(int64_t size, int64_t input_size) {
  if (static_cast<double>(size) > 1.1 * static_cast<double>(input_size))
    say("warning: the input has less than --bitrate, so the stream is larger: the rest is filler");
}

void sum_up(const Options& options, const EncoderSettings& settings, const Progress& progress) {
  const bool aims_at_rate =
      settings.bit_rate_mode == H264OUT_RATE_CBR || settings.bit_rate_mode == H264OUT_RATE_VBR;
  std::string remark;
  if (aims_at_rate && !options.bitrate && !options.sets("bit_rate"))
    remark =
        " (without --bitrate, the type aims at " + std::to_string((settings.bit_rate + 500) / 1000) + ")";
  const double bit_rate = progress.summarize(remark);
  // A short video may well have another rate, since its first picture takes many bits. A rate is out of reach
  // if the quantisers are coarse as well. Some pictures keep finer ones even then.
  constexpr int32_t kNearCoarsest = 9;
  if (aims_at_rate && progress.average_quant() > settings.max_quant - kNearCoarsest)
    warn_of_size(bit_rate, settings.bit_rate);
}

// Puts a frame with one record for each option that is set, in the order of frame.h. `reconstruction` and
// `user_data` are there if they are wanted.
void put_frame(Session& session, const uint8_t* frame, const VideoFormat& format,
               const std::string& complaint, std::optional<ReconstructionWriter>& reconstruction,
               std::optional<UserDataReader>& user_data) {
  std::array<void*, 2> records = {};
  size_t count = 0;
  uint32_t frame_options = 0;
  if (reconstruction) {
    frame_options |= H264OUT_FRAME_RECONSTRUCTED_PREVIEW;
    records[count++] = reconstruction->next_preview();
  }
  ExternalData side_data = {};
  if (user_data) {
    const std::span<const uint8_t> units = user_data->read_frame();
    side_data = {H264OUT_EXTERNAL_STREAM, H264OUT_STREAM_USER_DATA, static_cast<uint32_t>(units.size()),
                 units.data(), nullptr};
    frame_options |= H264OUT_FRAME_EXTERNAL_DATA;
    records[count++] = &side_data;
  }
  session.put_frame(frame, format, frame_options, records.data(), complaint);
}

// The functions that encode return false if the stream is finished, but lacks something of the input.

bool encode(const Options& options) {
  FrameReader reader(options.input, options.raw);
  std::optional<UserDataReader> user_data;
  if (!options.user_data_from.empty()) user_data.emplace(options.user_data_from);
  const EncoderSettings settings = make_settings(options, reader.format());
  catch_signals();

  std::optional<ReconstructionWriter> reconstruction;
  if (!options.reconstruction.empty()) reconstruction.emplace(options.reconstruction, settings);
  std::optional<StatisticsFile> statistics;
  if (options.pass != 0) statistics.emplace(options.output + ".stats", options.pass);
  Session session(options, settings);

  const uint32_t pass = options.pass == 1   ? H264OUT_INIT_FIRST_PASS
                        : options.pass == 2 ? H264OUT_INIT_SECOND_PASS
                                            : 0;
  ByteStream* const statistics_stream = statistics ? &*statistics : nullptr;
  void* const session_records[] = {statistics_stream};
  session.start(pass, session_records);

  int32_t frames = 0;
  for (; frames < options.frames; ++frames) {
    const uint8_t* const frame = reader.read();
    if (frame == nullptr) break;
    put_frame(session, frame, reader.format(), "the encoder refuses frame " + std::to_string(frames),
              reconstruction, user_data);
  }
  const bool whole = ends_well(reader.fault(), frames != 0, "the input has no frames");
  session.finish();

  session.keep();  // first: if another output has failed, the stream stays
  if (reconstruction) reconstruction->keep();
  if (statistics) statistics->keep();
  sum_up(options, settings, session.progress());
  if (whole && statistics && !statistics->had_same_pictures())
    say("warning: --pass 1 had another number of pictures: both passes need the same video");
  return (!user_data || is_intact("the user data", user_data->damage())) && whole;
}

// Gives a coded stream to the encoder, piece by piece. The encoder's settings need the size of some video,
// but the stream keeps its own.
bool put_stream(const Options& options) {
  VideoFormat format = {.width = 352, .height = 288, .fourcc = H264OUT_FOURCC_I420, .frames = 25};
  if (options.raw) {
    format.frames = options.raw->frames;
    format.seconds = options.raw->seconds;
  }
  InputFile input(options.input);
  const EncoderSettings settings = make_settings(options, format);
  catch_signals();
  std::optional<RecodedPictureWriter> pictures;
  if (!options.reconstruction.empty()) pictures.emplace(options.reconstruction);
  Session session(options, settings);

  void* const session_records[] = {reinterpret_cast<void*>(RecodedPictureWriter::hook())};
  session.start(pictures ? H264OUT_INIT_PICTURE_HOOK : 0, session_records);
  const uint16_t mode = options.stream == Options::kRecode ? H264OUT_STREAM_RECODE : H264OUT_STREAM_PASS;
  int64_t input_size = 0;
  std::vector<uint8_t> piece(1 << 16);
  while (const size_t size = input.read(piece.data(), piece.size())) {
    if (is_y4m({piece.data(), size})) throw Failure("the input is a .y4m file, not an H.264 stream");
    session.put_stream(mode, {piece.data(), size});
    input_size += static_cast<int64_t>(size);
  }
  session.end_stream();
  // A container may well look like a damaged stream.
  const std::string reason = session.damage().empty() ? "the input has no pictures" : session.damage();
  const std::string if_empty = reason + " (the input must be a raw H.264 stream, as in .264 files)";
  const bool whole = ends_well(input.fault(), session.progress().has_frames(), if_empty);
  session.finish();

  session.keep();
  if (pictures) pictures->keep();
  const double bit_rate = session.progress().summarize();
  if (options.stream == Options::kRecode) {
    warn_of_size(bit_rate, *options.bitrate);
    warn_of_filler(session.progress().bytes(), input_size);
  }
  return is_intact("the input", session.damage()) && whole;
}

bool run(const Options& options) {
  if (options.help) {
    std::fputs(kUsage, stdout);
  } else if (options.list_types) {
    list_types();
  } else {
    return options.stream != Options::kNone ? put_stream(options) : encode(options);
  }
  return true;
}

}  // namespace

int main(int count, char** arguments) {
  // Files that are opened later must not take the place of a standard stream that is closed: what the program
  // says would go into them.
  for (const int stream : {STDIN_FILENO, STDOUT_FILENO, STDERR_FILENO})
    if (fcntl(stream, F_GETFD) < 0) open("/dev/null", O_RDONLY);  // gets the lowest free number
  try {
    return run(parse_options({arguments + 1, arguments + count})) ? 0 : 1;
  } catch (const std::exception& error) {
    say(std::string("h264enc: ") + error.what());
    return 1;
  }
}
