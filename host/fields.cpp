/*
 * Translates between text and the bytes of the settings. The field list of the settings is a
 * macro, expanded here into a chain of name comparisons, so a field added to the list is known to
 * both functions. set_field() splits at the first equals sign, then set_values() cuts the rest at
 * commas and stores element by element; values_of() reads the same offsets back.
 */
#include "fields.h"

#include <cstdint>
#include <cstdlib>
#include <cstring>
#include <sstream>

#include "failure.h"
#include "options.h"

namespace {

// The unnamed parameter carries no value: its type picks the overload for a field. Units work here
// too, so 800k is stored as 800000.
void set_value(void* field, int32_t, const std::string& text, const std::string& name) {
  const auto value = static_cast<int32_t>(parse_number(text, name));
  std::memcpy(field, &value, sizeof value);
}

void set_value(void* field, uint32_t, const std::string& text, const std::string& name) {
  // Negative numbers are let in and wrap around: -1 is stored as 4294967295.
  const auto value = static_cast<uint32_t>(parse_number(text, name, INT32_MIN, UINT32_MAX));
  std::memcpy(field, &value, sizeof value);
}

void set_value(void* field, uint8_t, const std::string& text, const std::string& name) {
  *static_cast<uint8_t*>(field) = static_cast<uint8_t>(parse_number(text, name, 0, 255));
}

void set_value(void* field, double, const std::string& text, const std::string& name) {
  char* end = nullptr;
  const double value = std::strtod(text.c_str(), &end);
  // An empty text leaves *end at 0 like a complete number does, so it needs its own test.
  if (text.empty() || *end != 0) throw Failure(name + ": '" + text + "' is not a number");
  std::memcpy(field, &value, sizeof value);
}

template <typename Type>
void set_values(void* field, size_t count, std::string values, const std::string& name) {
  for (size_t i = 0;; ++i) {
    // Checked before storing, so nothing is written past the field. Values before the surplus one
    // are already stored by then; with fewer values than elements, the later elements keep what
    // they had.
    if (i == count) throw Failure(name + " takes " + std::to_string(count) + " value(s) at most");
    const size_t comma = values.find(',');
    set_value(static_cast<Type*>(field) + i, Type{}, values.substr(0, comma), name);
    if (comma == std::string::npos) return;
    values.erase(0, comma + 1);
  }
}

}  // namespace

void set_field(EncoderSettings& settings, const std::string& assignment) {
  const size_t equals = assignment.find('=');
  if (equals == std::string::npos) throw Failure("--set takes FIELD=VALUE, not " + assignment);
  const std::string name = assignment.substr(0, equals), values = assignment.substr(equals + 1);
  uint8_t* const record = reinterpret_cast<uint8_t*>(&settings);
#define SET_FIELD(field, type, count, offset) \
  if (name == #field) return set_values<type>(record + (offset), count, values, name);
  H264OUT_ENCODER_SETTINGS_FIELDS(SET_FIELD)
#undef SET_FIELD
  throw Failure("--set: the settings have no field " + name);
}

std::string values_of(const EncoderSettings& settings, const std::string& field) {
  std::ostringstream text;
  const auto* const record = reinterpret_cast<const uint8_t*>(&settings);
  const auto print = [&](auto value, size_t count, size_t offset) {
    for (size_t i = 0; i < count; ++i) {
      std::memcpy(&value, record + offset + i * sizeof value, sizeof value);
      // The plus sign promotes a uint8_t to int; without it the stream would print a character.
      text << (i == 0 ? "" : ",") << +value;
    }
  };
#define PRINT_FIELD(name, type, count, offset) \
  if (field == #name) print(type{}, count, offset);
  H264OUT_ENCODER_SETTINGS_FIELDS(PRINT_FIELD)
#undef PRINT_FIELD
  return text.str();
}
