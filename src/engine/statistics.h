#pragma once

#include <cstdint>

namespace h264out {

// Quality of one picture or of the whole run, in dB or as a fraction; `all` weighs every sample of Y, U and V
// alike.
struct QualityFigures {
  double y = 0, u = 0, v = 0, all = 0;
  double alpha = 0;  // of auxiliary pictures
};

// The QPs of all pictures of one type.
struct QpGroup {
  uint32_t min_qp = 0, max_qp = 0;
  double qp_sum = 0;  // of the pictures' averages
  uint32_t count = 0;
};

// Running totals since EncoderEngine::start().
struct EncoderStatistics {
  double frame_rate = 0;
  uint32_t frames_received = 0;
  uint32_t frames_coded = 0;  // a pair of fields counts once
  int64_t ticks = 0;          // field ticks that the delivered pictures last
  double total_ms = 0;        // from start() to the last delivery
  double coding_ms = 0;       // pictures' time in the encoder, divided by the pictures coded at the same time
  double total_bits = 0;
  double bit_rate = 0;                               // bits a second
  uint32_t fullness_before = 0, fullness_after = 0;  // of the coded picture buffer, around the last picture
  uint32_t removal_delay = 0;                        // cpb_removal_delay of the last picture
  uint64_t filler_bytes = 0;
  QualityFigures picture_psnr, run_psnr;
  QualityFigures average_psnr;            // mean of the pictures' figures, for Y, U and V
  QualityFigures picture_ssim, run_ssim;  // luma and alpha only
  uint32_t min_qp = 0, max_qp = 0;        // macroblocks of the last picture
  double avg_qp = 0;
  double qp_sum = 0;     // of the pictures' averages
  QpGroup qp_groups[4];  // by PictureType
};

}  // namespace h264out
