#pragma once

#include <cstdint>

namespace h264out {

// Reads a set of options and the array of pointers to their records. Ask for the options in the order in
// which the public header has them: it is that of their records.
class OptionRecords {
 public:
  // Without an array no option has a record.
  OptionRecords(uint32_t options, void* const* records) : options_(options), next_(records) {}

  bool has(uint32_t option) const { return (options_ & option) != 0; }
  // For options that several bits make up.
  uint32_t masked(uint32_t mask) const { return options_ & mask; }

  // Gives the record of an option. Returns false, and leaves `record` unchanged, if the option isn't set.
  template <class Record>
  bool take(uint32_t option, Record*& record) {
    if (!peek(option, record)) return false;
    ++next_;
    return true;
  }

  // The same without stepping on to the next record.
  template <class Record>
  bool peek(uint32_t option, Record*& record) const {
    if (next_ == nullptr || !has(option)) return false;
    record = static_cast<Record*>(*next_);
    return true;
  }

 private:
  uint32_t options_;
  void* const* next_;
};

}  // namespace h264out
