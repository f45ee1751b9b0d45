#pragma once

#include <h264out/encoder_settings.h>

#include <cstdint>

namespace h264out {

// A field of the host's settings, as messages speak of it.
template <class T>
struct FieldOf {
  T EncoderSettings::*member;
  const char* key;
  int32_t number;
};
// clang 14 deduces nothing from the members of an aggregate.
template <class T>
FieldOf(T EncoderSettings::*, const char*, int32_t) -> FieldOf<T>;
using Field = FieldOf<int32_t>;

namespace fields {
#define H264OUT_FIELD(number, name, ...) inline constexpr FieldOf name{&EncoderSettings::name, #name, number};
#define H264OUT_FIELD_LIST H264OUT_FIELD
#define H264OUT_FIELD_CHECK H264OUT_FIELD
#include "settings/host_fields.def"
}  // namespace fields

}  // namespace h264out
