#include "bench/data_path/callgrind.h"

#include <cctype>
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <sstream>

#include "bench/data_path/load.h"

namespace {

// A profile names an object and a function, and then lists source lines with their own costs. The
// line after a "calls=" holds the cost of the callee instead.
uint64_t sum_of_library(const std::string& file) {
  std::ifstream profile(file);
  uint64_t sum = 0;
  bool in_library = false;
  bool moves_data = false;
  for (std::string line; std::getline(profile, line);) {
    if (line.starts_with("ob=")) {
      // The library for Windows is in memory that has no file behind it.
      in_library = line.find("ostrel", line.rfind('/')) != line.npos || line == "ob=???";
    } else if (line.starts_with("fl=")) {
      moves_data = line.find("/bulk_memory.") != line.npos;
    } else if (line.starts_with("calls=")) {
      std::getline(profile, line);
    } else if (std::isdigit(line[0]) && in_library && !moves_data) {
      uint64_t source_line = 0, cost = 0;
      std::istringstream(line) >> source_line >> cost;
      sum += cost;
    }
  }
  if (sum == 0) give_up("nothing of the library is in " + file);
  return sum;
}

std::string shell_word(const std::string& text) {
  std::string word = "'";
  for (const char each : text) word += each == '\'' ? "'\\''" : std::string(1, each);
  return word + "'";
}

}  // namespace

bool callgrind_is_installed() { return std::system("valgrind --version >/dev/null 2>&1") == 0; }

// Callgrind knows them by name, so they must be called and must stay two.
[[gnu::noipa]] void counting_begins() {}
[[gnu::noipa]] void counting_ends() {}

uint64_t count_library_instructions(const std::string& arguments, const std::string& file) {
  // Callgrind is slow at the repeating instructions with which the C library moves large blocks.
  const std::string command =
      "GLIBC_TUNABLES=glibc.cpu.x86_rep_movsb_threshold=0x10000000:"
      "glibc.cpu.x86_rep_stosb_threshold=0x10000000 "
      "valgrind --tool=callgrind --quiet --zero-before=counting_begins --dump-before=counting_ends "
      "--separate-recs=1 --compress-strings=no --compress-pos=no --callgrind-out-file=" +
      shell_word(file) + " " + shell_word(std::filesystem::read_symlink("/proc/self/exe")) + " " +
      arguments;
  if (std::system(command.c_str()) != 0) give_up(command);
  // The first dump is ours; the one at the program's end holds what came after it.
  std::filesystem::rename(file + ".1", file);
  return sum_of_library(file);
}
