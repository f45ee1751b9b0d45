/*
 * Writes the headers of a picture into its access unit: the delimiter, the parameter sets and the
 * SEI messages, in an order that depends on the format. HeaderRules answers what is due, and
 * MessageComposer writes messages in two steps, write_first() ahead of the picture parameter sets
 * and write_rest() behind them. Both steps share one PictureHeaders, so has_pps must be set before
 * write_rest() reads it, and a buffering period from the first step isn't repeated in the second.
 * Formats without regular messages skip both steps and get only their user data.
 */
#include "bitstream/composer.h"

#include <h264out/frame.h>

#include <array>
#include <cstdio>

#include "bitstream/camera_user_data.h"
#include "bitstream/header_rules.h"
#include "bitstream/nal.h"
#include "bitstream/parameter_sets.h"
#include "settings/frame_timing.h"

namespace h264out {
namespace {

constexpr uint8_t kBrandTag[] = {0xFA, 0x5E, 0xFE, 0x40, 0xA6, 0xAF, 0x11, 0xDD, 0xA6, 0x59, 0x00, 0x02, 0xA5,
                                 0xD5, 0xC5, 0x1B, 'C',  'a',  'l',  'v',  'o',  'r',  'i',  'n',  'e',  ' '};
constexpr uint8_t kProductUuid[kUuidSize] = {0x3B, 0x91, 0x0C, 0x6E, 0x52, 0xD7, 0x4F, 0x08,
                                             0x9A, 0x63, 0xE4, 0x1D, 0x77, 0xB0, 0x2C, 0x85};
constexpr uint32_t kDvdPanScanId = 0x44564432;

// Fills the timing even if no message will carry it, since it is also returned in PictureHeaders.
// Types with kTypePicStructFrame keep the default pic_struct. For the others, a field gets the
// value for its own parity in place of the picture's.
PicTiming pic_timing(const EncoderPicture& picture, const HeaderRules& rules) {
  const InternalSettings& settings = picture.params->settings;
  PicTiming timing;
  timing.cpb_removal_delay = picture.ticks_since_bp;
  timing.dpb_output_delay = picture.output_delay;
  if (!rules.is_type(kTypePicStructFrame)) {
    timing.pic_struct = picture.pic_struct;
    if (picture.is_field()) timing.pic_struct = picture.is_bottom() ? kShowBottomField : kShowTopField;
  }
  timing.has_clock = settings.WriteTS != kNoTimestamps;
  timing.full_clock = settings.WriteTS == kFullTimestamps;
  if (timing.has_clock)
    timing.clock =
        clock_timestamp(picture.presentation_field(), picture.params->seq, settings.NonStandardRate != 0);
  return timing;
}

// Writes the messages of a picture in the order that its format wants.
class MessageComposer {
 public:
  MessageComposer(const EncoderPicture& picture, const HeaderRules& rules, SeiWriter& sei,
                  PictureHeaders& headers)
      : picture_(picture), params_(*picture.params), rules_(rules), sei_(sei), headers_(headers) {}

  // Writes what has to stand in front of every other message. It can directly follow the sequence parameter
  // set.
  void write_first() {
    // Host data for this place is taken only with is_first(), and only where the host's messages
    // are sent as they are.
    const UserDataList* idr_data = picture_.is_first() ? picture_.source->idr_user_data : nullptr;
    const bool has_data = idr_data && !idr_data->empty() && rules_.layout().user_data == UserDataSource::host;
    // HD DVD types go on without host data, so that their buffering period stands in front of the
    // picture parameter sets.
    if (!has_data && !rules_.is_type(kTypeHdDvd)) return;
    // The standard wants a buffering period to be the first SEI message of an access unit, so it
    // precedes the user data.
    buffering_period();
    if (has_data) {
      user_data(*idr_data, kPayloadUserDataRegistered);
      user_data(*idr_data, kPayloadUserDataUnregistered);
    }
    // The picture parameter sets go straight to the same output next, so the SEI unit has to end
    // here.
    sei_.close();
  }

  void write_rest() {
    const bool recovery_point = rules_.sends_recovery_point(), iptv = rules_.is_type(kTypeIptv);
    if (!headers_.has_buffering_period) buffering_period();
    // IPTV types have the recovery point in front of the timing, the others behind the user data.
    if (recovery_point && iptv) sei_.message(kPayloadRecoveryPoint, put_recovery_point);
    timing();
    if (rules_.is_type(kTypeHdDvd) && rules_.sends(kSeiPanScan)) pan_scan();
    picture_user_data();
    if (recovery_point && !iptv) sei_.message(kPayloadRecoveryPoint, put_recovery_point);
    if (headers_.has_pps && rules_.sends(kSeiFramePacking))
      sei_.message(kPayloadFramePacking, put_frame_packing, params_.settings.FramePackingArrangementMode - 1);
    sei_.close();
  }

 private:
  // Sets the flag only if the message was really written. write_rest() relies on this to make up
  // for a write_first() that returned early.
  void buffering_period() {
    if (!picture_.is(kPicBufferingPeriod) || !rules_.sends(kSeiBufferingPeriod) || !params_.seq.vui.has_hrd())
      return;
    sei_.message(kPayloadBufferingPeriod, put_buffering_period, params_.seq, picture_.bp_delay,
                 picture_.bp_offset);
    headers_.has_buffering_period = true;
  }

  void timing() {
    constexpr size_t kTimingArea = 64;
    if (params_.settings.WritePicTimingSEI == 0 || !rules_.sends(kSeiPicTiming)) return;
    // Without either of these, the message would be empty, and must not be sent (clause D.2.2).
    if (!params_.seq.vui.has_hrd() && !params_.seq.vui.pic_struct_present_flag) return;
    headers_.has_timing = true;
    const size_t begin = picture_.type == kPictureI ? sei_.out().bytes_written() : 0;
    sei_.message(kPayloadPicTiming, put_pic_timing, params_.seq, headers_.timing);
    if (!rules_.is_type(kTypeLongG)) return;
    // The unit must be closed before padding, or its bytes would not yet be counted.
    sei_.close();
    pad_to_size(sei_.out(), begin, kTimingArea);
  }

  void pan_scan() {
    constexpr int kWidth544 = 34;  // in macroblocks; two samples at each side are not to be shown
    // The field holds the width less one: 33 means 34 macroblocks, or 544 samples, and gives an
    // offset of 2. Other widths give 0.
    const bool crop = params_.seq.pic_width_in_mbs_minus1 + 1 == kWidth544;
    sei_.message(kPayloadPanScanRect, put_pan_scan_rect, kDvdPanScanId, crop ? 2 : 0);
  }

  void picture_user_data() {
    // Of the formats with fixed messages, only those of kTypeLongG come here, because
    // has_messages() is false for the rest.
    if (rules_.layout().user_data == UserDataSource::fixed) {
      if (picture_.is_first()) write_fixed_user_data(sei_, picture_);
      return;
    }
    const bool drops_registered = rules_.is_type(kTypeXavcIntraVbr) || rules_.is_type(kTypeXavcLongGop);
    if (picture_.is_first() && !drops_registered)
      user_data(*picture_.source->user_data, kPayloadUserDataRegistered);
    // Depends on the tick position and not on is_first(), so it has to come before the return
    // below.
    if (rules_.is_type(kTypeBrandTag) && picture_.tick_position == 0)
      sei_.add(kPayloadUserDataUnregistered, kBrandTag);
    if (!picture_.is_first()) return;
    user_data(*picture_.source->user_data, kPayloadUserDataUnregistered);
    if (picture_.is(kPicIdr)) {
      product_info();
      settings_info();
    }
  }

  // Sends the items of one kind in list order, and skips those too short for their mandatory
  // start. An unregistered item needs a whole UUID; a registered one of the single byte 0xFF is
  // dropped, as its second byte is missing.
  void user_data(const UserDataList& list, SeiPayloadType type) {
    const bool registered = type == kPayloadUserDataRegistered;
    const uint32_t kind = registered ? H264OUT_USER_DATA_REGISTERED : H264OUT_USER_DATA_UNREGISTERED;
    for (const UserDataItem& item : list) {
      // A registered message begins with a country code, which 0xFF extends by a byte.
      const size_t least = !registered ? kUuidSize : !item.payload.empty() && item.payload[0] == 0xFF ? 2 : 1;
      if (item.kind == kind && item.payload.size() >= least) sei_.add(type, item.payload);
    }
  }

  // A setting of 1 gives the text without an edition, 2 or more adds it, and 0 or less sends
  // nothing.
  void product_info() {
    const InternalSettings& settings = params_.settings;
    if (settings.StreamCreationProductInfo <= 0) return;
    const char* edition = settings.StreamCreationProductInfo > 1 ? "DS " : "";
    std::array<char, 80> text;
    const int length = std::snprintf(text.data(), text.size(), "Tessalvorne H.264 Video Encoder %sv.%s",
                                     edition, settings.VersionText.data());
    sei_.message(kPayloadUserDataUnregistered, [&](BitWriter& payload) {
      put_bytes(payload, kProductUuid);
      put_bytes(payload, {reinterpret_cast<const uint8_t*>(text.data()), static_cast<size_t>(length)});
    });
  }

  // Writes the settings with the first picture, or with every IDR picture.
  void settings_info() {
    // Only the value 1 limits this to coding number 0. With any other value, 0 included, the
    // message mask decides.
    const bool due = params_.settings.WriteSettingsInfo != 1 || picture_.coding_number == 0;
    if (!due || !rules_.sends(kSeiSettingsInfo) || params_.config_param_set.empty()) return;
    sei_.message(kPayloadUserDataUnregistered, [&](BitWriter& payload) {
      put_bytes(payload, params_.config_param_set);
      // The payload has to begin with a full UUID, so a shorter set is filled up: 10 bytes get 6
      // more.
      if (params_.config_param_set.size() < kUuidSize)
        fill_bytes(payload, 0xFF, kUuidSize - params_.config_param_set.size());
    });
  }

  const EncoderPicture& picture_;
  const CodingParams& params_;
  const HeaderRules& rules_;
  SeiWriter& sei_;
  // Belongs to compose_picture_headers(), which returns it after the messages have set their
  // flags.
  PictureHeaders& headers_;
};

}  // namespace

// Reads the picture's type and its IDR and new parameter set marks, so these must be set before
// the call. It doesn't read kPicBufferingPeriod, which is derived from the result.
bool begins_buffering_period(const EncoderPicture& picture) {
  const HeaderRules rules(picture);
  if (!picture.is_first() || picture.type != kPictureI) return false;
  return picture.is(kPicIdr) || rules.sends_sps() || rules.sends_recovery_point();
}

PictureHeaders Composer::compose_picture_headers(const EncoderPicture& picture, BitWriter& out) {
  if (picture.is(kPicAuxiliary)) return {};  // belongs to the access unit of its primary picture
  const CodingParams& params = *picture.params;
  const bool start_code = params.settings.AnnexB != 0;
  const HeaderRules rules(picture);
  const HeaderLayout& layout = rules.layout();
  PictureHeaders headers;
  headers.has_sps = rules.sends_sps();
  headers.has_pps = rules.sends_pps();
  headers.timing = pic_timing(picture, rules);

  // Taken in front of the delimiter, so that the delimiter counts towards the areas padded below.
  const size_t begin = out.bytes_written();
  if (rules.has_parameter_sets() && params.settings.WriteAUD != 0)
    write_access_unit_delimiter(out, picture.type, start_code);
  if (headers.has_sps) {
    write_sps(payload_, out, params.seq, start_code);
    write_sps_extension(payload_, out, params.seq_ext, start_code);
    pad_to_size(out, begin, layout.parameter_set_area);
  }

  SeiWriter sei(out, rbsp_, payload_, params.settings.WriteSingleSEI != 0, start_code);
  MessageComposer messages(picture, rules, sei, headers);
  if (rules.has_messages()) messages.write_first();

  if (headers.has_pps) {
    headers.pps_begin = out.bytes_written();
    // picture.pps must point into params.pic_params. The sets from there to the end are written:
    // if it points to the second of three, the first is left out.
    for (const PicParams* pic = picture.pps; pic != params.pic_params.data() + params.pic_params.size();
         ++pic)
      write_pps(payload_, out, params.seq, *pic, start_code);
    pad_to_size(out, headers.pps_begin, layout.parameter_set_area);
    // Measured from the delimiter on, unlike the line above, which measures the picture parameter
    // sets alone.
    pad_to_size(out, begin, layout.header_area);
  }
  if (layout.filler && headers.has_sps && headers.has_pps) write_filler_unit(out, 6, start_code);

  // If has_messages() is false although SEI is on, the user data is either fixed or an area for
  // the host, so the last branch is the area.
  if (rules.has_messages())
    messages.write_rest();
  else if (rules.has_sei() && layout.user_data == UserDataSource::fixed)
    write_fixed_user_data(sei, picture);
  else if (rules.has_sei())
    write_user_data_area(sei, picture);
  return headers;
}

bool Composer::compose_end_of_sequence(const InternalSettings& settings, BitWriter& out) {
  if (!settings.sends_parameter_sets() || settings.WriteEOS == 0) return false;
  write_end_of_sequence(out, settings.AnnexB != 0);
  return true;
}

}  // namespace h264out
