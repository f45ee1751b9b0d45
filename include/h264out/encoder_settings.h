/*
 * The settings of an encoder: one record that the host owns.
 *
 * Let h264OutVideoDefaultSettings fill it for a video type, change what you need, let
 * h264OutVideoChkSettings check it, and pass it to h264OutVideoNew. Zero a record that you fill
 * yourself, the reserved areas included. Unless a comment says otherwise, a field that switches
 * something on holds 0 or 1, and any other value but 0 counts as 1.
 *
 * Nothing reads cpb_flag, smooth_factor, grain_mode, slice_mode, enable_intra_pcm and
 * enable_inter_pcm.
 *
 * Delay. With the defaults the first access unit comes out when some 80 frames are in: rate control
 * looks seconds ahead. These settings bring that down to 2 frames: hrd_preview 0, vcsd_mode 0,
 * reordering_delay 1 and num_parallel_pics 1; with detach_thread 0 in place of the last one no frame
 * waits at all. live_mode alone does not shorten the delay.
 */
#ifndef H264OUT_ENCODER_SETTINGS_H
#define H264OUT_ENCODER_SETTINGS_H

#include <assert.h>
#include <stddef.h>
#include <stdint.h>

/* profile_id */
enum {
  H264OUT_PROFILE_BASELINE = 0,
  H264OUT_PROFILE_MAIN = 1,
  H264OUT_PROFILE_HIGH = 3,
  H264OUT_PROFILE_HIGH_10 = 4,
  H264OUT_PROFILE_HIGH_422 = 5
};

/* level_id: ten times the level, 31 for level 3.1, and these two. */
enum { H264OUT_LEVEL_1B = 16, H264OUT_LEVEL_AUTO = 100 };

/* interlace_mode. Interlaced video exists from level 2.1 to 4.1: at other levels the check of the settings
   makes it progressive, and says so. */
enum {
  H264OUT_PROGRESSIVE = 0, /* frames */
  H264OUT_INTERLACED = 1,  /* pairs of field pictures */
  H264OUT_MBAFF = 2        /* frames whose macroblock pairs choose between frame and field */
};

/* bit_rate_mode */
enum {
  H264OUT_RATE_CBR = 0,
  H264OUT_RATE_CONSTANT_QUANT = 1, /* quant_pI, quant_pP and quant_pB as they are */
  H264OUT_RATE_VBR = 2,
  /* The quantisers of P pictures follow the content around quant_pP, and those of I and B pictures follow
     theirs. A higher quant_pB makes B pictures finer; quant_pI hardly counts. bit_rate is not aimed at. */
  H264OUT_RATE_QUANT_RATIO = 3,
  H264OUT_RATE_INTRA = 4 /* intra formats of cameras: each picture has its size; for others like 1 */
};

/* vbv_buffer_units. In the first two units the fullness counts the free part of the buffer: 0 is a full
   one. In ticks it counts the filled part. */
enum {
  H264OUT_BUFFER_PERCENT = 0, /* bit_rate_buffer_size in bytes, fullness in percent */
  H264OUT_BUFFER_BITS = 1,    /* size and fullness in bits */
  H264OUT_BUFFER_90KHZ = 2    /* size in bits, fullness in ticks of 90 kHz at max_bit_rate */
};

/* chroma_format */
enum {
  H264OUT_CHROMA_400 = 1, /* not coded: the check turns it into 4:2:0 */
  H264OUT_CHROMA_420 = 2,
  H264OUT_CHROMA_422 = 3, /* with the profile High 4:2:2 */
  H264OUT_CHROMA_444 = 4  /* refused */
};

/* convert_pixel_range. At 8 bits, full range goes from 0 to 255 and limited range from 16 to 235. */
enum {
  H264OUT_RANGE_BY_FORMAT = 0, /* frames have the range of their pixel format, the stream has limited range */
  H264OUT_RANGE_FULL_TO_LIMITED = 1,
  H264OUT_RANGE_LIMITED_TO_FULL = 2,
  H264OUT_RANGE_KEEP_LIMITED = 3,
  H264OUT_RANGE_KEEP_FULL = 4
};

/* fast_rd_optimization: where mode decision has the rates from, with rd_optimization 1 */
enum {
  H264OUT_RATES_BY_TRIAL = 0, /* from coding on trial */
  H264OUT_RATES_ESTIMATED = 1,
  H264OUT_RATES_BY_TRIAL_IN_REFERENCES = 2 /* estimated in pictures that no other refers to */
};

/* vui_presentation: without H264OUT_VUI_CUSTOM the encoder chooses what it writes. */
enum {
  H264OUT_VUI_CUSTOM = 0x001, /* the other bits say what is written */
  H264OUT_VUI_ASPECT_RATIO = 0x002,
  H264OUT_VUI_OVERSCAN = 0x004,
  H264OUT_VUI_VIDEO_SIGNAL = 0x008,
  H264OUT_VUI_COLOUR = 0x010,
  H264OUT_VUI_TIMING = 0x040,
  H264OUT_VUI_NAL_HRD = 0x080,
  H264OUT_VUI_VCL_HRD = 0x100,
  H264OUT_VUI_PIC_STRUCT = 0x200,
  H264OUT_VUI_BITSTREAM_RESTRICTION = 0x400
};

/* The record is packed to 4 bytes: the layout is the same for every compiler. */
#pragma pack(push, 4)
typedef struct EncoderSettings {
  int32_t profile_id;       /* H264OUT_PROFILE_... */
  int32_t level_id;         /* ten times the level, or H264OUT_LEVEL_AUTO */
  int32_t idr_interval;     /* largest distance between I pictures in frames, 1 to 300; 1: only I pictures */
  int32_t reordering_delay; /* consecutive B pictures plus 1: 1 means none, 8 is the most */
  uint8_t reserved_1[4];
  int32_t interlace_mode; /* H264OUT_PROGRESSIVE, H264OUT_INTERLACED or H264OUT_MBAFF */
  int32_t width;          /* of the coded frame, even; frames of other sizes are scaled to it */
  int32_t height;         /* of the coded frame, even */
  /* Frames per second; the check keeps time_scale / num_units_in_tick equal to it. The encoder takes a rate
     above 172 for 172, but for H264OUT_TYPE_XAVC_LONG_HD_MP4, which has 200 and 239.76. */
  double frame_rate;

  int32_t num_reference_frames; /* 0 to 16, as far as the level allows */
  int32_t search_range;         /* of the motion search in samples, 0 to 511 */
  int32_t rd_optimization;      /* 0: as with H264OUT_RATES_ESTIMATED */
  int32_t max_l0_active;        /* most references of list 0 that a picture uses, 0: no limit */
  int32_t max_l1_active;        /* the same for list 1 */

  int32_t quant_pI; /* quantisers of I, P and B pictures, 0 to 51, for the modes 1 and 3 of bit_rate_mode */
  int32_t quant_pP;
  int32_t quant_pB;
  int32_t bit_rate_mode;        /* H264OUT_RATE_... */
  int32_t bit_rate_buffer_size; /* coded picture buffer, in the unit that vbv_buffer_units names */
  int32_t bit_rate; /* average in bits per second; the intra formats of cameras have a rate of their own */
  /* Into the decoder's buffer, in bits per second. With a constant rate it becomes bit_rate. */
  int32_t max_bit_rate;

  int32_t inter_search_shape;  /* 0: motion search for 16x16 blocks only, 1: for partitions too */
  int32_t entropy_coding_mode; /* 0: CAVLC, 1: CABAC */
  /* Blocks are compared by 0: SAD, 1: SATD, 2: SATD in pictures that no other refers to. */
  int32_t use_hadamard_transform;

  int32_t sar_width; /* sample aspect ratio, -1: derive it from pic_ar_x and pic_ar_y */
  int32_t sar_height;
  /* of the VUI: 0 component, 1 PAL, 2 NTSC, 3 SECAM, 4 MAC, 5 unspecified; -1: choose by frame rate
     and height */
  int32_t video_format;
  /* Follows from convert_pixel_range, and with the intra formats of cameras from video_type: what a host
     writes here has no effect. */
  int32_t video_full_range;
  int32_t num_units_in_tick; /* frame rate = time_scale / num_units_in_tick */
  int32_t time_scale;

  int32_t vbv_buffer_fullness;     /* free part of the buffer at the start, in units of vbv_buffer_units */
  int32_t vbv_buffer_fullness_trg; /* free part to aim at for the end of the stream */
  int32_t vbv_buffer_units;        /* H264OUT_BUFFER_... */
  int32_t cpb_removal_delay;       /* of the first picture, in field periods */
  uint8_t reserved_2[12];
  int32_t bit_rate_scale;    /* of the HRD parameters, 0 to 15, 0: automatic */
  int32_t cpb_size_scale;    /* the same for the buffer size */
  int32_t max_frame_size[4]; /* in bits, for I, P, B and referenced B pictures, 0: no limit but the buffer */
  int32_t hrd_maintain;      /* keep to the buffer model and write its parameters */
  int32_t min_frame_size[4]; /* in bits, in the order of max_frame_size */
  int32_t cpb_flag;          /* not read */
  int32_t smooth_factor;     /* not read */
  /* Rate control foresees the buffer's fullness. This raises buffering to 3 seconds and
     encoding_buffering to 2 seconds at least. */
  int32_t hrd_preview;
  uint8_t reserved_3[48];

  int32_t use_deblocking_filter;     /* 0: the loop filter is off */
  int32_t deblocking_alphaC0_offset; /* -6 to 6; higher: stronger filter */
  int32_t deblocking_beta_offset;    /* -6 to 6; higher: more edges are filtered */
  uint8_t reserved_4[12];
  int32_t adaptive_deblocking; /* not 0: both offsets also follow the picture's quantiser */
  uint8_t reserved_5[1520];

  int32_t video_type;          /* whose rules hold: see video_types.h */
  int32_t video_pulldown_flag; /* 0, 3: none; 1, 2: 3:2 from 24 frames, starting with two or three fields;
                                  4, 5: frames doubled and tripled in turn; 6: as each frame says;
                                  7: doubled; 8: tripled. With 1, 2, 4 and 5, frame_rate is that of the
                                  display: 29.97, 30, 59.94 or 60 */
  uint8_t reserved_6[120];

  int32_t overscan_appropriate; /* overscan_appropriate_flag of the VUI */
  /* Code points of the VUI. 0 and 2: BT.709 for pictures wider than 720 samples, else what goes with
     video_format. They describe the frames, and choose the matrix for frames in RGB. Baseline and Main write
     them only if vui_presentation says so. Where the stream has none, 0 and 2 give frames in RGB the matrix
     that players take for pictures of their size. */
  int32_t colour_primaries;
  int32_t transfer_characteristics;
  int32_t matrix_coefficients;
  int32_t extended_sar; /* always write the sample aspect ratio as two numbers */
  uint8_t reserved_7[260];
  int32_t stream_type; /* beside slices: 0: nothing, 1: SEI, 2: SEI and parameter sets, 3: parameter sets */
  uint8_t reserved_8[28];
  int32_t bit_depth_luma;   /* 8, or up to 10 from the profile High 10 on */
  int32_t bit_depth_chroma; /* the same */
  int32_t chroma_format;    /* H264OUT_CHROMA_... */
  uint8_t reserved_9[48];

  int32_t pic_init_qp; /* of the picture parameter set, 0 to 51 */
  int32_t pic_init_qs;
  uint32_t vui_presentation;   /* H264OUT_VUI_... */
  int32_t write_au_delimiters; /* begin each access unit with a delimiter */
  int32_t write_seq_end_code;  /* end the stream with an end-of-sequence unit */
  /* in the picture timing SEI message: 0: no time code, 1: short, 2: full ones */
  int32_t write_timestamps;
  int32_t timestamp_offset; /* number of the first frame */
  /* time codes leave out frame numbers at 29.97 and 59.94 frames/s, to keep with the clock */
  int32_t timestamp_flag;
  int32_t write_single_sei;   /* one NAL unit for each SEI message */
  int32_t write_seq_par_set;  /* sequence parameter set: 0: with IDR pictures, 1: with all I pictures */
  int32_t write_pic_par_set;  /* picture parameter set: 0: with IDR, 1: with I, 2: with all pictures */
  int32_t log2_max_poc;       /* 4 to 16 */
  int32_t log2_max_frame_num; /* 4 to 16, 0: automatic */
  int32_t pic_order_cnt_type; /* 0, or 2 without B pictures */
  int32_t poc_flag;           /* bottom_field_pic_order_in_frame_present_flag */
  int32_t fixed_frame_rate;   /* fixed_frame_rate_flag of the VUI */
  int32_t fixed_frame_rate_2; /* write num_units_in_tick doubled, except for field pairs and with
                                 video_pulldown_flag 1, 2 and 6 */
  int32_t frame_packing_arrangement_mode; /* 0: none, 1 to 5: frame_packing_arrangement_type 0 to 4 */
  /* Name and version of the encoder as SEI user data: 0: no, 1: yes, 2: with the mark "DS". */
  int32_t stream_creation_product_info;
  int32_t write_pic_timing_sei; /* picture timing SEI messages, where the stream has times */
  /* SEI user data that describes the settings: 0: no, 1: once, 2: with each IDR picture. It comes from
     an optional module, qesh_pintlemod.so in the folder of this library. Where that is missing, the
     encoder warns and sends none; 0 avoids the warning. */
  int32_t write_settings_info;
  int32_t frame_num_gaps_allowed_flag; /* gaps_in_frame_num_value_allowed_flag */
  uint32_t custom_bit_flags; /* bit 0: tell referenced B pictures apart in the picture information */
  uint8_t reserved_10[440];

  int32_t vcsd_mode; /* detect scene changes */
  uint8_t reserved_11[4];
  int32_t slice_mode;        /* not read */
  int32_t slice_arg;         /* slices in a picture, up to its macroblock rows; 0 and 1: one */
  int32_t b_slice_reference; /* B pictures serve as references */
  int32_t b_slice_pyramid;   /* in a pyramid, from 3 consecutive B pictures on */
  int32_t cb_offset;         /* chroma_qp_index_offset of Cb, -12 to 12 */
  int32_t cr_offset;         /* the same for Cr */

  /* Vectors in 0: whole, 1: half, 2: quarter samples; 3: half in pictures that no other refers to, else
     quarter. */
  int32_t me_subpel_mode;
  int32_t me_weighted_p_mode;          /* weighted prediction of P pictures */
  int32_t me_weighted_b_mode;          /* weighted prediction of B pictures */
  int32_t enable_fast_intra_decisions; /* 0: thorough, 1: fast, 2: fast in pictures that no other refers to */
  int32_t enable_fast_inter_decisions; /* the same */
  int32_t pic_ar_x; /* aspect ratio of the whole picture, -1: not given. Only counts while sar_width is -1 */
  int32_t pic_ar_y;
  int32_t calc_quality; /* 0: no, 1: PSNR, 2: structural similarity, 3: both */

  /* The most that is used, 0: all, 1 to 4: plain code, 5: SSE2, 6: SSSE3, 7: SSE4.1, 8: AVX. Plain code does
     without grain_opt_strength. */
  int32_t cpu_opt;
  int32_t num_threads; /* 0: one for each processor that the encoder may use, see h264out.h */
  /* For a live source: no buffering period SEI messages, and fewer attempts to meet a size. It does not
     shorten the delay. h264OutVideoPerformance sets it. */
  int32_t live_mode;
  int32_t buffering;      /* seconds of input that may be held back; see hrd_preview */
  int32_t min_quant;      /* smallest quantiser that rate control uses */
  int32_t max_quant;      /* largest */
  int32_t max_slice_size; /* in bits, 0: no limit. The encoder takes at least 5/4 of an average slice */
  uint8_t reserved_12[12];
  int32_t encoding_buffering; /* look-ahead of rate control in seconds, at most buffering */
  uint8_t reserved_13[4];

  /* Intra refresh, 0: off. 1 to 3: so many macroblock rows travel down the picture, twice as many in
     pictures of 45 rows and more. 4: single rows at equal distances. */
  int32_t air_mode;
  /* 1: encode while the host goes on. 0: a frame is coded before its call returns, which allows no B
     pictures. */
  int32_t detach_thread;
  int32_t air_flag;            /* constrained_intra_pred_flag */
  int32_t air_split_frequency; /* rows between refreshed rows for air_mode 4, 0: automatic */
  int32_t air_qp_offset;       /* quantiser offset of refreshed macroblocks, -10 to 10 */
  /* H264OUT_RANGE_... By format, only ARGB, BGRA, BGR3, BGR4, R555, R565, B32F, YuYv and UyVy count as full
     range. Other RGB and CIE XYZ frames are then cut off at 16 and 235 and lose their darkest and lightest
     detail: they need H264OUT_RANGE_FULL_TO_LIMITED. The types P2_INTRA, RP2027_INTRA and XAVC_INTRA mark
     every stream as full range: there, frames of limited range need H264OUT_RANGE_LIMITED_TO_FULL. */
  int32_t convert_pixel_range;
  int32_t deinterlacing_mode; /* 0 and 4: off, 1: keep even lines, 2: keep odd lines, 3: blend */
  int32_t num_parallel_pics;  /* pictures coded at once, 1 to 4, 0: automatic */
  uint8_t reserved_14[1120];

  int32_t min_idr_interval;  /* smallest distance between I pictures in frames */
  int32_t adaptive_b_frames; /* vary the number of B pictures */
  int32_t idr_frequency;     /* every n-th I picture is an IDR picture, 0: only the first */
  int32_t field_order;       /* 0: top field first, 1: bottom field first */
  int32_t gop_flag;          /* also I pictures at every multiple of idr_interval */
  int32_t isolated_gops;     /* no references across I pictures */
  int32_t leading_b_frames;  /* B pictures may come before an I picture in display order */
  uint8_t reserved_15[188];

  int32_t fast_multi_ref_me;    /* search further references 0: thoroughly, 1: fast */
  int32_t fast_sub_block_me;    /* the same for the partitions of a macroblock */
  int32_t out_of_pic_mvs;       /* motion vectors may point outside the picture */
  int32_t constrained_ref_list; /* in field pairs, P pictures do not refer to B pictures */
  uint8_t reserved_16[384];

  int32_t enable_intra_big; /* intra prediction in I pictures: of 16x16, 8x8 and 4x4 samples */
  int32_t enable_intra_8x8;
  int32_t enable_intra_4x4;
  int32_t enable_intra_pcm; /* not read */
  int32_t enable_inter_big; /* intra prediction in P and B pictures, likewise */
  int32_t enable_inter_8x8;
  int32_t enable_inter_4x4;
  int32_t enable_inter_pcm; /* not read */
  uint8_t reserved_17[368];

  int32_t fast_rd_optimization; /* H264OUT_RATES_... */
  int32_t quant_mode;           /* 2: coefficients are rounded by what they cost in bits, 0 and 1: evenly */
  int32_t grain_mode;           /* not read */
  int32_t grain_opt_strength; /* 0 to 100: keep film grain where it would be smoothed, above all at 8 bits */
  uint8_t reserved_18[360];

  /* Coarser quantisers for macroblocks that are brighter, richer in contrast or richer in texture than
     the average, 0 to 100 each; with -1 to -100 for those that are less so. The other five are reserved. */
  int32_t adaptive_quant_strength[8];
  int32_t denoise_strength_y; /* 0: off, to 100 */
  int32_t denoise_strength_c; /* the same for chroma */
  int32_t black_norm_level;   /* luma up to this level becomes black (16 at 8 bits), 0: off */
  /* 0: off, to 10: even out the quality from I to P pictures, with a variable rate */
  int32_t pulse_reduction;
  uint8_t reserved_19[508];

  /* What the sequence parameter set extension says of alpha pictures, -1: there is none. The encoder
     codes no such pictures. */
  int32_t aux_format_idc;
  int32_t bit_depth_aux;
  int32_t alpha_incr_flag;
  int32_t alpha_opaque_value;
  int32_t alpha_transparent_value;
  uint8_t reserved_20[400];

  int32_t use_scaling_matrix;      /* 1: quantise with the lists below; else all weights are 16 */
  int32_t scaling_list_present[8]; /* which of the eight lists below count, in their order */

  /* Weights of the transform coefficients, row by row. A list that begins with 0 stands for the
     default list of the standard. */
  uint8_t intra_y_4x4_scaling_list[16];
  uint8_t intra_cb_4x4_scaling_list[16];
  uint8_t intra_cr_4x4_scaling_list[16];
  uint8_t inter_y_4x4_scaling_list[16];
  uint8_t inter_cb_4x4_scaling_list[16];
  uint8_t inter_cr_4x4_scaling_list[16];
  uint8_t intra_y_8x8_scaling_list[64];
  uint8_t inter_y_8x8_scaling_list[64];
  uint8_t reserved_21[1588];
} EncoderSettings;
#pragma pack(pop)

/*
 * Every field as FIELD(name, type, count, offset), for programs that read and write them by name.
 * An array has a count above 1.
 */
#define H264OUT_ENCODER_SETTINGS_FIELDS(FIELD)            \
  FIELD(profile_id, int32_t, 1, 0)                        \
  FIELD(level_id, int32_t, 1, 4)                          \
  FIELD(idr_interval, int32_t, 1, 8)                      \
  FIELD(reordering_delay, int32_t, 1, 12)                 \
  FIELD(interlace_mode, int32_t, 1, 20)                   \
  FIELD(width, int32_t, 1, 24)                            \
  FIELD(height, int32_t, 1, 28)                           \
  FIELD(frame_rate, double, 1, 32)                        \
  FIELD(num_reference_frames, int32_t, 1, 40)             \
  FIELD(search_range, int32_t, 1, 44)                     \
  FIELD(rd_optimization, int32_t, 1, 48)                  \
  FIELD(max_l0_active, int32_t, 1, 52)                    \
  FIELD(max_l1_active, int32_t, 1, 56)                    \
  FIELD(quant_pI, int32_t, 1, 60)                         \
  FIELD(quant_pP, int32_t, 1, 64)                         \
  FIELD(quant_pB, int32_t, 1, 68)                         \
  FIELD(bit_rate_mode, int32_t, 1, 72)                    \
  FIELD(bit_rate_buffer_size, int32_t, 1, 76)             \
  FIELD(bit_rate, int32_t, 1, 80)                         \
  FIELD(max_bit_rate, int32_t, 1, 84)                     \
  FIELD(inter_search_shape, int32_t, 1, 88)               \
  FIELD(entropy_coding_mode, int32_t, 1, 92)              \
  FIELD(use_hadamard_transform, int32_t, 1, 96)           \
  FIELD(sar_width, int32_t, 1, 100)                       \
  FIELD(sar_height, int32_t, 1, 104)                      \
  FIELD(video_format, int32_t, 1, 108)                    \
  FIELD(video_full_range, int32_t, 1, 112)                \
  FIELD(num_units_in_tick, int32_t, 1, 116)               \
  FIELD(time_scale, int32_t, 1, 120)                      \
  FIELD(vbv_buffer_fullness, int32_t, 1, 124)             \
  FIELD(vbv_buffer_fullness_trg, int32_t, 1, 128)         \
  FIELD(vbv_buffer_units, int32_t, 1, 132)                \
  FIELD(cpb_removal_delay, int32_t, 1, 136)               \
  FIELD(bit_rate_scale, int32_t, 1, 152)                  \
  FIELD(cpb_size_scale, int32_t, 1, 156)                  \
  FIELD(max_frame_size, int32_t, 4, 160)                  \
  FIELD(hrd_maintain, int32_t, 1, 176)                    \
  FIELD(min_frame_size, int32_t, 4, 180)                  \
  FIELD(cpb_flag, int32_t, 1, 196)                        \
  FIELD(smooth_factor, int32_t, 1, 200)                   \
  FIELD(hrd_preview, int32_t, 1, 204)                     \
  FIELD(use_deblocking_filter, int32_t, 1, 256)           \
  FIELD(deblocking_alphaC0_offset, int32_t, 1, 260)       \
  FIELD(deblocking_beta_offset, int32_t, 1, 264)          \
  FIELD(adaptive_deblocking, int32_t, 1, 280)             \
  FIELD(video_type, int32_t, 1, 1804)                     \
  FIELD(video_pulldown_flag, int32_t, 1, 1808)            \
  FIELD(overscan_appropriate, int32_t, 1, 1932)           \
  FIELD(colour_primaries, int32_t, 1, 1936)               \
  FIELD(transfer_characteristics, int32_t, 1, 1940)       \
  FIELD(matrix_coefficients, int32_t, 1, 1944)            \
  FIELD(extended_sar, int32_t, 1, 1948)                   \
  FIELD(stream_type, int32_t, 1, 2212)                    \
  FIELD(bit_depth_luma, int32_t, 1, 2244)                 \
  FIELD(bit_depth_chroma, int32_t, 1, 2248)               \
  FIELD(chroma_format, int32_t, 1, 2252)                  \
  FIELD(pic_init_qp, int32_t, 1, 2304)                    \
  FIELD(pic_init_qs, int32_t, 1, 2308)                    \
  FIELD(vui_presentation, uint32_t, 1, 2312)              \
  FIELD(write_au_delimiters, int32_t, 1, 2316)            \
  FIELD(write_seq_end_code, int32_t, 1, 2320)             \
  FIELD(write_timestamps, int32_t, 1, 2324)               \
  FIELD(timestamp_offset, int32_t, 1, 2328)               \
  FIELD(timestamp_flag, int32_t, 1, 2332)                 \
  FIELD(write_single_sei, int32_t, 1, 2336)               \
  FIELD(write_seq_par_set, int32_t, 1, 2340)              \
  FIELD(write_pic_par_set, int32_t, 1, 2344)              \
  FIELD(log2_max_poc, int32_t, 1, 2348)                   \
  FIELD(log2_max_frame_num, int32_t, 1, 2352)             \
  FIELD(pic_order_cnt_type, int32_t, 1, 2356)             \
  FIELD(poc_flag, int32_t, 1, 2360)                       \
  FIELD(fixed_frame_rate, int32_t, 1, 2364)               \
  FIELD(fixed_frame_rate_2, int32_t, 1, 2368)             \
  FIELD(frame_packing_arrangement_mode, int32_t, 1, 2372) \
  FIELD(stream_creation_product_info, int32_t, 1, 2376)   \
  FIELD(write_pic_timing_sei, int32_t, 1, 2380)           \
  FIELD(write_settings_info, int32_t, 1, 2384)            \
  FIELD(frame_num_gaps_allowed_flag, int32_t, 1, 2388)    \
  FIELD(custom_bit_flags, uint32_t, 1, 2392)              \
  FIELD(vcsd_mode, int32_t, 1, 2836)                      \
  FIELD(slice_mode, int32_t, 1, 2844)                     \
  FIELD(slice_arg, int32_t, 1, 2848)                      \
  FIELD(b_slice_reference, int32_t, 1, 2852)              \
  FIELD(b_slice_pyramid, int32_t, 1, 2856)                \
  FIELD(cb_offset, int32_t, 1, 2860)                      \
  FIELD(cr_offset, int32_t, 1, 2864)                      \
  FIELD(me_subpel_mode, int32_t, 1, 2868)                 \
  FIELD(me_weighted_p_mode, int32_t, 1, 2872)             \
  FIELD(me_weighted_b_mode, int32_t, 1, 2876)             \
  FIELD(enable_fast_intra_decisions, int32_t, 1, 2880)    \
  FIELD(enable_fast_inter_decisions, int32_t, 1, 2884)    \
  FIELD(pic_ar_x, int32_t, 1, 2888)                       \
  FIELD(pic_ar_y, int32_t, 1, 2892)                       \
  FIELD(calc_quality, int32_t, 1, 2896)                   \
  FIELD(cpu_opt, int32_t, 1, 2900)                        \
  FIELD(num_threads, int32_t, 1, 2904)                    \
  FIELD(live_mode, int32_t, 1, 2908)                      \
  FIELD(buffering, int32_t, 1, 2912)                      \
  FIELD(min_quant, int32_t, 1, 2916)                      \
  FIELD(max_quant, int32_t, 1, 2920)                      \
  FIELD(max_slice_size, int32_t, 1, 2924)                 \
  FIELD(encoding_buffering, int32_t, 1, 2940)             \
  FIELD(air_mode, int32_t, 1, 2948)                       \
  FIELD(detach_thread, int32_t, 1, 2952)                  \
  FIELD(air_flag, int32_t, 1, 2956)                       \
  FIELD(air_split_frequency, int32_t, 1, 2960)            \
  FIELD(air_qp_offset, int32_t, 1, 2964)                  \
  FIELD(convert_pixel_range, int32_t, 1, 2968)            \
  FIELD(deinterlacing_mode, int32_t, 1, 2972)             \
  FIELD(num_parallel_pics, int32_t, 1, 2976)              \
  FIELD(min_idr_interval, int32_t, 1, 4100)               \
  FIELD(adaptive_b_frames, int32_t, 1, 4104)              \
  FIELD(idr_frequency, int32_t, 1, 4108)                  \
  FIELD(field_order, int32_t, 1, 4112)                    \
  FIELD(gop_flag, int32_t, 1, 4116)                       \
  FIELD(isolated_gops, int32_t, 1, 4120)                  \
  FIELD(leading_b_frames, int32_t, 1, 4124)               \
  FIELD(fast_multi_ref_me, int32_t, 1, 4316)              \
  FIELD(fast_sub_block_me, int32_t, 1, 4320)              \
  FIELD(out_of_pic_mvs, int32_t, 1, 4324)                 \
  FIELD(constrained_ref_list, int32_t, 1, 4328)           \
  FIELD(enable_intra_big, int32_t, 1, 4716)               \
  FIELD(enable_intra_8x8, int32_t, 1, 4720)               \
  FIELD(enable_intra_4x4, int32_t, 1, 4724)               \
  FIELD(enable_intra_pcm, int32_t, 1, 4728)               \
  FIELD(enable_inter_big, int32_t, 1, 4732)               \
  FIELD(enable_inter_8x8, int32_t, 1, 4736)               \
  FIELD(enable_inter_4x4, int32_t, 1, 4740)               \
  FIELD(enable_inter_pcm, int32_t, 1, 4744)               \
  FIELD(fast_rd_optimization, int32_t, 1, 5116)           \
  FIELD(quant_mode, int32_t, 1, 5120)                     \
  FIELD(grain_mode, int32_t, 1, 5124)                     \
  FIELD(grain_opt_strength, int32_t, 1, 5128)             \
  FIELD(adaptive_quant_strength, int32_t, 8, 5492)        \
  FIELD(denoise_strength_y, int32_t, 1, 5524)             \
  FIELD(denoise_strength_c, int32_t, 1, 5528)             \
  FIELD(black_norm_level, int32_t, 1, 5532)               \
  FIELD(pulse_reduction, int32_t, 1, 5536)                \
  FIELD(aux_format_idc, int32_t, 1, 6048)                 \
  FIELD(bit_depth_aux, int32_t, 1, 6052)                  \
  FIELD(alpha_incr_flag, int32_t, 1, 6056)                \
  FIELD(alpha_opaque_value, int32_t, 1, 6060)             \
  FIELD(alpha_transparent_value, int32_t, 1, 6064)        \
  FIELD(use_scaling_matrix, int32_t, 1, 6468)             \
  FIELD(scaling_list_present, int32_t, 8, 6472)           \
  FIELD(intra_y_4x4_scaling_list, uint8_t, 16, 6504)      \
  FIELD(intra_cb_4x4_scaling_list, uint8_t, 16, 6520)     \
  FIELD(intra_cr_4x4_scaling_list, uint8_t, 16, 6536)     \
  FIELD(inter_y_4x4_scaling_list, uint8_t, 16, 6552)      \
  FIELD(inter_cb_4x4_scaling_list, uint8_t, 16, 6568)     \
  FIELD(inter_cr_4x4_scaling_list, uint8_t, 16, 6584)     \
  FIELD(intra_y_8x8_scaling_list, uint8_t, 64, 6600)      \
  FIELD(inter_y_8x8_scaling_list, uint8_t, 64, 6664)

#if defined(__cplusplus) || __STDC_VERSION__ >= 201112L /* C99 cannot check it */
static_assert(sizeof(EncoderSettings) == 8316, "EncoderSettings must have the size that hosts compile");
#define H264OUT_CHECK_OFFSET(name, type, count, offset) \
  static_assert(offsetof(EncoderSettings, name) == (offset), "EncoderSettings." #name " is misplaced");
H264OUT_ENCODER_SETTINGS_FIELDS(H264OUT_CHECK_OFFSET)
#undef H264OUT_CHECK_OFFSET
#endif

#endif
