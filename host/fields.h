// The fields of the settings by their names.
#pragma once

#include <h264out/encoder_settings.h>

#include <string>

// Takes FIELD=VALUE, with commas between the values of an array. Throws a Failure.
void set_field(EncoderSettings& settings, const std::string& assignment);

// As set_field() takes them; empty if there is no such field.
std::string values_of(const EncoderSettings& settings, const std::string& field);
