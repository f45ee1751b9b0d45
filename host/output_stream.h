// Takes what the encoder delivers: the stream goes to a file, the side messages to the log and the console.
#pragma once

#include <h264out/byte_stream.h>
#include <h264out/messages.h>

#include <array>

#include "console.h"
#include "message_log.h"
#include "output_file.h"

class OutputStream : public ByteStream {
 public:
  // `log` may be null.
  OutputStream(OutputFile& file, MessageLog* log, Progress& progress);

 private:
  OutputFile& file_;
  MessageLog* log_;
  Progress& progress_;
  std::array<uint8_t, 1 << 16> area_;
};
