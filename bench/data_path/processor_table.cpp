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

enum class road : uint8_t { bypass, ordinary, cache_hit, small_write };

struct measured_command {
  road taken;
  const char* name;
  unsigned goal;
};
constexpr measured_command commands[] = {{road::bypass, "read on the bypass", 1500},
                                         {road::ordinary, "read on the ordinary road", 3000},
                                         {road::cache_hit, "read that hits the cache", 1500},
                                         {road::small_write, "RAID 5 small write", 10'000}};

struct variant {
  unsigned drives = 4;  // RAID 5 gets four at least: on three it writes in another way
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

setup setup_for(road taken, const variant& size) {
  if (taken == road::small_write)
    return {.drives = std::max(size.drives, 4u), .level = raid_level::raid5, .units = size.units};
  return {.drives = size.drives, .units = size.units, .cached = taken == road::cache_hit};
}

load load_for(road taken, const variant& size) {
  constexpr uint64_t cached_blocks = 128;  // of each unit
  return {.way = taken == road::small_write ? direction::write : direction::read,
          .in_flight = size.in_flight,
          .commands = counted_commands,
          .span = taken == road::cache_hit ? cached_blocks : 0};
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

void prepare_road(rig& array, road taken, const variant& size) {
  if (taken == road::ordinary) array.turn_bypass_off();
  if (taken == road::cache_hit) fill_cache(array, size.units, load_for(taken, size).span);
  if (taken == road::small_write) get_first_write_over(array, size.units);
}

// The cost of one command in every variant. The profiles stay beside the program.
std::array<double, variant_count> count_instructions(unsigned command) {
  const auto folder = std::filesystem::read_symlink("/proc/self/exe").parent_path();
  std::array<std::future<uint64_t>, variant_count> runs;
  for (unsigned i = 0; i < variant_count; i++) {
    const std::string number = std::to_string(command * variant_count + i);
    runs[i] = std::async(std::launch::async, count_library_instructions,
                         std::string(counted_case_option) + " " + number,
                         (folder / ("callgrind.out." + number)).string());
  }
  std::array<double, variant_count> costs;
  for (unsigned i = 0; i < variant_count; i++)
    costs[i] = static_cast<double>(runs[i].get()) / counted_commands;
  return costs;
}

void print_costs(score& total, unsigned command) {
  const bool counted = callgrind_is_installed();
  const auto costs = counted ? count_instructions(command) : std::array<double, variant_count>{};
  const auto print = [&](const char* what, const std::string& measured, const std::string& goal,
                         bool met) {
    print_goal(total, what, counted ? measured : "valgrind isn't installed", goal, counted && met);
  };
  const auto print_growth = [&](const char* what, double from, double to) {
    const double percent = 100 * (to / from - 1);
    print(what, text_of("%+5.1f%%, %.0f to %.0f", percent, from, to),
          text_of("within %u%%", most_growth), std::abs(percent) <= most_growth);
  };
  const auto& [taken, name, goal] = commands[command];
  print(name, text_of("%.0f", costs[usual]), std::to_string(goal), costs[usual] <= goal);
  print_growth(taken == road::small_write ? "  from 4 to 14 drives" : "  from 1 to 14 drives",
               costs[fewest_drives], costs[most_drives]);
  print_growth("  from 1 to 14 units", costs[usual], costs[all_units]);
  print_growth("  from 32 to 1024 in flight", costs[usual], costs[deepest]);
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
  const road taken = commands[number / variant_count].taken;
  const variant& size = variants[number % variant_count];
  rig array(setup_for(taken, size));
  prepare_road(array, taken, size);
  const load work = load_for(taken, size);
  meter measured(work);
  measured.at_begin = counting_begins;
  measured.at_end = counting_ends;
  const uint64_t reads = reads_of_drives(array, size.drives);
  array.run(work, measured);
  if (taken == road::cache_hit && reads_of_drives(array, size.drives) != reads)
    give_up("reads have missed the cache");
}

void print_processor_table(score& total) {
  print_heading("What the processor pays inside the library, with 32 commands in flight",
                "command of 4 KiB", "instructions");
  for (unsigned command = 0; command < std::size(commands); command++) print_costs(total, command);
  print_stack_locks_of_the_bypass(total);
}
