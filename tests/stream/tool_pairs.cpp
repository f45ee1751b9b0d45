#include "stream/tool_pairs.h"

#include <set>
#include <utility>

namespace {

using Option = std::pair<size_t, size_t>;  // group, place in it
using Pairs = std::set<std::pair<Option, Option>>;

std::pair<Option, Option> in_order(Option a, Option b) {
  return a < b ? std::pair(a, b) : std::pair(b, a);
}

// How many pairs that are still missing an option would make with those that are chosen.
size_t gain(const Pairs& missing, const std::vector<Option>& chosen, Option option) {
  size_t count = 0;
  for (const Option& other : chosen) count += missing.count(in_order(other, option));
  return count;
}

}  // namespace

std::vector<std::vector<size_t>> cover_pairs(const std::vector<size_t>& group_sizes) {
  Pairs missing;
  for (size_t a = 0; a < group_sizes.size(); ++a)
    for (size_t b = a + 1; b < group_sizes.size(); ++b)
      for (size_t i = 0; i < group_sizes[a]; ++i)
        for (size_t j = 0; j < group_sizes[b]; ++j) missing.insert({{a, i}, {b, j}});

  std::vector<std::vector<size_t>> rows;
  while (!missing.empty()) {
    // Begin with a missing pair, and add to it what covers most of the others.
    const auto [first, second] = *missing.begin();
    std::vector<Option> chosen = {first, second};
    for (size_t group = 0; group < group_sizes.size(); ++group) {
      if (group == first.first || group == second.first) continue;
      size_t best = rows.size() % group_sizes[group];
      for (size_t i = 0; i < group_sizes[group]; ++i)
        if (gain(missing, chosen, {group, i}) > gain(missing, chosen, {group, best})) best = i;
      chosen.emplace_back(group, best);
    }
    std::vector<size_t> row(group_sizes.size());
    for (const Option& option : chosen) {
      row[option.first] = option.second;
      for (const Option& other : chosen) missing.erase(in_order(option, other));
    }
    rows.push_back(row);
  }
  return rows;
}
