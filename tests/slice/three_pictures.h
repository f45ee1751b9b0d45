// Codes an I, a P and a B picture with nothing but a SliceCoder. So it takes any settings, even those that no
// host can choose.
#pragma once

#include <array>
#include <functional>
#include <string>
#include <vector>

#include "slice/slice_coder.h"

namespace h264out::test {

inline constexpr int kWidth = 96, kHeight = 64;

struct Plane {
  int width = 0, height = 0;
  std::vector<int> samples;

  int at(int x, int y) const;  // samples at the edges are repeated without end
  friend bool operator==(const Plane&, const Plane&) = default;
};

struct CodedPicture {
  std::array<Plane, 3> source, recon;
  std::vector<MbMotion> motion;
  SliceReport report;
};

struct CodedPictures {
  std::string stream;
  std::array<CodedPicture, 3> pictures;  // I, P, B; the B picture is shown between the others
};

// Brightness from 0 to 1 at a place in luma samples, at the time 0, 1 or 2.
using Scene = std::function<double(int plane, double x, double y, int time)>;

struct Coding {
  Coding();

  InternalSettings settings;
  Scene scene;  // waves that move by fractions of a sample, unless it is replaced
  int qp = 24;
  uint32_t flags = 0;  // further bits of PictureFlag
  bool without_decisions = false;
  int earlier_qp = -1;  // of a first pass over each picture, whose result is dropped
};

CodedPictures code_three_pictures(const Coding& coding);

}  // namespace h264out::test
