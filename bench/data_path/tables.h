// The bench's tables, and the count of the goals in them.
#pragma once

#include <cstdint>
#include <string>

struct score {
  unsigned goals = 0;
  unsigned met = 0;
  unsigned out_of_reach = 0;
};

// What keeps a goal from being met. One that only a change of the design could meet stays in the
// table, but doesn't count as a failure.
enum class obstacle : uint8_t { none, design };

// A row of a table in Markdown; a row with a goal counts in `total`.
void print_heading(const char* title, const char* work, const char* measured);
void print_row(const std::string& work, const std::string& measured);
void print_goal(score& total, const std::string& work, const std::string& measured,
                const std::string& goal, bool met, obstacle known = obstacle::none);
[[gnu::format(printf, 1, 2)]] std::string text_of(const char* format, ...);

void print_drive_table(score& total);
void print_mixed_table(score& total);
void print_scan_table(score& total);
void print_processor_table(score& total);
void print_wall_clock_table(score& total);
void print_stall_table(score& total);

// The processor's table runs this program under callgrind, with this option and a case's number.
constexpr char counted_case_option[] = "--counted-case";
void run_counted_case(unsigned number);
