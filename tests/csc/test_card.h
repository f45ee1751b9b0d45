#pragma once

#include <algorithm>
#include <array>
#include <cmath>
#include <cstdint>
#include <cstring>
#include <span>
#include <stdexcept>
#include <string>
#include <string_view>
#include <vector>

// A picture of known colours in every pixel format, and what it must look like when it has been encoded. It
// knows the formats from their written description alone and works sample by sample, so it can judge
// converters and whole encoders alike.
namespace test_card {

// Gamma-encoded RGB of BT.709, 0 to 1, and the same as luma and colour differences (-0.5 to 0.5).
struct Rgb {
  double r, g, b;
};
struct Ycc {
  double y, cb, cr;
};

inline Ycc to_ycc(const Rgb& c) {
  const double y = 0.2126 * c.r + 0.7152 * c.g + 0.0722 * c.b;
  return {y, (c.b - y) / 1.8556, (c.r - y) / 1.5748};
}
inline Rgb to_rgb(const Ycc& c) {
  const double r = c.y + 1.5748 * c.cr, b = c.y + 1.8556 * c.cb;
  return {r, (c.y - 0.2126 * r - 0.0722 * b) / 0.7152, b};
}

// Digital cinema's X'Y'Z' with white at 48 cd/m2.
inline Rgb rgb_to_xyz(const Rgb& c) {
  const auto linear = [](double v) { return v <= 0.04045 ? v / 12.92 : std::pow((v + 0.055) / 1.055, 2.4); };
  const auto code = [](double v) { return std::pow(v * 48 / 52.37, 1 / 2.6); };
  const double r = linear(c.r), g = linear(c.g), b = linear(c.b);
  return {code(0.4124564 * r + 0.3575761 * g + 0.1804375 * b),
          code(0.2126729 * r + 0.7151522 * g + 0.0721750 * b),
          code(0.0193339 * r + 0.1191920 * g + 0.9503041 * b)};
}
inline Rgb xyz_to_rgb(const Rgb& c) {
  const auto linear = [](double v) { return std::pow(v, 2.6) * 52.37 / 48; };
  const auto code = [](double v) {
    v = std::clamp(v, 0.0, 1.0);
    return v <= 0.0031308 ? 12.92 * v : 1.055 * std::pow(v, 1 / 2.4) - 0.055;
  };
  const double x = linear(c.r), y = linear(c.g), z = linear(c.b);
  return {code(3.2404542 * x - 1.5371385 * y - 0.4985314 * z),
          code(-0.969266 * x + 1.8760108 * y + 0.041556 * z),
          code(0.0556434 * x - 0.2040259 * y + 1.0572252 * z)};
}

// ---- Formats

// How samples stand for colours.
enum class Meaning { kYcc, kYccFull, kYccReal, kRgb, kRgbFull, kRgbReal, kXyz };

// Planes in their order, each as the fields of a group from the lowest address and bit, and the pixels and
// rows of the group: "Y8U8Y8V8@2x1". A minus sign is padding, and words of bytes after > are big-endian.
struct Format {
  std::string name;  // four characters
  Meaning meaning;
  std::string planes;
};

inline std::vector<Format> all_formats() {
  using enum Meaning;
  std::vector<Format> formats = {
      {"GRAY", kYcc, "Y8@1x1"},
      {"I420", kYcc, "Y8@1x1 U8@2x2 V8@2x2"},
      {"IYUV", kYcc, "Y8@1x1 U8@2x2 V8@2x2"},
      {"YV12", kYcc, "Y8@1x1 V8@2x2 U8@2x2"},
      {"IMC1", kYcc, "Y8@1x1 V8@2x2 U8@2x2"},
      {"IMC2", kYcc, "Y8@1x1 V8@2x2 U8@2x2"},
      {"IMC3", kYcc, "Y8@1x1 U8@2x2 V8@2x2"},
      {"IMC4", kYcc, "Y8@1x1 U8@2x2 V8@2x2"},
      {"NV12", kYcc, "Y8@1x1 U8V8@2x2"},
      {"NV21", kYcc, "Y8@1x1 V8U8@2x2"},
      {"NV24", kYcc, "Y8@1x1 U8V8@1x1"},
      {"P010", kYcc, "Y16@1x1 U16V16@2x2"},
      {"P016", kYcc, "Y16@1x1 U16V16@2x2"},
      {"P210", kYcc, "Y16@1x1 U16V16@2x1"},
      {"P216", kYcc, "Y16@1x1 U16V16@2x1"},
      {"I422", kYcc, "Y8@1x1 U8@2x1 V8@2x1"},
      {"YV16", kYcc, "Y8@1x1 V8@2x1 U8@2x1"},
      {"I444", kYcc, "Y8@1x1 U8@1x1 V8@1x1"},
      {"YV24", kYcc, "Y8@1x1 V8@1x1 U8@1x1"},
      {"YUV9", kYcc, "Y8@1x1 U8@4x4 V8@4x4"},
      {"YVU9", kYcc, "Y8@1x1 V8@4x4 U8@4x4"},
      {"410P", kYcc, "Y8@1x1 V8@4x2 U8@4x2"},
      {"411P", kYcc, "Y8@1x1 V8@4x1 U8@4x1"},
      {"211P", kYcc, "Y8@2x1 V8@4x1 U8@4x1"},
      {"YUY2", kYcc, "Y8U8Y8V8@2x1"},
      {"YUYV", kYcc, "Y8U8Y8V8@2x1"},
      {"YuYv", kYccFull, "Y8U8Y8V8@2x1"},
      {"UYVY", kYcc, "U8Y8V8Y8@2x1"},
      {"UyVy", kYccFull, "U8Y8V8Y8@2x1"},
      {"YVYU", kYcc, "Y8V8Y8U8@2x1"},
      {"VYUY", kYcc, "V8Y8U8Y8@2x1"},
      {"Y210", kYcc, "-6Y10-6U10-6Y10-6V10@2x1"},
      {"Y216", kYcc, "Y16U16Y16V16@2x1"},
      {"v216", kYcc, "U16Y16V16Y16@2x1"},
      {"v210", kYcc, "U10Y10V10-2Y10U10Y10-2V10Y10U10-2Y10V10Y10-2@6x1"},
      {"Y411", kYcc, "U8Y8V8Y8U8Y8V8Y8Y8Y8Y8Y8@8x1"},
      {"Y41P", kYcc, "U8Y8V8Y8U8Y8V8Y8Y8Y8Y8Y8@8x1"},
      {"CLJR", kYcc, "V6U6Y5Y5Y5Y5@4x1"},
      {"Y211", kYcc, "Y8U8Y8V8@4x1"},
      {"VUYA", kYcc, "V8U8Y8A8@1x1"},
      {"AYUV", kYcc, "A8Y8U8V8@1x1"},
      {"Y410", kYcc, "U10Y10V10A2@1x1"},
      {"Y416", kYcc, "U16Y16V16A16@1x1"},
      {"Y32F", kYccReal, "V32U32Y32A32@1x1"},
      {"BGRA", kRgbFull, "B8G8R8A8@1x1"},
      {"R32C", kRgb, "B8G8R8A8@1x1"},
      {"ARGB", kRgbFull, "A8R8G8B8@1x1"},
      {"argb", kRgb, "A8R8G8B8@1x1"},
      {"RGBA", kRgb, "R8G8B8-8@1x1"},
      {"BGR4", kRgbFull, "B8G8R8-8@1x1"},
      {"RGB3", kRgb, "R8G8B8@1x1"},
      {"BGR3", kRgbFull, "B8G8R8@1x1"},
      {"R24C", kRgb, "B8G8R8@1x1"},
      {"R555", kRgbFull, "B5G5R5-1@1x1"},
      {"R565", kRgbFull, "B5G6R5@1x1"},
      {"AR10", kRgb, "A2R10G10B10@1x1"},
      {"AB10", kRgb, "A2B10G10R10@1x1"},
      {"DPX\x0A", kRgb, ">4-2R10G10B10@1x1"},
      {"b64a", kRgb, "B16G16R16A16@1x1"},
      {"B32F", kRgbReal, "B32G32R32A32@1x1"},
      {"XYZ\x08", kXyz, "X8Y8Z8@1x1"},
      {"XYZ\x0C", kXyz, "X12-4Y12-4Z12-4@1x1"},
      {"R24P", kRgb, "R8@1x1 G8@1x1 B8@1x1"},
      {"PXY\x08", kXyz, "X8@1x1 Y8@1x1 Z8@1x1"},
  };
  // One for each depth above 8: words with the value in their low bits.
  for (int depth = 9; depth <= 16; depth++) {
    const std::string digits = {static_cast<char>('0' + depth / 10), static_cast<char>('0' + depth % 10)};
    const auto plane = [&](char component, const char* group) {
      return component + std::to_string(depth) + "-" + std::to_string(16 - depth) + "@" + group;
    };
    const auto planes = [&](std::string_view components, const char* first, const char* others) {
      return plane(components[0], first) + " " + plane(components[1], others) + " " +
             plane(components[2], others);
    };
    formats.push_back({" Y" + digits, kYcc, plane('Y', "1x1")});
    const char* groups[] = {"2x2", "2x1", "1x1"};
    const char families[] = {'0', '2', '4'};
    for (int i = 0; i < 3; i++) {
      formats.push_back({std::string("X") + families[i] + digits, kYcc, planes("YUV", "1x1", groups[i])});
      formats.push_back({std::string("W") + families[i] + digits, kYcc, planes("YVU", "1x1", groups[i])});
    }
    formats.push_back(
        {std::string("R") + std::to_string(3 * depth) + "P", kRgb, planes("RGB", "1x1", "1x1")});
    formats.push_back({std::string("PXY") + static_cast<char>(depth), kXyz, planes("XYZ", "1x1", "1x1")});
  }
  return formats;
}

inline const Format& format_named(std::string_view name) {
  static const std::vector<Format> formats = all_formats();
  const auto format = std::ranges::find(formats, name, &Format::name);
  if (format == formats.end()) throw std::invalid_argument("no test card for " + std::string(name));
  return *format;
}

inline uint32_t fourcc(std::string_view name) {
  uint32_t code = 0;
  std::memcpy(&code, name.data(), 4);
  return code;
}

// ---- Samples in memory

// The planes of a picture, each row with room for whole groups and `padding` bytes behind it.
class Picture {
 public:
  Picture(const Format& format, int width, int height, int padding = 0)
      : format_(format), width_(width), height_(height) {
    for (size_t begin = 0; begin < format.planes.size();) {
      const size_t end = std::min(format.planes.find(' ', begin), format.planes.size());
      planes_.push_back(read_plane(format.planes.substr(begin, end - begin)));
      Plane& plane = planes_.back();
      plane.stride =
          (width + plane.width - 1) / plane.width * plane.bytes + padding * static_cast<int>(planes_.size());
      plane.memory.resize(static_cast<size_t>(plane.stride) * ((height + plane.height - 1) / plane.height));
      begin = end + 1;
    }
  }

  const Format& format() const { return format_; }
  int width() const { return width_; }
  int height() const { return height_; }
  int plane_count() const { return static_cast<int>(planes_.size()); }
  uint8_t* plane(int i) { return planes_[i].memory.data(); }
  std::span<uint8_t> bytes(int i) { return planes_[i].memory; }
  int stride(int i) const { return planes_[i].stride; }

  // Calls f(component, bits, x, y, code) for every sample, with the pixel at its upper left corner, and
  // stores the code that it returns. Components are 0 to 2, and 3 for alpha.
  template <typename F>
  void write(F f) {
    for (Plane& plane : planes_) {
      for (int y = 0; y < height_; y += plane.height) {
        for (int x = 0; x < width_; x += plane.width) {
          for (const Field& field : plane.fields) {
            const int sample_x = x + field.pixel;
            if (sample_x < width_) put(plane, field, x, y, f(field.component, field.bits, sample_x, y));
          }
        }
      }
    }
  }

  // The sample that stands for a pixel, and its bits. Grey pictures have no others than luma: -1.
  int64_t read(int component, int x, int y, int* bits = nullptr) const {
    for (const Plane& plane : planes_) {
      const Field* found = nullptr;
      for (const Field& field : plane.fields) {
        if (field.component == component && field.pixel <= x % plane.width) found = &field;
      }
      if (found == nullptr) continue;
      if (bits != nullptr) *bits = found->bits;
      return get(plane, *found, x, y);
    }
    return -1;
  }

 private:
  struct Field {
    int component;
    int bits;
    int position;  // of its first bit in the group
    int pixel;     // of the group
  };
  struct Plane {
    std::vector<Field> fields;
    int width = 1;  // of a group
    int height = 1;
    int bytes = 0;
    int word = 1;  // bytes of a big-endian word
    int stride = 0;
    std::vector<uint8_t> memory;
  };

  int component_of(char letter) const {
    const std::string_view letters = format_.meaning == Meaning::kXyz ? "XYZ" : "YUVA";
    const size_t rgb = std::string_view("RGBA").find(letter);
    return static_cast<int>(rgb != std::string_view::npos ? rgb : letters.find(letter));
  }

  Plane read_plane(const std::string& text) const {
    Plane plane;
    const char* at = text.c_str();
    const auto number = [&] { return static_cast<int>(std::strtol(at, const_cast<char**>(&at), 10)); };
    if (*at == '>') at++, plane.word = number();
    int position = 0;
    std::array<int, 4> samples{};
    while (*at != '@') {
      const char letter = *at++;
      const int bits = number();
      if (letter != '-')
        plane.fields.push_back({component_of(letter), bits, position, samples[component_of(letter)]++});
      position += bits;
    }
    at++;
    plane.width = number();
    at++;
    plane.height = number();
    plane.bytes = position / 8;
    for (Field& field : plane.fields) field.pixel = field.pixel * plane.width / samples[field.component];
    return plane;
  }

  size_t address(const Plane& plane, int x, int y, int bit) const {
    const int byte = bit / 8;
    const int in_order =
        plane.word == 1 ? byte : byte / plane.word * plane.word + plane.word - 1 - byte % plane.word;
    return static_cast<size_t>(y / plane.height) * plane.stride + x / plane.width * plane.bytes + in_order;
  }
  void put(Plane& plane, const Field& field, int x, int y, int64_t code) {
    for (int i = 0; i < field.bits; i++) {
      const int bit = field.position + i;
      uint8_t& byte = plane.memory[address(plane, x, y, bit)];
      byte = static_cast<uint8_t>((byte & ~(1 << bit % 8)) | ((code >> i & 1) << bit % 8));
    }
  }
  int64_t get(const Plane& plane, const Field& field, int x, int y) const {
    int64_t code = 0;
    for (int i = 0; i < field.bits; i++) {
      const int bit = field.position + i;
      code |= int64_t{plane.memory[address(plane, x, y, bit)] >> bit % 8 & 1} << i;
    }
    return code;
  }

  Format format_;
  int width_;
  int height_;
  std::vector<Plane> planes_;
};

// ---- Codes and colours

inline double from_bits(int64_t code) {
  const auto bits = static_cast<uint32_t>(code);
  float value;
  std::memcpy(&value, &bits, 4);
  return value;
}
inline int64_t to_bits(double value) {
  const auto single = static_cast<float>(value);
  uint32_t bits;
  std::memcpy(&bits, &single, 4);
  return bits;
}

// The largest code, and how much larger codes are than those of 8 bits.
inline double largest(int bits) {
  return std::ldexp(1, bits) - 1;
}
inline double scale(int bits) {
  return std::ldexp(1, bits - 8);
}

inline int64_t code_of(Meaning meaning, const Rgb& colour, int component, int bits) {
  using enum Meaning;
  if (component == 3) return bits == 32 ? to_bits(1) : static_cast<int64_t>(largest(bits));
  const Ycc ycc = to_ycc(colour);
  const Rgb xyz = rgb_to_xyz(colour);
  const double y = std::array{ycc.y, ycc.cb, ycc.cr}[component];
  const double r = std::array{colour.r, colour.g, colour.b}[component];
  const double x = std::array{xyz.r, xyz.g, xyz.b}[component];
  if (meaning == kYccReal) return to_bits(y);
  if (meaning == kRgbReal) return to_bits(r);
  const int depth = std::max(bits, 8);  // shorter fields hold the upper bits of 8
  const double middle = std::ldexp(1, depth - 1);
  double code = 0;
  switch (meaning) {
    case kYcc:
      code = component == 0 ? (16 + 219 * y) * scale(depth) : (128 + 224 * y) * scale(depth);
      break;
    case kYccFull:
      code = (component == 0 ? 0 : middle) + largest(depth) * y;
      break;
    case kRgb:
      code = (16 + 219 * r) * scale(depth);
      break;
    case kRgbFull:
      code = largest(depth) * r;
      break;
    default:
      code = largest(depth) * x;
      break;
  }
  return static_cast<int64_t>(std::clamp(std::round(code), 0.0, largest(depth))) >> (depth - bits);
}

// The code of a sample in 8 bits, whatever it has. Reals stay as they are.
inline double code_in_8_bits(const Picture& picture, int component, int x, int y) {
  int bits = 8;
  const int64_t code = picture.read(component, x, y, &bits);
  if (code < 0) return 128;  // no colour
  return bits == 32 ? from_bits(code) : static_cast<double>(code) / scale(bits);
}

// The colour of a pixel.
inline Ycc colour_of(const Picture& picture, int x, int y) {
  using enum Meaning;
  std::array<double, 3> codes;
  for (int component = 0; component < 3; component++)
    codes[component] = code_in_8_bits(picture, component, x, y);
  const auto& [a, b, c] = codes;
  int bits = 8;
  picture.read(0, x, y, &bits);
  const double full = bits < 8 ? 255 : largest(bits) / scale(bits);
  switch (picture.format().meaning) {
    case kYcc:
      return {(a - 16) / 219, (b - 128) / 224, (c - 128) / 224};
    case kYccFull:
      return {a / full, (b - 128) / full, (c - 128) / full};
    case kYccReal:
      return {a, b, c};
    case kRgb:
      return to_ycc({(a - 16) / 219, (b - 16) / 219, (c - 16) / 219});
    case kRgbFull:
      return to_ycc({a / full, b / full, c / full});
    case kRgbReal:
      return to_ycc({a, b, c});
    default:
      return to_ycc(xyz_to_rgb({a / full, b / full, c / full}));
  }
}

// What a pixel becomes in an encoded picture, whose range is limited, as codes of 8 bits.
inline std::array<double, 3> encoded(const Picture& picture, int x, int y) {
  const Ycc colour = colour_of(picture, x, y);
  switch (picture.format().meaning) {
    case Meaning::kRgb:  // chroma is made of differences of codes, which keep their scale
      return {16 + 219 * colour.y, 128 + 219 * colour.cb, 128 + 219 * colour.cr};
    case Meaning::kXyz:  // has the full range, cut off where the limited one ends
      return {std::clamp(255 * colour.y, 16.0, 235.0), std::clamp(128 + 255 * colour.cb, 16.0, 240.0),
              std::clamp(128 + 255 * colour.cr, 16.0, 240.0)};
    default:
      return {16 + 219 * colour.y, 128 + 224 * colour.cb, 128 + 224 * colour.cr};
  }
}

// ---- The card: two rows of patches at least kPatch wide, and a ramp of greys below them

inline constexpr int kPatch = 24;

inline Rgb colour_at(int x, int y, int width) {
  constexpr Rgb kPatches[2][8] = {
      {{1, 0, 0}, {0, 1, 0}, {0, 0, 1}, {1, 1, 1}, {0, 0, 0}, {1, 1, 0}, {0, 1, 1}, {1, 0, 1}},
      {{.5, .5, .5},
       {.75, .75, .75},
       {.5, .25, .25},
       {.1, .1, .1},
       {.25, .5, .25},
       {.9, .9, .9},
       {.2, .3, .8},
       {0, 0, 1}}};
  if (y >= 2 * kPatch) {
    const double grey = static_cast<double>(x) / (width - 1);
    return {grey, grey, grey};
  }
  return kPatches[y / kPatch][std::min(x / kPatch, 7)];
}

// Whether the colour is the same as far as filters for chroma reach.
inline bool is_flat(int x, int y, int width, int height) {
  constexpr int kReach = 8;
  const auto patch = [&](int px, int py) {
    px = std::clamp(px, 0, width - 1), py = std::clamp(py, 0, height - 1);
    return py >= 2 * kPatch ? -1 : py / kPatch * 8 + std::min(px / kPatch, 7);
  };
  return patch(x - kReach, y) == patch(x + kReach, y) && patch(x, y - kReach) == patch(x, y + kReach);
}

inline Picture make_card(const Format& format, int width, int height, int padding = 0) {
  Picture card(format, width, height, padding);
  card.write([&](int component, int bits, int x, int y) {
    return code_of(format.meaning, colour_at(x, y, width), component, bits);
  });
  return card;
}

}  // namespace test_card
