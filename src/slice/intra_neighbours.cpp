#include "slice/intra_neighbours.h"

#include "slice/mb_setup.h"

namespace h264out {
namespace {

// With constrained intra prediction, only intra macroblocks may be predicted from.
template <class Pixel>
bool usable(const SliceMbContext<Pixel>& mb, int32_t address) {
  if (address < 0) return false;
  return !mb.picture->pps->constrained_intra_pred_flag ||
         (mb.records.info[static_cast<size_t>(address)].flags & kMbIntra) != 0;
}

}  // namespace

template <class Pixel>
IntraAvailability intra_availability(const SliceMbContext<Pixel>& mb) {
  const auto at = [&](int x, int y) { return usable(mb, locate(mb, x, y).address); };
  IntraAvailability available;
  if (at(0, -1)) available.parts |= kEdgeTop;
  if (at(-1, -1)) available.parts |= kEdgeCorner;
  // If one of two neighbouring pairs is coded as fields and the other one as frames, the lines to the left
  // belong to both macroblocks of their pair: in turn if it is a field pair, and half by half if it is a
  // frame pair.
  bool upper = at(-1, 0), lower = at(-1, 15);
  available.mixed_left = upper != lower;
  if (mb.mbaff && !mb.field) upper = lower = upper && lower && at(-1, 1);
  if (upper) available.parts |= kEdgeLeftUpper;
  if (lower) available.parts |= kEdgeLeftLower;
  available.above_right = at(16, -1);
  return available;
}

template <class Pixel>
void load_edge(const SliceMbContext<Pixel>& mb, uint32_t available, int component, IntraEdge<Pixel>& edge) {
  const int c = component != 0;
  load_edge(mb.recon[component], mb.step[c], c ? mb.chroma_width() : 16, c ? mb.chroma_height() : 16,
            available, edge);
}

template <int N, class Pixel>
uint32_t load_block_edge(const SliceMbContext<Pixel>& mb, const IntraAvailability& around, const Pixel* recon,
                         int x, int y, IntraEdge<Pixel>& edge) {
  return load_block_edge<N, Pixel>(mb.recon[0], mb.step[0], around, recon, x, y, edge);
}

#define H264OUT_INSTANTIATE(Pixel)                                                                           \
  template IntraAvailability intra_availability(const SliceMbContext<Pixel>&);                               \
  template void load_edge(const SliceMbContext<Pixel>&, uint32_t, int, IntraEdge<Pixel>&);                   \
  template uint32_t load_block_edge<4>(const SliceMbContext<Pixel>&, const IntraAvailability&, const Pixel*, \
                                       int, int, IntraEdge<Pixel>&);                                         \
  template uint32_t load_block_edge<8>(const SliceMbContext<Pixel>&, const IntraAvailability&, const Pixel*, \
                                       int, int, IntraEdge<Pixel>&);
H264OUT_INSTANTIATE(uint8_t)
H264OUT_INSTANTIATE(uint16_t)

}  // namespace h264out
