/*
 * Transforms 8x8 blocks of samples into cosine coefficients and back, with whole numbers only.
 * Each transform makes two passes over eight lines and keeps the values between them in a local
 * 8x8 array of 32 bits. forward() and inverse() are a pair: they use the same approximate cosines,
 * and the scales in kBalance make up for the size that both give a coefficient. orthonormal() is
 * more exact but has room for 8-bit samples only, so spectrum() uses forward() for wider ones. The
 * namespace is a macro, which keeps the tables of different CPU levels apart.
 */
#include "pixel/dct8x8.h"

namespace h264out::H264OUT_LEVEL {
namespace {

// Loops over `i` go through columns or rows that have nothing to do with each other: the compiler does them
// side by side.

// All transforms here begin with the sums (a) and differences (d) of the values that lie symmetrically in a
// column or row of eight.
struct Butterfly {
  // Even frequencies are symmetric about the middle of the line and need only the sums; odd ones
  // need only the differences. So each output has four terms instead of eight.
  int32_t a0, a1, a2, a3, d0, d1, d2, d3;

  [[gnu::always_inline]] Butterfly(int32_t x0, int32_t x1, int32_t x2, int32_t x3, int32_t x4, int32_t x5,
                                   int32_t x6, int32_t x7)
      : a0(x0 + x7),
        a1(x1 + x6),
        a2(x2 + x5),
        a3(x3 + x4),
        d0(x0 - x7),
        d1(x1 - x6),
        d2(x2 - x5),
        d3(x3 - x4) {}
};

template <typename Pixel>
[[gnu::always_inline]] inline Butterfly column_of(const Pixel* block, ptrdiff_t stride, int x) {
  const Pixel* p = block + x;
  return {p[0],          p[stride],     p[2 * stride], p[3 * stride],
          p[4 * stride], p[5 * stride], p[6 * stride], p[7 * stride]};
}

// Collects the values of one vertical frequency from all eight columns, as input for the
// horizontal pass.
[[gnu::always_inline]] inline Butterfly row_of(const int32_t (&columns)[8][8], int y) {
  return {columns[0][y], columns[1][y], columns[2][y], columns[3][y],
          columns[4][y], columns[5][y], columns[6][y], columns[7][y]};
}

// The second pass has these constants for each vertical frequency modulo 4. A coefficient grows by
// scale / 65536; the other constants balance the rounding of the steps.
struct Balance {
  int32_t scale[4];
  int32_t even[4];  // of the sum, the difference, and frequencies 2 and 6
  int32_t odd[8];
};
// Vertical frequencies v and v + 4 share an entry because the first pass gives them the same size:
// 0 and 4 have weights of 1.5, 2 and 6 have 8 and 3 over 4, and the odd ones have 16, 15, 9 and 4
// over 8.
constexpr Balance kBalance[4] = {
    {{12138, -13934, -14464, -13933}, {-19, 0, 2, 1}, {1, 1, -1, 2, 0, 0, 5, -2}},
    {{11867, -14113, -14640, -14112}, {-6, 0, 2, 2}, {1, 2, 0, 2, 0, 1, 2, 0}},
    {{11072, -14640, -15165, -14641}, {-11, 0, 1, 2}, {2, 3, 0, 1, 1, 2, 0, -3}},
    {{11868, -14112, -14640, -14113}, {-7, 0, 2, 1}, {1, 1, -1, 1, 1, 0, 5, -2}},
};

// Multiplies by (1 + scale / 65536) / 16 and rounds. A flat block of 100 arrives here with a sum
// of 9600, and 12138 with a balance of -19 turns that into 711, which is 8/9 of the orthonormal
// 800.
[[gnu::always_inline]] inline int16_t scaled(int32_t value, int32_t scale, int32_t balance = 0) {
  return static_cast<int16_t>(((((value + balance) * scale) >> 16) + value + 8) >> 4);
}

template <typename Pixel>
void forward(int16_t coefficients[64], const Pixel* block, ptrdiff_t stride) {
  int32_t columns[8][8];  // by column and vertical frequency
  for (int i = 0; i < 8; ++i) {
    const Butterfly s = column_of(block, stride, i);
    // These shared terms build the odd rows from the weights 16, 15, 9 and 4. For instance, 4 * b
    // - e is 16 * d0 + 15 * d1 + 9 * d2 + 4 * d3. inverse() uses the same numbers, so a change
    // here needs one there.
    const int32_t a = 3 * s.d0 - 2 * (s.d1 + s.d2), b = 4 * s.d0 + 3 * (s.d1 + s.d2);
    const int32_t c = 2 * (s.d2 - s.d1) + 3 * s.d3, e = 3 * (s.d2 - s.d1) - 4 * s.d3;
    columns[i][0] = (3 * (s.a0 + s.a1 + s.a2 + s.a3) + 1) >> 1;
    columns[i][1] = (4 * b - e + 4) >> 3;
    columns[i][2] = (8 * (s.a0 - s.a3) + 3 * (s.a1 - s.a2) + 2) >> 2;
    columns[i][3] = (5 * a - 3 * c + 4) >> 3;
    columns[i][4] = (3 * ((s.a0 + s.a3) - (s.a1 + s.a2)) + 1) >> 1;
    columns[i][5] = (3 * a + 5 * c + 4) >> 3;
    columns[i][6] = (3 * (s.a0 - s.a3) - 8 * (s.a1 - s.a2) + 2) >> 2;
    columns[i][7] = (b + 4 * e + 4) >> 3;
  }

  for (int i = 0; i < 8; ++i) {
    const Butterfly s = row_of(columns, i);
    const Balance& t = kBalance[i & 3];
    const int32_t sum = s.a0 + s.a1 + s.a2 + s.a3, difference = (s.a0 + s.a3) - (s.a1 + s.a2);
    const int32_t e0 = s.a0 - s.a3, e1 = s.a1 - s.a2, p = s.d2 - s.d1, q = s.d2 + s.d1;
    // From here on, shifts and additions give the weights of the first pass: y2 is 2 * e0 + 0.75 *
    // e1, which is 8 to 3, and 2 * l - k / 2 has 16, 15, 9 and 4 over 8. Right shifts round down,
    // also for negative values, and the constants added before them counteract that.
    const int32_t y2 = ((t.even[2] - e1) >> 2) + 2 * e0 + e1;
    const int32_t y6 = ((t.even[3] - e0) >> 2) + e0 - 2 * e1;
    const int32_t g = p + s.d3 - ((t.odd[0] - s.d3) >> 1);
    const int32_t h = ((t.odd[2] + s.d0) >> 1) + s.d0 - q;
    const int32_t k = p - s.d3 - ((t.odd[1] + p) >> 2);
    const int32_t l = q + s.d0 - ((t.odd[3] + q) >> 2);
    coefficients[i] = scaled(sum, t.scale[0], t.even[0]);
    coefficients[8 + i] = scaled(2 * l - ((t.odd[4] + k) >> 1), t.scale[1]);
    coefficients[16 + i] = scaled(y2, t.scale[2]);
    coefficients[24 + i] = scaled(((t.odd[6] + h + g) >> 2) + h - g, t.scale[3]);
    coefficients[32 + i] = scaled(difference, t.scale[0], t.even[1]);
    coefficients[40 + i] = scaled(h + g - ((t.odd[7] + h - g) >> 2), t.scale[1]);
    coefficients[48 + i] = scaled(y6, t.scale[2]);
    coefficients[56 + i] = scaled(((t.odd[5] + l) >> 1) + 2 * k, t.scale[3]);
  }
}

template <typename Pixel>
void inverse(Pixel* block, const int16_t coefficients[64], ptrdiff_t stride, int max) {
  int32_t rows[8][8];  // by column and vertical frequency
  for (int i = 0; i < 8; ++i) {
    const int16_t* c = coefficients + i;
    // The 4 rounds the shift by 3 below. It is needed only here, as each output contains either e0
    // or e1.
    const int32_t e0 = 12 * (c[0] + c[32]) + 4, e1 = 12 * (c[0] - c[32]) + 4;
    const int32_t f0 = 16 * c[16] + 6 * c[48], f1 = 6 * c[16] - 16 * c[48];
    const int32_t o0 = 16 * c[8] + 15 * c[24] + 9 * c[40] + 4 * c[56];
    const int32_t o1 = 15 * c[8] - 4 * c[24] - 16 * c[40] - 9 * c[56];
    const int32_t o2 = 9 * c[8] - 16 * c[24] + 4 * c[40] + 15 * c[56];
    const int32_t o3 = 4 * c[8] - 9 * c[24] + 15 * c[40] - 16 * c[56];
    rows[0][i] = (e0 + f0 + o0) >> 3;
    rows[1][i] = (e1 + f1 + o1) >> 3;
    rows[2][i] = (e1 - f1 + o2) >> 3;
    rows[3][i] = (e0 - f0 + o3) >> 3;
    rows[4][i] = (e0 - f0 - o3) >> 3;
    rows[5][i] = (e1 - f1 - o2) >> 3;
    rows[6][i] = (e1 + f1 - o1) >> 3;
    rows[7][i] = (e0 + f0 - o0) >> 3;
  }

  // Changed coefficients can lead outside the sample range, and the cast alone would wrap: 260
  // would become 4 in 8 bits instead of 255.
  const auto sample = [max](int32_t value) {
    value >>= 6;
    return static_cast<Pixel>(value < 0 ? 0 : value > max ? max : value);
  };
  for (int i = 0; i < 8; ++i) {
    const int32_t* t = rows[i];
    Pixel* p = block + i;
    // The weights are half of those in the first pass, and these two terms supply the fractions:
    // p0 is 8 * t[1] + 7.5 * t[3] + 4.5 * t[5] + 2 * t[7].
    const int32_t h17 = (t[1] + t[7]) >> 1, h35 = (t[3] + t[5]) >> 1;
    const int32_t p0 = 8 * t[1] + 7 * t[3] + 4 * t[5] + 2 * t[7] + h35;
    const int32_t p1 = 7 * t[1] - 2 * t[3] - 8 * t[5] - 5 * t[7] + h17;
    const int32_t p2 = 4 * t[1] - 8 * t[3] + 2 * t[5] + 7 * t[7] + h17;
    const int32_t p3 = 2 * t[1] - 5 * t[3] + 7 * t[5] - 8 * t[7] + h35;
    // The 32 rounds the shift by 6 in sample(). A lone first coefficient of 711 gives 1067 after
    // the first pass, then 6434 here, and so returns as 100.
    const int32_t g0 = 6 * (t[0] + t[4]) + 32, g1 = 6 * (t[0] - t[4]) + 32;
    const int32_t h0 = 8 * t[2] + 3 * t[6], h1 = 8 * t[6] - 3 * t[2];
    p[0] = sample(g0 + h0 + p0);
    p[stride] = sample(g1 - h1 + p1);
    p[2 * stride] = sample(g1 + h1 + p2);
    p[3 * stride] = sample(g0 - h0 + p3);
    p[4 * stride] = sample(g0 - h0 - p3);
    p[5 * stride] = sample(g1 + h1 - p2);
    p[6 * stride] = sample(g1 - h1 - p1);
    p[7 * stride] = sample(g0 + h0 - p0);
  }
}

constexpr double kRootOfTwo = 1.4142135623730951;

// Returns cos(n * pi / 16).
constexpr double cosine(int n) {
  constexpr double kQuarter[9] = {1,
                                  0.9807852804032304,
                                  0.9238795325112867,
                                  0.8314696123025452,
                                  0.7071067811865476,
                                  0.5555702330196022,
                                  0.3826834323650898,
                                  0.1950903220161283,
                                  0};
  // 32 steps are a full turn, and n must not be negative. For n = 21, the mirrored angle is 11,
  // which gives -kQuarter[5], about -0.556.
  n %= 32;
  if (n > 16) n = 32 - n;
  return n > 8 ? -kQuarter[16 - n] : kQuarter[n];
}

// The second pass multiplies by these factors, which depend on the vertical frequency (up to 4; those above
// are mirrored), the horizontal frequency and the column. They also make up for the size that the first pass
// gives the columns.
struct RowFactors {
  // Four columns suffice, because the other four are already folded into the sums and differences
  // of Butterfly.
  int32_t of[4][8][4];
};
constexpr RowFactors row_factors() {
  RowFactors factors{};
  for (int row = 0; row < 4; ++row) {
    for (int u = 0; u < 8; ++u) {
      for (int x = 0; x < 4; ++x) {
        // The first pass works with tangents and so leaves out the cosine of the vertical
        // frequency, which is put back here.
        const double size = (row == 0 ? 1 : kRootOfTwo * cosine(row)) * (u == 0 ? 1 : kRootOfTwo);
        const double factor = 16384 * size * cosine((2 * x + 1) * u);
        // The cast cuts towards zero, so the half is added away from zero.
        factors.of[row][u][x] = static_cast<int32_t>(factor < 0 ? factor - 0.5 : factor + 0.5);
      }
    }
  }
  return factors;
}
constexpr RowFactors kRowFactors = row_factors();

[[gnu::always_inline]] inline int32_t multiply_high(int32_t a, int32_t b) {
  return (a * b) >> 16;
}

void orthonormal(int16_t coefficients[64], const uint8_t* block, ptrdiff_t stride) {
  // Factors in 1 / 65536: the tangents of pi / 16 and pi / 8, that of 3 pi / 16 less 1, and half the cosine
  // of pi / 4.
  constexpr int32_t kTan1 = 13036, kTan2 = 27146, kTan3 = -21746, kCos4 = 23170;
  int32_t columns[8][8];  // by column and vertical frequency
  for (int i = 0; i < 8; ++i) {
    const Butterfly s = column_of(block, stride, i);
    const int32_t t0 = 8 * s.a0, t1 = 8 * s.a1, t2 = 8 * s.a2, t3 = 8 * s.a3;
    // multiply_high() rounds down and loses half a unit on average. Setting the lowest bit, here
    // and below, adds about as much.
    const int32_t m = multiply_high(16 * (s.d1 - s.d2), kCos4),
                  n = multiply_high(16 * (s.d1 + s.d2), kCos4) | 1;
    const int32_t e3 = 8 * s.d3 - m, e5 = 8 * s.d3 + m, f4 = 8 * s.d0 + n, f1 = 8 * s.d0 - n;
    columns[i][0] = (t0 + t3) + (t1 + t2);
    columns[i][1] = (f4 + multiply_high(e5, kTan1)) | 1;
    columns[i][2] = ((t0 - t3) + multiply_high(t1 - t2, kTan2)) | 1;
    columns[i][3] = f1 - (e3 + multiply_high(e3, kTan3));
    // kTan3 lacks 1, as the full tangent would be 43790 and exceed a signed 16-bit factor. Adding
    // e3 itself puts the 1 back.
    columns[i][4] = (t0 + t3) - (t1 + t2);
    columns[i][5] = f1 + multiply_high(f1, kTan3) + e3;
    columns[i][6] = (multiply_high(t0 - t3, kTan2) - (t1 - t2)) | 1;
    columns[i][7] = multiply_high(f4, kTan1) - e5;
  }
  for (int v = 0; v < 8; ++v) {
    const Butterfly s = row_of(columns, v);
    // Frequency 4 has the size of frequency 0, and 5 to 7 have those of 3 to 1.
    const auto& factors = kRowFactors.of[v == 4 ? 0 : v > 4 ? 8 - v : v];
    for (int u = 0; u < 8; ++u) {
      const int32_t* f = factors[u];
      const int32_t sum = u % 2 == 0 ? f[0] * s.a0 + f[1] * s.a1 + f[2] * s.a2 + f[3] * s.a3
                                     : f[0] * s.d0 + f[1] * s.d1 + f[2] * s.d2 + f[3] * s.d3;
      // White 8-bit blocks bring the sum to 2139095040, which with the rounding term just fits
      // into 32 bits. Wider samples would overflow. A flat block of 100 gives exactly 800.
      coefficients[8 * u + v] = static_cast<int16_t>((sum + (1 << 19)) >> 20);
    }
  }
}

template <typename Pixel>
void spectrum(int16_t coefficients[64], const Pixel* block, ptrdiff_t stride) {
  // The branch must be resolved at compile time, since orthonormal() does not accept uint16_t
  // samples. Wide blocks therefore get the smaller coefficients of forward().
  if constexpr (sizeof(Pixel) == 1)
    orthonormal(coefficients, block, stride);
  else
    forward(coefficients, block, stride);
}

}  // namespace

// Constants at namespace scope are normally private to their source file; extern lets the lookup
// by level reach these.
template <typename Pixel>
extern constexpr Dct8x8Kernels<Pixel> kDct8x8Kernels = {forward<Pixel>, inverse<Pixel>, spectrum<Pixel>};

// Nothing here uses the tables, so they have to be instantiated explicitly to exist for the
// linker.
template const Dct8x8Kernels<uint8_t> kDct8x8Kernels<uint8_t>;
template const Dct8x8Kernels<uint16_t> kDct8x8Kernels<uint16_t>;

}  // namespace h264out::H264OUT_LEVEL
