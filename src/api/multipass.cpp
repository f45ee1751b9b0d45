#include "api/multipass.h"

#include <h264out/session.h>

#include <algorithm>
#include <filesystem>
#include <fstream>
#include <iterator>

namespace h264out {
namespace {

constexpr char kStatisticsFile[] = "avcstat.log";
constexpr uint32_t kPassBits = 0xF00;
constexpr uint32_t kStreamBit = 0x100;  // of both passes whose statistics the host keeps

enum Pass : int32_t { kOnePass = 0, kFirstPass = 1, kSecondPass = 2 };

}  // namespace

void Multipass::begin(OptionRecords& options, const HostCallbacks& host, InternalSettings& settings) {
  stream_ = nullptr;
  stored_.clear();
  settings.Pass = kOnePass;
  settings.StatFile = {};
  const bool planned = settings.RCMode != kConstantQp;  // constant quantisers need no statistics

  const uint32_t pass = options.masked(kPassBits);

  const void* unread = nullptr;
  ByteStream* stream = nullptr;
  const StatisticsRange* range = nullptr;
  options.take(H264OUT_INIT_RESERVED, unread);
  if (options.take(kStreamBit, stream)) {
    if (!planned || stream == nullptr) return;
    stream_ = stream;
    if (pass == H264OUT_INIT_FIRST_PASS) begin_first_pass(host, settings);
    if (pass == H264OUT_INIT_SECOND_PASS) begin_second_pass(host, settings);
  } else if (pass == H264OUT_INIT_PASS_BY_FILE) {
    if (planned) begin_pass_by_file(host, settings);
  } else if (pass == H264OUT_INIT_STATISTICS_RANGE && options.take(pass, range)) {
    if (planned && range != nullptr)
      settings.StatPass2Values = {range->skipped_pictures, range->used_pictures};
  }
}

void Multipass::end(const InternalSettings& settings) {
  std::error_code ignored;
  if (settings.Pass == kSecondPass && settings.StatFile[0] != 0)
    std::filesystem::remove(settings.StatFile.data(), ignored);
  if (stream_ != nullptr) command(H264OUT_STATISTICS_END);
  stream_ = nullptr;
}

void Multipass::begin_first_pass(const HostCallbacks& host, InternalSettings& settings) {
  settings.Pass = kFirstPass;
  command(H264OUT_STATISTICS_PREPARE);
  command(H264OUT_STATISTICS_START);
  host.inf_printf("H.264/AVC: analyzer pass ...");
}

void Multipass::begin_second_pass(const HostCallbacks& host, InternalSettings& settings) {
  uint32_t size = 0;
  if (command(H264OUT_STATISTICS_QUERY) == 0) command(H264OUT_STATISTICS_SIZE, &size);
  if (size == 0) {
    host.err_printf("H.264/AVC Error: No meta data found for multipass. Starting analyzer pass ...");
    return begin_first_pass(host, settings);
  }
  stored_.resize(size);
  command(H264OUT_STATISTICS_READ, stored_.data(), size);
  command(H264OUT_STATISTICS_END);
  settings.Pass = kSecondPass;
  command(H264OUT_STATISTICS_PREPARE);
  command(H264OUT_STATISTICS_START);
  host.inf_printf("H.264/AVC: encoder pass ...");
}

void Multipass::begin_pass_by_file(const HostCallbacks& host, InternalSettings& settings) {
  std::copy(std::begin(kStatisticsFile), std::end(kStatisticsFile), settings.StatFile.begin());
  const bool second = std::ifstream(kStatisticsFile).good();
  settings.Pass = second ? kSecondPass : kFirstPass;
  host.inf_printf(second ? "H.264/AVC: encoder pass ..." : "H.264/AVC: analyzer pass ...");
}

int32_t Multipass::command(uint32_t id, void* data, uint32_t size) {
  return stream_->auxinfo(stream_, 0, id, data, size);
}

}  // namespace h264out
