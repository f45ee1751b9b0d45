#pragma once

#include <cstddef>
#include <cstdint>
#include <span>

#include "bitstream/bit_writer.h"
#include "bitstream/timecode.h"
#include "settings/coding_params.h"

// SEI messages (clause 7.3.2.3.1 and Annex D).
namespace h264out {

enum SeiPayloadType : uint8_t {
  kPayloadBufferingPeriod = 0,
  kPayloadPicTiming = 1,
  kPayloadPanScanRect = 2,
  kPayloadUserDataRegistered = 4,
  kPayloadUserDataUnregistered = 5,
  kPayloadRecoveryPoint = 6,
  kPayloadFramePacking = 45,
};

struct PicTiming {
  uint32_t cpb_removal_delay = 0;  // in field ticks, as dpb_output_delay
  uint32_t dpb_output_delay = 0;
  uint8_t pic_struct = 0;
  bool has_clock = false;   // a clock timestamp for every NumClockTS
  bool full_clock = false;  // with all its fields, even if they are 0
  ClockTimestamp clock;
};

// Payloads, each ending on a byte boundary.
void put_buffering_period(BitWriter& out, const SeqParams& seq, uint32_t removal_delay, uint32_t offset);
void put_pic_timing(BitWriter& out, const SeqParams& seq, const PicTiming& timing);
// A rectangle over the whole picture, less `crop` samples on the left and on the right.
void put_pan_scan_rect(BitWriter& out, uint32_t id, int crop);
void put_recovery_point(BitWriter& out);
void put_frame_packing(BitWriter& out, int arrangement_type);

// Collects messages in an SEI NAL unit, or gives each a unit of its own.
class SeiWriter {
 public:
  // Appends units to `out`. `rbsp` holds the unit in the making, `payload` is free between messages.
  SeiWriter(BitWriter& out, BitWriter& rbsp, BitWriter& payload, bool single_messages, bool start_code);

  template <class Put, class... Arguments>
  void message(SeiPayloadType type, Put put_payload, const Arguments&... arguments) {
    bits_reset(payload_);
    put_payload(payload_, arguments...);
    add(type, payload_.bytes());
  }
  void add(SeiPayloadType type, std::span<const uint8_t> payload);

  // Ends the unit, if there is anything in it.
  void close();

  // How many bytes the access unit holds once the unit is closed behind a message with this user data.
  size_t end_with(std::span<const uint8_t> payload);
  // The longest beginning of the payload, or little less, with which it holds no more than `end`.
  size_t fitting_size(std::span<const uint8_t> payload, size_t end);

  BitWriter& out() { return out_; }
  bool single_messages() const { return single_messages_; }

 private:
  BitWriter& out_;
  BitWriter& rbsp_;
  BitWriter& payload_;
  const bool single_messages_;
  const bool start_code_;
};

}  // namespace h264out
