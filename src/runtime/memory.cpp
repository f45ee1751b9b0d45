/*
 * Builds strictly aligned blocks on top of the host's malloc, and finds the original address again
 * when they are freed.
 */
#include "runtime/memory.h"

#include <cstdint>

namespace h264out {
namespace {

constexpr size_t kMallocAlignment = 16;

// A block that is aligned more strictly than malloc's keeps the address that malloc returned right before its
// start.
void*& malloc_address(void* block) {
  return static_cast<void**>(block)[-1];
}

}  // namespace

void* HostMemory::do_allocate(size_t size, size_t alignment) {
  const size_t slack = alignment > kMallocAlignment ? alignment : 0;
  if (size > SIZE_MAX - slack) throw OutOfMemory();
  // At least one byte is requested, because malloc(0) may return null, which would pass for a lack
  // of memory.
  void* const raw = malloc_(std::max<size_t>(size + slack, 1));
  if (raw == nullptr) throw OutOfMemory();
  if (slack == 0) return raw;

  const size_t misalignment = reinterpret_cast<uintptr_t>(raw) % alignment;
  // An address 16 past a multiple of 64 moves up by 48, an aligned one by the full 64, so there is
  // always room for the saved pointer.
  void* const block = static_cast<char*>(raw) + (alignment - misalignment);
  malloc_address(block) = raw;
  return block;
}

void HostMemory::do_deallocate(void* block, size_t, size_t alignment) {
  free_(alignment > kMallocAlignment ? malloc_address(block) : block);
}

bool HostMemory::do_is_equal(const std::pmr::memory_resource& other) const noexcept {
  const auto* const host = dynamic_cast<const HostMemory*>(&other);
  return host != nullptr && host->malloc_ == malloc_ && host->free_ == free_;
}

}  // namespace h264out
