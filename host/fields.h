// Reads and changes the fields of the settings by their names.
#pragma once

#include <h264out/encoder_settings.h>

#include <string>

// Takes FIELD=VALUE, with commas between the values of an array. Throws a Failure.
void set_field(EncoderSettings& settings, const std::string& assignment);

// Returns the values of a field as set_field() takes them, or nothing if there is no such field.
std::string values_of(const EncoderSettings& settings, const std::string& field);
