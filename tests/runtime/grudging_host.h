#pragma once

#include <atomic>
#include <cstdint>
#include <cstdlib>
#include <cstring>

// A host's malloc and free that give no more than they promise: blocks are full of garbage, and aligned to 16
// bytes but never to 32. They count, so that a test sees what was not given back.
class GrudgingHost {
 public:
  static void* malloc(size_t size) {
    auto* const raw = static_cast<char*>(std::malloc(size + kRoom));
    if (raw == nullptr) return nullptr;
    char* const block = raw + kRoom - (reinterpret_cast<uintptr_t>(raw) + kRoom) % 32 - 16;
    std::memcpy(block - sizeof(raw), &raw, sizeof(raw));
    std::memset(block, 0xA5, size);
    ++blocks_;
    ++calls_;
    return block;
  }

  static void free(void* block) {
    if (block == nullptr) return;
    void* raw;
    std::memcpy(&raw, static_cast<char*>(block) - sizeof(raw), sizeof(raw));
    std::free(raw);
    --blocks_;
  }

  static int blocks() { return blocks_; }  // not yet freed
  static int calls() { return calls_; }    // of malloc

 private:
  static constexpr size_t kRoom = 64;
  static inline std::atomic<int> blocks_ = 0, calls_ = 0;
};
