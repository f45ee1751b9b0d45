// The functions of the public header. They let no exception out.
#include <h264out/h264out.h>

#include <cstring>
#include <exception>

#include "api/instance.h"
#include "api/product_info.h"
#include "runtime/cpu.h"
#include "settings/convert.h"
#include "settings/host_settings.h"

using namespace h264out;

namespace {

// guarded() chooses between the two overloads by the type that the work returns: a bool becomes
// one of two codes, and a SettingsResult keeps its number.
int32_t result_of(bool success) {
  return success ? H264OUT_OK : H264OUT_ERROR;
}
int32_t result_of(SettingsResult result) {
  return static_cast<int32_t>(result);
}

// Does the work of an exported function. Exceptions become H264OUT_ERROR, and the host's floating-point mode
// has no influence.
template <class Function>
int32_t guarded(Function function) noexcept {
  try {
    const FloatModeGuard mode;
    return result_of(function());
  } catch (...) {
    return H264OUT_ERROR;
  }
}

}  // namespace

int32_t h264OutVideoDefaultSettings(int32_t video_type, int32_t width, int32_t height, double frame_rate,
                                    int32_t interlace_mode, HostGetRc get_rc, EncoderSettings* settings,
                                    const char** name) {
  return guarded([&] {
    return default_settings(video_type, width, height, frame_rate, interlace_mode, get_rc, settings, name);
  });
}

int32_t h264OutVideoChkSettings(HostGetRc get_rc, EncoderSettings* settings, uint32_t options, void*) {
  return guarded([&] { return check_host_settings(get_rc, settings, static_cast<int32_t>(options)); });
}

void h264OutVideoPerformance(EncoderSettings* settings, void*, int32_t level, void*) {
  // Nothing is returned to the host here, so the `true` only satisfies result_of(), and an
  // exception ends the call silently.
  guarded([&] {
    set_performance(settings, level);
    return true;
  });
}

// This returns a pointer instead of a code, so it has its own try block in place of guarded().
// That also lets it print what went wrong.
EncoderInstance* h264OutVideoNew(HostGetRc get_rc, const EncoderSettings* settings) {
  const HostCallbacks host(get_rc);
  if (settings == nullptr) {
    host.err_printf("No settings were given.");
    return nullptr;
  }
  // An exception while the object is built is reported as "encoder engine", one from configure()
  // as "settings instance".
  const char* part = "encoder engine";  // the part that is being made, for the message
  try {
    const FloatModeGuard mode;
    HostMemory memory(host.malloc, host.free);
    // Until release(), the owner destroys the instance, so a false result or an exception from
    // configure() leaves no half-made encoder behind.
    Owned<EncoderInstance> encoder = make_owned<EncoderInstance>(&memory, host, memory);
    part = "settings instance";
    // `memory` ends here, but any copy of it frees the object: the Free function makes one.
    return encoder->configure(*settings) ? encoder.release() : nullptr;
  } catch (const std::exception& error) {
    host.err_printf("H.264 Encoder Error: %s", error.what());
    host.dbg_printf(nullptr, 1, "H.264/AVC: \t \t failed to create %s.", part);
    return nullptr;
  }
}

void h264OutVideoFree(EncoderInstance* encoder) {
  if (encoder == nullptr) return;
  // The instance's own HostMemory ends with the object, so a copy is taken that can still free the
  // block afterwards.
  HostMemory memory = encoder->memory();
  // The owner is an unnamed temporary: it is destroyed at the end of this statement, and the
  // encoder with it, while `memory` still exists.
  Owned<EncoderInstance>(encoder, Disposer<EncoderInstance>(&memory));
}

int32_t h264OutVideoInit(EncoderInstance* encoder, ByteStream* output, uint32_t options,
                         void* const* records) {
  if (encoder == nullptr || output == nullptr) return H264OUT_ERROR;
  return guarded([&] { return encoder->init(*output, options, records); });
}

int32_t h264OutVideoPutFrame(EncoderInstance* encoder, const void* frame, int32_t line_size, int32_t width,
                             int32_t height, uint32_t fourcc, uint32_t options, void* const* records) {
  // Planes 1 and 2 stay null, which marks a frame in one piece, and without a release function the
  // host gets no call when the frame is done with.
  FrameDescriptor descriptor{};
  descriptor.plane[0] = {frame, line_size, width, height};
  descriptor.fourcc = fourcc;
  descriptor.owner = encoder;
  return h264OutVideoPutFrameV(encoder, &descriptor, options, records);
}

int32_t h264OutVideoPutFrameV(EncoderInstance* encoder, FrameDescriptor* frame, uint32_t options,
                              void* const* records) {
  if (encoder == nullptr || frame == nullptr) return H264OUT_ERROR;
  return guarded([&] { return encoder->put_frame(*frame, options, records); });
}

int32_t h264OutVideoUpdateSettings(EncoderInstance* encoder, const EncoderSettings* settings) {
  if (encoder == nullptr || settings == nullptr) return H264OUT_ERROR;
  return guarded([&] { return encoder->update_settings(*settings); });
}

int32_t h264OutVideoFlush(EncoderInstance* encoder, int32_t abort) {
  if (encoder == nullptr) return H264OUT_ERROR;
  return guarded([&] { return encoder->flush(abort != 0); });
}

int32_t h264OutVideoDone(EncoderInstance* encoder, int32_t abort) {
  if (encoder == nullptr) return H264OUT_ERROR;
  return guarded([&] { return encoder->done(abort != 0); });
}

int32_t h264OutVideoGetVBVState(EncoderInstance* encoder) {
  // A result of -1 means that there is no encoder. Otherwise this reads the statistics directly
  // and needs no running session.
  return encoder != nullptr ? static_cast<int32_t>(encoder->statistics().fullness_after) : -1;
}

int32_t h264OutVideoGetMaxBitrate() {
  return 0;
}

// The parameter sets come from an encoder that gets its settings but is never started.
int32_t h264OutVideoGetParSets(void*, EncoderSettings* settings, void* buffer, uint32_t* size) {
  if (settings == nullptr || size == nullptr) return H264OUT_ERROR;
  return guarded([&] {
    const HostCallbacks host(nullptr, HostCallbacks::MissingPrinters::kAreSilent);
    // Declared before the engine, so that it is destroyed after it: the engine holds a pointer to
    // this memory.
    HostMemory memory;
    EncoderEngine engine(host, &memory);
    // This changes the caller's own settings. The steps after it work on the separate copy
    // `coded`.
    normalise_frame_rate(*settings);
    const EncoderSettings coded = settings_as_coded(*settings);
    FrameInfo frame;
    frame.Width = coded.width;
    frame.Height = coded.height;
    // A refusal here leaves `*size` and the buffer untouched.
    if (!engine.set_settings(to_internal_settings(coded), frame)) return false;
    const std::pmr::vector<uint8_t> sets = engine.parameter_sets();
    // On entry `*size` is the room in the buffer, on return the size of the sets, even if nothing
    // was copied. With 40 bytes of sets and room for 32, the call copies nothing, stores 40 and
    // returns H264OUT_ERROR. A null buffer can therefore be used to ask for the size.
    const bool fits = buffer != nullptr && *size >= sets.size();
    if (fits) std::memcpy(buffer, sets.data(), sets.size());
    *size = static_cast<uint32_t>(sets.size());
    return fits;
  });
}

// One id is known, and any other gives null. The host has to cast the result back to the
// function's real type before calling it.
HostFunction h264OutVideoGetAPIExt(uint32_t id) {
  return id == H264OUT_API_PRODUCT_INFO ? reinterpret_cast<HostFunction>(answer_product_info) : nullptr;
}
