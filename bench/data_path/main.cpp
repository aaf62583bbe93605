// How much of the drives' speed reaches the host, what one sick drive costs the others, and what
// the processor pays. All tables but the last come from the simulated clock or from counted
// instructions, and are the same in every run. An argument (drives, mixed, scans, stalls,
// processor, wall) chooses one table. Returns 1 when a goal is missed that the design allows.
#include <cstdarg>
#include <cstdio>
#include <string_view>

#include "bench/data_path/tables.h"

namespace {

void print_cells(const std::string& work, const std::string& measured, const std::string& goal,
                 const std::string& verdict) {
  std::printf("| %-58s | %-32s | %-11s | %-6s |\n", work.c_str(), measured.c_str(), goal.c_str(),
              verdict.c_str());
  std::fflush(stdout);
}

}  // namespace

void print_heading(const char* title, const char* work, const char* measured) {
  std::printf("%s\n\n", title);
  print_cells(work, measured, "goal", "met");
  print_cells(std::string(58, '-'), std::string(32, '-'), std::string(11, '-'),
              std::string(6, '-'));
}

void print_row(const std::string& work, const std::string& measured) {
  print_cells(work, measured, "", "");
}

void print_goal(score& total, const std::string& work, const std::string& measured,
                const std::string& goal, bool met, obstacle known) {
  const bool out_of_reach = !met && known == obstacle::design;
  total.goals++;
  total.met += met;
  total.out_of_reach += out_of_reach;
  print_cells(work, measured, goal, met ? "yes" : out_of_reach ? "design" : "NO");
}

std::string text_of(const char* format, ...) {
  char text[200];
  va_list arguments;
  va_start(arguments, format);
  std::vsnprintf(text, sizeof text, format, arguments);
  va_end(arguments);
  return text;
}

int main(int argc, char** argv) {
  const std::string_view chosen = argc > 1 ? argv[1] : "";
  if (chosen == counted_case_option && argc == 3) {
    run_counted_case(std::stoul(argv[2]));
    return 0;
  }
  constexpr std::pair<std::string_view, void (*)(score&)> tables[] = {
      {"drives", print_drive_table},        {"mixed", print_mixed_table},
      {"scans", print_scan_table},          {"stalls", print_stall_table},
      {"processor", print_processor_table}, {"wall", print_wall_clock_table}};
  score total;
  for (const auto& [name, print] : tables) {
    if (!chosen.empty() && chosen != name) continue;
    print(total);
    std::puts("");
  }
  if (total.goals == 0) {
    std::fprintf(stderr, "usage: %s [drives|mixed|scans|stalls|processor|wall]\n", argv[0]);
    return 2;
  }
  std::printf("%u of %u goals met, %u out of the design's reach\n", total.met, total.goals,
              total.out_of_reach);
  return total.met + total.out_of_reach == total.goals ? 0 : 1;
}
