// Coding of residuals: samples to levels, and back to the samples that a decoder will see.

#include "pixel/rearrange.h"
#include "residual/transform.inl"

namespace h264out::H264OUT_LEVEL {
namespace {

// --- Levels

// Scan orders (clauses 8.5.6 and 8.5.7), frame and field, as positions in the lanes of a band: 16 * u + v.
constexpr uint8_t kScan4x4[2][16] = {{0, 16, 1, 2, 17, 32, 48, 33, 18, 3, 19, 34, 49, 50, 35, 51},
                                     {0, 1, 16, 2, 3, 17, 18, 19, 32, 33, 34, 35, 48, 49, 50, 51}};
constexpr uint8_t kScan8x8[2][64] = {
    {0,  16, 1,  2,  17, 32, 48,  33, 18,  3,   4,   19,  34, 49, 64, 80,  65,  50,  35,  20, 5,   6,
     21, 36, 51, 66, 81, 96, 112, 97, 82,  67,  52,  37,  22, 7,  23, 38,  53,  68,  83,  98, 113, 114,
     99, 84, 69, 54, 39, 55, 70,  85, 100, 115, 116, 101, 86, 71, 87, 102, 117, 118, 103, 119},
    {0,  1,  2,  16, 17, 3,  4,  18, 32,  19,  5,   6,   7,   20,  33,  48,  34,  21,  22,  23, 35, 49,
     64, 50, 36, 37, 38, 39, 51, 65, 80,  66,  52,  53,  54,  55,  67,  81,  96,  82,  68,  69, 70, 71,
     83, 97, 98, 84, 85, 86, 87, 99, 112, 113, 100, 101, 102, 103, 114, 115, 116, 117, 118, 119}};

template <bool kField, int kBlock>
constexpr Order<16> kOrder4x4 = make_order<16>([](int i) { return kScan4x4[kField][i] + 4 * kBlock; });

template <bool kField, bool kSplit>
constexpr Order<64> kOrder8x8 = make_order<64>([](int i) {
  return kScan8x8[kField][kSplit ? i % 16 * 4 + i / 16 : i];
});

// Bit 15 - i: block i of a band of 4x4 blocks has one of these lanes.
inline uint32_t blocks_of_lanes(uint32_t lanes) {
  const uint32_t pairs = lanes | lanes >> 1, blocks = (pairs | pairs >> 2) & 0x1111;
  return blocks * 0x8421 & 0xf000;
}

// These write the first kBlocks blocks of a band in scan order, and return their bits in nz_mask, as if the
// first were the first of the macroblock. `lanes` are those with levels.
template <int kBlocks, bool kField>
H264OUT_INLINE uint32_t write_blocks(int16_t* groups, const int16_t (&levels)[4][16], uint32_t lanes, bool) {
  rearrange<kOrder4x4<kField, 0>>(groups, &levels[0][0]);
  if constexpr (kBlocks == 1) return 0x8000;
  rearrange<kOrder4x4<kField, 1>>(groups + 16, &levels[0][0]);
  rearrange<kOrder4x4<kField, 0>>(groups + 32, &levels[0][0] + 8);
  rearrange<kOrder4x4<kField, 1>>(groups + 48, &levels[0][0] + 8);
  return blocks_of_lanes(lanes);
}

template <int kBlocks, bool kField>
H264OUT_INLINE uint32_t write_blocks(int16_t* groups, const int16_t (&levels)[8][16], uint32_t lanes,
                                     bool cabac) {
  uint32_t bits = 0;
  for (int block = 0; block < kBlocks; ++block, groups += 64) {
    if (cabac) {
      rearrange<kOrder8x8<kField, false>>(groups, &levels[0][0] + 8 * block);
      bits |= uint32_t{(lanes >> 8 * block & 0xff) != 0} << (15 - 2 * block);
      continue;
    }
    rearrange<kOrder8x8<kField, true>>(groups, &levels[0][0] + 8 * block);
    for (int i = 0; i < 4; ++i)
      bits |= uint32_t{nonzero_lanes(load(groups + 16 * i)) != 0} << (15 - 2 * block - i % 2 - i / 2 * 4);
  }
  return bits;
}

template <int kBlocks, int N>
H264OUT_INLINE uint32_t write_levels(int16_t* groups, const I16 (&levels)[N], const QuantParams& quant) {
  I16 any = levels[0];
  for (int u = 1; u < N; ++u) any = any | levels[u];
  const uint32_t lanes = nonzero_lanes(any);
  if (!lanes) return 0;

  alignas(32) int16_t stored[N][16];
  for (int u = 0; u < N; ++u) store(stored[u], levels[u]);
  return quant.field_scan ? write_blocks<kBlocks, true>(groups, stored, lanes, quant.cabac)
                          : write_blocks<kBlocks, false>(groups, stored, lanes, quant.cabac);
}

inline uint8_t luma_cbp(uint32_t nz_mask) {
  const uint32_t rows = nz_mask | nz_mask >> 4, any = rows | rows >> 1;
  return (any >> 10 & 1) | (any >> 7 & 2) | (any & 4) | (any << 3 & 8);
}

// --- Blocks with all their levels together

// Codes blocks of NxN samples in the macroblock: all of a row (W = 16), or one (W = N), which takes the first
// lanes. Returns their bits in nz_mask, as if the first were the first of the macroblock.
template <int N, int W, typename Pixel>
uint32_t code_blocks(Pixel* recon, const Pixel* src, const Pixel* pred, int16_t* groups,
                     const QuantRows& rows, const QuantParams& quant) {
  constexpr Steps kInMacroblock = {16, 0}, kPacked = {W, 0};  // with one run
  Wide<Pixel> c[N];
  I16 levels[N];
  forward<W, 1>(c, src, kInMacroblock, pred, kPacked);
  quantise(levels, c, rows, quant.qp_per + N / 8);
  const uint32_t bits = write_levels<W / N>(groups, levels, quant);
  if (bits) {
    dequantise(c, levels, rows, quant.qp_per);
    reconstruct<W, 1>(recon, kInMacroblock, pred, kPacked, c, quant.max_sample);
  } else {
    for (int y = 0; y < N; ++y) std::memcpy(recon + 16 * y, pred + W * y, W * sizeof(Pixel));
  }
  return bits;
}

template <int N, typename Pixel>
void code_inter(BlkCodeJob<Pixel>& job, const QuantParams& quant) {
  uint32_t mask = 0;
  for (int y = 0; y < 16; y += N) {
    const int at = 16 * y;
    mask |= code_blocks<N, 16>(job.recon + at, job.src + at, job.pred + at, job.ac_levels + at, quant.set[1],
                               quant) >>
            y;
  }
  job.nz_mask = static_cast<uint16_t>(mask);
  job.cbp = luma_cbp(mask);
  job.dc_nonzero = false;
}

template <int N, typename Pixel>
void code_intra(BlkCodeJob<Pixel>& job, int x, int y, const Pixel* pred, const QuantParams& quant) {
  const int at = N * (x + 16 * y);
  const int group = N * N * (x + 16 / N * y);
  const uint32_t bits =
      code_blocks<N, N>(job.recon + at, job.src + at, pred, job.ac_levels + group, quant.set[0], quant) >>
      N / 4 * (x + 4 * y);
  job.nz_mask |= bits;
  job.cbp |= luma_cbp(bits);
}

// --- DC levels that are coded apart

// Quantises `count` DC coefficients in place. Returns whether any level is left.
template <typename Pixel>
bool quantise_dc(int32_t* c, int count, const QuantRows& rows, int qp_per, int limit) {
  // Of 10-bit samples, a product can take 33 bits.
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

// Intra 16x16 luma (8.5.10) and 4:4:4 chroma.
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

// 4:2:0 (8.5.11).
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
  hadamard2x2();
  for (int i = 0; i < 4; ++i) dc[i] = (dc[i] * rows.dequant_mul[0] << quant.qp_per) >> 5;
  return any;
}

// 4:2:2 (8.5.11).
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

// A band without AC levels: the residual of each block is flat.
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

// Codes a component, 8 or 16 columns wide. `code_dc` is one of the functions above. Bands follow one another
// by 64 samples in any case: in 8 columns, a band is made of two rows of blocks.
template <int W, int kBands, typename Pixel, typename CodeDc>
CodedArea code_area(Pixel* recon, const Pixel* src, const Pixel* pred, int16_t* groups, const QuantRows& rows,
                    const QuantParams& quant, CodeDc code_dc) {
  using T = std::conditional_t<sizeof(Pixel) == 1, int16_t, int32_t>;
  constexpr Steps kSteps = W == 16 ? Steps{16, 0} : Steps{8, 32};
  I16 levels[kBands][4];
  int32_t dc[4 * kBands];
  for (int band = 0; band < kBands; ++band) {
    Lanes<T> c[4];
    alignas(64) T first_row[16];
    forward<W>(c, src + 64 * band, kSteps, pred + 64 * band, kSteps);
    store(first_row, c[0]);
    for (int i = 0; i < 4; ++i) dc[4 * band + i] = first_row[4 * i];
    c[0] = c[0] - spread<T>(dc[4 * band], dc[4 * band + 1], dc[4 * band + 2], dc[4 * band + 3]);
    quantise(levels[band], c, rows, quant.qp_per);
  }

  CodedArea result = {0, code_dc(dc)};
  for (int band = 0; band < kBands; ++band) {
    const uint32_t bits = write_levels<4>(groups + 64 * band, levels[band], quant);
    result.ac_mask = static_cast<uint16_t>(result.ac_mask << 4 | bits >> 12);
    if (!bits && result.dc_nonzero) {
      add_dc<W>(recon + 64 * band, pred + 64 * band, kSteps, dc + 4 * band, quant.max_sample);
    } else if (bits) {
      Lanes<T> c[4];
      dequantise(c, levels[band], rows, quant.qp_per);
      c[0] = c[0] + spread<T>(dc[4 * band], dc[4 * band + 1], dc[4 * band + 2], dc[4 * band + 3]);
      reconstruct<W>(recon + 64 * band, kSteps, pred + 64 * band, kSteps, c, quant.max_sample);
    } else {
      std::memcpy(recon + 64 * band, pred + 64 * band, 64 * sizeof(Pixel));
    }
  }
  return result;
}

template <typename Pixel>
void code_i16x16(BlkCodeJob<Pixel>& job, const QuantParams& quant) {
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
  constexpr int kWidth = kChromaFormat == 3 ? 16 : 8;
  constexpr int kBands = kChromaFormat == 1 ? 1 : kChromaFormat == 2 ? 2 : 4;
  job.chroma_cbp = 0;
  for (int i = 0; i < 2; ++i) {
    auto& plane = job.plane[i];
    const QuantParams& quant = quants[i];
    const QuantRows& rows = quant.set[quant.chroma_set];
    const auto code_dc = [&](int32_t* dc) {
      if constexpr (kChromaFormat == 1) {
        return code_dc2x2<Pixel>(dc, plane.dc_levels, quant, rows);
      } else if constexpr (kChromaFormat == 2) {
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
