#pragma once

#include <cstdint>

namespace h264out {

// memory_management_control_operation (Table 7-9).
enum MarkingOperation : uint8_t {
  kEndOfMarking = 0,
  kDropShortTerm = 1,
  kDropLongTerm = 2,
  kShortToLongTerm = 3,
  kLimitLongTerm = 4,  // frames whose index is too high are dropped
  kDropAll = 5,        // numbers and order counts begin anew, too
  kCurrentToLongTerm = 6,
};

// modification_of_pic_nums_idc (Table 7-7).
enum ListModification : uint8_t {
  kSubtractPicNum = 0,
  kAddPicNum = 1,
  kLongTermPicNum = 2,
  kEndOfModifications = 3,
};

}  // namespace h264out
