/*
 * Codes a drawn scene as an I, a P and a B picture and returns the stream with the source,
 * reconstruction, motion and report of each. The parameter sets are written first. Then each
 * picture is drawn into one shared source frame, analysed and written by one slice coder that
 * lives through the three, and appended as a NAL unit. Each reconstruction has a frame of its own,
 * since later pictures refer to it.
 */
#include "slice/three_pictures.h"

#include <algorithm>
#include <cmath>

#include "bitstream/parameter_sets.h"

namespace h264out::test {
namespace {

constexpr CpuLevel kLevel = CpuLevel::sse2;  // every processor has it
std::pmr::memory_resource* const kMemory = std::pmr::new_delete_resource();

// Planes with their margins, as a frame and as two fields.
class Frame {
 public:
  explicit Frame(const CodingParams& params) : params_(params), motion_(params.mb_map.area) {
    void** const first[3] = {&view.planes.y, &view.planes.cb, &view.planes.cr};
    for (int c = 0; c < components(); ++c) {
      const PlaneGeometry& g = geometry(c);
      const int size = has_wide_samples(params) ? 2 : 1;
      // A field has the margin in its own lines, so a frame that may be coded as fields needs
      // twice as many rows above.
      const int margin_rows = g.margin << !params.seq.frame_mbs_only_flag;
      bytes_.emplace_back(g.alloc_size * size, kMemory);
      *first[c] = bytes_.back().data() + (margin_rows * g.stride + g.margin) * size;
    }
    view.motion = motion_.data();
    // The view points into its own Frame, so a Frame must stay where it was built. The array in
    // code_three_pictures() constructs its elements in place.
    view.frame = &view;
    view.fields[0] = &fields_[0];
    view.fields[1] = &fields_[1];
  }

  void hold(const EncoderPicture& picture) {
    view.type = picture.type;
    view.flags = picture.flags;
    view.poc = picture.poc;
    view.frame_num = picture.frame_num;
    // Three ids belong to a frame: the second one has 4, and its fields 5 and 6.
    view.id = static_cast<uint16_t>(1 + 3 * picture.frame_num);
    for (int bottom = 0; bottom < 2; ++bottom) {
      fields_[bottom] = view;
      fields_[bottom].id += 1 + bottom;
    }
    fields_[1].planes = next_line(view.planes, params_);
  }

  void draw(const Scene& scene, int time) {
    for_each_sample([&](int c, int x, int y, auto& sample) {
      const int depth = c == 0 ? params_.settings.BitDepthLuma : params_.settings.BitDepthChroma;
      // Scenes are given in luma positions for all planes: with half the width, chroma sample 5
      // asks for x = 10.
      const double value = scene(c, x * kWidth / geometry(c).width, y * kHeight / geometry(c).height, time);
      sample = std::lround(value * ((1 << depth) - 1));
    });
  }

  std::array<Plane, 3> planes() {
    std::array<Plane, 3> planes;
    for (int c = 0; c < components(); ++c) planes[c] = {geometry(c).width, geometry(c).height, {}};
    for_each_sample([&](int c, int, int, int sample) { planes[c].samples.push_back(sample); });
    return planes;
  }

  const std::vector<MbMotion>& motion() const { return motion_; }

  DpbPicture view;

 private:
  int components() const { return params_.seq.chroma_format_idc == kChroma400 ? 1 : 3; }
  const PlaneGeometry& geometry(int c) const { return c == 0 ? params_.luma : params_.chroma; }

  template <class Function>
  void for_each_sample(Function function) {
    // Samples are visited plane by plane in raster order, which planes() needs because it just
    // appends them.
    for (int c = 0; c < components(); ++c)
      for (int y = 0; y < geometry(c).height; ++y)
        for (int x = 0; x < geometry(c).width; ++x) {
          const int at = y * geometry(c).stride + x;
          if (has_wide_samples(params_))
            function(c, x, y, view.planes.plane<uint16_t>(c)[at]);
          else
            function(c, x, y, view.planes.plane<uint8_t>(c)[at]);
        }
  }

  const CodingParams& params_;
  std::vector<AlignedVector<uint8_t>> bytes_;
  std::vector<MbMotion> motion_;
  DpbPicture fields_[2];
};

void refer(EncoderPicture& picture, int list, DpbPicture& frame) {
  for (int set = 0; set < 3; ++set) {
    RefLists& refs = picture.refs[set];
    refs.candidates[list] = 1;
    refs.count[list] = set == 0 ? 1 : 2;
    // Set 0 refers to the frame, sets 1 and 2 to its fields with the same parity first: for set 2
    // the index 1 ^ i gives the bottom field, then the top one.
    for (int i = 0; i < refs.count[list]; ++i)
      refs.list[list][i] = set == 0 ? &frame : frame.fields[(set - 1) ^ i];
  }
}

// A picture slot with one slice.
class Slot {
 public:
  explicit Slot(const CodingParams& params)
      : tools_(make_slice_tools(params, kMemory)),
        info_(params.mb_map.area),
        filter_(info_.size()),
        hints_(info_.size()),
        qp_map_(info_.size()),
        slice_(params, divide_picture(params, kMemory)[0], 0, {info_, filter_, hints_}, pool_, kLevel,
               kMemory) {}

  const SliceCoder& code(EncoderPicture& picture, int qp) {
    std::fill(qp_map_.begin(), qp_map_.end(), qp);
    picture.qp = qp;
    picture.mb_qp_map = qp_map_.data();
    // Writing codes what the analysis has decided, so the order is fixed.
    slice_.analyse(picture, *tools_);
    slice_.write(picture);
    return slice_;
  }

 private:
  SharedThreadPool pool_{0, kMemory};
  std::shared_ptr<const SliceTools> tools_;
  std::vector<MbInfo> info_;
  std::vector<MbFilterInfo> filter_;
  std::vector<MbSearchHint> hints_;
  std::vector<int8_t> qp_map_;
  // Declared last, as its constructor takes the pool and the arrays above, which must exist by
  // then.
  SliceCoder slice_;
};

// Waves that move. In the lower half the two fields differ, and the right third moves the other way.
double waves(int plane, double x, double y, int time) {
  const double later = y >= kHeight / 2 && std::fmod(y, 2) != 0 ? 1.5 : 0;
  const double u = x + (time + later) * (x < 2 * kWidth / 3 - 8 ? 1.3 : -2.1), v = y + 0.6 * time + 9 * plane;
  // The amplitudes add up to 0.45, so values stay between 0.05 and 0.95 and drawing never has to
  // clip.
  return 0.5 + 0.25 * std::sin(u * u / 200 + v / 7) + 0.2 * std::sin(v * v / 300 + plane) * std::cos(u / 3);
}

}  // namespace

// Positions outside repeat the edge samples, as in prediction from beyond the picture. The plane
// must not be empty.
int Plane::at(int x, int y) const {
  return samples[std::clamp(y, 0, height - 1) * width + std::clamp(x, 0, width - 1)];
}

Coding::Coding() : scene(waves) {
  settings.Profile = kProfileHigh444;
  settings.Level = 30;
  settings.TransformType = kBothTransforms;
  settings.RCMode = kConstantQp;
  settings.UseNalHRD = settings.WeightedPred = 0;
  settings.NumRefFrames = 2;
  settings.SearchRange = 31;
  settings.CalcQuality = kMeasurePsnr;  // without it the B picture would not be filtered
}

CodedPictures code_three_pictures(const Coding& coding) {
  FrameInfo size;
  size.Width = kWidth;
  size.Height = kHeight;
  const auto params = derive_coding_params(coding.settings, size, {}, kMemory);
  BitWriter scratch(kMemory), stream(kMemory);
  write_sps(scratch, stream, params->seq, true);
  write_pps(scratch, stream, params->seq, params->pic_params[0], true);

  static constexpr uint32_t kFlags[3] = {kPicIdr | kPicReference, kPicReference, 0};
  // The B picture is coded last but lies between its references, with a count of 2 between 0 and
  // 4.
  static constexpr int kTime[3] = {0, 2, 1};
  Slot slot(*params);
  Frame source(*params), recon[3] = {Frame(*params), Frame(*params), Frame(*params)};
  SourceFrame frame(kMemory);
  CodedPictures coded;
  for (int i = 0; i < 3; ++i) {
    source.draw(coding.scene, kTime[i]);
    EncoderPicture picture;
    picture.params = params;
    picture.pps = &params->pic_params[0];
    picture.source = &frame;
    picture.source_planes = frame.planes = source.view.planes;
    picture.type = frame.type = static_cast<PictureType>(i);
    picture.flags = kPicFrame | kFlags[i] | coding.flags;
    picture.poc = 2 * kTime[i];
    picture.frame_num = i;
    picture.skip_picture = coding.without_decisions;
    picture.recon = &recon[i].view;
    recon[i].hold(picture);
    for (int list = 0; list < i; ++list) refer(picture, list, recon[list].view);

    // This pass writes to the same reconstruction and its slice data is dropped, so what it leaves
    // behind could show in the next pass alone.
    if (coding.earlier_qp >= 0) slot.code(picture, coding.earlier_qp);
    const SliceCoder& slice = slot.code(picture, coding.qp);
    write_nal_unit(slice.data().bytes(), stream, slice.nal());
    // Samples are copied now, because the next picture is drawn over the source.
    coded.pictures[i] = {source.planes(), recon[i].planes(), recon[i].motion(), slice.report()};
  }
  flush_bits(stream);
  coded.stream.assign(stream.bytes().begin(), stream.bytes().end());
  return coded;
}

}  // namespace h264out::test
