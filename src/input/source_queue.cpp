#include "input/source_queue.h"

#include <algorithm>
#include <utility>

#include "input/user_data.h"
#include "runtime/cpu.h"
#include "settings/frame_timing.h"

namespace h264out {
namespace {

// How many frames the look-ahead compares at the same time. Each of them needs a plane for weighted
// references.
constexpr size_t kFramesAtOnce = 3;

int64_t frames_in(int32_t seconds, const InternalSettings& settings) {
  return int64_t{seconds} * settings.TimeScale / settings.NumUnitsInTick;
}

// Returns how many later frames have to be known before a frame can be coded.
int64_t coding_delay(const InternalSettings& settings) {
  const int32_t group = settings.BFramesCount > 0 ? settings.BFramesCount + 1 : settings.DetachThreads;
  return std::max<int64_t>(frames_in(settings.EncodingBuffering, settings), settings.EnableSCD + group);
}

size_t look_ahead(const InternalSettings& settings) {
  return settings.DetachThreads == 0 ? 0 : static_cast<size_t>(std::max<int64_t>(coding_delay(settings), 1));
}

// Returns how many slots are enough for the host and the encoding loop never to block each other. When the
// loop can do nothing without another frame, the following ones still keep a slot: those whose pictures are
// in flight, which are one fewer than the loop has room for; those that are ready, but held back as
// look-ahead; B frames that wait for their anchor; and those that later frames are compared with, in the
// scene window or as references. One slot more takes the new frame, and another one lets the host run ahead.
size_t slot_count(const InternalSettings& settings, int32_t parallel_pictures) {
  const size_t in_flight = static_cast<size_t>(parallel_pictures) - 1;
  const size_t ready =
      std::max(look_ahead(settings), static_cast<size_t>(frames_in(settings.Buffering, settings)));
  const size_t window = settings.EnableSCD != 0 ? SceneWindow::kFrames : 0;
  return in_flight + ready + static_cast<size_t>(settings.BFramesCount) + window +
         look_ahead_references(settings) + 2;
}

CpuLevel kernel_level(const CodingParams& params) {
  return cpu_level(params.settings.CpuOpt);
}

// Returns true for RGB and CIE XYZ, whose samples are converted with the matrix that the stream names.
bool needs_matrix(uint32_t fourcc) {
  const CscFourcc* const code = find_csc_fourcc(fourcc);
  return code != nullptr && csc_format_info(code->format).model != CscModel::kYcc;
}

}  // namespace

SourceQueue::SourceQueue(const SessionParams& session, SharedThreadPool& pool, Bell& bell,
                         const HostCallbacks& host, std::pmr::memory_resource* memory)
    : params_(session.coding),
      pool_(pool),
      bell_(bell),
      host_(host),
      memory_(memory),
      synchronous_(params_->settings.DetachThreads == 0),
      look_ahead_(look_ahead(params_->settings)),
      slot_count_(slot_count(params_->settings, session.parallel_pictures)),
      plane_memory_(memory, &pool),
      slots_(memory),
      preparation_(*params_, pool, memory),
      masking_(*params_, pool, kernel_level(*params_), memory),
      next_number_(params_->settings.LeadingBFrames != 0 ? -params_->settings.BFramesCount : 0),
      full_range_(params_->settings.VideoFullRange),
      last_full_range_(full_range_),
      analysis_(make_frame_analysis(*params_, pool, kernel_level(*params_), memory)),
      window_(*params_, *analysis_),
      types_(params_->settings),
      order_(params_->settings, *analysis_, memory),
      looked_at_(memory),
      decided_(memory),
      idr_user_data_(memory),
      arrived_(memory),
      ready_(memory),
      look_ahead_task_(pool) {
  slots_.reserve(slot_count_);
  for (auto* const frames : {&arrived_, &looked_at_, &decided_, &ready_}) frames->reserve(slot_count_);
}

SourceQueue::Result SourceQueue::put_frame(const EncodeRequest& request) {
  try {
    QueuedFrame* const frame = take_slot();
    if (!frame) return kFailed;
    if (const Result result = fill(*frame, request); result != kOk) return result;
    accept(*frame, request);
  } catch (const std::bad_alloc&) {
    return kFailed;
  }
  if (synchronous_) {
    look_ahead_task_.join();
    pool_.wait_as_guest([this] {
      const std::lock_guard lock(mutex_);
      return aborted_ || (ready_.empty() && taken_ == 0);
    });
  }
  return failed_ ? kFailed : kOk;
}

void SourceQueue::update(const CodingParams& params) {
  const uint32_t matrix = preparation_.matrix();
  preparation_.update(params);
  if (preparation_.matrix() != matrix) new_matrix_ = true;
  masking_.update(params.settings);
  full_range_ = params.settings.VideoFullRange;
}

// Only the host's thread takes slots, so a slot that is free here stays free until the frame is accepted.
QueuedFrame* SourceQueue::take_slot() {
  const auto is_free = [](const Owned<QueuedFrame>& slot) { return !slot->in_use && slot->pins == 0; };
  auto slot = slots_.end();
  const auto may_go_on = [&] {
    const std::lock_guard lock(mutex_);
    slot = std::ranges::find_if(slots_, is_free);
    const bool one_is_left = slot != slots_.end() || slots_.size() < slot_count_;
    return aborted_ || (one_is_left && !(flushed_ && !ready_.empty()));
  };
  // While the workers are busy with pictures, this thread looks ahead itself before it waits.
  while (!may_go_on() && look_ahead_task_.help()) {
  }
  pool_.wait_as_guest(may_go_on);
  if (aborted_) return nullptr;
  if (slot != slots_.end()) return slot->get();
  slots_.push_back(make_owned<QueuedFrame>(memory_, *params_, memory_, &plane_memory_));
  slots_.back()->following.reserve(look_ahead_);
  return slots_.back().get();
}

SourceQueue::Result SourceQueue::fill(QueuedFrame& frame, const EncodeRequest& request) {
  frame.stamp(request);
  copy_user_data(request.idr_user_data, frame.own_idr_user_data, host_);
  copy_user_data(request.user_data, frame.own_user_data, host_);
  if (parse_ancillary(frame.own_user_data, frame.own_ancillary, host_))
    frame.ancillary = &frame.own_ancillary;
  if (frame.is_given()) return kOk;
  switch (preparation_.prepare(request, frame)) {
    case CscResult::kOk:
      masking_.measure(frame);
      analysis_->measure_luma(frame);
      return kOk;
    case CscResult::kInvalid:
      return kNotConverted;
    default:
      return kFailed;
  }
}

void SourceQueue::accept(QueuedFrame& frame, const EncodeRequest& request) {
  const InternalSettings& settings = params_->settings;
  frame.input_number = next_number_++;
  frame.changes_colours = std::exchange(last_full_range_, full_range_) != full_range_;
  if (needs_matrix(request.frame.fourcc) && std::exchange(new_matrix_, false)) frame.changes_colours = true;
  if (frame.changes_colours) frame.type_request = kRequestIdr;  // whatever the host has asked for
  // Top and bottom fields also alternate across a flush.
  frame.pic_struct = pic_struct_of_frame(settings, flushed_frames_ + frame.input_number, frame.pic_struct);
  frame.field_count = field_count_of(frame.pic_struct);
  frame.timing.tick = next_tick_;
  next_tick_ += frame.field_count;
  bool idle;
  {
    const std::lock_guard lock(mutex_);
    frame.in_use = true;
    flushed_ = false;
    arrived_.push_back(&frame);
    idle = !std::exchange(looking_ahead_, true);
  }
  if (idle) start_look_ahead();
}

void SourceQueue::start_look_ahead() {
  try {
    look_ahead_task_.fork([this] { decide_arrived(); });
  } catch (const std::bad_alloc&) {
    decide_arrived();
  }
}

// Decides the types and the order of the frames that have arrived, while the host's thread brings more of
// them.
void SourceQueue::decide_arrived() try {
  for (;;) {
    {
      const std::lock_guard lock(mutex_);
      looking_ahead_ = !arrived_.empty() && !aborted_;
      if (!looking_ahead_) return;
      const auto end = arrived_.begin() + static_cast<ptrdiff_t>(std::min(arrived_.size(), kFramesAtOnce));
      looked_at_.assign(arrived_.begin(), end);
      arrived_.erase(arrived_.begin(), end);
    }
    if (looked_at_.size() > 1 && params_->settings.EnableSCD != 0) window_.compare_ahead(looked_at_, pool_);
    for (QueuedFrame* const frame : looked_at_) place(*frame);
    looked_at_.clear();
    {
      const std::lock_guard lock(mutex_);
      publish();
    }
    pool_.look_again();  // a slot may have lost its last pin
  }
} catch (const std::bad_alloc&) {
  failed_ = true;
  abort();
}

void SourceQueue::place(QueuedFrame& frame) {
  if (frame.is_given()) {
    // A given access unit has no samples to compare with, so the scene window ends in front of it.
    if (QueuedFrame* last = window_.advance(nullptr)) arrange(*last);
    arrange(frame);
  } else if (params_->settings.EnableSCD == 0) {
    arrange(frame);
  } else if (QueuedFrame* current = window_.advance(&frame)) {
    arrange(*current);
  }
}

// Decides a frame's type and puts it into coding order.
void SourceQueue::arrange(QueuedFrame& frame) {
  if (!frame.is_given()) order_.measure(frame);
  // Coded behind the IDR picture, the frames before it would be taken for frames of the new colours. Those
  // that lead the first intra frame, which has number 0 at the latest, have no other anchor than themselves.
  if (frame.changes_colours) finish_group(frame.input_number <= 0);
  types_.decide(frame);
  hand_over_user_data(frame);
  if (frame.idr && params_->settings.LeadingBFrames == 0) finish_group(false);
  order_.put(frame, decided_);
}

// Makes the last of the held B frames the anchor of the others, because no later one can be.
void SourceQueue::finish_group(bool input_ends) {
  QueuedFrame* const last = order_.take_last_held();
  if (!last) return;
  types_.make_anchor(*last, input_ends);
  last->flushed = true;
  hand_over_user_data(*last);
  order_.put(*last, decided_);
}

void SourceQueue::hand_over_user_data(QueuedFrame& frame) {
  UserDataList& given = frame.own_idr_user_data;
  if (!given.empty()) idr_user_data_ = std::exchange(given, UserDataList(memory_));
  if (!frame.idr || idr_user_data_.empty()) return;
  given = std::exchange(idr_user_data_, UserDataList(memory_));
  frame.idr_user_data = &given;
}

void SourceQueue::publish() {
  ready_.insert(ready_.end(), decided_.begin(), decided_.end());
  decided_.clear();
  bell_.ring();
}

void SourceQueue::flush() {
  look_ahead_task_.join();
  if (failed_) throw OutOfMemory();
  if (QueuedFrame* last = window_.advance(nullptr)) arrange(*last);
  finish_group(true);
  order_.forget_references();
  types_.restart();
  flushed_frames_ += std::exchange(next_number_, 0);

  const std::lock_guard lock(mutex_);
  publish();
  flushed_ = true;
}

void SourceQueue::skip_ticks(uint32_t ticks) {
  next_tick_ += ticks;
  next_number_ = 0;  // no frame behind the stream leads the first intra frame
  order_.skip_ticks(ticks);
}

SourceFrame* SourceQueue::take_frame() {
  std::unique_lock lock(mutex_);
  if (aborted_ || ready_.empty() || (!flushed_ && ready_.size() <= look_ahead_)) return nullptr;
  QueuedFrame* const frame = ready_.front();
  ready_.erase(ready_.begin());
  ++taken_;
  frame->following.clear();
  for (size_t i = 0; i < std::min(look_ahead_, ready_.size()); ++i)
    frame->following.push_back(ready_[i]->info());
  frame->more_follow = frame->following.size() == look_ahead_;
  const bool all_taken = ready_.empty();
  lock.unlock();
  if (all_taken) pool_.look_again();
  return frame;
}

bool SourceQueue::ended() const {
  const std::lock_guard lock(mutex_);
  return flushed_ && ready_.empty();
}

void SourceQueue::release_frame(SourceFrame* frame) {
  {
    const std::lock_guard lock(mutex_);
    static_cast<QueuedFrame*>(frame)->in_use = false;
    --taken_;
  }
  pool_.look_again();
}

void SourceQueue::abort() {
  aborted_ = true;
  bell_.ring();
  pool_.look_again();
}

}  // namespace h264out
