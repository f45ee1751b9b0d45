#pragma once

#include <cstddef>
#include <vector>

// Returns rows that choose one option for each group, so that every two options of different groups meet in a
// row. `group_sizes` are the numbers of options. The same rows come out every time.
std::vector<std::vector<size_t>> cover_pairs(const std::vector<size_t>& group_sizes);
