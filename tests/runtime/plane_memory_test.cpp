#include "runtime/plane_memory.h"

#include <gtest/gtest.h>

#include <cstdint>

#include "runtime/memory.h"

namespace h264out {
namespace {

int blocks_out = 0;

// There are small planes, and more large ones than fit into one block.
TEST(PlaneMemory, KeepsPlanesApartAndGivesAllBack) {
  HostMemory host([](size_t size) { return ++blocks_out, std::malloc(size); },
                  [](void* block) { --blocks_out, std::free(block); });
  {
    SharedThreadPool pool(2, std::pmr::get_default_resource());
    PlaneMemory memory(&host, &pool);
    std::vector<AlignedVector<uint8_t>> planes;
    for (const size_t size : {100, 3'000'001, 300'001, 9'000'001, 9'000'001, 9'000'001, 5000, 9'000'001})
      planes.emplace_back(size, static_cast<uint8_t>(planes.size()), &memory);
    for (size_t i = 0; i < planes.size(); ++i) {
      EXPECT_EQ(reinterpret_cast<uintptr_t>(planes[i].data()) % 64, 0u);
      EXPECT_EQ(planes[i].front(), i);
      EXPECT_EQ(planes[i].back(), i);
    }
    EXPECT_EQ(blocks_out, 5);  // two small planes, two blocks, and their list
  }
  EXPECT_EQ(blocks_out, 0);
}

}  // namespace
}  // namespace h264out
