/*
 * Turns the settings and final statistics of a session into lines of text, each handed to the host
 * through inf_printf(). print_summary() sets the order: format and rate, bits and quality,
 * quantizers by picture type, then size, time and speed. The helpers above it look up names, merge
 * QP groups and choose units. No state is kept between calls, so the statistics must be final when
 * they are passed in.
 */
#include "api/summary.h"

#include <algorithm>
#include <cstdio>
#include <string>

#include "records/source_frame.h"
#include "settings/video_types.h"

namespace h264out {
namespace {

struct Name {
  int32_t value;
  const char* text;
};

constexpr Name kProfiles[] = {{kProfileBaseline, "Baseline"}, {kProfileMain, "Main"},
                              {kProfileExtended, "Extended"}, {kProfileHigh, "High"},
                              {kProfileHigh10, "High10"},     {kProfileHigh422, "High422"},
                              {kProfileHigh444, "High444"}};
constexpr Name kLevels[] = {{10, "1.0"}, {11, "1.1"}, {12, "1.2"},          {13, "1.3"}, {16, "1.0b"},
                            {20, "2.0"}, {21, "2.1"}, {22, "2.2"},          {30, "3.0"}, {31, "3.1"},
                            {32, "3.2"}, {40, "4.0"}, {41, "4.1"},          {42, "4.2"}, {50, "5.0"},
                            {51, "5.1"}, {52, "5.2"}, {kAutoLevel, "AutoL"}};
constexpr Name kChromaFormats[] = {
    {kChroma400, "4:0:0"}, {kChroma420, "4:2:0"}, {kChroma422, "4:2:2"}, {kChroma444, "4:4:4"}};

// Searches the table from the front and falls back to `otherwise`, so a value without an entry
// still prints. The array's length is deduced, and a new entry needs no other change.
template <size_t N>
const char* name_of(const Name (&names)[N], int32_t value, const char* otherwise) {
  const Name* const found =
      std::find_if(names, names + N, [&](const Name& name) { return name.value == value; });
  return found == names + N ? otherwise : found->text;
}

// Merges two groups so that the average stays weighted by pictures: sums of 260 over 10 and 150
// over 5 give 410 / 15 = 27.333. An empty group is passed over, as its minimum and maximum
// describe no picture.
QpGroup operator+(const QpGroup& a, const QpGroup& b) {
  if (a.count == 0) return b;
  if (b.count == 0) return a;
  return {std::min(a.min_qp, b.min_qp), std::max(a.max_qp, b.max_qp), a.qp_sum + b.qp_sum, a.count + b.count};
}

std::string qp_text(const QpGroup& group) {
  // Without pictures the average would divide by zero. The spaces keep the columns in line with
  // the numeric form.
  if (group.count == 0) return "QP avg = NA       QP min = NA   QP max = NA";
  // Two-digit QPs need 43 characters and the final zero. snprintf() would cut anything longer than
  // the buffer.
  char text[64];
  std::snprintf(text, sizeof text, "QP avg = %6.3f   QP min = %2u   QP max = %2u", group.qp_sum / group.count,
                group.min_qp, group.max_qp);
  return text;
}

void print_size(const HostCallbacks& host, double bytes) {
  struct Unit {
    double size;
    const char* name;
  };
  // The largest unit comes first, so the first match is the right one. The comparison is strict:
  // 1536 bytes also print as 1.50 KB, but exactly 1024 bytes print without a unit.
  for (const Unit& unit : {Unit{1 << 30, "GB"}, Unit{1 << 20, "MB"}, Unit{1 << 10, "KB"}}) {
    if (bytes > unit.size)
      return host.inf_printf("  Total size: %.f bytes (%.2f %s)", bytes, bytes / unit.size, unit.name);
  }
  host.inf_printf("  Total size: %.f bytes", bytes);
}

void print_time(const HostCallbacks& host, const EncoderStatistics& s, uint32_t frames) {
  const auto ms = static_cast<int64_t>(s.total_ms);
  // The division drops the smaller units and the remainder drops the larger ones. 3,725,042 ms
  // give 1 hour, 62 % 60 = 2 minutes, 3725 % 60 = 5 seconds and 42 ms, printed as 00:01:02:05.042.
  const auto part = [&](int64_t unit_ms, int64_t count) {
    return static_cast<int32_t>(ms / unit_ms % count);
  };
  // The time per frame comes from the total time, and in brackets from the coding time alone.
  // `frames` must not be 0.
  host.inf_printf("  Total time: %02d:%02d:%02d:%02d.%03d, time per frame: %.3f (%.3f) seconds",
                  part(86'400'000, 1'000'000), part(3'600'000, 24), part(60'000, 60), part(1000, 60),
                  part(1, 1000), s.total_ms / 1000 / frames, s.coding_ms / 1000 / frames);
}

// Returns frames a second, or 0 before any time has passed.
double speed(uint32_t frames, double ms) {
  return ms > 0 ? frames * 1000.0 / ms : 0;
}

}  // namespace

void print_summary(const HostCallbacks& host, const InternalSettings& settings, const FrameInfo& frame,
                   const EncoderStatistics& s, bool aborted) {
  const std::string line = '\n' + std::string(80, '-');
  const auto print_line = [&] { host.inf_printf("%s", line.c_str()); };
  const auto print_wide_line = [&] { host.inf_printf("%s\n", line.c_str()); };
  const uint32_t frames = std::max(s.frames_coded, 1u);  // averages of nothing are 0

  print_line();
  host.inf_printf("  H.264 Encoding %s.", aborted ? "Aborted" : "Done");
  host.inf_printf("  Format:     %s %s@%s, %dx%d %d:%d", video_type_name(settings.VideoType),
                  name_of(kProfiles, settings.Profile, "UnknownP"),
                  name_of(kLevels, settings.Level, "UnknownL"), frame.Width, frame.Height, settings.PAR_Width,
                  settings.PAR_Height);
  // Any other rate control mode prints no bitrate line.
  if (settings.RCMode == kVariableRate)
    host.inf_printf("  Bitrate:    VBR %.2f (max. %.2f) Mbps", settings.AvgBitrate / 1e6,
                    settings.HssRate / 1e6);
  if (settings.RCMode == kConstantRate)
    host.inf_printf("  Bitrate:    CBR %.2f Mbps", settings.HssRate / 1e6);
  host.inf_printf("  Chroma:     %s", name_of(kChromaFormats, settings.ChromaFormat, "Unknown"));
  host.inf_printf("  Bitdepth:   %d bit", settings.BitDepthLuma);

  print_line();
  const double picture_bits = s.total_bits / frames;
  host.inf_printf("  Bits/pic:   avg = %9u", static_cast<uint32_t>(picture_bits));
  // TimeScale / NumUnitsInTick is the frame rate. Multiplying the double first keeps its fraction:
  // 100,000 bits at 30000/1001 give 2,997,003 bits a second, where an integer division would have
  // made the rate 29.
  host.inf_printf("  Bits/sec:   avg = %9.f", picture_bits * settings.TimeScale / settings.NumUnitsInTick);
  // Each format passed in must have exactly four floating-point conversions, in the order overall,
  // y, u, v.
  const auto print_quality = [&](const char* format, const QualityFigures& q) {
    host.inf_printf(format, q.all, q.y, q.u, q.v);
  };
  // The two measures are separate bits, so either, both or neither may be printed.
  if ((settings.CalcQuality & kMeasurePsnr) != 0)
    print_quality("  PSNR (dp):  overall = %.4f,   y = %.4f,   u = %.4f,   v = %.4f", s.run_psnr);
  if ((settings.CalcQuality & kMeasureSsim) != 0)
    print_quality("  SSIM:       overall = %.4f,   y = %.4f,   u = %.4f,   v = %.4f", s.run_ssim);

  print_wide_line();
  const QpGroup& i = s.qp_groups[kPictureI];
  const QpGroup& p = s.qp_groups[kPictureP];
  // B pictures that serve as references share one line with the others.
  const QpGroup b = s.qp_groups[kPictureB] + s.qp_groups[kPictureBRef];
  host.inf_printf("  I frames:       %s", qp_text(i).c_str());
  host.inf_printf("  P frames:       %s", qp_text(p).c_str());
  host.inf_printf("  B frames:       %s", qp_text(b).c_str());
  host.inf_printf("All frames:       %s", qp_text(i + p + b).c_str());

  print_wide_line();
  print_size(host, s.total_bits / 8);
  print_time(host, s, frames);
  print_line();
  // This is the real count, which may be 0, unlike `frames`.
  host.inf_printf("  Frames (incoming/encoding): %u/%u", s.frames_received, s.frames_coded);
  host.inf_printf("  Speed  (incoming/encoding): %.2f/%.2f(%.2f) fps", 0.0, speed(s.frames_coded, s.total_ms),
                  speed(s.frames_coded, s.coding_ms));
  host.inf_printf("  Load   (average):           %.2f", 0.0);
  print_line();
}

}  // namespace h264out
