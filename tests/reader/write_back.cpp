/*
 * Turns pictures that were read into a byte stream again, so that a decoder can judge whether the
 * reader understood them. For each slice the parameter sets go out first if they have changed,
 * then the header and the macroblocks. On request the motion is written as small partitions with
 * vector differences computed anew from the derived vectors, which puts those vectors to the test.
 * The writer works on its own copies of the macroblocks, since it changes them on the way.
 */
#include "write_back.h"

#include <gtest/gtest.h>

#include <cstring>

#include "bitstream/nal.h"
#include "bitstream/parameter_sets.h"
#include "bitstream/slice_data.h"
#include "reader/level_packing.h"
#include "reader/picture_reader.h"
#include "reader/vector_prediction.h"

namespace h264out::test {

void PictureWriter::write(const StreamPicture& picture) {
  mbs_.assign(picture.mbs.begin(), picture.mbs.end());
  parts_.assign(picture.parts.begin(), picture.parts.end());
  for (const StreamSlice& slice : picture.slices) {
    write_parameter_sets(slice);
    write_slice(picture, slice);
  }
}

void PictureWriter::write_parameter_sets(const StreamSlice& slice) {
  SeqParams seq = *slice.seq;
  // Baseline (66) and Extended (88) have no CABAC, so such a stream is declared as Main (77), and
  // the flags that promise conformance to those two are cleared.
  if (cabac_ && (seq.profile_idc == 66 || seq.profile_idc == 88)) {
    seq.profile_idc = 77;
    seq.constraint_set0_flag = seq.constraint_set2_flag = false;
  }
  const bool new_seq = seq_ != slice.seq;
  if (new_seq) write_sps(scratch_, out_, seq, true);
  // Holding the pointer also keeps the set alive, so another set cannot turn up at the same
  // address and pass for this one.
  seq_ = slice.seq;
  PicParams pic = *slice.pic;
  pic.entropy_coding_mode_flag = cabac_;
  // A picture parameter set is written with regard to its sequence parameter set, so a new one of
  // those brings it out again even if it is the same.
  if (new_seq || pic_ != slice.pic) write_pps(scratch_, out_, seq, pic, true);
  pic_ = slice.pic;
}

void PictureWriter::write_slice(const StreamPicture& picture, const StreamSlice& slice) {
  PicParams pic = *slice.pic;
  pic.entropy_coding_mode_flag = cabac_;
  // The syntax points into mbs_ and parts_, so the changes made below for each macroblock are what
  // the data writer sees.
  const SliceSyntax syntax = {
      .mbs = mbs_.data(),
      .width = picture.width,
      .type = slice.header.slice_type,
      .qp = slice.qp,
      .cabac = cabac_,
      .mbaff = picture.mbaff,
      .transform_8x8_mode = pic.transform_8x8_mode_flag,
      .chroma_format_idc = static_cast<uint8_t>(slice.seq->chroma_format_idc),
      .bit_depth_luma = static_cast<uint8_t>(slice.seq->bit_depth_luma_minus8 + 8),
      .bit_depth_chroma = static_cast<uint8_t>(slice.seq->bit_depth_chroma_minus8 + 8),
      .num_ref_idx_active = {slice.refs.count[0], slice.refs.count[1]},
      .cabac_init_idc = slice.header.cabac_init_idc,
      .direct_8x8_inference = slice.seq->direct_8x8_inference_flag,
      .parts = parts_.data()};
  clear_bits(scratch_);
  write_slice_header(scratch_, slice.header, *slice.seq, pic, slice.nal);
  SliceDataWriter data(syntax, scratch_);
  int16_t levels[kMbCoeffs];
  for (int32_t address = slice.first_mb; address < slice.end_mb; ++address) {
    MbInfo& mb = mbs_[address];
    // This must come before the macroblock is written, and intra macroblocks have no motion to
    // split.
    if (motion_ == Motion::in_small_parts && (mb.flags & kMbIntra) == 0) split_motion(syntax, address);
    pack_levels(mb, picture.levels[address], syntax.chroma_format_idc, cabac_, levels);
    settle_pattern(mb, syntax.type, true);
    data.write_macroblock(address, levels);
  }
  data.finish();
  write_nal_unit(scratch_.bytes(), out_, slice.nal);
}

// Divides partitions into small ones, except where an 8x8 transform needs whole quadrants.
void PictureWriter::split_motion(const SliceSyntax& syntax, int32_t address) {
  MbInfo& mb = mbs_[address];
  MbParts& parts = parts_[address];
  const bool is_p = syntax.type == kSliceP, whole = (mb.flags & kMbTransform8x8) != 0;
  mb.flags = (mb.flags & ~uint32_t{kMbSkip | kMbDirect | kMbInterLarge}) | kMbInter8x8;
  mb.part_shape = kPart8x8;
  mb.mb_type = is_p ? 4 : 22;
  std::memcpy(mb.ref_idx, parts.ref_idx, sizeof(mb.ref_idx));
  for (int quadrant = 0; quadrant < 4; ++quadrant) {
    // Bit 0 stands for list 0 and bit 1 for list 1, so a quadrant with both gives 3. In B slices
    // the types 1 to 3 are whole 8x8 blocks and 10 to 12 are 4x4 blocks, in that same order of
    // lists; type 0 would be direct. In P slices 0 is 8x8 and 3 is 4x4.
    const int lists = (parts.ref_idx[0][quadrant] >= 0) + 2 * (parts.ref_idx[1][quadrant] >= 0);
    parts.sub_mb_type[quadrant] = static_cast<uint8_t>(is_p ? (whole ? 0 : 3) : (whole ? lists : 9 + lists));
  }
  // Lists that a quadrant doesn't use are skipped below and keep a difference of zero.
  std::memset(parts.mvd, 0, sizeof(parts.mvd));
  const MbContext context(syntax, mb, address);
  const VectorPrediction prediction(context, address);
  for (int list = 0; list < 2; ++list) {
    // The loop runs in decoding order, where four blocks in a row make up a quadrant, hence i / 4.
    // The position comes from the raster index: block 6 is at x = 8, y = 4.
    for (int i = 0; i < 16; i += whole ? 4 : 1) {
      const int block = decoded_block(i), ref = parts.ref_idx[list][i / 4];
      if (ref < 0) continue;
      const MotionVector mv = parts.mv[list][block];
      const MotionVector predicted =
          prediction.predict(list, ref, 4 * (block & 3), 4 * (block >> 2), whole ? 8 : 4);
      // For a whole quadrant the one difference is stored in all four of its blocks.
      for (int part = i; part < i + (whole ? 4 : 1); ++part)
        parts.mvd[list][decoded_block(part)] = {static_cast<int16_t>(mv.x - predicted.x),
                                                static_cast<int16_t>(mv.y - predicted.y)};
    }
  }
}

// The writer is taken by value, so that of the caller stays as it was. A refused unit fails the
// test, but reading goes on. Each picture is written before finish_picture() lets the reader move
// on.
std::vector<uint8_t> write_back(const std::vector<uint8_t>& stream, PictureWriter writer) {
  PictureReader reader(std::pmr::get_default_resource());
  int picture_number = 0;
  for_each_unit(stream, [&](std::span<const uint8_t> unit) {
    const char* const reason = reader.take(unit);
    EXPECT_EQ(reason, nullptr) << reason << ", picture " << picture_number;
    if (const StreamPicture* picture = reader.complete()) {
      writer.write(*picture);
      reader.finish_picture();
      ++picture_number;
    }
  });
  return writer.stream();
}

}  // namespace h264out::test
