#include "stream/coded_picture_buffer.h"

#include <algorithm>
#include <cmath>
#include <sstream>

namespace {

constexpr double kDelayClock = 90000;

// Seconds since the first bit arrived.
struct Schedule {
  double begin = 0, end = 0;  // of the arrival
  double removal = 0;
};

// Computes when access units arrive and leave the buffer (C.1.1 and C.1.2).
std::vector<Schedule> schedule(const std::vector<AccessUnit>& units) {
  std::vector<Schedule> times;
  double period = 0, delay = 0, offset = 0;  // of the current buffering period
  for (const AccessUnit& unit : units) {
    Schedule time;
    time.removal = times.empty() ? static_cast<double>(unit.initial_delay) / kDelayClock
                                 : period + static_cast<double>(unit.removal_delay) * unit.clock_tick;
    if (unit.begins_period) {
      period = time.removal;
      delay = static_cast<double>(unit.initial_delay) / kDelayClock;
      offset = static_cast<double>(unit.offset) / kDelayClock;
    }
    const double earliest = time.removal - delay - (unit.begins_period ? 0 : offset);
    const double free = times.empty() ? 0 : times.back().end;
    time.begin = unit.constant_rate ? free : std::max(free, earliest);
    time.end = time.begin + static_cast<double>(unit.bits) / static_cast<double>(unit.bit_rate);
    times.push_back(time);
  }
  return times;
}

// The bits that are in the buffer when each access unit leaves it.
std::vector<double> fullness_at_removals(const std::vector<AccessUnit>& units,
                                         const std::vector<Schedule>& times) {
  std::vector<double> all;
  double in_buffer = 0;  // of access units that have arrived whole
  size_t arriving = 0;
  for (size_t i = 0; i < units.size(); ++i) {
    const double now = times[i].removal;
    for (; arriving < units.size() && times[arriving].end <= now; ++arriving)
      in_buffer += static_cast<double>(units[arriving].bits);
    double part = 0;
    if (arriving < units.size())
      part = std::max(0.0, now - times[arriving].begin) * static_cast<double>(units[arriving].bit_rate);
    all.push_back(in_buffer + part);
    in_buffer -= static_cast<double>(units[i].bits);
  }
  return all;
}

// When access unit `i` leaves. A larger buffer holds from the arrival of the first bit that announces it, a
// smaller one from its removal (C.1.1).
int64_t size_at_removal(const std::vector<AccessUnit>& units, const std::vector<Schedule>& times, size_t i) {
  int64_t size = units[i].buffer_size;
  for (size_t later = i + 1; later < units.size() && times[later].begin <= times[i].removal; ++later)
    size = std::max(size, units[later].buffer_size);
  return size;
}

// A decoder that starts at a buffering period has to find the buffer as those that came by (C.3).
bool delay_fits(const AccessUnit& unit, double waited) {
  const double ticks = waited * kDelayClock, delay = static_cast<double>(unit.initial_delay);
  constexpr double kRounding = 1e-3;
  return delay <= std::ceil(ticks + kRounding) &&
         (!unit.constant_rate || delay >= std::floor(ticks - kRounding));
}

}  // namespace

BufferRun run_buffer(const std::vector<AccessUnit>& units) {
  BufferRun run;
  const std::vector<Schedule> times = schedule(units);
  run.fullness = fullness_at_removals(units, times);
  double bits_left = 0;
  for (size_t i = 0; i < units.size(); ++i) {
    const AccessUnit& unit = units[i];
    const auto fault = [&](const std::string& what, double amount) {
      std::ostringstream text;
      text << "access unit " << i << " of " << unit.bits << " bits: " << what << " " << amount;
      run.faults.push_back(text.str());
    };
    const double late = times[i].end - times[i].removal;
    const double surplus = run.fullness[i] - static_cast<double>(size_at_removal(units, times, i));
    constexpr double kRounding = 1e-9;  // seconds
    if (late > kRounding) fault("underflow, bits missing:", late * static_cast<double>(unit.bit_rate));
    if (surplus > kRounding * static_cast<double>(unit.bit_rate)) fault("overflow, bits too many:", surplus);
    if (unit.initial_delay * unit.bit_rate > static_cast<int64_t>(kDelayClock) * unit.buffer_size)
      fault("its initial delay is longer than the buffer:", static_cast<double>(unit.initial_delay));
    if (i == 0) continue;
    bits_left += static_cast<double>(units[i - 1].bits);
    const double waited = times[i].removal - times[i - 1].end;
    if (times[i].removal <= times[i - 1].removal)
      fault("leaves no later than the one before, at", times[i].removal);
    if (unit.begins_period && !delay_fits(unit, waited))
      fault("its initial delay is " + std::to_string(unit.initial_delay) + " and should be",
            waited * kDelayClock);
  }
  if (units.size() > 1) run.average_rate = bits_left / (times.back().removal - times.front().removal);
  return run;
}

// If a stream has parameters for both kinds of conformance, the first ones count, which are those for all NAL
// units.
std::vector<AccessUnit> read_access_units(const std::vector<TracedUnit>& traced_units) {
  std::vector<AccessUnit> units;
  AccessUnit unit;  // with the buffer of the last sequence parameter set
  for (const TracedUnit& traced : traced_units) {
    if (traced("nal_hrd_parameters_present_flag") != 0) {
      unit.bit_rate = (traced["bit_rate_value_minus1"] + 1) << (6 + traced["bit_rate_scale"]);
      unit.buffer_size = (traced["cpb_size_value_minus1"] + 1) << (4 + traced["cpb_size_scale"]);
      unit.constant_rate = traced["cbr_flag"] != 0;
      unit.clock_tick =
          static_cast<double>(traced["num_units_in_tick"]) / static_cast<double>(traced["time_scale"]);
    }
    unit.bits = 8 * static_cast<int64_t>(traced.size);
    unit.begins_period = traced.has("initial_cpb_removal_delay");
    unit.initial_delay = traced("initial_cpb_removal_delay");
    unit.offset = traced("initial_cpb_removal_delay_offset");
    unit.removal_delay = traced("cpb_removal_delay");
    units.push_back(unit);
  }
  return units;
}
