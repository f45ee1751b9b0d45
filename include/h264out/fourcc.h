/*
 * The pixel formats that an encoder takes, by their four-character codes.
 */
#ifndef H264OUT_FOURCC_H
#define H264OUT_FOURCC_H

#include <stdint.h>

/* A code as it stands in memory: the first character is the lowest byte. */
#define H264OUT_FOURCC(a, b, c, d) \
  ((uint32_t)(a) | (uint32_t)(b) << 8 | (uint32_t)(c) << 16 | (uint32_t)(d) << 24)

/*
 * Where the samples lie, from the lowest address on. U is Cb, V is Cr. In little-endian words "U:10" is a
 * field of 10 bits, and the first field has the lowest bits.
 *
 *   bytes    YUY2 YUYV YuYv: Y U Y V        UYVY UyVy: U Y V Y
 *            YVYU: Y V Y U                  VYUY: V Y U Y
 *            AYUV: A Y U V                  VUYA: V U Y A
 *            Y211: Y U Y V for 4 pixels     Y41P Y411: U Y V Y U Y V Y Y Y Y Y for 8 pixels
 *            ARGB argb: A R G B             BGRA R32C: B G R A
 *            RGBA: R G B A                  BGR4: B G R 0
 *            RGB3: R G B                    BGR3 R24C: B G R
 *            XYZ_8: X Y Z
 *   16 bits  Y216: Y U Y V                  Y210: the same, in the top 10 bits
 *            v216: U Y V Y                  Y416: U Y V A
 *            b64a: B G R A                  XYZ_12: X Y Z, in the low 12 bits
 *            R555: B:5 G:5 R:5              R565: B:5 G:6 R:5
 *   32 bits  v210: U:10 Y:10 V:10, then Y U Y, V Y U and Y V Y, for 6 pixels
 *            Y410: U:10 Y:10 V:10 A:2       CLJR: V:6 U:6 Y:5 Y:5 Y:5 Y:5 for 4 pixels
 *            AR10: A:2 R:10 G:10 B:10       AB10: A:2 B:10 G:10 R:10
 *            DPX_10: AR10 in big-endian words
 *   floats   B32F: B G R A                  Y32F: V U Y A
 *
 * Samples above 8 bits in planes are 16-bit words with the value in the low bits, but in the top 10 for P010
 * and P210. YV12, YV16, YV24, YVU9, 410P, 411P, 211P, IMC1, IMC2 and W... have Cr before Cb, the other planar
 * codes Cb before Cr. NV12, NV24, P... have pairs of U and V in their second plane, NV21 of V and U. The
 * planes of R24P to R48P are R, G, B, those of PXY_... are X, Y, Z.
 *
 * Elsewhere some of these codes mean other layouts:
 *   AYUV     V U Y A, which is VUYA here          411P     Cb before Cr
 *   b64a     A R G B in big-endian words          CLJR     the same fields in big-endian words
 *   DPX_10   B:10 above A:2, then G:10 and R:10   XYZ_12   values in the top 12 bits
 *
 * P010 is not copied exactly into 10-bit video: some codes change by 1.
 */

/*
 * X(name, four characters, bits per pixel in memory)
 *
 * Rows of v210 are padded to 128 bytes for 48 pixels, and the chroma planes of IMC1 and IMC3 begin at a
 * multiple of 16 rows, so their frames take more memory than the bits per pixel say.
 */
/* clang-format off */
#define H264OUT_FOURCC_LIST(X)                                                                              \
  /* Luma only. The width is even. */                                                                       \
  X(GRAY, 'G', 'R', 'A', 'Y', 8) X(Y09, ' ', 'Y', '0', '9', 16) X(Y10, ' ', 'Y', '1', '0', 16)              \
  X(Y11, ' ', 'Y', '1', '1', 16) X(Y12, ' ', 'Y', '1', '2', 16) X(Y13, ' ', 'Y', '1', '3', 16)              \
  X(Y14, ' ', 'Y', '1', '4', 16) X(Y15, ' ', 'Y', '1', '5', 16) X(Y16, ' ', 'Y', '1', '6', 16)              \
  /* 4:2:0 at 8 bits; NV12 and NV21 have both chroma components in one plane. Width and height are even. */ \
  X(I420, 'I', '4', '2', '0', 12) X(IYUV, 'I', 'Y', 'U', 'V', 12) X(YV12, 'Y', 'V', '1', '2', 12)           \
  X(IMC1, 'I', 'M', 'C', '1', 12) X(IMC2, 'I', 'M', 'C', '2', 12) X(IMC3, 'I', 'M', 'C', '3', 12)           \
  X(IMC4, 'I', 'M', 'C', '4', 12) X(NV12, 'N', 'V', '1', '2', 12) X(NV21, 'N', 'V', '2', '1', 12)           \
  /* 4:2:0 above 8 bits. Chroma planes: Cb and Cr in X..., Cr and Cb in W..., one for both in P... */       \
  X(P010, 'P', '0', '1', '0', 24) X(P016, 'P', '0', '1', '6', 24) X(X009, 'X', '0', '0', '9', 24)           \
  X(X010, 'X', '0', '1', '0', 24) X(X011, 'X', '0', '1', '1', 24) X(X012, 'X', '0', '1', '2', 24)           \
  X(X013, 'X', '0', '1', '3', 24) X(X014, 'X', '0', '1', '4', 24) X(X015, 'X', '0', '1', '5', 24)           \
  X(X016, 'X', '0', '1', '6', 24) X(W009, 'W', '0', '0', '9', 24) X(W010, 'W', '0', '1', '0', 24)           \
  X(W011, 'W', '0', '1', '1', 24) X(W012, 'W', '0', '1', '2', 24) X(W013, 'W', '0', '1', '3', 24)           \
  X(W014, 'W', '0', '1', '4', 24) X(W015, 'W', '0', '1', '5', 24) X(W016, 'W', '0', '1', '6', 24)           \
  /* 4:2:2 at 8 bits. The width is even. */                                                                 \
  X(YUY2, 'Y', 'U', 'Y', '2', 16) X(YUYV, 'Y', 'U', 'Y', 'V', 16) X(YuYv, 'Y', 'u', 'Y', 'v', 16)           \
  X(UYVY, 'U', 'Y', 'V', 'Y', 16) X(UyVy, 'U', 'y', 'V', 'y', 16) X(YVYU, 'Y', 'V', 'Y', 'U', 16)           \
  X(VYUY, 'V', 'Y', 'U', 'Y', 16) X(I422, 'I', '4', '2', '2', 16) X(YV16, 'Y', 'V', '1', '6', 16)           \
  /* 4:2:2 above 8 bits. */                                                                                 \
  X(v210, 'v', '2', '1', '0', 20) X(v216, 'v', '2', '1', '6', 32) X(Y210, 'Y', '2', '1', '0', 32)           \
  X(Y216, 'Y', '2', '1', '6', 32) X(P210, 'P', '2', '1', '0', 32) X(P216, 'P', '2', '1', '6', 32)           \
  X(X209, 'X', '2', '0', '9', 32) X(X210, 'X', '2', '1', '0', 32) X(X211, 'X', '2', '1', '1', 32)           \
  X(X212, 'X', '2', '1', '2', 32) X(X213, 'X', '2', '1', '3', 32) X(X214, 'X', '2', '1', '4', 32)           \
  X(X215, 'X', '2', '1', '5', 32) X(X216, 'X', '2', '1', '6', 32) X(W209, 'W', '2', '0', '9', 32)           \
  X(W210, 'W', '2', '1', '0', 32) X(W211, 'W', '2', '1', '1', 32) X(W212, 'W', '2', '1', '2', 32)           \
  X(W213, 'W', '2', '1', '3', 32) X(W214, 'W', '2', '1', '4', 32) X(W215, 'W', '2', '1', '5', 32)           \
  X(W216, 'W', '2', '1', '6', 32)                                                                           \
  /* 4:4:4. */                                                                                              \
  X(AYUV, 'A', 'Y', 'U', 'V', 32) X(VUYA, 'V', 'U', 'Y', 'A', 32) X(I444, 'I', '4', '4', '4', 24)           \
  X(YV24, 'Y', 'V', '2', '4', 24) X(NV24, 'N', 'V', '2', '4', 24) X(Y410, 'Y', '4', '1', '0', 32)           \
  X(Y416, 'Y', '4', '1', '6', 64) X(Y32F, 'Y', '3', '2', 'F', 128) X(X409, 'X', '4', '0', '9', 48)          \
  X(X410, 'X', '4', '1', '0', 48) X(X411, 'X', '4', '1', '1', 48) X(X412, 'X', '4', '1', '2', 48)           \
  X(X413, 'X', '4', '1', '3', 48) X(X414, 'X', '4', '1', '4', 48) X(X415, 'X', '4', '1', '5', 48)           \
  X(X416, 'X', '4', '1', '6', 48) X(W409, 'W', '4', '0', '9', 48) X(W410, 'W', '4', '1', '0', 48)           \
  X(W411, 'W', '4', '1', '1', 48) X(W412, 'W', '4', '1', '2', 48) X(W413, 'W', '4', '1', '3', 48)           \
  X(W414, 'W', '4', '1', '4', 48) X(W415, 'W', '4', '1', '5', 48) X(W416, 'W', '4', '1', '6', 48)           \
  /* 4:1:1 and 2:1:1. The width is a multiple of 8 for Y41P and Y411, else of 4. */                         \
  X(Y41P, 'Y', '4', '1', 'P', 12) X(Y411, 'Y', '4', '1', '1', 12) X(411P, '4', '1', '1', 'P', 12)           \
  X(CLJR, 'C', 'L', 'J', 'R', 8) X(Y211, 'Y', '2', '1', '1', 8) X(211P, '2', '1', '1', 'P', 8)              \
  /* 4:1:0. Width and height are multiples of 4, the height of 410P of 2. */                                \
  X(YVU9, 'Y', 'V', 'U', '9', 9) X(YUV9, 'Y', 'U', 'V', '9', 9) X(410P, '4', '1', '0', 'P', 10)             \
  /* RGB. Some codes, such as RGB3, are taken for limited range by default: see convert_pixel_range. */     \
  X(ARGB, 'A', 'R', 'G', 'B', 32) X(argb, 'a', 'r', 'g', 'b', 32) X(BGRA, 'B', 'G', 'R', 'A', 32)           \
  X(RGBA, 'R', 'G', 'B', 'A', 32) X(BGR4, 'B', 'G', 'R', '4', 32) X(R32C, 'R', '3', '2', 'C', 32)           \
  X(BGR3, 'B', 'G', 'R', '3', 24) X(RGB3, 'R', 'G', 'B', '3', 24) X(R24C, 'R', '2', '4', 'C', 24)           \
  X(R24P, 'R', '2', '4', 'P', 24) X(R565, 'R', '5', '6', '5', 16) X(R555, 'R', '5', '5', '5', 16)           \
  X(b64a, 'b', '6', '4', 'a', 64) X(B32F, 'B', '3', '2', 'F', 128) X(AR10, 'A', 'R', '1', '0', 32)          \
  X(AB10, 'A', 'B', '1', '0', 32) X(DPX_10, 'D', 'P', 'X', 10, 32) X(R27P, 'R', '2', '7', 'P', 48)          \
  X(R30P, 'R', '3', '0', 'P', 48) X(R33P, 'R', '3', '3', 'P', 48) X(R36P, 'R', '3', '6', 'P', 48)           \
  X(R39P, 'R', '3', '9', 'P', 48) X(R42P, 'R', '4', '2', 'P', 48) X(R45P, 'R', '4', '5', 'P', 48)           \
  X(R48P, 'R', '4', '8', 'P', 48)                                                                           \
  /* CIE XYZ. The last character is a byte value. */                                                        \
  X(XYZ_8, 'X', 'Y', 'Z', 8, 24) X(XYZ_12, 'X', 'Y', 'Z', 12, 48) X(PXY_8, 'P', 'X', 'Y', 8, 24)            \
  X(PXY_9, 'P', 'X', 'Y', 9, 48) X(PXY_10, 'P', 'X', 'Y', 10, 48) X(PXY_11, 'P', 'X', 'Y', 11, 48)          \
  X(PXY_12, 'P', 'X', 'Y', 12, 48) X(PXY_13, 'P', 'X', 'Y', 13, 48) X(PXY_14, 'P', 'X', 'Y', 14, 48)        \
  X(PXY_15, 'P', 'X', 'Y', 15, 48) X(PXY_16, 'P', 'X', 'Y', 16, 48)
/* clang-format on */

/* H264OUT_FOURCC_I420 and so on. */
enum {
#define H264OUT_FOURCC_CODE(name, a, b, c, d, bits_per_pixel) \
  H264OUT_FOURCC_##name = H264OUT_FOURCC(a, b, c, d),
  H264OUT_FOURCC_LIST(H264OUT_FOURCC_CODE)
#undef H264OUT_FOURCC_CODE
};

#endif
