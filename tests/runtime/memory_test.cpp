/*
 * Checks HostMemory and what is built on it, AlignedVector and make_owned(), against a host
 * allocator that counts its blocks. The fixture compares that count with zero after each test, so
 * a test only has to let its objects go out of scope to check for leaks. Failures are provoked
 * both in the allocator and in a constructor.
 */
#include "runtime/memory.h"

#include <gtest/gtest.h>

#include <cstring>
#include <stdexcept>

#include "runtime/grudging_host.h"

namespace h264out {
namespace {

class MemoryTest : public testing::Test {
 protected:
  void TearDown() override { EXPECT_EQ(GrudgingHost::blocks(), 0); }

  HostMemory memory_{GrudgingHost::malloc, GrudgingHost::free};
};

bool aligned(const void* block, size_t alignment) {
  return reinterpret_cast<uintptr_t>(block) % alignment == 0;
}

TEST_F(MemoryTest, MeetsEveryAlignment) {
  for (const size_t alignment : {1, 16, 32, 64, 4096}) {
    for (const size_t size : {0, 1, 1000}) {
      void* const block = memory_.allocate(size, alignment);
      EXPECT_TRUE(aligned(block, alignment)) << alignment;
      std::memset(block, 0, size);
      memory_.deallocate(block, size, alignment);
    }
  }
}

TEST_F(MemoryTest, SaysWhenThereIsNone) {
  HostMemory empty([](size_t) -> void* { return nullptr; }, GrudgingHost::free);
  try {
    AlignedVector<int> numbers(10, &empty);
    FAIL();
  } catch (const std::bad_alloc& error) {
    EXPECT_STREQ(error.what(), "bad allocation");
  }
  // With 64 bytes of alignment added, this size would wrap around to a small number, and a far too
  // small block would look like a success.
  EXPECT_THROW((void)memory_.allocate(SIZE_MAX - 8, 64), OutOfMemory);
}

struct Label {
  virtual ~Label() = default;
  char text[24];
};
struct Shape {
  virtual ~Shape() = default;
};
// Shape is the second base, so a Shape pointer doesn't point to the start of the block. Freeing
// has to use the address of the whole object.
struct alignas(64) Circle : Label, Shape {
  explicit Circle(bool* gone) : gone_(gone) {
    if (gone == nullptr) throw std::invalid_argument("gone");
  }
  ~Circle() override { *gone_ = true; }
  bool* gone_;
};

TEST_F(MemoryTest, OwnsAnObjectThroughAnyOfItsBases) {
  bool gone = false;
  {
    const Owned<Shape> shape = make_owned<Circle>(&memory_, &gone);
    // dynamic_cast to void* yields the address of the complete object, which is the one that has
    // to be aligned.
    EXPECT_TRUE(aligned(dynamic_cast<void*>(shape.get()), 64));
  }
  EXPECT_TRUE(gone);
}

TEST_F(MemoryTest, ReturnsTheBlockOfAnObjectThatFailsToStart) {
  EXPECT_THROW(make_owned<Circle>(&memory_, nullptr), std::invalid_argument);
}

TEST_F(MemoryTest, AlignedVectorsStartClearedAndMoveWithTheirMemory) {
  AlignedVector<uint16_t> plane(1000, &memory_);
  EXPECT_TRUE(aligned(plane.data(), 64));
  EXPECT_EQ(plane, AlignedVector<uint16_t>(1000, 0, &memory_));

  HostMemory elsewhere;
  AlignedVector<uint16_t> other(1, &elsewhere);
  const uint16_t* const samples = plane.data();
  // The two vectors use different memories. The samples can only stay at their address if the
  // memory moves along with them; otherwise they would be copied one by one.
  other = std::move(plane);
  EXPECT_EQ(other.data(), samples);
}

}  // namespace
}  // namespace h264out
