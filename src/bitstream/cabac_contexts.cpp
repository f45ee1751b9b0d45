/*
 * Builds the tables that map scan positions to context increments, and selects one by block kind
 * and size. The tables have static storage, so the pointer in a result stays valid.
 */
#include "bitstream/cabac_contexts.h"

#include <algorithm>
#include <array>

namespace h264out::cabac {
namespace {

template <size_t N, typename Inc>
constexpr std::array<MapContext, N> incs_of(Inc inc) {
  std::array<MapContext, N> incs = {};
  for (size_t i = 0; i < N; ++i) incs[i] = inc(i);
  return incs;
}

// Gives both flags the same context.
constexpr MapContext both(size_t inc) {
  return {static_cast<uint16_t>(inc), static_cast<uint16_t>(inc)};
}

constexpr auto kPositions = incs_of<15>(both);
// Positions 0 to 6 give 0, 0, 1, 1, 2, 2, 2. The eighth level needs no entry, as no flags are sent
// for the last position.
constexpr auto kChromaDc422 = incs_of<7>([](size_t i) { return both(std::min<size_t>(i / 2, 2)); });
constexpr auto kChromaDc444 = incs_of<15>([](size_t i) { return both(std::min<size_t>(i / 4, 2)); });

template <bool kField>
const auto kIncs8x8 = incs_of<63>([](size_t i) {
  return MapContext{h264::kSignificantInc8x8[kField][i], h264::kLastInc8x8[i]};
});

}  // namespace

MapContexts map_contexts(bool field, BlockKind kind, int size) {
  const MapContext first = {h264::kSignificantContexts[field][kind], h264::kLastContexts[field][kind]};
  if (kind == kLuma8x8) return {first, field ? kIncs8x8<true>.data() : kIncs8x8<false>.data()};
  // Chroma DC of size 4 has only positions 0 to 2, which are their own increments.
  if (kind != kChromaDcBlock || size == 4) return {first, kPositions.data()};
  return {first, size == 8 ? kChromaDc422.data() : kChromaDc444.data()};
}

}  // namespace h264out::cabac
