#pragma once

#include <h264out/h264out.h>

#include "api/config_module.h"
#include "api/frame_options.h"
#include "api/multipass.h"
#include "api/stream_output.h"
#include "engine/engine.h"
#include "runtime/host_callbacks.h"
#include "runtime/memory.h"

// The encoder object that a host holds. It joins the engine with the host's options and outputs. Only one
// thread of the host may call these functions at a time. They do the work of the exported ones, and throw
// when memory runs out.
struct EncoderInstance {
 public:
  EncoderInstance(const h264out::HostCallbacks& host, const h264out::HostMemory& memory);
  ~EncoderInstance();

  // Returns the memory in which this object was made.
  const h264out::HostMemory& memory() const { return memory_; }

  // To be called once. Returns false if the settings are refused.
  bool configure(const EncoderSettings& settings);

  bool init(ByteStream& output, uint32_t options, void* const* records);
  bool put_frame(FrameDescriptor& given, uint32_t options, void* const* records);
  bool update_settings(const EncoderSettings& settings);
  bool flush(bool abort);
  bool done(bool abort);

  bool running() const { return engine_.state() == h264out::EncoderEngine::kRunning; }
  h264out::EncoderStatistics statistics() const { return engine_.statistics(); }

 private:
  bool start_session(ByteStream& output, uint32_t options, void* const* records);
  // Gives the engine the parameter set of the configuration module. Returns false if there is none.
  bool take_param_set(const EncoderSettings& settings);
  // Tell the host why a call fails. The first one returns false.
  bool refuse_call(const char* reason) const;
  void refuse_format(uint32_t fourcc, int32_t width, int32_t height) const;
  // Whether this call may be made. If not, the host is told.
  bool has_session() const;
  bool is_hosts_thread() const;
  void warn_of_preview_format() const;
  // Take external data that is a piece of a coded stream. They return false if it can't be used.
  bool put_stream(const ExternalData& piece);
  bool collect_user_data(const ExternalData& piece);
  void show_decoded_picture();
  void debug(const char* message) { host_.dbg_printf(this, 1, "%s", message); }

  const h264out::HostCallbacks host_;
  h264out::HostMemory memory_;
  h264out::StreamOutput output_;
  h264out::Multipass multipass_;
  h264out::EncoderEngine engine_;  // uses all of the above until it is gone
  h264out::ConfigModule module_;

  // These members belong to the running session.
  h264out::FrameOptions frame_options_;
  bool flushed_ = false;  // nothing was put since the last flush

  // These stay until a session brings others.
  const ChapterPoint* chapters_ = nullptr;
  void* picture_hook_ = nullptr;  // a PictureHook
};
