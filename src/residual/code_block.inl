// Coding of residuals: samples to levels, and back to the samples that a decoder will see.

#include "h264/scans.h"
#include "residual/transform.inl"

namespace h264out::H264OUT_LEVEL {
namespace {

// --- Levels

// Scan orders (clauses 8.5.6 and 8.5.7) of blocks in column order: frame, then field scan.
constexpr uint8_t kScan4x4[2][16] = {{0, 4, 1, 2, 5, 8, 12, 9, 6, 3, 7, 10, 13, 14, 11, 15},
                                     {0, 1, 4, 2, 3, 5, 6, 7, 8, 9, 10, 11, 12, 13, 14, 15}};
constexpr uint8_t kScan8x8[2][64] = {
    {0,  8,  1,  2,  9,  16, 24, 17, 10, 3,  4,  11, 18, 25, 32, 40, 33, 26, 19, 12, 5,  6,
     13, 20, 27, 34, 41, 48, 56, 49, 42, 35, 28, 21, 14, 7,  15, 22, 29, 36, 43, 50, 57, 58,
     51, 44, 37, 30, 23, 31, 38, 45, 52, 59, 60, 53, 46, 39, 47, 54, 61, 62, 55, 63},
    {0,  1,  2,  8,  9,  3,  4,  10, 16, 11, 5,  6,  7,  12, 17, 24, 18, 13, 14, 15, 19, 25,
     32, 26, 20, 21, 22, 23, 27, 33, 40, 34, 28, 29, 30, 31, 35, 41, 48, 42, 36, 37, 38, 39,
     43, 49, 50, 44, 45, 46, 47, 51, 56, 57, 52, 53, 54, 55, 58, 59, 60, 61, 62, 63}};

// Writes the levels of a block in scan order. `levels` are those of its band from its first lane on.
template <bool kField>
void write_4x4(int16_t* group, const int16_t* levels) {
#pragma GCC unroll 16
  for (int i = 0; i < 16; ++i) group[i] = levels[kScan4x4[kField][i] / 4 * 16 + kScan4x4[kField][i] % 4];
}

template <bool kField, bool kSplit>
void write_8x8(int16_t* groups, const int16_t* levels) {
#pragma GCC unroll 64
  for (int i = 0; i < 64; ++i) {
    groups[kSplit ? i % 4 * 16 + i / 4 : i] = levels[kScan8x8[kField][i] / 8 * 16 + kScan8x8[kField][i] % 8];
  }
}

// These write the levels of one block and return its bits in nz_mask, as if it were the first block of the
// macroblock.
inline uint32_t write_block(int16_t* group, const int16_t (&levels)[4][16], int block,
                            const QuantParams& quant) {
  (quant.field_scan ? write_4x4<true> : write_4x4<false>)(group, &levels[0][4 * block]);
  return 0x8000;
}

inline uint32_t write_block(int16_t* groups, const int16_t (&levels)[8][16], int block,
                            const QuantParams& quant) {
  const int16_t* first = &levels[0][8 * block];
  if (quant.cabac) {
    (quant.field_scan ? write_8x8<true, false> : write_8x8<false, false>)(groups, first);
    return 0x8000;
  }
  (quant.field_scan ? write_8x8<true, true> : write_8x8<false, true>)(groups, first);
  uint32_t bits = 0;
  for (int i = 0; i < 4; ++i) {
    if (nonzero_lanes(load(groups + 16 * i))) bits |= 0x8000 >> (i % 2 + i / 2 * 4);
  }
  return bits;
}

// Writes the levels of the first `blocks` blocks of a band; returns their bits in nz_mask, as above.
template <int N>
uint32_t write_levels(int16_t* groups, const I16 (&levels)[N], int blocks, const QuantParams& quant) {
  I16 any = levels[0];
  for (int u = 1; u < N; ++u) any = any | levels[u];
  const uint32_t lanes = nonzero_lanes(any);
  if (!lanes) return 0;

  int16_t stored[N][16];
  for (int u = 0; u < N; ++u) store(stored[u], levels[u]);
  uint32_t bits = 0;
  for (int i = 0; i < blocks; ++i) {
    if (lanes >> N * i & ((1 << N) - 1)) {
      bits |= write_block(groups + N * N * i, stored, i, quant) >> N / 4 * i;
    }
  }
  return bits;
}

inline uint8_t luma_cbp(uint32_t nz_mask) {
  return (nz_mask & 0xcc00 ? 1 : 0) | (nz_mask & 0x3300 ? 2 : 0) | (nz_mask & 0xcc ? 4 : 0) |
         (nz_mask & 0x33 ? 8 : 0);
}

// --- Blocks with all their levels together

// Codes blocks of NxN samples in the macroblock: all of a row (W = 16), or one (W = N), of which the lanes
// then hold copies. Returns their bits in nz_mask, as if the first were the first of the macroblock.
template <int N, int W, typename Pixel>
uint32_t code_blocks(Pixel* recon, const Pixel* src, const Pixel* pred, int16_t* groups,
                     const QuantRows& rows, const QuantParams& quant) {
  constexpr Steps kInMacroblock = {16, 0}, kPacked = {W, 0};
  Wide<Pixel> c[N];
  I16 levels[N];
  forward<W>(c, src, kInMacroblock, pred, kPacked);
  quantise(levels, c, rows, quant.qp_per + N / 8);
  const uint32_t bits = write_levels(groups, levels, W / N, quant);
  if (bits) {
    dequantise(c, levels, rows, quant.qp_per);
    reconstruct<W>(recon, kInMacroblock, pred, kPacked, c, quant.max_sample);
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

inline int16_t quantise_dc(int32_t c, const QuantRows& rows, int qp_per, int limit) {
  const uint64_t magnitude = c < 0 ? -int64_t{c} : c;
  const int fraction_bits = qp_per + 1;
  const uint64_t offset = uint64_t{rows.round_off[0]} << fraction_bits;
  const uint64_t level = (magnitude * rows.quant_mul[0] + offset) >> (15 + fraction_bits);
  const int limited = level < static_cast<uint64_t>(limit) ? static_cast<int>(level) : limit;
  return static_cast<int16_t>(c < 0 ? -limited : limited);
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

// These take the DC coefficients of a component's blocks in raster order, write their levels, and leave what
// a decoder makes of them. They return whether there is any level.

// Intra 16x16 luma (8.5.10) and 4:4:4 chroma.
template <typename Pixel>
bool code_dc4x4(int32_t* dc, int16_t* levels, const QuantParams& quant, const QuantRows& rows) {
  for (int i = 0; i < 16; ++i) dc[i] >>= 1;
  hadamard4x4(dc);
  bool any = false;
  const uint8_t* scan = h264::kScan4x4[quant.field_scan];
  for (int i = 0; i < 16; ++i) {
    levels[i] = quantise_dc(dc[scan[i]], rows, quant.qp_per, quant.max_dc_level);
    dc[scan[i]] = levels[i];
    any |= levels[i] != 0;
  }
  hadamard4x4(dc);
  for (int i = 0; i < 16; ++i) {
    const int32_t c = ((dc[i] * rows.dequant_mul[0] << quant.qp_per) + 32) >> 6;
    dc[i] = sizeof(Pixel) > 1 ? c : c < INT16_MIN ? INT16_MIN : c > INT16_MAX ? INT16_MAX : c;
  }
  return any;
}

// 4:2:0 (8.5.11).
inline bool code_dc2x2(int32_t* dc, int16_t* levels, const QuantParams& quant, const QuantRows& rows) {
  const auto hadamard2x2 = [dc] {
    const int32_t s01 = dc[0] + dc[1], d01 = dc[0] - dc[1], s23 = dc[2] + dc[3], d23 = dc[2] - dc[3];
    dc[0] = s01 + s23;
    dc[1] = d01 + d23;
    dc[2] = s01 - s23;
    dc[3] = d01 - d23;
  };
  hadamard2x2();
  bool any = false;
  for (int i = 0; i < 4; ++i) {
    dc[i] = levels[i] = quantise_dc(dc[i], rows, quant.qp_per, quant.max_dc_level);
    any |= levels[i] != 0;
  }
  hadamard2x2();
  for (int i = 0; i < 4; ++i) dc[i] = (dc[i] * rows.dequant_mul[0] << quant.qp_per) >> 5;
  return any;
}

// 4:2:2 (8.5.11).
inline bool code_dc2x4(int32_t* dc, int16_t* levels, const QuantParams& quant, const QuantRows& rows) {
  int32_t f[8];  // column by column
  for (int y = 0; y < 4; ++y) {
    f[y] = dc[2 * y] + dc[2 * y + 1];
    f[4 + y] = dc[2 * y] - dc[2 * y + 1];
  }
  bool any = false;
  for (int x = 0; x < 8; x += 4) {
    hadamard4(f[x], f[x + 1], f[x + 2], f[x + 3]);
    for (int i = x; i < x + 4; ++i) {
      f[i] = levels[i] = quantise_dc(f[i], rows, quant.qp_per_dc, quant.max_dc_level);
      any |= levels[i] != 0;
    }
    hadamard4(f[x], f[x + 1], f[x + 2], f[x + 3]);
  }
  for (int y = 0; y < 4; ++y) {
    const int32_t scale = rows.dequant_mul[0] << quant.qp_per_dc;
    dc[2 * y] = ((f[y] + f[4 + y]) * scale + 32) >> 6;
    dc[2 * y + 1] = ((f[y] - f[4 + y]) * scale + 32) >> 6;
  }
  return any;
}

// --- Areas of 4x4 blocks with DC levels apart

// The DC coefficient of a 4x4 block is in the first of its lanes, in row 0 of its band.
alignas(32) constexpr int16_t kNotDc[16] = {0, 1, 1, 1, 0, 1, 1, 1, 0, 1, 1, 1, 0, 1, 1, 1};

template <typename T>
void take_dc(int32_t* dc, const Lanes<T>& row) {
  T lanes[16];
  store(lanes, row);
  for (int i = 0; i < 4; ++i) dc[i] = lanes[4 * i];
}

template <typename T>
void add_dc(Lanes<T>& row, const int32_t* dc) {
  T lanes[16] = {};
  for (int i = 0; i < 4; ++i) lanes[4 * i] = static_cast<T>(dc[i]);
  row = row + load(lanes);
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
  constexpr Steps kSteps = W == 16 ? Steps{16, 0} : Steps{8, 32};
  I16 levels[kBands][4];
  int32_t dc[4 * kBands];
  for (int band = 0; band < kBands; ++band) {
    Wide<Pixel> c[4];
    forward<W>(c, src + 64 * band, kSteps, pred + 64 * band, kSteps);
    take_dc(dc + 4 * band, c[0]);
    quantise(levels[band], c, rows, quant.qp_per);
    levels[band][0] = levels[band][0] * load(kNotDc);
  }

  CodedArea result = {0, code_dc(dc)};
  for (int band = 0; band < kBands; ++band) {
    const uint32_t bits = write_levels(groups + 64 * band, levels[band], 4, quant);
    result.ac_mask = static_cast<uint16_t>(result.ac_mask << 4 | bits >> 12);
    if (bits || result.dc_nonzero) {
      Wide<Pixel> c[4];
      dequantise(c, levels[band], rows, quant.qp_per);
      add_dc(c[0], dc + 4 * band);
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
        return code_dc2x2(dc, plane.dc_levels, quant, rows);
      } else if constexpr (kChromaFormat == 2) {
        return code_dc2x4(dc, plane.dc_levels, quant, quant.set_dc[quant.chroma_set]);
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
