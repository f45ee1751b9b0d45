#pragma once

#include <stdexcept>

// What ends the program with one line on standard error.
struct Failure : std::runtime_error {
  using std::runtime_error::runtime_error;
};
