/*
 * Frames, and what a host can say about each of them.
 */
#ifndef H264OUT_FRAME_H
#define H264OUT_FRAME_H

#include <stdint.h>

typedef struct EncoderInstance EncoderInstance;

typedef struct FramePlane {
  const void* data;
  int32_t line_size; /* bytes from one row to the next; negative for a picture stored bottom-up */
  int32_t width;     /* of the frame in pixels, read in plane 0 only */
  int32_t height;    /* of the frame in rows, read in plane 0 only */
} FramePlane;

/* A frame for h264OutVideoPutFrameV. The encoder rounds an odd width or height in it down. */
typedef struct FrameDescriptor FrameDescriptor;
struct FrameDescriptor {
  /* As many planes as the format has, in its order. With plane 0 alone, a planar frame is taken to
     lie in one piece, each plane behind the one before, or in front of it if the frame is stored
     bottom-up. Its line size may then be 0: no padding. Such a frame is refused if its size leaves open
     where its chroma lies, as an odd height of 4:2:0 does, and an odd width with an odd line size. */
  FramePlane plane[4];
  uint32_t fourcc;        /* fourcc.h */
  EncoderInstance* owner; /* not read */

  /* Null, or called when the encoder needs the planes no longer: on the host's thread, before
     h264OutVideoPutFrameV returns, whatever it returns. It is not called when the encoder does not
     run. */
  void (*release)(FrameDescriptor* frame);
};

/*
 * Options of a frame
 *
 * h264OutVideoPutFrame and h264OutVideoPutFrameV take a set of options and an array of pointers to
 * their records: one pointer for each option that has a record, in the order in which the options
 * stand here, which is not the order of their bits. The array and the records need to stay valid
 * only until the call returns, unless it says otherwise here.
 */

/* PreviewFrame: show the source picture. Stays in force until a frame brings another record or the
   next h264OutVideoInit. */
#define H264OUT_FRAME_SOURCE_PREVIEW 0x00000008u

/* PreviewFrame: show the reconstructed picture, as a decoder will. Stays in force likewise. */
#define H264OUT_FRAME_RECONSTRUCTED_PREVIEW 0x00002000u

/* HostUserDataItem: SEI user data for the next IDR picture. Taken when stream_type is 1 or 2. */
#define H264OUT_FRAME_IDR_USER_DATA 0x00010000u

/* HostUserDataItem: SEI user data for this frame. Taken when stream_type is 1 or 2. */
#define H264OUT_FRAME_USER_DATA 0x00020000u

/* FullnessTarget: from this frame on, the buffer fullness to aim at for the end of the stream. */
#define H264OUT_FRAME_FULLNESS_TARGET 0x01000000u

/* FrameTimeStamp: comes back with the coded picture, and replaces the times that the encoder would
   give it (TimingMessage). Times rise from frame to frame, and may have gaps. The record stays in force
   until a frame brings another one or the next h264OutVideoInit, and is read with every frame until
   then. */
#define H264OUT_FRAME_TIME_STAMP 0x10000000u

/* FrameNumberStep: skip numbers before this frame. */
#define H264OUT_FRAME_NUMBER_STEP 0x40000000u

/* FramePicStruct: how this frame is displayed, with video_pulldown_flag 6. */
#define H264OUT_FRAME_PIC_STRUCT 0x80000000u

/* A record that the encoder takes and does not read. */
#define H264OUT_FRAME_RESERVED 0x00100000u

/* ExternalData: coded data to use in place of the frame. */
#define H264OUT_FRAME_EXTERNAL_DATA 0x00040000u

/* No record: make this frame an IDR picture, unless the last I picture is closer than
   min_idr_interval. */
#define H264OUT_FRAME_REQUEST_IDR 0x00800000u

/*
 * Where a preview goes. The encoder writes to the planes and calls `notify` on a thread of its own,
 * in coding order, before it delivers the picture. So the record and its planes must stay valid and
 * untouched until every frame that carries it is delivered. To tell pictures apart, give each frame
 * a record of its own; they may share planes, since one preview is finished before the next begins.
 */
typedef struct PreviewFrame PreviewFrame;
/*
 * A preview may have one of these pixel formats, whatever the bit depth and chroma format of the video:
 *
 *   4:2:0   I420 IYUV YV12 IMC1 IMC2 IMC3 IMC4 NV12 NV21, P010 P016 W009 W010 W011 W012 W016
 *   4:2:2   I422 YV16 YUY2 YUYV YuYv UYVY UyVy VYUY, P210 P216 W209 W210 W211 W212 W216 Y210 Y216 v210
 *   4:4:4   I444 YV24 NV24 AYUV VUYA, W409 W410 W411 W412 W416 Y410 Y416
 *   others  Y41P Y211 YVU9 YUV9
 *   RGB     ARGB argb BGRA R32C RGBA BGR4 BGR3 R24C R565 R555
 *
 * For one in RGB the video is taken to be BT.709 of limited range, whatever its settings say.
 */
struct PreviewFrame {
  uint32_t width; /* at least that of the encoded frames */
  uint32_t height;
  uint32_t fourcc;
  uint32_t flags; /* H264OUT_PREVIEW_WRITTEN: set when there is a picture, cleared when there is none */
  void* plane[3];
  void* reserved;
  int32_t line_size[3];
  void (*notify)(PreviewFrame* preview); /* null, or called when a picture has been written */
};

#define H264OUT_PREVIEW_WRITTEN 0x120u

/* Kinds of SEI user data. */
enum {
  H264OUT_USER_DATA_REGISTERED = 1,  /* as ITU-T T.35 has it */
  H264OUT_USER_DATA_UNREGISTERED = 2 /* begins with a UUID of 16 bytes */
};

/* One item of a linked list of SEI user data. */
typedef struct HostUserDataItem HostUserDataItem;
struct HostUserDataItem {
  uint32_t type; /* H264OUT_USER_DATA_... */
  uint32_t size; /* of the data in bytes */
  const void* data;
  uint32_t reserved_1;
  HostUserDataItem* next;
  uint32_t reserved_2;
};

/* In the units of vbv_buffer_fullness_trg. */
typedef struct FullnessTarget {
  uint32_t reserved;
  int32_t fullness;
} FullnessTarget;

typedef struct FrameTimeStamp {
  int64_t time;          /* when the frame is displayed */
  uint8_t host_data[12]; /* the host's own */
  uint32_t unit;         /* H264OUT_TIME_... */
} FrameTimeStamp;

/* Units of FrameTimeStamp: anything but 1 is 10 MHz. */
enum { H264OUT_TIME_10MHZ = 0, H264OUT_TIME_27MHZ = 1 };

typedef struct FrameNumberStep {
  int32_t fields; /* added to the numbers of this and all later frames: two for each frame skipped */
} FrameNumberStep;

typedef struct FramePicStruct {
  uint32_t pic_struct; /* 0 to 8, as in the picture timing SEI message */
} FramePicStruct;

/* Kinds of external data. With another kind, or an empty access unit, the frame is coded as usual. */
enum {
  H264OUT_EXTERNAL_STREAM = 1, /* a piece of a coded stream; `mode` says what happens to it */
  /* A coded access unit that takes the place of this frame; `mode` is 0. Only the intra formats of cameras
     take it: the types P2_INTRA, RP2027_INTRA, XAVC_INTRA and AVC_INTRA (video_types.h). It is one IDR
     picture with the size, chroma format, bit depth and entropy coding of the stream, and begins with a start
     code of four bytes. If it has SEI messages, the first is the time code, as the P2_INTRA and AVC_INTRA
     types write it. It is mostly written without its parameter sets, so its scaling lists, QP offsets and
     tools must be those of the stream; only types that send the sets with every picture take others. What
     can't be used is refused, and err_printf says why. */
  H264OUT_EXTERNAL_ACCESS_UNIT = 9
};

/*
 * What happens to a coded stream (Annex B). Its pieces may be cut anywhere. A picture is delivered as soon as
 * the first byte of the next NAL unit has come; h264OutVideoFlush and h264OutVideoDone deliver the last one.
 *
 * With H264OUT_STREAM_PASS and H264OUT_STREAM_RECODE the frame itself is not read and may have no planes. All
 * work is done, and all functions of the host are called, on the thread that puts the piece. Size and profile
 * of the settings don't change the stream, and the buffer only the delays in its SEI messages. Frames and
 * streams may take turns in a session: what was put before is delivered first, and frames that follow a
 * stream begin with an IDR picture. A stream keeps the bit rate and the other settings with which it begins:
 * h264OutVideoUpdateSettings changes those of the next one.
 *
 * A stream may begin at any I picture. If B pictures follow that are shown before it, as in many recordings,
 * they get times behind it.
 *
 * Players that are built on FFmpeg lose frames behind a stream without B pictures if these frames are the
 * first that have some. They show all of them with reordering_delay 1.
 *
 * A picture that is damaged, incomplete or of an unsupported kind is lost. The call that finds it fails, and
 * err_printf says why; but the rest of the piece is taken, and the host can go on with the next one. If a
 * stream ends within a picture, and a frame or a stream of another mode follows, these are taken, and the
 * next h264OutVideoFlush or h264OutVideoDone fails instead.
 */
enum {
  H264OUT_STREAM_PASS = 1, /* its NAL units go through as they are, without zero bytes between them */
  /* The frame is coded as usual, with the SEI user data that becomes complete with this piece in place of
     H264OUT_FRAME_USER_DATA. stream_type must be 1 or 2. */
  H264OUT_STREAM_USER_DATA = 2,
  /* It is coded again at `bit_rate`, with `entropy_coding_mode`; so with any other value. */
  H264OUT_STREAM_RECODE = 3
};

typedef struct ExternalData {
  uint16_t type; /* H264OUT_EXTERNAL_... */
  uint16_t mode; /* H264OUT_STREAM_... */
  uint32_t size; /* of the data in bytes */
  const void* data;

  /* Null, or a chain to a decoded picture: this links to a second ExternalData, which only links to a
     third, which links to an ExternalPreviewLink. */
  const void* link;
} ExternalData;

/* The decoded picture of a coded stream, for the previews. It stays in force until a frame that asks
   for previews brings another one. */
typedef struct ExternalPreviewLink {
  uint32_t flags; /* H264OUT_EXTERNAL_PREVIEW_VALID */
  PreviewFrame* picture;
} ExternalPreviewLink;

#define H264OUT_EXTERNAL_PREVIEW_VALID 0x2u

#endif
