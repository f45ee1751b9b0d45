#include "engine/engine.h"

#include <algorithm>
#include <optional>
#include <thread>
#include <utility>

#include "bitstream/composer.h"
#include "bitstream/parameter_sets.h"
#include "engine/encode_summary.h"
#include "engine/given_access_unit.h"
#include "engine/picture_coder.h"
#include "runtime/cpu.h"
#include "settings/clamp.h"

namespace h264out {
namespace {

// Returns true if the encoder may use all of many processors. Then the host's thread, which prepares frames,
// takes one of them, and codes rows while it has to wait: a worker in its place would make a row lose its
// processor again and again, and hold up all rows below it.
bool host_codes_rows(const InternalSettings& settings, int processors) {
  constexpr int kManyProcessors = 6;
  return settings.DetachThreads != 0 && processors >= kManyProcessors &&
         (settings.NumThreads == 0 || settings.NumThreads == processors);
}

// Returns how many threads the pool has. The loop's thread codes rows beside them.
int worker_count(const InternalSettings& settings, int processors) {
  const int threads = settings.NumThreads == 0 ? processors : settings.NumThreads;
  return threads == 1 ? 0 : std::max(threads - 1 - host_codes_rows(settings, processors), 1);
}

// Returns how many pictures are coded at the same time. A few are enough, since each keeps many threads busy.
int32_t parallel_pictures(const InternalSettings& settings, int processors) {
  if (settings.DetachThreads == 0) return 1;
  if (settings.NumParallelPics != 0) return settings.NumParallelPics;
  const int threads = settings.NumThreads > 0 ? settings.NumThreads : processors;
  return threads < 16 ? 2 : threads < 32 ? 3 : 4;
}

// Brings the settings into their ranges. Returns false if that does not make them valid.
bool make_valid(InternalSettings& settings, const FrameInfo& frame) {
  if (!clamp_settings(settings, frame)) return false;
  // Film grain is not preserved on the plain level (see cpu_opt in the public header).
  if (cpu_level(settings.CpuOpt) == CpuLevel::plain) settings.FGOStrength = 0;
  return true;
}

}  // namespace

// Everything that lives from start() to stop(). Members are destroyed in reverse order: first the loop, then
// what it uses.
struct EncoderEngine::Run {
  Run(const CodingParamsPtr& params, const InternalSettings& settings, VideoCallback& callback,
      StatsStore* stats, PictureHook hook, const HostCallbacks& host, std::pmr::memory_resource* memory)
      : settings(settings),
        host(host),
        hook(hook),
        level(cpu_level(settings.CpuOpt)),
        workers(worker_count(settings, processors), memory, host_codes_rows(settings, processors)),
        source({params, pictures}, workers, bell, host, memory),
        changes(settings, memory),
        reporter(callback, *params, level),
        coder({params, source, workers, bell, level, pictures, changes, reporter, stats, host, memory}),
        loop(coder, bell, pictures, memory),
        loop_thread(1, memory),
        loop_task(loop_thread) {
    loop_task.fork([this] { run_loop(); });
  }
  ~Run() { stop(); }

  // Does work without which the stream is not whole, so an exception from it makes the run fail. Returns
  // false if the run has failed, now or before.
  template <class Work>
  bool attempt(Work work) {
    try {
      work();
    } catch (const std::exception& error) {
      broken = true;
      host.err_printf("H.264 Encoder Error: %s", error.what());
    }
    return !failed();
  }

  void run_loop() {
    loop_thread_id = std::this_thread::get_id();
    attempt([this] { loop.run(); });
    loop_thread_id = std::thread::id();  // join() may have run the loop on the host's thread
    source.abort();
    coder.loop_has_ended();
  }

  void stop() {
    coder.stop();
    source.abort();
    loop_task.join();
  }

  // Whether the engine has called this thread to deliver, and therefore waits for it.
  bool delivers_here() const {
    const std::thread::id self = std::this_thread::get_id();
    return self == loop_thread_id.load() || self == delivering_thread_id.load();
  }
  bool failed() const { return broken || reporter.failed(); }

  const InternalSettings& settings;  // the engine's, with all changes
  const HostCallbacks& host;
  const PictureHook hook;
  const CpuLevel level;
  const int processors = processor_count();
  const int32_t pictures = parallel_pictures(settings, processors);  // that are coded at the same time
  Bell bell;
  SharedThreadPool workers;
  SourceQueue source;
  SettingsChanges changes;
  PictureReporter reporter;
  PictureCoder coder;
  PictureLoop loop;
  std::atomic<std::thread::id> loop_thread_id;
  std::atomic<std::thread::id> delivering_thread_id;  // the host's, while it delivers in place of the loop
  std::atomic<bool> broken = false;                   // out of memory while coding
  SharedThreadPool loop_thread;
  ForkJoin loop_task;

  // Only the host's thread uses the following members.
  TransrateEntry& streams(std::pmr::memory_resource* memory) {
    if (!transrater)
      transrater = make_owned<TransrateEntry>(
          memory, TransrateEntry::Setup{settings, coder, reporter, hook, level, host, memory});
    return *transrater;
  }
  Owned<TransrateEntry> transrater;  // made for the first coded stream
  bool frames_put = false;           // since the last flush
  bool loop_stopped = false;
  std::optional<StreamPiece::Mode> stream;  // set while the input is a coded stream
  bool stream_was_cut = false;              // its last picture is lost, and the next flush has to tell
};

EncoderEngine::EncoderEngine(const HostCallbacks& host, std::pmr::memory_resource* memory)
    : host_(host), memory_(memory), config_param_set_(memory) {}

EncoderEngine::~EncoderEngine() = default;

bool EncoderEngine::set_settings(InternalSettings settings, const FrameInfo& frame) {
  if (!make_valid(settings, frame)) return false;
  settings_ = settings;
  frame_ = frame;
  return true;
}

bool EncoderEngine::update_settings(InternalSettings settings) {
  if (!make_valid(settings, frame_)) return false;
  if (run_) {
    const CodingParamsPtr params = derive_coding_params(settings, frame_, {}, memory_);
    run_->changes.queue(settings, run_->source.next_input_number());
    run_->source.update(*params);
  }
  settings_ = settings;
  return true;
}

bool EncoderEngine::set_config_param_set(std::span<const uint8_t> bytes) {
  if (bytes.empty() || bytes.size() > 4096) return false;
  config_param_set_.assign(bytes.begin(), bytes.end());
  if (run_) run_->changes.set_config_param_set(bytes);
  return true;
}

CodingParamsPtr EncoderEngine::derive() const {
  return derive_coding_params(settings_, frame_, config_param_set_, memory_);
}

bool EncoderEngine::start(VideoCallback& callback, StatsStore* stats, PictureHook hook) {
  if (run_) return false;
  if (QualityMonitor::is_present()) settings_.CalcQuality |= kMeasurePsnr;
  try {
    run_ = make_owned<Run>(memory_, derive(), settings_, callback, stats, hook, host_, memory_);
  } catch (const std::exception& error) {
    host_.err_printf("H.264 Encoder Error: %s", error.what());
    state_ = kStopped;
    return false;
  }
  state_ = kRunning;
  return true;
}

bool EncoderEngine::is_own_thread() const {
  return run_ && run_->delivers_here();
}

EncoderEngine::PutResult EncoderEngine::put_frame(const EncodeRequest& request) {
  if (!run_) return kNotRunning;
  if (is_own_thread() || run_->failed()) return kRefused;
  if (request.given_access_unit != nullptr) {
    const std::span unit(request.given_access_unit, request.given_size);
    // Every picture of these formats is an IDR picture, so a change of the settings holds from this one on.
    if (const char* reason = find_unusable(unit, *derive(), memory_)) {
      host_.err_printf("H.264/AVC Error: The access unit can't be used: %s.", reason);
      return kRefused;
    }
  }
  end_stream();
  if (run_->failed()) return kRefused;
  run_->frames_put = true;
  run_->reporter.count_received(1);
  const auto result = static_cast<PutResult>(run_->source.put_frame(request));
  if (result != kAccepted) run_->reporter.count_received(-1);
  return result;
}

// Lets this thread deliver pictures while the loop has nothing to do. For that time, it counts as one of the
// engine's: what the host's callback must not call is refused here, too.
template <class Work>
bool EncoderEngine::deliver_here(Work work) {
  run_->delivering_thread_id = std::this_thread::get_id();
  bool good = false;
  try {
    good = work();
  } catch (const std::exception& error) {  // only the stream is lost
    host_.err_printf("H.264 Encoder Error: %s", error.what());
    run_->transrater.reset();
  }
  run_->delivering_thread_id = std::thread::id();
  return good && !run_->failed();
}

bool EncoderEngine::begin_stream(StreamPiece::Mode mode) {
  if (!run_ || is_own_thread() || run_->failed() || run_->loop_stopped) return false;
  if (run_->stream == mode) return true;
  if (run_->frames_put) flush_frames();
  end_stream();
  // The buffer model and the delays of the stream follow the settings with which it begins.
  if (run_->failed() || !run_->attempt([this] { run_->coder.take_changes(); })) return false;
  run_->stream = mode;
  return true;
}

bool EncoderEngine::put_stream(const StreamPiece& piece) {
  if (!begin_stream(piece.mode)) return false;
  return deliver_here([&] { return run_->streams(memory_).put(piece); });
}

// Ends the coded stream, if there is one. On the time line, the frames that follow go on where it ends.
void EncoderEngine::end_stream() {
  if (!run_->stream) return;
  run_->stream.reset();
  // Memory may have run out. Then the rest of the stream is gone, and a call has failed.
  if (run_->transrater && !deliver_here([this] { return run_->transrater->end_stream(); }))
    run_->stream_was_cut = true;
  run_->source.skip_ticks(run_->coder.end_stream());
}

bool EncoderEngine::collect_user_data(std::span<const uint8_t> stream, const HostUserDataItem*& list) {
  if (!run_ || is_own_thread() || run_->failed()) return false;
  end_stream();  // not later: if memory runs out there, the list is lost
  return run_->streams(memory_).collect_user_data(stream, list);
}

bool EncoderEngine::flush() {
  if (!run_) return true;
  if (is_own_thread()) return false;
  if (run_->stream)
    end_stream();
  else
    flush_frames();
  if (!std::exchange(run_->stream_was_cut, false)) return !run_->failed();
  host_.err_printf("%s", kNotAttached);
  return false;
}

void EncoderEngine::flush_frames() {
  run_->frames_put = false;
  if (!run_->attempt([this] { run_->source.flush(); })) {
    run_->stop();
    return;
  }
  run_->coder.wait_until_drained();
  // Only now, since waiting changes are not meant for the frames before the flush.
  run_->changes.input_restarts();
}

void EncoderEngine::stop_loop() {
  if (!run_ || is_own_thread()) return;
  run_->stop();
  run_->loop_stopped = true;
  run_->stream.reset();
  if (run_->transrater) run_->transrater->abort();
}

bool EncoderEngine::finish_stream() {
  if (!run_) return true;
  if (run_->failed()) return false;
  // The loop has ended, so this thread delivers in its place.
  run_->delivering_thread_id = std::this_thread::get_id();
  const bool delivered = run_->attempt([this] {
    BitWriter unit(memory_);
    if (Composer(memory_).compose_end_of_sequence(settings_, unit))
      run_->reporter.deliver_unit_without_picture(unit.bytes());
  });
  run_->delivering_thread_id = std::thread::id();
  return delivered;
}

void EncoderEngine::stop() {
  if (!run_) return;
  run_->stop();  // the callback may still ask for statistics
  run_->coder.sum_up_warnings();
  last_statistics_ = run_->reporter.statistics();
  run_.reset();
  state_ = kStopped;
}

std::pmr::vector<uint8_t> EncoderEngine::parameter_sets() const {
  const CodingParamsPtr params = derive();
  const bool start_code = settings_.AnnexB != 0;
  BitWriter scratch(memory_), out(memory_);
  write_sps(scratch, out, params->seq, start_code);
  for (const PicParams& pic : params->pic_params) write_pps(scratch, out, params->seq, pic, start_code);
  const std::span<const uint8_t> bytes = out.bytes();
  return {bytes.begin(), bytes.end(), memory_};
}

EncoderStatistics EncoderEngine::statistics() const {
  return run_ ? run_->reporter.statistics() : last_statistics_;
}

bool EncoderEngine::print_quality_summary(std::FILE* file) const {
  if (file == nullptr) return false;
  print_encode_summary(*file, statistics(), settings_.PrintProgress, 0);
  return true;
}

}  // namespace h264out
