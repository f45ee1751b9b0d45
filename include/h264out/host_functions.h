/*
 * The functions that a host lends the encoder: its printers and its memory.
 */
#ifndef H264OUT_HOST_FUNCTIONS_H
#define H264OUT_HOST_FUNCTIONS_H

#include <stddef.h>
#include <stdint.h>

#include "frame.h"

/*
 * Returns the host's function of the given name, or null for one that the host doesn't have. A null
 * HostGetRc has none. The encoder asks once, and may call what it gets on any thread.
 *
 *   "err_printf", "wrn_printf", "inf_printf"  HostPrinter: errors, warnings, information. Those that
 *                                             are missing print to standard output.
 *                                             h264OutVideoDefaultSettings and
 *                                             h264OutVideoChkSettings say nothing of the settings then.
 *   "prg_printf"                              HostPrinter: progress; never called
 *   "dbg_printf"                              HostDebugPrinter
 *   "malloc", "free"                          HostMalloc, HostFree: used if both are there, else those
 *                                             of the C library
 *
 * Messages have no line feed at their end.
 */
typedef void (*HostFunction)(void);
typedef HostFunction (*HostGetRc)(const char* name);

typedef void (*HostPrinter)(const char* format, ...);

/* Levels: 1 life cycle, 3 scenes and chapters, 4 buffer fullness and time stamps. */
typedef void (*HostDebugPrinter)(EncoderInstance* encoder, int32_t level, const char* format, ...);

typedef void* (*HostMalloc)(size_t size);
typedef void (*HostFree)(void* memory);

#endif
