/*
 * Holds what the encoder knows about each video type and answers questions about it. One constant
 * table, indexed by the type's number, gives the name and a set of flags; the rest of the encoder
 * asks for single flags through video_type_has instead of comparing types. Numbers that flags
 * cannot express, such as picture sizes and slice counts, come from small functions with a switch
 * or a class table. A code from the host first goes through video_type_from_code, which yields the
 * index. A type without a special rule gets a neutral answer: no flag, 0 or a fixed text.
 */
#include "settings/video_types.h"

#include <algorithm>
#include <initializer_list>
#include <iterator>

namespace h264out {
namespace {

// A set of flags, one bit for each, that can be built and joined at compile time, so the tables
// below need no start-up code.
class TypeFlags {
 public:
  constexpr TypeFlags() = default;
  constexpr TypeFlags(std::initializer_list<TypeFlag> flags) {
    // The 64-bit one matters: an int could not be shifted to the positions from 32 up. A flag
    // given twice does no harm.
    for (TypeFlag flag : flags) bits_ |= uint64_t{1} << flag;
  }
  constexpr TypeFlags operator|(TypeFlags other) const {
    // The argument is a copy, so it can collect both sets and be returned while the operands stay
    // as they are.
    other.bits_ |= bits_;
    return other;
  }
  constexpr bool has(TypeFlag flag) const { return (bits_ >> flag & 1) != 0; }

 private:
  uint64_t bits_ = 0;
};
// A further flag beyond the 64th would have no bit, and the shifts above would be undefined.
static_assert(kTypeFlagCount <= 64);

struct VideoType {
  const char* name;
  TypeFlags flags;
};

// The named sets are shared by several rows or serve to build larger sets, so a change to one
// reaches every row that uses it. This flag has an effect on the parameter set only with the
// Baseline profile.
constexpr TypeFlags kConstraintSet1 = {kTypeConstraintSet1};
constexpr TypeFlags kFixedReferences = {kTypeFixedReferences};
constexpr TypeFlags kBluRay = {kTypeFixedReferences, kTypeShortOutputDelay};
// Two rows use this set, but only the HD-DVD video row adds kTypeFrameNumGaps, which makes
// derive_sequence_params allow gaps in frame_num.
constexpr TypeFlags kHdDvd = {kTypeHdDvd, kTypePanScan, kTypeReservedBits};
constexpr TypeFlags kIptv = {kTypeIptv};
constexpr TypeFlags kKts = {kTypeFixedTools, kTypeBrandTag};
// Stands alone for the HD rows. The PD and SD rows add kTypeConstraintSet1, and the SD rows also
// kTypeCffSd, which picks the colours by the sample aspect ratio.
constexpr TypeFlags kCff = {kTypeCff};
constexpr TypeFlags kHls = {kTypeCheapMbaff};
// Joined to the Class 50 rows of the P2, RP2027 and XAVC HD intra types, whose other classes use
// the same base set without it.
constexpr TypeFlags kHigh10Intra = {kTypeHigh10Intra};

// kTypeAllIntra also sets constraint_set3_flag and gives the type a slice count. kTypeIntraVui
// replaces the host's VUI choices with the fixed ones.
constexpr TypeFlags kP2Intra = {kTypeAllIntra,     kTypeP2Intra,        kTypeIntraVui,
                                kTypeFixedTools,   kTypeCyclicIdrPicId, kTypeSlicesInsideRows,
                                kTypeConstantSize, kTypeCheapMbaff};
// Lacks kTypeIntraVui, so unlike the P2 types these follow the host's VUI settings.
constexpr TypeFlags kRp2027Intra = {kTypeAllIntra,         kTypeRp2027Intra,  kTypeFixedTools,
                                    kTypeSlicesInsideRows, kTypeConstantSize, kTypeCheapMbaff};
constexpr TypeFlags kAvcIntra = {kTypeAllIntra,   kTypeAvcIntra,       kTypeLimitedRange, kTypeIntraVui,
                                 kTypeFixedTools, kTypeCyclicIdrPicId, kTypeAlignedUnits, kTypeCheapMbaff};
// The HD row extends kAvcIntra in another way, with kTypeSlicesInsideRows and kTypeConstantSize,
// so those two do not belong in the common set.
constexpr TypeFlags kAvcIntra2K4K = kAvcIntra | TypeFlags{kTypeIntra4x4, kTypeAlternatingSlices};
constexpr TypeFlags kXavcIntraHd = {kTypeAllIntra,   kTypeXavcIntraCbg, kTypeIntraVui,
                                    kTypeFixedTools, kTypeConstantSize, kTypeCheapMbaff};
// Differs from the HD set in one flag: kTypeNoOverscan instead of kTypeIntraVui. The VUI is thus
// built from the settings, but with overscan_appropriate_flag held at false.
constexpr TypeFlags kXavcIntra4KCbg = {kTypeAllIntra,   kTypeXavcIntraCbg, kTypeNoOverscan,
                                       kTypeFixedTools, kTypeConstantSize, kTypeCheapMbaff};
// The scaling lists of these types go into the picture parameter sets, so the sequence parameter
// set gets flat matrices.
constexpr TypeFlags kXavcIntraHdVbr = {kTypeAllIntra, kTypeXavcIntraVbr, kTypeNoOverscan, kTypeFixedTools,
                                       kTypeListsInPps};
constexpr TypeFlags kXavcIntra4KVbr = kXavcIntraHdVbr | TypeFlags{kTypeCheapMbaff};

// kTypeLongG gives the HRD delay fields lengths of their own in set_hrd, the same for the NAL and
// the VCL parameters.
constexpr TypeFlags kLongG = {kTypeLongG,      kTypeLeadingB,          kTypeFourPps,     kTypeListsInPps,
                              kTypeFixedTools, kTypeShallowPartitions, kTypeAlignedUnits};
constexpr TypeFlags kLongG422 = kLongG | TypeFlags{kTypeRawBitsLimit};
constexpr TypeFlags kXavcLongGop = {kTypeXavcLongGop, kTypeLeadingB, kTypeListsInPps, kTypeFixedTools,
                                    kTypeShortInitialDelay};
constexpr TypeFlags kXavcLongGopHigh = kXavcLongGop | TypeFlags{kTypeXavcHigh};
// These three sets build on one another: the MXF row for HD has the plain one, the 4K row adds
// kTypeXavcHigh, and the MP4 row adds kTypeHighSpeed to that.
constexpr TypeFlags kXavcLongGopHd = kXavcLongGopHigh | TypeFlags{kTypeHighSpeed};

// The position of a row is the number of its type, so the order must match the H264OUT_TYPE_
// constants. The rows named Obsolete and Reserved keep the later ones in place and must not be
// removed. Names are no keys: several occur more than once.
constexpr VideoType kVideoTypes[] = {
    {"H.264 Baseline", {}},
    {"H.264 VideoCD video", {}},
    {"H.264 Main video", {}},
    {"H.264 Main SuperVCD video", {}},
    {"H.264 D1 video", {}},
    {"H.264 High", {}},
    {"H.264 DVD video", {kTypeFrameNumGaps, kTypePanScan}},
    {"H.264 HD-DVD video", kHdDvd | TypeFlags{kTypeFrameNumGaps}},
    {"H.264 Blu-ray", kBluRay},
    {"H.264 Blu-ray HDMV", kBluRay},
    {"H.264 Sony PSP compatible video", kFixedReferences},
    {"H.264 HDV 720p video", {}},
    {"H.264 HDV 1080i video", {}},
    {"H.264 Apple iPod", kFixedReferences},
    {"H.264 AVCHD video", {}},
    {"H.264 Apple iPod 640x480", kFixedReferences},
    {"H.264 1seg compatible video", {kTypeOneSeg, kTypeConstraintSet1}},
    {"H.264 Intra High 10 video", {}},
    {"H.264 P2 Intra Class 50", kP2Intra | kHigh10Intra},
    {"H.264 P2 Intra Class 100", kP2Intra},
    {"H.264 Sony PSP 480x270 compatible video", kFixedReferences},
    {"H.264 Sony PSP 640x480 compatible video", kFixedReferences},
    {"H.264 Zyra video", {kTypeBrandTag}},
    {"H.264 Adobe Flash Low Resolution Web Content", {}},
    {"H.264 Adobe Flash High Resolution Web Content", {}},
    {"H.264 3GP video", kConstraintSet1},
    {"H.264 Silverlight video", {kTypePicStructFrame}},
    {"H.264 DVB SDTV video", {}},
    {"H.264 DVB HDTV video", {}},
    {"Obsolete", {}},
    {"H.264 IPTV 480i", kIptv},
    {"H.264 IPTV 720p", kIptv},
    {"H.264 IPTV 1080i", kIptv},
    {"H.264 RP2027 Intra Class 50", kRp2027Intra | kHigh10Intra},
    {"H.264 RP2027 Intra Class 100", kRp2027Intra},
    {"H.264 Apple iPad compatible video", {}},
    {"H.264 fMP4 PIFF video", {}},
    {"H.264 fMP4 IIS Smooth Streaming video", {}},
    {"Obsolete", {}},
    {"H.264 KTS Video L1 400 kb", kKts},
    {"H.264 KTS Video L2 600 kb", kKts},
    {"H.264 KTS Video L3 800 kb", kKts},
    {"H.264 KTS Video L4 1200 kb", kKts},
    {"H.264 KTS Video L5 1750 kb", kKts},
    {"H.264 KTS Video L6 2400 kb", kKts},
    {"H.264 KTS Video L7 3500 kb", kKts},
    {"H.264 KTS Video L8 5300 kb", kKts},
    {"H.264 KTS Video L9 8400 kb", kKts},
    {"H.264 KTS Video Trick-Play Track", kKts},
    {"H.264 KTS Mobile HEMT Video L1 125 kb", kKts},
    {"H.264 KTS Mobile HEMT Video L2 275 kb", kKts},
    {"H.264 KTS Video L1 400 kb", kKts},
    {"H.264 KTS Video L2 600 kb", kKts},
    {"H.264 KTS Video L3 800 kb", kKts},
    {"H.264 KTS Video L4 1200 kb", kKts},
    {"H.264 KTS Video L5 1750 kb", kKts},
    {"H.264 KTS Video L6 2400 kb", kKts},
    {"H.264 KTS Video L7 3500 kb", kKts},
    {"H.264 KTS Video L8 5300 kb", kKts},
    {"H.264 KTS Video L9 8400 kb", kKts},
    {"H.264 KTS Mobile LEM Video L1 175 kb", kKts},
    {"H.264 KTS Mobile LEM Video L2 300 kb", kKts},
    {"H.264 KTS Mobile LEM Video L3 550 kb", kKts},
    {"Reserved", {}},
    {"Redundant HD DVD & BD MV", kHdDvd},
    {"H.264 Fragmented MP4 CFF (DECE/UV) PD 768 kb", kCff | kConstraintSet1},
    {"H.264 Fragmented MP4 CFF (DECE/UV) PD 768 kb", kCff | kConstraintSet1},
    {"H.264 Fragmented MP4 CFF (DECE/UV) PD 768 kb", kCff | kConstraintSet1},
    {"H.264 Fragmented MP4 CFF (DECE/UV) SD 10 Mb", kCff | kConstraintSet1 | TypeFlags{kTypeCffSd}},
    {"H.264 Fragmented MP4 CFF (DECE/UV) SD 10 Mb",
     kCff | kConstraintSet1 | TypeFlags{kTypeCffSd, kTypeCffWide}},
    {"H.264 Fragmented MP4 CFF (DECE/UV) HD 25 Mb", kCff},
    {"H.264 Fragmented MP4 CFF (DECE/UV) HD 25 Mb", kCff},
    {"H.264 RP2027 Intra Class 200", kRp2027Intra},
    {"Obsolete", {}},
    {"Obsolete", {}},
    {"H.264 AVCHD 2.0 Progressive", {}},
    {"H.264 DASH264", {}},
    {"Obsolete", {}},
    {"H.264 Panasonic AVC-LongG 4:2:2 Class 50", kLongG422},
    {"H.264 Panasonic AVC-LongG 4:2:2 Class 25", kLongG422},
    {"H.264 Panasonic AVC-LongG 4:2:0 Class 12", kLongG},
    {"H.264 Panasonic AVC-LongG 4:2:0 Class 6", kLongG},
    {"H.264 P2 Intra Class 200", kP2Intra},
    {"H.264 SONY XAVC LongGOP 4K for MP4 and MXF", kXavcLongGopHigh},
    {"H.264 SONY XAVC LongGOP HD for MP4", kXavcLongGopHd},
    {"H.264 SONY XAVC LongGOP HD for MXF", kXavcLongGop},
    {"H.264 SONY XAVC HD Intra VBR for MP4", kXavcIntraHdVbr},
    {"H.264 SONY XAVC HD Intra CBG Class 50 for MXF", kXavcIntraHd | kHigh10Intra},
    {"H.264 SONY XAVC HD Intra CBG Class 100 for MXF", kXavcIntraHd},
    {"H.264 SONY XAVC HD Intra CBG Class 200 for MXF", kXavcIntraHd},
    {"H.264 SONY XAVC 4K Intra CBG Class 100 for MXF", kXavcIntra4KCbg},
    {"H.264 SONY XAVC 4K Intra CBG Class 300 for MXF", kXavcIntra4KCbg},
    {"H.264 SONY XAVC 4K Intra CBG Class 480 for MXF", kXavcIntra4KCbg},
    {"H.264 SONY XAVC 4K Intra VBR Class 100 for MXF", kXavcIntra4KVbr},
    {"H.264 SONY XAVC 4K Intra VBR Class 300 for MXF", kXavcIntra4KVbr},
    {"H.264 SONY XAVC 4K Intra VBR Class 480 for MXF", kXavcIntra4KVbr},
    {"H.264 HLS over cellular network L1: 200 kb", kHls},
    {"H.264 HLS over cellular network L2: 400 kb", kHls},
    {"H.264 HLS over cellular/ Wi-Fi network L3: 600 kb", kHls},
    {"H.264 HLS over Wi-Fi network L1: 1200 kb", kHls},
    {"H.264 HLS over Wi-Fi network L2: 3500 kb", kHls},
    {"H.264 HLS over Wi-Fi network L3: 5000 kb", kHls},
    {"H.264 HLS over Wi-Fi network L4: 6500 kb", kHls},
    {"H.264 HLS over Wi-Fi network L5: 8500 kb", kHls},
    {"H.264 Panasonic AVC-Intra 2K 4:2:2", kAvcIntra2K4K},
    {"H.264 Panasonic AVC-Intra 4K 4:2:2", kAvcIntra2K4K},
    {"H.264 Panasonic AVC-Intra HD 4:2:2", kAvcIntra | TypeFlags{kTypeSlicesInsideRows, kTypeConstantSize}},
};
// Catches a missing or surplus row, but not two rows in the wrong order.
static_assert(std::size(kVideoTypes) == H264OUT_TYPE_COUNT);

// Pairs a code that the host may pass with the type it stands for, where the type is an index into
// kVideoTypes.
struct PresetCode {
  int32_t code;
  int32_t video_type;
};

// Builds both constants from one name, so a row cannot pair a code with a type of another name.
#define PRESET(name) \
  { H264OUT_PRESET_##name, H264OUT_TYPE_##name }
// Types that are not listed have no code of their own and are reached by their number.
// H264OUT_PRESET_KTS is written out because it leads to a type of another name, the same one as
// KTS_L4. If two rows had the same code, the first would count.
constexpr PresetCode kPresetCodes[] = {
    PRESET(DVB_HD),
    PRESET(HD_DVD),
    PRESET(AVCHD),
    PRESET(AVCHD_PROGRESSIVE),
    PRESET(P2_INTRA_50),
    PRESET(P2_INTRA_100),
    PRESET(RP2027_INTRA_50),
    PRESET(RP2027_INTRA_100),
    PRESET(RP2027_INTRA_200),
    PRESET(XAVC_INTRA_HD_100),
    PRESET(XAVC_LONG_4K),
    PRESET(XAVC_LONG_HD_MP4),
    PRESET(XAVC_LONG_HD_MXF),
    PRESET(XAVC_INTRA_HD_50),
    PRESET(XAVC_INTRA_HD_200),
    PRESET(XAVC_INTRA_HD_VBR),
    PRESET(P2_INTRA_200),
    PRESET(AVC_INTRA_2K),
    PRESET(AVC_INTRA_4K),
    PRESET(AVC_INTRA_HD),
    PRESET(XAVC_INTRA_4K_CBG_100),
    PRESET(XAVC_INTRA_4K_CBG_300),
    PRESET(XAVC_INTRA_4K_CBG_480),
    PRESET(XAVC_INTRA_4K_VBR_100),
    PRESET(XAVC_INTRA_4K_VBR_300),
    PRESET(XAVC_INTRA_4K_VBR_480),
    PRESET(LONG_G_50),
    PRESET(LONG_G_25),
    PRESET(LONG_G_12),
    PRESET(LONG_G_6),
    PRESET(BLU_RAY),
    PRESET(BLU_RAY_HDMV),
    PRESET(PSP),
    PRESET(PSP_480X270),
    PRESET(PSP_640X480),
    PRESET(IPOD),
    PRESET(IPOD_640X480),
    PRESET(IPAD),
    PRESET(3GP),
    PRESET(SMOOTH_STREAMING),
    PRESET(CFF_PD_320X180),
    PRESET(CFF_PD_320X240),
    PRESET(CFF_PD_416X240),
    PRESET(CFF_SD_4_3),
    PRESET(CFF_SD_16_9),
    PRESET(CFF_HD_720),
    PRESET(CFF_HD_1080),
    PRESET(ZYRA),
    {H264OUT_PRESET_KTS, H264OUT_TYPE_KTS_L4},
    PRESET(KTS_L1),
    PRESET(KTS_L2),
    PRESET(KTS_L3),
    PRESET(KTS_L4),
    PRESET(KTS_L5),
    PRESET(KTS_L6),
    PRESET(KTS_L7),
    PRESET(KTS_L8),
    PRESET(KTS_L9),
    PRESET(KTS_TRICK_PLAY),
    PRESET(KTS_HEMT_L1),
    PRESET(KTS_HEMT_L2),
    PRESET(KTS_HEMT_L3),
    PRESET(KTS_HEMT_L4),
    PRESET(KTS_HEMT_L5),
    PRESET(KTS_HEMT_L6),
    PRESET(KTS_HEMT_L7),
    PRESET(KTS_HEMT_L8),
    PRESET(KTS_HEMT_L9),
    PRESET(KTS_HEMT_L10),
    PRESET(KTS_HEMT_L11),
    PRESET(KTS_LEM_L1),
    PRESET(KTS_LEM_L2),
    PRESET(KTS_LEM_L3),
    PRESET(FLASH_LOW),
    PRESET(FLASH_HIGH),
    PRESET(SILVERLIGHT),
    PRESET(DASH264),
    PRESET(HLS_CELLULAR_L1),
    PRESET(HLS_CELLULAR_L2),
    PRESET(HLS_CELLULAR_L3),
    PRESET(HLS_WIFI_L1),
    PRESET(HLS_WIFI_L2),
    PRESET(HLS_WIFI_L3),
    PRESET(HLS_WIFI_L4),
    PRESET(HLS_WIFI_L5),
};
#undef PRESET

// Picture sizes of an intra class in bytes, by height and frame rate.
struct IntraClass {
  // The fields for 1080 lines also serve every height other than 720. Those ending in at_25 are
  // for frame rates that 25 divides.
  int32_t lines_1080;
  int32_t lines_1080_at_25;
  int32_t lines_720;
  int32_t lines_720_at_25;
};

constexpr IntraClass kClass50 = {223232, 271360, 111104, 135168};
constexpr IntraClass kClass100 = {462848, 559104, 230912, 279040};
constexpr IntraClass kClass200 = {943104, 1134592, 471040, 566784};
// The XAVC sizes from here on do not depend on the frame rate, so both fields of a height hold the
// same number.
constexpr IntraClass kXavcHdVbr = {462848, 462848, 230912, 230912};
// In the 4K classes all four fields are equal, so neither height nor rate changes the result.
constexpr IntraClass kXavcClass100 = {462848, 462848, 462848, 462848};
constexpr IntraClass kXavcClass300 = {1250304, 1250304, 1250304, 1250304};
constexpr IntraClass kXavcClass480 = {1999872, 1999872, 1999872, 1999872};

// Goes by the type and not by its flags, since the classes of one family share the same flags. The
// result points to a constant that lasts as long as the program. It is null for types without
// listed sizes, among them the intra-only AVC-Intra 2K and 4K.
const IntraClass* intra_class(int32_t video_type) {
  switch (video_type) {
    case H264OUT_TYPE_P2_INTRA_50:
    case H264OUT_TYPE_RP2027_INTRA_50:
    case H264OUT_TYPE_XAVC_INTRA_HD_50:
      return &kClass50;
    case H264OUT_TYPE_P2_INTRA_100:
    case H264OUT_TYPE_RP2027_INTRA_100:
    case H264OUT_TYPE_XAVC_INTRA_HD_100:
    case H264OUT_TYPE_AVC_INTRA_HD:
      return &kClass100;
    case H264OUT_TYPE_P2_INTRA_200:
    case H264OUT_TYPE_RP2027_INTRA_200:
    case H264OUT_TYPE_XAVC_INTRA_HD_200:
      return &kClass200;
    case H264OUT_TYPE_XAVC_INTRA_HD_VBR:
      return &kXavcHdVbr;
    case H264OUT_TYPE_XAVC_INTRA_4K_CBG_100:
    case H264OUT_TYPE_XAVC_INTRA_4K_VBR_100:
      return &kXavcClass100;
    case H264OUT_TYPE_XAVC_INTRA_4K_CBG_300:
    case H264OUT_TYPE_XAVC_INTRA_4K_VBR_300:
      return &kXavcClass300;
    case H264OUT_TYPE_XAVC_INTRA_4K_CBG_480:
    case H264OUT_TYPE_XAVC_INTRA_4K_VBR_480:
      return &kXavcClass480;
    default:
      return nullptr;
  }
}

}  // namespace

bool video_type_has(int32_t video_type, TypeFlag flag) {
  // The range is tested before the table is read, so a negative or too large number simply has no
  // flags.
  return video_type >= 0 && video_type < H264OUT_TYPE_COUNT && kVideoTypes[video_type].flags.has(flag);
}

const char* video_type_name(int32_t video_type) {
  // The text is a constant and never null, even for a number outside the table.
  return video_type >= 0 && video_type < H264OUT_TYPE_COUNT ? kVideoTypes[video_type].name
                                                            : "UNKNOWN video type";
}

int32_t video_type_from_code(int32_t code) {
  // A code without a row is returned as it is, so a plain type number passes through. The result
  // may therefore lie outside the table, which video_type_has and video_type_name allow for.
  const auto* preset = std::ranges::find(kPresetCodes, code, &PresetCode::code);
  return preset != std::end(kPresetCodes) ? preset->video_type : code;
}

int32_t video_type_intra_slices(int32_t video_type) {
  // 0 means that the type prescribes no number of slices. This covers numbers outside the table
  // too, as they have no flags.
  if (!video_type_has(video_type, kTypeAllIntra)) return 0;
  if (video_type == H264OUT_TYPE_AVC_INTRA_4K) return 16;
  const bool eight = video_type_has(video_type, kTypeXavcIntraCbg) ||
                     video_type_has(video_type, kTypeXavcIntraVbr) || video_type == H264OUT_TYPE_AVC_INTRA_2K;
  // Ten is left for the P2 and RP2027 types and for AVC-Intra HD; all XAVC intra types and
  // AVC-Intra 2K have eight.
  return eight ? 8 : 10;
}

int32_t video_type_picture_bytes(int32_t video_type, int32_t height, int32_t frame_rate) {
  const IntraClass* sizes = intra_class(video_type);
  if (!sizes) return 0;
  // Rates of 25 and 50 count as this family, while 24, 30 and 60 do not. In Class 50, 720 lines at
  // 50 give 135168 bytes and at 60 give 111104.
  const bool at_25 = frame_rate % 25 == 0;
  // The height must be exactly 720 to get the smaller pictures.
  if (height == 720) return at_25 ? sizes->lines_720_at_25 : sizes->lines_720;
  return at_25 ? sizes->lines_1080_at_25 : sizes->lines_1080;
}

int32_t video_type_peak_bit_rate(int32_t video_type) {
  switch (video_type) {
    case H264OUT_TYPE_PSP_480X270:
      return 4'000'000;
    case H264OUT_TYPE_PSP_640X480:
      return 12'000'000;
    default:
      // 0 tells the caller that the type has no peak of its own.
      return 0;
  }
}

int32_t video_type_min_cr(int32_t video_type, int32_t level_idc, int32_t height) {
  switch (video_type) {
    case H264OUT_TYPE_BLU_RAY:
    case H264OUT_TYPE_BLU_RAY_HDMV:
      // These types ask for a ratio at level 4.1 only; at any other level they have none, which 0
      // stands for.
      return level_idc == 41 ? 4 : 0;
    case H264OUT_TYPE_XAVC_LONG_4K:
    case H264OUT_TYPE_XAVC_LONG_HD_MXF:
      // Neither the level nor the height plays a part for these two.
      return 3;
    case H264OUT_TYPE_XAVC_LONG_HD_MP4:
      // The HD type for MP4 goes by the height: 720 lines give 2, while 1080 and 1088 both give 4.
      return height < 1080 ? 2 : 4;
    default:
      return 0;
  }
}

int32_t video_type_mbit_class(int32_t video_type) {
  // The numbers are those in the names of the AVC-LongG rows. Other types give 0, even if their
  // name contains a class.
  switch (video_type) {
    case H264OUT_TYPE_LONG_G_50:
      return 50;
    case H264OUT_TYPE_LONG_G_25:
      return 25;
    case H264OUT_TYPE_LONG_G_12:
      return 12;
    case H264OUT_TYPE_LONG_G_6:
      return 6;
    default:
      return 0;
  }
}

int32_t video_type_class_code_offset(int32_t video_type) {
  switch (video_type) {
    case H264OUT_TYPE_P2_INTRA_100:
      return 32;
    case H264OUT_TYPE_P2_INTRA_200:
      return 64;
    default:
      // P2 Intra Class 50 ends up here as well, so 0 does not tell it from a type outside the P2
      // family.
      return 0;
  }
}

}  // namespace h264out
