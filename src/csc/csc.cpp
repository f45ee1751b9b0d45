/*
 * Runs conversions through a context that remembers its last plan. convert_frame() checks the
 * arguments and turns exceptions into a result; CscContext::convert() brings both frames into the
 * form that is planned, plans again only if that form or the options changed, and runs the plan
 * with the kernels and the pool for this call.
 */
#include <algorithm>
#include <exception>
#include <new>

#include "csc/colour.h"
#include "csc/frame_checks.h"
#include "csc/margins.h"
#include "csc/planned_conversion.h"
#include "runtime/cpu.h"
#include "runtime/memory.h"
#include "runtime/thread_pool.h"

namespace h264out {
namespace {

constexpr int32_t kMostThreads = 128;

// Compares all but the plane pointers, so new buffers with the same layout keep the plan, while
// another line size does not.
bool looks_like(const CscFrame& a, const CscFrame& b) {
  CscFrame moved = a;
  moved.plane = b.plane;
  return moved == b;
}

// The best processor level that the options allow.
CpuLevel kernel_level(uint32_t option_bits) {
  // Each bit can only lower the level, so a processor below the limit keeps its own. Excluding
  // SSE4.1 also excludes everything above it.
  CpuLevel level = cpu_level(0);
  if ((option_bits & kCscOptionNoAvx2) != 0) level = std::min(level, CpuLevel::avx);
  if ((option_bits & kCscOptionNoSse41) != 0) level = std::min(level, CpuLevel::ssse3);
  if ((option_bits & kCscOptionNoSse2) != 0) level = CpuLevel::plain;
  return level;
}

int32_t thread_count(const CscOptions& options, int32_t processors, uint32_t height) {
  if ((options.option_bits & kCscOptionSingleThread) != 0) return 1;
  const int32_t wanted = options.threads > 0 ? options.threads : processors;
  // The inner maximum keeps the upper bound at 1 or more, as std::clamp needs, so a picture with
  // fewer than kRowCycle rows gets one thread.
  return std::clamp(wanted, 1, std::min(kMostThreads, std::max(1, static_cast<int32_t>(height) / kRowCycle)));
}

// Turns the description of a frame upside down.
CscFrame flipped(const CscFrame& frame) {
  const CscFormatInfo& info = csc_format_info(frame.format);
  CscFrame result = frame;
  for (uint32_t plane = 0; plane < info.planes(); plane++) {
    // Moves to the last row and walks back: with 480 rows of 640 bytes the start moves by 479 *
    // 640 = 306560 bytes and the line size becomes -640.
    result.plane[plane] += ptrdiff_t{info.plane_rows(plane, frame.height) - 1} * frame.line_size[plane];
    result.line_size[plane] = -frame.line_size[plane];
  }
  return result;
}

// The source, widened by the pixels beside it that may be read.
CscFrame widened(const CscFrame& frame) {
  const CscFormatInfo& info = csc_format_info(frame.format);
  CscFrame result = frame;
  // Only the width grows; the height and the extra_* fields stay as they were.
  result.width += frame.extra_left + frame.extra_right;
  for (uint32_t plane = 0; plane < info.planes(); plane++) {
    result.plane[plane] -= info.row_bytes(plane, frame.extra_left);
  }
  return result;
}

}  // namespace

struct CscContext {
  explicit CscContext(std::pmr::memory_resource* resource)
      : memory(resource), tables(resource), conversion(resource) {}

  CscResult convert(CscFrame destination, CscFrame source, const CscOptions& options);
  SharedThreadPool* pool_for(const CscOptions& options, int32_t threads);

  std::pmr::memory_resource* const memory;
  const int32_t processors = processor_count();
  XyzTables tables;
  PlannedConversion conversion;
  // The frames and options for which `conversion` was planned.
  bool planned = false;
  // Both frames are kept as convert() has changed them, with complete colours, margins, flip and
  // widening applied, and are compared in that form.
  CscFrame destination;
  CscFrame source;
  CscOptions options;
  Owned<SharedThreadPool> own_pool;
};

CscResult CscContext::convert(CscFrame to, CscFrame from, const CscOptions& wanted) {
  to.colour = complete_colour(to.colour);
  from.colour = complete_colour(from.colour);
  from = widened(from);
  // Margins are applied before the flip, so margin_top refers to the top of the frame as the
  // caller describes it.
  to = apply_margins(to, wanted, tables, memory);
  if (wanted.flip) to = flipped(to);
  const int32_t threads = thread_count(wanted, processors, to.height);
  if (!planned || !looks_like(to, destination) || !looks_like(from, source) || wanted != options) {
    // Cleared first, so that a plan that fails or throws is not taken for a usable one by the next
    // call. The thread count needs no comparison of its own: it follows from the options, the
    // height and the fixed number of processors.
    planned = false;
    const CscResult result = conversion.plan(to, from, wanted, threads, tables);
    if (result != CscResult::kOk) return result;
    destination = to;
    source = from;
    options = wanted;
    planned = true;
  }
  // Takes the frames of this call, not the stored ones, whose planes may be out of date.
  conversion.run(csc_kernels(kernel_level(wanted.option_bits)), to, from, pool_for(wanted, threads));
  return CscResult::kOk;
}

// The caller's pool, or one of the context's own, which is kept while it has the right size.
SharedThreadPool* CscContext::pool_for(const CscOptions& wanted, int32_t threads) {
  if (wanted.pool != nullptr || threads == 1) {
    // A caller's pool makes the context's own needless. With one thread and no caller's pool the
    // result is null, and an existing pool is kept for later.
    if (wanted.pool != nullptr) own_pool.reset();
    return wanted.pool;
  }
  // One worker fewer than threads, as the pool runs all stripes but the first. The old pool goes
  // before the new one is made, so if that throws, none is left and the next call tries again.
  if (own_pool == nullptr || own_pool->worker_count() != threads - 1) {
    own_pool.reset();
    own_pool = make_owned<SharedThreadPool>(memory, threads - 1, memory);
  }
  return own_pool.get();
}

void CscDestroy::operator()(CscContext* context) const noexcept {
  Disposer<CscContext>(context->memory)(context);
}

CscContextPtr make_csc_context(std::pmr::memory_resource* memory) try {
  return CscContextPtr(make_owned<CscContext>(memory, memory).release());
} catch (const std::bad_alloc&) {
  return nullptr;
}

CscResult convert_frame(CscContext& context, const CscFrame& destination, const CscFrame& source,
                        const CscOptions& options) try {
  if (!frames_are_valid(destination, source, options)) return CscResult::kInvalid;
  return context.convert(destination, source, options);
} catch (const std::exception&) {  // no memory, or no threads
  return CscResult::kNoMemory;
}

}  // namespace h264out
