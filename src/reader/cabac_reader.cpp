/*
 * Turns CABAC bins into syntax element values: the caller asks for one element at a time, and the
 * method for it walks the element's binary code with bins from decoder_. Each decision adapts its
 * context, so bins must be taken in stream order, one statement or sequenced operand after
 * another. Damage does not stop a method. It gathers in failed_ or shows in the position of
 * decoder_, and limits on the unary codes keep the loops finite.
 */
#include "reader/cabac_reader.h"

#include <algorithm>

namespace h264out {

// Reads mb_type (Table 9-36, and the prefixes and suffixes of Table 9-37). The result is its value in the
// table of the slice type.
int CabacReader::mb_type(const MbContext& c) {
  CabacDecoder& d = decoder_;
  if (c.slice.type == kSliceI)
    return d.decision(cabac::mb_type_i(c)) ? 1 + intra_type(cabac::kIntraTypeI) : 0;
  if (c.slice.type == kSliceP) {
    constexpr int kFirst = cabac::kMbTypeP;
    // Intra types follow the inter values: 5 for a 0 bin, otherwise 6 + intra_type(), so I_PCM is
    // 30. Value 4 has no code here.
    if (d.decision(kFirst)) return 5 + (d.decision(kFirst + 3) ? 1 + intra_type(cabac::kIntraTypeP) : 0);
    if (d.decision(kFirst + 1)) return d.decision(kFirst + 3) ? 1 : 2;
    return d.decision(kFirst + 2) ? 3 : 0;
  }
  if (!d.decision(cabac::mb_type_b(c))) return 0;
  constexpr int kSecond = cabac::kMbTypeB + 3, kThird = kSecond + 1, kRest = kSecond + 2;
  if (!d.decision(kSecond)) return 1 + d.decision(kRest);
  // Four bins make a number from 0 to 15. 0 to 7 give 3 to 10 at once. 8 to 12 take a fifth bin
  // and give 12 to 21: 9 and then a 1 is 2 * 9 - 4 + 1 = 15.
  int bits = d.decision(kThird);
  for (int i = 0; i < 3; ++i) bits = 2 * bits + d.decision(kRest);
  if (bits < 8) return 3 + bits;
  switch (bits) {
    case 13:
      return 23 + (d.decision(kRest) ? 1 + intra_type(cabac::kIntraTypeB) : 0);
    case 14:
      return 11;
    case 15:
      return 22;
    default:
      return 2 * bits - 4 + d.decision(kRest);
  }
}

// Returns the number of an I_16x16 type, 0 to 23, or 24 for I_PCM.
int CabacReader::intra_type(const cabac::IntraTypeContexts& contexts) {
  CabacDecoder& d = decoder_;
  // The terminating bin comes first, because an I_PCM macroblock has no further bins of its type.
  if (d.terminate()) return 24;
  // The number is 12 * luma + 4 * chroma + mode, with chroma from 0 to 2. Bins 1, 1, 0, 1, 0 give
  // 12 + 4 + 2 = 18.
  int type = d.decision(contexts.luma) ? 12 : 0;
  if (d.decision(contexts.chroma)) type += d.decision(contexts.chroma_ac) ? 8 : 4;
  type += d.decision(contexts.mode[0]) ? 2 : 0;
  return type + d.decision(contexts.mode[1]);
}

// Reads sub_mb_type (Tables 9-37 and 9-38).
int CabacReader::sub_mb_type(const MbContext& c) {
  CabacDecoder& d = decoder_;
  if (c.slice.type == kSliceP) {
    constexpr int kFirst = cabac::kSubMbTypeP;
    return d.decision(kFirst) ? 0 : !d.decision(kFirst + 1) ? 1 : d.decision(kFirst + 2) ? 2 : 3;
  }
  constexpr int kFirst = cabac::kSubMbTypeB, kRest = kFirst + 3;
  if (!d.decision(kFirst)) return 0;
  if (!d.decision(kFirst + 1)) return 1 + d.decision(kRest);
  int type = 3;
  // Without this bin, two more give 3 to 6. With it, the next bin chooses between 11 or 12 and the
  // range 7 to 10.
  if (d.decision(kFirst + 2)) {
    if (d.decision(kRest)) return 11 + d.decision(kRest);
    type = 7;
  }
  type += d.decision(kRest) ? 2 : 0;
  return type + d.decision(kRest);
}

int CabacReader::rem_intra_pred_mode() {
  if (decoder_.decision(cabac::kPrevIntraPredModeFlag)) return -1;
  // The lowest bit comes first: bins 1, 0, 1 give 5. Separate statements keep that order, which
  // one sum would leave open.
  int mode = decoder_.decision(cabac::kRemIntraPredMode);
  mode += 2 * decoder_.decision(cabac::kRemIntraPredMode);
  return mode + 4 * decoder_.decision(cabac::kRemIntraPredMode);
}

int CabacReader::intra_chroma_pred_mode(const MbContext& c) {
  if (!decoder_.decision(cabac::intra_chroma_pred_mode(c))) return 0;
  constexpr int kRest = cabac::kIntraChromaPredMode + 3;
  return !decoder_.decision(kRest) ? 1 : !decoder_.decision(kRest) ? 2 : 3;
}

void CabacReader::coded_block_pattern(const MbContext& c, MbInfo& mb) {
  mb.cbp = 0;
  for (int quadrant = 0; quadrant < 4; ++quadrant)
    mb.cbp |= decoder_.decision(cabac::cbp_luma(c, quadrant)) << quadrant;
  // Chroma is 16 for DC levels only and 32 for DC and AC.
  if (decoder_.decision(cabac::cbp_chroma(c, 0)))
    mb.cbp |= decoder_.decision(cabac::cbp_chroma(c, 1)) ? 32 : 16;
}

int CabacReader::qp_delta(int delta_before) {
  constexpr int kMost = 2 * 63, kFirst = cabac::kMbQpDelta;
  if (!decoder_.decision(kFirst + (delta_before != 0))) return 0;
  // The unary number maps to signed values in the order 1, -1, 2, -2, so 3 gives 2 and 4 gives -2.
  // The limit of 126 ends a damaged code at -63.
  int mapped = 1;
  for (int ctx = kFirst + 2; mapped < kMost && decoder_.decision(ctx); ctx = kFirst + 3) ++mapped;
  return (mapped & 1) != 0 ? (mapped + 1) / 2 : -mapped / 2;
}

int CabacReader::ref_idx(const MbContext& c, int list, int quadrant) {
  constexpr int kMost = 32;
  int ref = 0;
  // A unary code whose first context depends on the neighbours, the second is 4 and later ones 5.
  // A damaged code ends at 32, one above the largest index.
  for (int ctx = cabac::ref_idx(c, list, quadrant); ref < kMost && decoder_.decision(ctx); ++ref)
    ctx = cabac::kRefIdx + (ref == 0 ? 4 : 5);
  return ref;
}

void CabacReader::mvd(const MbContext& c, int list, int block, int32_t (&difference)[2]) {
  const cabac::MvdSums sums = cabac::mvd_sums_of_block(c, list, block);
  difference[0] = mvd_component(0, sums.x);
  difference[1] = mvd_component(1, sums.y);
}

int CabacReader::mvd_component(int component, int neighbours) {
  constexpr int kPrefixLimit = 9;
  if (!decoder_.decision(cabac::mvd_component(component, neighbours))) return 0;
  const int ctx = component == 0 ? cabac::kMvdX : cabac::kMvdY;
  // Sizes up to 8 are unary. Nine ones lead to a suffix that adds to 9, and the sign comes last,
  // only for sizes other than 0.
  int size = 1;
  while (size < kPrefixLimit && decoder_.decision(ctx + 2 + std::min(size, 4))) ++size;
  if (size == kPrefixLimit) size += exp_golomb(decoder_, 3);
  return decoder_.bypass() ? -size : size;
}

// Reads the suffix of UEGk (clause 9.3.2.3). For codes that no element has, the result is a large value.
int CabacReader::exp_golomb(CabacDecoder& decoder, int k) {
  constexpr int kLargest = 20;
  int value = 0;
  // Each 1 skips a group of 1 << k values and widens the next. From k = 0, bins 1, 1, 0 give 3,
  // and the bits 1, 0 add 2, which makes 5.
  for (; k < kLargest && decoder.bypass(); ++k) value += 1 << k;
  while (k-- > 0) value += decoder.bypass() << k;
  return value;
}

void CabacReader::end_samples() {
  // failed() does not ask samples_, so its failure has to be kept here.
  failed_ |= samples_.failed();
  const std::span<const uint8_t> bytes = samples_.bytes();
  // Restarts the arithmetic decoder behind the samples. The contexts keep their adapted states.
  decoder_.start(bytes.subspan(std::min(samples_.position() / 8, bytes.size())));
}

int CabacReader::coded_block(const MbContext& c, BlockKind kind, int size, const uint8_t* scan,
                             int16_t* levels) {
  CabacDecoder decoder = decoder_;  // a copy can stay in registers
  const cabac::MapContexts map = cabac::map_contexts(c.is(kMbField), kind, size);
  uint8_t positions[64];
  int count = 0;
  for (int at = 0;; ++at) {
    // A block that gets here has no other level at its end, so the last one is implied and no bin
    // is read for it.
    if (at == size - 1) {
      positions[count++] = scan[at];
      break;
    }
    if (!decoder.decision(map.at(at).significant)) continue;
    positions[count++] = scan[at];
    if (decoder.decision(map.at(at).last)) break;
  }

  const int ctx = h264::kLevelContexts[kind];
  const uint8_t* const rest_inc = cabac::kRestLevelInc[kind == kChromaDcBlock];
  for (int i = count - 1, before = 0; i >= 0; --i) {
    int size_minus1 = decoder.decision(ctx + cabac::kFirstLevelInc[before]);
    if (size_minus1 != 0) {
      const int rest_ctx = ctx + rest_inc[before];
      while (size_minus1 < kLevelPrefixLimit && decoder.decision(rest_ctx)) ++size_minus1;
      if (size_minus1 == kLevelPrefixLimit) [[unlikely]]
        size_minus1 += exp_golomb(decoder, 0);
    }
    before = cabac::kNextLevelState[size_minus1 > 0][before];
    // Such a level would not fit int16_t. It becomes 1 or -1, and reading goes on so that the
    // count still matches the positions.
    if (size_minus1 >= INT16_MAX) [[unlikely]] {
      failed_ = true;
      size_minus1 = 0;
    }
    const int level = size_minus1 + 1;
    levels[positions[i]] = static_cast<int16_t>(decoder.bypass() ? -level : level);
  }
  // The contexts were updated through the shared pointer, but range and offset live in the copy
  // and must go back.
  decoder_ = decoder;
  return count;
}

}  // namespace h264out
