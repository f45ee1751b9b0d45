// What hosts compile: the layout of every record that crosses the interface, seen by a C compiler.
// EncoderSettings guards itself, in its header.
#pragma GCC diagnostic error "-Wpedantic"
#include <assert.h>
#include <h264out/h264out.h>
#include <stddef.h>

// Checked while compiling, so there is nothing to run: a record that differs stops the build, and
// the message names it.
#define SIZE(type, size) static_assert(sizeof(type) == (size), #type " has another size")
// Fields that are not listed are held in place by their neighbours and by the size of the record.
#define AT(type, field, offset) \
  static_assert(offsetof(type, field) == (offset), #type "." #field " is misplaced")

// Six pointers of 8 bytes, so these numbers hold for 64-bit hosts.
SIZE(ByteStream, 48);
AT(ByteStream, request, 8);
AT(ByteStream, confirm, 16);
AT(ByteStream, copy_bytes, 24);
AT(ByteStream, chunk_size, 32);
AT(ByteStream, auxinfo, 40);

// The fields end at 20, and the alignment of the pointer rounds this up to 24, the step from plane
// to plane in an array.
SIZE(FramePlane, 24);
AT(FramePlane, data, 0);
AT(FramePlane, line_size, 8);
AT(FramePlane, width, 12);
AT(FramePlane, height, 16);

// Four planes of 24 bytes put fourcc at 96. It ends at 100, and 4 bytes of padding bring the owner
// to 104.
SIZE(FrameDescriptor, 120);
AT(FrameDescriptor, plane, 0);
AT(FrameDescriptor, fourcc, 96);
AT(FrameDescriptor, owner, 104);
AT(FrameDescriptor, release, 112);

// The 32 bytes from 16 to 48 hold four plane pointers, and the 16 after them four line sizes.
SIZE(PreviewFrame, 72);
AT(PreviewFrame, width, 0);
AT(PreviewFrame, height, 4);
AT(PreviewFrame, fourcc, 8);
AT(PreviewFrame, flags, 12);
AT(PreviewFrame, plane, 16);
AT(PreviewFrame, line_size, 48);
AT(PreviewFrame, notify, 64);

// The order matters beyond the offsets, because a host may fill the record by position, without
// naming the fields.
SIZE(HostUserDataItem, 40);
AT(HostUserDataItem, type, 0);
AT(HostUserDataItem, size, 4);
AT(HostUserDataItem, data, 8);
AT(HostUserDataItem, reserved_1, 16);
AT(HostUserDataItem, next, 24);
AT(HostUserDataItem, reserved_2, 32);

SIZE(FullnessTarget, 8);
AT(FullnessTarget, fullness, 4);
SIZE(FrameTimeStamp, 24);
AT(FrameTimeStamp, time, 0);
AT(FrameTimeStamp, unit, 20);
SIZE(FrameNumberStep, 4);
SIZE(FramePicStruct, 4);

// Type and mode have 16 bits each and share the first 4 bytes; a wider type would push mode away
// from 2.
SIZE(ExternalData, 24);
AT(ExternalData, type, 0);
AT(ExternalData, mode, 2);
AT(ExternalData, size, 4);
AT(ExternalData, data, 8);
AT(ExternalData, link, 16);
SIZE(ExternalPreviewLink, 16);
AT(ExternalPreviewLink, flags, 0);
AT(ExternalPreviewLink, picture, 8);

SIZE(StatisticsRange, 8);
SIZE(ChapterPoint, 8);
AT(ChapterPoint, frame, 0);
AT(ChapterPoint, flags, 4);

// Unlike a preview it has three planes: pointers from 16 to 40, line sizes from 40 to 52. The
// chroma depth ends at 60, and order begins at the next multiple of 8.
SIZE(RecodedPicture, 72);
AT(RecodedPicture, width, 0);
AT(RecodedPicture, height, 4);
AT(RecodedPicture, fourcc, 8);
AT(RecodedPicture, type, 12);
AT(RecodedPicture, plane, 16);
AT(RecodedPicture, line_size, 40);
AT(RecodedPicture, bit_depth_luma, 52);
AT(RecodedPicture, bit_depth_chroma, 56);
AT(RecodedPicture, order, 64);

SIZE(StreamInfoMessage, 24);
AT(StreamInfoMessage, frame_rate_code, 4);
AT(StreamInfoMessage, bit_rate, 8);
AT(StreamInfoMessage, max_bit_rate, 12);
AT(StreamInfoMessage, pulldown_mode, 16);
AT(StreamInfoMessage, buffer_size, 20);

// 148 is no multiple of 8, so a member with 8-byte alignment could not be added without changing
// the size.
SIZE(GopInfoMessage, 148);
AT(GopInfoMessage, intra_period, 4);
AT(GopInfoMessage, reference_period, 8);
AT(GopInfoMessage, idr_period, 12);
AT(GopInfoMessage, idr, 16);

SIZE(ParameterSetsMessage, 32);
AT(ParameterSetsMessage, offset, 12);

SIZE(PictureInfoMessage, 24);
AT(PictureInfoMessage, type, 0);
AT(PictureInfoMessage, frame_number, 4);
AT(PictureInfoMessage, repeats_field, 8);
AT(PictureInfoMessage, top_field_first, 16);
AT(PictureInfoMessage, frame_picture, 20);

SIZE(PictureTimingMessage, 72);
AT(PictureTimingMessage, cpb_removal_delay, 0);
AT(PictureTimingMessage, dpb_output_delay, 4);
AT(PictureTimingMessage, pic_struct, 8);
AT(PictureTimingMessage, counting_type, 32);
AT(PictureTimingMessage, n_frames, 48);
AT(PictureTimingMessage, seconds_value, 52);
AT(PictureTimingMessage, minutes_value, 56);
AT(PictureTimingMessage, hours_value, 60);

SIZE(BufferingPeriodMessage, 56);
AT(BufferingPeriodMessage, initial_cpb_removal_delay, 4);
AT(BufferingPeriodMessage, initial_cpb_removal_delay_offset, 8);

// The two groups of PSNR values take 32 bytes each, from 40 and from 72.
SIZE(EncoderStatisticsMessage, 144);
AT(EncoderStatisticsMessage, frames_received, 0);
AT(EncoderStatisticsMessage, frames_coded, 4);
AT(EncoderStatisticsMessage, elapsed_time, 8);
AT(EncoderStatisticsMessage, kilobits, 16);
AT(EncoderStatisticsMessage, kilobits_per_second, 24);
AT(EncoderStatisticsMessage, frames_per_second, 32);
AT(EncoderStatisticsMessage, picture_psnr, 40);
AT(EncoderStatisticsMessage, stream_psnr, 72);
AT(EncoderStatisticsMessage, min_quant, 104);
AT(EncoderStatisticsMessage, max_quant, 112);
AT(EncoderStatisticsMessage, average_quant, 120);
AT(EncoderStatisticsMessage, picture_coding_time, 136);
AT(EncoderStatisticsMessage, picture_elapsed_time, 140);

SIZE(BufferFullnessMessage, 48);
AT(BufferFullnessMessage, fullness_after, 4);
AT(BufferFullnessMessage, cpb_removal_delay, 8);
AT(BufferFullnessMessage, units, 12);
AT(BufferFullnessMessage, buffer_size, 16);

SIZE(PictureSizeMessage, 36);
AT(PictureSizeMessage, planning_passes, 4);
AT(PictureSizeMessage, coded_bits, 16);
AT(PictureSizeMessage, committed_fullness_after, 32);

// Type has only 2 bytes before the parameter sets at 6. The two times are 8 bytes each and fill
// the record to its end at 32.
SIZE(TimingMessage, 32);
AT(TimingMessage, size, 0);
AT(TimingMessage, type, 4);
AT(TimingMessage, parameter_sets, 6);
AT(TimingMessage, decoding_time, 16);
AT(TimingMessage, presentation_time, 24);

// In memory the bytes are 0x49, 0x34, 0x32, 0x30, which read "I420" on a little-endian machine.
static_assert(H264OUT_FOURCC_I420 == 0x30323449, "FourCC codes begin with the lowest byte");
