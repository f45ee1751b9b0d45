#pragma once

#include <cstddef>
#include <cstdint>
#include <span>

#include "bitstream/bit_writer.h"
#include "bitstream/timecode.h"
#include "settings/coding_params.h"

// SEI messages (clause 7.3.2.3.1 and Annex D): functions that write their payloads, and SeiWriter, which
// makes NAL units of them.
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
  uint32_t cpb_removal_delay = 0;  // both delays are in ticks of a field
  uint32_t dpb_output_delay = 0;
  uint8_t pic_struct = 0;
  bool has_clock = false;   // whether each field or frame shown has a clock timestamp
  bool full_clock = false;  // whether the timestamps have all their fields, even those that are 0
  ClockTimestamp clock;
};

// Each of these functions writes a payload that ends on a byte boundary.
void put_buffering_period(BitWriter& out, const SeqParams& seq, uint32_t removal_delay, uint32_t offset);
void put_pic_timing(BitWriter& out, const SeqParams& seq, const PicTiming& timing);
// The rectangle covers the whole picture, less `crop` samples on the left and on the right.
void put_pan_scan_rect(BitWriter& out, uint32_t id, int crop);
void put_recovery_point(BitWriter& out);
void put_frame_packing(BitWriter& out, int arrangement_type);

// Collects messages in one SEI NAL unit, or gives each message a unit of its own.
class SeiWriter {
 public:
  // The units are appended to `out`. `rbsp` holds the unit that is being made, and `payload` its next
  // message.
  SeiWriter(BitWriter& out, BitWriter& rbsp, BitWriter& payload, bool single_messages, bool start_code);

  template <class Put, class... Arguments>
  void message(SeiPayloadType type, Put put_payload, const Arguments&... arguments) {
    clear_bits(payload_);
    put_payload(payload_, arguments...);
    add(type, payload_.bytes());
  }
  void add(SeiPayloadType type, std::span<const uint8_t> payload);

  // Ends the unit and appends it, unless it is empty.
  void close();

  // Returns how many bytes `out` would have if a message with this user data were added and the unit closed.
  size_t end_with(std::span<const uint8_t> payload);
  // Returns how much of the payload fits if `out` may then have `end` bytes. It can be a little less than
  // possible.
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
