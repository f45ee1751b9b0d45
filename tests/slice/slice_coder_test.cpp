// Tests what the encoding loop relies on, and the chroma formats that no host can choose.
#include <gtest/gtest.h>

#include <algorithm>
#include <bit>
#include <cmath>

#include "h264/quant_constants.h"
#include "h264/scans.h"
#include "slice/three_pictures.h"
#include "stream/decoder.h"
#include "stream/reader/parsed_stream.h"

namespace h264out::test {
namespace {

// One way to code the three pictures. `thorough` chooses between full decisions with Hadamard
// costs and the fast searches.
struct Format {
  const char* name;
  int chroma_format, depth;
  bool cabac, mbaff, thorough;

  Coding coding() const {
    Coding coding;
    InternalSettings& s = coding.settings;
    s.ChromaFormat = chroma_format;
    s.BitDepthLuma = s.BitDepthChroma = depth;
    s.EntropyMode = cabac;
    s.InterlaceMode = mbaff ? 2 : 0;
    s.RDOMode = thorough ? 3 : 1;
    s.HadamardTransform = thorough;
    s.FastIntraDecision = s.FastInterDecision = s.FastSBME = s.FastMRME = !thorough;
    return coding;
  }
};

const Format kMonochrome[] = {{"4:0:0 CAVLC", 0, 8, false, false, false},
                              {"4:0:0 CABAC, MBAFF", 0, 8, true, true, true},
                              {"4:0:0 10 bits", 0, 10, true, false, false},
                              {"4:0:0 10 bits, CAVLC, MBAFF", 0, 10, false, true, true}};
const Format kCommon[] = {{"4:2:0 CAVLC", 1, 8, false, false, false},
                          {"4:2:0 CABAC, MBAFF", 1, 8, true, true, true},
                          {"4:2:2 10 bits", 2, 10, true, false, false},
                          {"4:2:2 9 bits, CAVLC, MBAFF", 2, 9, false, true, true}};
// None has MBAFF, because the test of the levels finds a macroblock's place from its address in
// raster order.
const Format k444[] = {{"4:4:4 CAVLC", 3, 8, false, false, false},
                       {"4:4:4 CABAC", 3, 8, true, false, true},
                       {"4:4:4 10 bits", 3, 10, true, false, false},
                       {"4:4:4 10 bits, CAVLC", 3, 10, false, false, true}};

// The decoder may add grey planes to pictures without chroma.
testing::AssertionResult decoder_agrees(const CodedPictures& coded, int depth) {
  const WorkFolder folder;
  folder.write("stream.264", std::vector<uint8_t>(coded.stream.begin(), coded.stream.end()));
  if (const testing::AssertionResult result = decode(folder); !result) return result;
  const std::string decoded = folder.read("decoded.yuv");
  // Pictures are coded as I, P, B but put out in the order of their counts, I, B, P, so the P
  // picture is the last in the file.
  static constexpr int kPlaceShown[3] = {0, 2, 1};
  for (int i = 0; i < 3; ++i) {
    std::string ours;
    for (const Plane& plane : coded.pictures[i].recon)
      for (const int sample : plane.samples) {
        ours += static_cast<char>(sample);
        if (depth > 8) ours += static_cast<char>(sample >> 8);
      }
    // A third of the file is one picture, whatever planes the decoder added. Just the first
    // ours.size() bytes of it are compared, so grey planes behind the luma don't count, while an
    // empty output differs.
    if (decoded.compare(decoded.size() / 3 * kPlaceShown[i], ours.size(), ours) != 0)
      return testing::AssertionFailure() << "IPB"[i] << " picture differs";
  }
  return testing::AssertionSuccess();
}

// At QP 24, the mean error of a plane is about half a percent of its range.
void expect_likeness(const CodedPicture& picture, int depth) {
  for (int c = 0; c < 3; ++c) {
    const std::vector<int>&source = picture.source[c].samples, &recon = picture.recon[c].samples;
    double error = 0;
    for (size_t i = 0; i < source.size(); ++i) error += std::abs(source[i] - recon[i]);
    // The limit is a mean absolute error of 3.84 at 8 bits and 15.36 at 10. A plane without
    // samples passes with 0 on both sides.
    EXPECT_LE(error, 0.015 * (1 << depth) * source.size()) << "plane " << c;
  }
}

template <class Predicate>
size_t count_mbs(const ParsedPicture& picture, Predicate predicate) {
  return std::count_if(picture.mbs.begin(), picture.mbs.end(), predicate);
}

TEST(SliceCoder, CodesPicturesWithoutChroma) {
  for (const Format& format : kMonochrome) {
    SCOPED_TRACE(format.name);
    const CodedPictures coded = code_three_pictures(format.coding());
    EXPECT_TRUE(decoder_agrees(coded, format.depth));
    for (const CodedPicture& picture : coded.pictures) expect_likeness(picture, format.depth);
  }
}

// Auxiliary pictures are decoded like the primary pictures of a 4:0:0 sequence (7.4.2.1.2).
TEST(SliceCoder, CodesAuxiliaryPictures) {
  Coding coding = kMonochrome[0].coding();
  coding.flags = kPicAuxiliary;
  CodedPictures coded = code_three_pictures(coding);
  const std::vector<NalUnit> units =
      split_stream(std::vector<uint8_t>(coded.stream.begin(), coded.stream.end()));
  ASSERT_EQ(units.size(), 5u);
  for (int i = 0; i < 3; ++i) {
    const NalUnit& unit = units[2 + i];
    EXPECT_EQ(unit.type, kNalAuxiliarySlice);
    // A decoder may ignore auxiliary slices, so the NAL header gets the type of a primary slice,
    // while ref_idc in bits 5 and 6 stays. The first becomes an IDR slice, as its picture was
    // coded with kPicIdr.
    coded.stream[unit.begin] = static_cast<char>(unit.ref_idc << 5 | (i == 0 ? kNalIdrSlice : kNalSlice));
  }
  EXPECT_TRUE(decoder_agrees(coded, 8));
}

// What stands still or is flat can be predicted exactly, all else takes I_PCM.
TEST(SliceCoder, LosesNothingInALosslessSequence) {
  // The spans take a fixed extent from the arrays, so this list compiles while the tables have
  // equal lengths.
  for (const auto& formats : {std::span(kMonochrome), std::span(kCommon), std::span(k444)})
    for (const Format& format : formats) {
      SCOPED_TRACE(format.name);
      Coding coding = format.coding();
      coding.settings.LosslessCompression = 1;
      // The old scene is copied into the lambda, since a reference would make the new scene call
      // itself. Macroblock columns 0 and 1 are flat, 3 and 4 move, and the others show the waves
      // at time 0 in each picture.
      coding.scene = [waves = coding.scene](int plane, double x, double y, int time) {
        return x < 32 ? 0.25 : waves(plane, x, y, x >= 48 && x < 80 ? time : 0);
      };
      const CodedPictures coded = code_three_pictures(coding);
      const std::vector<ParsedPicture> parsed = parse_stream(coded.stream);
      for (int i = 0; i < 3; ++i) {
        EXPECT_TRUE(coded.pictures[i].recon == coded.pictures[i].source);
        const size_t raw =
            count_mbs(parsed[i], [](const ParsedMb& mb) { return mb.kind == ParsedMb::kIPcm; });
        EXPECT_GE(raw, 8u);
        EXPECT_LT(raw, parsed[i].mbs.size());
        // The reported bits may miss the written size by a tenth.
        EXPECT_NEAR(coded.pictures[i].report.bits, 8.0 * parsed[i].bytes, 0.8 * parsed[i].bytes);
      }
      if (format.chroma_format != kChroma444) {
        EXPECT_TRUE(decoder_agrees(coded, format.depth));
      }
    }
}

using Block = std::array<int, 16>;

// The transform of 8.5.12.2 without its last shift, or with `shift` 0 that of DC levels (8.5.10).
Block inverse_transform(Block b, int shift) {
  // Rows are transformed first, then columns: with step 1 a line starts at b[4 * line], with step
  // 4 at b[line]. A block with just 64 in b[0] becomes 64 everywhere, which the rounding shift by
  // 6 in chroma_residual() turns into 1.
  for (const int step : {1, 4})
    for (int line = 0; line < 4; ++line) {
      int* const d = &b[line * 4 / step];
      const int e0 = d[0] + d[2 * step], e1 = d[0] - d[2 * step];
      const int e2 = (d[step] >> shift) - d[3 * step], e3 = d[step] + (d[3 * step] >> shift);
      d[0] = e0 + e3, d[step] = e1 + e2, d[2 * step] = e1 - e2, d[3 * step] = e0 - e3;
    }
  return b;
}

// Residual samples of a 4:4:4 chroma plane, which has the levels of an Intra_16x16 macroblock. `qp`: QP'c.
std::array<int, 256> chroma_residual(const ParsedMb& mb, int c, int qp) {
  std::array<int, 256> residual = {};
  // From 16 on, the coded block pattern announces chroma DC levels, and from 32 on AC levels too.
  if (mb.cbp < 16) return residual;
  const int ac_count = mb.cbp >= 32 ? 16 * 15 : 0;
  // Chroma levels end the list: 16 DC for Cb, 16 for Cr, then 240 AC for each if there are any.
  // Counting back from the end makes the number of luma levels irrelevant.
  const int16_t* const levels = mb.levels.data() + mb.levels.size() - 2 * (16 + ac_count);
  const auto scaled = [&](int level, int at) { return level * h264::kNormAdjust4x4[qp % 6][at] << qp / 6; };
  Block dc;
  for (int i = 0; i < 16; ++i) dc[h264::kScan4x4[0][i]] = levels[16 * c + i];
  dc = inverse_transform(dc, 0);
  for (int n = 0; n < 16; ++n) {
    // Blocks are numbered by 8x8 quarters: block 6 is the third of the upper right quarter, so x =
    // 0 + 2 and y = 1 + 0.
    const int x = n % 2 + n / 4 % 2 * 2, y = n / 2 % 2 + n / 8 * 2;
    // DC values are scaled with two bits too many, which are rounded off here. At a QP of 24, a DC
    // value of 4 gives 4 * 10 << 4 = 640, then 642 >> 2 = 160, and alone it adds (160 + 32) >> 6 =
    // 3 to each sample.
    Block block = {(scaled(dc[x + 4 * y], 0) + 2) >> 2};
    // AC lists have 15 levels and no DC place, hence i - 1. Without AC levels the loop must not
    // run, as the list ends behind the 32 DC levels.
    for (int i = 1; i < 16 && ac_count != 0; ++i)
      block[h264::kScan4x4[0][i]] = scaled(levels[32 + c * ac_count + 15 * n + i - 1], h264::kScan4x4[0][i]);
    block = inverse_transform(block, 1);
    for (int i = 0; i < 16; ++i) residual[4 * x + i % 4 + 16 * (4 * y + i / 4)] = (block[i] + 32) >> 6;
  }
  return residual;
}

// Interpolates a chroma sample at quarter samples (8.4.2.2.2).
int interpolate(const Plane& plane, int x4, int y4) {
  // 4:4:4 chroma has the resolution of luma, so a quarter sample is two eighths in the bilinear
  // weights. The shift rounds down and the mask gives a positive rest: -3 is sample -1 plus one
  // quarter.
  const int x = x4 >> 2, y = y4 >> 2, right = 2 * (x4 & 3), down = 2 * (y4 & 3);
  const auto line = [&](int row) { return (8 - right) * plane.at(x, row) + right * plane.at(x + 1, row); };
  return ((8 - down) * line(y) + down * line(y + 1) + 32) >> 6;
}

// The independent decoder doesn't know the withdrawn 4:4:4 syntax, so the chroma of the P picture is decoded
// here.
TEST(SliceCoder, Codes444AsItsLevelsSay) {
  for (const Format& format : k444) {
    SCOPED_TRACE(format.name);
    Coding coding = format.coding();
    // Without the filter, a reconstructed sample is the clipped sum of prediction and residual.
    // Without offsets, the chroma QP follows from the table alone.
    coding.settings.DeblockMode = kFilterOff;
    coding.settings.CbOffset = coding.settings.CrOffset = 0;
    const CodedPictures coded = code_three_pictures(coding);
    for (const CodedPicture& picture : coded.pictures) expect_likeness(picture, format.depth);

    const ParsedPicture parsed = parse_stream(coded.stream).at(1);
    EXPECT_GT(count_mbs(parsed, [](const ParsedMb& mb) { return !mb.intra() && mb.cbp >= 32; }), 0u);
    const CodedPicture& picture = coded.pictures[1];
    int wrong = 0;
    for (int address = 0; address < std::ssize(parsed.mbs); ++address) {
      const ParsedMb& mb = parsed.mbs[address];
      for (int c = 0; c < 2 && !mb.intra(); ++c) {
        // QP'c includes 6 for each bit above 8: a QP of 24 at 10 bits gives 24 + 12 = 36.
        const auto residual = chroma_residual(mb, c, h264::kChromaQp[mb.qp] + 6 * (format.depth - 8));
        for (int i = 0; i < 256; ++i) {
          const int x = address % parsed.width * 16 + i % 16, y = address / parsed.width * 16 + i / 16;
          // Vectors are kept per 8x8 quarter: sample 200 is at x 8 and y 12, so it takes vector 1
          // + 2 = 3.
          const MotionVector v = picture.motion[address].mv[0][i % 16 / 8 + i / 128 * 2];
          const int sample =
              interpolate(coded.pictures[0].recon[1 + c], 4 * x + v.x, 4 * y + v.y) + residual[i];
          wrong += std::clamp(sample, 0, (1 << format.depth) - 1) != picture.recon[1 + c].at(x, y);
        }
      }
    }
    EXPECT_EQ(wrong, 0);
  }
}

TEST(SliceCoder, TakesTheFirstIntraKindOrSkipsWithoutDecisions) {
  for (int first = 0; first < 3; ++first) {  // of 16x16, 8x8 and 4x4
    const Format& format = kCommon[first];
    SCOPED_TRACE(format.name);
    Coding coding = format.coding();
    coding.without_decisions = true;
    coding.settings.EnableIntra_16x16 = first == 0;
    coding.settings.EnableIntra_8x8 = first <= 1;
    const CodedPictures coded = code_three_pictures(coding);
    EXPECT_TRUE(decoder_agrees(coded, format.depth));
    expect_likeness(coded.pictures[0], format.depth);

    const std::vector<ParsedPicture> parsed = parse_stream(coded.stream);
    for (int i = 0; i < 3; ++i) {
      const auto as_expected = [&](const ParsedMb& mb) {
        const int kind = mb.kind == ParsedMb::kI16x16 ? 0 : mb.transform_8x8 ? 1 : 2;
        return !mb.field && (i == 0 ? kind == first : mb.skip);
      };
      EXPECT_EQ(count_mbs(parsed[i], as_expected), parsed[i].mbs.size());
      EXPECT_EQ(coded.pictures[i].report.bits, 0u);
    }
  }
}

TEST(SliceCoder, ForgetsAnEarlierPass) {
  for (const Format& format : kCommon) {
    Coding coding = format.coding();
    const std::string once = code_three_pictures(coding).stream;
    // The same slice coder first codes each picture at QP 45. If state of that pass reached the
    // second one, the streams could differ.
    coding.earlier_qp = 45;
    EXPECT_TRUE(code_three_pictures(coding).stream == once) << format.name;
  }
}

TEST(SliceCoder, ReportsItsBitsAndQps) {
  for (const bool thorough : {false, true}) {
    const Coding coding = Format{"", 1, 8, false, false, thorough}.coding();
    const CodedPictures coded = code_three_pictures(coding);
    const std::vector<ParsedPicture> parsed = parse_stream(coded.stream);
    for (int i = 0; i < 3; ++i) {
      double written = 0;
      for (const ParsedMb& mb : parsed[i].mbs) written += mb.bits;
      // Trial coding counts CAVLC exactly, but for runs of skipped macroblocks.
      const double margin = !thorough ? written / 2 : i == 0 ? 0 : 3.0 * parsed[i].mbs.size();
      EXPECT_NEAR(coded.pictures[i].report.bits, written, margin) << "IPB"[i];
      EXPECT_EQ(coded.pictures[i].report.analysis.qp_sum, coding.qp * parsed[i].mbs.size());
    }
  }
}

double squared_error(const CodedPicture& picture, int first_plane, int last_plane) {
  double error = 0;
  for (int c = first_plane; c <= last_plane; ++c)
    for (size_t i = 0; i < picture.source[c].samples.size(); ++i)
      error += std::pow(picture.source[c].samples[i] - picture.recon[c].samples[i], 2);
  return error;
}

// Twelve steps of the QP are a quarter of the step size.
TEST(SliceCoder, CodesChromaAtItsOwnQp) {
  for (const Format& format : kCommon) {
    SCOPED_TRACE(format.name);
    CodedPictures coded[2];
    for (const int fine : {0, 1}) {
      Coding coding = format.coding();
      coding.qp = 34;
      coding.settings.CbOffset = coding.settings.CrOffset = fine ? -12 : 0;
      coded[fine] = code_three_pictures(coding);
    }
    for (int i = 0; i < 3; ++i)
      EXPECT_LT(squared_error(coded[1].pictures[i], 1, 2), squared_error(coded[0].pictures[i], 1, 2) / 3)
          << "IPB"[i];
  }
}

// Only chroma tells the B picture's references apart: it equals that of the second one.
TEST(SliceCoder, PredictsByChromaTooWithHadamardCosts) {
  for (const bool hadamard : {false, true}) {
    Coding coding;
    coding.settings.HadamardTransform = hadamard;
    coding.settings.FastInterDecision = kToolOn;
    coding.scene = [waves = coding.scene](int plane, double x, double y, int time) {
      return waves(plane, x, y, plane != 0 && time != 0 ? 2 : 0);
    };
    const std::vector<MbMotion> motion = code_three_pictures(coding).pictures[2].motion;
    const auto from_list_1 = [](const MbMotion& mb) { return mb.ref_idx[0][0] < 0 && mb.ref_idx[1][0] >= 0; };
    const auto found = std::count_if(motion.begin(), motion.end(), from_list_1);
    // This tests both ways: with Hadamard costs more than half of the macroblocks begin with a
    // list 1 prediction, without them at most half do.
    EXPECT_EQ(found > std::ssize(motion) / 2, hadamard) << found << " of " << motion.size();
  }
}

// The parameter sets announce both limits, and the search range keeps vectors within those of the level. The
// scene moves further than they allow.
TEST(SliceCoder, KeepsVectorsInTheirRangeAndInThePicture) {
  for (int run = 0; run < 8; ++run) {
    const Format& format = kCommon[run % 4];
    const int range = run < 4 ? 7 : 0;
    SCOPED_TRACE(format.name);
    Coding coding = format.coding();
    coding.settings.SearchRange = range;
    coding.settings.SubPelMode = coding.settings.SubBlockMode = range == 0 ? 0 : 2;
    coding.settings.OutOfPicMVs = 0;
    coding.scene = [waves = coding.scene](int plane, double x, double y, int time) {
      return waves(plane, x / 2 + time * (y < kHeight / 2 ? 1.1 : 3), y + time * (x < kWidth / 2 ? -6 : 2),
                   0);
    };
    // The filter for a fraction takes two samples before the block and three behind it.
    const auto inside = [](int first, int vector, int size) {
      // With a vector of 9, a block at 0 moves to 2 and its filter reads samples 0 to 12, so it is
      // just inside on the left.
      const bool fraction = vector % 4 != 0;
      return first + (vector >> 2) >= 2 * fraction && first + (vector >> 2) + 8 + 3 * fraction <= size;
    };
    int longest = 0;
    for (const CodedPicture& picture : code_three_pictures(coding).pictures)
      for (int address = 0; address < std::ssize(picture.motion); ++address) {
        const MbMotion& mb = picture.motion[address];
        const bool field = (mb.flags & kMbField) != 0;
        const int cell = address >> format.mbaff, column = cell % (kWidth / 16), row = cell / (kWidth / 16);
        const int y = format.mbaff && !field ? 32 * row + address % 2 * 16 : 16 * row;
        for (int i = 0; i < 8; ++i) {
          const MotionVector v = mb.mv[i / 4][i % 4];
          // A vertical step in a field spans two lines of the frame.
          longest = std::max({longest, std::abs(v.x), std::abs(v.y) << field});
          EXPECT_TRUE(inside(16 * column + i % 2 * 8, v.x, kWidth) &&
                      inside(y + i % 4 / 2 * 8, v.y, kHeight >> field))
              << "macroblock " << address << " has " << v.x << "," << v.y;
        }
      }
    // At range 7 the longest vector must reach 14 quarter samples, which proves that the scene
    // does cause motion, and stay below 32, as bit_width(28) is 5. At range 0 the bound is 1, so
    // vectors must be zero.
    EXPECT_GE(longest, 4 * range / 2);
    EXPECT_LT(longest, 1 << std::bit_width(4u * range));  // log2_max_mv_length
  }
}

}  // namespace
}  // namespace h264out::test
