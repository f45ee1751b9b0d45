#include "csc/range.h"

#include <algorithm>
#include <cmath>

namespace h264out {
namespace {

struct Rounding {
  uint16_t gain;
  uint8_t shift;
  uint16_t rounding;
};

// In fixed point, the gains between the usual ranges differ a little from the true ratios. These roundings
// make up for it, so that black, white and neutral chroma get their exact codes. The first match counts.
constexpr Rounding kRoundings[] = {
    {220, 8, 108},      {225, 8, 62},       {149, 7, 60},       {131, 7, 63},       {146, 7, 58},
    {250, 8, 126},      {220, 7, 0},        {225, 7, 62},       {149, 6, 31},       {255, 7, 63},
    {131, 6, 29},       {146, 6, 30},       {250, 7, 60},       {128, 5, 0},        {146, 5, 26},
    {149, 5, 0},        {128, 4, 0},        {219, 5, 15},       {224, 5, 0},        {149, 4, 7},
    {255, 5, 15},       {130, 4, 6},        {146, 4, 0},        {249, 5, 15},       {128, 3, 0},
    {219, 4, 7},        {224, 4, 0},        {149, 3, 3},        {255, 4, 7},        {130, 3, 2},
    {146, 3, 0},        {249, 4, 7},        {32768, 16, 0},     {28160, 16, 22528}, {28800, 16, 14720},
    {38217, 16, 31931}, {32843, 16, 23243}, {33589, 16, 15527}, {37366, 16, 13852}, {32111, 16, 11826},
    {32841, 16, 23497}, {56192, 16, 28032}, {57472, 16, 28544}, {38217, 15, 16300}, {33514, 15, 16300},
    {37366, 15, 16354}, {64076, 16, 32136}, {224, 11, 992},     {232, 11, 1016},    {149, 10, 501},
    {130, 10, 510},     {135, 10, 454},     {146, 10, 470},     {255, 11, 837},     {132, 10, 488},
    {14400, 16, 8000},  {14080, 16, 23296}, {16384, 16, 16384}, {224, 8, 192},      {219, 8, 183},
};

uint32_t rounding_of(uint32_t gain, int32_t shift) {
  const auto* found = std::ranges::find_if(
      kRoundings, [&](const Rounding& r) { return r.gain == gain && int32_t{r.shift} == shift; });
  if (found != std::end(kRoundings)) return found->rounding;
  return shift > 0 ? 1u << (shift - 1) : 0;
}

}  // namespace

RangeChange range_change(const ComponentState& before, const ComponentState& after) {
  const float ratio =
      static_cast<float>(after.white - after.black + 1) / static_cast<float>(before.white - before.black + 1);
  // Products must fit the kernels' words.
  const float most = before.depth > 8 ? 65535.0f : after.depth > 8 ? 32767.0f : 255.0f;
  int32_t shift = 0;
  while (shift < 16 && std::trunc(std::ldexp(ratio, shift + 1) + 0.5f) <= most) shift++;
  const auto gain = static_cast<uint32_t>(std::round(std::ldexp(ratio, shift)));
  return {before.black, after.black, after.white, gain, rounding_of(gain, shift), shift};
}

}  // namespace h264out
