// make_clip SCENE WxH FRAMES [COLOUR [RATE]]
//
// Writes a test clip as y4m to standard output, the same for the same arguments. RATE are frames a second, as
// 25:1 (if not given) or 30000:1001.
// COLOUR is a colour space of y4m: 420 (if not given), 422 or 444, with p9 or p10 behind it for deep samples.
#include <algorithm>
#include <cmath>
#include <cstdint>
#include <cstdio>
#include <cstdlib>
#include <functional>
#include <map>
#include <random>
#include <string>
#include <vector>

namespace {

constexpr int kTextureSize = 512;  // it repeats in both directions
constexpr int kShotLength = 5;     // frames between two cuts

// Brightness from 0 to 1: soft shapes, fine detail and hard edges.
class Texture {
 public:
  Texture() : samples_(kTextureSize * kTextureSize) {
    std::minstd_rand random;
    for (int cell = 64; cell >= 2; cell /= 2) add_detail(cell, 0.3f * std::sqrt(cell / 64.0f), random);
    for (int i = 0; i < 40; ++i) add_box(random);
    for (float& sample : samples_) sample = std::clamp(sample, 0.0f, 1.0f);
  }

  float operator()(float x, float y) const {
    const float left = std::floor(x), top = std::floor(y);
    const int column = static_cast<int>(left), row = static_cast<int>(top);
    const float above = std::lerp(at(column, row), at(column + 1, row), x - left);
    const float below = std::lerp(at(column, row + 1), at(column + 1, row + 1), x - left);
    return std::lerp(above, below, y - top);
  }

 private:
  static size_t index(int x, int y) {
    return static_cast<size_t>((y & (kTextureSize - 1)) * kTextureSize + (x & (kTextureSize - 1)));
  }
  float at(int x, int y) const { return samples_[index(x, y)]; }

  // Random values every `cell` samples, with ramps between them.
  void add_detail(int cell, float strength, std::minstd_rand& random) {
    const int cells = kTextureSize / cell;
    std::vector<float> values(static_cast<size_t>(cells * cells));
    for (float& value : values) value = static_cast<float>(random() % 1000) / 1000;
    const auto value = [&](int x, int y) {
      return values[static_cast<size_t>((y % cells) * cells + x % cells)];
    };
    for (int y = 0; y < kTextureSize; ++y) {
      for (int x = 0; x < kTextureSize; ++x) {
        const int column = x / cell, row = y / cell;
        const float right = static_cast<float>(x % cell) / static_cast<float>(cell);
        const float down = static_cast<float>(y % cell) / static_cast<float>(cell);
        samples_[index(x, y)] +=
            strength * std::lerp(std::lerp(value(column, row), value(column + 1, row), right),
                                 std::lerp(value(column, row + 1), value(column + 1, row + 1), right), down);
      }
    }
  }

  void add_box(std::minstd_rand& random) {
    const auto below = [&](uint32_t limit) { return static_cast<int>(random() % limit); };
    const int left = below(kTextureSize), top = below(kTextureSize);
    const int width = 4 + below(40), height = 4 + below(40);
    const float change = static_cast<float>(below(100)) / 100 - 0.5f;
    for (int y = top; y < top + height; ++y)
      for (int x = left; x < left + width; ++x) samples_[index(x, y)] += change;
  }

  std::vector<float> samples_;
};

// A point of the picture, in luma samples, at a time in frames. `plane` is 0 for luma, 1 and 2 for chroma.
struct Point {
  float x, y, time;
  int plane;
};

struct Clip {
  int width = 0, height = 0, frames = 0;
  int chroma_width = 0, chroma_height = 0;  // in parts of the luma plane: 1 or 2
  int depth = 8;
};

// The background pans, and a ball with a texture of its own flies over it.
float motion(const Clip& clip, const Texture& texture, const Point& p) {
  const float w = static_cast<float>(clip.width), h = static_cast<float>(clip.height);
  const float ball_x = w * (0.5f + 0.4f * std::sin(p.time * 0.13f));
  const float ball_y = h * (0.5f + 0.3f * std::cos(p.time * 0.19f));
  const float dx = p.x - ball_x, dy = p.y - ball_y;
  const float shift = static_cast<float>(p.plane) * 170;  // chroma has shapes of its own
  if (dx * dx + dy * dy < h * h / 25) return texture(dx + 300, dy + 300 + shift);
  return texture(p.x + p.time * 1.75f, p.y + p.time * 0.625f + shift);
}

float noise(const Point& p) {
  uint32_t hash = static_cast<uint32_t>(p.x) * 73856093u ^ static_cast<uint32_t>(p.y) * 19349663u ^
                  static_cast<uint32_t>(p.time) * 83492791u ^ static_cast<uint32_t>(p.plane) * 2654435761u;
  hash = (hash ^ (hash >> 15)) * 2246822519u;
  hash = (hash ^ (hash >> 13)) * 3266489917u;
  return static_cast<float>(hash >> 16) / 65536;
}

using Scene = std::function<float(const Clip&, const Texture&, const Point&)>;

const std::map<std::string, Scene> kScenes = {
    {"motion", motion},
    {"still",
     [](const Clip& c, const Texture& t, const Point& p) {
       return motion(c, t, {p.x, p.y, 0, p.plane});
     }},
    // Every line shows the time at which its field was taken: top field first.
    {"fields",
     [](const Clip& c, const Texture& t, const Point& p) {
       const int row = static_cast<int>(p.y) / (p.plane == 0 ? 1 : c.chroma_height);
       const float later = static_cast<float>(row % 2) / 2;
       return motion(c, t, {p.x, p.y, 3 * (p.time + later), p.plane});
     }},
    {"cuts",
     [](const Clip& c, const Texture& t, const Point& p) {
       const float shot = std::floor(p.time / kShotLength);
       return motion(c, t, {p.x + 97 * shot, p.y + 61 * shot, p.time, p.plane});
     }},
    {"fade",
     [](const Clip& c, const Texture& t, const Point& p) {
       const float light = std::abs(std::cos(p.time * 0.15f));
       const float black = p.plane == 0 ? 0.0f : 0.5f;
       return std::lerp(black, motion(c, t, p), light);
     }},
    {"noise", [](const Clip&, const Texture&, const Point& p) { return noise(p); }},
    // Noise in the left quarter only, weak at the top and strong at the bottom: its macroblocks can be large
    // although the picture is not.
    {"patch",
     [](const Clip& c, const Texture&, const Point& p) {
       const float strength = 4 * p.x < static_cast<float>(c.width) ? p.y / static_cast<float>(c.height) : 0;
       return std::lerp(0.5f, noise(p), strength);
     }},
    {"grain", [](const Clip& c, const Texture& t,
                 const Point& p) { return 0.95f * motion(c, t, p) + 0.05f * noise(p); }},
    // Squares that don't fit the macroblocks, each with a motion of its own.
    {"tiles",
     [](const Clip&, const Texture& t, const Point& p) {
       const Point tile = {std::floor(p.x / 24), std::floor(p.y / 24), 0, 0};
       const float dx = 6 * noise(tile) - 3, dy = 6 * noise({tile.x, tile.y, 1, 0}) - 3;
       return t(p.x + p.time * dx, p.y + p.time * dy + static_cast<float>(p.plane) * 170);
     }},
    // Blocks of the size of a macroblock pair: some are interlaced, and in some a half shows something new in
    // every frame. That is its upper or lower half, or one of its fields.
    {"torn",
     [](const Clip& c, const Texture& t, const Point& p) {
       const float column = std::floor(p.x / 16), row = std::floor(p.y / 32);
       const bool interlaced = noise({column, row, p.time, 1}) < 0.5f;
       const int line = static_cast<int>(p.y) / (p.plane == 0 ? 1 : c.chroma_height);
       const int half = interlaced ? line % 2 : static_cast<int>(p.y) / 16 % 2;
       const float chance = noise({column, row, p.time, 2 + half});
       if (chance < 0.4f) return t(p.x / 4 + 1000 * chance, p.y / 4 + static_cast<float>(p.plane) * 170);
       return motion(c, t, {p.x + (interlaced ? 6.0f * static_cast<float>(half) : 0), p.y, p.time, p.plane});
     }},
    // The scene "motion" with luma from 17 to 24 in 8 bits.
    {"dark",
     [](const Clip& c, const Texture& t, const Point& p) { return (17 + 7 * motion(c, t, p)) / 255; }},
    // One step of 10 bits every 16 columns, from 400 on.
    {"ramp", [](const Clip&, const Texture&, const Point& p) { return (400 + std::floor(p.x / 16)) / 1023; }},
};

void write_plane(const Clip& clip, const Scene& scene, const Texture& texture, int frame, int plane) {
  const int step_x = plane == 0 ? 1 : clip.chroma_width, step_y = plane == 0 ? 1 : clip.chroma_height;
  const float scale = static_cast<float>((1 << clip.depth) - 1);
  std::vector<uint8_t> bytes;
  for (int y = 0; y < clip.height; y += step_y) {
    for (int x = 0; x < clip.width; x += step_x) {
      const Point point = {static_cast<float>(x), static_cast<float>(y), static_cast<float>(frame), plane};
      const int value = static_cast<int>(scene(clip, texture, point) * scale + 0.5f);
      bytes.push_back(static_cast<uint8_t>(value));
      if (clip.depth > 8) bytes.push_back(static_cast<uint8_t>(value >> 8));
    }
  }
  std::fwrite(bytes.data(), 1, bytes.size(), stdout);
}

int usage() {
  std::fputs("usage: make_clip SCENE WxH FRAMES [COLOUR [RATE]]\nscenes:", stderr);
  for (const auto& [name, scene] : kScenes) std::fprintf(stderr, " %s", name.c_str());
  std::fputs("\n", stderr);
  return 1;
}

}  // namespace

int main(int count, char** arguments) {
  if (count < 4) return usage();
  const auto scene = kScenes.find(arguments[1]);
  Clip clip;
  if (scene == kScenes.end() || std::sscanf(arguments[2], "%dx%d", &clip.width, &clip.height) != 2)
    return usage();
  clip.frames = std::atoi(arguments[3]);
  const std::string colour = count > 4 ? arguments[4] : "420";
  clip.chroma_width = colour.starts_with("444") ? 1 : 2;
  clip.chroma_height = colour.starts_with("420") ? 2 : 1;
  if (colour.size() > 4) clip.depth = std::atoi(colour.c_str() + 4);

  const Texture texture;
  std::printf("YUV4MPEG2 W%d H%d F%s A1:1 C%s\n", clip.width, clip.height, count > 5 ? arguments[5] : "25:1",
              colour.c_str());
  for (int frame = 0; frame < clip.frames; ++frame) {
    std::puts("FRAME");
    for (int plane = 0; plane < 3; ++plane) write_plane(clip, scene->second, texture, frame, plane);
  }
  return std::fflush(stdout) == 0 ? 0 : 1;
}
