#include "tests/system/storm/timings.h"

#include "tests/system/storm/dice.h"

using namespace host;
using namespace std::chrono_literals;

namespace {

void slow_down(ahci_options& adapter, dice& dice) {
  adapter.longest_stop = dice.of<nanoseconds>({0ms, 100us, 20ms, 500ms});
  adapter.interrupt_delay = dice.of<nanoseconds>({0ms, 0ms, 50us, 1ms});
  adapter.interrupts_per_lost = dice.of({0u, 0u, 10'000u, 1000u});
  adapter.interrupts_per_needless = dice.of({0u, 100u, 2u});
}

void slow_down(disk_options& disk, dice& dice) {
  drive_pace& pace = disk.pace;
  pace.link = dice.of<nanoseconds>({1ms, 10ms, 100ms, 480ms});
  pace.signature = dice.of<nanoseconds>({0ms, 10ms, 300ms, 1s});
  pace.spin_up =
      disk.solid_state ? dice.of<nanoseconds>({0s, 100ms, 2s}) : 1s * dice.between(1, 28);
  // Some have no link until they spin. At a start, the firmware or the driver waits 10 s for each.
  pace.first_link = dice.of<nanoseconds>({0s, 0s, 1s, 5s, 9s});
  pace.question = dice.of<nanoseconds>({0ms, 10ms, 100ms});
  pace.longest_flush = dice.of<nanoseconds>({0s, 0s, 1s, 10s});
  pace.longest_pause = dice.of<nanoseconds>({0s, 0s, 2s, 10s});
  pace.finishes_before_reset = dice.one_in(3);
  pace.repeats_handshake = dice.one_in(4);
  pace.handshake = pace.repeats_handshake ? 0s : pace.link / 10;
  const nanoseconds effort = dice.of<nanoseconds>({300ms, 2s, 7s, 7s, 20s, 40s});
  if (disk.read_effort > 0s) disk.read_effort = effort;
  disk.misnames_bad_blocks = dice.one_in(3);
  disk.tries_marked_blocks = dice.one_in(3);
}

}  // namespace

server_options with_timings(server_options options) {
  if (options.machine.clock != clock_kind::simulated) return options;
  dice dice(options.machine.seed * 11 + 3);
  for (ahci_options& adapter : options.ahci) slow_down(adapter, dice);
  for (disk_options& disk : options.disks) slow_down(disk, dice);
  options.machine.clock_period = dice.of<nanoseconds>({0us, 1ms, 15'600us});
  options.machine.longest_stall = dice.of<nanoseconds>({0ms, 100ms, 800ms});
  for (ahci_options& adapter : options.ahci) adapter.staggered_spin_up = dice.one_in(3);
  return options;
}
