/*
 * Side messages: what the encoder says about each access unit, through `auxinfo` of the output stream.
 */
#ifndef H264OUT_MESSAGES_H
#define H264OUT_MESSAGES_H

#include <stdint.h>

/*
 * The messages of an access unit come in the order in which they stand here; its bytes come after
 * H264OUT_MESSAGE_BUFFERING_PERIOD. H264OUT_MESSAGE_TIMING is the last message of every access unit.
 * The end-of-sequence unit brings only the last two. If a stream is passed through (H264OUT_STREAM_PASS), the
 * further slices of a picture bring these two and H264OUT_MESSAGE_ENCODER_STATISTICS. Words without a name
 * are 0.
 */
enum {
  H264OUT_MESSAGE_STREAM_INFO = 0x1B3,            /* StreamInfoMessage, with each sequence parameter set */
  H264OUT_MESSAGE_GOP_INFO = 0x1B8,               /* GopInfoMessage, likewise */
  H264OUT_MESSAGE_PARAMETER_SETS = 0x1F001000,    /* ParameterSetsMessage, with picture parameter sets */
  H264OUT_MESSAGE_PICTURE_INFO = 0x100,           /* PictureInfoMessage */
  H264OUT_MESSAGE_PICTURE_TIMING = 0x1F001001,    /* PictureTimingMessage, with its SEI message */
  H264OUT_MESSAGE_BUFFERING_PERIOD = 0x1F001002,  /* BufferingPeriodMessage, with its SEI message */
  H264OUT_MESSAGE_ENCODER_STATISTICS = 0xF000001, /* EncoderStatisticsMessage */
  H264OUT_MESSAGE_BUFFER_FULLNESS = 0xF000002,    /* BufferFullnessMessage */
  H264OUT_MESSAGE_HOST_DATA = 0xF000000,          /* the FrameTimeStamp that came with the frame */
  H264OUT_MESSAGE_PICTURE_SIZE = 0xF0009,         /* PictureSizeMessage */
  H264OUT_MESSAGE_TIMING = 0xF0001                /* TimingMessage */
};

typedef struct StreamInfoMessage {
  uint32_t reserved;
  uint32_t frame_rate_code; /* as in ISO/IEC 13818-2: 1 to 8, or 0 for any other rate */
  uint32_t bit_rate;        /* since the message before; the first has the bit rate of the settings */
  uint32_t max_bit_rate;
  uint32_t pulldown_mode;
  uint32_t buffer_size; /* of the decoder in bytes */
} StreamInfoMessage;

typedef struct GopInfoMessage {
  uint32_t reserved_1;       /* 16 */
  uint32_t intra_period;     /* most frames from one I picture to the next */
  uint32_t reference_period; /* consecutive B pictures plus 1 */
  uint32_t idr_period;       /* I pictures from one IDR picture to the next */
  uint32_t idr;              /* 16 for an IDR picture */
  uint32_t reserved_2[32];
} GopInfoMessage;

typedef struct ParameterSetsMessage {
  uint32_t reserved_1[3];
  uint32_t offset; /* of the first picture parameter set in the access unit, in bytes */
  uint32_t reserved_2[4];
} ParameterSetsMessage;

typedef struct PictureInfoMessage {
  uint32_t type;          /* 1 I, 2 P, 3 B; 4 B that serves as a reference, if custom_bit_flags has bit 0 */
  uint32_t frame_number;  /* in display order; begins anew behind a flush, but not behind a coded stream */
  uint32_t repeats_field; /* 1 when the picture is displayed for more than two fields */
  uint32_t reserved;
  uint32_t top_field_first;
  uint32_t frame_picture; /* 0 for a field */
} PictureInfoMessage;

typedef struct PictureTimingMessage {
  uint32_t cpb_removal_delay;
  uint32_t dpb_output_delay;
  uint32_t pic_struct;
  uint32_t reserved_1[5];
  uint32_t counting_type;
  uint32_t reserved_2[3];
  uint32_t n_frames;
  uint32_t seconds_value;
  uint32_t minutes_value;
  uint32_t hours_value;
  uint32_t reserved_3[2];
} PictureTimingMessage;

typedef struct BufferingPeriodMessage {
  uint32_t seq_parameter_set_id;
  uint32_t initial_cpb_removal_delay;
  uint32_t initial_cpb_removal_delay_offset;
  uint32_t reserved[11];
} BufferingPeriodMessage;

/* Times are in milliseconds, qualities in decibels with calc_quality. */
typedef struct EncoderStatisticsMessage {
  uint32_t frames_received;
  uint32_t frames_coded;
  uint32_t elapsed_time;
  uint32_t reserved_1;
  double kilobits; /* of the whole stream so far */
  double kilobits_per_second;
  double frames_per_second; /* coded */
  double picture_psnr[4];   /* of this picture: Y, Cb, Cr, all */
  double stream_psnr[4];    /* of all pictures so far */
  double min_quant;         /* of this picture's macroblocks */
  double max_quant;
  double average_quant;
  uint32_t reserved_2[2];
  uint32_t picture_coding_time;  /* since the picture before */
  uint32_t picture_elapsed_time; /* since the picture before */
} EncoderStatisticsMessage;

/* The filled part of the buffer, while vbv_buffer_fullness counts the free one in two of the three units. */
typedef struct BufferFullnessMessage {
  int32_t fullness_before; /* the picture leaves the decoder's buffer */
  int32_t fullness_after;
  uint32_t cpb_removal_delay;
  uint32_t units;       /* vbv_buffer_units of the settings */
  uint32_t buffer_size; /* in bits */
  uint32_t reserved[7];
} BufferFullnessMessage;

typedef struct PictureSizeMessage {
  int32_t quant;
  int32_t planning_passes;  /* how often the picture was analysed */
  int32_t committed_passes; /* how often it was coded */
  int32_t estimated_bits;
  int32_t coded_bits; /* of its slices */
  int32_t planned_fullness;
  int32_t committed_fullness;
  int32_t planned_fullness_after;   /* planned_fullness - estimated_bits */
  int32_t committed_fullness_after; /* committed_fullness - coded_bits */
} PictureSizeMessage;

typedef struct TimingMessage {
  uint32_t size;           /* of the access unit in bytes */
  uint16_t type;           /* 1 I, 2 P, 3 B */
  uint16_t parameter_sets; /* 3 when the access unit has a sequence parameter set, else 0 */
  int64_t reserved;
  /* In ticks of 27 MHz. A picture is never decoded after it is shown, nor before the one that came before it;
     the first two access units have the same decoding time. */
  int64_t decoding_time;
  int64_t presentation_time;
} TimingMessage;

#endif
