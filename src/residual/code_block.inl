// These kernels code residuals: they turn samples into levels, and these back into the samples that a decoder
// will see.

#include "h264/chroma_format.h"
#include "pixel/rearrange.h"
#include "residual/transform.inl"

namespace h264out::H264OUT_LEVEL {
namespace {

// --- Levels

// The scan orders of frame and field macroblocks (clauses 8.5.6 and 8.5.7). The coefficient of horizontal
// frequency u and vertical frequency v is written as 16 * u + v, which is its place in a band.
constexpr uint8_t kScan4x4[2][16] = {{0, 16, 1, 2, 17, 32, 48, 33, 18, 3, 19, 34, 49, 50, 35, 51},
                                     {0, 1, 16, 2, 3, 17, 18, 19, 32, 33, 34, 35, 48, 49, 50, 51}};
constexpr uint8_t kScan8x8[2][64] = {
    {0,  16, 1,  2,  17, 32, 48,  33, 18,  3,   4,   19,  34, 49, 64, 80,  65,  50,  35,  20, 5,   6,
     21, 36, 51, 66, 81, 96, 112, 97, 82,  67,  52,  37,  22, 7,  23, 38,  53,  68,  83,  98, 113, 114,
     99, 84, 69, 54, 39, 55, 70,  85, 100, 115, 116, 101, 86, 71, 87, 102, 117, 118, 103, 119},
    {0,  1,  2,  16, 17, 3,  4,  18, 32,  19,  5,   6,   7,   20,  33,  48,  34,  21,  22,  23, 35, 49,
     64, 50, 36, 37, 38, 39, 51, 65, 80,  66,  52,  53,  54,  55,  67,  81,  96,  82,  68,  69, 70, 71,
     83, 97, 98, 84, 85, 86, 87, 99, 112, 113, 100, 101, 102, 103, 114, 115, 116, 117, 118, 119}};

// Returns where a level lies if the columns of its block are kPitch numbers apart: 16 in a band, and the size
// of the block where it stands alone.
template <int kPitch>
constexpr int in_columns(int position) {
  return position / 16 * kPitch + position % 16;
}

template <bool kField, int kPitch, int kFirst = 0>
constexpr Order<16> kOrder4x4 = make_order<16>([](int i) {
  return kFirst + in_columns<kPitch>(kScan4x4[kField][i]);
});

template <bool kField, int kPitch, bool kSplit>
constexpr Order<64> kOrder8x8 = make_order<64>([](int i) {
  return in_columns<kPitch>(kScan8x8[kField][kSplit ? i % 16 * 4 + i / 16 : i]);
});

// Bit of the first block of a macroblock in nz_mask.
constexpr uint32_t kFirstBlock = 0x8000;

// Writes the four 4x4 blocks of a band in scan order. Returns their bits in nz_mask, as if the first were the
// first of the macroblock. `lanes` has a bit for every lane with levels.
template <bool kField>
H264OUT_INLINE uint32_t write_band(int16_t* groups, const int16_t (&levels)[4][16], uint32_t lanes, bool) {
  rearrange<kOrder4x4<kField, 16, 0>>(groups, &levels[0][0]);
  rearrange<kOrder4x4<kField, 16, 4>>(groups + 16, &levels[0][0]);
  rearrange<kOrder4x4<kField, 16, 0>>(groups + 32, &levels[0][0] + 8);
  rearrange<kOrder4x4<kField, 16, 4>>(groups + 48, &levels[0][0] + 8);
  // Block k has levels if one of the bits from 4 * k on is set. The product moves that to bit 15 - k.
  const uint32_t pairs = lanes | lanes >> 1, blocks = (pairs | pairs >> 2) & 0x1111;
  return blocks * 0x8421 & 0xf000;
}

// Does the same for one 8x8 block, which must have levels.
template <bool kField, int kPitch>
H264OUT_INLINE uint32_t write_8x8(int16_t* groups, const int16_t* levels, bool cabac) {
  if (cabac) {
    rearrange<kOrder8x8<kField, kPitch, false>>(groups, levels);
    return kFirstBlock;
  }
  rearrange<kOrder8x8<kField, kPitch, true>>(groups, levels);
  uint32_t bits = 0;
  for (int i = 0; i < 4; ++i) {
    const uint32_t coded = any_lane(load(groups + 16 * i));
    bits |= kFirstBlock * coded >> (i % 2 + i / 2 * 4);
  }
  return bits;
}

// Does the same for a band of two 8x8 blocks.
template <bool kField>
H264OUT_INLINE uint32_t write_band(int16_t* groups, const int16_t (&levels)[8][16], uint32_t lanes,
                                   bool cabac) {
  uint32_t bits = 0;
  for (int block = 0; block < 2; ++block) {
    if (lanes >> 8 * block & 0xff)
      bits |= write_8x8<kField, 16>(groups + 64 * block, &levels[0][0] + 8 * block, cabac) >> 2 * block;
  }
  return bits;
}

template <int N>
H264OUT_INLINE I16 union_of(const I16 (&levels)[N]) {
  I16 any = levels[0];
  for (int i = 1; i < N; ++i) any = any | levels[i];
  return any;
}

template <int N>
H264OUT_INLINE uint32_t write_levels(int16_t* groups, const I16 (&levels)[N], const QuantParams& quant) {
  const uint32_t lanes = nonzero_lanes(union_of(levels));
  if (!lanes) return 0;
  alignas(32) int16_t stored[N][16];
  for (int u = 0; u < N; ++u) store(stored[u], levels[u]);
  return quant.field_scan ? write_band<true>(groups, stored, lanes, quant.cabac)
                          : write_band<false>(groups, stored, lanes, quant.cabac);
}

// Quantises the coefficients of a band, and writes its levels if there are any.
template <int N, typename Lane>
H264OUT_INLINE uint32_t quantise_band(int16_t* groups, I16 (&levels)[N], const Lane (&c)[N],
                                      const QuantRows& rows, const QuantParams& quant) {
  const int fraction_bits = quant.qp_per + N / 8;
  if (leaves_nothing<N>(c, rows, fraction_bits)) return 0;
  quantise<N>(levels, c, rows, fraction_bits);
  return write_levels(groups, levels, quant);
}

// Writes the levels of one block alone.
template <int N>
H264OUT_INLINE uint32_t write_block(int16_t* groups, const BlockLevels<N>& levels, const QuantParams& quant) {
  if (!any_lane(union_of(levels))) return 0;
  alignas(32) int16_t stored[N * N];
  for (int i = 0; i < N * N / 16; ++i) store(stored + 16 * i, levels[i]);
  if constexpr (N == 8) {
    return quant.field_scan ? write_8x8<true, 8>(groups, stored, quant.cabac)
                            : write_8x8<false, 8>(groups, stored, quant.cabac);
  }
  if (quant.field_scan)
    rearrange<kOrder4x4<true, 4>>(groups, stored);
  else
    rearrange<kOrder4x4<false, 4>>(groups, stored);
  return kFirstBlock;
}

// Returns the coded_block_pattern of luma.
inline uint8_t luma_cbp(uint32_t nz_mask) {
  const uint32_t rows = nz_mask | nz_mask >> 4, any = rows | rows >> 1;
  return (any >> 10 & 1) | (any >> 7 & 2) | (any & 4) | (any << 3 & 8);
}

// --- Blocks with all their levels together

constexpr Steps kInMacroblock = {16, 0};

// Codes the blocks of NxN samples that lie side by side in the macroblock. Returns their bits in nz_mask, as
// if the first were the first of the macroblock.
template <int N, typename Pixel>
H264OUT_INLINE uint32_t code_band(Pixel* recon, const Pixel* src, const Pixel* pred, int16_t* groups,
                                  const QuantParams& quant) {
  const QuantRows& rows = quant.set[1];
  Wide<Pixel> c[N];
  I16 levels[N];
  forward<16>(c, src, kInMacroblock, pred, kInMacroblock);
  const uint32_t bits = quantise_band(groups, levels, c, rows, quant);
  if (bits) {
    dequantise(c, levels, rows, quant.qp_per);
    reconstruct<16>(recon, kInMacroblock, pred, kInMacroblock, c, quant.max_sample);
  } else {
    std::memcpy(recon, pred, N * 16 * sizeof(Pixel));
  }
  return bits;
}

template <int N, typename Pixel>
void code_inter(BlockCodeJob<Pixel>& job, const QuantParams& quant) {
  uint32_t mask = 0;
  for (int y = 0; y < 16; y += N) {
    const int at = 16 * y;
    mask |= code_band<N>(job.recon + at, job.src + at, job.pred + at, job.ac_levels + at, quant) >> y;
  }
  job.nz_mask = static_cast<uint16_t>(mask);
  job.cbp = luma_cbp(mask);
  job.dc_nonzero = false;
}

// Codes one block, whose prediction is packed, in the same way.
template <int N, typename Pixel>
H264OUT_INLINE uint32_t code_block(Pixel* recon, const Pixel* src, const Pixel* pred, int16_t* groups,
                                   const QuantParams& quant) {
  using Row = std::conditional_t<sizeof(Pixel) == 1, I16, I32x8>;
  constexpr Steps kPacked = {N, 0};
  const QuantRows& rows = quant.set[0];
  Row c[N];
  BlockLevels<N> levels;
  forward<N, 1>(c, src, kInMacroblock, pred, kPacked);
  quantise_block(levels, c, rows, quant.qp_per + N / 8);
  const uint32_t bits = write_block<N>(groups, levels, quant);
  if (bits) {
    dequantise_block(c, levels, rows, quant.qp_per);
    reconstruct<N, 1>(recon, kInMacroblock, pred, kPacked, c, quant.max_sample);
  } else {
    for (int y = 0; y < N; ++y) std::memcpy(recon + 16 * y, pred + N * y, N * sizeof(Pixel));
  }
  return bits;
}

template <int N, typename Pixel>
void code_intra(BlockCodeJob<Pixel>& job, int x, int y, const Pixel* pred, const QuantParams& quant) {
  const int at = N * (x + 16 * y);
  const int group = N * N * (x + 16 / N * y);
  const uint32_t bits =
      code_block<N>(job.recon + at, job.src + at, pred, job.ac_levels + group, quant) >> N / 4 * (x + 4 * y);
  const int quadrant = N * x / 8 + N * y / 8 * 2;
  job.nz_mask |= bits;
  job.cbp |= uint32_t{bits != 0} << quadrant;
}

// --- DC levels that are coded apart

// Quantises `count` DC coefficients in place. Returns whether any level is left.
template <typename Pixel>
bool quantise_dc(int32_t* c, int count, const QuantRows& rows, int qp_per, int limit) {
  // The products of 10-bit samples can take 33 bits.
  using Product = std::conditional_t<sizeof(Pixel) == 1, uint32_t, uint64_t>;
  const Product factor = rows.quant_mul[0], offset = Product{rows.round_off[0]} << (qp_per + 1);
  const int shift = 16 + qp_per;
  int32_t any = 0;
  for (int i = 0; i < count; ++i) {
    const Product magnitude = c[i] < 0 ? -c[i] : c[i];
    const int32_t level = static_cast<int32_t>((magnitude * factor + offset) >> shift);
    const int32_t limited = level < limit ? level : limit;
    c[i] = c[i] < 0 ? -limited : limited;
    any |= limited;
  }
  return any != 0;
}

inline void hadamard4(int32_t& a, int32_t& b, int32_t& c, int32_t& d) {
  const int32_t s01 = a + b, d01 = a - b, s23 = c + d, d23 = c - d;
  a = s01 + s23;
  b = s01 - s23;
  c = d01 - d23;
  d = d01 + d23;
}

inline void hadamard4x4(int32_t* m) {
  for (int x = 0; x < 4; ++x) hadamard4(m[x], m[4 + x], m[8 + x], m[12 + x]);
  for (int y = 0; y < 16; y += 4) hadamard4(m[y], m[y + 1], m[y + 2], m[y + 3]);
}

template <bool kField>
void write_dc4x4(int16_t* levels, const int32_t* dc) {
#pragma GCC unroll 16
  for (int i = 0; i < 16; ++i) {
    levels[i] = static_cast<int16_t>(dc[kScan4x4[kField][i] % 16 * 4 + kScan4x4[kField][i] / 16]);
  }
}

// These take the DC coefficients of a component's blocks in raster order, write their levels, and leave what
// a decoder makes of them. They return whether there is any level.

// This one is for luma of intra 16x16 macroblocks (8.5.10), and for 4:4:4 chroma.
template <typename Pixel>
bool code_dc4x4(int32_t* dc, int16_t* levels, const QuantParams& quant, const QuantRows& rows) {
  for (int i = 0; i < 16; ++i) dc[i] >>= 1;
  hadamard4x4(dc);
  const bool any = quantise_dc<Pixel>(dc, 16, rows, quant.qp_per, quant.max_dc_level);
  (quant.field_scan ? write_dc4x4<true> : write_dc4x4<false>)(levels, dc);
  hadamard4x4(dc);
  const int32_t scale = rows.dequant_mul[0] << quant.qp_per;
  for (int i = 0; i < 16; ++i) {
    const int32_t c = (dc[i] * scale + 32) >> 6;
    dc[i] = sizeof(Pixel) > 1 ? c : c < INT16_MIN ? INT16_MIN : c > INT16_MAX ? INT16_MAX : c;
  }
  return any;
}

// This one is for 4:2:0 chroma (8.5.11).
template <typename Pixel>
bool code_dc2x2(int32_t* dc, int16_t* levels, const QuantParams& quant, const QuantRows& rows) {
  const auto hadamard2x2 = [dc] {
    const int32_t s01 = dc[0] + dc[1], d01 = dc[0] - dc[1], s23 = dc[2] + dc[3], d23 = dc[2] - dc[3];
    dc[0] = s01 + s23;
    dc[1] = d01 + d23;
    dc[2] = s01 - s23;
    dc[3] = d01 - d23;
  };
  hadamard2x2();
  const bool any = quantise_dc<Pixel>(dc, 4, rows, quant.qp_per, quant.max_dc_level);
  for (int i = 0; i < 4; ++i) levels[i] = static_cast<int16_t>(dc[i]);
  if (!any) return false;
  hadamard2x2();
  for (int i = 0; i < 4; ++i) dc[i] = (dc[i] * rows.dequant_mul[0] << quant.qp_per) >> 5;
  return any;
}

// This one is for 4:2:2 chroma (8.5.11).
template <typename Pixel>
bool code_dc2x4(int32_t* dc, int16_t* levels, const QuantParams& quant, const QuantRows& rows) {
  int32_t f[8];  // column by column
  for (int y = 0; y < 4; ++y) {
    f[y] = dc[2 * y] + dc[2 * y + 1];
    f[4 + y] = dc[2 * y] - dc[2 * y + 1];
  }
  const auto hadamard_columns = [&f] {
    for (int x = 0; x < 8; x += 4) hadamard4(f[x], f[x + 1], f[x + 2], f[x + 3]);
  };
  hadamard_columns();
  const bool any = quantise_dc<Pixel>(f, 8, rows, quant.qp_per_dc, quant.max_dc_level);
  for (int i = 0; i < 8; ++i) levels[i] = static_cast<int16_t>(f[i]);
  hadamard_columns();
  for (int y = 0; y < 4; ++y) {
    const int32_t scale = rows.dequant_mul[0] << quant.qp_per_dc;
    dc[2 * y] = ((f[y] + f[4 + y]) * scale + 32) >> 6;
    dc[2 * y + 1] = ((f[y] - f[4 + y]) * scale + 32) >> 6;
  }
  return any;
}

// --- Areas of 4x4 blocks with DC levels apart

// Reconstructs a band without AC levels, where the residual of each block is flat.
template <int W, typename Pixel>
H264OUT_INLINE void add_dc(Pixel* recon, const Pixel* pred, Steps steps, const int32_t* dc, int max) {
  using T = std::conditional_t<sizeof(Pixel) == 1, int16_t, int32_t>;
  const Lanes<T> residual = (fourfold<T>(dc[0], dc[1], dc[2], dc[3]) + 32) >> 6;
  for (int y = 0; y < 4; ++y) {
    const ptrdiff_t at = y * steps.row;
    store<W>(recon + at, steps.run, to_samples(widen(load<W>(pred + at, steps.run)) + residual, max));
  }
}

struct CodedArea {
  uint16_t ac_mask;  // the last block in bit 0
  bool dc_nonzero;
};

// Codes a component that is 8 or 16 columns wide. `code_dc` is one of the functions above. Bands follow one
// another by 64 samples in any case: in 8 columns, a band is made of two rows of blocks.
template <int W, int kBands, typename Pixel, typename CodeDc>
CodedArea code_area(Pixel* recon, const Pixel* src, const Pixel* pred, int16_t* groups, const QuantRows& rows,
                    const QuantParams& quant, CodeDc code_dc) {
  using T = std::conditional_t<sizeof(Pixel) == 1, int16_t, int32_t>;
  constexpr Steps kSteps = W == 16 ? Steps{16, 0} : Steps{8, 32};
  Lanes<T> coefficients[kBands][4];
  int32_t dc[4 * kBands];
  for (int band = 0; band < kBands; ++band) {
    auto& c = coefficients[band];
    alignas(64) T first_row[16];
    forward<W>(c, src + 64 * band, kSteps, pred + 64 * band, kSteps);
    store(first_row, c[0]);
    for (int i = 0; i < 4; ++i) dc[4 * band + i] = first_row[4 * i];
    c[0] = c[0] - spread<T>(dc[4 * band], dc[4 * band + 1], dc[4 * band + 2], dc[4 * band + 3]);
  }

  CodedArea result = {0, code_dc(dc)};
  for (int band = 0; band < kBands; ++band) {
    auto& c = coefficients[band];
    I16 levels[4];
    const uint32_t bits = quantise_band(groups + 64 * band, levels, c, rows, quant);
    result.ac_mask = static_cast<uint16_t>(result.ac_mask << 4 | bits >> 12);
    if (!bits && result.dc_nonzero) {
      add_dc<W>(recon + 64 * band, pred + 64 * band, kSteps, dc + 4 * band, quant.max_sample);
    } else if (bits) {
      dequantise(c, levels, rows, quant.qp_per);
      c[0] = c[0] + spread<T>(dc[4 * band], dc[4 * band + 1], dc[4 * band + 2], dc[4 * band + 3]);
      reconstruct<W>(recon + 64 * band, kSteps, pred + 64 * band, kSteps, c, quant.max_sample);
    } else {
      std::memcpy(recon + 64 * band, pred + 64 * band, 64 * sizeof(Pixel));
    }
  }
  return result;
}

template <typename Pixel>
void code_i16x16(BlockCodeJob<Pixel>& job, const QuantParams& quant) {
  const QuantRows& rows = quant.set[0];
  const CodedArea coded =
      code_area<16, 4>(job.recon, job.src, job.pred, job.ac_levels, rows, quant,
                       [&](int32_t* dc) { return code_dc4x4<Pixel>(dc, job.dc_levels, quant, rows); });
  job.dc_nonzero = coded.dc_nonzero;
  job.nz_mask = coded.ac_mask;
  job.cbp = coded.ac_mask ? 15 : 0;
}

template <int kChromaFormat, typename Pixel>
void code_chroma(ChromaCodeJob<Pixel>& job, const QuantParams quants[2]) {
  constexpr int kWidth = kChromaFormat == kChroma444 ? 16 : 8;
  constexpr int kBands = kChromaFormat == kChroma420 ? 1 : kChromaFormat == kChroma422 ? 2 : 4;
  job.chroma_cbp = 0;
  for (int i = 0; i < 2; ++i) {
    auto& plane = job.plane[i];
    const QuantParams& quant = quants[i];
    const QuantRows& rows = quant.set[quant.chroma_set];
    const auto code_dc = [&](int32_t* dc) {
      if constexpr (kChromaFormat == kChroma420) {
        return code_dc2x2<Pixel>(dc, plane.dc_levels, quant, rows);
      } else if constexpr (kChromaFormat == kChroma422) {
        return code_dc2x4<Pixel>(dc, plane.dc_levels, quant, quant.set_dc[quant.chroma_set]);
      } else {
        return code_dc4x4<Pixel>(dc, plane.dc_levels, quant, rows);
      }
    };
    const CodedArea coded =
        code_area<kWidth, kBands>(plane.recon, plane.src, plane.pred, plane.ac_levels, rows, quant, code_dc);
    plane.dc_nonzero = coded.dc_nonzero;
    plane.ac_mask = coded.ac_mask;
    job.chroma_cbp |= coded.ac_mask ? 32 : coded.dc_nonzero ? 16 : 0;
  }
  if (job.chroma_cbp > 32) job.chroma_cbp = 32;
}

}  // namespace
}  // namespace h264out::H264OUT_LEVEL
