#pragma once

#include <cstdint>
#include <memory>
#include <memory_resource>
#include <span>
#include <vector>

#include "bitstream/nal.h"
#include "bitstream/slice_header.h"
#include "h264/mb_info.h"
#include "settings/coding_params.h"

// A picture of a coded stream as it was read: headers, reference lists, and its macroblocks with their modes,
// motion and levels. Nothing here knows samples.
namespace h264out {

enum class PictureStructure : uint8_t { frame, top_field, bottom_field };

// Bits for the fields of a frame.
using FieldMask = uint8_t;
inline constexpr FieldMask kTopField = 1, kBottomField = 2, kBothFields = 3;

// The levels of a macroblock as they are coded, not scaled. Only blocks with levels are defined (see
// MbInfo::coded_bits), but a quadrant of luma whose cbp bit is set is defined as a whole, and so are all AC
// blocks of chroma with cbp 32.
struct MbLevels {
  // 4x4 transform: the block with luma4x4BlkIdx b from 16 * b, the coefficient in column x and row y at
  // 4 * y + x. 8x8 transform: quadrant q from 64 * q, at 8 * y + x. The first coefficient of a block of
  // I_16x16 is 0.
  alignas(64) int16_t luma[256];
  alignas(32) int16_t luma_dc[16];       // I_16x16: in the order in which they are sent
  alignas(32) int16_t chroma[2][8][16];  // Cb, Cr; by raster block; the first coefficient is 0
  alignas(32) int16_t chroma_dc[2][8];   // in the order in which they are sent
  // I_PCM: luma holds the samples line by line, and chroma[p] those of a chroma plane (as one run).
};

// What later pictures need of a macroblock for direct prediction (clause 8.4.1.2).
struct ColocatedMb {
  bool intra;
  bool field;             // field macroblock of an MBAFF frame, or of a field
  int8_t ref_idx[2][4];   // -1: the list is not used
  uint32_t ref_id[2][4];  // 4 * StreamFrame::id + PictureStructure of what it refers to
  MotionVector mv[2][16];
};

// The most frames that a stream needs at once: 16 references, the current picture, and one that stands in for
// references that are missing. The last buffer belongs to that one, and never changes.
inline constexpr int kStreamFrames = 18;

// A frame, a pair of fields or a single field in the decoded picture buffer of the input.
struct StreamFrame {
  uint32_t id = 0;       // tells pictures apart through the whole session; never 0 in a used frame
  int32_t planes = -1;   // the buffer of the frame pool that always holds its samples, below kStreamFrames
  int32_t poc[2] = {};   // TopFieldOrderCnt, BottomFieldOrderCnt
  FieldMask fields = 0;  // those that have been decoded
  // The fields that are marked as references. Each is a short-term reference, a long-term reference or
  // neither.
  FieldMask short_term = 0;
  FieldMask long_term = 0;
  uint32_t frame_num = 0;
  int32_t frame_num_wrap = 0;
  int32_t long_term_frame_idx = 0;
  bool coded_as_fields = false;
  bool mbaff = false;
  bool non_existing = false;  // made by a gap in frame_num
  // Indexed by macroblock address. If the frame was coded as two fields, the second half belongs to the
  // bottom field.
  std::pmr::vector<ColocatedMb> motion;

  int32_t order_count(PictureStructure structure) const {
    if (structure == PictureStructure::frame && fields == kBothFields)
      return poc[0] < poc[1] ? poc[0] : poc[1];
    return poc[structure == PictureStructure::bottom_field || fields == kBottomField];
  }
};

struct RefPicture {
  StreamFrame* frame = nullptr;
  PictureStructure structure = PictureStructure::frame;
  bool long_term = false;
};

// Reference lists of a slice as its header makes them (clause 8.2.4), with num_ref_idx_active entries each.
struct StreamRefLists {
  uint8_t count[2] = {};
  RefPicture list[2][kMaxRefs] = {};

  // What a macroblock refers to. Field macroblocks of MBAFF frames see the two fields of each frame, that of
  // their own parity first (clause 8.4.2.1).
  RefPicture at(int list_index, int ref_idx, bool mbaff_field, bool bottom) const {
    if (!mbaff_field) return list[list_index][ref_idx];
    RefPicture ref = list[list_index][ref_idx >> 1];
    const bool is_bottom = bottom != ((ref_idx & 1) != 0);
    ref.structure = is_bottom ? PictureStructure::bottom_field : PictureStructure::top_field;
    return ref;
  }
};

struct StreamSlice {
  NalUnitHeader nal;
  SliceHeaderFields header = {};
  std::shared_ptr<const SeqParams> seq = {};
  std::shared_ptr<const PicParams> pic = {};
  StreamRefLists refs = {};
  std::pmr::vector<uint8_t> rbsp;  // of the whole NAL unit behind its header byte
  size_t data_begin = 0;           // bit position of slice_data() in it
  int32_t first_mb = 0;            // macroblock address: twice first_mb_in_slice in MBAFF frames
  int32_t end_mb = 0;              // the address after its last macroblock; set when slice_data() is read
  int32_t qp = 0;                  // SliceQPY
  bool switching = false;          // SP or SI; the header then has P or I
  uint32_t redundant_pic_cnt = 0;
};

struct StreamPicture {
  PictureStructure structure = PictureStructure::frame;
  bool idr = false;
  bool counts_restart = false;  // an IDR picture, or the first one behind one that was lost
  bool reference = false;       // nal_ref_idc is not 0
  bool mbaff = false;
  bool second_field = false;      // of the frame that `frame` names
  int32_t width = 0, height = 0;  // of this picture (a field has half the lines), in macroblocks
  StreamFrame* frame = nullptr;   // whose field or frame this is
  std::pmr::vector<StreamSlice> slices;
  int32_t mbs_read = 0;  // complete with width * height

  // These are indexed by macroblock address in this picture. The slice index in MbInfo::flags counts
  // `slices`.
  std::span<MbInfo> mbs = {};
  std::span<MbParts> parts = {};
  std::span<MbLevels> levels = {};

  bool is_field() const { return structure != PictureStructure::frame; }
  bool is_bottom() const { return structure == PictureStructure::bottom_field; }
};

}  // namespace h264out
