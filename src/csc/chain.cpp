/*
 * Converts pictures row by row through a chain of stages, working backwards from the rows that are
 * wanted. Chain turns a plan into nodes, each with a stage and a ring of its latest rows, and
 * finds the ring lengths in a dry run. A Stripe then makes a range of destination rows: it asks
 * for each result row, and a stage first asks for its own inputs in the same way. Stripes only
 * read the Chain, which must outlive them, and keep rows and scratch data in memory of their own.
 */
#include "csc/chain.h"

#include <algorithm>

namespace h264out {
namespace {

// Rounds up to a multiple of 64: 100 becomes 128, and 128 stays. All ring offsets, and that of the
// scratch memory behind the rings, are multiples of 64 because of this.
constexpr size_t round_up_64(size_t size) {
  return (size + 63) & ~size_t{63};
}

// Goes through a conversion without computing any samples, to find out how long each stage's rows are needed.
class RingMeasure {
 public:
  // -1 means that no row has been made yet, so that row 0 counts as new.
  RingMeasure(std::pmr::vector<Chain::Node>& nodes, std::pmr::memory_resource* memory)
      : nodes_(nodes), newest_(nodes.size(), -1, memory) {}

  void ask(const RowRef& wanted) {
    if (wanted.plane.stage == PlaneRef::kSource) return;
    int32_t& newest = newest_[wanted.plane.stage];
    if (wanted.row > newest) {
      RowRef inputs[Stage::kMostInputs];
      const int32_t count = nodes_[wanted.plane.stage].stage->inputs(wanted.row, inputs);
      // If a stage needs rows 4, 5 and 6 of another, this round moves that one's newest row on to
      // 6, one row at a time. Only when row 4 is asked for again does it show that 6 - 4 + 1 = 3
      // rows must be kept.
      std::for_each_n(inputs, count, [&](const RowRef& input) { ask(input); });
      // The second round finds out how long the rings must be for all inputs to exist at once.
      std::for_each_n(inputs, count, [&](const RowRef& input) { ask(input); });
      newest = wanted.row;
    }
    int32_t& rows = nodes_[wanted.plane.stage].ring_rows;
    rows = std::max(rows, newest - wanted.row + 1);
  }

 private:
  std::pmr::vector<Chain::Node>& nodes_;
  std::pmr::vector<int32_t> newest_;
};

}  // namespace

Chain::Chain(const Plan& plan, const CscFrame& source, const CscFrame& destination, StageMaker& maker,
             std::pmr::memory_resource* memory)
    : nodes_(memory), only_copies_(plan.empty()) {
  // What each plane of the picture is made of so far.
  std::array<PlaneRef, kPlanes> planes;
  for (uint8_t plane = 0; plane < kPlanes; plane++) planes[plane] = {PlaneRef::kSource, plane};
  const auto add = [&](Owned<Stage> stage, const PictureState& picture, PlaneSpan made) {
    Node node;
    // One scratch area of the largest size is enough for all stages, because Stripe::make() has
    // all inputs ready before it calls make_row().
    scratch_size_ = std::max(scratch_size_, stage->scratch_size());
    node.stage = std::move(stage);
    for (uint32_t plane = made.first; plane < made.end; plane++) {
      // The node is not in the list yet, so nodes_.size() is the index it will get. Planes that
      // the stage does not make keep their earlier maker, and later stages read them from there.
      planes[plane] = {static_cast<int16_t>(nodes_.size()), node.plane_count};
      node.row_size[node.plane_count++] = round_up_64(picture.row_bytes(plane));
    }
    nodes_.push_back(std::move(node));
  };

  for (const PlannedStage& planned : plan) {
    const PlaneSpan read = planes_of(planned, planned.before);
    // The stage is made before `add` changes `planes`, so it reads what earlier stages left.
    add(maker.make(planned, std::span(planes).subspan(read.first, read.end - read.first)), planned.after,
        planes_of(planned, planned.after));
  }
  const uint32_t plane_count = csc_format_info(destination.format).planes();
  for (uint32_t plane = 0; plane < plane_count; plane++) {
    // No stage has touched this plane. A copy gives it a node like the others, so every
    // destination plane has a stage that writes it. With an empty plan all nodes are such copies,
    // which Stripe::copy_planes() relies on.
    if (planes[plane].stage == PlaneRef::kSource) {
      const PictureState picture = state_of(source);
      add(maker.make_copy(picture, planes[plane]), picture, {plane, plane + 1});
    }
    nodes_[planes[plane].stage].destination[planes[plane].plane] = static_cast<int8_t>(plane);
  }
  // lay_out_rings() starts from results_, so they have to be set first.
  results_ = planes;
  lay_out_rings(destination, memory);
}

void Chain::lay_out_rings(const CscFrame& destination, std::pmr::memory_resource* memory) {
  RingMeasure measure(nodes_, memory);
  // Stripe::run() goes through its rows with the same function, so the rings are measured for the
  // order in which they are used.
  for_each_row(destination, 0, static_cast<int32_t>(destination.height), [&](uint32_t plane, int32_t row) {
    measure.ask({results_[plane], row});
  });
  for (Node& node : nodes_) {
    // A row needs one slot however many planes the node has, because make() makes it in all of
    // them at once.
    node.first_slot = slot_count_;
    slot_count_ += node.ring_rows;
    for (uint32_t i = 0; i < node.plane_count; i++) {
      node.offset[i] = ring_size_;
      ring_size_ += node.row_size[i] * node.ring_rows;
    }
  }
}

// The memory holds all rings and, behind them, the scratch area. `held_` has the number of the row
// in each slot.
Stripe::Stripe(const Chain& chain, int32_t first_row, int32_t end_row, std::pmr::memory_resource* memory)
    : chain_(chain),
      first_row_(first_row),
      end_row_(end_row),
      memory_(chain.ring_size() + chain.scratch_size(), memory),
      held_(chain.slot_count(), memory) {}

void Stripe::run(const CscKernels& kernels, const CscFrame& destination, const CscFrame& source) {
  kernels_ = &kernels;
  destination_ = &destination;
  source_ = &source;
  if (chain_.only_copies()) return copy_planes();
  // Row numbers repeat in every picture, so without this, rows of the picture before would be
  // taken for new ones.
  std::ranges::fill(held_, kNothing);
  for_each_row(destination, first_row_, end_row_, [&](uint32_t plane, int32_t row) {
    ask({chain_.result(plane), row});
  });
}

// Copies plane by plane: one stream of reads and writes is faster than several in turn.
void Stripe::copy_planes() {
  const CscFormatInfo& info = csc_format_info(destination_->format);
  for (uint32_t plane = 0; plane < info.planes(); plane++) {
    const Stage& copy = *chain_.nodes()[chain_.result(plane).stage].stage;
    // Both borders are converted to rows of the plane in the same way, so the end of one stripe is
    // the start of the next.
    const auto end = static_cast<int32_t>(info.plane_rows(plane, end_row_));
    for (auto row = static_cast<int32_t>(info.plane_rows(plane, first_row_)); row < end; row++) {
      const uint8_t* from[Stage::kMostInputs] = {source_->plane[plane] +
                                                 ptrdiff_t{row} * source_->line_size[plane]};
      uint8_t* to[kPlanes] = {destination_->plane[plane] + ptrdiff_t{row} * destination_->line_size[plane]};
      // Copies get no scratch memory, so a stage from make_copy() must do without it.
      copy.make_row(*kernels_, row, to, from, nullptr);
    }
  }
}

// Returns the row, and makes it first if it is not in its ring.
const uint8_t* Stripe::ask(const RowRef& wanted) {
  const auto [stage, plane] = wanted.plane;
  if (stage == PlaneRef::kSource) {
    return source_->plane[plane] + ptrdiff_t{wanted.row} * source_->line_size[plane];
  }
  const Chain::Node& node = chain_.nodes()[stage];
  // Row 7 of a ring of 3 rows has slot 1 and replaces row 4, which had the same slot.
  int32_t& held = held_[node.first_slot + wanted.row % node.ring_rows];
  if (held != wanted.row) {
    make(node, wanted.row);
    held = wanted.row;
  }
  return ring_row(node, plane, wanted.row);
}

void Stripe::make(const Chain::Node& node, int32_t row) {
  RowRef inputs[Stage::kMostInputs];
  const uint8_t* from[Stage::kMostInputs] = {};
  const int32_t count = node.stage->inputs(row, inputs);
  // All inputs must exist together when make_row() runs. The rings were measured for that, so
  // making one input does not overwrite another.
  std::transform(inputs, inputs + count, from, [&](const RowRef& input) { return ask(input); });
  uint8_t* to[kPlanes] = {};
  for (uint32_t i = 0; i < node.plane_count; i++) to[i] = target_row(node, i, row);
  node.stage->make_row(*kernels_, row, to, from, memory_.data() + chain_.ring_size());
}

uint8_t* Stripe::ring_row(const Chain::Node& node, uint32_t plane, int32_t row) {
  return memory_.data() + node.offset[plane] + node.row_size[plane] * (row % node.ring_rows);
}

// Where a row is made: in the destination if it ends there and belongs to this stripe, else in its ring.
uint8_t* Stripe::target_row(const Chain::Node& node, uint32_t plane, int32_t row) {
  const int8_t end = node.destination[plane];
  if (end < 0) return ring_row(node, plane, row);
  const int32_t row_distance = end == 0 ? 1 : csc_format_info(destination_->format).chroma_v;
  const int32_t picture_row = row * row_distance;
  // A stage may need rows beyond the stripe's borders as inputs. These go to the ring, since the
  // stripe may only write its own part of the destination. With a chroma_v of 2, chroma row 8
  // counts as picture row 16.
  if (picture_row < first_row_ || picture_row >= end_row_) return ring_row(node, plane, row);
  return destination_->plane[end] + ptrdiff_t{row} * destination_->line_size[end];
}

}  // namespace h264out
