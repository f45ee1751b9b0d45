/*
 * Gives an input-queue slot its buffers once and resets its state for each frame that it then
 * holds. The constructor allocates the planes and per-macroblock lists, and stamp() starts a new
 * frame in them without touching the plane pointers. The type request that stamp() takes from the
 * host can later be raised or softened by the other methods.
 */
#include "input/queued_frame.h"

namespace h264out {
namespace {

// The priority of each TypeRequest. A request replaces those of lower priority.
constexpr int32_t kPriority[] = {0, 3, 2, 1, 4, 5, 6, 7};

}  // namespace

QueuedFrame::QueuedFrame(const CodingParams& params, std::pmr::memory_resource* memory,
                         std::pmr::memory_resource* plane_memory)
    : SourceFrame(memory),
      mb_costs(memory),
      mb_activity(memory),
      mb_masking(memory),
      own_user_data(memory),
      own_idr_user_data(memory),
      own_ancillary(memory),
      samples_(plane_memory) {
  const auto mbs = static_cast<size_t>(params.mb_map.area);
  mb_masking.resize(mbs);
  masking = mb_masking.data();
  if (params.settings.RCMode == kIntraSize) {
    mb_activity.resize(mbs, 1);
    activity_ratios = mb_activity.data();
  } else {
    mb_costs.resize(mbs / 2);
  }

  const size_t sample_size = has_wide_samples(params) ? 2 : 1;
  const auto samples = [](const PlaneGeometry& plane) {
    return static_cast<size_t>(plane.aligned_height + 2 * plane.margin) * static_cast<size_t>(plane.stride);
  };
  const auto origin = [&](size_t begin, const PlaneGeometry& plane) {
    // Skips the top margin lines and the left margin. With a margin of 32 and a stride of 2000,
    // that is 32 * 2001 = 64032 samples, doubled to bytes for wide samples.
    return samples_.data() + (begin + static_cast<size_t>(plane.margin) * (plane.stride + 1)) * sample_size;
  };
  const size_t luma_samples = samples(params.luma), chroma_samples = samples(params.chroma);
  // The plane pointers below point into this buffer, so it must have its final size first.
  samples_.resize((luma_samples + 2 * chroma_samples) * sample_size);
  planes.y = origin(0, params.luma);
  if (chroma_samples == 0) return;
  planes.cb = origin(luma_samples, params.chroma);
  planes.cr = origin(luma_samples + chroma_samples, params.chroma);
}

void QueuedFrame::stamp(const EncodeRequest& request) {
  type = kPictureB;
  idr = reference = flushed = false;
  type_request = request.type_request;
  pic_struct = request.pic_struct;
  chapter_distance = request.chapter_distance;
  level = 0;
  number_offset = request.number_offset;
  fullness_target = request.fullness_target;
  preview = request.source_preview;
  recon_preview = request.recon_preview;
  const auto* host_data = static_cast<const uint8_t*>(request.private_data);
  // A null pointer gives an empty list, whatever size the host states.
  private_data.assign(host_data, host_data + (host_data ? request.private_size : 0));
  const uint8_t* unit = request.given_access_unit;
  given_access_unit.assign(unit, unit + (unit ? request.given_size : 0));
  forget_analyses();
  luma = {};
  compared = false;
  against_earlier.reset();
  intra_is_measured = false;
  masking_mean = high_frequency_ratio = 0;
  own_user_data.clear();
  own_idr_user_data.clear();
  // The other two pointers stay null until SourceQueue finds something to attach.
  user_data = &own_user_data;
  idr_user_data = nullptr;
  ancillary = nullptr;
}

void QueuedFrame::forget_mb_costs() {
  // The intra cost stays, as it doesn't depend on a reference.
  for (MbCosts& mb : mb_costs) mb.plain = mb.weighted = UINT16_MAX;
}

void QueuedFrame::forget_analyses() {
  sums = {};
  only_reference.reset();
  forget_mb_costs();
}

void QueuedFrame::raise_type_request(int32_t request) {
  // On equal priority the present request stays. The request indexes the table unchecked, so it
  // must be 0 to 7.
  if (kPriority[request] > kPriority[type_request]) type_request = request;
}

void QueuedFrame::drop_soft_type_request() {
  if (type_request == kRequestWeighted || type_request == kRequestIntraCheaper) type_request = kRequestNone;
}

void QueuedFrame::demote_type_request() {
  if (type_request == kRequestSceneCut) type_request = kRequestIntraCheaper;
}

}  // namespace h264out
