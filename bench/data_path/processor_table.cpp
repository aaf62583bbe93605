// What a command of 4 KiB costs inside the library, and how that grows with the load.
#include <algorithm>
#include <array>
#include <filesystem>
#include <future>

#include "bench/data_path/callgrind.h"
#include "bench/data_path/rig.h"
#include "bench/data_path/tables.h"

using namespace host;
using namespace std::chrono_literals;

namespace {

using enum raid_level;

enum class unit_setting : uint8_t { uncached, without_bypass, cached };
using enum unit_setting;
constexpr uint64_t everywhere = 0;
constexpr uint64_t within_the_cache = 128;

struct measured_command {
  const char* name;
  direction way;
  raid_level level;
  unit_setting setting;
  uint64_t span;  // in blocks of each unit
  unsigned fewest_drives;
  unsigned goal;
  obstacle known = obstacle::none;
};
constexpr auto reads = direction::read, writes = direction::write;
constexpr measured_command commands[] = {
    {"read on the bypass, RAID 0", reads, raid0, uncached, everywhere, 1, 1500},
    {"read on the ordinary road, RAID 0", reads, raid0, without_bypass, everywhere, 1, 3000},
    {"read that hits the cache, RAID 0", reads, raid0, cached, within_the_cache, 1, 1500},
    // Each miss takes the ordinary road, and leaves markers for two lines, by which the cache knows
    // a stream.
    {"read that misses the cache, RAID 0", reads, raid0, cached, everywhere, 1, 2600,
     obstacle::design},
    // Both copies pass the adapter's worker, and the second takes its request from the pool.
    {"write on the bypass, mirror", writes, raid1, uncached, everywhere, 2, 3300, obstacle::design},
    // The same, and the cache is searched before the write and after it.
    {"write through the cache, mirror", writes, raid1, cached, everywhere, 2, 4300,
     obstacle::design},
    // On three drives the parity is written in another way.
    {"small write, RAID 5", writes, raid5, uncached, everywhere, 4, 10'000}};

struct variant {
  unsigned drives = 4;  // or as many as the command takes
  unsigned units = 1;
  unsigned in_flight = 32;
};
enum { usual, fewest_drives, most_drives, all_units, deepest, variant_count };
constexpr variant variants[variant_count] = {
    {}, {.drives = 1}, {.drives = 14}, {.units = 14}, {.in_flight = 1024}};

// Many more than are in flight, and so is the warm-up: else the start of the load would be
// measured.
constexpr unsigned counted_commands = 16384;
constexpr unsigned most_growth = 10;  // percent

setup setup_for(const measured_command& command, const variant& size) {
  return {.drives = std::max(size.drives, command.fewest_drives),
          .level = command.level,
          .units = size.units,
          .cached = command.setting == cached};
}

load load_for(const measured_command& command, const variant& size) {
  return {.way = command.way,
          .in_flight = size.in_flight,
          .commands = counted_commands,
          .span = command.span};
}

uint64_t reads_of_drives(rig& array, unsigned drives) {
  uint64_t reads = 0;
  for (unsigned drive = 0; drive < drives; drive++)
    reads += array.server().drive(drive).received(ata_read_queued);
  return reads;
}

// The cache keeps only what is read again and again.
void fill_cache(rig& array, unsigned units, uint64_t blocks) {
  constexpr unsigned passes = 10;
  std::vector<uint8_t> data(blocks * unit_block_size);
  for (uint8_t number = 0; number < units; number++) {
    for (unsigned pass = 0; pass < passes; pass++)
      if (!array.unit(number).read(0, data).good()) give_up("a read failed");
  }
}

// The first write of a life has the configuration saved, which is no cost of the ones after it.
void get_first_write_over(rig& array, unsigned units) {
  for (uint8_t number = 0; number < units; number++)
    if (!array.unit(number).write(0, pattern(0, 1)).good()) give_up("a write failed");
  sleep_for(1s);
}

void prepare(rig& array, const measured_command& command, unsigned units) {
  if (command.setting == without_bypass) array.turn_bypass_off();
  if (command.span != everywhere) fill_cache(array, units, command.span);
  if (command.way == direction::write) get_first_write_over(array, units);
}

std::filesystem::path folder_of_program() {
  return std::filesystem::read_symlink("/proc/self/exe").parent_path();
}

// The cost of one command. The profile stays beside the program.
double count_instructions(unsigned command, unsigned variant, const char* profile) {
  const std::string number = std::to_string(command * variant_count + variant);
  const uint64_t all =
      count_library_instructions(std::string(counted_case_option) + " " + number,
                                 (folder_of_program() / (profile + number)).string());
  return static_cast<double>(all) / counted_commands;
}

std::array<double, variant_count> count_all_variants(unsigned command) {
  std::array<std::future<double>, variant_count> runs;
  for (unsigned i = 0; i < variant_count; i++)
    runs[i] = std::async(std::launch::async, count_instructions, command, i, "callgrind.out.");
  std::array<double, variant_count> costs;
  for (unsigned i = 0; i < variant_count; i++) costs[i] = runs[i].get();
  return costs;
}

void print_costs(score& total, unsigned command) {
  const measured_command& row = commands[command];
  if (!callgrind_is_installed()) return print_row(row.name, "valgrind isn't installed");
  const auto costs = count_all_variants(command);
  const auto print_growth = [&](const std::string& what, double from, double to,
                                obstacle known = obstacle::none) {
    const double percent = 100 * (to / from - 1);
    print_goal(total, what, text_of("%+5.1f%%, %.0f to %.0f", percent, from, to),
               text_of("within %u%%", most_growth), std::abs(percent) <= most_growth, known);
  };
  print_goal(total, row.name, text_of("%.0f", costs[usual]), std::to_string(row.goal),
             costs[usual] <= row.goal, row.known);
  print_growth(text_of("  from %u to 14 drives", row.fewest_drives), costs[fewest_drives],
               costs[most_drives]);
  print_growth("  from 1 to 14 units", costs[usual], costs[all_units]);
  // Once the pool runs short of requests for second copies, writes leave the bypass or wait for
  // their share.
  const bool needs_pool = row.way == writes && row.level == raid1;
  print_growth("  from 32 to 1024 in flight", costs[usual], costs[deepest],
               needs_pool ? obstacle::design : obstacle::none);
}

// The reads past the cache in the library as it is built for Windows.
void print_costs_on_windows() {
  if (!callgrind_is_installed()) return;
  const auto library = folder_of_program() / "../../windows/bin/ostrel.sys";
  if (!std::filesystem::exists(library))
    return print_row("reads, Windows", "the preset windows isn't built");
  setenv("OSTREL_LIBRARY", library.c_str(), 1);
  for (const unsigned command : {0, 1}) {
    print_row(std::string(commands[command].name) + ", Windows",
              text_of("%.0f", count_instructions(command, usual, "callgrind.out.windows.")));
  }
  unsetenv("OSTREL_LIBRARY");
}

uint64_t stack_lock_entries;
decltype(os_services::OS_stack_lock_control) real_stack_lock_control;

uint64_t count_stack_lock_entries(void* table, uint64_t, uint64_t, uint64_t) {
  real_stack_lock_control = std::exchange(static_cast<os_services*>(table)->OS_stack_lock_control,
                                          [](uint32_t operation, void* handle) {
                                            stack_lock_entries += operation == 0;
                                            real_stack_lock_control(operation, handle);
                                          });
  return 0;
}

// The tasks take the lock now and then, whatever the host does: hence not quite 0.
void print_stack_locks_of_the_bypass(score& total) {
  const load work = {};
  rig array({});
  array.controller().call([](const ts_interface& entries) {
    entries.fill_os_service_table(count_stack_lock_entries, 0, 0, 0);
  });
  meter measured(work);
  uint64_t entries = 0;
  measured.at_begin = [] { stack_lock_entries = 0; };
  measured.at_end = [&] { entries = stack_lock_entries; };
  array.run(work, measured);
  const double each = static_cast<double>(entries) / work.commands;
  print_goal(total, "stack locks for a read on the bypass, solid state", text_of("%.3f", each),
             "below 0.01", each < 0.01);
}

}  // namespace

void run_counted_case(unsigned number) {
  if (number >= std::size(commands) * variant_count) give_up("there is no such case");
  const measured_command& command = commands[number / variant_count];
  const variant& size = variants[number % variant_count];
  const setup chosen = setup_for(command, size);
  rig array(chosen);
  prepare(array, command, size.units);
  const load work = load_for(command, size);
  meter measured(work);
  measured.at_begin = counting_begins;
  measured.at_end = counting_ends;
  const uint64_t reads_before = reads_of_drives(array, chosen.drives);
  array.run(work, measured);
  const uint64_t reads = reads_of_drives(array, chosen.drives) - reads_before;
  if (command.span == within_the_cache && reads != 0) give_up("reads have missed the cache");
  if (command.way == direction::read && command.span == everywhere && reads < work.commands)
    give_up("reads have hit the cache");
}

void print_processor_table(score& total) {
  print_heading("What the processor pays inside the library, with 32 commands in flight",
                "command of 4 KiB", "instructions");
  for (unsigned command = 0; command < std::size(commands); command++) print_costs(total, command);
  print_costs_on_windows();
  print_stack_locks_of_the_bypass(total);
}
