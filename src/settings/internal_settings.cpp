#include "settings/internal_settings.h"

namespace h264out {
namespace {

// What becomes of a different value while the encoder runs.
enum Change { kFixed, kAtIdr, kAtOnce };

// Calls visit(change, a's member, b's member) for every setting.
template <class A, class B, class Visit>
void for_each_setting(A& a, B& b, Visit visit) {
#define H264OUT_SETTING(type, member, initial, key, change) visit(change, a.member, b.member);
#define H264OUT_KEY(key, member)
#include "settings/internal_settings.def"
}

}  // namespace

void take_update(const InternalSettings& from, InternalSettings& to) {
  for_each_setting(from, to, [](Change change, const auto& source, auto& target) {
    if (change != kFixed) target = source;
  });
}

bool tools_differ(const InternalSettings& a, const InternalSettings& b) {
  bool differ = false;
  for_each_setting(a, b, [&](Change change, const auto& left, const auto& right) {
    differ |= change == kAtOnce && left != right;
  });
  return differ;
}

void copy_tools(const InternalSettings& from, InternalSettings& to) {
  for_each_setting(from, to, [](Change change, const auto& source, auto& target) {
    if (change == kAtOnce) target = source;
  });
}

}  // namespace h264out
