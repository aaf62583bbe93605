// Real threads, and disks that take no time. These figures vary with the machine and its load.
#include <sys/resource.h>

#include "bench/data_path/rig.h"
#include "bench/data_path/tables.h"

namespace {

constexpr setup real_threads = {.clock = host::clock_kind::wall};
constexpr load reads = {.commands = 100'000};

// Of all threads, those of the simulated hardware and of the host included.
long sleeps_so_far() {
  rusage usage;
  getrusage(RUSAGE_SELF, &usage);
  return usage.ru_nvcsw;
}

// Returns how often a thread went to sleep for each command.
template <class Run>
double print_speed(const char* what, const load& work, Run run) {
  meter measured(work);
  long sleeps = 0;
  measured.at_begin = [&] { sleeps = sleeps_so_far(); };
  measured.at_end = [&] { sleeps = sleeps_so_far() - sleeps; };
  run(measured);
  const double each = static_cast<double>(sleeps) / work.commands;
  print_row(what, text_of("%.0f a second, %.3f sleeps", measured.commands_a_second(), each));
  return each;
}

}  // namespace

void print_wall_clock_table(score& total) {
  print_heading("On the wall clock, with 32 commands in flight (not exact)", "random 4 KiB reads",
                "commands");
  load of_a_drive = reads;
  of_a_drive.in_flight /= real_threads.drives;
  print_speed("through the bare registers", reads,
              [&](meter& measured) { run_bare(real_threads, of_a_drive, measured); });
  rig array(real_threads);
  const double sleeps = print_speed("through the controller", reads,
                                    [&](meter& measured) { array.run(reads, measured); });
  print_goal(total, "threads that go to sleep for a command", text_of("%.3f", sleeps), "below 0.1",
             sleeps < 0.1);
}
