#pragma once

// How each layout is read into a block and written from it.

#include <utility>

#include "csc/kernels/block.inl"

namespace h264out::H264OUT_LEVEL {
namespace {

struct Codec {
  // `largest` bounds the samples of planar layouts.
  void (*load)(Block& block, const uint8_t* const rows[3], uint16_t largest);
  void (*store)(const Block& block, uint8_t* const rows[3]);
};

// A layout with one component per plane. kLuma and kChroma are pixels per sample, or 0 if there is no such
// plane.
template <typename Sample, int kLuma, int kChroma>
struct Planar {
  static constexpr int kFirst = kLuma == 0 ? 1 : 0;
  static constexpr int kLast = kChroma == 0 ? 0 : 2;

  static constexpr int count(int component) { return kBlock / (component == 0 ? kLuma : kChroma); }

  static void load(Block& block, const uint8_t* const rows[3], uint16_t largest) {
    for (int component = kFirst; component <= kLast; component++) {
      const auto* row = reinterpret_cast<const Stored<Sample>*>(rows[component - kFirst]);
      for (int i = 0; i < count(component); i++) {
        const uint16_t code = row[i];
        block.codes[component][i] = sizeof(Sample) == 1 || code < largest ? code : largest;
      }
    }
  }

  static void store(const Block& block, uint8_t* const rows[3]) {
    for (int component = kFirst; component <= kLast; component++) {
      auto* row = reinterpret_cast<Stored<Sample>*>(rows[component - kFirst]);
      for (int i = 0; i < count(component); i++) row[i] = static_cast<Sample>(block.codes[component][i]);
    }
  }
};

// The components of a packed group, from the lowest address and bit up. CIE XYZ takes the places of RGB, and
// 0 is padding.
template <int kSize>
struct Letters {
  constexpr Letters(const char (&letters)[kSize]) {
    for (int i = 0; i < kSize; i++) text[i] = letters[i];
  }
  static constexpr int kCount = kSize - 1;
  char text[kSize];
};

constexpr int component_of(char letter) {
  switch (letter) {
    case 'R':
    case 'Y':
      return 0;
    case 'G':
    case 'V':
      return 1;
    case 'B':
    case 'U':
      return 2;
    case 'A':
      return 3;
    default:
      return -1;
  }
}

struct Field {
  int component = -1;
  int sample = 0;   // which one of its component in the group
  int samples = 0;  // how many its component has in a group
  int word = 0;
  int bit = 0;
  int width = 0;
  int lift = 0;  // fields of 5 and 6 bits hold the upper bits of 8
};

// A layout of groups of fields, in words of one size. A single width holds for all fields. A field that
// doesn't fit in its word begins the next one.
template <typename Word, bool kBigEndian, Letters kLetters, int... kWidths>
struct Packed {
  static constexpr int kFields = kLetters.kCount;
  static constexpr int kWordBits = 8 * sizeof(Word);

  struct Table {
    Field fields[kFields];
    int words = 1;
  };
  static constexpr Table kTable = [] {
    Table table;
    const int widths[] = {kWidths...};
    int bit = 0;
    for (int i = 0; i < kFields; i++) {
      Field& field = table.fields[i];
      field.component = component_of(kLetters.text[i]);
      for (int j = 0; j < kFields; j++) {
        if (kLetters.text[j] != kLetters.text[i]) continue;
        field.samples++;
        if (j < i) field.sample++;
      }
      field.width = sizeof...(kWidths) == 1 ? widths[0] : widths[i];
      field.lift = field.component != 3 && field.width < 8 ? 8 - field.width : 0;
      if (bit + field.width > kWordBits) {
        bit = 0;
        table.words++;
      }
      field.word = table.words - 1;
      field.bit = bit;
      bit += field.width;
    }
    return table;
  }();

  // Groups without luma hold one sample of chroma, which counts as a pixel.
  static constexpr int kPixels = [] {
    for (const Field& field : kTable.fields) {
      if (field.component == 0) return field.samples;
    }
    return 1;
  }();

  static constexpr Word in_order(Word word) {
    if constexpr (!kBigEndian) return word;
    if constexpr (sizeof(Word) == 2) return __builtin_bswap16(word);
    return __builtin_bswap32(word);
  }

  template <int kField>
  static void load_field(Block& block, const Stored<Word>* words, int group) {
    constexpr Field f = kTable.fields[kField];
    if constexpr (f.component >= 0) {
      constexpr uint32_t mask = (1u << f.width) - 1;
      block.codes[f.component][group * f.samples + f.sample] =
          static_cast<uint16_t>(((in_order(words[f.word]) >> f.bit) & mask) << f.lift);
    }
  }

  template <int kField, int kWord>
  static uint32_t field_bits(const Block& block, int group) {
    constexpr Field f = kTable.fields[kField];
    if constexpr (f.component < 0 || f.word != kWord) {
      return 0;
    } else {
      constexpr uint32_t mask = (1u << f.width) - 1;
      return ((block.codes[f.component][group * f.samples + f.sample] >> f.lift) & mask) << f.bit;
    }
  }

  template <int kWord, int... kField>
  static void store_word(const Block& block, Stored<Word>* words, int group,
                         std::integer_sequence<int, kField...>) {
    words[kWord] = in_order(static_cast<Word>((field_bits<kField, kWord>(block, group) | ...)));
  }

  template <int... kField>
  static void load_groups(Block& block, const Stored<Word>* words, std::integer_sequence<int, kField...>) {
    for (int group = 0; group < kBlock / kPixels; group++) {
      (load_field<kField>(block, words + group * kTable.words, group), ...);
    }
  }

  template <int... kWord>
  static void store_groups(const Block& block, Stored<Word>* words, std::integer_sequence<int, kWord...>) {
    for (int group = 0; group < kBlock / kPixels; group++) {
      (store_word<kWord>(block, words + group * kTable.words, group,
                         std::make_integer_sequence<int, kFields>{}),
       ...);
    }
  }

  static void load(Block& block, const uint8_t* const rows[3], uint16_t) {
    load_groups(block, reinterpret_cast<const Stored<Word>*>(rows[0]),
                std::make_integer_sequence<int, kFields>{});
  }
  static void store(const Block& block, uint8_t* const rows[3]) {
    store_groups(block, reinterpret_cast<Stored<Word>*>(rows[0]),
                 std::make_integer_sequence<int, kTable.words>{});
  }
};

// Four floats per pixel.
template <Letters kLetters>
struct Reals {
  static void load(Block& block, const uint8_t* const rows[3], uint16_t) {
    const auto* row = reinterpret_cast<const Stored<float>*>(rows[0]);
    for (int field = 0; field < 3; field++) {
      float* reals = block.reals[component_of(kLetters.text[field])];
      for (int i = 0; i < kBlock; i++) reals[i] = row[4 * i + field];
    }
  }
  static void store(const Block& block, uint8_t* const rows[3]) {
    auto* row = reinterpret_cast<Stored<float>*>(rows[0]);
    for (int i = 0; i < kBlock; i++) {
      for (int field = 0; field < 3; field++) {
        row[4 * i + field] = block.reals[component_of(kLetters.text[field])][i];
      }
      row[4 * i + 3] = 1.0f;
    }
  }
};

template <typename Layout>
constexpr Codec kCodec = {Layout::load, Layout::store};

template <Letters kLetters>
using Bytes = Packed<uint32_t, false, kLetters, 8>;
template <Letters kLetters>
using Words = Packed<uint32_t, false, kLetters, 16>;

// Groups of fields, also those of the chroma plane of semi-planar layouts. Empty for planar layouts. There is
// no default case, so that the compiler names a layout that is missing here.
inline Codec packed_codec(CscFormat format) {
  using enum CscFormat;
  switch (format) {
    case kVUYA:
      return kCodec<Bytes<"VUYA">>;
    case kAYUV:
      return kCodec<Bytes<"AYUV">>;
    case kY410:
      return kCodec<Packed<uint32_t, false, "UYVA", 10, 10, 10, 2>>;
    case kY416:
      return kCodec<Words<"UYVA">>;
    case kY32F:
      return kCodec<Reals<"VUYA">>;

    case kUYVY:
      return kCodec<Bytes<"UYVY">>;
    case kY211:
    case kYUY2:
      return kCodec<Bytes<"YUYV">>;
    case kYVYU:
      return kCodec<Bytes<"YVYU">>;
    case kVYUY:
      return kCodec<Bytes<"VYUY">>;
    case kY210:
      return kCodec<Packed<uint32_t, false, "0Y0U0Y0V", 6, 10, 6, 10, 6, 10, 6, 10>>;
    case kY216:
      return kCodec<Words<"YUYV">>;
    case kV216:
      return kCodec<Words<"UYVY">>;
    case kV210:
      return kCodec<Packed<uint32_t, false, "UYVYUYVYUYVY", 10>>;
    case kY41P:
      return kCodec<Bytes<"UYVYUYVYYYYY">>;
    case kCLJR:
      return kCodec<Packed<uint32_t, false, "VUYYYY", 6, 6, 5, 5, 5, 5>>;

    case kBGRA:
      return kCodec<Bytes<"BGRA">>;
    case kARGB:
      return kCodec<Bytes<"ARGB">>;
    case kRGBA:
      return kCodec<Bytes<"RGB0">>;
    case kBGR4:
      return kCodec<Bytes<"BGR0">>;
    case kXYZ8:
    case kRGB3:
      return kCodec<Packed<uint8_t, false, "RGB", 8>>;
    case kBGR3:
      return kCodec<Packed<uint8_t, false, "BGR", 8>>;
    case kR555:
      return kCodec<Packed<uint16_t, false, "BGR", 5>>;
    case kR565:
      return kCodec<Packed<uint16_t, false, "BGR", 5, 6, 5>>;
    case kAR10:
      return kCodec<Packed<uint32_t, false, "ARGB", 2, 10, 10, 10>>;
    case kAB10:
      return kCodec<Packed<uint32_t, false, "ABGR", 2, 10, 10, 10>>;
    case kDPX10:
      return kCodec<Packed<uint32_t, true, "0RGB", 2, 10, 10, 10>>;
    case kB64A:
      return kCodec<Words<"BGRA">>;
    case kARGB64BE:
      return kCodec<Packed<uint16_t, true, "ARGB", 16>>;
    case kB32F:
      return kCodec<Reals<"BGRA">>;
    case kXYZ12:
      return kCodec<Words<"RGBRGB">>;

    case kNV12:
    case kNV24:
      return kCodec<Packed<uint16_t, false, "UV", 8>>;
    case kNV21:
      return kCodec<Packed<uint16_t, false, "VU", 8>>;
    case kP010:
    case kP016:
    case kP210:
    case kP216:
      return kCodec<Words<"UV">>;

    // clang-format off
    case kI444: case kX409: case kX410: case kX411: case kX412: case kX413: case kX414: case kX415: case kX416:
    case kI422: case kX209: case kX210: case kX211: case kX212: case kX213: case kX214: case kX215: case kX216:
    case kI420: case kX009: case kX010: case kX011: case kX012: case kX013: case kX014: case kX015: case kX016:
    case kR24P: case kR27P: case kR30P: case kR33P: case kR36P: case kR39P: case kR42P: case kR45P: case kR48P:
    case kPXY8: case kPXY9: case kPXY10: case kPXY11: case kPXY12: case kPXY13: case kPXY14: case kPXY15:
    case kPXY16:
    case kGRAY: case kY09: case kY10: case kY11: case kY12: case kY13: case kY14: case kY15: case kY16:
    case k410P: case k411P: case k211P: case kYUV9:
    case kNone:
      break;
      // clang-format on
  }
  return {};
}

template <typename Sample>
constexpr Codec planar_codec(int luma, int chroma) {
  if (luma == 0) return kCodec<Planar<Sample, 0, 1>>;
  if (chroma == 0) return kCodec<Planar<Sample, 1, 0>>;
  return chroma == 1 ? kCodec<Planar<Sample, 1, 1>> : kCodec<Planar<Sample, 1, 2>>;
}

// With `chroma` luma is left out, as between semi-planar layouts and their planar twins.
inline Codec codec_of(CscFormat format, bool chroma) {
  using enum CscFormat;
  if (format == k411P) return kCodec<Planar<uint8_t, 1, 4>>;
  if (format == k211P) return kCodec<Planar<uint8_t, 1, 2>>;
  if (const Codec packed = packed_codec(format); packed.load != nullptr) return packed;
  const int depths = static_cast<int>(kI422);
  const int index = static_cast<int>(format);
  const CscFormat family = static_cast<CscFormat>(index - index % depths);
  const int luma_pixels = chroma ? 0 : 1;
  const int chroma_pixels = family == kGRAY ? 0 : family == kI422 ? 2 : 1;
  return format == family ? planar_codec<uint8_t>(luma_pixels, chroma_pixels)
                          : planar_codec<uint16_t>(luma_pixels, chroma_pixels);
}

}  // namespace
}  // namespace h264out::H264OUT_LEVEL
