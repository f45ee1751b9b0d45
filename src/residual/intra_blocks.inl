// This kernel chooses the modes of all 4x4 blocks of a macroblock and codes them. Each block is predicted
// from those before it. So nothing but the samples and the modes of a block leaves the registers.

#include "residual/code_block.inl"
#include "residual/intra.inl"

namespace h264out::H264OUT_LEVEL {
namespace {

#ifdef __SSE4_1__

// Four rows of a single block, each in the lower half of a register.
struct BlockRow {
  __m128i r;
};
inline BlockRow operator+(BlockRow a, BlockRow b) {
  return {_mm_add_epi16(a.r, b.r)};
}
inline BlockRow operator-(BlockRow a, BlockRow b) {
  return {_mm_sub_epi16(a.r, b.r)};
}
inline BlockRow operator>>(BlockRow a, int n) {
  return {_mm_srai_epi16(a.r, n)};
}

H264OUT_INLINE void split_block(BlockRow (&rows)[4], const I16& block) {
  const __m128i lower = lower_half(block.r), upper = upper_half(block.r);
  rows[0].r = lower;
  rows[1].r = upper_quarter(lower);
  rows[2].r = upper;
  rows[3].r = upper_quarter(upper);
}

H264OUT_INLINE I16 join_block(const BlockRow (&rows)[4]) {
  return join(_mm_unpacklo_epi64(rows[0].r, rows[1].r), _mm_unpacklo_epi64(rows[2].r, rows[3].r));
}

H264OUT_INLINE void transpose_block(BlockRow (&rows)[4]) {
  const __m128i upper = _mm_unpacklo_epi16(rows[0].r, rows[1].r);
  const __m128i lower = _mm_unpacklo_epi16(rows[2].r, rows[3].r);
  rows[0].r = _mm_unpacklo_epi32(upper, lower);
  rows[1].r = upper_quarter(rows[0].r);
  rows[2].r = _mm_unpackhi_epi32(upper, lower);
  rows[3].r = upper_quarter(rows[2].r);
}

// Codes a block whose samples are all in one register. Returns its reconstruction.
H264OUT_INLINE __m128i code_samples(__m128i source, __m128i prediction, int16_t* groups,
                                    const QuantParams& quant, uint32_t& bits) {
  const QuantRows& rows = quant.set[0];
  const I16 predicted = widen(U8{prediction});
  BlockRow c[4];
  split_block(c, widen(U8{source}) - predicted);
  forward_1d(c);
  transpose_block(c);
  forward_1d(c);
  const I16 coefficients[1] = {join_block(c)};
  BlockLevels<4> levels;
  quantise<16>(levels, coefficients, rows, quant.qp_per);
  bits = write_block<4>(groups, levels, quant);
  if (!bits) return prediction;
  split_block(c, scale<int16_t>(levels[0], load<16>(rows.dequant_mul, 0), quant.qp_per, kScaleShift<4>));
  inverse_1d(c);
  transpose_block(c);
  inverse_1d(c);
  return narrow(((join_block(c) + 32) >> 6) + predicted).r;
}

// The samples around each block, as far as the blocks before it are coded. A word holds four of them.
class BlockNeighbours {
 public:
  explicit BlockNeighbours(const IntraBlocks4x4& blocks)
      : top_(blocks.edges & kEdgeTop),
        corner_(blocks.edges & kEdgeCorner),
        left_(blocks.edges & kEdgeLeft),
        above_right_(blocks.above_right) {
    const uint8_t* const row = blocks.plane - blocks.step;
    if (left_)
      for (int i = 0; i < 16; ++i) beside_[i / 4] = beside_[i / 4] << 8 | row[(i + 1) * blocks.step - 1];
    if (top_) std::memcpy(above_, row, 16);
    if (above_right_) std::memcpy(above_ + 4, row + 16, 4);
    if (corner_) corners_[0] = row[-1];
    for (int y = 1; y < 4; ++y) corners_[y] = beside_[y - 1] & 0xff;
  }

  bool has_top(int y) const { return y > 0 || top_; }
  bool has_left(int x) const { return x > 0 || left_; }
  bool has_corner(int x, int y) const { return y > 0 ? has_left(x) : x > 0 ? top_ : corner_; }

  // Returns the edge of a block, from the lowest sample to the left up to the last above right.
  H264OUT_INLINE __m128i edge(int x, int y) const {
    // Blocks that are decoded later have no samples yet (6.4.3).
    const bool has_right = y > 0 ? x < 3 && (x & y & 1) == 0 : x < 3 ? top_ : above_right_;
    const uint32_t right = has_right ? above_[x + 1] : (above_[x] >> 24) * 0x01010101;
    const uint64_t row = uint64_t{right} << 32 | above_[x];
    return _mm_set_epi64x(static_cast<int64_t>(row >> 24),
                          static_cast<int64_t>(row << 40 | uint64_t{corners_[y]} << 32 | beside_[y]));
  }

  // Takes a reconstructed block in the place of its own neighbours.
  H264OUT_INLINE void add(int x, int y, __m128i recon) {
    const __m128i kLastColumn = _mm_setr_epi8(15, 11, 7, 3, -1, -1, -1, -1, -1, -1, -1, -1, -1, -1, -1, -1);
    corners_[y] = above_[x] >> 24;
    beside_[y] = static_cast<uint32_t>(_mm_cvtsi128_si32(_mm_shuffle_epi8(recon, kLastColumn)));
    above_[x] = static_cast<uint32_t>(_mm_extract_epi32(recon, 3));
  }

 private:
  const bool top_, corner_, left_, above_right_;
  // By row: the column to the left of its next block, the lowest sample first, and the corner. By column: the
  // row above its next block.
  uint32_t beside_[4] = {}, corners_[4] = {}, above_[5] = {};
};

// Predicts a block in a mode, from the three forms of its edge.
template <int kMode>
H264OUT_INLINE __m128i pick_samples(const __m128i (&forms)[3]) {
  constexpr const auto& kPlan = kShuffles<kModeOrder<4, kMode>, 1, 0, 16>;
  const auto shuffled = [&](int k) {
    return _mm_shuffle_epi8(forms[kPlan.piece[k]],
                            _mm_load_si128(reinterpret_cast<const __m128i*>(kPlan.pattern[k])));
  };
  __m128i result = shuffled(0);
#pragma GCC unroll 3
  for (int k = 1; k < kPlan.count; ++k) result = _mm_or_si128(result, shuffled(k));
  return result;
}

// Predictions and costs stand in the order of kIntraNxNOrder.
using Predictions = __m128i[kIntraNxNModes];

H264OUT_INLINE void predict_in_all_modes(Predictions& predictions, __m128i edge, bool top, bool left) {
  const __m128i kBefore = _mm_setr_epi8(0, 0, 1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12, 12, 12);
  const __m128i kAfter = _mm_setr_epi8(1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12, 12, 12, 12, 12);
  const __m128i before = _mm_shuffle_epi8(edge, kBefore), after = _mm_shuffle_epi8(edge, kAfter);
  // (before + after) >> 1: the average would round up.
  const __m128i odd = _mm_and_si128(_mm_xor_si128(before, after), _mm_set1_epi8(1));
  const __m128i around = _mm_sub_epi8(_mm_avg_epu8(before, after), odd);
  const __m128i forms[3] = {edge, _mm_avg_epu8(edge, after), _mm_avg_epu8(edge, around)};

  // Samples that are not available are 0 here.
  const __m128i kMeant = _mm_setr_epi8(0, 1, 2, 3, 5, 6, 7, 8, -1, -1, -1, -1, -1, -1, -1, -1);
  const int sum = _mm_cvtsi128_si32(_mm_sad_epu8(_mm_shuffle_epi8(edge, kMeant), __m128i{}));
  const int mean = top && left ? (sum + 4) >> 3 : top || left ? (sum + 2) >> 2 : 128;

  predictions[0] = _mm_set1_epi8(static_cast<char>(mean));
  predictions[1] = pick_samples<kIntraNxNOrder[1]>(forms);
  predictions[2] = pick_samples<kIntraNxNOrder[2]>(forms);
  predictions[3] = pick_samples<kIntraNxNOrder[3]>(forms);
  predictions[4] = pick_samples<kIntraNxNOrder[4]>(forms);
  predictions[5] = pick_samples<kIntraNxNOrder[5]>(forms);
  predictions[6] = pick_samples<kIntraNxNOrder[6]>(forms);
  predictions[7] = pick_samples<kIntraNxNOrder[7]>(forms);
  predictions[8] = pick_samples<kIntraNxNOrder[8]>(forms);
}

// The place of each mode in kIntraNxNOrder.
constexpr auto kPlaceOf = [] {
  struct {
    uint8_t mode[kIntraNxNModes];
  } place = {};
  for (int i = 0; i < kIntraNxNModes; ++i) place.mode[kIntraNxNOrder[i]] = static_cast<uint8_t>(i);
  return place;
}();

// Sets all bits for modes that their neighbours don't allow: bit 0 of the index stands for those above, bit 1
// for those to the left, bit 2 for the corner.
struct ForbiddenModes {
  alignas(16) uint16_t at[8][16];
};
constexpr ForbiddenModes kForbidden = [] {
  ForbiddenModes forbidden = {};
  for (int edges = 0; edges < 8; ++edges)
    for (int i = 0; i < kIntraNxNModes; ++i) {
      const int needs = i == 0 ? 0 : i < 4 ? 1 : i < 6 ? 2 : 7;
      forbidden.at[edges][i] = (edges & needs) == needs ? 0 : 0xffff;
    }
  return forbidden;
}();

struct Choice {
  int place, cost;
};

// Returns the cheapest mode. At equal cost, the expected one is preferred, and then the first. The processor
// could not predict which it is. So the place is put behind the bits of the cost, and the lowest of these
// numbers is found without a branch.
H264OUT_INLINE Choice cheapest(__m128i source, const Predictions& predictions,
                               const uint16_t (&forbidden)[16], int expected, int bonus) {
  constexpr int kPlaceBits = 4, kPlaces = 1 << kPlaceBits;
  const auto sad = [&](int i) { return _mm_sad_epu8(source, predictions[i]); };
  const auto four = [&](int i) {
    return _mm_or_si128(_mm_or_si128(sad(i), _mm_slli_epi64(sad(i + 1), 16)),
                        _mm_or_si128(_mm_slli_epi64(sad(i + 2), 32), _mm_slli_epi64(sad(i + 3), 48)));
  };
  const __m128i first = four(0), second = four(4), last = sad(8);
  const __m128i sads = _mm_add_epi16(_mm_unpacklo_epi64(first, second), _mm_unpackhi_epi64(first, second));
  const __m128i numbers =
      _mm_or_si128(_mm_add_epi16(_mm_slli_epi16(sads, kPlaceBits), _mm_setr_epi16(1, 2, 3, 4, 5, 6, 7, 8)),
                   _mm_load_si128(reinterpret_cast<const __m128i*>(forbidden)));
  alignas(16) uint16_t number_of[16];
  _mm_store_si128(reinterpret_cast<__m128i*>(number_of), numbers);
  const int ninth = _mm_cvtsi128_si32(_mm_add_epi32(last, upper_quarter(last))) * kPlaces + 9;
  number_of[8] = static_cast<uint16_t>(ninth | forbidden[8]);

  // The expected mode has place 0, and a bonus.
  const int own = number_of[expected];
  const int preferred = own == 0xffff ? INT32_MAX : (own >> kPlaceBits) * kPlaces - bonus * kPlaces;
  int lowest = _mm_cvtsi128_si32(_mm_minpos_epu16(numbers)) & 0xffff;
  lowest = number_of[8] < lowest ? number_of[8] : lowest;
  lowest = preferred < lowest ? preferred : lowest;
  const int place = lowest & (kPlaces - 1);
  return {place == 0 ? expected : place - 1, lowest >> kPlaceBits};
}

inline bool code_i4x4(BlockCodeJob<uint8_t>& job, const IntraBlocks4x4& blocks, const QuantParams& quant) {
  // Where two blocks don't depend on each other, they follow one another, so that the processor can work on
  // both at once.
  static constexpr uint8_t kBlocks[16] = {0, 1, 2, 4, 3, 5, 6, 8, 7, 9, 10, 12, 11, 13, 14, 15};
  BlockNeighbours neighbours(blocks);
  uint32_t mask = 0;
  for (const uint8_t block : kBlocks) {
    const int x = block % 4, y = block / 4, at = 4 * x + 64 * y;
    const bool top = neighbours.has_top(y), left = neighbours.has_left(x);
    Predictions predictions;
    predict_in_all_modes(predictions, neighbours.edge(x, y), top, left);

    const int a = blocks.mode[1 + y][x], b = blocks.mode[y][1 + x];
    const int expected = a < 0 || b < 0 ? int{kDc} : a < b ? a : b;
    const __m128i source = load<4>(job.src + at, 16).r;
    const Choice choice =
        cheapest(source, predictions, kForbidden.at[top + 2 * left + 4 * neighbours.has_corner(x, y)],
                 kPlaceOf.mode[expected], blocks.bonus);
    if (choice.cost > blocks.limit) return false;
    const uint8_t mode = kIntraNxNOrder[choice.place];
    blocks.mode[1 + y][1 + x] = static_cast<int8_t>(mode);
    blocks.chosen[block] = mode;
    blocks.expected[block] = static_cast<uint8_t>(expected);

    uint32_t bits;
    const __m128i recon =
        code_samples(source, predictions[choice.place], job.ac_levels + 16 * block, quant, bits);
    store_runs<4>(job.recon + at, 16, recon);
    neighbours.add(x, y, recon);
    mask |= bits >> block;
  }
  job.nz_mask = static_cast<uint16_t>(mask);
  job.cbp = luma_cbp(mask);
  job.dc_nonzero = false;
  return true;
}

#endif

template <typename Pixel>
constexpr typename ResidualKernels<Pixel>::CodeIntraBlocks* code_intra_blocks() {
#ifdef __SSE4_1__
  if constexpr (sizeof(Pixel) == 1) return code_i4x4;
#endif
  return nullptr;
}

}  // namespace
}  // namespace h264out::H264OUT_LEVEL
