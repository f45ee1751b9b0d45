/*
 * Turns pieces of a coded stream into delivered pictures, in one of two modes: passing through or
 * recoding. The splitter cuts the bytes into NAL units, and take_unit() gives each one to the
 * pass-through or the recoder. A picture that comes out gets its times from place() and goes to
 * the reporter through deliver(), while count_picture() books its size in the buffer model. The
 * host's time stamps travel beside the bytes, from of_piece_ through of_next_ to of_picture_.
 * Collecting user data uses a splitter of its own and leaves this path alone.
 */
#include "engine/transrate_entry.h"

#include <h264out/fourcc.h>

#include <algorithm>
#include <cstring>
#include <utility>

#include "reader/sei_reader.h"
#include "reader/slice_header_reader.h"
#include "runtime/clock.h"

namespace h264out {
namespace {

Recoder::Target recoder_target(const InternalSettings& settings) {
  return {.bit_rate = settings.AvgBitrate,
          .cabac = settings.EntropyMode != kEntropyCavlc,
          .frame_rate = static_cast<double>(settings.TimeScale) / settings.NumUnitsInTick};
}

// Whether such NAL units stand in front of the slices of their picture (clause 7.4.1.2.3).
constexpr bool is_leading(int type) {
  // In the standard's numbers this accepts 6 to 9 and 13 to 18. Types 10 to 12 (end of sequence,
  // end of stream, filler data) follow the slices of their picture.
  constexpr int kLastReserved = 18;
  return (type >= kNalSei && type <= kNalAccessUnitDelimiter) ||
         (type >= kNalSpsExtension && type <= kLastReserved);
}

// Describes a picture for the host's hook. The host gets it as it is displayed, without the samples that the
// stream crops.
RecodedPicture recoded_picture(const Recoder::Shown& shown, PictureType type) {
  const SeqParams& seq = *shown.seq;
  const bool is_420 = seq.chroma_format_idc == kChroma420;
  // Where fields are allowed, a map unit and a vertical crop step cover twice as many lines. With
  // 34 map units in 4:2:0 and a bottom crop of 2, the height is 16 * 34 * 2 - 4 * 2 = 1080.
  const int32_t field_lines = seq.frame_mbs_only_flag ? 1 : 2;
  const int32_t unit_y = (is_420 ? 2 : 1) * field_lines;
  const int32_t left = 2 * seq.frame_crop_left_offset, top = unit_y * seq.frame_crop_top_offset;
  // One size serves all planes, so a single depth above 8 bits makes every sample two bytes.
  const int32_t sample_size = std::max(seq.bit_depth_luma_minus8, seq.bit_depth_chroma_minus8) > 0 ? 2 : 1;

  RecodedPicture picture = {};
  picture.width = 16 * (seq.pic_width_in_mbs_minus1 + 1) - left - 2 * seq.frame_crop_right_offset;
  picture.height = 16 * (seq.pic_height_in_map_units_minus1 + 1) * field_lines - top -
                   unit_y * seq.frame_crop_bottom_offset;
  picture.fourcc = is_420 ? H264OUT_FOURCC_I420 : H264OUT_FOURCC_I422;
  picture.type = type == kPictureI ? 0 : type == kPictureP ? 1 : 2;
  for (int i = 0; i < 3; ++i) {
    // Chroma has half the columns in both formats, but half the lines only in 4:2:0. Line sizes
    // count bytes, so only x is multiplied by the sample size.
    const int32_t x = i == 0 ? left : left / 2, y = i == 0 || !is_420 ? top : top / 2;
    picture.line_size[i] = shown.view.line_size[i];
    picture.plane[i] = static_cast<const uint8_t*>(shown.view.plane[i]) +
                       static_cast<ptrdiff_t>(y) * picture.line_size[i] + x * sample_size;
  }
  picture.bit_depth_luma = 8 + seq.bit_depth_luma_minus8;
  picture.bit_depth_chroma = 8 + seq.bit_depth_chroma_minus8;
  picture.order = shown.order;
  return picture;
}

}  // namespace

// The initialisers of recoder_ and pass_ read settings_, so it must stay declared before them.
TransrateEntry::TransrateEntry(const Setup& setup)
    : setup_(setup),
      settings_(setup.settings),
      splitter_(setup.memory),
      recoder_({.target = recoder_target(settings_), .shown = setup.hook != nullptr, .level = setup.level},
               setup.memory),
      pass_(recoder_target(settings_).frame_rate, setup.memory),
      side_splitter_(setup.memory),
      side_rbsp_(setup.memory),
      user_data_(setup.memory),
      items_(setup.memory) {}

// Only the first reason is told in each call, since a stream that can't be used has one in every NAL unit.
bool TransrateEntry::fail(const char* reason) {
  if (!std::exchange(told_, true))
    setup_.host.err_printf("H.264/AVC Error: The coded stream can't be used: %s.", reason);
  return false;
}

bool TransrateEntry::put(const StreamPiece& piece) {
  start_ms_ = clock_ms();
  told_ = false;
  of_piece_ = {.time_stamp = {}, .size = 0, .number_offset = piece.number_offset};
  if (piece.time_stamp != nullptr) {
    of_piece_.size = of_piece_.time_stamp.size();
    std::memcpy(of_piece_.time_stamp.data(), piece.time_stamp, of_piece_.size);
  }
  // The settings are copied at the first piece only. What the host changes later takes effect with
  // the next stream.
  if (!begun_) {
    begun_ = true;
    mode_ = piece.mode;
    settings_ = setup_.settings;
    recoder_.set_target(recoder_target(settings_));
    pass_.set_frame_rate(recoder_target(settings_).frame_rate);
    setup_.coder.begin_stream();
  }
  // If the splitter is in the middle of a unit, that unit began in an earlier piece, and of_next_
  // must keep the data of that piece.
  if (!splitter_.collecting()) of_next_ = of_piece_;

  std::span<const uint8_t> bytes = piece.bytes;
  bool good = true;
  while (!bytes.empty() && !setup_.reporter.failed()) {
    bytes = bytes.subspan(splitter_.feed(bytes));
    if (splitter_.too_long()) {
      recoder_.drop_picture();
      pass_.drop_picture();
      of_next_ = of_piece_;
      good = fail("a NAL unit is too large");
    } else if (splitter_.complete()) {
      // take_unit() stands first so that it also runs after a failure; otherwise one lost picture
      // would hold back all later ones of this piece.
      good = take_unit() && good;
    }
  }
  return good;
}

bool TransrateEntry::end_stream() {
  if (!begun_) return true;
  start_ms_ = clock_ms();
  told_ = false;
  // No further start code will mark the end of the last unit, so finish() closes it, and it then
  // takes the usual way.
  bool good = !splitter_.finish() || take_unit();
  splitter_.reset();
  if (mode_ == StreamPiece::kPass) {
    pass_.finish();
    good = pass_run() && good;
    // Units after the last picture still add to its size, so it can be booked only here. The
    // recoding branch has booked its pictures in recode_picture().
    count_picture();
  } else {
    const char* const reason = recoder_.finish();
    if (reason != nullptr) good = fail(reason);
    show_picture();
  }
  begun_ = false;
  return good;
}

// Unlike end_stream(), this calls neither pass_run() nor show_picture(), so the reporter and the
// hook get nothing, and no reason is told.
void TransrateEntry::abort() {
  splitter_.reset();
  side_splitter_.reset();
  recoder_.finish();
  pass_.drop_picture();
  pass_.finish();
  shown_ = {};
  begun_ = false;
}

// Returns false if a picture is lost: that of the unit, or an incomplete one before it.
bool TransrateEntry::take_unit() {
  const std::span<const uint8_t> unit = splitter_.unit();
  const int type = unit[0] & 31;
  const bool passes = mode_ == StreamPiece::kPass;
  const char* const reason = passes ? pass_.take(unit) : recoder_.take(unit);
  const bool whole = reason == nullptr || fail(reason);
  const bool is_slice = type <= kNalIdrSlice;
  // This must come before the delivery below, where place() reads of_picture_, and before of_next_
  // moves on to the current piece.
  if (is_slice && (passes ? pass_.picture().has_value() : recoder_.has_begun())) of_picture_ = of_next_;
  // Delivery is tried even if the unit was refused, since a picture may be ready all the same.
  const bool delivered = passes ? pass_run() : !recoder_.has_picture() || recode_picture();
  // This piece holds the beginning of the next NAL unit, which may be the first of another picture. So that
  // picture gets the time stamp of this piece.
  if (!is_leading(type)) of_next_ = of_piece_;
  // Leading units leave of_next_ alone: if an SEI unit begins in one piece and its slice in the
  // next, the picture gets the time stamp of the first.
  return delivered && whole;
}

// Counts a picture among all others of the session, and fills in what the host is told of it.
TransrateEntry::Place TransrateEntry::place(const StreamPictureInfo& info) {
  Place place;
  place.times = setup_.coder.place_stream_picture({.field = info.field,
                                                   .second_field = info.second_field,
                                                   .idr = info.idr,
                                                   .idr_pic_id = info.idr_pic_id,
                                                   .fixed_headers = mode_ == StreamPiece::kPass,
                                                   .display = info.display,
                                                   .output_delay = info.output_delay});
  const StreamTimes& times = place.times;
  const uint32_t duration = info.field ? 1 : 2;
  // Exchanging the start time splits the time of a call among its pictures: each one is measured
  // from where the one before was placed.
  place.report = {.second_field = info.second_field,
                  .duration_ticks = duration,
                  .frame_rate = info.frame_rate,
                  .removal_delay = times.ticks_since_bp,
                  .start_ms = std::exchange(start_ms_, clock_ms())};

  OutputRecord& record = place.record;
  record.settings = &settings_;
  if (of_picture_.size != 0) {
    // The record points into of_picture_, so it must be delivered before the next picture begins.
    record.private_data = of_picture_.time_stamp.data();
    record.private_size = static_cast<uint32_t>(of_picture_.size);
  }
  record.picture_type = info.type;
  record.idr = info.idr;
  record.field = info.field;
  record.display_count = times.display_number + settings_.PicNumOffset;
  record.coding_count = times.coding_number + settings_.PicNumOffset;
  // The result wraps to 32 bits: with a number_offset of 4294967294, no pulldown offset and a tick
  // of 5, the count is 3.
  const auto host_field = [&](uint32_t tick) {
    return static_cast<int32_t>(of_picture_.number_offset + settings_.PulldownFieldOffset + tick);
  };
  record.presentation_count = host_field(times.display_time);
  record.decoding_count = host_field(times.start_time);
  if (info.tells_delay) record.output_delay = info.output_delay;

  // Books the picture before this one, which needs the old removal_. The order of these two
  // statements must stay.
  count_picture();
  removal_ = {
      .ticks = times.ticks_since_bp, .duration = times.removal_lead + duration, .begins_period = info.idr};
  return place;
}

// Tells the buffer model the size of the last picture.
void TransrateEntry::count_picture() {
  // Zero bits mean that nothing is waiting, so a second call for the same picture does nothing.
  if (picture_bits_ > 0) setup_.coder.buffer_model().count_stream_picture(removal_, picture_bits_);
  picture_bits_ = 0;
}

bool TransrateEntry::deliver(Place& place, std::span<const uint8_t> unit) {
  place.record.data = unit.data();
  place.record.size = static_cast<int32_t>(unit.size());
  place.record.sizes.actual_bits = 8 * place.record.size;
  return setup_.reporter.deliver_stream_picture(place.record, place.report, setup_.coder.buffer_model());
}

bool TransrateEntry::pass_run() {
  const std::span<const uint8_t> run = pass_.run();
  if (run.empty()) return true;
  // A run without a picture belongs to the picture before. A picture of 1000 bytes followed by
  // such a run of 200 is booked as 9600 bits.
  if (!pass_.picture()) {
    picture_bits_ += 8 * static_cast<int64_t>(run.size());
    return setup_.reporter.deliver_stream_unit(run);
  }
  // place() books and clears picture_bits_ for the previous picture, so the new size may be stored
  // only afterwards.
  Place picture = place(*pass_.picture());
  picture_bits_ = 8 * static_cast<int64_t>(run.size());
  return deliver(picture, run);
}

bool TransrateEntry::recode_picture() {
  const StreamPictureInfo info = recoder_.info();
  if (!info.second_field) show_picture();  // shows a field whose second one never came
  const HrdState& buffer = setup_.coder.buffer_model().hrd();
  Place picture = place(info);
  const StreamTimes& times = picture.times;
  // The header fields are unsigned, so a presentation count below 0 is written as 0.
  HeaderTiming timing = {
      .cpb_removal_delay = times.ticks_since_bp,
      .dpb_output_delay = times.output_delay,
      .clock_field = static_cast<uint32_t>(std::max(picture.record.presentation_count, 0))};
  if (info.idr) {
    timing.initial_cpb_removal_delay = buffer.initial_cpb_removal_delay(times.ticks_since_bp);
    timing.initial_cpb_removal_delay_offset = buffer.initial_cpb_removal_delay_offset(times.ticks_since_bp);
  }
  const std::span<const uint8_t> unit = recoder_.code(timing, times.idr_pic_id);
  picture_bits_ = 8 * static_cast<int64_t>(unit.size());
  // The size is final here, so it is booked before deliver() passes the buffer model to the
  // reporter.
  count_picture();
  if (!deliver(picture, unit)) return false;

  if (setup_.hook == nullptr) return true;
  const int32_t type = info.second_field ? shown_.type : -1;
  shown_ = recoded_picture(recoder_.shown(), info.type);
  if (type >= 0) shown_.type = type;
  is_field_ = info.field;
  if (!info.second_field) shown_number_ = picture.record.presentation_count / 2;
  if (recoder_.shown().whole) show_picture();
  return true;
}

void TransrateEntry::show_picture() {
  // A width of 0 means that no picture is waiting. shown_ is filled only if there is a hook, so
  // the hook needs no test here.
  if (shown_.width > 0) setup_.hook(&shown_, shown_number_, is_field_, 1);
  shown_ = {};
}

bool TransrateEntry::collect_user_data(std::span<const uint8_t> bytes, const HostUserDataItem*& list) {
  list = nullptr;
  user_data_.clear();
  items_.clear();
  told_ = false;
  bool good = true;
  // The loop goes on after a failure, so that the splitter has read all bytes and stays in step
  // with the stream for the next call.
  while (!bytes.empty()) {
    bytes = bytes.subspan(side_splitter_.feed(bytes));
    if (side_splitter_.too_long()) good = fail("a NAL unit is too large");
    if (!side_splitter_.complete()) continue;
    const int type = side_splitter_.unit()[0] & 31;
    if (type == kNalSei) read_user_data(side_splitter_.unit());
    if (type >= kNalPartitionA && type <= kNalPartitionC) good = fail("data partitions are not supported");
  }
  if (!good) return false;
  for (const UserData& data : user_data_)
    items_.push_back({.type = data.kind,
                      .size = static_cast<uint32_t>(data.payload.size()),
                      .data = data.payload.data(),
                      .reserved_1 = 0,
                      .next = nullptr,
                      .reserved_2 = 0});
  // The items are linked only when all are in place, because a growing vector moves them and would
  // leave the pointers dangling.
  for (size_t i = 1; i < items_.size(); ++i) items_[i - 1].next = &items_[i];
  if (!items_.empty()) list = items_.data();
  return true;
}

void TransrateEntry::read_user_data(std::span<const uint8_t> unit) {
  side_rbsp_.clear();
  unescape_nal_unit(unit, side_rbsp_);
  std::span<const uint8_t> rbsp = side_rbsp_;
  for (SeiPayload message; next_sei_message(rbsp, message);) {
    constexpr uint32_t kRegistered = 4, kUnregistered = 5;
    if (message.type != kRegistered && message.type != kUnregistered) continue;
    // The payload is copied because side_rbsp_ is filled anew for the next SEI unit, while the
    // list must last until the next call.
    user_data_.push_back(
        {message.type == kRegistered ? uint32_t{H264OUT_USER_DATA_REGISTERED}
                                     : uint32_t{H264OUT_USER_DATA_UNREGISTERED},
         std::pmr::vector<uint8_t>(message.payload.begin(), message.payload.end(), setup_.memory)});
  }
}

}  // namespace h264out
