/*
 * Checks what the library knows about each video type: the flags it carries and the fixed size of
 * its pictures, if it has one. Both tests write their types as text, which numbers expands, and
 * then ask the library about one type at a time.
 */
#include "settings/video_types.h"

#include "settings/host_settings_tools.h"

namespace h264out {
namespace {

// The expected values are listed by rule; the library has them by type.
TEST(VideoTypes, RulesHoldForTheirTypes) {
  struct Row {
    TypeFlag flag;
    const char* types;
  };
  const Row rows[] = {
      {kTypeAllIntra, "18 19 33 34 72 82 86-95 104-106"},
      {kTypeP2Intra, "18 19 82"},
      {kTypeRp2027Intra, "33 34 72"},
      {kTypeAvcIntra, "104-106"},
      {kTypeXavcIntraCbg, "87-92"},
      {kTypeXavcIntraVbr, "86 93-95"},
      {kTypeLongG, "78-81"},
      {kTypeXavcLongGop, "83-85"},
      {kTypeHdDvd, "7 64"},
      {kTypeIptv, "30-32"},
      {kTypeCff, "65-71"},
      {kTypeOneSeg, "16"},
      {kTypeHigh10Intra, "18 33 87"},
      {kTypeIntra4x4, "104 105"},
      {kTypeLimitedRange, "104-106"},
      {kTypeIntraVui, "18 19 82 87-89 104-106"},
      {kTypeXavcHigh, "83 84"},
      {kTypeHighSpeed, "84"},
      {kTypeLeadingB, "78-81 83-85"},
      {kTypeFourPps, "78-81"},
      {kTypeListsInPps, "78-81 83-86 93-95"},
      {kTypeConstraintSet1, "16 25 65-69"},
      {kTypeFrameNumGaps, "6 7"},
      {kTypePanScan, "6 7 64"},
      {kTypeCffSd, "68 69"},
      {kTypeCffWide, "69"},
      {kTypeNoOverscan, "86 90-95"},
      {kTypeFixedTools, "18 19 33 34 39-62 72 78-95 104-106"},
      {kTypeFixedReferences, "8-10 13 15 20 21"},
      {kTypeShortOutputDelay, "8 9"},
      {kTypeCyclicIdrPicId, "18 19 82 104-106"},
      {kTypeSlicesInsideRows, "18 19 33 34 72 82 106"},
      {kTypeAlternatingSlices, "104 105"},
      {kTypeShallowPartitions, "78-81"},
      {kTypeCheapMbaff, "18 19 33 34 72 82 87-106"},
      {kTypePicStructFrame, "26"},
      {kTypeBrandTag, "22 39-62"},
      {kTypeConstantSize, "18 19 33 34 72 82 87-92 106"},
      {kTypeReservedBits, "7 64"},
      {kTypeRawBitsLimit, "78 79"},
      {kTypeAlignedUnits, "78-81 104-106"},
      {kTypeShortInitialDelay, "83-85"},
  };
  // A flag added to the library without a row here fails at once.
  EXPECT_EQ(std::size(rows), static_cast<size_t>(kTypeFlagCount));
  for (const Row& row : rows) {
    std::vector<int32_t> types;
    // Runs from one below the first type to one past the last, and neither end may carry a flag.
    // Types are collected in rising order, so the rows have to list them that way too.
    for (int32_t type = -1; type <= H264OUT_TYPE_COUNT; ++type) {
      if (video_type_has(type, row.flag)) types.push_back(type);
    }
    EXPECT_EQ(types, numbers(row.types)) << "flag " << row.flag;
  }
}

TEST(VideoTypes, FixedPictureSizesDependOnHeightAndFrameRate) {
  struct Row {
    const char* types;
    int32_t lines_1080, lines_1080_at_25, lines_720, lines_720_at_25;
  };
  // Type 86 depends on the height alone, 90 to 95 on neither height nor rate, and 0 means that the
  // type has no fixed size. The sizes are whole multiples of 512 bytes, 223,232 being 436 of them,
  // which helps to spot a mistyped digit.
  const Row rows[] = {
      {"18 33 87", 223'232, 271'360, 111'104, 135'168},
      {"19 34 88 106", 462'848, 559'104, 230'912, 279'040},
      {"72 82 89", 943'104, 1'134'592, 471'040, 566'784},
      {"86", 462'848, 462'848, 230'912, 230'912},
      {"90 93", 462'848, 462'848, 462'848, 462'848},
      {"91 94", 1'250'304, 1'250'304, 1'250'304, 1'250'304},
      {"92 95", 1'999'872, 1'999'872, 1'999'872, 1'999'872},
      {"5 17 104 105", 0, 0, 0, 0},
  };
  for (const Row& row : rows) {
    for (int32_t type : numbers(row.types)) {
      EXPECT_EQ(video_type_picture_bytes(type, 1080, 29), row.lines_1080) << type;
      // 50 frames per second must give the same size as the column for 25, just as 29 and 59 share
      // the other columns.
      EXPECT_EQ(video_type_picture_bytes(type, 1080, 50), row.lines_1080_at_25) << type;
      EXPECT_EQ(video_type_picture_bytes(type, 720, 59), row.lines_720) << type;
      EXPECT_EQ(video_type_picture_bytes(type, 720, 25), row.lines_720_at_25) << type;
    }
  }
}

}  // namespace
}  // namespace h264out
