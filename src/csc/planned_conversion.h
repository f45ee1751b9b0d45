#pragma once

#include <memory_resource>
#include <optional>
#include <vector>

#include "csc/chain.h"
#include "runtime/thread_pool.h"

namespace h264out {

// A conversion that is planned once and can then be run for any frames that differ in nothing but the
// addresses of their planes. Frames are valid and their colours complete.
class PlannedConversion {
 public:
  explicit PlannedConversion(std::pmr::memory_resource* memory) : memory_(memory), stripes_(memory) {}
  PlannedConversion(const PlannedConversion&) = delete;
  PlannedConversion& operator=(const PlannedConversion&) = delete;

  // Plans for as many threads as there are stripes. The tables that the conversion uses must not be filled
  // anew before its last run. Throws std::bad_alloc. After a failure there is no plan.
  CscResult plan(const CscFrame& destination, const CscFrame& source, const CscOptions& options,
                 int32_t stripes, XyzTables& tables);
  void forget();

  // The calling thread takes the first stripe. `pool` runs the others, and may be null if there are none.
  void run(const CscKernels& kernels, const CscFrame& destination, const CscFrame& source,
           SharedThreadPool* pool);

 private:
  std::pmr::memory_resource* memory_;
  std::optional<Chain> chain_;
  std::pmr::vector<Stripe> stripes_;
};

}  // namespace h264out
