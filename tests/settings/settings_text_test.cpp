/*
 * Tests settings as text, read from and written to a file or taken as single words. The fixture
 * keeps one SettingsFile, which load fills and saved writes out. A test that must prove where
 * values come from therefore empties it between the two.
 */
#include "settings/settings_text.h"

#include <gtest/gtest.h>
#include <unistd.h>

#include <filesystem>
#include <fstream>
#include <iterator>
#include <string>
#include <string_view>

namespace h264out {
namespace {

class SettingsTextFile : public testing::Test {
 protected:
  // The temporary stream closes at the end of the statement, so the text is complete before load
  // opens the file. Binary mode leaves line ends as they are.
  void write(const std::string& text) { std::ofstream(path_, std::ios::binary) << text; }
  bool load(const std::string& text) {
    write(text);
    return load_settings_file(path_.c_str(), file_);
  }
  std::string saved() {
    EXPECT_TRUE(save_settings_file(path_.c_str(), file_));
    std::ifstream stream(path_);
    return {std::istreambuf_iterator<char>(stream), {}};
  }
  void TearDown() override { std::filesystem::remove(path_); }

  // The process number keeps test programs that run at the same time out of each other's file.
  const std::string path_ = testing::TempDir() + "h264out_settings_" + std::to_string(getpid());
  SettingsFile file_;
};

// Copies at most N - 1 characters, which keeps the final zero. It writes no end of its own, so the
// text must already be zero behind the value.
template <size_t N>
void put(Text<N>& text, std::string_view value) {
  value.copy(text.data(), N - 1);
}

TEST_F(SettingsTextFile, EveryKeyKeepsItsValue) {
  // One line for each key, changed to a value of its own; keys of one setting follow the last of them.
  std::string text;
  int value = 1000;
  size_t keys = 0;
  for (std::string line; const char c : saved()) {
    line += c;
    if (c != '\n') continue;
    if (line[0] != '#') {
      ++keys;
      // Searches behind the equals sign, since a digit in the name must not be replaced. Lines
      // with quotes or without a number stay as they are.
      const size_t number = line.find_first_of("0123456789-", line.find("= "));
      const bool is_number = line.find('"', line.find("= ")) == line.npos && number != line.npos;
      if (is_number) line = line.substr(0, number) + std::to_string(++value) + "\n";
    }
    text += line;
    line.clear();
  }
  EXPECT_EQ(keys, 146u);
  put(file_.settings.StatFile, "");
  ASSERT_TRUE(load(text));
  // The numbers start at 1001, so this setting holds the fifth one given out.
  EXPECT_EQ(file_.settings.VideoType, 1005);
  const std::string first = saved();
  const SettingsFile before = file_;
  file_ = {};
  ASSERT_TRUE(load(first));
  EXPECT_EQ(file_.settings, before.settings);
  EXPECT_EQ(file_.frame, before.frame);
  EXPECT_EQ(file_.input.FramesCount, before.input.FramesCount);
}

TEST_F(SettingsTextFile, TextsWithBlanksAndEmptyOnesComeBack) {
  put(file_.input.SourceFileName, "my clip, take 2.yuv");
  file_.settings.DeinterlaceSource = kBlendFields;
  ASSERT_TRUE(load(saved()));
  EXPECT_STREQ(file_.input.SourceFileName.data(), "my clip, take 2.yuv");
  EXPECT_STREQ(file_.settings.StatFile.data(), "");
  EXPECT_EQ(file_.settings.UpdateStatFile, 1);
  EXPECT_EQ(file_.settings.DeinterlaceSource, 3);
}

TEST_F(SettingsTextFile, WritesOneAlignedLineForEachKey) {
  const std::string text = saved();
  // Names are padded to 28 characters: 7 letters and 21 blanks here, 15 and 13 in the next line.
  EXPECT_NE(text.find("\nProfile" + std::string(21, ' ') + "= 77\n"), text.npos);
  EXPECT_NE(text.find("\nSliceQPDeltaMin             = unknown type\n"), text.npos);
}

TEST_F(SettingsTextFile, RefusesTextsThatWouldReadBackWrong) {
  // A # begins a comment, so the name could not be read back whole; saving has to fail instead.
  put(file_.input.SourceFileName, "take#2.yuv");
  EXPECT_FALSE(save_settings_file(path_.c_str(), file_));
}

TEST_F(SettingsTextFile, ReadsAsPeopleWrite) {
  // Covers a name in lower case, tabs, hexadecimal and signed numbers, several settings on one
  // line, an unknown key that is passed over, and MVCAvgBitrate as another name for AvgBitrate.
  ASSERT_TRUE(
      load("# RCMode = 7\n rcmode\t=\t0x2 ; comment\r\n"
           "Unknown = 5, Level = 31 | x\nStatFile = \"a b\" MVCAvgBitrate = -3 QuantI = +12"));
  EXPECT_EQ(file_.settings.RCMode, 2);
  EXPECT_EQ(file_.settings.Level, 31);
  EXPECT_STREQ(file_.settings.StatFile.data(), "a b");
  EXPECT_EQ(file_.settings.AvgBitrate, -3);
  EXPECT_EQ(file_.settings.QuantI, 12);
}

TEST_F(SettingsTextFile, RefusesIncompleteSettings) {
  for (const char* text :
       {"Profile 100", "Profile", "Profile =", "Profile = high", "Profile = 99999999999"}) {
    EXPECT_FALSE(load(text)) << text;
  }
  EXPECT_TRUE(load(std::string(60'000, ' ')));
  EXPECT_FALSE(load(std::string(60'001, ' ')));
  // 1,001 words take 2,002 characters, so the length limit of 60,000 cannot be what refuses them.
  std::string many;
  for (int i = 0; i < 1'001; ++i) many += "x ";
  EXPECT_FALSE(load(many));
  EXPECT_FALSE(load_settings_file("/nowhere/at/all", file_));
  EXPECT_FALSE(load_settings_file("/", file_));
}

TEST_F(SettingsTextFile, TakesSingleWords) {
  const char* words[] = {"Width", "=", "640", "StatFile", "=", "two words"};
  ASSERT_TRUE(parse_settings_strings(words, file_));
  EXPECT_EQ(file_.frame.Width, 640);
  // Words arrive already split, so a value with a blank needs no quotes.
  EXPECT_STREQ(file_.settings.StatFile.data(), "two words");
  EXPECT_TRUE(parse_settings_strings({}, file_));
  EXPECT_FALSE(parse_settings_strings(std::span(words, 2), file_));
}

}  // namespace
}  // namespace h264out
