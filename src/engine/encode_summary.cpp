/*
 * Formats the statistics of an encoder run as text, either as a row of a progress table or as a
 * block of totals and averages. Quality figures that are not above zero are left out, so a run
 * without measurements prints no empty results.
 */
#include "engine/encode_summary.h"

#include <algorithm>

namespace h264out {
namespace {

constexpr int32_t kProgressLines = 2;  // the lowest mode that prints progress lines

// Returns frames a second, or 0 before any time has passed.
double speed(const EncoderStatistics& s) {
  return s.total_ms > 0 ? s.frames_coded * 1000.0 / s.total_ms : 0;
}

void print_progress(std::FILE& file, const EncoderStatistics& s) {
  // The heading is written only at the start of an empty file, so repeated calls add rows to one
  // table. Where the position can't be told, ftell() returns -1 and the heading is left out.
  std::fseek(&file, 0, SEEK_END);
  if (std::ftell(&file) == 0)
    std::fputs("Frames Speed BitRate(Desired)  FRate  YPSNR  UPSNR  VPSNR  OPSNR\n", &file);
  std::fprintf(&file, "%6d %5.1f %7.1f %6.3f", static_cast<int32_t>(s.frames_coded), speed(s),
               s.bit_rate / 1000, s.frame_rate);
  const QualityFigures& psnr = s.run_psnr;
  // The four columns appear together or not at all; the line ends either way.
  if (psnr.all > 0) std::fprintf(&file, " %6.3f %6.3f %6.3f %6.3f", psnr.y, psnr.u, psnr.v, psnr.all);
  std::fputs("\n", &file);
}

void print_psnr(std::FILE& file, const char* kind, const QualityFigures& psnr) {
  if (psnr.y <= 0) return;
  std::fputs("\n", &file);
  const auto print = [&](char plane, double value) {
    std::fprintf(&file, "%s PSNR (%c)        %6.3f dB\n", kind, plane, value);
  };
  print('Y', psnr.y);
  print('U', psnr.u);
  print('V', psnr.v);
  // The combined figure can be missing although the planes have theirs.
  if (psnr.all != 0) print('A', psnr.all);
}

}  // namespace

void print_encode_summary(std::FILE& file, const EncoderStatistics& s, int32_t mode, int32_t number) {
  if (mode >= kProgressLines) return print_progress(file, s);
  // A double, so that the divisions below keep their fractions: 100 ms for 8 frames gives 12.5.
  const double frames = std::max(s.frames_coded, 1u);  // averages of nothing are 0
  std::fprintf(&file, "\n\nSummary information: %d\n", number);
  std::fprintf(&file, "Number of coded frames   %d\n", static_cast<int32_t>(s.frames_coded));
  std::fprintf(&file, "Total encoding time      %llu ms\n", static_cast<unsigned long long>(s.total_ms));
  std::fprintf(&file, "Pure encoding time       %llu ms\n", static_cast<unsigned long long>(s.coding_ms));
  std::fprintf(&file, "Average time per frame   %2.3f ms\n", s.total_ms / frames);
  std::fprintf(&file, "Average speed achieved   %.1f fps \n", speed(s));
  std::fprintf(&file, "Average bitrate          %.2f kbit/sec @ %.3f Hz\n", s.bit_rate / 1000, s.frame_rate);
  std::fprintf(&file, "Overall Average QP       %.2f\n", s.qp_sum / frames);
  print_psnr(file, "Overall", s.run_psnr);
  print_psnr(file, "Average", s.average_psnr);
  if (s.run_ssim.y > 0) std::fprintf(&file, "\nOverall SSIM (Y)        %6.4f\n", s.run_ssim.y);
}

}  // namespace h264out
