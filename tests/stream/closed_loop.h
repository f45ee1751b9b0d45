// Closes the loop: compares the encoder's own reconstruction with what an independent decoder shows.
#pragma once

#include <gtest/gtest.h>

#include <string>
#include <vector>

// A syntax element that headers of a stream must hold, with this value or a higher one.
struct HeaderElement {
  std::string name;
  int minimum = 0;
};

struct CodedClip {
  std::string stream, pictures;  // the pictures as the decoder shows them
};

// Codes a clip, decodes the stream, and compares both sides' pictures byte for byte. `clip` are the arguments
// of make_clip, `options` those of h264enc. The decoder must have nothing to complain about.
testing::AssertionResult closes_loop(const std::string& clip, const std::string& options,
                                     const std::vector<HeaderElement>& expected_elements = {},
                                     CodedClip* coded = nullptr);
