#pragma once

#include <cstddef>
#include <cstdint>
#include <memory_resource>
#include <vector>

#include "settings/coding_params.h"

// A frame of the host on its way from the input queue to the output of its picture. input/ writes it; from
// the moment the picture queue takes it until it is released nobody changes it.
namespace h264out {

enum PictureType : int32_t { kPictureI = 0, kPictureP = 1, kPictureB = 2, kPictureBRef = 3 };

// Whether samples are uint16_t. A picture has one sample type: uint8_t where luma and chroma have 8 bits,
// else uint16_t for all planes.
inline bool has_wide_samples(const CodingParams& params) {
  return params.seq.bit_depth_luma_minus8 > 0 || params.seq.bit_depth_chroma_minus8 > 0;
}

// Each pointer is the first visible sample inside a padded plane; strides are those of CodingParams'
// geometry.
struct Planes {
  void* y = nullptr;
  void* cb = nullptr;
  void* cr = nullptr;

  template <class Pixel>
  Pixel* plane(int component) const {
    return static_cast<Pixel*>(component == 0 ? y : component == 1 ? cb : cr);
  }
};

// The planes of the bottom field of a frame.
inline Planes next_line(const Planes& planes, const CodingParams& params) {
  const int32_t size = has_wide_samples(params) ? 2 : 1;
  const auto moved = [&](void* plane, int32_t stride) {
    return plane ? static_cast<uint8_t*>(plane) + ptrdiff_t{stride} * size : nullptr;
  };
  return {moved(planes.y, params.luma.stride), moved(planes.cb, params.chroma.stride),
          moved(planes.cr, params.chroma.stride)};
}

// Mean and mean absolute deviation of a plane.
struct PlaneStats {
  int32_t mean = 0, deviation = 0;
};

inline constexpr size_t kUuidSize = 16;  // of unregistered user data, which begins with a UUID

// One message of SEI user data, copied from the host when it gave the frame.
struct UserDataItem {
  uint32_t kind = 0;  // H264OUT_USER_DATA_REGISTERED or _UNREGISTERED
  std::pmr::vector<uint8_t> payload;

  explicit UserDataItem(std::pmr::memory_resource* memory) : payload(memory) {}
};
using UserDataList = std::pmr::vector<UserDataItem>;

// The first byte of a time code, and that of a binary group.
inline constexpr uint8_t kTimeCodeTag = 0x13, kBinaryGroupTag = 0x14;

// Time code, binary group and VANC packet found in a frame's unregistered user data. A group whose first byte
// is 0 is absent.
struct AncillaryData {
  uint8_t time_code[8] = {};
  uint8_t binary_group[8] = {};
  std::pmr::vector<uint8_t> vanc;

  explicit AncillaryData(std::pmr::memory_resource* memory) : vanc(memory) {}
};

// Why a frame got its type: by measurement, or because the host asked for it.
enum TypeRequest : int32_t {
  kRequestNone = 0,
  kRequestSceneCut = 1,
  kRequestWeighted = 2,  // a weighted reference lowers the cost: weights are estimated
  kRequestIntraCheaper = 3,
  kRequestIntra = 4,
  kRequestIdr = 5,
  kRequestIdrUnlessNear = 7,  // unless the last intra frame is nearer than MinIntraPeriod
};

// Sums over the macroblocks of a frame from the look-ahead.
struct AnalysisSums {
  int32_t best_cost = 0;
  int32_t intra_cost = 0;
  int32_t inter_cost = 0;
  int32_t inter_cost_wp = 0;
  int32_t mixed_cost = 0;
  int32_t mixed_cost_wp = 0;
  int32_t intra_mbs = 0;
  int32_t inter_mbs = 0;
  int32_t still_mbs = 0;
};

// What rate control may know of a frame that is still to come.
struct SourceFrameInfo {
  PictureType type = kPictureI;
  bool idr = false;
  bool reference = false;
  int32_t input_number = 0;
  uint32_t field_count = 2;  // field ticks that the frame is shown
  int32_t type_request = kRequestNone;
  AnalysisSums sums;
};

// Picture timing in field ticks.
struct FrameTiming {
  uint32_t tick = 0;  // position on the display time line
  // The time from the frame's turn to leave the coded picture buffer to its display. It is negative for a B
  // frame that is due before its turn, where the format limits the delay of the first frame.
  int32_t output_delay = 0;
};

struct SourceFrame {
  int32_t input_number = 0;   // since the start or the last flush
  int32_t display_index = 0;  // since the last IDR frame; negative for frames shown before it
  PictureType type = kPictureI;
  bool idr = false;
  bool reference = false;
  bool flushed = false;  // became an anchor because the input ended or an IDR frame followed
  int32_t type_request = kRequestNone;
  uint8_t pic_struct = 0;  // PicStruct
  uint32_t field_count = 2;
  FrameTiming timing;

  // Passed through from the host's request to the output.
  uint32_t number_offset = 0;    // in fields
  int32_t fullness_target = -1;  // of the buffer at the end of the stream, in bits; -1: unchanged
  std::pmr::vector<uint8_t> private_data;
  void* preview = nullptr;  // preview records of the frame's options, the host's own
  void* recon_preview = nullptr;

  Planes planes;
  PlaneStats luma;  // 0 until measured
  AnalysisSums sums;

  // Perceptual masking by macroblock, 0 unless the settings ask for adaptive quantisation. Where fields are
  // coded, both have the values of the top field.
  const uint16_t* masking = nullptr;
  uint32_t masking_mean = 0;
  uint32_t high_frequency_ratio = 0;
  // Only with intra-only rate control: the bits of each macroblock, divided by their mean.
  const double* activity_ratios = nullptr;

  UserDataList* user_data = nullptr;      // of this frame; never null while the frame is in use
  UserDataList* idr_user_data = nullptr;  // given for the next IDR frame, on the frame that became it
  AncillaryData* ancillary = nullptr;

  // A coded access unit that takes the place of this frame's picture; empty if there is none.
  std::pmr::vector<uint8_t> given_access_unit;

  // The frames that follow in coding order, as far as the queue guaranteed them when this one was taken:
  // decisions that look ahead use these and nothing newer, so that they do not depend on how fast the host
  // is.
  std::pmr::vector<SourceFrameInfo> following;
  bool more_follow = true;  // false: only the frames in `following` are left before the end of the input

  explicit SourceFrame(std::pmr::memory_resource* memory)
      : private_data(memory), given_access_unit(memory), following(memory) {}

  SourceFrameInfo info() const {
    return {type, idr, reference, input_number, field_count, type_request, sums};
  }
};

}  // namespace h264out
