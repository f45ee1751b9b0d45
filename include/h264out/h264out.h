/*
 * An H.264 encoder: frames in, an elementary stream out.
 *
 * A host fills an EncoderSettings record with h264OutVideoDefaultSettings, makes an encoder from it
 * with h264OutVideoNew, and then runs one session or several: h264OutVideoInit, a call of
 * h264OutVideoPutFrame for each frame, h264OutVideoDone. h264OutVideoFree ends the encoder.
 *
 * Threads. One host thread at a time uses an encoder; different encoders know nothing of each other.
 * The encoder works on threads of its own: there it calls the functions of the host's ByteStream, the
 * `notify` of previews and the printers, while the host's thread may be in any of the functions here.
 * The encoder's threads run on the processors of the process's first thread and of the one that calls
 * h264OutVideoInit together: a host may pin either to a processor without confining the encoder. A thread
 * that has to wait in h264OutVideoPutFrame, h264OutVideoFlush or h264OutVideoDone may help to code meanwhile.
 *
 * Memory. The encoder uses the host's "malloc" and "free". What a host passes in stays the host's, and needs
 * to be valid only during the call unless the comment of its type or option says otherwise.
 */
#ifndef H264OUT_H264OUT_H
#define H264OUT_H264OUT_H

#include <stdint.h>

#include "byte_stream.h"
#include "encoder_settings.h"
#include "fourcc.h"
#include "frame.h"
#include "host_functions.h"
#include "messages.h"
#include "session.h"
#include "video_types.h"

#if defined(__GNUC__)
#define H264OUT_API __attribute__((visibility("default")))
#else
#define H264OUT_API
#endif

#ifdef __cplusplus
extern "C" {
#endif

/* Results of the functions that return an int32_t, where their comment says nothing else. */
enum {
  H264OUT_OK = 0,
  H264OUT_ERROR = 1,   /* the messages say why, but not always where a pointer is null */
  H264OUT_ADJUSTED = 4 /* done, with some settings changed */
};

/* ---- Settings ---- */

/* Fills `settings` with the defaults for a video type or preset code (video_types.h). An unknown one
   gives H264OUT_TYPE_BASELINE: compare settings->video_type. `interlace_mode` is that of the settings,
   or -1 for the type's own, which is often interlaced from 720 lines on. Where the type doesn't have the
   format, the settings get another one that it has, and the result is H264OUT_ADJUSTED. `name` is null or
   receives the name of the type, which stays valid. */
H264OUT_API int32_t h264OutVideoDefaultSettings(int32_t video_type, int32_t width, int32_t height,
                                                double frame_rate, int32_t interlace_mode, HostGetRc get_rc,
                                                EncoderSettings* settings, const char** name);

/* Options of h264OutVideoChkSettings. */
#define H264OUT_CHECK_ADJUST 1u  /* mend what is wrong */
#define H264OUT_CHECK_LENIENT 2u /* report what is beyond the level, but accept it */

/* Says whether an encoder can be made from the settings, and prints what is wrong with them. Some values are
   mended whatever the options say, as odd sizes are. Neither these nor a format that H264OUT_CHECK_ADJUST
   replaces make the result H264OUT_ADJUSTED: compare the record to see what has changed. */
H264OUT_API int32_t h264OutVideoChkSettings(HostGetRc get_rc, EncoderSettings* settings, uint32_t options,
                                            void* reserved);

/* Trades speed for quality: level 0 is the fastest, 15 the best, 9 the default. The formats whose
   tools are fixed stay as they are. */
H264OUT_API void h264OutVideoPerformance(EncoderSettings* settings, void* reserved_1, int32_t level,
                                         void* reserved_2);

/* Writes the sequence and picture parameter sets of a stream with these settings. `size` holds the
   size of the buffer and receives the size that they need; with a buffer that is null or too small
   the result is H264OUT_ERROR. */
H264OUT_API int32_t h264OutVideoGetParSets(void* reserved, EncoderSettings* settings, void* buffer,
                                           uint32_t* size);

/* ---- An encoder ---- */

/* Returns null if the settings are refused or memory is short. */
H264OUT_API EncoderInstance* h264OutVideoNew(HostGetRc get_rc, const EncoderSettings* settings);

/* Ends a session that is still running, and frees everything. Frames that have not been delivered are lost:
   call h264OutVideoDone first. The encoder may be null. */
H264OUT_API void h264OutVideoFree(EncoderInstance* encoder);

/* ---- A session ---- */

/* Starts a session that writes to `output`, which must stay valid until h264OutVideoDone returns.
   Options and records: session.h. */
H264OUT_API int32_t h264OutVideoInit(EncoderInstance* encoder, ByteStream* output, uint32_t options,
                                     void* const* records);

/* Encodes a frame that lies in one piece. It is copied before the call returns; the call waits while
   the encoder has as many frames as it can hold. The frame's access unit comes out later, when the
   frames that it depends on are known. A line size of 0 means rows without padding. Options and
   records: frame.h. */
H264OUT_API int32_t h264OutVideoPutFrame(EncoderInstance* encoder, const void* frame, int32_t line_size,
                                         int32_t width, int32_t height, uint32_t fourcc, uint32_t options,
                                         void* const* records);

/* The same for a frame whose planes lie anywhere. */
H264OUT_API int32_t h264OutVideoPutFrameV(EncoderInstance* encoder, FrameDescriptor* frame, uint32_t options,
                                          void* const* records);

/* Changes settings while a session runs. Those of the searches and decisions hold from the next
   picture on, rates and stream parameters from the first IDR picture on that is made of a frame put
   after this call. A later change does not put an earlier one off. Size, structure and picture types
   stay as they are.
   - Values are not checked: one that is out of range becomes the nearest that is allowed, and the
     result is H264OUT_OK.
   - Vectors that reach further than the parameter sets have announced wait for that IDR picture too.
   - A change between the limited and the full range makes the next frame an IDR picture. Another matrix
     does so with the next frame in RGB, whose samples follow from it.
   - Where a new constant rate would overflow its buffer at the change, its first bits are due after
     a pause; a buffer that grows in step with the rate needs none. */
H264OUT_API int32_t h264OutVideoUpdateSettings(EncoderInstance* encoder, const EncoderSettings* settings);

/* Waits until every frame is coded and delivered, or drops the frames that are not if `abort` is not
   0. After that more frames may follow, except after an abort. The first of them becomes an IDR
   picture, and the frame numbers of the messages begin at 0 again, but not behind a coded stream. */
H264OUT_API int32_t h264OutVideoFlush(EncoderInstance* encoder, int32_t abort);

/* Flushes, ends the stream and the session, and prints a summary. With `abort` not 0 frames that are
   not coded yet are dropped.

   A picture that breaks the buffer or a limit of its size at every quantiser is delivered all the same,
   and no function fails for it. "wrn_printf" gets a warning with the number of the first such picture and
   the reason, and here another one with their count. */
H264OUT_API int32_t h264OutVideoDone(EncoderInstance* encoder, int32_t abort);

/* ---- Questions ---- */

/* The fullness of the decoder's buffer after the last picture that was delivered, as BufferFullnessMessage
   has it. -1 if the encoder is null. */
H264OUT_API int32_t h264OutVideoGetVBVState(EncoderInstance* encoder);

/* Returns 0: there is no limit but that of the level. */
H264OUT_API int32_t h264OutVideoGetMaxBitrate(void);

/* Functions beyond this interface: for H264OUT_API_PRODUCT_INFO a ProductInfoFunction, else null. */
H264OUT_API HostFunction h264OutVideoGetAPIExt(uint32_t id);

enum { H264OUT_API_PRODUCT_INFO = 1 };

/* Writes an item to the buffer, which must have room for it. Texts have no terminating zero. */
typedef int32_t (*ProductInfoFunction)(uint32_t item, void* buffer);

enum {
  H264OUT_PRODUCT_NAME = 1,     /* text */
  H264OUT_PRODUCT_NUMBER_1 = 2, /* uint32_t */
  H264OUT_PRODUCT_NUMBER_2 = 3, /* uint32_t */
  H264OUT_PRODUCT_VERSION = 4,  /* text: four numbers with points between them */
  H264OUT_PRODUCT_PLATFORM = 5  /* text */
};

#ifdef __cplusplus
}
#endif

#endif
