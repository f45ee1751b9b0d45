/*
 * Options of a session: chapters, and coding the same frames in two passes.
 */
#ifndef H264OUT_SESSION_H
#define H264OUT_SESSION_H

#include <stdint.h>

/*
 * h264OutVideoInit takes a set of options and an array of pointers to their records: one pointer for
 * each option that has a record, in the order in which the options stand here.
 *
 * In the first of two passes the encoder stores statistics of every picture; in the second it reads
 * them and gives the bits to the pictures that need them. Both passes take the same frames. This is for
 * H264OUT_RATE_CBR and H264OUT_RATE_VBR: in the other modes a second pass is like the first.
 */

/* A record that the encoder takes and does not read. */
#define H264OUT_INIT_RESERVED 0x0010u

/* ByteStream: the host keeps the statistics and says which pass this is. The stream receives the
   commands below and must stay valid until h264OutVideoDone. A second pass without stored statistics
   becomes a first pass. */
#define H264OUT_INIT_FIRST_PASS 0x0900u
#define H264OUT_INIT_SECOND_PASS 0x0F00u

/* No record, and not with the two above: the statistics are in the file "avcstat.log" in the working
   directory. If it exists this is the second pass, which removes it, else the first. */
#define H264OUT_INIT_PASS_BY_FILE 0x0800u

/* StatisticsRange, and not with the three options above. It codes a part of the frames again: after a second
   pass, the encoder keeps the statistics that it has read, until a session brings others or
   h264OutVideoFree. Without them this is a single pass, as it is without options. */
#define H264OUT_INIT_STATISTICS_RANGE 0x0400u

/* ChapterPoint array: where chapters begin. Every frame that is put reads it, also in later sessions,
   so it must stay valid until a session brings another list or a null pointer. */
#define H264OUT_INIT_CHAPTERS 0x1000u

/* PictureHook: sees every frame of a coded stream that is coded again, also in later sessions until one
   brings another hook or a null pointer. */
#define H264OUT_INIT_PICTURE_HOOK 0x2000u

/* Counts pictures in coding order, and field pairs as two. The frames put are those of the used pictures. */
typedef struct StatisticsRange {
  int32_t skipped_pictures;
  int32_t used_pictures; /* 0: all that follow */
} StatisticsRange;

typedef struct ChapterPoint {
  uint32_t frame; /* counted from timestamp_offset; H264OUT_CHAPTERS_END ends the list */
  uint32_t flags; /* H264OUT_CHAPTER_... */
} ChapterPoint;

#define H264OUT_CHAPTERS_END 0xFFFFFFFFu

/* A frame as a decoder of the new stream will show it. */
typedef struct RecodedPicture {
  int32_t width, height; /* cropped on all four sides */
  uint32_t fourcc;       /* I420 or I422; two bytes a sample if a depth is above 8 */
  int32_t type;          /* of the first slice: 0 I, 1 P, 2 B */
  const void* plane[3];  /* Y, Cb, Cr; valid during the call */
  int32_t line_size[3];  /* bytes from one row to the next */
  int32_t bit_depth_luma, bit_depth_chroma;
  int64_t order; /* rises in display order through the session */
} RecodedPicture;

/* Called once for each frame in coding order, on the thread that puts the stream. `frame_number` counts in
   display order; `field_pair` is 1 if the frame was coded as fields; `one` is 1. */
typedef void (*PictureHook)(const RecodedPicture* picture, int32_t frame_number, int32_t field_pair,
                            int32_t one);

/* A chapter begins with an I picture, and with these flags: */
enum {
  H264OUT_CHAPTER_ANNOUNCE = 0x10, /* the frames before it lead up to it */
  H264OUT_CHAPTER_IDR = 0x20       /* the picture is an IDR picture */
};

/* Commands that a statistics stream receives through `auxinfo`. */
enum {
  H264OUT_STATISTICS_START = 0x100001,   /* a pass begins to write: forget what is stored */
  H264OUT_STATISTICS_QUERY = 0x100002,   /* answer 0 if there are stored statistics */
  H264OUT_STATISTICS_END = 0x100003,     /* reading, or the session, has ended */
  H264OUT_STATISTICS_PICTURE = 0x100004, /* store these bytes behind those before them */
  H264OUT_STATISTICS_READ = 0x100005,    /* copy all stored bytes into this memory */
  H264OUT_STATISTICS_PREPARE = 0x100007, /* a pass is about to begin */
  H264OUT_STATISTICS_SIZE = 0x100009     /* write the size of the stored bytes to this uint32_t */
};

#endif
