// Counting in what the stack has printed.
#pragma once

#include <cstddef>
#include <string_view>

inline size_t occurrences(std::string_view text, std::string_view part) {
  size_t count = 0;
  for (size_t at = text.find(part); at != text.npos; at = text.find(part, at + 1)) count++;
  return count;
}
