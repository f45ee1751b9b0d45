/*
 * Carries each picture from the source queue to the host, in steps that the loop calls by slot
 * number. The planning rate controller chooses QPs from estimated sizes, so that a picture can
 * start before earlier ones are finished; the committed one takes in the real sizes, oldest
 * picture first. When a real size is refused, planning goes on from the committed state. The ratio
 * of real to estimated size is kept by picture type and corrects later estimates. The mutex guards
 * only the flush counters and the end mark, which the host's thread shares.
 */
#include "engine/picture_coder.h"

#include <algorithm>
#include <utility>

#include "deblock/deblock.h"
#include "engine/access_unit.h"
#include "engine/given_access_unit.h"
#include "picture/qp_map.h"
#include "runtime/clock.h"
#include "settings/video_types.h"

namespace h264out {
namespace {

// Returns the bits that the format reserves in every access unit. They are filled with filler data.
int32_t reserved_bits(const CodingParams& params) {
  return video_type_has(params.settings.VideoType, kTypeReservedBits) ? 48 : 0;
}

// The analysis estimates only the sum of a slice's bits, not how macroblock headers and residuals share it.
// So all of it counts as residual.
SliceStats estimated_stats(const SliceReport& report) {
  SliceStats stats = report.analysis;
  stats.residual_bits = static_cast<uint32_t>(report.bits);
  return stats;
}

}  // namespace

PictureCoder::PictureCoder(const Setup& setup)
    : setup_(setup),
      params_(setup.params),
      tools_(make_slice_tools(*params_, setup.memory)),
      queue_(params_, setup.source, setup.parallel_pictures + 1, setup.memory),
      dpb_(params_, setup.parallel_pictures, setup.level, setup.memory),
      composer_(setup.memory),
      committed_(RateControl::create(params_, setup.stats, setup.memory)),
      planning_(committed_->clone(setup.memory)),
      warnings_(setup.host),
      jobs_(setup.memory),
      in_flight_(setup.memory) {
  for (int i = 0; i < setup.parallel_pictures; ++i)
    jobs_.push_back(
        make_owned<PictureJob>(setup.memory, *params_, setup.pool, setup.bell, setup.level, setup.memory));
}

void PictureCoder::stop() {
  // The flag is set before the ring. The loop reads the bell's count before it asks stopping(), so
  // it either sees the flag or is woken.
  stopping_ = true;
  setup_.bell.ring();
}

LoopServices::Fetched PictureCoder::fetch(int slot) {
  const SourceFrame* frame = queue_.peek();
  if (!frame) return Fetched::kNothing;
  // A new pointer means that tools have changed. Pictures in flight are not disturbed, because
  // each job shares ownership of the tools that it was fetched with.
  if (CodingParamsPtr params = setup_.changes.apply_tools(params_, setup_.memory); params != params_) {
    params_ = std::move(params);
    tools_ = make_slice_tools(*params_, setup_.memory);
    queue_.set_params(params_);
  }
  // A full change replaces both controllers, so it waits for an empty ring, and it never comes
  // between the two fields of a frame.
  if (!second_field_next_ && setup_.changes.full_change_due(*frame)) {
    if (!in_flight_.empty()) return Fetched::kDrainFirst;
    change_settings();
  }

  PictureJob& j = job(slot);
  j.picture = queue_.next_picture();
  j.tools = tools_;
  j.fetch_ms = clock_ms();
  second_field_next_ = j.picture->is(kPicFirstField);
  in_flight_.push_back(slot);
  // A coded unit is written at once, without analysis or a reconstruction buffer. The slot may
  // still hold the sizes and bits of its last picture, so they are cleared. The QPs are set
  // because the statistics read them.
  if (!frame->given_access_unit.empty()) {
    j.sizes = {};
    clear_bits(j.access_unit);
    j.headers = write_given_access_unit(*j.picture, j.access_unit, setup_.memory);
    j.picture->min_mb_qp = j.picture->max_mb_qp = 1;
    j.picture->avg_qp = 1;
    return Fetched::kGivenPicture;
  }
  j.picture->recon = dpb_.take_buffer(*j.picture);
  j.picture->refresh_row = next_refresh_row(*j.picture);
  return Fetched::kPicture;
}

// Puts all changed settings into force. That is safe because every earlier picture has been delivered. The
// buffer model goes on with the same clock and fullness.
void PictureCoder::change_settings() {
  params_ = setup_.changes.apply_all(*params_, setup_.memory);
  tools_ = make_slice_tools(*params_, setup_.memory);
  queue_.set_params(params_);
  dpb_.set_params(params_);
  auto next = RateControl::create(params_, setup_.stats, setup_.memory);
  // The old controller must live until its state is handed over.
  next->take_over_from(*committed_);
  committed_ = std::move(next);
  planning_ = committed_->clone(setup_.memory);
}

// Returns where the band of intra macroblock rows begins that travels over the pictures (intra refresh). Only
// reference frames move it on: if each field did, an even number of steps would leave half of the lines out
// for ever.
int32_t PictureCoder::next_refresh_row(const EncoderPicture& picture) {
  if (params_->settings.AIRMode == kNoIntraRefresh) return -1;
  if (!picture.is(kPicReference) || !picture.is_first()) return refresh_row_;
  refresh_row_ = picture.type == kPictureI ? 0 : refresh_band(*params_).first_of_next(refresh_row_);
  return refresh_row_;
}

void PictureCoder::take_changes() {
  if (setup_.changes.change_waits()) change_settings();
}

// Each call draws a number and waits until the loop reports one at least as high. If this is flush
// 3, and the loop had seen only 2 when it found the input empty, drained() sets 2 and the wait
// goes on.
void PictureCoder::wait_until_drained() {
  uint64_t flush;
  {
    const std::lock_guard lock(mutex_);
    flush = ++flushes_;
  }
  setup_.bell.ring();
  setup_.pool.wait_as_guest([&] {
    const std::lock_guard lock(mutex_);
    return flushes_drained_ >= flush || loop_ended_;
  });
}

void PictureCoder::loop_has_ended() {
  {
    const std::lock_guard lock(mutex_);
    loop_ended_ = true;
  }
  setup_.pool.look_again();
}

bool PictureCoder::input_ended() {
  {
    std::lock_guard lock(mutex_);
    // The counter is read before the queue, so a flush that comes in later is not reported as
    // drained too early.
    flushes_seen_ = flushes_;
  }
  return !queue_.peek() && setup_.source.ended();
}

void PictureCoder::prepare(int slot) {
  // A cancelled slot with a given access unit keeps this mark, as it never reaches
  // start_analysis(). The next picture must not inherit it.
  job(slot).starts_over = false;
  dpb_.prepare_picture(*job(slot).picture);
}

void PictureCoder::choose_qp(int slot) {
  PictureJob& j = job(slot);
  EncoderPicture& picture = *j.picture;
  // The planning controller begins with what is certain, and then takes in the pictures in flight with their
  // estimated sizes. So the QP does not depend on how far they have come.
  if (committed_->is_picture_started()) {
    // The slots are in coding order, so the replay stops at the picture itself: with 2, 0, 1 in
    // flight, slot 1 replays 2 and 0.
    planning_->copy_state(*committed_);
    for (const int earlier : in_flight_) {
      if (earlier == slot) break;
      replay(job(earlier));
    }
  }
  picture.coarse_chroma = false;
  // This is a copy, because judge_size() changes the shared ratio while the picture is in flight,
  // and replay() must arrive at the same estimate as judge_estimate().
  j.size_ratio = size_ratio_[picture.type];
  j.qp = planning_->start_picture(picture, false);
  j.planning_checks = j.committed_checks = {};
  j.sizes = {};
  j.sizes.planning_fullness = planning_->hrd().fullness_bits();
  picture.skip_picture = picture.type != kPictureI && planning_->needs_skip_picture();
}

PictureSize PictureCoder::size_of(const PictureJob& j, int64_t total_bits, int64_t slice_bits) const {
  PictureSize size;
  size.total_bits = total_bits;
  size.slice_bits = slice_bits;
  size.more_follow = j.picture->source->more_follow;
  size.frames_known = static_cast<int32_t>(j.picture->source->following.size());
  return size;
}

PictureSize PictureCoder::estimated_size(const PictureJob& j) const {
  // A raw estimate of 10000 bits and a ratio of 0.875 give 8750 slice bits, and with 48 extra bits
  // a total of 8798.
  const auto slice_bits = static_cast<int64_t>(static_cast<double>(j.raw_estimate) * j.size_ratio);
  return size_of(j, slice_bits + j.planning_checks.extra_bits, slice_bits);
}

// Tells the planning controller again of a picture in flight, which it has forgotten by taking over the
// committed controller's state.
void PictureCoder::replay(const PictureJob& j) {
  if (!j.picture->source->given_access_unit.empty()) return;
  planning_->start_picture(*j.picture, true);
  planning_->reset_picture_stats(j.qp);
  for (const auto& slice : j.slices) planning_->add_slice_stats(estimated_stats(slice->report()));
  planning_->end_picture(*j.picture, estimated_size(j), false);
}

void PictureCoder::start_analysis(int slot) {
  PictureJob& j = job(slot);
  EncoderPicture& picture = *j.picture;
  // j.qp may stay above kMaxQp to tell that none fits, while the picture itself is coded at
  // kMaxQp.
  picture.qp = std::clamp(j.qp, 0, kMaxQp);
  picture.recode_count += j.sizes.planning_passes != 0;
  j.planning_checks.extra_bits = reserved_bits(*params_);
  compute_qp_map(picture, picture.qp, j.qp_map);
  picture.mb_qp_map = j.qp_map.data();
  // prepare() is not called again for a cancelled picture, so this is done here, once, before the
  // tasks start.
  if (std::exchange(j.starts_over, false)) dpb_.weigh_again(picture);
  j.follow_analysis = estimates_fit_;  // where one was refused, the next one may be, too
  for (const auto& slice : j.slices)
    j.analysis.fork([&j, s = slice.get()] { s->analyse(*j.picture, *j.tools, j.follow_analysis); },
                    slice.get());
}

bool PictureCoder::analysed(int slot) {
  return job(slot).analysis.ended();
}

LoopServices::Verdict PictureCoder::judge_estimate(int slot) {
  PictureJob& j = job(slot);
  EncoderPicture& picture = *j.picture;
  j.analysis.join();

  // Drops what a refused pass has added, or its slices would count twice.
  planning_->reset_picture_stats(j.qp);
  uint64_t bits = 0, qp_sum = 0;
  picture.largest_slice_bits = 0;
  for (size_t i = 0; i < j.slices.size(); ++i) {
    const SliceReport& report = j.slices[i]->report();
    j.slice_info[i] = j.slices[i]->info();
    planning_->add_slice_stats(estimated_stats(report));
    bits += report.bits;
    qp_sum += report.analysis.qp_sum;
    picture.largest_slice_bits = std::max(picture.largest_slice_bits, report.bits);
  }
  picture.avg_qp = static_cast<double>(qp_sum) / static_cast<double>(j.mbs.size());
  j.raw_estimate = static_cast<int64_t>(bits);
  const PictureSize size = estimated_size(j);
  picture.estimated_bits = static_cast<uint64_t>(size.slice_bits);
  ++j.sizes.planning_passes;

  const Verdict verdict = judge_picture_size(*planning_, picture, j.qp, size, j.planning_checks);
  // After a refusal, the next pass holds back filtering and writing until its estimate is
  // accepted, since that work might be thrown away.
  estimates_fit_ = verdict == Verdict::kAccept && j.sizes.planning_passes == 1;
  if (verdict == Verdict::kAccept) {
    planning_->end_picture(picture, size, false);
    j.sizes.estimated_bits = static_cast<int32_t>(size.total_bits);
  }
  return verdict;
}

void PictureCoder::start_coding(int slot) {
  PictureJob& j = job(slot);
  // Slice 0 decides for the whole picture whether the filter still has to run. Writing runs beside
  // it, and the next picture waits only for the filter.
  if (!j.slices[0]->report().reconstructed)
    j.filter.fork(
        [this, &j] {
          deblock_picture({j.picture, j.slice_info, j.mbs, j.filter_info}, setup_.pool, setup_.level,
                          setup_.memory);
        },
        &j);
  for (const auto& slice : j.slices)
    j.entropy.fork([&j, s = slice.get()] { s->write(*j.picture); }, slice.get());
}

bool PictureCoder::reconstructed(int slot) {
  return job(slot).filter.ended();
}
bool PictureCoder::written(int slot) {
  return job(slot).entropy.ended();
}

void PictureCoder::store(int slot) {
  job(slot).filter.join();
  dpb_.store_picture(*job(slot).picture);
}

LoopServices::Verdict PictureCoder::judge_size(int slot) {
  PictureJob& j = job(slot);
  EncoderPicture& picture = *j.picture;
  j.filter.join();
  j.entropy.join();
  // A picture that is coded again is still open in the committed controller, so it is started only
  // on the first pass. The delays are taken before that, from the state that the earlier pictures
  // left.
  if (j.sizes.committed_passes++ == 0) {
    j.sizes.committed_fullness = committed_->hrd().fullness_bits();
    if (picture.is(kPicBufferingPeriod)) {
      picture.bp_delay = committed_->initial_cpb_removal_delay(picture);
      picture.bp_offset = committed_->initial_cpb_removal_delay_offset(picture);
    }
    committed_->start_picture(picture, false);
  }
  j.committed_checks.extra_bits = reserved_bits(*params_);
  j.committed_checks.qp_rose |= j.planning_checks.qp_rose;

  const int64_t slice_bits = assemble_access_unit(j, composer_, *committed_);
  picture.estimated_bits = static_cast<uint64_t>(slice_bits);
  j.sizes.actual_bits = static_cast<int32_t>(slice_bits);
  const auto unit_bits = static_cast<int64_t>(j.access_unit.bits_written());
  PictureSize size = size_of(j, unit_bits + j.committed_checks.extra_bits, slice_bits);

  const Verdict verdict = judge_picture_size(*committed_, picture, j.qp, size, j.committed_checks);
  const double ratio =
      j.raw_estimate > 0 ? static_cast<double>(slice_bits) / static_cast<double>(j.raw_estimate) : 0;
  double& kept = size_ratio_[picture.type];
  // With a kept ratio of 1 and 9000 real bits for 10000 estimated, a refusal sets 0.9 at once,
  // while acceptance moves it only halfway, to 0.95. A ratio of 0 teaches nothing and is left out.
  if (verdict == Verdict::kCodeAgain) {
    if (ratio > 0) kept = std::clamp(ratio, 0.8, 1.2);
    j.planning_checks.qp_rose |= j.committed_checks.qp_rose;
    return verdict;
  }
  if (ratio > 0) kept = std::clamp((ratio + kept) / 2, 0.8, 1.2);

  size.total_bits = unit_bits + j.committed_checks.extra_bits;
  committed_->end_picture(picture, size, true);
  warnings_.check(*committed_, picture, size);
  finish_access_unit(j, *committed_);
  return verdict;
}

void PictureCoder::cancel(int slot) {
  PictureJob& j = job(slot);
  // The work is not broken off but waited for, so that no task still uses the slot when its next
  // pass begins.
  j.analysis.join();
  j.filter.join();
  j.entropy.join();
  j.starts_over = true;
}

void PictureCoder::forget_plans() {
  // The oldest picture goes on to start_analysis() without choose_qp(), so the planning controller
  // needs the state in which that picture is already started.
  planning_->copy_state(*committed_);
}

void PictureCoder::deliver(int slot) {
  PictureJob& j = job(slot);
  // Only the oldest picture is delivered, so its slot is at the front. The reporter reads the
  // picture, so it is released afterwards.
  in_flight_.pop_front();
  setup_.reporter.deliver(j, setup_.parallel_pictures);
  queue_.release_picture(j.picture);
  j.picture = nullptr;
}

// Entropy coding can take longer than the next picture's analysis, which must not wait for this thread.
bool PictureCoder::help() {
  return std::ranges::any_of(
      in_flight_, [this](int slot) { return job(slot).analysis.help() || job(slot).filter.help(); });
}

void PictureCoder::drained() {
  {
    const std::lock_guard lock(mutex_);
    flushes_drained_ = flushes_seen_;
  }
  setup_.pool.look_again();
}

}  // namespace h264out
