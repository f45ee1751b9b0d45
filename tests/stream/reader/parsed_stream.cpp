/*
 * Reads an H.264 byte stream back into pictures and their macroblocks, so that tests can look
 * below the level of samples. One pass over the NAL units keeps the parameter sets read last, and
 * each slice is parsed with them and joins the picture at the end of the list. A slice that starts
 * at macroblock 0 opens a new picture, so it has to come before the picture's other slices.
 */
#include "stream/reader/parsed_stream.h"

#include <stdexcept>

namespace h264out::test {
namespace {

void add_slice(const NalUnit& unit, const SeqParams& seq, const PicParams& pic,
               std::vector<ParsedPicture>& pictures) {
  RbspReader reader(unit.rbsp);
  const SliceHeaderFields header = parse_slice_header(reader, seq, pic, unit.type, unit.ref_idc);
  if (pic.entropy_coding_mode_flag) reader.align();
  const SliceSyntax syntax = {
      .width = seq.pic_width_in_mbs_minus1 + 1,
      .type = header.slice_type,
      .qp = 26 + pic.pic_init_qp_minus26 + header.slice_qp_delta,
      .cabac = pic.entropy_coding_mode_flag,
      .mbaff = seq.mb_adaptive_frame_field_flag && !header.field_pic_flag,
      .transform_8x8_mode = pic.transform_8x8_mode_flag,
      .chroma_format_idc = static_cast<uint8_t>(seq.chroma_format_idc),
      .bit_depth_luma = static_cast<uint8_t>(seq.bit_depth_luma_minus8 + 8),
      .bit_depth_chroma = static_cast<uint8_t>(seq.bit_depth_chroma_minus8 + 8),
      .num_ref_idx_active = {header.num_ref_idx_active[0], header.num_ref_idx_active[1]}};
  // Without frame_mbs_only_flag a map unit covers two rows of a frame: 5 units are 10 rows in a
  // frame, but 5 in a field.
  const int rows = (seq.pic_height_in_map_units_minus1 + 1)
                   << (!seq.frame_mbs_only_flag && !header.field_pic_flag);
  // With MBAFF the header counts macroblock pairs, so a value of 3 means address 6.
  const int first = static_cast<int>(header.first_mb_in_slice) << syntax.mbaff;

  SliceParser parser(
      syntax,
      {syntax.width, syntax.mbaff, first, std::vector<uint8_t>(syntax.width * rows, header.field_pic_flag)},
      reader);
  std::vector<ParsedMb> mbs = parser.parse();
  if (!parser.ok() || reader.more_data() || (first != 0 && pictures.empty()))
    throw std::runtime_error("cannot read the slice at byte " + std::to_string(unit.begin));

  // For 4:2:0 at 8 bits this gives 64 << 1 = 128 chroma samples and 256 * 8 + 128 * 8 = 3072 raw
  // bits.
  const size_t chroma_samples = seq.chroma_format_idc == kChroma400 ? 0 : 64 << seq.chroma_format_idc;
  const size_t raw_bits = 256 * syntax.bit_depth_luma + chroma_samples * syntax.bit_depth_chroma;
  if (first == 0)
    pictures.push_back(
        {syntax.type, unit.ref_idc != 0, syntax.mbaff, syntax.width, syntax.qp, 128 + raw_bits});
  ParsedPicture& picture = pictures.back();
  picture.bytes += unit.end - unit.begin;
  picture.slices.push_back(header);
  picture.mbs.resize(mbs.size());
  // The parser's list is indexed from the start of the picture. Entries before `first` belong to
  // earlier slices and must not be overwritten.
  std::move(mbs.begin() + first, mbs.end(), picture.mbs.begin() + first);
}

}  // namespace

std::vector<ParsedPicture> parse_stream(const std::string& stream) {
  std::vector<ParsedPicture> pictures;
  SeqParams seq;
  PicParams pic;
  for (const NalUnit& unit : split_stream({reinterpret_cast<const uint8_t*>(stream.data()), stream.size()})) {
    RbspReader reader(unit.rbsp);
    if (unit.type == kNalSps) seq = parse_sps(reader);
    if (unit.type == kNalPps) pic = parse_pps(reader, seq);
    if (unit.type == kNalSlice || unit.type == kNalIdrSlice) add_slice(unit, seq, pic, pictures);
  }
  return pictures;
}

}  // namespace h264out::test
