// Hosts that do whatever they may, at random and for long. Every frame that an encoder has accepted comes out
// once, or its host is told that frames are lost; no call waits for ever; and all memory comes back.
//
// H264OUT_HARD_USE_FRAMES sets the number of frames that a test puts, H264OUT_HARD_USE_SEED the seed.
#include <gtest/gtest.h>
#include <h264out/h264out.h>
#include <malloc.h>

#include <algorithm>
#include <array>
#include <cstring>
#include <deque>
#include <functional>
#include <map>
#include <random>
#include <string>
#include <thread>
#include <vector>

#include "recording_stream.h"
#include "small_pictures.h"
#include "watchdog.h"

namespace {

// The picture is 3 by 2 macroblocks of 16 samples, small enough to code thousands in one test. In
// I420 it takes 48 * 32 * 3 / 2 = 2304 bytes, which is what must follow a pointer into the
// samples.
constexpr int32_t kWidth = 48, kHeight = 32;
// 1,080,000 ticks, without a remainder, so dividing a time stamp by it gives back the exact frame
// number: 3,240,000 / 1,080,000 = 3.
constexpr int64_t kFrameTicks = 27'000'000 / 25;  // the time stamp of a frame is its number of these

// What a host lends its encoders. Host functions get no data, so each host has its own.
struct Services {
  // Atomic, because the threads of an encoder may allocate and free while the host's own thread
  // reads or sets these values.
  std::atomic<int64_t> bytes_in_use = 0;
  std::atomic<int> blocks_in_use = 0;
  std::atomic<uint32_t> mallocs = 0;
  std::atomic<uint32_t> refuse_every = 0;  // 0: memory never runs out
  std::atomic<int> errors = 0;             // how many were printed
};
constexpr int kHosts = 3;
Services services[kHosts];

// A function for each host, since malloc's signature has no room for a host number; the template
// argument carries it. The count of mallocs advances only while refusal is on, and with
// refuse_every at 100 each hundredth counted call returns null. Sizes are those that
// malloc_usable_size reports, which host_free can ask for again, so that the sum returns to
// exactly zero once every block is back.
template <int Host>
void* host_malloc(size_t size) {
  Services& own = services[Host];
  const uint32_t every = own.refuse_every;
  if (every != 0 && ++own.mallocs % every == 0) return nullptr;
  void* const block = std::malloc(size);
  own.bytes_in_use += static_cast<int64_t>(malloc_usable_size(block));
  ++own.blocks_in_use;
  return block;
}

template <int Host>
void host_free(void* block) {
  services[Host].bytes_in_use -= static_cast<int64_t>(malloc_usable_size(block));
  --services[Host].blocks_in_use;
  std::free(block);
}

template <int Host>
void count_error(const char*, ...) {
  ++services[Host].errors;
}

// Names that are not listed yield null, so the library has to do without those services.
template <int Host>
HostFunction get_rc(const char* name) {
  const std::string wanted = name;
  if (wanted == "malloc") return reinterpret_cast<HostFunction>(host_malloc<Host>);
  if (wanted == "free") return reinterpret_cast<HostFunction>(host_free<Host>);
  if (wanted == "err_printf") return reinterpret_cast<HostFunction>(count_error<Host>);
  if (wanted == "wrn_printf" || wanted == "inf_printf") return reinterpret_cast<HostFunction>(print_nothing);
  return nullptr;
}
// Turns a host number known only at run time into the functions instantiated for it. A larger
// kHosts needs more entries here.
constexpr HostGetRc kGetRc[kHosts] = {get_rc<0>, get_rc<1>, get_rc<2>};

// The access units of a stream, which hosts put in place of frames.
const std::vector<std::vector<uint8_t>>& coded_units() {
  static const auto units = [] {
    RecordingStream stream;
    const Encoder encoder = make_encoder(quick_settings());
    h264OutVideoInit(encoder.get(), &stream, 0, nullptr);
    for (int i = 0; i < 8; ++i) SmallPicture(1, i).put(encoder.get());
    h264OutVideoDone(encoder.get(), 0);
    return stream.access_units();
  }();
  return units;
}

// Checks the output of a session: which frames have come out, and whether the bytes are those that were
// announced. Its functions run on the encoder's thread, and its results are read when no picture is on its
// way.
struct Bookkeeper : ByteStream {
  // ByteStream{} sets the callbacks that are not assigned below, such as copy_bytes, to null. The
  // lambdas capture nothing, as they must to become plain function pointers, and find their object
  // through self().
  Bookkeeper() : ByteStream{} {
    chunk_size = [](ByteStream* s) { return static_cast<uint32_t>(self(s).area.size()); };
    // Hands out the same area again and again, since only the sizes are checked and the coded
    // bytes may be overwritten. With requests_left at 3, three requests succeed and the fourth
    // gets null, as from a host whose output has failed.
    request = [](ByteStream* s, uint32_t) -> void* {
      return self(s).requests_left-- > 0 ? self(s).area.data() : nullptr;
    };
    confirm = [](ByteStream* s, uint32_t size) { self(s).bytes += size; };
    auxinfo = [](ByteStream* s, uint64_t, uint32_t id, void* data, uint32_t size) {
      self(s).take_message(id, data, size);
      return -1;  // nobody reads it
    };
  }

  // Copies the message instead of casting the pointer, so that its alignment does not matter, and
  // checks that both sides agree on its size.
  template <class Message>
  static Message read(const void* data, uint32_t size) {
    Message message;
    EXPECT_EQ(size, sizeof message);
    std::memcpy(&message, data, sizeof message);
    return message;
  }

  // The messages of one access unit arrive in parts: the picture info tells its fields, the host
  // data its frame, and the timing message closes it. Only then are the fields credited, so a
  // frame coded as one picture gets 2 at once and a frame coded as two field pictures gets 1 + 1.
  void take_message(uint32_t id, const void* data, uint32_t size) {
    watchdog->moved();
    if (id == H264OUT_MESSAGE_PICTURE_INFO) {
      fields = read<PictureInfoMessage>(data, size).frame_picture != 0 ? 2 : 1;
      if (call_back) call_back();
    } else if (id == H264OUT_MESSAGE_HOST_DATA) {
      frame = read<FrameTimeStamp>(data, size).time / kFrameTicks;
    } else if (id == H264OUT_MESSAGE_TIMING) {
      const auto timing = read<TimingMessage>(data, size);
      // The size announced must equal the sum of what confirm() was told since the timing message
      // before.
      EXPECT_EQ(timing.size, bytes) << "frame " << frame;
      EXPECT_LE(timing.decoding_time, timing.presentation_time) << "frame " << frame;
      // Decoding times may repeat but not go back. The start value INT64_MIN lets the first unit
      // pass.
      EXPECT_GE(timing.decoding_time, decoding_time) << "frame " << frame;
      decoding_time = timing.decoding_time;
      // A unit without picture info leaves fields at 0 and must not create an entry, or its frame
      // would look as if it had come out.
      if (fields != 0) fields_out[frame] += fields;
      fields = 0;
      bytes = 0;
    }
  }

  static Bookkeeper& self(ByteStream* stream) { return *static_cast<Bookkeeper*>(stream); }

  // Must be set before the session starts, since every message reports to it.
  Watchdog* watchdog = nullptr;
  // If set, runs inside the picture info message, while the encoder is in the middle of its work.
  std::function<void()> call_back;
  // Also the chunk size, so an access unit of more than 700 bytes cannot fit into one request.
  std::array<uint8_t, 700> area;
  int requests_left = 1 << 30;

  uint32_t bytes = 0;  // of the access unit on its way
  int fields = 0;
  int64_t frame = 0;
  int64_t decoding_time = INT64_MIN;  // of the access unit before
  std::map<int64_t, int> fields_out;  // by frame
};

// Keeps the statistics of two-pass coding, and sometimes fails at it.
struct StatisticsKeeper : ByteStream {
  // A start command drops the statistics of the session before, picture records are appended, and
  // a later pass asks for the size and reads from the beginning. The answer is 0 to every command,
  // even to a query when nothing is stored, so a second pass can meet an empty store.
  StatisticsKeeper() : ByteStream{} {
    auxinfo = [](ByteStream* s, uint64_t, uint32_t id, void* data, uint32_t size) {
      std::vector<uint8_t>& stored = static_cast<StatisticsKeeper*>(s)->stored;
      const auto* const bytes = static_cast<const uint8_t*>(data);
      if (id == H264OUT_STATISTICS_START) stored.clear();
      if (id == H264OUT_STATISTICS_PICTURE) stored.insert(stored.end(), bytes, bytes + size);
      if (id == H264OUT_STATISTICS_READ) std::copy_n(stored.begin(), size, static_cast<uint8_t*>(data));
      if (id == H264OUT_STATISTICS_SIZE) *static_cast<uint32_t*>(data) = static_cast<uint32_t>(stored.size());
      return 0;
    };
  }
  std::vector<uint8_t> stored;
};

// One host with its own services, random numbers and buffers, used from one thread. It has one
// encoder at a time; whatever an encoder may still touch after a call has returned lives in
// members that outlast it.
class HardHost {
 public:
  // The services are global, so a refusal set by an earlier test has to be switched off here. The
  // samples are noise, of which any offset gives another picture.
  HardHost(int number, uint32_t seed, Watchdog& watchdog)
      : own_(services[number]), get_rc_(kGetRc[number]), random_(seed), watchdog_(watchdog) {
    own_.refuse_every = 0;
    for (uint8_t& sample : samples_) sample = static_cast<uint8_t>(any());
  }

  // Runs one session without mistakes of the host, and checks that the memory in use after a flush does not
  // grow.
  void run_evenly(int64_t frames) {
    EncoderSettings settings = random_settings();
    settings.detach_thread = 1;
    const Encoder encoder(h264OutVideoNew(get_rc_, &settings), h264OutVideoFree);
    Bookkeeper books;
    books.watchdog = &watchdog_;
    ASSERT_EQ(h264OutVideoInit(encoder.get(), &books, 0, nullptr), H264OUT_OK);
    int64_t bytes = 0;
    int blocks = 0;
    for (int64_t i = 1; i <= frames; ++i) {
      // The start moves by one byte with each frame, so successive pictures differ although they
      // come from the same noise.
      ASSERT_EQ(h264OutVideoPutFrame(encoder.get(), &samples_[static_cast<size_t>(i % 100)], 0, kWidth,
                                     kHeight, H264OUT_FOURCC_I420, 0, nullptr),
                H264OUT_OK);
      // Measured only just after a flush, when no frame is held back that would count as memory in
      // use.
      if (i % 100 != 0) continue;
      ASSERT_EQ(h264OutVideoFlush(encoder.get(), 0), H264OUT_OK);
      // The baseline is taken again at each flush of the first quarter, and then stays. With 3000
      // frames the last one is at frame 700. At least 400 frames are needed, or no flush falls
      // into the first quarter and the limit for bytes stays 0.
      if (i > frames / 4) continue;
      bytes = own_.bytes_in_use;  // of buffers that are made when they are first needed, and kept
      blocks = own_.blocks_in_use;
    }
    // Leaves room for buffers that appear late, but not for steady growth. With 3000 frames the
    // limit is 150 more blocks, while one block left behind per frame would add 2300 after the
    // baseline.
    EXPECT_LT(own_.bytes_in_use, bytes + bytes / 4);
    EXPECT_LT(own_.blocks_in_use, blocks + frames / 20);
  }

  // Makes one encoder after another until enough frame numbers are used up, refused frames
  // included. A failure in the current test ends the loop before the next encoder.
  void run(int64_t frames) {
    while (next_frame_ < frames && !testing::Test::HasFailure()) {
      // For one encoder in four, an allocation fails at regular intervals of 100 to 20,099 calls,
      // so it may hit creation, initialisation or coding.
      own_.refuse_every = one_in(4) ? 100 + pick(20'000) : 0;
      own_.errors = 0;
      {
        const EncoderSettings settings = hostile_settings();
        const Encoder encoder(h264OutVideoNew(get_rc_, &settings), h264OutVideoFree);
        for (int sessions = 1 + pick(3); encoder && sessions > 0; --sessions)
          if (!play_session(encoder.get())) break;
        // An encoder may be missing only for a reason the host can know: its memory was refused or
        // an error was printed.
        EXPECT_TRUE(encoder || own_.refuse_every != 0 || own_.errors > 0);
      }  // the encoder must end a session that is still running
      // Only after the encoder is gone, which until then may call the books and write previews of
      // a session left running. Then not one byte may still be in use.
      sessions_.clear();
      EXPECT_EQ(own_.bytes_in_use, 0);
    }
  }

 private:
  // What belongs to one session. The encoder holds pointers into it, so sessions and previews are
  // kept in deques, whose elements do not move when more are appended.
  struct Session {
    Bookkeeper books;
    // In ascending order, because frame numbers only grow; expect_nothing_else() searches it by
    // halves.
    std::vector<int64_t> accepted;
    std::deque<PreviewFrame> previews;
    std::vector<ChapterPoint> chapters;
  };

  uint32_t any() { return static_cast<uint32_t>(random_()); }
  int32_t pick(int32_t below) { return static_cast<int32_t>(any() % static_cast<uint32_t>(below)); }
  bool one_in(int32_t count) { return pick(count) == 0; }

  // Starts from the defaults of a type and a performance level, then draws many fields
  // independently. They may contradict each other, so the check at the end has to adjust them to a
  // set that an encoder can take.
  EncoderSettings random_settings() {
    // High stands twice and so is drawn in two cases of five.
    static constexpr int32_t kTypes[] = {H264OUT_TYPE_BASELINE, H264OUT_TYPE_MAIN, H264OUT_TYPE_HIGH,
                                         H264OUT_TYPE_HIGH, H264OUT_TYPE_HLS_WIFI_L1};
    EncoderSettings s{};
    h264OutVideoDefaultSettings(kTypes[pick(5)], kWidth, kHeight, 25, pick(3), get_rc_, &s, nullptr);
    h264OutVideoPerformance(&s, nullptr, pick(4), nullptr);
    s.width = kWidth;
    s.height = kHeight;
    s.level_id = 30;
    s.idr_interval = 1 + pick(40);
    s.reordering_delay = 1 + pick(8);
    s.b_slice_reference = pick(2);
    s.b_slice_pyramid = pick(2);
    s.adaptive_b_frames = pick(2);
    s.leading_b_frames = pick(2);
    s.vcsd_mode = pick(2);
    s.num_reference_frames = 1 + pick(4);
    s.bit_rate_mode = pick(4);
    s.hrd_maintain = pick(2);
    s.buffering = pick(2);
    s.encoding_buffering = pick(2);
    s.num_threads = pick(13);
    s.num_parallel_pics = pick(5);
    s.detach_thread = !one_in(8);
    s.slice_arg = pick(3);
    s.calc_quality = pick(4);
    s.video_pulldown_flag = one_in(3) ? pick(9) : 0;
    s.write_seq_end_code = pick(2);
    if (one_in(5)) s.max_frame_size[pick(4)] = 500 + pick(4000);
    h264OutVideoChkSettings(get_rc_, &s, H264OUT_CHECK_ADJUST, nullptr);
    return s;
  }

  // Settings in which sometimes any field holds any value.
  EncoderSettings hostile_settings() {
    // Seven times in eight the sound settings are returned as they are, so that most sessions get
    // as far as coding pictures.
    const EncoderSettings sound = random_settings();
    if (!one_in(8)) return sound;
    EncoderSettings settings = sound;
    // Overwrites up to five bytes wherever they fall in the record, without regard to the borders
    // of fields.
    for (int i = 0; i < 5; ++i)
      reinterpret_cast<uint8_t*>(&settings)[pick(sizeof settings)] = static_cast<uint8_t>(any());
    settings.width = sound.width;  // a picture for this test to code in time
    settings.height = sound.height;
    settings.video_type = sound.video_type;
    // Half of the damaged settings go to the encoder unadjusted, so that its own checks have to
    // deal with them.
    if (one_in(2)) h264OutVideoChkSettings(get_rc_, &settings, H264OUT_CHECK_ADJUST, nullptr);
    return settings;
  }

  // Returns false if the session is left running.
  bool play_session(EncoderInstance* encoder) {
    Session& session = sessions_.emplace_back();
    session_ = &session;
    session.books.watchdog = &watchdog_;
    // Output may fail from the first request on, when 0 is drawn, or somewhere later in the
    // session.
    if (one_in(8)) session.books.requests_left = pick(200);
    if (one_in(8)) session.books.call_back = [encoder, &session] { expect_refusal(encoder, session.books); };

    const bool running = init(encoder, session) == H264OUT_OK;
    bool whole = running;  // nothing was lost yet
    for (int i = pick(120); i > 0; --i) {
      watchdog_.moved();
      // Weights out of 400: 366 for a frame, 12 for new settings, 10 for a flush, 5 for misuse, 4
      // for a coded stream, 2 for a change in memory and 1 for an abort.
      const int32_t action = pick(400);
      if (action < 4) {
        // The call stands before "&& whole", so that it is made even when something has been lost
        // already. The flush below does the same.
        whole = put_stream(encoder, session) && whole;
      } else if (action < 370) {
        // A number is used up even if the frame is refused, so it cannot appear in the output
        // under another frame's name.
        const int64_t frame = ++next_frame_;
        const bool accepted = put_frame(encoder, frame) == H264OUT_OK;
        EXPECT_TRUE(running || !accepted);
        if (accepted) session.accepted.push_back(frame);
      } else if (action < 380) {
        // A flush that succeeds has waited for the output, so the books may be read here and must
        // be complete.
        whole = h264OutVideoFlush(encoder, 0) == H264OUT_OK && whole;
        if (whole) expect_everything(session);
      } else if (action < 381) {
        // Aborting gives up frames on their way, so completeness is no longer demanded. Number 0
        // belongs to no real frame, as these begin at 1; if it came out, expect_nothing_else()
        // would report it.
        h264OutVideoFlush(encoder, 1);
        whole = false;
        EXPECT_EQ(put_frame(encoder, 0), H264OUT_ERROR) << "after an abort";
      } else if (action < 383) {
        // Stays in force until this action is drawn again or the next encoder is made, also across
        // sessions. With 1, every allocation fails.
        own_.refuse_every = one_in(2) ? 0 : 1 + pick(500);  // memory runs out while pictures are coded
      } else if (action < 395) {
        const EncoderSettings settings = hostile_settings();
        // The result is not checked, since hostile settings may be refused or taken; the session
        // has to hold its promises either way.
        h264OutVideoUpdateSettings(encoder, &settings);
      } else {
        // Fails for either reason: the session is already running, or there is no stream to write
        // to.
        EXPECT_EQ(h264OutVideoInit(encoder, running ? &session.books : nullptr, 0, nullptr), H264OUT_ERROR);
        h264OutVideoGetVBVState(encoder);
      }
    }
    // Leaves the end of the session to the destruction of the encoder in run(), which also checks
    // the memory.
    if (one_in(6)) return false;

    const bool abort = one_in(6);
    // Called even if the session never started. After it no picture is on its way, so the books
    // can be read.
    const bool ended_well = h264OutVideoDone(encoder, abort) == H264OUT_OK;
    if (whole && ended_well && !abort) expect_everything(session);
    expect_nothing_else(session);
    return true;
  }

  // Options and records go together: a record is pushed for each option that needs one, the
  // statistics before the chapters, and the library takes them in that order.
  int32_t init(EncoderInstance* encoder, Session& session) {
    uint32_t options = 0;
    std::vector<void*> records;
    if (one_in(2)) {
      // Changes one stored byte, so that a second pass may read damaged statistics.
      if (one_in(4) && !statistics_.stored.empty())
        statistics_.stored[static_cast<size_t>(any()) % statistics_.stored.size()] =
            static_cast<uint8_t>(any());
      options = one_in(3) ? H264OUT_INIT_FIRST_PASS : H264OUT_INIT_SECOND_PASS;
      records.push_back(&statistics_);
    }
    if (one_in(4)) {
      // The first chapter lies within frames 0 to 49, which a session can reach; the second can be
      // anywhere. The list is kept in the session and not on the stack, so it outlives this call.
      session.chapters = {{any() % 50, any()}, {any(), any()}, {H264OUT_CHAPTERS_END, 0}};
      options |= H264OUT_INIT_CHAPTERS;
      records.push_back(session.chapters.data());
    }
    return h264OutVideoInit(encoder, &session.books, options, records.data());
  }

  // Runs within a message, on the encoder's own thread. A flush or an end that waited for the
  // pictures here would wait for itself, so each call has to return an error at once.
  static void expect_refusal(EncoderInstance* encoder, Bookkeeper& books) {
    const uint8_t samples[kWidth * kHeight * 3 / 2] = {};
    EXPECT_EQ(h264OutVideoPutFrame(encoder, samples, 0, kWidth, kHeight, H264OUT_FOURCC_I420, 0, nullptr),
              H264OUT_ERROR);
    EXPECT_EQ(h264OutVideoFlush(encoder, 0), H264OUT_ERROR);
    EXPECT_EQ(h264OutVideoFlush(encoder, 1), H264OUT_ERROR);
    EXPECT_EQ(h264OutVideoInit(encoder, &books, 0, nullptr), H264OUT_ERROR);
    const EncoderSettings settings{};
    EXPECT_EQ(h264OutVideoUpdateSettings(encoder, &settings), H264OUT_ERROR);
    EXPECT_EQ(h264OutVideoDone(encoder, 0), H264OUT_ERROR);
  }

  // Both fields of each accepted frame must have come out, exactly once. A frame that is absent
  // counts as 0 fields.
  static void expect_everything(const Session& session) {
    for (const int64_t frame : session.accepted) {
      const auto out = session.books.fields_out.find(frame);
      EXPECT_EQ(out == session.books.fields_out.end() ? 0 : out->second, 2) << "fields of frame " << frame;
    }
  }

  // Holds after losses too: a frame may lack fields then, but not have more than two, and an
  // unknown frame may not appear.
  static void expect_nothing_else(const Session& session) {
    for (const auto& [frame, fields] : session.books.fields_out) {
      EXPECT_TRUE(std::ranges::binary_search(session.accepted, frame)) << "frame " << frame << " was refused";
      EXPECT_LE(fields, 2) << "frame " << frame;
    }
  }

  // Puts a frame with a random choice of options. The records must stand in the order in which the
  // library takes them, so the add() calls below cannot be rearranged freely.
  int32_t put_frame(EncoderInstance* encoder, int64_t number) {
    time_stamp_ = {number * kFrameTicks, {}, H264OUT_TIME_27MHZ};
    uint32_t options = 0;
    std::vector<void*> records;
    // Nine frames in ten carry hardly more than a time stamp, which keeps ordinary coding the main
    // load.
    const bool odd = one_in(10);
    const auto add = [&](bool wanted, uint32_t option, void* record) {
      if (!wanted) return;
      options |= option;
      records.push_back(record);
    };
    // The record is made before add() is entered, so a preview is drawn even when it is not
    // wanted.
    add(odd && one_in(4), H264OUT_FRAME_SOURCE_PREVIEW, random_preview());
    add(odd && one_in(4), H264OUT_FRAME_RECONSTRUCTED_PREVIEW, random_preview());
    // The first item links to the second, which ends the chain.
    HostUserDataItem items[2] = {random_user_data(&items[1]), random_user_data(nullptr)};
    add(odd && one_in(3), H264OUT_FRAME_IDR_USER_DATA, items);
    add(odd && one_in(3), H264OUT_FRAME_USER_DATA, one_in(4) ? nullptr : items);
    FullnessTarget target{0, random_number()};
    add(odd && one_in(4), H264OUT_FRAME_FULLNESS_TARGET, &target);
    // Never left out, since the books recognise a frame in the output by its time stamp alone.
    add(true, H264OUT_FRAME_TIME_STAMP, &time_stamp_);
    FrameNumberStep step{one_in(4) ? random_number() : 2};
    add(odd && one_in(8), H264OUT_FRAME_NUMBER_STEP, &step);
    // Mostly 0 to 8, the values that H.264 defines, and otherwise any 32 bits.
    FramePicStruct pic_struct{one_in(4) ? any() : any() % 9};
    add(odd && one_in(2), H264OUT_FRAME_PIC_STRUCT, &pic_struct);
    ExternalData external{static_cast<uint16_t>(one_in(2) ? H264OUT_EXTERNAL_ACCESS_UNIT : pick(16)),
                          static_cast<uint16_t>(pick(4)), any() % 5000, samples_.data(), nullptr};
    if (external.type == H264OUT_EXTERNAL_STREAM) external.mode = H264OUT_STREAM_USER_DATA;  // with a frame
    add(odd && one_in(8), H264OUT_FRAME_EXTERNAL_DATA, &external);
    if (one_in(20)) options |= H264OUT_FRAME_REQUEST_IDR;
    if (one_in(20)) return put_odd_frame(encoder, options, records.data());
    return h264OutVideoPutFrame(encoder, &samples_[static_cast<size_t>(pick(3000))], 0, kWidth, kHeight,
                                H264OUT_FOURCC_I420, options, records.data());
  }

  // Puts the beginning of a coded stream, whose last picture may be cut off. A call that fails can have lost
  // pictures of the calls before. Returns false if one did.
  bool put_stream(EncoderInstance* encoder, Session& session) {
    // Each unit gets a frame number and time stamp of its own, like a frame. It is entered as
    // accepted before the result is known: after a failure the caller stops demanding
    // completeness, but the unit may still come out.
    const uint16_t mode = one_in(2) ? H264OUT_STREAM_PASS : H264OUT_STREAM_RECODE;
    const auto count = static_cast<size_t>(1 + pick(static_cast<int32_t>(coded_units().size())));
    bool good = true;
    for (size_t i = 0; i < count; ++i) {
      const std::vector<uint8_t>& unit = coded_units()[i];
      // Only the last unit of the call may be cut, to half its bytes, as if the stream broke off
      // there.
      const bool cut = i + 1 == count && one_in(3);
      ExternalData piece = {H264OUT_EXTERNAL_STREAM, mode,
                            static_cast<uint32_t>(cut ? unit.size() / 2 : unit.size()), unit.data(), nullptr};
      time_stamp_ = {++next_frame_ * kFrameTicks, {}, H264OUT_TIME_27MHZ};
      session.accepted.push_back(next_frame_);
      void* const records[] = {&time_stamp_, &piece};
      // Goes on after a failure, so the encoder also meets units that follow a lost one.
      good &=
          h264OutVideoPutFrame(encoder, nullptr, 0, 0, 0, 0,
                               H264OUT_FRAME_TIME_STAMP | H264OUT_FRAME_EXTERNAL_DATA, records) == H264OUT_OK;
    }
    return good;
  }

  // A number that is mostly small, but sometimes as large as it can be.
  int32_t random_number() {
    // The number is signed, so the small ones lie between -99 and 99.
    const auto number = static_cast<int32_t>(any());
    return one_in(4) ? number : number % 100;
  }

  uint32_t random_fourcc() {
// Takes the names from the header's list, so a format added there is tried here without a change.
#define FOURCC(name, ...) H264OUT_FOURCC_##name,
    static constexpr uint32_t kFourccs[] = {H264OUT_FOURCC_LIST(FOURCC)};
#undef FOURCC
    return one_in(8) ? any() : kFourccs[pick(std::size(kFourccs))];
  }

  // A pointer with room for small pictures of every format before and after it.
  void* middle_of(std::vector<uint8_t>& buffer) {
    // The middle is 512 KiB from either end. A preview of 64 lines at a line size of -600 reaches
    // back 38,400 bytes and stays inside. The offset of up to 7 bytes makes pointers unaligned.
    return one_in(16) ? nullptr : &buffer[buffer.size() / 2 + static_cast<size_t>(pick(8))];
  }

  // May return null, which put_frame() then passes as the record of a preview option. Otherwise
  // the preview stays in the session until the encoder is gone.
  PreviewFrame* random_preview() {
    if (one_in(8)) return nullptr;
    PreviewFrame& preview = session_->previews.emplace_back();
    preview.width = preview.height = one_in(4) ? any() % 64 : 64;
    preview.fourcc = one_in(2) ? random_fourcc() : H264OUT_FOURCC('Y', 'V', '1', '2');
    for (int i = 0; i < 3; ++i) {
      preview.plane[i] = middle_of(preview_planes_[i]);
      // From -600 to 599, so lines may run upwards, overlap or all fall on one another.
      preview.line_size[i] = one_in(2) ? 64 : pick(1200) - 600;
    }
    // A host may be notified only of a preview that is marked as written.
    preview.notify = [](PreviewFrame* frame) { EXPECT_NE(frame->flags & H264OUT_PREVIEW_WRITTEN, 0u); };
    return &preview;
  }

  // The reserved fields are filled with noise, so a library that relied on zeros there would be
  // found out. Size and data are drawn apart: a null pointer can come with a size.
  HostUserDataItem random_user_data(HostUserDataItem* next) {
    return {static_cast<uint32_t>(pick(4)),
            one_in(4) ? 0 : any() % 700,
            one_in(8) ? nullptr : &samples_[static_cast<size_t>(pick(3000))],
            any(),
            next,
            any()};
  }

  int32_t put_odd_frame(EncoderInstance* encoder, uint32_t options, void* const* records) {
    FrameDescriptor frame{};
    frame.fourcc = random_fourcc();
    // The planes that are not set stay zero from the initialisation above.
    const int planes = one_in(2) ? 1 : 4;
    for (int i = 0; i < planes; ++i)
      frame.plane[i] = {middle_of(samples_), one_in(2) ? 0 : pick(1200) - 600, one_in(2) ? kWidth : pick(64),
                        one_in(2) ? kHeight : pick(64)};
    if (one_in(8)) frame.plane[0].width = random_number();
    // From -1 down to -INT32_MAX, which does not overflow.
    if (one_in(8)) frame.plane[0].height = -1 - pick(INT32_MAX);
    // A width of 80 becomes 1,073,741,904, so that it has to be refused before any sample is read
    // beyond the buffer.
    if (frame.plane[0].width > 64) frame.plane[0].width |= 1 << 30;  // no host has so much memory
    // The owner serves as a mark that release() clears. The descriptor is a local variable, so an
    // accepted frame must be released before the call returns.
    frame.owner = encoder;
    frame.release = [](FrameDescriptor* released) { released->owner = nullptr; };
    const int32_t result = h264OutVideoPutFrameV(encoder, &frame, options, records);
    EXPECT_TRUE(result == H264OUT_ERROR || frame.owner == nullptr) << "accepted, but not released";
    return result;
  }

  Services& own_;
  const HostGetRc get_rc_;
  std::mt19937 random_;
  Watchdog& watchdog_;
  // 1 MiB of noise, the source of pictures, user data and external data.
  std::vector<uint8_t> samples_ = std::vector<uint8_t>(1 << 20);
  // Each plane has its own buffer, since several threads write a preview.
  std::vector<std::vector<uint8_t>> preview_planes_{3, std::vector<uint8_t>(1 << 20)};
  FrameTimeStamp time_stamp_;
  // Outlives sessions and encoders, so a second pass may read what a session with quite different
  // settings has stored.
  StatisticsKeeper statistics_;
  std::deque<Session> sessions_;  // of the encoder in use
  Session* session_ = nullptr;
  // The last number given out. It runs on through all sessions, so a frame of one session cannot
  // be mistaken for one of another.
  int64_t next_frame_ = 0;
};

// Text that does not begin with a number counts as 0, not as the default.
uint32_t from_environment(const char* name, uint32_t otherwise) {
  const char* const value = std::getenv(name);
  return value != nullptr ? static_cast<uint32_t>(std::strtoul(value, nullptr, 10)) : otherwise;
}

// The seed is printed with failures and given to the watchdog, so that a run can be repeated. The
// order of the members matters: what_ has to exist before trace_ and watchdog_ are made from it.
class HardUse : public testing::Test {
 protected:
  const int64_t frames_ = from_environment("H264OUT_HARD_USE_FRAMES", 9000);
  const uint32_t seed_ = from_environment("H264OUT_HARD_USE_SEED", 1);
  const std::string what_ = "H264OUT_HARD_USE_SEED=" + std::to_string(seed_);
  const testing::ScopedTrace trace_{__FILE__, __LINE__, what_};
  Watchdog watchdog_{what_};
};

// Several hosts in one process at the same time, which must not disturb each other's encoders.
TEST_F(HardUse, LosesNothingWithoutAWord) {
  std::vector<std::thread> threads;
  // Seeds do not overlap between runs: seed 1 gives the hosts 3, 4 and 5, seed 2 gives them 6, 7
  // and 8.
  for (int i = 0; i < kHosts; ++i)
    threads.emplace_back([this, i] { HardHost(i, seed_ * kHosts + i, watchdog_).run(frames_ / kHosts); });
  for (std::thread& thread : threads) thread.join();
}

TEST_F(HardUse, NeedsNoMoreMemoryWithTime) {
  HardHost(0, seed_, watchdog_).run_evenly(frames_ / 3);
}

}  // namespace
