/*
 * Fills the working context of the macroblock coder in three stages that build on each other. The
 * slice stage stores pointers, flags and limits that the other two read, so it has to run first.
 * The macroblock stage turns an address into position, neighbours, reference lists and packed
 * source samples. The QP stage derives lambdas, search thresholds and quantiser tables, and does
 * nothing while the QP stays the same. Two lookups that leave the context alone complete it: one
 * finds a neighbouring 4x4 block in MBAFF pictures, the other a chroma QP.
 */
#include "slice/mb_setup.h"

#include "h264/mbaff_neighbours.h"
#include "h264/quant_constants.h"
#include "slice/rd_cost.h"
#include "slice/source_cleanup.h"

namespace h264out {
namespace {

// Weighs bits against sums of absolute transformed differences. The factor is 2^(i / 6) at QP 12 + i.
constexpr uint8_t kHadamardLambda[40] = {1,  1,  1,  1,  2,  2,  2,  2,  3,  3,  3,  4,  4,  4,
                                         5,  6,  6,  7,  8,  9,  10, 11, 13, 14, 16, 18, 20, 23,
                                         25, 29, 32, 36, 40, 45, 51, 57, 64, 72, 81, 91};

// Finds the neighbours that belong to the slice. It is a run of addresses, so those before it are another
// slice's.
template <class Pixel>
void find_neighbours(SliceMbContext<Pixel>& mb, int column) {
  const int32_t width = mb.syntax.width;
  const int32_t unit = mb.mbaff ? 2 : 1;
  // MBAFF neighbours are pairs, named by the address of their top macroblock, so the lowest bit is
  // cleared. With a width of 10, address 47 gives current 46, left 44, above 26, above right 28
  // and above left 24.
  const int32_t current = mb.address & ~(unit - 1);
  const bool first = column == 0, last = column == width - 1;
  const int32_t above = current - width * unit;
  const int32_t at[4] = {first ? -1 : current - unit, above, last ? -1 : above + unit,
                         first ? -1 : above - unit};
  for (int n = 0; n < 4; ++n) {
    // Negative addresses, from the top row or a missing column, fail this test too as long as
    // first_mb is not below 0.
    const bool available = at[n] >= mb.slice->first_mb;
    mb.neighbour[n] = available ? at[n] : -1;
    // The four flags have to be consecutive bits in the order of kMbA to kMbD. They are only added
    // here, so the caller has to have cleared the old ones.
    if (available) mb.flags |= kMbHasA << n;
  }
}

// Finds the macroblock in the luma planes, or in both chroma planes, and packs its source samples.
template <class Pixel>
void load_source(SliceMbContext<Pixel>& mb, bool chroma) {
  const int width = chroma ? mb.chroma_width() : 16, height = chroma ? mb.chroma_height() : 16;
  const ptrdiff_t stride = (chroma ? mb.params->chroma : mb.params->luma).stride;
  const int line = (mb.y * height / 16 << mb.field) + (mb.mbaff && mb.bottom_field);
  const ptrdiff_t at = line * stride + mb.x * width / 16;
  mb.step[chroma] = stride << mb.field;
  // Runs once for luma (0), and for components 1 and 2 if `chroma` is set.
  for (int component = chroma; component <= 2 * chroma; ++component) {
    mb.recon[component] = mb.picture->recon->planes.template plane<Pixel>(component) + at;
    const Pixel* const source = mb.picture->source_planes.template plane<Pixel>(component) + at;
    mb.pixel->copy.strided[width >> 3](mb.source[component], source, width, mb.step[chroma], height);
  }
}

// The processor's own prefetcher cannot follow as many rows as a macroblock has, and what other threads have
// written lies in their caches. A cache line holds a row of several macroblocks, so each of them asks for its
// share of the lines ahead. This must be inlined: the compiler drops calls of a function that does nothing
// else.
template <class Pixel>
[[gnu::always_inline]] inline void prefetch(const SliceMbContext<Pixel>& mb, int column) {
  constexpr int kLine = 64 / sizeof(Pixel);
  const Planes& recon = mb.picture->recon->planes;
  const Planes* planes[4] = {&mb.picture->source_planes, &recon};
  for (int list = 0; list < mb.lists(); ++list) planes[2 + list] = &mb.refs->list[list][0]->planes;
  for (int c = 0; c < (mb.chroma_format == kChroma400 ? 1 : 2); ++c) {
    // Cb is fetched in even columns and Cr in odd ones. With 8-bit samples a line spans four
    // macroblocks of luma, so each asks for 4 of the 16 rows.
    const int component = c + c * (column % 2), height = c == 0 ? 16 : mb.chroma_height(),
              rows = height * 16 / kLine;
    // The start is one cache line and two macroblocks ahead. The mask, which needs a height that
    // is a power of two, picks this column's share: 8-bit luma in column 5 starts at row 5 * 4 &
    // 15 = 4. The offset is taken from the reconstructed planes and applied to all planes, so
    // these must share one layout.
    const ptrdiff_t ahead = mb.recon[component] - recon.plane<Pixel>(component) + kLine + (32 >> c) +
                            ((column >> c) * rows & (height - 1)) * mb.step[c];
    for (int i = 0; i < 2 + mb.lists(); ++i)
      for (int y = 0; y < rows; ++y)
        __builtin_prefetch(planes[i]->plane<Pixel>(component) + ahead + y * mb.step[c]);
  }
  if (mb.is_b) __builtin_prefetch(mb.refs->list[1][0]->motion + mb.address + 4);
  for (const int32_t address : {mb.address + 4, mb.neighbour[kMbB] + 3}) {
    const auto* const info = reinterpret_cast<const char*>(mb.records.info.data() + address);
    for (size_t i = 0; i < sizeof(MbInfo); i += 64) __builtin_prefetch(info + i);
    __builtin_prefetch(mb.motion + address);
    __builtin_prefetch(mb.records.hints.data() + address);
  }
}

}  // namespace

template <class Pixel>
void begin_picture(SliceMbContext<Pixel>& mb, const EncoderPicture& picture, const SliceTools& tools,
                   const SliceInfo& slice, int slice_index, const SliceSyntax& syntax) {
  const CodingParams& params = *picture.params;
  mb.picture = &picture;
  mb.params = &params;
  mb.tools = &tools;
  mb.slice = &slice;
  mb.slice_index = slice_index;
  mb.syntax = syntax;
  mb.motion = picture.recon->motion;
  mb.on = decision_switches(picture);
  mb.metric = mb.on.hadamard ? &mb.pixel->satd : &mb.pixel->sad;
  mb.is_p = picture.type == kPictureP;
  // Relies on the order of the picture types: whatever is not below kPictureB counts as B.
  mb.is_b = picture.type >= kPictureB;
  mb.is_reference = picture.is(kPicReference);
  mb.mbaff = params.seq.mb_adaptive_frame_field_flag;
  mb.chroma_format = params.seq.chroma_format_idc;
  mb.max_luma = (1 << params.settings.BitDepthLuma) - 1;
  mb.max_chroma = (1 << params.settings.BitDepthChroma) - 1;

  // A.3.1 allows 128 bits more. With CABAC the cap is lower still: the real size depends on the state of its
  // contexts, which are only known when the slice is written.
  static constexpr int kChromaSamples[4] = {0, 128, 256, 512};
  // 8-bit 4:2:0 gives 256 * 8 + 128 * 8 = 3072 bits, which the CABAC factor lowers to 2816.
  const int raw_bits =
      256 * params.settings.BitDepthLuma + kChromaSamples[mb.chroma_format] * params.settings.BitDepthChroma;
  mb.bit_cap = static_cast<uint32_t>(syntax.cabac ? raw_bits * 11 / 12 : raw_bits);

  const bool cabac = picture.pps->entropy_coding_mode_flag;
  // CAVLC in profiles numbered below High may not use a level_prefix above 15, so DC levels need a
  // tighter limit there.
  const bool small_levels = !cabac && params.seq.profile_idc < kProfileHigh;
  for (QuantParams* quant : {&mb.quant4x4, &mb.quant8x8, &mb.quant_chroma[0], &mb.quant_chroma[1]}) {
    const bool luma = quant == &mb.quant4x4 || quant == &mb.quant8x8;
    quant->max_sample = static_cast<uint16_t>(luma ? mb.max_luma : mb.max_chroma);
    quant->cabac = cabac;
    quant->max_dc_level = small_levels ? kMaxDcLevelPrefix15 : kMaxLevel;
  }
  mb.least_level_cost = least_level_cost(mb);
  // No clamped QP equals -1, so the next set_macroblock_qp() can't return early with values of the
  // previous slice, whose type or parameter set may differ.
  mb.qp = -1;
  mb.rate_start.reset();
  if (mb.on.trial_coding) mb.rate_start.emplace(syntax);
}

template <class Pixel>
void begin_macroblock(SliceMbContext<Pixel>& mb, int32_t address, bool field_pair) {
  const EncoderPicture& picture = *mb.picture;
  const int32_t width = mb.syntax.width;
  // In MBAFF pictures the two macroblocks of a pair share one cell, and a row of cells is 32 luma
  // rows high.
  const int32_t cell = mb.mbaff ? address >> 1 : address;
  const int column = cell % width, row = cell / width;
  const bool bottom_of_pair = mb.mbaff && (address & 1) != 0;
  mb.address = address;
  mb.field = picture.is_field() || field_pair;
  mb.bottom_field = picture.is_bottom() || (field_pair && bottom_of_pair);
  // This assignment also drops the flags of the previous macroblock, so it has to come before
  // find_neighbours(), which only adds bits.
  mb.flags = static_cast<uint32_t>(mb.slice_index) << kMbSliceShift;
  if (mb.field) mb.flags |= kMbField;
  find_neighbours(mb, column);
  // Entry 0 serves frame macroblocks and entry 1 field pictures of either parity. In a field pair,
  // the top macroblock takes entry 1 and the bottom one entry 2.
  mb.refs = &picture.refs[field_pair ? 1 + bottom_of_pair : mb.field];
  for (QuantParams* quant : {&mb.quant4x4, &mb.quant8x8, &mb.quant_chroma[0], &mb.quant_chroma[1]})
    quant->field_scan = mb.field;

  mb.x = 16 * column;
  // For address 47 and a width of 10, the cell is 23 and its row 2. A frame pair gives y = 64 + 16
  // = 80. In a field pair both macroblocks get y = 32, counted in field rows, and bottom_field
  // tells them apart. Everything below needs this position: load_source() sets the plane pointers
  // and steps that prefetch() uses, and clean_source() follows once the samples are packed.
  mb.y = !mb.mbaff ? 16 * row : field_pair ? 16 * row : 32 * row + 16 * bottom_of_pair;
  load_source(mb, false);
  if (mb.chroma_format != kChroma400) load_source(mb, true);
  prefetch(mb, column);
  clean_source(mb);
}

template <class Pixel>
void set_macroblock_qp(SliceMbContext<Pixel>& mb, int qp) {
  const CodingParams& params = *mb.params;
  const InternalSettings& settings = params.settings;
  const bool lossless = params.seq.qpprime_y_zero_transform_bypass_flag;
  // Lossless streams stay at QP 0 whatever is asked for. The early return below means that
  // anything else used here, such as slice type or switches, may only change together with a reset
  // of mb.qp.
  qp = lossless ? 0 : std::clamp(qp, 0, kMaxQp);
  if (qp == mb.qp) return;
  mb.qp = qp;

  // Errors grow with the depth of the samples, so the costs that they are compared with have to grow, too.
  const int depth = params.seq.bit_depth_luma_minus8;
  const auto lambda_me = static_cast<uint32_t>(motion_lambda(qp));
  // The table starts at QP 12, and lower QPs share its first entry. At QP 28 with 8-bit samples
  // and the Hadamard metric, lambda is 6, lambda_pred 12 and pred_stop_cost[0] = min(384, 200) =
  // 200.
  const uint32_t lambda = mb.on.hadamard ? kHadamardLambda[std::max(qp - 12, 0)] : lambda_me;
  mb.lambda_me = lambda_me << depth;
  mb.lambda_pred = (mb.on.hadamard ? 2 * lambda : lambda) << depth;
  constexpr uint32_t kStopBits = 64, kLargestStopCost = 200;
  mb.me_stop_cap[0] = kStopBits * lambda_me << depth;
  mb.pred_stop_cost[0] = std::min(kStopBits * lambda, kLargestStopCost) << depth;
  // Parts have half of the samples, but fast searches for them end sooner.
  const auto smaller = [&](uint32_t cost) { return mb.on.fast_sub_blocks ? cost * 170 >> 8 : cost >> 1; };
  // Each size is derived from the one before, so the order matters. A stop cost of 200 becomes 132
  // and 87 with fast sub-blocks, else 100 and 50.
  for (int size = 1; size < 3; ++size) {
    mb.me_stop_cap[size] = smaller(mb.me_stop_cap[size - 1]);
    mb.pred_stop_cost[size] = smaller(mb.pred_stop_cost[size - 1]);
  }

  // Pictures that others are predicted from deserve more bits.
  const bool finer = mb.is_b ? false : mb.is_p ? settings.BFramesCount > 0 : settings.MaxIntraPeriod != 1;
  // Squared errors grow with the square of the sample range, hence twice the shift of the other
  // lambdas: a factor of 16 at 10 bits.
  const auto lambda_mode = static_cast<uint32_t>(CodingParams::lambda[static_cast<size_t>(qp)] << 2 * depth);
  mb.lambda_mode = lossless ? 1 : finer ? 2 * lambda_mode / 3 : lambda_mode;
  mb.cost_floor = 6 * mb.lambda_mode;

  const QuantSlice slice = mb.is_b ? QuantSlice::b : mb.is_p ? QuantSlice::p : QuantSlice::i;
  // The tables are found by the position of the parameter set, so picture->pps has to point into
  // params.pic_params.
  const QuantTables& tables =
      mb.tools->quant[static_cast<size_t>(mb.picture->pps - params.pic_params.data())];
  tables.select_luma4x4(mb.quant4x4, qp, slice);
  tables.select_luma8x8(mb.quant8x8, qp, slice);
  for (int c = 0; c < 2 && mb.chroma_format != kChroma400; ++c) {
    tables.select_chroma(mb.quant_chroma[c], c, chroma_qp(*mb.picture, c, qp), slice,
                         mb.picture->coarse_chroma);
    // Inter slices use the inter chroma lists by default; decide_intra_chroma() switches to set 0
    // for a while.
    mb.quant_chroma[c].chroma_set = slice != QuantSlice::i;
  }
}

template <class Pixel>
BlockLocation locate_in_pairs(const SliceMbContext<Pixel>& mb, int x, int y) {
  const bool bottom = (mb.address & 1) != 0;
  const h264::MbaffPair pair = h264::mbaff_pair(mb.field, bottom, x, y, 16, 16);
  int32_t top = -1;
  switch (pair) {
    case h264::MbaffPair::current:
      top = mb.address & ~1;
      break;
    case h264::MbaffPair::a:
      top = mb.neighbour[kMbA];
      break;
    case h264::MbaffPair::b:
      top = mb.neighbour[kMbB];
      break;
    case h264::MbaffPair::c:
      top = mb.neighbour[kMbC];
      break;
    case h264::MbaffPair::d:
      top = mb.neighbour[kMbD];
      break;
    case h264::MbaffPair::none:
      break;
  }
  // Covers both a location that is never available and a pair outside of the slice, whose
  // neighbour entry is -1.
  if (top < 0) return {};
  // Both macroblocks of a pair are either frame or field, so the record of the top one is enough.
  // For the current pair the context itself holds the answer.
  const bool pair_field = pair == h264::MbaffPair::current
                              ? mb.field
                              : (mb.records.info[static_cast<size_t>(top)].flags & kMbField) != 0;
  const h264::MbaffLocation location = h264::mbaff_location(mb.field, bottom, pair_field, pair, y, 16);
  // Masking wraps a location outside into the neighbour: x = -1 becomes 15 and thus block column
  // 3.
  return {top + location.bottom, static_cast<uint8_t>((x & 15) >> 2),
          static_cast<uint8_t>(location.row >> 2)};
}

int chroma_qp(const EncoderPicture& picture, int component, int qp) {
  const PicParams& pps = *picture.pps;
  const int offset = component == 0 ? pps.chroma_qp_index_offset : pps.second_chroma_qp_index_offset;
  // At 10 bits the lower bound is -12. QP 3 with an offset of -5 gives -2, which is returned as it
  // is, because the table has no entries below 0.
  const int index = std::clamp(qp + offset, -6 * picture.params->seq.bit_depth_chroma_minus8, kMaxQp);
  return index < 0 ? index : h264::kChromaQp[index];
}

#define H264OUT_INSTANTIATE(Pixel)                                                              \
  template void begin_picture(SliceMbContext<Pixel>&, const EncoderPicture&, const SliceTools&, \
                              const SliceInfo&, int, const SliceSyntax&);                       \
  template void begin_macroblock(SliceMbContext<Pixel>&, int32_t, bool);                        \
  template void set_macroblock_qp(SliceMbContext<Pixel>&, int);                                 \
  template BlockLocation locate_in_pairs(const SliceMbContext<Pixel>&, int, int);
// The templates are only declared in the header, so callers link against these two instantiations.
H264OUT_INSTANTIATE(uint8_t)
H264OUT_INSTANTIATE(uint16_t)

}  // namespace h264out
