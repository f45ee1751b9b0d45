#pragma once

#include <cstdint>

#include "records/picture.h"

namespace h264out {

// The values of an access unit's SEI messages, as the host is told them.
struct PictureTimingValues {
  uint32_t cpb_removal_delay = 0, dpb_output_delay = 0, pic_struct = 0;
  uint32_t counting_type = 0, frames = 0, seconds = 0, minutes = 0, hours = 0;
};
struct BufferingPeriodValues {
  uint32_t seq_parameter_set_id = 0, initial_delay = 0, initial_offset = 0;
};

// How a picture got its size: the passes of each rate controller, and what they knew.
struct SizeHistory {
  uint32_t qp = 0;
  uint32_t planning_passes = 0, committed_passes = 0;  // checks of its size
  int32_t estimated_bits = 0, actual_bits = 0;         // of its slices
  int32_t planning_fullness = 0, committed_fullness = 0;
};

// One access unit on its way to the host. Pointers are valid during on_coded_picture() only. Counts are in
// fields.
struct OutputRecord {
  const InternalSettings* settings = nullptr;  // that the picture was coded with; null without a picture
  const uint8_t* data = nullptr;
  int32_t size = 0;
  const uint8_t* private_data = nullptr;  // record that came with the frame, or null
  uint32_t private_size = 0;
  int32_t picture_type = -1;    // PictureType; -1: units that belong to the access unit before
  bool has_statistics = false;  // more units of the last picture, which count in the statistics
  int32_t display_count = 0;
  int32_t coding_count = 0;
  int32_t presentation_count = 0;
  int32_t decoding_count = 0;
  int32_t output_delay = 0;  // that a coded stream tells of its pictures; 0 for frames
  int32_t scene_code = 0;    // TypeRequest of the frame
  uint32_t pic_struct = 0;
  bool idr = false;
  bool field = false;
  bool has_sps = false, has_pps = false;
  uint32_t bytes_before_pps = 0;
  bool has_timing = false, has_buffering_period = false;
  PictureTimingValues timing;
  BufferingPeriodValues buffering_period;
  SizeHistory sizes;
};

// A picture for one of the host's previews. The planes are only valid during the call.
struct PreviewPicture {
  void* host_record = nullptr;
  Planes planes;                         // null: there is no picture to show
  const CodingParams* params = nullptr;  // geometry, depths, colours
  bool reconstructed = false;            // false: as it entered the encoder
};

// Gets the results of the engine, in coding order and without a lock held. The loop's thread calls it, or the
// host's while a coded stream passes through and when the session ends.
class VideoCallback {
 public:
  // Returns false if the host has not taken the data. The engine then delivers nothing more, and reports the
  // failure.
  virtual bool on_coded_picture(const OutputRecord& record) = 0;
  virtual void on_preview_frame(const PreviewPicture& picture) = 0;

 protected:
  ~VideoCallback() = default;
};

}  // namespace h264out
