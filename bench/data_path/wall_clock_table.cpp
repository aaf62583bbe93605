// Real threads, and disks that take no time. These figures vary with the machine and its load.
#include <filesystem>
#include <fstream>

#include "bench/data_path/rig.h"
#include "bench/data_path/tables.h"

namespace {

constexpr setup real_threads = {.clock = host::clock_kind::wall};
constexpr load reads = {.commands = 100'000};

// How often threads have gone to sleep. The simulated ports and their interrupt line are threads,
// too, but in a real server they would be hardware.
struct sleeps {
  double software = 0;  // the stack's tasks, the deferred calls and the submitter
  double hardware = 0;
};

sleeps sleeps_so_far() {
  sleeps sum;
  for (const auto& thread : std::filesystem::directory_iterator("/proc/self/task")) {
    std::ifstream status(thread.path() / "status");
    bool is_hardware = false;
    for (std::string label, value;
         std::getline(status, label, ':') && std::getline(status, value);) {
      if (label == "Name") is_hardware = value.find("AHCI") != std::string::npos;
      if (label == "voluntary_ctxt_switches")
        (is_hardware ? sum.hardware : sum.software) += std::stod(value);
    }
  }
  return sum;
}

// Returns the sleeps for each command.
template <class Run>
sleeps print_speed(const std::string& what, Run run) {
  meter measured(reads);
  sleeps before, after;
  measured.at_begin = [&] { before = sleeps_so_far(); };
  measured.at_end = [&] { after = sleeps_so_far(); };
  run(measured);
  const sleeps each = {(after.software - before.software) / reads.commands,
                       (after.hardware - before.hardware) / reads.commands};
  print_row(what, text_of("%.0f a second", measured.commands_a_second()));
  print_row("  sleeps of the simulated hardware for a command", text_of("%.3f", each.hardware));
  return each;
}

void measure_road(score& total, rig& array, const std::string& what) {
  const sleeps each = print_speed(what, [&](meter& measured) { array.run(reads, measured); });
  print_goal(total, "  sleeps of all other threads for a command", text_of("%.3f", each.software),
             "below 0.1", each.software < 0.1);
}

}  // namespace

void print_wall_clock_table(score& total) {
  print_heading("On the wall clock, with 32 commands in flight (not exact)", "random 4 KiB reads",
                "commands");
  load of_a_drive = reads;
  of_a_drive.in_flight /= real_threads.drives;
  print_speed("through the bare registers",
              [&](meter& measured) { run_bare(real_threads, of_a_drive, measured); });
  rig array(real_threads);
  measure_road(total, array, "on the bypass");
  array.turn_bypass_off();
  measure_road(total, array, "on the ordinary road");
}
