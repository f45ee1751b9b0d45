/*
 * Has ffmpeg's trace_headers filter print a stream's headers and turns that text into named
 * values. The lines become titled sections, and these either form access units, each opened by a
 * packet line, or are picked by title. Access units demand that the whole run succeeded, while the
 * search by title takes whatever was printed.
 */
#include "stream/header_trace.h"

#include <algorithm>
#include <sstream>
#include <stdexcept>

#include "stream/work_folder.h"

namespace {

struct Section : TracedElements {
  std::string title;
};

struct Trace {
  std::vector<Section> sections;
  bool complete = false;
};

// Reads the decoder's trace. Its lines are titles, like "[trace_headers @ 0x1] Slice Header" and "[...]
// Packet: 99 bytes, ...", or elements, like "[...] 42  cbr_flag[0]  1 = 1".
Trace read_trace(const std::string& stream) {
  const WorkFolder folder;
  folder.write("stream.264", {reinterpret_cast<const uint8_t*>(stream.data()), stream.size()});
  Trace trace;
  std::string output;
  trace.complete = folder.run(
      "ffmpeg -nostats -xerror -f h264 -i stream.264 -c copy -bsf:v trace_headers -f null -", output);
  std::istringstream lines(output);
  for (std::string line; std::getline(lines, line);) {
    if (!line.starts_with("[trace_headers")) continue;
    line.erase(0, line.find("] ") + 2);
    if (const size_t equals = line.rfind(" = "); equals != std::string::npos) {
      std::string position, name;
      std::istringstream(line) >> position >> name;
      // The word before the equals sign holds the bits, and the name is the second word of the
      // line: the cbr_flag[0] line above gives that name and 1. An element needs a title before
      // it, as it joins the last section.
      trace.sections.back().elements.emplace_back(name, std::stoll(line.substr(equals + 3)));
    } else {
      trace.sections.emplace_back().title = line;
    }
  }
  return trace;
}

}  // namespace

std::vector<int64_t> TracedElements::all(const std::string& name) const {
  std::vector<int64_t> values;
  // The name must end or go on with an index, so that an element that merely begins alike does not
  // match.
  for (const auto& [element, value] : elements)
    if (element.starts_with(name) && (element.size() == name.size() || element[name.size()] == '['))
      values.push_back(value);
  return values;
}

int TracedUnit::count_of(int nal_unit_type) const {
  return static_cast<int>(std::ranges::count(all("nal_unit_type"), nal_unit_type));
}

std::vector<TracedUnit> trace_units(const std::string& stream) {
  const Trace trace = read_trace(stream);
  if (!trace.complete) throw std::runtime_error("the decoder cannot read all headers");
  const std::string packet = "Packet: ";
  std::vector<TracedUnit> units;
  for (const Section& section : trace.sections) {
    if (section.title.starts_with(packet))
      units.emplace_back().size = std::stoul(section.title.substr(packet.size()));
    if (units.empty()) continue;  // the first parameter sets are shown twice
    TracedUnit& unit = units.back();
    unit.elements.insert(unit.elements.end(), section.elements.begin(), section.elements.end());
    // Only the first slice header is kept; the copy drops the title, which TracedElements has no
    // room for.
    if (section.title == "Slice Header" && unit.slice.elements.empty()) unit.slice = section;
  }
  return units;
}

std::vector<TracedElements> trace_headers(const std::string& stream, const std::string& title) {
  std::vector<TracedElements> headers;
  for (const Section& section : read_trace(stream).sections)
    if (section.title == title) headers.push_back(section);
  return headers;
}
