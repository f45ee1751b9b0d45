#pragma once

#include <h264out/frame.h>
#include <h264out/session.h>

#include <cstdint>

#include "input/encode_request.h"
#include "settings/internal_settings.h"

namespace h264out {

// The options that a host gives with its frames. Their records belong to the host.
struct FrameOptions {
  // These options hold until another frame changes them.
  PreviewFrame* source_preview = nullptr;
  PreviewFrame* recon_preview = nullptr;
  const FrameTimeStamp* time_stamp = nullptr;
  int32_t number_offset = 0;                             // in fields
  const ExternalPreviewLink* decoded_picture = nullptr;  // of a coded stream

  // These options belong to the last frame alone.
  HostUserDataItem* idr_user_data = nullptr;
  const HostUserDataItem* user_data = nullptr;
  const FullnessTarget* fullness_target = nullptr;
  uint8_t pic_struct = 0;
  bool request_idr = false;
  const ExternalData* external = nullptr;

  // Takes over the options of the next frame.
  void take(uint32_t options, void* const* records);
};

// Puts together everything that the engine has to know of a frame. `frames_received` counts the frames before
// it.
EncodeRequest make_request(const FrameDescriptor& frame, const FrameOptions& options,
                           const ChapterPoint* chapters, const InternalSettings& settings,
                           uint32_t frames_received);

}  // namespace h264out
