// h264enc: encodes a video file. An example of a program that uses the encoder.
#include <h264out/h264out.h>

#include <csignal>
#include <memory>
#include <optional>

#include "console.h"
#include "failure.h"
#include "frame_reader.h"
#include "message_log.h"
#include "options.h"
#include "output_file.h"
#include "output_stream.h"
#include "reconstruction_writer.h"
#include "settings.h"
#include "statistics_file.h"

namespace {

volatile std::sig_atomic_t interrupted = 0;

// The first signal ends the encoding in good order, the second the program.
void interrupt(int signal) {
  interrupted = 1;
  std::signal(signal, SIG_DFL);
}

using Encoder = std::unique_ptr<EncoderInstance, decltype(&h264OutVideoFree)>;

void encode(const Options& options) {
  FrameReader reader(options.input, options.raw);
  const VideoFormat& format = reader.format();
  const EncoderSettings settings = make_settings(options, format);

  // The encoder uses all of these until it is done, so it is made last.
  OutputFile file(options.output);
  std::optional<MessageLog> log;
  if (!options.messages.empty()) log.emplace(options.messages);
  std::optional<ReconstructionWriter> reconstruction;
  if (!options.reconstruction.empty()) reconstruction.emplace(options.reconstruction, settings);
  std::optional<StatisticsFile> statistics;
  if (options.pass != 0) statistics.emplace(options.output + ".stats", options.pass);
  Progress progress;
  OutputStream stream(file, log ? &*log : nullptr, progress);

  const Encoder encoder(h264OutVideoNew(get_rc, &settings), h264OutVideoFree);
  if (!encoder) throw Failure(take_error("the encoder cannot be created"));
  const auto check = [&](int32_t result, const std::string& complaint) {
    if (result == H264OUT_OK) return;
    if (!file.good()) file.keep();  // knows better what has gone wrong
    throw Failure(take_error(complaint));
  };

  const uint32_t pass = options.pass == 1   ? H264OUT_INIT_FIRST_PASS
                        : options.pass == 2 ? H264OUT_INIT_SECOND_PASS
                                            : 0;
  ByteStream* const statistics_stream = statistics ? &*statistics : nullptr;
  void* const session_records[] = {statistics_stream};
  check(h264OutVideoInit(encoder.get(), &stream, pass, session_records), "the encoder cannot be started");

  int32_t frames = 0;
  for (; frames < options.frames; ++frames) {
    const uint8_t* const frame = reader.read();
    if (frame == nullptr) break;
    if (interrupted) throw Failure("interrupted");
    void* const frame_records[] = {reconstruction ? reconstruction->next_preview() : nullptr};
    const int32_t result =
        h264OutVideoPutFrame(encoder.get(), frame, 0, format.width, format.height, format.fourcc,
                             reconstruction ? H264OUT_FRAME_RECONSTRUCTED_PREVIEW : 0, frame_records);
    check(result, "the encoder refuses frame " + std::to_string(frames));
  }
  if (frames == 0) throw Failure("the input has no frames");
  check(h264OutVideoDone(encoder.get(), 0), "the encoder has failed");

  if (reconstruction) reconstruction->keep();
  if (log) log->keep();
  if (statistics) statistics->keep();
  file.keep();
  progress.summarize(format.frame_rate());
}

}  // namespace

int main(int count, char** arguments) {
  std::signal(SIGINT, interrupt);
  std::signal(SIGTERM, interrupt);
  try {
    const Options options = parse_options({arguments + 1, arguments + count});
    if (options.help) {
      std::fputs(kUsage, stdout);
    } else if (options.list_types) {
      list_types();
    } else {
      encode(options);
    }
    return 0;
  } catch (const std::exception& error) {
    say(std::string("h264enc: ") + error.what());
    return 1;
  }
}
