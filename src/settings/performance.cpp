/*
 * Turns one performance level into coding tools, written straight into the host's settings.
 * ToolLadder answers which tools a level has; the search range and the number of references are
 * worked out here, from the picture's size as well. Size, interlace mode, profile and level_id
 * must therefore be set before.
 */
#include "settings/performance.h"

#include <algorithm>
#include <cstdint>

#include "settings/levels.h"
#include "settings/tool_ladder.h"
#include "settings/video_types.h"

namespace h264out {
namespace {

constexpr int64_t kFieldBufferBytes = 12 * 1024 * 1024;  // for the references of interlaced pictures

int32_t wanted_references(const EncoderSettings& s, int32_t level) {
  if (video_type_has(s.video_type, kTypeFixedReferences)) return s.num_reference_frames;
  if (level < 6) return 2;
  if (level < 11) return 3;
  return level < 15 ? 4 : 5;
}

void set_references(EncoderSettings& s, int32_t level) {
  int64_t references = wanted_references(s, level);
  const int64_t frame_bytes = int64_t{s.width} * s.height / 2 * 3;
  if (s.interlace_mode != H264OUT_PROGRESSIVE && frame_bytes > 0) {
    // Whole frames that fit: 1920x1080 takes 3,110,400 bytes at 4:2:0, so 12,582,912 bytes hold 4,
    // and the 5 wanted at level 15 become 4.
    references = std::min(references, kFieldBufferBytes / frame_bytes);
  }
  const int32_t frame_mbs = level_frame_size_mbs(s.width, s.height, s.interlace_mode == H264OUT_PROGRESSIVE);
  // A number too large for level_id is dropped, not reduced: the settings then keep the one they
  // had.
  if (level_min_for_dpb_mbs((s.b_slice_pyramid + references) * frame_mbs) <= s.level_id) {
    s.num_reference_frames = static_cast<int32_t>(references);
  }
}

// Grows with the level, in steps that suit the picture, up to a third of its mean side.
int32_t search_range(const EncoderSettings& s, int32_t level) {
  if (level <= 0) return 0;
  const int64_t sides = int64_t{s.width} + s.height;
  const int64_t size = s.interlace_mode == H264OUT_INTERLACED ? sides / 4 : sides / 2;
  const int64_t step = size <= 320 ? 8 : size <= 1000 ? 16 : 32;
  // The cap is rounded down to whole steps. Progressive 720x576 has size 648 and step 16: level 15
  // asks for 240, but 648 / 3 = 216 gives 208.
  return static_cast<int32_t>(std::min(step * level, size / 3 / step * step));
}

}  // namespace

void apply_performance_level(EncoderSettings& s, int32_t level) {
  if (video_type_has(s.video_type, kTypeFixedTools)) return;
  const ToolLadder tools{level};
  s.me_subpel_mode = tools.subpel_mode();
  s.inter_search_shape = tools.partitions();
  s.fast_sub_block_me = tools.fast_partitions();
  s.fast_multi_ref_me = tools.fast_references();
  s.enable_fast_inter_decisions = tools.fast_inter();
  s.enable_fast_intra_decisions = tools.fast_intra();
  s.use_hadamard_transform = tools.hadamard();
  s.fast_rd_optimization = tools.trial_coding() ? H264OUT_RATES_BY_TRIAL : H264OUT_RATES_ESTIMATED;
  s.entropy_coding_mode =
      tools.cabac() && s.profile_id != H264OUT_PROFILE_BASELINE && s.profile_id != kExtendedProfileIndex;
  s.live_mode = tools.live();
  s.search_range = search_range(s, level);
  set_references(s, level);
}

}  // namespace h264out
