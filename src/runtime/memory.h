#pragma once

#include <h264out/host_functions.h>

#include <algorithm>
#include <concepts>
#include <cstddef>
#include <cstdlib>
#include <limits>
#include <memory>
#include <memory_resource>
#include <new>
#include <type_traits>
#include <utility>
#include <vector>

namespace h264out {

// Every allocation throws this when the host has no memory left.
class OutOfMemory final : public std::bad_alloc {
 public:
  const char* what() const noexcept override { return "bad allocation"; }
};

// Gives containers and objects memory from the host's malloc and free. Any thread may use it at any time.
// Blocks are not cleared. The host's malloc need only align to 16 bytes; stricter alignments are made here.
//
// Copies are equal: what one of them has allocated, another may free.
class HostMemory final : public std::pmr::memory_resource {
 public:
  // `free` must accept what `malloc` returns.
  explicit HostMemory(HostMalloc malloc = std::malloc, HostFree free = std::free)
      : malloc_(malloc), free_(free) {}

 private:
  void* do_allocate(size_t size, size_t alignment) override;
  void do_deallocate(void* block, size_t size, size_t alignment) override;
  bool do_is_equal(const std::pmr::memory_resource& other) const noexcept override;

  HostMalloc malloc_;
  HostFree free_;
};

// Destroys an object and returns its block to the memory that it came from.
template <class T>
class Disposer {
 public:
  Disposer() = default;
  // The object must be a T itself, not of a derived type: the block's size is that of T.
  explicit Disposer(std::pmr::memory_resource* memory)
      : memory_(memory), size_(sizeof(T)), alignment_(alignof(T)) {}

  template <std::derived_from<T> Derived>
  requires(!std::same_as<Derived, T>) Disposer(const Disposer<Derived>& other)
      : memory_(other.memory_), size_(other.size_), alignment_(other.alignment_) {
    static_assert(std::has_virtual_destructor_v<T>);
  }

  void operator()(T* object) const {
    void* block = object;
    if constexpr (std::is_polymorphic_v<T>) block = dynamic_cast<void*>(object);
    std::destroy_at(object);
    memory_->deallocate(block, size_, alignment_);
  }

 private:
  template <class>
  friend class Disposer;

  std::pmr::memory_resource* memory_ = nullptr;
  size_t size_ = 0;
  size_t alignment_ = 0;
};

// The owner of one object in an encoder's memory. An Owned<Derived> moves into an Owned<Base>.
template <class T>
using Owned = std::unique_ptr<T, Disposer<T>>;

// Makes an object in `memory`. Throws OutOfMemory, and whatever the constructor throws. If T names a
// polymorphic allocator as its allocator_type, its constructor gets `memory` as its last argument.
template <class T, class... Arguments>
Owned<T> make_owned(std::pmr::memory_resource* memory, Arguments&&... arguments) {
  std::pmr::polymorphic_allocator<> allocator(memory);
  return Owned<T>(allocator.new_object<T>(std::forward<Arguments>(arguments)...), Disposer<T>(memory));
}

// An allocator that begins every array where a cache line begins.
template <class T>
class AlignedAllocator {
 public:
  using value_type = T;
  using propagate_on_container_move_assignment = std::true_type;
  using propagate_on_container_swap = std::true_type;

  AlignedAllocator(std::pmr::memory_resource* memory) : memory_(memory) {}
  template <class U>
  AlignedAllocator(const AlignedAllocator<U>& other) : memory_(other.memory()) {}

  T* allocate(size_t count) {
    if (count > std::numeric_limits<size_t>::max() / sizeof(T)) throw OutOfMemory();
    return static_cast<T*>(memory_->allocate(count * sizeof(T), kAlignment));
  }
  void deallocate(T* block, size_t count) { memory_->deallocate(block, count * sizeof(T), kAlignment); }

  std::pmr::memory_resource* memory() const { return memory_; }
  template <class U>
  bool operator==(const AlignedAllocator<U>& other) const {
    return *memory_ == *other.memory();
  }

 private:
  static constexpr size_t kAlignment = std::max<size_t>(64, alignof(T));

  std::pmr::memory_resource* memory_;
};

// An array that kernels read, such as a plane: AlignedVector<uint8_t> plane(size, memory). Elements start as
// T{}, so numbers start as 0.
template <class T>
using AlignedVector = std::vector<T, AlignedAllocator<T>>;

// Leaves new elements without a value. Memory that is reserved for the worst case then costs nothing until it
// is written.
template <class T>
class UnsetAllocator : public AlignedAllocator<T> {
 public:
  template <class U>
  struct rebind {
    using other = UnsetAllocator<U>;
  };
  using AlignedAllocator<T>::AlignedAllocator;

  template <class U>
  void construct(U* element) {
    ::new (static_cast<void*>(element)) U;
  }
};

template <class T>
using UnsetVector = std::vector<T, UnsetAllocator<T>>;

}  // namespace h264out
