#include "inque/source_queue.h"

#include <algorithm>
#include <utility>

#include "inque/user_data.h"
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
  const CscFourcc* const code = csc_find_fourcc(fourcc);
  return code != nullptr && csc_format_info(code->format).model != CscModel::kYcc;
}

}  // namespace

src_queue_c::src_queue_c(const SessionParams& session, SharedThreadPool& pool, Bell& bell,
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
      next_tick_(session.tick_start),
      full_range_(params_->settings.VideoFullRange),
      last_full_range_(full_range_),
      analysis_(make_frame_analysis(*params_, pool, kernel_level(*params_), memory)),
      window_(*params_, *analysis_),
      types_(params_->settings),
      order_(params_->settings, session.tick_start, *analysis_, memory),
      looked_at_(memory),
      decided_(memory),
      idr_user_data_(memory),
      arrived_(memory),
      ready_(memory),
      look_ahead_task_(pool) {
  slots_.reserve(slot_count_);
  for (auto* const frames : {&arrived_, &looked_at_, &decided_, &ready_}) frames->reserve(slot_count_);
}

src_queue_c::Result src_queue_c::PutFrame(const EncodeRequest& request) {
  try {
    src_frame_c* const frame = take_slot();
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

void src_queue_c::Update(const CodingParams& params) {
  const uint32_t matrix = preparation_.matrix();
  preparation_.Update(params);
  if (preparation_.matrix() != matrix) new_matrix_ = true;
  masking_.Update(params.settings);
  full_range_ = params.settings.VideoFullRange;
}

// Only the host's thread takes slots, so a slot that is free here stays free until the frame is accepted.
src_frame_c* src_queue_c::take_slot() {
  const auto is_free = [](const Owned<src_frame_c>& slot) { return !slot->in_use && slot->pins == 0; };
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
  slots_.push_back(make_owned<src_frame_c>(memory_, *params_, memory_, &plane_memory_));
  slots_.back()->following.reserve(look_ahead_);
  return slots_.back().get();
}

src_queue_c::Result src_queue_c::fill(src_frame_c& frame, const EncodeRequest& request) {
  frame.Stamp(request);
  copy_user_data(request.idr_user_data, frame.own_idr_user_data, host_);
  copy_user_data(request.user_data, frame.own_user_data, host_);
  if (parse_ancillary(frame.own_user_data, frame.own_ancillary, host_))
    frame.ancillary = &frame.own_ancillary;
  if (frame.is_given()) return kOk;
  switch (preparation_.Prepare(request, frame)) {
    case CscResult::kOk:
      masking_.Measure(frame);
      analysis_->MeasureLuma(frame);
      return kOk;
    case CscResult::kInvalid:
      return kNotConverted;
    default:
      return kFailed;
  }
}

void src_queue_c::accept(src_frame_c& frame, const EncodeRequest& request) {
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

void src_queue_c::start_look_ahead() {
  try {
    look_ahead_task_.fork([this] { decide_arrived(); });
  } catch (const std::bad_alloc&) {
    decide_arrived();
  }
}

// Decides the types and the order of the frames that have arrived, while the host's thread brings more of
// them.
void src_queue_c::decide_arrived() try {
  for (;;) {
    {
      const std::lock_guard lock(mutex_);
      looking_ahead_ = !arrived_.empty() && !aborted_;
      if (!looking_ahead_) return;
      const auto end = arrived_.begin() + static_cast<ptrdiff_t>(std::min(arrived_.size(), kFramesAtOnce));
      looked_at_.assign(arrived_.begin(), end);
      arrived_.erase(arrived_.begin(), end);
    }
    if (looked_at_.size() > 1 && params_->settings.EnableSCD != 0) window_.CompareAhead(looked_at_, pool_);
    for (src_frame_c* const frame : looked_at_) place(*frame);
    looked_at_.clear();
    {
      const std::lock_guard lock(mutex_);
      publish();
    }
    pool_.look_again();  // a slot may have lost its last pin
  }
} catch (const std::bad_alloc&) {
  failed_ = true;
  Abort();
}

void src_queue_c::place(src_frame_c& frame) {
  if (frame.is_given()) {
    // A given access unit has no samples to compare with, so the scene window ends in front of it.
    if (src_frame_c* last = window_.Advance(nullptr)) arrange(*last);
    arrange(frame);
  } else if (params_->settings.EnableSCD == 0) {
    arrange(frame);
  } else if (src_frame_c* current = window_.Advance(&frame)) {
    arrange(*current);
  }
}

// Decides a frame's type and puts it into coding order.
void src_queue_c::arrange(src_frame_c& frame) {
  if (!frame.is_given()) order_.Measure(frame);
  // Coded behind the IDR picture, the frames before it would be taken for frames of the new colours. Those
  // that lead the first intra frame, which has number 0 at the latest, have no other anchor than themselves.
  if (frame.changes_colours) finish_group(frame.input_number <= 0);
  types_.Decide(frame);
  hand_over_user_data(frame);
  if (frame.idr && params_->settings.LeadingBFrames == 0) finish_group(false);
  order_.Put(frame, decided_);
}

// Makes the last of the held B frames the anchor of the others, because no later one can be.
void src_queue_c::finish_group(bool input_ends) {
  src_frame_c* const last = order_.TakeLastHeld();
  if (!last) return;
  types_.MakeAnchor(*last, input_ends);
  last->flushed = true;
  hand_over_user_data(*last);
  order_.Put(*last, decided_);
}

void src_queue_c::hand_over_user_data(src_frame_c& frame) {
  UserDataList& given = frame.own_idr_user_data;
  if (!given.empty()) idr_user_data_ = std::exchange(given, UserDataList(memory_));
  if (!frame.idr || idr_user_data_.empty()) return;
  given = std::exchange(idr_user_data_, UserDataList(memory_));
  frame.idr_user_data = &given;
}

void src_queue_c::publish() {
  ready_.insert(ready_.end(), decided_.begin(), decided_.end());
  decided_.clear();
  bell_.ring();
}

void src_queue_c::Flush() {
  look_ahead_task_.join();
  if (failed_) throw OutOfMemory();
  if (src_frame_c* last = window_.Advance(nullptr)) arrange(*last);
  finish_group(true);
  order_.ForgetReferences();
  types_.Restart();
  flushed_frames_ += std::exchange(next_number_, 0);

  const std::lock_guard lock(mutex_);
  publish();
  flushed_ = true;
}

void src_queue_c::SkipTicks(uint32_t ticks) {
  next_tick_ += ticks;
  next_number_ = 0;  // no frame behind the stream leads the first intra frame
  order_.SkipTicks(ticks);
}

SourceFrame* src_queue_c::GetFrame() {
  std::unique_lock lock(mutex_);
  if (aborted_ || ready_.empty() || (!flushed_ && ready_.size() <= look_ahead_)) return nullptr;
  src_frame_c* const frame = ready_.front();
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

bool src_queue_c::Ended() const {
  const std::lock_guard lock(mutex_);
  return flushed_ && ready_.empty();
}

void src_queue_c::ReleaseFrame(SourceFrame* frame) {
  {
    const std::lock_guard lock(mutex_);
    static_cast<src_frame_c*>(frame)->in_use = false;
    --taken_;
  }
  pool_.look_again();
}

void src_queue_c::Abort() {
  aborted_ = true;
  bell_.ring();
  pool_.look_again();
}

}  // namespace h264out
