/*
 * Decides whether a session is the only, the first or the second pass, and carries statistics
 * between passes through the host's stream or a file. begin() picks the store from the option bits
 * and, unless a range is coded again, leaves it to start_pass() to load earlier statistics and
 * then open the store for writing. Bytes go out through write() until end() closes the store.
 * After a second pass the loaded statistics stay in memory, where a later begin() can find them.
 */
#include "api/multipass.h"

#include <h264out/session.h>

#include <algorithm>
#include <filesystem>
#include <iterator>
#include <new>
#include <utility>
#include <vector>

namespace h264out {
namespace {

constexpr char kStatisticsFile[] = "avcstat.log";
constexpr uint32_t kPassBits = 0xF00;
constexpr uint32_t kStreamBit = 0x100;  // set for both passes if the host keeps the statistics

int32_t command(ByteStream& host, uint32_t id, void* data = nullptr, uint32_t size = 0) {
  return host.auxinfo(&host, 0, id, data, size);
}

}  // namespace

bool SessionStatistics::read() {
  std::pmr::vector<uint8_t> stored(memory_);
  if (host_ != nullptr) {
    uint32_t size = 0;
    // The answer 0 to the query means that the host has statistics. If it has none, `size` stays 0
    // and nothing is read.
    if (command(*host_, H264OUT_STATISTICS_QUERY) == 0) command(*host_, H264OUT_STATISTICS_SIZE, &size);
    if (size == 0) return false;
    stored.resize(size);
    command(*host_, H264OUT_STATISTICS_READ, stored.data(), size);
    command(*host_, H264OUT_STATISTICS_END);
  } else {
    // A file that can't be opened yields no bytes, so a missing file just leaves `stored` empty.
    std::ifstream file(name_, std::ios::binary);
    stored.assign(std::istreambuf_iterator(file), {});
  }
  const bool loaded = load(stored);
  // Having nothing stored is normal before a first pass. Only bytes that load() refuses count as
  // damage.
  damaged_ = !loaded && !stored.empty();
  return loaded;
}

// Must follow read(), because opening the file for output empties it.
void SessionStatistics::start_writing() {
  if (host_ != nullptr) {
    command(*host_, H264OUT_STATISTICS_PREPARE);
    command(*host_, H264OUT_STATISTICS_START);
  } else if (records().empty()) {
    // The second pass does not write, so that it can be repeated if it is interrupted. Multipass::end()
    // removes the file.
    file_.open(name_, std::ios::binary);
  }
}

void SessionStatistics::write(std::span<const uint8_t> bytes) {
  if (host_ != nullptr) {
    // The host only reads the bytes, though the function takes a writable pointer.
    command(*host_, H264OUT_STATISTICS_PICTURE, const_cast<uint8_t*>(bytes.data()),
            static_cast<uint32_t>(bytes.size()));
  } else if (file_.is_open()) {
    file_.write(reinterpret_cast<const char*>(bytes.data()), static_cast<std::streamsize>(bytes.size()));
  }
}

bool SessionStatistics::end() {
  // Forgetting the host here matters since the object may outlive the session: later calls of
  // write() then find neither a host nor an open file, and do nothing.
  if (host_ != nullptr) command(*std::exchange(host_, nullptr), H264OUT_STATISTICS_END);
  if (file_.is_open()) file_.close();
  // A failed open, write or close leaves its mark in the stream's state. A file that was never
  // opened is still good, so sessions kept by the host return true.
  return file_.good();
}

bool Multipass::begin(OptionRecords& options, const HostCallbacks& host, InternalSettings& settings) {
  if (std::exchange(in_use_, false)) statistics_.reset();  // of a session that could not start
  settings.Pass = kOnePass;
  settings.StatFile = {};
  settings.StatPass2Values = {};
  const bool planned = settings.RCMode != kConstantQp;  // constant quantisers need no statistics

  const uint32_t pass = options.masked(kPassBits);
  const void* unread = nullptr;
  ByteStream* stream = nullptr;
  const StatisticsRange* range = nullptr;
  // The value is not used, but its record must be stepped over, or the next option would get the
  // wrong one.
  options.take(H264OUT_INIT_RESERVED, unread);
  if (options.take(kStreamBit, stream)) {
    const bool known = pass == H264OUT_INIT_FIRST_PASS || pass == H264OUT_INIT_SECOND_PASS;
    if (planned && known && stream != nullptr) {
      if (stream->auxinfo == nullptr) {
        host.err_printf("H.264/AVC Error: The statistics stream lacks the function auxinfo.");
        return false;
      }
      statistics_.emplace(*stream, memory_);
      in_use_ = true;
    }
  } else if (pass == H264OUT_INIT_PASS_BY_FILE) {
    if (planned) statistics_.emplace(kStatisticsFile, memory_);
    in_use_ = planned;
  } else if (pass == H264OUT_INIT_STATISTICS_RANGE && options.take(pass, range)) {
    // A range needs the statistics that a second pass left in memory. Without them the session
    // goes on with kOnePass, as set above.
    if (!planned || range == nullptr || !statistics_) return true;
    in_use_ = true;
    settings.Pass = kSecondPass;
    // StatFile stays empty in this case, so end() has no file to remove.
    settings.StatPass2Values = {range->skipped_pictures, range->used_pictures};
    return true;
  }
  return !in_use_ || start_pass(pass, host, settings);
}

// Reads the statistics of an earlier pass, if there are any, and so decides which pass this is.
bool Multipass::start_pass(uint32_t pass, const HostCallbacks& host, InternalSettings& settings) {
  const bool by_file = pass == H264OUT_INIT_PASS_BY_FILE;
  if (by_file) std::copy(std::begin(kStatisticsFile), std::end(kStatisticsFile), settings.StatFile.begin());
  settings.Pass = kFirstPass;
  try {
    // A declared first pass never reads. With a file, its content decides: usable statistics make
    // this the second pass, anything else the first.
    if (pass != H264OUT_INIT_FIRST_PASS && statistics_->read()) settings.Pass = kSecondPass;
  } catch (const std::bad_alloc&) {
    host.err_printf("H.264/AVC Error: Memory for statistics input buffer can not be allocated.");
    statistics_.reset();
    in_use_ = false;
    return false;
  }
  if (statistics_->damaged())
    host.err_printf("H.264/AVC Error: The statistics of the first pass are damaged.");
  if (pass == H264OUT_INIT_SECOND_PASS && settings.Pass == kFirstPass)
    host.err_printf("H.264/AVC Error: No meta data found for multipass. Starting analyzer pass ...");
  else
    host.inf_printf(settings.Pass == kSecondPass ? "H.264/AVC: encoder pass ..."
                                                 : "H.264/AVC: analyzer pass ...");
  statistics_->start_writing();
  return true;
}

bool Multipass::end(const HostCallbacks& host, const InternalSettings& settings) {
  if (!std::exchange(in_use_, false)) return true;
  const bool stored = statistics_->end();
  if (!stored) host.err_printf("H.264/AVC Error: The statistics could not be stored.");
  // After a first pass the store holds the statistics, and the next session reads them from there.
  if (settings.Pass != kSecondPass) statistics_.reset();
  std::error_code ignored;
  if (settings.Pass == kSecondPass && settings.StatFile[0] != 0)
    std::filesystem::remove(settings.StatFile.data(), ignored);
  return stored;
}

}  // namespace h264out
