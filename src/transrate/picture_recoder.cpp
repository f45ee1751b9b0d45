/*
 * Codes the pictures of a stream anew, macroblock by macroblock, at QPs that a feedback on the
 * bits spent chooses. PictureRecoder owns the frame pool and a Coder for one sample type, both set
 * up by configure(), which must run before recode(). For each slice, the coder asks the feedback
 * for a QP, finds levels, settles the macroblock's syntax, writes it to the scratch buffer and
 * reports the bits back. Input and output planes are kept side by side, so that the error of the
 * new levels can be told from the source. They are deblocked once all slices are coded, from notes
 * taken for each macroblock.
 */
#include "transrate/picture_recoder.h"

#include <algorithm>

#include "bitstream/parameter_sets.h"
#include "bitstream/slice_data.h"
#include "reader/level_packing.h"
#include "transrate/filter_records.h"
#include "transrate/frame_pool.h"
#include "transrate/mb_feedback.h"
#include "transrate/mb_recoder.h"
#include "transrate/requantise.h"
#include "transrate/scale_tables.h"

namespace h264out {
namespace {

// Whether decoders would take a pair for a field pair if both of its macroblocks were skipped (7.4.4).
bool inferred_field(const StreamPicture& picture, int32_t address) {
  // The macroblocks of a pair have the addresses 2n and 2n + 1, and a row of pairs takes 2 * width
  // addresses. With a width of 45, address 101 has its top at 100, the pair to the left at 98 and
  // the pair above at 10.
  const int32_t top = address & ~1;
  const uint32_t flags = picture.mbs[static_cast<size_t>(address)].flags;
  const int32_t from = (flags & kMbHasA) != 0   ? top - 2
                       : (flags & kMbHasB) != 0 ? top - 2 * picture.width
                                                : -1;
  // Without a neighbour the pair is taken for a frame pair.
  return from >= 0 && (picture.mbs[static_cast<size_t>(from)].flags & kMbField) != 0;
}

// Whether a direct macroblock without levels can be skipped without changing its pair from fields to frames,
// or back.
bool may_be_skipped(const StreamPicture& picture, int32_t address) {
  if (!picture.mbaff) return true;
  const uint32_t flags = picture.mbs[static_cast<size_t>(address)].flags;
  const uint32_t other = picture.mbs[static_cast<size_t>(address ^ 1)].flags;
  // If the other macroblock is coded, the stream tells whether the pair is a field pair. If both
  // are skipped, nothing tells it, and the inferred kind must be the real one. The lower
  // macroblock is settled last, so its check sees whether the upper one became a skipped one.
  return (other & kMbSkip) == 0 || ((flags & kMbField) != 0) == inferred_field(picture, address);
}

SliceSyntax output_syntax(const StreamPicture& picture, const StreamSlice& slice, bool cabac) {
  const SeqParams& seq = *slice.seq;
  // The macroblocks are passed by pointer. So a writer made before the first of them is coded
  // still sees the flags, pattern and QP that settle() leaves.
  return {.mbs = picture.mbs.data(),
          .width = picture.width,
          .type = slice.header.slice_type,
          .qp = slice.qp,
          .cabac = cabac,
          .mbaff = picture.mbaff,
          .transform_8x8_mode = slice.pic->transform_8x8_mode_flag,
          .chroma_format_idc = static_cast<uint8_t>(seq.chroma_format_idc),
          .bit_depth_luma = static_cast<uint8_t>(seq.bit_depth_luma_minus8 + 8),
          .bit_depth_chroma = static_cast<uint8_t>(seq.bit_depth_chroma_minus8 + 8),
          .num_ref_idx_active = {slice.header.num_ref_idx_active[0], slice.header.num_ref_idx_active[1]},
          .cabac_init_idc = slice.header.cabac_init_idc,
          .direct_8x8_inference = seq.direct_8x8_inference_flag,
          .parts = picture.parts.data()};
}

}  // namespace

// Hides the sample type from PictureRecoder, at the cost of one virtual call for each picture.
class PictureRecoder::Coder {
 public:
  virtual ~Coder() = default;
  virtual PictureReport recode(StreamPicture& picture, const PictureTargets& targets, BitWriter& scratch,
                               BitWriter& out) = 0;
};

template <class Pixel>
class PictureRecoder::CoderOf final : public Coder {
 public:
  CoderOf(FramePool& pool, size_t macroblocks, CpuLevel level, std::pmr::memory_resource* memory)
      : pool_(pool),
        level_(level),
        memory_(memory),
        recoder_(pixel_kernels<Pixel>(level), residual_kernels<Pixel>(level), pool),
        filter_(memory) {
    filter_.reserve(macroblocks, 64);
  }

  PictureReport recode(StreamPicture& picture, const PictureTargets& targets, BitWriter& scratch,
                       BitWriter& out) override;

 private:
  // Whether the macroblocks of B slices must be rebuilt in a set of planes.
  bool rebuilds(PlaneSet set) const {
    // Later pictures predict from a reference, in the input planes as well as in the output
    // planes. Other pictures need at most the output planes, to be shown.
    return picture_->reference || (set == kOutputPlanes && targets_.shown);
  }

  void begin(StreamPicture& picture, const PictureTargets& targets);
  void code_slice(const StreamSlice& slice, RecodeMbFeedback& feedback, BitWriter& scratch);
  void code_macroblock(const StreamSlice& slice, int32_t address, int new_qp);
  void settle(const StreamSlice& slice, int32_t address, bool changed);
  void note(PlaneSet set, int32_t address);

  FramePool& pool_;
  const CpuLevel level_;
  std::pmr::memory_resource* const memory_;
  MbRecoder<Pixel> recoder_;
  FilterRecords filter_;
  ScaleTables scales_;
  StreamPicture* picture_ = nullptr;
  PictureTargets targets_;
  int running_qp_ = 0;             // the QP that the next mb_qp_delta counts from
  int16_t max_level_ = kMaxLevel;  // that the slice can code
  int64_t slice_bits_ = 0;         // of the picture so far
  uint64_t cabac_bins_ = 0;
  alignas(64) int16_t stream_[kMbCoeffs];  // levels of the macroblock at hand
};

template <class Pixel>
void PictureRecoder::CoderOf<Pixel>::begin(StreamPicture& picture, const PictureTargets& targets) {
  picture_ = &picture;
  // This is a copy, so the shift below starts from the caller's value for each picture. With 10
  // bits a sample, an allowance of 128 becomes 512.
  targets_ = targets;
  // With more bits a sample, the same error counts more steps.
  targets_.drift_allowance <<= picture.slices.front().seq->bit_depth_luma_minus8;
  slice_bits_ = 0;
  cabac_bins_ = 0;
  pool_.use(picture.frame->planes);
  for (const StreamSlice& slice : picture.slices)
    for (int list = 0; list < 2; ++list)
      for (int i = 0; i < slice.refs.count[list]; ++i) pool_.use(slice.refs.list[list][i].frame->planes);
  recoder_.begin_picture(picture);
  filter_.begin_picture(picture);
}

template <class Pixel>
PictureReport PictureRecoder::CoderOf<Pixel>::recode(StreamPicture& picture, const PictureTargets& targets,
                                                     BitWriter& scratch, BitWriter& out) {
  begin(picture, targets);
  const int32_t macroblocks = picture.width * picture.height;
  const size_t begin_bytes = out.bytes_written();
  // Lives for the whole picture, so bits that one slice spends count for the slices after it.
  RecodeMbFeedback feedback(targets, picture.width, macroblocks);
  for (const StreamSlice& slice : picture.slices) {
    // The scratch buffer holds one slice at a time. It must be wrapped into `out` before the next
    // call clears it.
    code_slice(slice, feedback, scratch);
    write_nal_unit(scratch.bytes(), out, slice.nal);
  }
  if (targets.cabac) {
    const size_t least = min_slice_bytes(cabac_bins_, static_cast<uint32_t>(macroblocks),
                                         static_cast<uint32_t>(raw_mb_bits(*picture.slices[0].seq)));
    // The size is counted from where this picture begins in `out`, with 4 bytes more for each
    // slice. If 100 bytes were there before, 2 slices and a least size of 3000 give 3108.
    append_cabac_zero_words(out, begin_bytes + 4 * picture.slices.size() + least, 1);
  }
  // Intra prediction reads samples from before deblocking, so no plane may be filtered until all
  // macroblocks are rebuilt.
  for (const PlaneSet set : {kInputPlanes, kOutputPlanes})
    if (rebuilds(set)) filter_planes<Pixel>(filter_, set, pool_, level_, memory_);
  return {slice_bits_, feedback.delta_sum()};
}

template <class Pixel>
void PictureRecoder::CoderOf<Pixel>::code_slice(const StreamSlice& slice, RecodeMbFeedback& feedback,
                                                BitWriter& scratch) {
  // Below the High profile, CAVLC has no level_prefix above 15.
  max_level_ = !has_high_syntax(*slice.seq) && !targets_.cabac ? kMaxDcLevelPrefix15 : kMaxLevel;
  scales_.build(*slice.seq, *slice.pic);
  recoder_.begin_slice(slice, scales_,
                       {.drift_allowance = targets_.drift_allowance, .max_level = max_level_});
  // The parameter set is copied since only the output changes its entropy coding. The header
  // writer must know of it, as cabac_init_idc is only there with CABAC.
  PicParams pic = *slice.pic;
  pic.entropy_coding_mode_flag = targets_.cabac;
  SliceHeaderFields header = slice.header;
  header.one_slice_type = false;
  clear_bits(scratch);
  write_slice_header(scratch, header, *slice.seq, pic, slice.nal);

  SliceDataWriter writer(output_syntax(*picture_, slice, targets_.cabac), scratch);
  // The first mb_qp_delta of a slice counts from the slice QP, whatever the slice before ended
  // with.
  running_qp_ = slice.qp;
  feedback.begin_slice();
  for (int32_t address = slice.first_mb; address < slice.end_mb; ++address) {
    // The QP is still that of the input here, since code_macroblock() changes it only later.
    const int new_qp = std::min(kMaxQp, picture_->mbs[static_cast<size_t>(address)].qp + feedback.next());
    code_macroblock(slice, address, new_qp);
    writer.write_macroblock(address, stream_);
    // Both macroblocks of a pair belong to one cell. With a width of 45, addresses 88 and 89 give
    // cell 44, so both are at the end of a row.
    const int32_t cell = picture_->mbaff ? address / 2 : address;
    const bool row_end = slice.header.slice_type == kSliceI && (cell + 1) % picture_->width == 0;
    // slice_bits_ has only the finished slices, so the bits of the open one are added from the
    // writer. Once it is finished, its real length with the slice header takes their place.
    feedback.count(slice_bits_ + writer.stats().header_bits + writer.stats().residual_bits, row_end);
  }
  writer.finish();
  slice_bits_ += static_cast<int64_t>(scratch.bits_written());
  cabac_bins_ += writer.cabac_bins();
}

template <class Pixel>
void PictureRecoder::CoderOf<Pixel>::note(PlaneSet set, int32_t address) {
  const MbInfo& mb = picture_->mbs[static_cast<size_t>(address)];
  // Deblocking takes I_PCM macroblocks as having QP 0, and their chroma QPs follow from that.
  const int qp = (mb.flags & kMbIPcm) != 0 ? 0 : mb.qp;
  filter_.note(set, address, mb, qp, {scales_.chroma_qp(0, qp), scales_.chroma_qp(1, qp)});
}

// Finds the levels of a macroblock, and what the writer needs of them.
template <class Pixel>
void PictureRecoder::CoderOf<Pixel>::code_macroblock(const StreamSlice& slice, int32_t address, int new_qp) {
  MbInfo& mb = picture_->mbs[static_cast<size_t>(address)];
  MbLevels& levels = picture_->levels[static_cast<size_t>(address)];
  const bool is_b = slice.header.slice_type == kSliceB;
  const int old_qp = mb.qp;
  // Must come before any new levels are found, as the input planes are to be filtered with the QP
  // and pattern of the input.
  note(kInputPlanes, address);
  bool changed = false;
  if (!is_b) {
    // Rebuilds both sets of planes as well, since later macroblocks of these slices may predict
    // from them.
    changed = recoder_.recode(address, new_qp);
  } else {
    // This needs the old levels, which requantise() overwrites. The output planes have to wait for
    // the new ones, further down.
    if (rebuilds(kInputPlanes)) recoder_.rebuild(address, kInputPlanes);
    if (new_qp != old_qp && mb.cbp != 0)
      requantise(mb, levels, scales_, slice.seq->chroma_format_idc, new_qp, targets_.drift_allowance);
    // Applies to macroblocks that keep their QP, too, since their levels may be too large for the
    // output's entropy coding.
    if (max_level_ < kMaxLevel) limit_levels(levels, max_level_);
    changed = mb.qp != old_qp;
  }
  pack_levels(mb, levels, slice.seq->chroma_format_idc, targets_.cabac, stream_);
  settle(slice, address, changed);
  if (is_b && rebuilds(kOutputPlanes)) recoder_.rebuild(address, kOutputPlanes);
  note(kOutputPlanes, address);
}

// Sets coded block pattern, type and QP as the levels ask for them.
template <class Pixel>
void PictureRecoder::CoderOf<Pixel>::settle(const StreamSlice& slice, int32_t address, bool changed) {
  MbInfo& mb = picture_->mbs[static_cast<size_t>(address)];
  // The last argument is true for a macroblock that has kept its QP and levels but differs from
  // the running QP.
  settle_pattern(mb, slice.header.slice_type, !changed && mb.qp != running_qp_);
  if ((mb.flags & kMbDirect) != 0 && mb.cbp == 0 && may_be_skipped(*picture_, address))
    mb.flags ^= kMbDirect | kMbSkip;
  // Such a macroblock has no mb_qp_delta, so decoders give it the QP before it, and deblocking
  // must use the same. With a running QP of 30, one with QP 34 and no levels gets 30, and the next
  // with QP 34 and levels is coded with a delta of 4. I_16x16 macroblocks have a delta even
  // without levels.
  if (mb.cbp == 0 && (mb.flags & kMbI16x16) == 0)
    mb.qp = static_cast<int8_t>(running_qp_);
  else
    running_qp_ = mb.qp;
}

PictureRecoder::PictureRecoder(CpuLevel level, std::pmr::memory_resource* memory)
    : level_(level), memory_(memory), pool_(make_owned<FramePool>(memory, memory)) {}

// Defined here, where Coder is a complete type that can be destroyed.
PictureRecoder::~PictureRecoder() = default;

// The old coder goes first, and the pool is configured before it is asked for the width of its
// samples. A map unit is two macroblocks high unless all pictures are frames: 120 by 34 units make
// 8160 macroblocks then.
void PictureRecoder::configure(const SeqParams& seq, int frames) {
  coder_.reset();
  pool_->configure(seq, frames);
  const auto macroblocks =
      static_cast<size_t>((seq.pic_width_in_mbs_minus1 + 1) * (seq.pic_height_in_map_units_minus1 + 1) *
                          (seq.frame_mbs_only_flag ? 1 : 2));
  if (pool_->wide_samples())
    coder_ = make_owned<CoderOf<uint16_t>>(memory_, *pool_, macroblocks, level_, memory_);
  else
    coder_ = make_owned<CoderOf<uint8_t>>(memory_, *pool_, macroblocks, level_, memory_);
}

void PictureRecoder::copy_frame(int32_t to, int32_t from) {
  pool_->copy(to, from);
}

PictureReport PictureRecoder::recode(StreamPicture& picture, const PictureTargets& targets,
                                     BitWriter& scratch, BitWriter& out) {
  return coder_->recode(picture, targets, scratch, out);
}

template <class Pixel>
static PictureView view_of(const FramePool& pool, int32_t frame) {
  // The stride counts samples but the line size counts bytes, so 1984 samples of 16 bits give
  // 3968. The view points into the pool and owns nothing. Rows are those of the whole frame, even
  // if it was coded as two fields.
  PictureView view = {};
  for (int c = 0; c < 3; ++c) {
    const PlaneView<Pixel> plane = pool.plane<Pixel>(frame, kOutputPlanes, c, PictureStructure::frame);
    view.plane[c] = plane.first;
    view.line_size[c] = static_cast<int32_t>(plane.stride * static_cast<ptrdiff_t>(sizeof(Pixel)));
  }
  return view;
}

PictureView PictureRecoder::output_planes(const StreamFrame& frame) const {
  return pool_->wide_samples() ? view_of<uint16_t>(*pool_, frame.planes)
                               : view_of<uint8_t>(*pool_, frame.planes);
}

}  // namespace h264out
