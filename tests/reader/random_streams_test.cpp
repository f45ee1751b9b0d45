// Streams with everything that the reader knows, judged by the independent decoder.
#include <random>

#include "bitstream/random_stream.h"
#include "reader/picture_reader.h"
#include "stream/decoder.h"
#include "write_back.h"

namespace h264out::test {
namespace {

class RandomStreams : public testing::TestWithParam<StreamOptions> {};

// Above 8 bits, the vector code of FFmpeg's H.264 decoder (seen in 5.1) clips some weighted samples wrongly.
std::vector<uint8_t> decoded(const std::vector<uint8_t>& stream) {
  return decoded_pictures(stream, "-cpuflags 0");
}

TEST_P(RandomStreams, ReadAndWrittenBackDecodeToTheSamePictures) {
  const std::vector<uint8_t> stream = random_streams(GetParam(), 1, 8);
  const std::vector<uint8_t> pictures = decoded(stream);
  ASSERT_FALSE(pictures.empty());
  const bool cabac = GetParam().cabac;
  EXPECT_TRUE(decoded(write_back(stream, PictureWriter(!cabac))) == pictures);
  const PictureWriter in_small_parts(cabac, PictureWriter::Motion::in_small_parts);
  EXPECT_TRUE(decoded(write_back(stream, in_small_parts)) == pictures) << "derived motion is wrong";
}

// The result can be anything, but reading must end, and the sanitizers must not find a fault.
TEST_P(RandomStreams, ThatAreDamagedEnd) {
  std::mt19937 random(1);
  const std::vector<uint8_t> stream = random_stream(GetParam(), 1);
  int refused = 0;
  for (int round = 0; round < 50; ++round) {
    std::vector<uint8_t> damaged = stream;
    for (int i = 0; i < 3; ++i) damaged[random() % damaged.size()] ^= 1 << random() % 8;
    PictureReader reader(std::pmr::get_default_resource());
    for_each_unit(damaged, [&](std::span<const uint8_t> unit) {
      if (reader.take(unit)) ++refused;
      if (reader.complete()) reader.finish_picture();
    });
  }
  EXPECT_GT(refused, 10);
}

INSTANTIATE_TEST_SUITE_P(All, RandomStreams, testing::ValuesIn(kStreamKinds),
                         [](const auto& info) { return std::string(info.param.name); });

}  // namespace
}  // namespace h264out::test
