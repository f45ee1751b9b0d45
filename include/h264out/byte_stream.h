/*
 * The host's end of a stream: where the encoder puts its bytes and its side messages.
 */
#ifndef H264OUT_BYTE_STREAM_H
#define H264OUT_BYTE_STREAM_H

#include <stdint.h>

/*
 * The host fills in the functions and may keep data of its own behind them, in a record that begins
 * with this one. Every function receives the stream.
 *
 * The encoder calls them on a thread of its own, one call at a time, also while the host's thread is
 * in h264OutVideoPutFrame, h264OutVideoFlush or h264OutVideoDone. They must not call the encoder.
 *
 * An output stream needs `request`, `confirm`, `chunk_size` and `auxinfo`, a statistics stream only
 * `auxinfo`. h264OutVideoInit refuses a stream that lacks one of them. The others may be null.
 */
typedef struct ByteStream ByteStream;
struct ByteStream {
  void (*reserved)(ByteStream* stream); /* never called */

  /* An area of at least `size` bytes to write to, or null to refuse: the encoder then gives up the
     session, and every later frame, flush and h264OutVideoDone reports the error. The area stays
     valid until `confirm`. */
  void* (*request)(ByteStream* stream, uint32_t size);

  /* The first `size` bytes of that area are written. */
  void (*confirm)(ByteStream* stream, uint32_t size);

  /* Takes bytes from the caller and returns how many. The encoder calls it only on streams that it
     reads from, never on one that the host gives it. */
  uint32_t (*copy_bytes)(ByteStream* stream, const void* data, uint32_t size);

  /* The size that every `request` asks for: above 0. */
  uint32_t (*chunk_size)(ByteStream* stream);

  /* A side message (messages.h) or, on a statistics stream, a command (session.h). `data` is valid
     during the call; `offset` is 0. Only the answer to H264OUT_STATISTICS_QUERY is read. */
  int32_t (*auxinfo)(ByteStream* stream, uint64_t offset, uint32_t id, void* data, uint32_t size);
};

#endif
