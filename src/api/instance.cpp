/*
 * Drives the engine for a host, from configure() through sessions that begin with init() and end
 * with done(). A frame has its size made even and its options read, and then goes to the engine as
 * a request, while pieces of a coded stream take their own way through put_stream(). The engine
 * writes to `output_`, which wraps the host's byte stream, and once that has failed, frames are
 * refused and done() reports failure. `flushed_` records whether the engine may still hold input,
 * so that done() knows if it has to flush. Calls that change a running engine are refused on its
 * own threads.
 */
#include "api/instance.h"

#include <algorithm>
#include <exception>
#include <optional>
#include <string>

#include "api/code_text.h"
#include "api/product_info.h"
#include "api/summary.h"
#include "csc/formats.h"
#include "runtime/cpu.h"
#include "settings/convert.h"
#include "settings/host_settings.h"

using namespace h264out;

namespace {

// Gives a frame back to the host when the encoder is done with it, whatever has happened.
class FrameRelease {
 public:
  explicit FrameRelease(FrameDescriptor& frame) : frame_(frame) {}
  // As a destructor, this runs on early returns and exceptions alike.
  ~FrameRelease() {
    if (frame_.release != nullptr) frame_.release(&frame_);
  }
  // A copy would give the same frame back twice.
  FrameRelease(const FrameRelease&) = delete;

 private:
  FrameDescriptor& frame_;
};

// This is called after make_size_even(), so a frame that was 1 pixel wide has a width of 0 by now
// and is refused.
bool fits_its_format(const FrameDescriptor& frame) {
  const FramePlane& first = frame.plane[0];
  return first.width > 0 && first.height > 0 && csc_frame_size_fits(frame.fourcc, first.width, first.height);
}

// Returns false if a luma line of a frame in one piece belongs to half a sample of chroma, too: then its size
// doesn't tell that of a chroma line.
bool has_whole_chroma_lines(uint32_t fourcc, int32_t line_size) {
  const CscFourcc* const code = find_csc_fourcc(fourcc);
  // An unknown code passes, because fits_its_format() refuses it later.
  if (code == nullptr || code->placement == CscFourcc::kAligned) return true;
  const CscFormatInfo& format = csc_format_info(code->format);
  // With group_bytes 1, chroma_h 2 and luma_h 1, the line size must be a multiple of 2: 102
  // passes, 101 doesn't.
  return format.planes() == 1 || format.chroma_h == format.luma_h ||
         line_size % (format.group_bytes * format.chroma_h / format.luma_h) == 0;
}

// Rounds an odd size down. If the planes of a frame lie in one piece, their positions follow from its real
// size, so they are worked out first. Returns false if that is not possible.
bool make_size_even(FrameDescriptor& frame) {
  FramePlane& first = frame.plane[0];
  const bool in_one_piece =
      first.data != nullptr && frame.plane[1].data == nullptr && frame.plane[2].data == nullptr;
  // This check comes before any change, so a refused frame still has its real size.
  if (in_one_piece && first.width % 2 != 0 && !has_whole_chroma_lines(frame.fourcc, first.line_size))
    return false;
  // The layout is needed if rounding would move a plane. With a line size of 100 and a height of
  // 101, luma fills 10100 bytes, and a height of 100 would place the next plane one line too
  // early. An odd width matters only if the line size has to follow from it.
  if (in_one_piece && (first.height % 2 != 0 || (first.width % 2 != 0 && first.line_size == 0))) {
    // Without a line size, the real width determines how long the lines are. With one, the rounded
    // width is enough.
    const int32_t width = first.line_size == 0 ? first.width : first.width - first.width % 2;
    const std::optional<CscPlaneLayout> layout =
        csc_plane_layout(frame.fourcc, width, first.height, first.line_size);
    if (!layout) return false;
    const auto* const data = static_cast<const uint8_t*>(first.data);
    for (uint32_t i = 0; i < layout->planes; ++i) {
      frame.plane[i].data = data + layout->offset[i];
      frame.plane[i].line_size = layout->line_size[i];
    }
  }
  // Only the size of the first plane is rounded, as later steps take the frame's size from there.
  first.width -= first.width % 2;
  first.height -= first.height % 2;
  return true;
}

// Returns the name of a function that the encoder needs of the output stream, but the host has left out, or
// null.
const char* missing_function(const ByteStream& output) {
  // The host learns of the first missing function only, in this order.
  if (output.request == nullptr) return "request";
  if (output.confirm == nullptr) return "confirm";
  if (output.chunk_size == nullptr) return "chunk_size";
  return output.auxinfo == nullptr ? "auxinfo" : nullptr;
}

}  // namespace

// The lambda reads `engine_`, which is listed after `output_`, so it must not be called before
// construction is complete.
EncoderInstance::EncoderInstance(const HostCallbacks& host, const HostMemory& memory)
    : host_(host),
      memory_(memory),
      output_(
          this, host_, [this] { return engine_.statistics(); }, &memory_),
      multipass_(&memory_),
      engine_(host_, &memory_) {}

EncoderInstance::~EncoderInstance() {
  debug("H.264/AVC: Destroying encoder instance ...");
}

bool EncoderInstance::configure(const EncoderSettings& given) {
  host_.inf_printf("Creating %s H.264/AVC video encoder ...", kEditionName);
  host_.inf_printf("  Version:  %s", kVersion);
  debug("H.264/AVC: Creating new encoder instance ...");

  // The check works on a copy, so the host's settings stay as given. Only kInvalid ends the
  // creation.
  EncoderSettings checked = given;
  if (check_host_settings(host_, checked) == SettingsResult::kInvalid) {
    debug("H.264/AVC: \t \t check settings failed.");
    return false;
  }
  InternalSettings settings = to_internal_settings(checked);
  if (settings.WriteSettingsInfo != 0) {
    const bool loaded = module_.load(host_);
    // The order of the two conditions matters: param_set() may be called only once the module is
    // loaded.
    if (!loaded || !take_param_set(checked)) {
      host_.wrn_printf(loaded ? "QXAPI_GetParamSet failed." : "Failed to load config library.");
      // The module is optional. Without its parameter set the encoder is still created, but no
      // longer tries to write the settings.
      settings.WriteSettingsInfo = 0;
    }
  }
  FrameInfo frame;
  frame.Width = checked.width;
  frame.Height = checked.height;
  if (!engine_.set_settings(settings, frame)) {
    debug("H.264/AVC: \t \t set settings failed.");
    return false;
  }
  // A std::string guarantees the terminating zero that %s needs.
  const std::string level(cpu_level_name(settings.CpuOpt));
  host_.inf_printf("  Platform: Linux 64bit (%s)", level.c_str());
  return true;
}

bool EncoderInstance::take_param_set(const EncoderSettings& settings) {
  return engine_.set_config_param_set(module_.param_set(settings, &memory_));
}

bool EncoderInstance::init(ByteStream& output, uint32_t options, void* const* records) {
  if (running()) return refuse_call("a session is running already");
  debug("H.264/AVC: Initializing encoder instance ...");
  if (const char* const missing = missing_function(output)) {
    host_.err_printf("H.264/AVC Error: The output stream lacks the function %s.", missing);
    return false;
  }
  // Previews, time stamps and the number offset last from frame to frame. Without this reset, a
  // new session would begin with pointers to records of the previous one.
  frame_options_ = {};
  flushed_ = false;

  // guarded() would catch the exception as well, but only here can its text reach the host.
  try {
    if (start_session(output, options, records)) return true;
  } catch (const std::exception& error) {
    host_.err_printf("H.264 Encoder Error: %s", error.what());
  }
  debug("H.264/AVC: \t \t failed.");
  return false;
}

// The result is false in every case, so that a check can be written as `condition ||
// refuse_call(...)`.
bool EncoderInstance::refuse_call(const char* reason) const {
  host_.err_printf("H.264/AVC Error: %s", reason);
  return false;
}

bool EncoderInstance::has_session() const {
  return running() || refuse_call("no session is running");
}

bool EncoderInstance::is_hosts_thread() const {
  return !engine_.is_own_thread() || refuse_call("the encoder was called on its own thread");
}

bool EncoderInstance::start_session(ByteStream& output, uint32_t options, void* const* records) {
  // The session's changes are made to a copy, and reach the engine with set_settings() below.
  InternalSettings settings = engine_.settings();
  // The terminating zero is copied too, so VersionText needs room for it.
  std::copy(std::begin(kVersion), std::end(kVersion), settings.VersionText.begin());
  OptionRecords reader(options, records);
  if (!multipass_.begin(reader, host_, settings)) return false;
  reader.take(H264OUT_INIT_CHAPTERS, chapters_);
  reader.take(H264OUT_INIT_PICTURE_HOOK, picture_hook_);

  // The output has to be ready before start(), which hands it to the engine. The engine isn't
  // started if it refuses the settings.
  output_.begin(output, settings);
  return engine_.set_settings(settings, engine_.frame_info()) &&
         engine_.start(output_, multipass_.statistics(), reinterpret_cast<PictureHook>(picture_hook_));
}

bool EncoderInstance::put_frame(FrameDescriptor& given, uint32_t options, void* const* records) {
  if (!has_session() || !is_hosts_thread()) return false;
  // From here on, each way out gives the frame back. A call refused above leaves the frame with
  // the host, and its release function isn't called.
  const FrameRelease release(given);
  if (output_.failed()) return false;
  FrameDescriptor frame = given;  // a copy, since release() must find the planes as the host has given them
  // The size before rounding is kept for the error message.
  const int32_t width = given.plane[0].width, height = given.plane[0].height;
  const bool laid_out = make_size_even(frame);
  // The host's descriptor takes over the rounded size, but not the plane positions that were
  // worked out for the copy.
  given.plane[0].width = frame.plane[0].width;
  given.plane[0].height = frame.plane[0].height;
  // The options are read before the frame is checked, so a number step counts even if its frame is
  // refused.
  frame_options_.take(options, records);
  if (frame_options_.time_stamp != nullptr && statistics().frames_received == 0)
    output_.take_first_time(*frame_options_.time_stamp);
  if ((options & H264OUT_FRAME_RECONSTRUCTED_PREVIEW) != 0) warn_of_preview_format();

  if (const ExternalData* stream = frame_options_.external;
      stream != nullptr && stream->type == H264OUT_EXTERNAL_STREAM) {
    // A piece in this mode accompanies a real frame: its user data is collected, `external` is
    // cleared, and the frame is encoded as usual. In other modes the piece replaces the frame, and
    // the call ends here.
    const bool has_frame = stream->mode == H264OUT_STREAM_USER_DATA;
    const bool good = has_frame ? collect_user_data(*stream) : put_stream(*stream);
    if (!good) host_.err_printf("%s", kNotAttached);
    if (!has_frame || !good) return good;
    frame_options_.external = nullptr;
  }
  const ExternalData* const external = frame_options_.external;
  // The planes are not read if an access unit replaces the frame, so their format doesn't matter
  // then.
  if (external == nullptr && !(laid_out && fits_its_format(frame))) {
    refuse_format(frame.fourcc, width, height);
    return false;
  }
  const void* const data = external == nullptr ? frame.plane[0].data : external->data;
  const bool usable = data != nullptr;
  const InternalSettings& settings = engine_.settings();
  const auto result = usable ? engine_.put_frame(make_request(frame, frame_options_, chapters_, settings,
                                                              statistics().frames_received))
                             : EncoderEngine::kRefused;
  if (result == EncoderEngine::kAccepted) {
    // The engine holds input again, so done() has to flush even if the host has flushed before.
    flushed_ = false;
    return true;
  }
  if (result == EncoderEngine::kNotConverted) {
    // ChromaFormat is the index, so the order must stay: 0 is I400, 1 is I420.
    static constexpr const char* kFormats[] = {"I400", "I420", "I422", "I444"};
    host_.err_printf("H.264/AVC Error: failed to convert %s to %dbit %s.", CodeText(frame.fourcc).text,
                     std::max(settings.BitDepthLuma, settings.BitDepthChroma),
                     kFormats[settings.ChromaFormat]);
  } else {
    host_.err_printf("%s", kNotAttached);
  }
  return false;
}

void EncoderInstance::refuse_format(uint32_t fourcc, int32_t width, int32_t height) const {
  const CodeText code(fourcc);
  if (find_csc_fourcc(fourcc) == nullptr)
    host_.err_printf("H.264/AVC Error: %s color space isn't supported", code.text);
  else
    host_.err_printf("H.264/AVC Error: %s frames of %dx%d pixels cannot be read", code.text, width, height);
}

bool EncoderInstance::put_stream(const ExternalData& piece) {
  // A null pointer is accepted for an empty piece only.
  if (piece.data == nullptr && piece.size != 0) return false;
  // Any mode but H264OUT_STREAM_PASS means recoding here, since put_frame() handles user data
  // pieces itself.
  const auto mode = piece.mode == H264OUT_STREAM_PASS ? StreamPiece::kPass : StreamPiece::kRecode;
  if (!engine_.begin_stream(mode)) return false;
  show_decoded_picture();
  flushed_ = false;
  return engine_.put_stream({.mode = mode,
                             .bytes = {static_cast<const uint8_t*>(piece.data), piece.size},
                             .time_stamp = frame_options_.time_stamp,
                             .number_offset = static_cast<uint32_t>(frame_options_.number_offset)});
}

bool EncoderInstance::collect_user_data(const ExternalData& piece) {
  if (piece.data == nullptr && piece.size != 0) return false;
  return engine_.collect_user_data({static_cast<const uint8_t*>(piece.data), piece.size},
                                   frame_options_.user_data);
}

// A host that decodes the stream itself can have its pictures converted for the previews.
void EncoderInstance::show_decoded_picture() {
  const ExternalPreviewLink* const link = frame_options_.decoded_picture;
  if (link == nullptr) return;
  const bool valid = (link->flags & H264OUT_EXTERNAL_PREVIEW_VALID) != 0 && link->picture != nullptr;
  // An invalid link gives an empty picture, which is still passed on, so that the targets are not
  // simply skipped.
  const PreviewFrame picture = valid ? *link->picture : PreviewFrame{};
  for (PreviewFrame* target : {frame_options_.source_preview, frame_options_.recon_preview})
    if (target != nullptr) output_.show_decoded_picture(picture, *target);
}

void EncoderInstance::warn_of_preview_format() const {
  const PreviewFrame* const preview = frame_options_.recon_preview;
  const CscFourcc* const code = preview != nullptr ? find_csc_fourcc(preview->fourcc) : nullptr;
  // An unknown code also leads to the warning. The frame is encoded in either case.
  if (preview == nullptr || (code != nullptr && code->preview)) return;
  host_.wrn_printf(
      "H.264/AVC Warning: %s color space of preview frame isn`t supported for this chroma sampling and bit "
      "depth. Please use FOURCC_YV12. Preview will be disabled.",
      CodeText(preview->fourcc).text);
}

// No session is needed for this. The new values are merged into the engine's current settings, so
// whatever take_update() leaves out keeps its value.
bool EncoderInstance::update_settings(const EncoderSettings& given) {
  if (!is_hosts_thread()) return false;
  EncoderSettings normal = given;
  normalise_frame_rate(normal);
  InternalSettings settings = engine_.settings();
  take_update(to_internal_settings(settings_as_coded(normal)), settings);
  // done() unloads the module, so it may have to be loaded again. The parameter set is made from
  // the merged settings, not from `given`.
  if (settings.WriteSettingsInfo != 0 && !module_.loaded()) {
    if (module_.load(host_)) {
      take_param_set(to_encoder_settings(settings, engine_.frame_info()));
    } else {
      debug("Config library failed.");
      settings.WriteSettingsInfo = 0;
    }
  }
  return engine_.update_settings(settings);
}

bool EncoderInstance::flush(bool abort) {
  if (!has_session() || !is_hosts_thread()) return false;
  // An abort stops the engine without flushing it. It counts as a success unless the output has
  // failed.
  if (abort || output_.failed()) {
    host_.inf_printf("H.264/AVC: Abort");
    engine_.stop_loop();
    flushed_ = true;
    return !output_.failed();
  }
  host_.inf_printf("H.264/AVC: Flush");
  // Set before the flush, so that done() doesn't repeat one that fails or throws.
  flushed_ = true;
  return engine_.flush() && !output_.failed();
}

// Without a running session, this still unloads the module, ends the multipass work and prints the
// summary.
bool EncoderInstance::done(bool abort) {
  if (!is_hosts_thread()) return false;
  module_.unload();
  host_.dbg_printf(this, 1, "H.264/AVC: %s encoding session ...", abort ? "Aborting" : "Finishing");

  bool whole = true;
  if (running()) {
    // Flushing must come before stop_loop(), and is left out if the rest is unwanted, can't be
    // written or has been flushed already.
    if (!abort && !output_.failed() && !flushed_) whole = engine_.flush();
    engine_.stop_loop();
    // `whole` stands last here and below, so that an earlier failure doesn't keep the remaining
    // steps from running.
    whole = engine_.finish_stream() && whole;
    engine_.stop();
  }
  whole = multipass_.end(host_, engine_.settings()) && whole;
  print_summary(host_, engine_.settings(), engine_.frame_info(), statistics(), abort);
  return whole && !output_.failed();
}
