#pragma once

#include <cstddef>
#include <memory_resource>
#include <span>
#include <vector>

#include "runtime/thread_pool.h"

namespace h264out {

// Memory for planes that live as long as their owner. The first access to a page costs far more than filling
// it, so large planes are cut from blocks that the system may map with huge pages. They are freed together
// with the blocks, at the end. Small planes come directly from `memory`. Only one thread may use it at a
// time.
class PlaneMemory final : public std::pmr::memory_resource {
 public:
  // With a pool, its workers share the first accesses to each block.
  explicit PlaneMemory(std::pmr::memory_resource* memory, SharedThreadPool* pool = nullptr)
      : memory_(memory), pool_(pool), blocks_(memory) {}
  PlaneMemory(const PlaneMemory&) = delete;
  PlaneMemory& operator=(const PlaneMemory&) = delete;
  ~PlaneMemory() override;

 private:
  void* do_allocate(size_t size, size_t alignment) override;
  void do_deallocate(void* plane, size_t size, size_t alignment) override;
  bool do_is_equal(const std::pmr::memory_resource& other) const noexcept override { return this == &other; }

  void add_block(size_t size);

  std::pmr::memory_resource* const memory_;
  SharedThreadPool* const pool_;
  std::pmr::vector<std::span<std::byte>> blocks_;
  void* next_ = nullptr;  // in the last block
  size_t left_ = 0;
};

}  // namespace h264out
