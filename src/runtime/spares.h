#pragma once

#include <memory_resource>
#include <mutex>
#include <utility>
#include <vector>

#include "runtime/memory.h"

namespace h264out {

// Objects that tasks borrow, one each, because they are costly to make. They are kept for later tasks, so
// there are as many as were ever needed at once. Any thread may use it at any time.
template <class T>
class Spares {
 public:
  explicit Spares(std::pmr::memory_resource* memory) : spares_(memory) {}

  // Returns a spare object, or what `make` returns if there is none.
  template <class Make>
  Owned<T> take(const Make& make) {
    {
      const std::lock_guard lock(mutex_);
      if (!spares_.empty()) {
        Owned<T> object = std::move(spares_.back());
        spares_.pop_back();
        return object;
      }
    }
    return make();
  }

  void put_back(Owned<T> object) {
    const std::lock_guard lock(mutex_);
    spares_.push_back(std::move(object));
  }

 private:
  std::mutex mutex_;
  std::pmr::vector<Owned<T>> spares_;
};

}  // namespace h264out
