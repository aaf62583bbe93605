// Counts the instructions that a run of this program executes inside the library.
#pragma once

#include <cstdint>
#include <string>

bool callgrind_is_installed();

// The run calls these two around what is to be counted.
extern "C" void counting_begins();
extern "C" void counting_ends();

// Runs this program with `arguments` under callgrind. Moving and XORing data doesn't count. The
// profile stays in `file`, for callgrind_annotate.
uint64_t count_library_instructions(const std::string& arguments, const std::string& file);
