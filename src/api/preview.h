#pragma once

#include <h264out/frame.h>

#include <cstdint>
#include <memory_resource>
#include <vector>

#include "csc/csc.h"
#include "engine/video_callback.h"
#include "runtime/host_callbacks.h"

namespace h264out {

// Converts pictures into the planes of the host's preview records. A record tells whether it got a picture.
// If not, the host is warned of the reason.
class PreviewWriter {
 public:
  PreviewWriter(const HostCallbacks& host, std::pmr::memory_resource* memory);

  void write(const PreviewPicture& picture);
  // Converts a picture that the host has decoded itself: planar, with 8 bits.
  void write(const PreviewFrame& decoded, PreviewFrame& preview);

 private:
  // Returns false if there is no preview; the host has then been told why. `picture` is what `source`
  // describes, or null if the host has decoded it.
  bool convert(CscFrame source, const PreviewPicture* picture, const PreviewFrame& preview);
  void finish(PreviewFrame& preview, bool written);

  const HostCallbacks& host_;
  const CscContextPtr converter_;
  std::pmr::vector<uint16_t> deepened_;  // samples of a picture whose luma and chroma differ in depth
};

}  // namespace h264out
