/*
 * Builds the scaling matrices of H.264: the one that the settings ask for, the default one and the
 * flat one. Default lists are turned from scan order into raster order, while lists from the
 * settings are copied as they stand. Absent and unusable lists are replaced, so each list in the
 * result has its weights.
 */
#include "settings/scaling_lists.h"

#include <algorithm>
#include <cstddef>

#include "h264/quant_constants.h"
#include "h264/scans.h"

namespace h264out {
namespace {

// The scan has to hit each position once, or parts of raster stay uninitialised.
template <size_t N>
std::array<uint8_t, N> from_zigzag(const uint8_t (&list)[N], const uint8_t (&scan)[N]) {
  std::array<uint8_t, N> raster;
  for (size_t i = 0; i < N; ++i) raster[scan[i]] = list[i];
  return raster;
}

std::array<uint8_t, 16> default_4x4(size_t inter) {
  return from_zigzag(h264::kDefaultScaling4x4[inter], h264::kScan4x4[0]);
}
std::array<uint8_t, 64> default_8x8(size_t inter) {
  return from_zigzag(h264::kDefaultScaling8x8[inter], h264::kScan8x8[0]);
}

// The list at `index` of the matrix. A weight of 0 cannot be sent: at the beginning of a list it asks for the
// default one, and elsewhere that is the best to be had.
template <class List>
List sent_list(ScalingMatrix& matrix, size_t index, const List& wanted, const List& standard,
               const List& fall_back) {
  // The caller sets list_present first, since it decides here.
  if (!matrix.list_present[index]) return fall_back;
  matrix.use_default[index] = std::ranges::find(wanted, 0) != wanted.end();
  return matrix.use_default[index] ? standard : wanted;
}

}  // namespace

ScalingMatrix sent_scaling_matrix(const InternalSettings& settings) {
  ScalingMatrix matrix;
  matrix.present = true;
  for (size_t i = 0; i < 8; ++i) matrix.list_present[i] = settings.ScalingListPresent[i] != 0;
  for (size_t i = 0; i < 6; ++i) {
    const auto standard = default_4x4(i / 3);
    // Lists 0 and 3 fall back to the default, the others to the list before. The loop must
    // therefore ascend: with only list 0 present, 1 copies 0 and 2 copies 1.
    const auto& fall_back = i % 3 == 0 ? standard : matrix.list4x4[i - 1];
    matrix.list4x4[i] = sent_list(matrix, i, settings.ScalingList4x4[i], standard, fall_back);
  }
  for (size_t i = 0; i < 2; ++i) {
    const auto standard = default_8x8(i);
    // The flags number the 8x8 lists 6 and 7.
    matrix.list8x8[i] = sent_list(matrix, 6 + i, settings.ScalingList8x8[i], standard, standard);
  }
  return matrix;
}

ScalingMatrix default_scaling_matrix() {
  ScalingMatrix matrix;
  for (size_t i = 0; i < 6; ++i) matrix.list4x4[i] = default_4x4(i / 3);
  for (size_t i = 0; i < 2; ++i) matrix.list8x8[i] = default_8x8(i);
  return matrix;
}

// 16 is the neutral weight in H.264.
ScalingMatrix flat_scaling_matrix() {
  ScalingMatrix matrix;
  for (auto& list : matrix.list4x4) list.fill(16);
  for (auto& list : matrix.list8x8) list.fill(16);
  return matrix;
}

}  // namespace h264out
