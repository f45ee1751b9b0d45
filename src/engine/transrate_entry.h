#pragma once

#include <h264out/session.h>

#include <array>
#include <cstdint>
#include <memory_resource>
#include <span>
#include <vector>

#include "engine/picture_coder.h"
#include "engine/picture_reporter.h"
#include "reader/nal_splitter.h"
#include "runtime/host_callbacks.h"
#include "transrate/pass_through.h"
#include "transrate/recoder.h"

namespace h264out {

// A piece of a coded stream, which may begin and end anywhere.
struct StreamPiece {
  enum Mode : uint8_t { kPass, kRecode };

  Mode mode = kRecode;
  std::span<const uint8_t> bytes;
  // A FrameTimeStamp, or null. The host gets it back with the pictures that begin in this piece.
  const void* time_stamp = nullptr;
  uint32_t number_offset = 0;  // as in EncodeRequest
};

// Takes coded streams in place of frames. It works on the host's thread, while the loop has nothing to do.
// When a function returns false, the host has been told why.
class TransrateEntry {
 public:
  struct Setup {
    const InternalSettings& settings;  // as the host has changed them last; each stream keeps its first ones
    PictureCoder& coder;
    PictureReporter& reporter;
    PictureHook hook;  // or null
    CpuLevel level;
    const HostCallbacks& host;
    std::pmr::memory_resource* memory;
  };
  explicit TransrateEntry(const Setup& setup);

  // Takes a piece of a stream, and delivers every picture that it completes, also if it returns false because
  // others are lost. All pieces between two calls of end_stream() have the same mode.
  bool put(const StreamPiece& piece);
  // Delivers what is left. Another stream, or more of this one, may follow.
  bool end_stream();
  // Drops what has been read but not delivered.
  void abort();

  // Returns the SEI user data that these bytes complete, as a list for EncodeRequest, which is valid until
  // the next call. Returns false if the stream can't be used.
  bool collect_user_data(std::span<const uint8_t> bytes, const HostUserDataItem*& list);

 private:
  bool take_unit();
  bool recode_picture();
  bool pass_run();
  struct Place {
    OutputRecord record;
    StreamTimes times;
    PictureReporter::StreamPictureStats report;
  };
  Place place(const StreamPictureInfo& info);
  bool deliver(Place& place, std::span<const uint8_t> unit);
  void count_picture();
  void show_picture();
  bool fail(const char* reason);
  void read_user_data(std::span<const uint8_t> unit);

  const Setup setup_;
  InternalSettings settings_;  // of this stream
  StreamPiece::Mode mode_ = StreamPiece::kRecode;
  bool begun_ = false;
  NalSplitter splitter_;
  Recoder recoder_;
  PassThrough pass_;
  double start_ms_ = 0;

  // The last picture. The buffer model is told of it when its size is known, which may be only when the next
  // picture begins.
  RemovalTime removal_;
  int64_t picture_bits_ = 0;

  // The frame that the hook gets when both of its fields are there.
  RecodedPicture shown_ = {};
  int32_t shown_number_ = 0;
  bool is_field_ = false;

  // What the host gave with a piece: with the one in which the picture begins, with the one in which the NAL
  // units of the next picture begin, and with the current one.
  struct HostData {
    std::array<uint8_t, sizeof(FrameTimeStamp)> time_stamp;
    size_t size = 0;  // of the time stamp; 0: none
    uint32_t number_offset = 0;
  };
  HostData of_picture_, of_next_, of_piece_;
  bool told_ = false;  // why the current call fails

  // For collect_user_data(), whose stream is another one than that of put().
  NalSplitter side_splitter_;
  std::pmr::vector<uint8_t> side_rbsp_;
  struct UserData {
    uint32_t kind;
    std::pmr::vector<uint8_t> payload;
  };
  std::pmr::vector<UserData> user_data_;
  std::pmr::vector<HostUserDataItem> items_;
};

}  // namespace h264out
