/*
 * Serves as an encoder's statistics stream: auxinfo hands each command to command(). In pass 1 the
 * pictures' statistics go to an output file, which keep() then keeps. In pass 2 the file is loaded
 * whole beforehand and served from memory, while the new statistics are only counted.
 */
#include "statistics_file.h"

#include <h264out/session.h>

#include <algorithm>
#include <fstream>
#include <iterator>

#include "failure.h"

StatisticsFile::StatisticsFile(const std::string& name, int32_t pass) : ByteStream{} {
  auxinfo = [](ByteStream* stream, uint64_t, uint32_t id, void* data, uint32_t size) {
    return static_cast<StatisticsFile*>(stream)->command(id, data, size);
  };
  if (pass == 1) {
    written_.emplace(name);
    return;
  }
  std::ifstream file(name, std::ios::binary);
  stored_.assign(std::istreambuf_iterator<char>(file), {});
  if (stored_.empty()) throw Failure("there are no statistics in " + name + ": run --pass 1 first");
}

int32_t StatisticsFile::command(uint32_t id, void* data, uint32_t size) {
  switch (id) {
    case H264OUT_STATISTICS_QUERY:
      // The constructor throws if a later pass finds nothing stored, so an empty buffer here means
      // pass 1.
      return stored_.empty() ? 1 : 0;
    case H264OUT_STATISTICS_SIZE:
      *static_cast<uint32_t*>(data) = static_cast<uint32_t>(stored_.size());
      return 0;
    case H264OUT_STATISTICS_READ:
      // The smaller size bounds the copy: with 100 bytes stored and 64 asked for, 64 are copied.
      std::copy_n(stored_.begin(), std::min<size_t>(size, stored_.size()), static_cast<char*>(data));
      return 0;
    case H264OUT_STATISTICS_PICTURE:
      given_ += size;
      if (written_) written_->write(data, size);
      return 0;
    default:
      return 0;
  }
}

void StatisticsFile::keep() {
  if (written_) written_->keep();
}
