#pragma once

#include <stdexcept>

// An error that ends the program, with one line on standard error.
struct Failure : std::runtime_error {
  using std::runtime_error::runtime_error;
};
