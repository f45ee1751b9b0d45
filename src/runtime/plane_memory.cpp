#include "runtime/plane_memory.h"

#include <sys/mman.h>

#include <algorithm>
#include <cstring>
#include <memory>

namespace h264out {
namespace {

constexpr size_t kHugePage = size_t{2} << 20;
constexpr size_t kLargePlane = kHugePage / 8;
constexpr size_t kSmallestBlock = 16 * kHugePage;
constexpr size_t kFewestPlanes = 4;  // in a block

}  // namespace

PlaneMemory::~PlaneMemory() {
  for (const std::span<std::byte> block : blocks_) memory_->deallocate(block.data(), block.size());
}

void* PlaneMemory::do_allocate(size_t size, size_t alignment) {
  if (size < kLargePlane) return memory_->allocate(size, alignment);
  while (!std::align(alignment, size, next_, left_)) {
    const size_t each = size + alignment;
    add_block(std::max(kSmallestBlock / each, kFewestPlanes) * each);
  }
  std::byte* const plane = static_cast<std::byte*>(next_);
  next_ = plane + size;
  left_ -= size;
  return plane;
}

void PlaneMemory::do_deallocate(void* plane, size_t size, size_t alignment) {
  if (size < kLargePlane) memory_->deallocate(plane, size, alignment);
}

void PlaneMemory::add_block(size_t size) {
  // The block holds whole huge pages, and room to align the first one. Memory that is never touched takes
  // only addresses.
  const size_t pages = (size + kHugePage - 1) / kHugePage * kHugePage;
  blocks_.reserve(blocks_.size() + 1);
  next_ = memory_->allocate(pages + kHugePage);
  left_ = pages + kHugePage;
  blocks_.emplace_back(static_cast<std::byte*>(next_), left_);
  std::align(kHugePage, pages, next_, left_);
  madvise(next_, pages, MADV_HUGEPAGE);  // a hint, which the system may refuse
  if (!pool_ || pool_->worker_count() == 0) return;
  ForkJoin touches(*pool_);
  for (size_t offset = 0; offset < pages; offset += kHugePage)
    touches.fork([page = static_cast<std::byte*>(next_) + offset] { std::memset(page, 0, kHugePage); });
  touches.join();
}

}  // namespace h264out
