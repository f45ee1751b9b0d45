/*
 * Gives tests a byte stream that records what an encoder delivers, and helpers to search it. The
 * encoder requests a chunk, fills it and confirms a size, whereupon that many bytes are appended
 * to the recording; messages are copied alongside with their ids. Tests read the messages back as
 * typed records, and the sizes in the timing messages cut the bytes into access units.
 */
#pragma once

#include <h264out/byte_stream.h>
#include <h264out/messages.h>

#include <algorithm>
#include <cstring>
#include <iterator>
#include <vector>

// Returns where the pattern begins, or the end of the bytes. clang 14 does not compile std::ranges::search.
template <class Bytes, class Pattern>
auto find_bytes(Bytes& bytes, const Pattern& pattern) {
  return std::search(std::begin(bytes), std::end(bytes), std::begin(pattern), std::end(pattern));
}
template <class Bytes, class Pattern>
bool contains_bytes(const Bytes& bytes, const Pattern& pattern) {
  return find_bytes(bytes, pattern) != std::end(bytes);
}

// A host's stream that keeps what it gets.
struct RecordingStream : ByteStream {
  struct Message {
    uint32_t id;
    std::vector<uint8_t> data;
  };

  explicit RecordingStream(uint32_t chunk = 4096) : ByteStream{}, area(chunk) {
    chunk_size = [](ByteStream* s) { return static_cast<uint32_t>(self(s).area.size()); };
    request = [](ByteStream* s, uint32_t) -> void* {
      // Hands out the same buffer for each request, which is why confirm copies the bytes out.
      // With requests_left at 2, two requests succeed and the third gets null.
      return self(s).requests_left-- > 0 ? self(s).area.data() : nullptr;
    };
    confirm = [](ByteStream* s, uint32_t size) {
      self(s).confirmed.push_back(size);
      self(s).bytes.insert(self(s).bytes.end(), self(s).area.begin(), self(s).area.begin() + size);
    };
    auxinfo = [](ByteStream* s, uint64_t, uint32_t id, void* data, uint32_t size) {
      const auto* const begin = static_cast<const uint8_t*>(data);
      self(s).messages.push_back({id, {begin, begin + size}});
      return 0;
    };
  }

  template <class Record>
  std::vector<Record> all(uint32_t id) const {
    std::vector<Record> records;
    // A message with this id must hold at least sizeof(Record) bytes. Copying avoids any demand on
    // the alignment of the stored data.
    for (const Message& message : messages)
      if (message.id == id) std::memcpy(&records.emplace_back(), message.data.data(), sizeof(Record));
    return records;
  }

  template <class Record>
  Record last(uint32_t id) const {
    const std::vector<Record> records = all<Record>(id);
    return records.empty() ? Record{} : records.back();
  }

  // The bytes, cut as the messages say.
  std::vector<std::vector<uint8_t>> access_units() const {
    std::vector<std::vector<uint8_t>> units;
    auto next = bytes.begin();
    // Relies on timing messages arriving in stream order: sizes 700 and 300 give bytes 0 to 699
    // and 700 to 999.
    for (const TimingMessage& timing : all<TimingMessage>(H264OUT_MESSAGE_TIMING)) {
      units.emplace_back(next, next + timing.size);
      next += timing.size;
    }
    return units;
  }

  std::vector<uint8_t> area;
  int requests_left = 1 << 30;
  std::vector<uint32_t> confirmed;
  std::vector<uint8_t> bytes;
  std::vector<Message> messages;

 private:
  static RecordingStream& self(ByteStream* stream) { return *static_cast<RecordingStream*>(stream); }
};
