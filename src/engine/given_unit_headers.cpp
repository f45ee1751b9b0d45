/*
 * Decides whether the slices of a coded access unit can stand in a stream whose own parameter sets
 * are already fixed. The stream's sets are written out and parsed back, and a second copy of them
 * takes up the sets that the access unit brings. Each slice header is then parsed twice, once with
 * either copy, and the two results are compared. Units must therefore arrive in stream order, with
 * parameter sets ahead of the slices that use them. A null result means that nothing speaks
 * against the unit; otherwise the text is the reason for refusing it.
 */
#include "engine/given_unit_headers.h"

#include <algorithm>
#include <array>
#include <tuple>

#include "bitstream/parameter_sets.h"
#include "reader/slice_header_reader.h"

namespace h264out {
namespace {

// No header of an intra slice takes as many bytes.
constexpr size_t kMaxSliceHeader = 256;

// Returns the parameter sets of the stream as a decoder has them: written, and read again.
ParameterSets sets_of(const CodingParams& params, std::pmr::memory_resource* memory) {
  ParameterSets sets(memory);
  BitWriter scratch(memory), out(memory);
  std::pmr::vector<uint8_t> rbsp(memory);
  // The span points into `rbsp`, so it holds only until the next call. Clearing `out` keeps the
  // next set from being read behind the previous one.
  const auto payload = [&]() -> std::span<const uint8_t> {
    rbsp.clear();
    unescape_nal_unit(out.bytes(), rbsp);
    clear_bits(out);
    return rbsp;
  };
  write_sps(scratch, out, params.seq, false);
  sets.take_seq_params(payload());
  for (const PicParams& pic : params.pic_params) {
    write_pps(scratch, out, params.seq, pic, false);
    sets.take_pic_params(payload());
  }
  return sets;
}

// Returns the columns and rows of macroblocks, and the samples that are cropped at each side.
std::array<int32_t, 6> size_of(const SeqParams& seq) {
  // With frame_mbs_only_flag 0, a map unit covers two macroblock rows and the vertical crop unit
  // doubles. For 1080 lines in 4:2:0, 34 map units and a bottom offset of 2 give 68 rows and 8
  // cropped lines, just as 68 units and an offset of 4 do in a progressive stream. Comparing the
  // results instead of the raw fields lets both pass as equal.
  const int32_t field_lines = seq.frame_mbs_only_flag ? 1 : 2;
  const int32_t unit_x = seq.chroma_format_idc == kChroma420 || seq.chroma_format_idc == kChroma422 ? 2 : 1;
  const int32_t unit_y = (seq.chroma_format_idc == kChroma420 ? 2 : 1) * field_lines;
  return {seq.pic_width_in_mbs_minus1 + 1,     (seq.pic_height_in_map_units_minus1 + 1) * field_lines,
          unit_x * seq.frame_crop_left_offset, unit_x * seq.frame_crop_right_offset,
          unit_y * seq.frame_crop_top_offset,  unit_y * seq.frame_crop_bottom_offset};
}

const char* find_difference(const StreamSlice& given, const CodingParams& stream) {
  const SeqParams &a = *given.seq, &b = stream.seq;
  if (a.chroma_format_idc != b.chroma_format_idc) return "its chroma format is not that of the stream";
  if (size_of(a) != size_of(b)) return "its pictures have another size than those of the stream";
  if (a.bit_depth_luma_minus8 != b.bit_depth_luma_minus8 ||
      a.bit_depth_chroma_minus8 != b.bit_depth_chroma_minus8)
    return "its bit depth is not that of the stream";
  // `pic_params` must not be empty here.
  if (given.pic->entropy_coding_mode_flag != stream.pic_params[0].entropy_coding_mode_flag)
    return "its entropy coding is not that of the stream";
  return nullptr;
}

// Returns true if two parameter sets make the same header of the same bits.
bool have_same_header(const StreamSlice& a, const StreamSlice& b) {
  // An equal `data_begin` shows that both readings used up the same number of bits, which equal
  // values alone would not prove.
  return a.header.idr_pic_id == b.header.idr_pic_id && a.header.slice_qp_delta == b.header.slice_qp_delta &&
         a.data_begin == b.data_begin;
}

// Compares what parameter sets decide about intra macroblocks. Returns what differs, or null.
const char* find_other_decoding(const StreamSlice& given, const StreamSlice& stream) {
  const PicParams &a = *given.pic, &b = *stream.pic;
  const auto intra_lists = [](const PicParams& pic) {
    const ScalingLists4x4& lists = pic.scaling.list4x4;
    return std::tie(lists[0], lists[1], lists[2], pic.scaling.list8x8[0]);
  };
  if (intra_lists(a) != intra_lists(b)) return "its scaling lists are not those of the stream";
  if (given.qp != stream.qp || a.chroma_qp_index_offset != b.chroma_qp_index_offset ||
      a.second_chroma_qp_index_offset != b.second_chroma_qp_index_offset)
    return "its parameter sets give other QPs than those of the stream";
  const auto tools = [](const StreamSlice& slice) {
    return std::tie(slice.pic->transform_8x8_mode_flag, slice.pic->num_slice_groups_minus1,
                    slice.seq->mb_adaptive_frame_field_flag, slice.seq->qpprime_y_zero_transform_bypass_flag,
                    slice.header.disable_deblocking_filter_idc, slice.header.slice_alpha_c0_offset_div2,
                    slice.header.slice_beta_offset_div2);
  };
  return tools(given) == tools(stream) ? nullptr : "its parameter sets give other tools than the stream's";
}

}  // namespace

// `given_` starts as a copy of `stream_`, so slices that come without sets are read with those of
// the stream. This relies on `stream_` being declared first.
GivenUnitHeaders::GivenUnitHeaders(const CodingParams& params, bool sets_stay,
                                   std::pmr::memory_resource* memory)
    : params_(params),
      sets_stay_(sets_stay),
      stream_(sets_of(params, memory)),
      given_(stream_),
      slice_{.nal = {}, .rbsp = std::pmr::vector<uint8_t>(memory)},
      slice_in_stream_{.nal = {}, .rbsp = std::pmr::vector<uint8_t>(memory)} {}

const char* GivenUnitHeaders::take(std::span<const uint8_t> unit) {
  // The unit must hold at least its header byte; find_unusable() turns empty ones away before.
  const int type = unit[0] & 31;
  if (type == kNalIdrSlice) return take_slice(unit);
  if (type != kNalSps && type != kNalPps) return nullptr;
  // The slice's buffer serves as scratch space here, as take_slice() clears it before use.
  slice_.rbsp.clear();
  unescape_nal_unit(unit, slice_.rbsp);
  return type == kNalSps ? given_.take_seq_params(slice_.rbsp) : given_.take_pic_params(slice_.rbsp);
}

const char* GivenUnitHeaders::take_slice(std::span<const uint8_t> unit) {
  for (StreamSlice* slice : {&slice_, &slice_in_stream_}) {
    slice->nal = {.ref_idc = static_cast<uint8_t>(unit[0] >> 5 & 3), .type = kNalIdrSlice};
    slice->rbsp.clear();
    // The cut keeps large slices from being unescaped whole for the sake of their headers.
    unescape_nal_unit(unit.first(std::min(unit.size(), kMaxSliceHeader)), slice->rbsp);
  }
  const bool forbidden_zero_bit = (unit[0] & 0x80) != 0;
  if (const char* reason = read_slice_header(slice_, given_)) return reason;
  if (forbidden_zero_bit || slice_.header.slice_type != kSliceI) return "a slice header is damaged";
  if (const char* difference = find_difference(slice_, params_)) return difference;

  // Read with the parameter sets of the stream, the same bits might make another header.
  if (read_slice_header(slice_in_stream_, stream_) != nullptr || !have_same_header(slice_, slice_in_stream_))
    return "its slices can't be read with the parameter sets of the stream";
  // Sets that travel with the unit may decode differently, but the header check above applies even
  // then: set_idr_pic_id() locates its field by the stream's sequence parameters.
  return sets_stay_ ? nullptr : find_other_decoding(slice_, slice_in_stream_);
}

}  // namespace h264out
