#pragma once

#include <cstdint>
#include <memory>

#include "h264/mb_info.h"
#include "h264/reference_syntax.h"
#include "records/source_frame.h"
#include "settings/coding_params.h"

// A picture (a frame or a field) on its way from the picture queue to the host, and the reconstructed
// pictures that it refers to. Each part of the record names the module that writes it; the others only read.
// Only the encoding loop changes a picture's stage, which it keeps with its slot.
namespace h264out {

enum PictureFlag : uint32_t {
  kPicFrame = 0x1,
  kPicTopField = 0x2,
  kPicBottomField = 0x4,
  kPicReference = 0x8,
  kPicIdr = 0x10,
  kPicFirstField = 0x20,  // first field of a pair
  // The alpha plane of the primary picture. The exported functions make no such pictures: what treats them in
  // the modules above is reached by tests alone.
  kPicAuxiliary = 0x100,
  kPicBufferingPeriod = 0x200,
  kPicNewParameterSets = 0x400,  // the first picture with its parameter sets
};

inline constexpr int kMaxRefs = 32;

// A view of a reconstruction buffer: a frame, or one field of it. picture/ owns it.
struct DpbPicture {
  PictureType type = kPictureI;
  uint32_t flags = 0;  // of the picture that it holds
  int32_t poc = 0;
  uint32_t frame_num = 0;
  uint32_t idr_pic_id = 0;
  bool held = false;  // used for reference
  uint16_t id = 0;    // tells pictures apart: 1 + 3 x buffer + (0 frame, 1 top field, 2 bottom field)
  Planes planes;      // a field's first line, with the frame's strides
  void* weighted_y = nullptr;  // luma with the weight that the search uses, or null
  MbMotion* motion = nullptr;  // by macroblock address of the view; written by slice/
  PlaneStats stats[3];
  DpbPicture* frame = nullptr;  // the views of the same buffer, itself included
  DpbPicture* fields[2] = {};   // top, bottom
};

// Reference lists as the macroblocks of a picture see them.
struct RefLists {
  uint8_t count[2] = {};       // active entries of list 0 and 1
  uint8_t candidates[2] = {};  // past and future pictures that the lists were made of
  DpbPicture* list[2][kMaxRefs] = {};
};

// Explicit weighted prediction (clause 8.4.2.3), by list and reference. Luma weights have 32 as 1.0
// (denominator 5), chroma weights 1 (denominator 0).
struct WeightTables {
  bool used = false;
  int16_t luma_weight[2][kMaxRefs], luma_offset[2][kMaxRefs];
  int16_t chroma_weight[2][2][kMaxRefs], chroma_offset[2][2][kMaxRefs];  // Cb and Cr first
};

// A memory-management control operation of the slice header (7.3.3.3).
struct RefMarking {
  uint8_t operation = kEndOfMarking;  // MarkingOperation
  uint32_t value = 0;
  uint32_t long_term_frame_idx = 0;  // only kShortToLongTerm has this second value
};

// What rate control counts over the macroblocks of a slice.
struct SliceStats {
  uint32_t residual_bits = 0;  // what follows mb_qp_delta in the macroblocks
  uint32_t header_bits = 0;    // mb_qp_delta and what precedes it
  uint32_t intra_mbs = 0;
  uint32_t coded_mbs = 0;  // inter macroblocks with residual
  uint32_t empty_mbs = 0;  // inter macroblocks without, skipped ones included
  uint32_t min_qp = kMaxQp;
  uint32_t max_qp = 0;
  uint32_t qp_sum = 0;
};

// A slice as the loop filter and the headers see it. The first five members are fixed by the division of the
// picture, the others are written by slice/ when the slice starts.
struct SliceInfo {
  int32_t first_mb = 0;  // macroblock address
  int32_t mb_count = 0;
  int32_t first_column = 0;  // macroblocks, or pairs in MBAFF pictures
  int32_t first_row = 0;
  int32_t rows = 0;  // rows (of pairs) that the slice touches
  PictureType type = kPictureI;
  int32_t qp = 0;
  int8_t alpha_offset = 0;  // FilterOffsetA and FilterOffsetB (twice the header's _div2 values)
  int8_t beta_offset = 0;
};

struct EncoderPicture {
  // --- picture/ fills these when the picture is taken from the input queue ---
  // The picture is coded with these, whatever the host changes meanwhile.
  std::shared_ptr<const CodingParams> params;
  const PicParams* pps = nullptr;  // belongs to params
  SourceFrame* source = nullptr;
  Planes source_planes;  // a bottom field begins one line further
  PictureType type = kPictureI;
  uint32_t flags = 0;  // PictureFlag
  int32_t poc = 0;
  uint32_t frame_num = 0;
  uint32_t idr_pic_id = 0;
  int32_t display_number = 0;  // 2 x number in display order, + 1 for a second field
  uint32_t coding_number = 0;  // 2 x position in coding order, + 1 for a second field
  uint8_t pic_struct = 0;
  uint32_t duration_ticks = 0;  // field ticks that the picture lasts
  uint32_t tick_position = 0;   // on the display time line
  uint32_t start_time = 0;      // on the decoding time line
  uint32_t removal_lead = 0;    // ticks by which it is removed before start_time
  uint32_t ticks_since_bp = 0;  // from the previous buffering period's removal
  uint32_t output_delay = 0;    // dpb_output_delay
  int32_t refresh_row = -1;     // first macroblock row of the intra-refresh band; -1: none

  // --- picture/ fills these when the predecessor is reconstructed ---
  DpbPicture* recon = nullptr;
  // Frame macroblocks use set 0. Field macroblocks use set 1, in the bottom macroblock of an MBAFF pair
  // set 2. A field picture has only set 1.
  RefLists refs[3];
  bool list_modified[2] = {};  // the slice headers have to name the entries of the list
  WeightTables weights;
  PlaneStats source_stats[3];
  bool adaptive_marking = false;
  RefMarking marking[3];

  // --- rate control fills these ---
  int32_t qp = 0;
  bool skip_picture = false;          // every macroblock skipped, without decisions
  bool coarse_chroma = false;         // too large even at QP 51, so that chroma loses levels, too
  const int8_t* mb_qp_map = nullptr;  // by column and row of the picture
  uint32_t recode_count = 0;
  uint32_t bp_delay = 0, bp_offset = 0;  // initial CPB removal delay of a buffering period, 90 kHz
  uint32_t cpb_fullness_begin = 0, cpb_fullness_end = 0;
  uint32_t filler_bytes = 0;

  // --- slice/ fills these: totals of the last analysis ---
  uint64_t estimated_bits = 0;  // all slices; the real size once the access unit is written
  uint64_t largest_slice_bits = 0;
  double avg_qp = 0;
  uint32_t min_mb_qp = kMaxQp, max_mb_qp = 0;

  bool is(uint32_t flag) const { return (flags & flag) != 0; }
  bool is_field() const { return !is(kPicFrame); }
  bool is_bottom() const { return is(kPicBottomField); }
  // True of frames and of the first field of a frame.
  bool is_first() const { return is(kPicFrame | kPicFirstField); }

  // Time codes and time stamps count the fields as the host numbers them.
  uint32_t presentation_field() const { return host_field(tick_position); }
  uint32_t decoding_field() const { return host_field(start_time); }
  uint32_t host_field(uint32_t tick) const {
    return source->number_offset + params->settings.PulldownFieldOffset + tick;
  }
};

}  // namespace h264out
