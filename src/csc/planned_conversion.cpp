/*
 * Plans a conversion as one chain of stages shared by horizontal stripes of the destination, which
 * are then run in parallel, so a plan must have succeeded before the first run.
 */
#include "csc/planned_conversion.h"

namespace h264out {

CscResult PlannedConversion::plan(const CscFrame& destination, const CscFrame& source,
                                  const CscOptions& options, int32_t stripes, XyzTables& tables) {
  forget();
  Plan plan(memory_);
  const CscResult result = plan_stages(plan, destination, source, options);
  if (result != CscResult::kOk) return result;
  StageMaker maker(source, destination, options, tables, memory_);
  chain_.emplace(plan, source, destination, maker, memory_);
  const auto height = static_cast<int32_t>(destination.height);
  // Rounds down to a whole row cycle and leaves the rest to the last stripe: 1080 rows in 7
  // stripes give 1080 / 7 = 154, cut to 152, so six stripes have 152 rows and the last has 168.
  const int32_t rows = stripes == 1 ? height : height / stripes / kRowCycle * kRowCycle;
  stripes_.reserve(stripes);
  for (int32_t i = 0; i < stripes; i++) {
    stripes_.emplace_back(*chain_, i * rows, i + 1 == stripes ? height : (i + 1) * rows, memory_);
  }
  return CscResult::kOk;
}

void PlannedConversion::forget() {
  stripes_.clear();
  chain_.reset();
}

void PlannedConversion::run(const CscKernels& kernels, const CscFrame& destination, const CscFrame& source,
                            SharedThreadPool* pool) {
  const auto run_stripe = [&](Stripe& stripe) { stripe.run(kernels, destination, source); };
  if (stripes_.size() == 1) return run_stripe(stripes_[0]);
  ForkJoin group(*pool);
  for (size_t i = 1; i < stripes_.size(); i++)
    group.fork([&run_stripe, &stripe = stripes_[i]] { run_stripe(stripe); });
  run_stripe(stripes_[0]);
  group.join();
}

}  // namespace h264out
