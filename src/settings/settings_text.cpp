/*
 * Reads and writes encoder settings as text of the form key = value. for_each_key is the single
 * list of keys, and both directions run over it, so what is saved under a key is read back under
 * the same one. Loading cuts the text into words, then take_settings consumes them from the front,
 * one setting or one unknown word at a time. The words are views into the text, which must outlive
 * them. Settings go straight into the caller's SettingsFile, so a failure halfway leaves the
 * earlier ones changed.
 */
#include "settings/settings_text.h"

#include <algorithm>
#include <charconv>
#include <cstddef>
#include <fstream>
#include <span>
#include <string>
#include <string_view>
#include <system_error>
#include <type_traits>
#include <vector>

namespace h264out {
namespace {

constexpr size_t kLargestFile = 60'000;
constexpr size_t kMostWords = 1'000;
constexpr int kKeyWidth = 28;

constexpr std::string_view kLineEnds = "\r\n";
constexpr std::string_view kSeparators = " \t,";
constexpr std::string_view kCommentStarts = "#;|>";

// Stands for a value that the text names but does not hold.
struct Unreadable {};

// Says how a member of the settings appears under its own name: with its value, as a key without a
// readable value, or not at all.
enum KeyKind { kNamed, kUnreadable, kNoKey };

// Calls visit(key, value) for every key, in the order of the file. A value is an int32_t, a Text or
// Unreadable.
template <class File, class Visit>
void for_each_key(File& file, Visit visit) {
  // File may be const for saving or not for loading. The order here is the order of the saved
  // lines.
  visit("SourceFileName", file.input.SourceFileName);
  visit("TargetFileName", file.input.TargetFileName);
  visit("ReconstFileName", file.input.ReconstFileName);
  visit("ConfigFileName", file.input.ConfigFileName);
  visit("StatFileName", file.input.StatFileName);
  visit("StartFrame", file.input.StartFrame);
  visit("FramesCount", file.input.FramesCount);
  visit("Width", file.frame.Width);
  visit("Height", file.frame.Height);
  visit("ColorSpace", Unreadable{});
#define H264OUT_SETTING(type, member, initial, key, change)          \
  if constexpr (key == kNamed) visit(#member, file.settings.member); \
  if constexpr (key == kUnreadable) visit(#member, Unreadable{});
#define H264OUT_KEY(key, member) visit(key, file.settings.member);
#include "settings/internal_settings.def"
}

char lower(char c) {
  return c >= 'A' && c <= 'Z' ? static_cast<char>(c - 'A' + 'a') : c;
}

bool same_key(std::string_view a, std::string_view b) {
  return std::ranges::equal(a, b, {}, lower, lower);
}

// A quoted text that is still open at the end of its line continues on the next one.
std::vector<std::string_view> split_words(std::string_view text) {
  // "=" is no separator, so it needs one on each side: Width = 640 gives three words, Width=640
  // only one, which matches no key.
  std::vector<std::string_view> words;
  bool in_word = false;
  bool quoted = false;
  for (size_t at = 0; at < text.size(); ++at) {
    const char c = text[at];
    if (c == '"') {
      quoted = !quoted;
      in_word = quoted;
      // The word starts empty behind the quote and grows by the characters that follow, so ""
      // yields an empty word rather than none.
      if (quoted) words.push_back(text.substr(at + 1, 0));
    } else if (kCommentStarts.find(c) != text.npos) {
      in_word = false;
      at = std::min(text.find_first_of(kLineEnds, at), text.size());
    } else if (kLineEnds.find(c) != text.npos || (!quoted && kSeparators.find(c) != text.npos)) {
      in_word = false;
    } else if (in_word) {
      // Growing the view by one works because the characters of a word lie next to each other in
      // the text.
      words.back() = {words.back().data(), words.back().size() + 1};
    } else {
      words.push_back(text.substr(at, 1));
      in_word = true;
    }
  }
  return words;
}

// Each read() tells whether the word can be a value.
bool read(std::string_view word, int32_t& value) {
  if (word.starts_with("0x")) {
    // Read as unsigned so that all 32 bits can be given: 0xFFFFFFFF becomes -1.
    uint32_t bits = 0;
    const bool good = std::from_chars(word.data() + 2, word.data() + word.size(), bits, 16).ec == std::errc{};
    if (good) value = static_cast<int32_t>(bits);
    return good;
  }
  // from_chars takes a minus sign but no plus sign. It stops at the first character that is no
  // digit, so 12ab reads as 12, while a number beyond 32 bits is an error.
  if (word.starts_with('+')) word.remove_prefix(1);
  return std::from_chars(word.data(), word.data() + word.size(), value).ec == std::errc{};
}

bool read(std::string_view word, Text<1024>& value) {
  // Clearing first and copying at most 1023 characters keeps a zero at the end; a longer word is
  // cut.
  value.fill(0);
  word.copy(value.data(), value.size() - 1);
  return true;
}

// Takes a setting from the first of the words. Returns how many belong to it, 0 for an error.
size_t take_setting(std::span<const std::string_view> words, SettingsFile& file) {
  size_t taken = 1;
  for_each_key(file, [&]<class Value>(std::string_view key, Value&& value) {
    // A count of 1 means that no key has matched yet, so an unknown word is skipped by itself. The
    // first match changes it to 0, 2 or 3, and the remaining keys are passed over.
    if (taken != 1 || !same_key(key, words[0])) return;
    const bool has_sign = words.size() > 1 && words[1] == "=";
    if constexpr (std::is_same_v<std::remove_cvref_t<Value>, Unreadable>) {
      // Only the key and the sign are taken. In a saved "ColorSpace = unknown type", the last two
      // words are then skipped as unknown keys.
      taken = has_sign ? 2 : 0;
    } else {
      taken = has_sign && words.size() > 2 && read(words[2], value) ? 3 : 0;
    }
  });
  return taken;
}

bool take_settings(std::span<const std::string_view> words, SettingsFile& file) {
  while (!words.empty()) {
    const size_t taken = take_setting(words, file);
    if (taken == 0) return false;
    words = words.subspan(taken);
  }
  return true;
}

bool can_be_quoted(std::string_view text) {
  return text.find_first_of(kCommentStarts) == text.npos && text.find_first_of(kLineEnds) == text.npos &&
         text.find('"') == text.npos;
}

std::string quoted(std::string_view text) {
  return '"' + std::string(text) + '"';
}

std::string value_text(int32_t value) {
  return std::to_string(value);
}
std::string value_text(const Text<1024>& value) {
  return quoted(value.data());
}
std::string value_text(Unreadable) {
  return "unknown type";
}

}  // namespace

bool load_settings_file(const char* file_name, SettingsFile& file) {
  std::ifstream stream(file_name, std::ios::binary);
  // One byte more than allowed is asked for. A file of 60,000 bytes runs into its end, while a
  // larger one fills the buffer without doing so and is refused. A file that did not open sets no
  // end mark either.
  std::string text(kLargestFile + 1, '\0');
  stream.read(text.data(), static_cast<std::streamsize>(text.size()));
  if (!stream.eof()) return false;
  text.resize(static_cast<size_t>(stream.gcount()));
  const std::vector<std::string_view> words = split_words(text);
  return words.size() <= kMostWords && take_settings(words, file);
}

bool parse_settings_strings(std::span<const char* const> words, SettingsFile& file) {
  // The words bypass split_words, so quotes and comment characters have no special meaning here.
  // Key, sign and value must be separate words.
  return take_settings(std::vector<std::string_view>(words.begin(), words.end()), file);
}

bool save_settings_file(const char* file_name, const SettingsFile& file) {
  const std::string rule(79, '#');
  std::string text = rule + "\n# Encoder settings and input data\n" + rule + "\n";
  bool readable = true;
  for_each_key(file, [&]<class Value>(std::string_view key, const Value& value) {
    if constexpr (std::is_same_v<Value, Text<1024>>) readable &= can_be_quoted(value.data());
    // A key with a blank needs quotes to come back as one word.
    std::string line = key.find(' ') == key.npos ? std::string(key) : quoted(key);
    line.resize(std::max<size_t>(line.size(), kKeyWidth), ' ');
    text += line + "= " + value_text(value) + "\n";
  });
  // Leaving before the stream is opened keeps an existing file intact.
  if (!readable) return false;
  std::ofstream stream(file_name, std::ios::binary);
  stream << text;
  // Closing writes out what is still buffered, so that a late error shows in the result.
  stream.close();
  return stream.good();
}

}  // namespace h264out
