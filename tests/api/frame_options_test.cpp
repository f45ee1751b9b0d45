/*
 * Checks how the option bits of a frame and its array of records are taken apart, how the result
 * makes up a request together with the settings and a list of chapters, and how the next chapter
 * is found. The options keep pointers to the records, so the expectations compare addresses. The
 * test of the request fills its options by hand and so doesn't depend on the reading of records.
 */
#include "api/frame_options.h"

#include <gtest/gtest.h>

#include "api/chapters.h"

namespace h264out {
namespace {

TEST(FrameOptions, TakeTheirRecordsInTheOrderOfTheHeader) {
  PreviewFrame source{}, recon{};
  HostUserDataItem idr_data{}, data{};
  FullnessTarget target{0, 30};
  FrameTimeStamp time{};
  FrameNumberStep step{4};
  FramePicStruct display{5};
  // The reserved bit uses up an entry of the array; if it were passed over, `external` would be
  // set to the address of `unread`. The IDR request is a bit without a record, so eleven bits go
  // with ten entries.
  int unread = 0;
  ExternalData external{H264OUT_EXTERNAL_STREAM, 0, 0, nullptr, nullptr};
  void* const records[] = {&source, &recon, &idr_data, &data,   &target,
                           &time,   &step,  &display,  &unread, &external};

  FrameOptions options;
  options.take(H264OUT_FRAME_SOURCE_PREVIEW | H264OUT_FRAME_RECONSTRUCTED_PREVIEW |
                   H264OUT_FRAME_IDR_USER_DATA | H264OUT_FRAME_USER_DATA | H264OUT_FRAME_FULLNESS_TARGET |
                   H264OUT_FRAME_TIME_STAMP | H264OUT_FRAME_NUMBER_STEP | H264OUT_FRAME_PIC_STRUCT |
                   H264OUT_FRAME_RESERVED | H264OUT_FRAME_EXTERNAL_DATA | H264OUT_FRAME_REQUEST_IDR,
               records);
  EXPECT_EQ(options.source_preview, &source);
  EXPECT_EQ(options.recon_preview, &recon);
  EXPECT_EQ(options.idr_user_data, &idr_data);
  EXPECT_EQ(options.user_data, &data);
  EXPECT_EQ(options.fullness_target, &target);
  EXPECT_EQ(options.time_stamp, &time);
  EXPECT_EQ(options.number_offset, 4);
  EXPECT_EQ(options.pic_struct, 5);
  EXPECT_EQ(options.external, &external);
  EXPECT_TRUE(options.request_idr);

  // Some options hold for later frames, too, the others only for their own. Without an array nothing is
  // taken.
  options.take(H264OUT_FRAME_SOURCE_PREVIEW | H264OUT_FRAME_USER_DATA, nullptr);
  EXPECT_EQ(options.source_preview, &source);
  EXPECT_EQ(options.time_stamp, &time);
  EXPECT_EQ(options.number_offset, 4);
  // The bit for user data is set in the second call, too, but the pointer from the first must not
  // survive it.
  EXPECT_EQ(options.user_data, nullptr);
  EXPECT_EQ(options.idr_user_data, nullptr);
  EXPECT_EQ(options.pic_struct, 0);
  EXPECT_EQ(options.external, nullptr);
}

TEST(FrameOptions, BecomeTheEncodersRequest) {
  InternalSettings settings;
  settings.MinIntraPeriod = 3;
  settings.PicNumOffset = 20;
  settings.CpbSize = 1'000'000;
  settings.CpbFullnessUnits = 0;
  settings.StreamType = kSendParameterSets;
  HostUserDataItem data{};
  FullnessTarget target{0, 30};
  FrameOptions options;
  options.user_data = &data;
  options.fullness_target = &target;
  options.request_idr = true;
  options.number_offset = 4;
  const ChapterPoint chapters[] = {{15, H264OUT_CHAPTER_IDR}, {H264OUT_CHAPTERS_END, 0}};

  FrameDescriptor frame{};
  EncodeRequest request = make_request(frame, options, chapters, settings, 3);  // frame 15
  EXPECT_EQ(request.type_request, 5);
  // 30 percent off a buffer of 1'000'000 leaves 700'000.
  EXPECT_EQ(request.fullness_target, 700'000);
  EXPECT_EQ(request.user_data, nullptr);  // a stream without SEI

  request = make_request(frame, options, chapters, settings, 1);  // two frames before the chapter
  EXPECT_EQ(request.type_request, 0);                             // too near for another IDR frame

  // Frame 12 is 3 frames before the chapter, no less than MinIntraPeriod, so the host's request is
  // granted.
  request = make_request(frame, options, chapters, settings, 0);
  EXPECT_EQ(request.type_request, 7);
}

TEST(Chapters, AnnounceTheNextOne) {
  const ChapterPoint chapters[] = {{40, H264OUT_CHAPTER_ANNOUNCE},
                                   {20, H264OUT_CHAPTER_ANNOUNCE},
                                   {30, H264OUT_CHAPTER_ANNOUNCE},
                                   {12, 0},
                                   {H264OUT_CHAPTERS_END, 0}};
  // The list needs no order: 20 is the nearest announced chapter after 10. The one at 12 isn't
  // announced and counts only on its own frame.
  EXPECT_EQ(find_chapter(chapters, 10, 2).distance, 10);
  EXPECT_FALSE(find_chapter(chapters, 10, 2).near);
  EXPECT_TRUE(find_chapter(chapters, 10, 3).near);
  EXPECT_EQ(find_chapter(chapters, 12, 1).distance, 0);
  // -1 means that no chapter is ahead. It must not pass for a small distance, so `near` stays
  // false then.
  EXPECT_EQ(find_chapter(chapters, 41, 1).distance, -1);
  EXPECT_FALSE(find_chapter(chapters, 50, 10).near);
  EXPECT_EQ(find_chapter(nullptr, 0, 1).distance, -1);
}

}  // namespace
}  // namespace h264out
