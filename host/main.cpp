// h264enc: encodes a video file. An example of a program that uses the encoder.
#include <h264out/h264out.h>
#include <unistd.h>

#include <array>
#include <csignal>
#include <memory>
#include <optional>
#include <span>

#include "console.h"
#include "failure.h"
#include "frame_reader.h"
#include "message_log.h"
#include "options.h"
#include "output_file.h"
#include "output_stream.h"
#include "recoded_picture_writer.h"
#include "reconstruction_writer.h"
#include "settings.h"
#include "statistics_file.h"
#include "stream_file.h"

namespace {

volatile std::sig_atomic_t interrupted = 0;

// A signal may come just before a read that waits for ever. So another one follows every second.
void interrupt_again(int) {
  alarm(1);
}

// The first signal ends the encoding in good order, the second the program.
void interrupt(int signal) {
  interrupted = 1;
  std::signal(signal, SIG_DFL);
  alarm(1);
}

void catch_signals() {
  struct sigaction action = {};  // without SA_RESTART, so that a signal also ends a read that waits
  action.sa_handler = interrupt;
  sigaction(SIGINT, &action, nullptr);
  sigaction(SIGTERM, &action, nullptr);
  action.sa_handler = interrupt_again;
  sigaction(SIGALRM, &action, nullptr);
}

// An encoder and everything that it delivers to.
class Session {
 public:
  Session(const Options& options, const EncoderSettings& settings)
      : file_(options.output),
        log_(options.messages.empty() ? nullptr : std::make_unique<MessageLog>(options.messages)),
        stream_(file_, log_.get(), progress_),
        encoder_(h264OutVideoNew(get_rc, &settings), h264OutVideoFree) {
    if (!encoder_) throw Failure(take_error("the encoder cannot be created"));
  }

  void start(uint32_t options, void* const* records) {
    take_error("");  // drops what the check of the settings has said of values that it lets pass
    check(h264OutVideoInit(encoder_.get(), &stream_, options, records), "the encoder cannot be started");
    // With damaged statistics the encoder makes a first pass of the second, and only prints an error.
    const std::string error = take_error("");
    if (!error.empty()) throw Failure(error);
  }
  void put(const uint8_t* frame, const VideoFormat& format, uint32_t options, void* const* records,
           const std::string& complaint) {
    if (interrupted) throw Failure("interrupted");
    check(h264OutVideoPutFrame(encoder_.get(), frame, 0, format.width, format.height, format.fourcc, options,
                               records),
          complaint);
  }
  void finish() { check(h264OutVideoDone(encoder_.get(), 0), "the encoder has failed"); }

  void keep() {
    if (log_) log_->keep();
    file_.keep();
  }
  const Progress& progress() const { return progress_; }

 private:
  void check(int32_t result, const std::string& complaint) {
    if (result == H264OUT_OK) return;
    if (!file_.good()) file_.keep();  // throws what has gone wrong with the file
    throw Failure(take_error(complaint));
  }

  OutputFile file_;
  std::unique_ptr<MessageLog> log_;
  Progress progress_;
  OutputStream stream_;
  std::unique_ptr<EncoderInstance, decltype(&h264OutVideoFree)> encoder_;  // uses the others until it is gone
};

void warn_of_size(double bit_rate, int32_t wanted) {
  if (bit_rate > 1.1 * wanted) say("warning: the stream can't be made as small as the bit rate asks");
}

void encode(const Options& options) {
  FrameReader reader(options.input, options.raw);
  const VideoFormat& format = reader.format();
  const EncoderSettings settings = make_settings(options, format);

  std::optional<ReconstructionWriter> reconstruction;
  if (!options.reconstruction.empty()) reconstruction.emplace(options.reconstruction, settings);
  std::optional<StatisticsFile> statistics;
  if (options.pass != 0) statistics.emplace(options.output + ".stats", options.pass);
  std::optional<StreamFile> side_stream;
  if (!options.user_data_from.empty()) side_stream.emplace(options.user_data_from);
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
    // One record for each option that is set, in the order of frame.h.
    std::array<void*, 2> records = {};
    size_t count = 0;
    uint32_t frame_options = 0;
    if (reconstruction) {
      frame_options |= H264OUT_FRAME_RECONSTRUCTED_PREVIEW;
      records[count++] = reconstruction->next_preview();
    }
    ExternalData side_data = {};
    if (side_stream) {
      const std::span<const uint8_t> unit = side_stream->read_access_unit();
      side_data = {H264OUT_EXTERNAL_STREAM, H264OUT_STREAM_USER_DATA, static_cast<uint32_t>(unit.size()),
                   unit.data(), nullptr};
      frame_options |= H264OUT_FRAME_EXTERNAL_DATA;
      records[count++] = &side_data;
    }
    session.put(frame, format, frame_options, records.data(),
                "the encoder refuses frame " + std::to_string(frames));
  }
  if (frames == 0) throw Failure("the input has no frames");
  session.finish();

  if (reconstruction) reconstruction->keep();
  if (statistics) statistics->keep();
  session.keep();
  const double bit_rate = session.progress().summarize();
  // A short video may well have another rate, since its first picture takes many bits.
  const bool aims_at_rate =
      settings.bit_rate_mode == H264OUT_RATE_CBR || settings.bit_rate_mode == H264OUT_RATE_VBR;
  if (aims_at_rate && session.progress().average_quant() > settings.max_quant - 2)
    warn_of_size(bit_rate, settings.bit_rate);
}

// Gives a coded stream to the encoder, piece by piece. The encoder's settings need the size of some video,
// but the stream keeps its own.
void put_stream(const Options& options) {
  VideoFormat format = {.width = 352, .height = 288, .fourcc = H264OUT_FOURCC_I420, .frames = 25};
  if (options.raw) {
    format.frames = options.raw->frames;
    format.seconds = options.raw->seconds;
  }
  StreamFile input(options.input);
  std::optional<RecodedPictureWriter> pictures;
  if (!options.reconstruction.empty()) pictures.emplace(options.reconstruction);
  Session session(options, make_settings(options, format));

  void* const session_records[] = {reinterpret_cast<void*>(RecodedPictureWriter::hook())};
  session.start(pictures ? H264OUT_INIT_PICTURE_HOOK : 0, session_records);
  const uint16_t mode = options.stream == Options::kRecode ? H264OUT_STREAM_RECODE : H264OUT_STREAM_PASS;
  for (std::span<const uint8_t> bytes; !(bytes = input.read_piece()).empty();) {
    ExternalData piece = {H264OUT_EXTERNAL_STREAM, mode, static_cast<uint32_t>(bytes.size()), bytes.data(),
                          nullptr};
    void* const records[] = {&piece};
    session.put(nullptr, {}, H264OUT_FRAME_EXTERNAL_DATA, records, "the encoder refuses the stream");
  }
  session.finish();
  if (!session.progress().has_frames())
    throw Failure("the input has no pictures: it must be a raw H.264 stream, as in .264 files");

  if (pictures) pictures->keep();
  session.keep();
  const double bit_rate = session.progress().summarize();
  if (options.stream == Options::kRecode) warn_of_size(bit_rate, *options.bitrate);
}

}  // namespace

int main(int count, char** arguments) {
  catch_signals();
  try {
    const Options options = parse_options({arguments + 1, arguments + count});
    if (options.help) {
      std::fputs(kUsage, stdout);
    } else if (options.list_types) {
      list_types();
    } else if (options.stream != Options::kNone) {
      put_stream(options);
    } else {
      encode(options);
    }
    return 0;
  } catch (const std::exception& error) {
    say(std::string("h264enc: ") + (interrupted ? "interrupted" : error.what()));
    return 1;
  }
}
