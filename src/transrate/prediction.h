#pragma once

#include <cstdint>

#include "pixel/kernels.h"
#include "reader/stream_picture.h"
#include "transrate/frame_pool.h"

namespace h264out {

// Samples of a macroblock: luma with rows of 16, chroma with rows of 8.
template <class Pixel>
struct MbSamples {
  alignas(64) Pixel plane[3][256];
};

// Where a macroblock lies in its picture, or in a field of an MBAFF frame.
struct MbPlace {
  int32_t x = 0, y = 0;  // first luma sample, in lines of the picture or of that field
  bool mbaff_field = false;
  bool bottom = false;  // of the fields: the picture's or the macroblock's
};

// Inter prediction of whole macroblocks (clause 8.4.2), from either set of planes.
template <class Pixel>
class InterPredictor {
 public:
  InterPredictor(const PixelKernels<Pixel>& kernels, const FramePool& pool)
      : kernels_(kernels), pool_(pool) {}

  void begin_slice(const StreamPicture& picture, const StreamSlice& slice);
  void predict(const MbPlace& place, const MbParts& parts, PlaneSet set, MbSamples<Pixel>& out);

 private:
  struct Rect {  // in 4x4 blocks
    int x, y, width, height;
  };
  struct Weights {
    PredWeight of[2];
    int log2_denom;
    bool used;
  };

  void predict_area(const Rect& area);
  void predict_list(const Rect& area, int list, const PlaneView<Pixel> (&planes)[3], int chroma_shift,
                    MbSamples<Pixel>& out);
  void predict_luma(const Rect& block, const PlaneView<Pixel>& plane, MotionVector mv, Pixel* out);
  void predict_chroma(const Rect& block, const PlaneView<Pixel>& plane, MotionVector mv, int shift,
                      Pixel* out);
  void combine(const Rect& area, const int ref[2]);
  Weights weights_of(const int ref[2], int component) const;
  Weights implicit_weights(const int ref[2]) const;

  const PixelKernels<Pixel>& kernels_;
  const FramePool& pool_;
  const StreamPicture* picture_ = nullptr;
  const StreamSlice* slice_ = nullptr;
  int chroma_format_ = 1;
  int max_[2] = {};  // largest luma and chroma sample

  // --- The current macroblock
  MbPlace place_;
  const MbParts* parts_ = nullptr;
  PlaneSet set_ = kInputPlanes;
  MbSamples<Pixel>* out_ = nullptr;
  MbSamples<Pixel> second_;  // the prediction from list 1, where both lists are used
};

}  // namespace h264out
