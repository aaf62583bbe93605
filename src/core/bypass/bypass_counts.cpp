#include "src/core/bypass/bypass_counts.h"

#include <algorithm>
#include <array>
#include <span>

#include "project_ostrel/locks.h"
#include "src/cli/print/debug_print.h"
#include "src/pal/device_info.h"
#include "src/tasks/io_path.h"

namespace {

constexpr uint32_t processor_count = 256;
constexpr uint32_t column_count = 4;

// Rows don't share cache lines.
struct alignas(64) count_row : std::array<interlocked<uint64_t>, column_count> {};

count_row by_processor[processor_count] = {};
count_row by_unit[unit_count] = {};
count_row by_drive[MAX_BMIC_DRIVES + 1] = {};

void count(count_row& row, bypass_count which) { row[which] = row[which] + 1; }

inline void count_command(bypass_count which, uint32_t unit) {
  count(by_unit[unit], which);
  if (const uint32_t processor = OS_current_processor(); processor < processor_count)
    count(by_processor[processor], which);
}

void print_count(uint64_t value) {
  constexpr uint64_t thousand = 1000;
  static constexpr const char* suffixes[] = {" ", "K", "M", "B"};
  uint32_t range = 0;
  for (; value >= thousand * thousand && range + 1 < std::size(suffixes); range++)
    value /= thousand;
  const char* const lead = range == 0 ? "   " : "  ";
  if (value <= thousand) {
    debug_printf(0, "%s%7u%s", lead, static_cast<uint32_t>(value), suffixes[range]);
  } else {
    debug_printf(0, "%s%3u,%03u%s", lead, static_cast<uint32_t>(value / thousand),
                 static_cast<uint32_t>(value % thousand), suffixes[range]);
  }
}

using sums_of_row = std::array<uint64_t, column_count>;

void print_counts(const sums_of_row& row) {
  for (const uint64_t value : row) print_count(value);
  debug_printf(0, "\n");
}

void print_table(const char* name, std::span<const count_row> table) {
  debug_printf(0, "%-6s    AIO Rds  AIO Wrts  Raid Rds  RaidWrts\n", name);
  sums_of_row sums = {};
  uint64_t all = 0;
  for (uint32_t number = 0; number < table.size(); number++) {
    sums_of_row row;
    for (uint32_t column = 0; column < column_count; column++) {
      row[column] = table[number][column];
      sums[column] += row[column];
      all += row[column];
    }
    if (row == sums_of_row{}) continue;
    debug_printf(0, "%c%03u:  ", name[0], number);
    print_counts(row);
  }
  debug_printf(0, "         --------  --------  --------  --------\n");
  debug_printf(0, "Total: ");
  print_counts(sums);
  const auto share = [&](bypass_count which) {
    return static_cast<uint32_t>(sums[which] * 100 / std::max<uint64_t>(all, 1));
  };
  debug_printf(0, "Total%%:       %02u%%       %02u%%       %02u%%       %02u%%\n\n",
               share(bypassed_read), share(bypassed_write), share(refused_read),
               share(refused_write));
}

void print_tables() {
  print_table("Unit", by_unit);
  print_table("Drive", by_drive);
  print_table("CPU", by_processor);
}

void clear_table(std::span<count_row> table) {
  for (count_row& row : table) {
    for (interlocked<uint64_t>& counter : row) counter = 0;
  }
}

}  // namespace

void count_bypassed(bypass_count which, uint32_t unit, uint32_t drive) {
  if (drive < std::size(by_drive)) count(by_drive[drive], which);
  count_command(which, unit);
}

void count_bypassed_copy(uint32_t drive) {
  if (drive < std::size(by_drive)) count(by_drive[drive], bypassed_write);
}

void count_refused(bypass_count which, uint32_t unit) { count_command(which, unit); }

void print_bypass_counts(bool clear) {
  debug_printf(0, "Total Bypass Counts:\n");
  print_tables();
  if (clear) {
    debug_printf(0, "Clearing out counts (not atomic, should stop IO first to be sure!)\n\n");
    clear_table(by_unit);
    clear_table(by_drive);
    clear_table(by_processor);
    print_tables();
    debug_printf(0, "Done with clear\n");
  }
  debug_printf(0, "\n\n");
}
