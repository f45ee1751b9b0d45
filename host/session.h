// A session of the encoder, with everything that it delivers to.
#pragma once

#include <h264out/h264out.h>

#include <memory>
#include <span>
#include <string>

#include "console.h"
#include "message_log.h"
#include "options.h"
#include "output_file.h"
#include "output_stream.h"

// Where nothing else is said, the functions throw a Failure if the encoder or an output has failed.
class Session {
 public:
  Session(const Options& options, const EncoderSettings& settings);

  // `options` and `records` are those of session.h.
  void start(uint32_t options, void* const* records);

  // `options` and `records` are those of frame.h, `complaint` is what to say if the encoder gives no reason.
  void put_frame(const uint8_t* frame, const VideoFormat& format, uint32_t options, void* const* records,
                 const std::string& complaint);
  // Puts a piece of a coded stream. Where the stream is damaged, pictures are lost, and the encoder goes on.
  void put_stream(uint16_t mode, std::span<const uint8_t> bytes);
  void end_stream();
  // Returns the first reason why something in the coded stream could not be used. Empty if all could.
  const std::string& damage() const { return damage_; }

  void finish();
  void keep();
  const Progress& progress() const { return progress_; }

 private:
  void check(int32_t result, const std::string& complaint);
  void check_stream(int32_t result);

  OutputFile file_;
  std::unique_ptr<MessageLog> log_;
  Progress progress_;
  OutputStream stream_;
  std::string damage_;
  std::unique_ptr<EncoderInstance, decltype(&h264OutVideoFree)> encoder_;  // uses the others until it is gone
};
