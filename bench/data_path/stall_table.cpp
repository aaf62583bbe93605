// How long one sick disk holds up the host's commands to units that don't use it, when then
//   the host flushes its units every two seconds,
//   a tool asks for the status of all units and disks,
//   a tool has the disks themselves asked and written to,
//   another unit is created, or
//   a disk of another unit is pulled.
#include <sys/mman.h>
#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <array>

#include "bench/data_path/load.h"
#include "bench/data_path/tables.h"
#include "host/driver/units.h"
#include "src/base/management_codes.h"

using namespace host;
using namespace std::chrono_literals;

namespace {

using enum raid_level;

// Behind two AHCI controllers: the second one's disks begin with the fifth, which the stack knows
// as the ninth.
constexpr unsigned disks = 8, sick_disk = 1, pulled_disk = 4, unused_disk = 7;
constexpr unsigned index_of(unsigned disk) { return disk < 4 ? disk : disk + 4; }

// Two units of each, one past the cache and one through it.
constexpr uint64_t blocks_of_a_unit = 8192;
const unit_layout arrays[] = {{.level = raid5, .members = {index_of(0), index_of(1), index_of(2)}},
                              {.level = raid1, .members = {index_of(3), index_of(4)}},
                              {.level = raid0, .members = {index_of(5), index_of(6)}}};
constexpr uint8_t units = 2 * std::size(arrays);
constexpr unsigned in_flight = 8;  // for each unit

class busy_server {
 public:
  explicit busy_server(uint64_t seed);

  disk& drive(unsigned number) { return server_.drive(number); }
  Controller& controller() { return controller_; }
  Unit unit(uint8_t number) { return {controller_, number}; }

  void read_and_write();
  void flush_now_and_then();
  // Ends the load; the slowest command on units without these disks.
  nanoseconds slowest_without(const drive_set& hurt);

 private:
  void repeat(uint8_t unit, nanoseconds pause, std::function<command()> next);

  Server server_;
  Controller controller_{server_};
  bool ending_ = false;
  std::array<nanoseconds, units> slowest_{};
  std::array<bool, units> refused_{};
};

busy_server::busy_server(uint64_t seed)
    : server_({.machine = {.seed = seed},
               .ahci = {{.board_id = board_8_6_split_a, .implemented = 0x0F},
                        {.board_id = board_8_6_split_b, .ports = 6}},
               .disks = std::vector<disk_options>(disks, {.solid_state = true,
                                                          .takes_real_time = true,
                                                          .physical_block_size = 4096,
                                                          .read_effort = 7s,
                                                          .refuses_partial_repair = true})}) {
  if (!controller_.start()) give_up("the controller didn't start");
  for (uint8_t number = 0; number < units; number++) {
    unit_layout layout = arrays[number / 2];
    layout.cached = number % 2;
    layout.blocks = blocks_of_a_unit;
    layout.first_block = number % 2 * 2 * blocks_of_a_unit;
    if (!unit(number).create(layout).good() ||
        !unit(number).write(0, pattern(0, blocks_of_a_unit)).good()) {
      give_up("a unit was refused");
    }
  }
  sleep_for(60s);
}

void busy_server::repeat(uint8_t number, nanoseconds pause, std::function<command()> next) {
  server_.kernel().spawn("host", [=, this] {
    while (!ending_) {
      const nanoseconds begin = now();
      if (!controller_.run(next()).good()) refused_[number] = true;
      slowest_[number] = std::max(slowest_[number], now() - begin);
      sleep_for(pause);
    }
  });
}

void busy_server::read_and_write() {
  for (uint8_t number = 0; number < units; number++) {
    for (unsigned stream = 0; stream < in_flight; stream++) {
      repeat(number, 250ms, [=, this, count = uint64_t{stream}]() mutable {
        const buffer data((4 * KiB) << count % 4);
        const uint64_t block = count * 7919 % (blocks_of_a_unit - data.size() / 512);
        count += in_flight + 1;
        return count % 2 ? unit(number).read_command(block, data)
                         : unit(number).write_command(block, data);
      });
    }
  }
}

void busy_server::flush_now_and_then() {
  for (uint8_t number = 0; number < units; number++)
    repeat(number, 2s, [=, this] { return unit(number).synchronize_command(); });
}

nanoseconds busy_server::slowest_without(const drive_set& hurt) {
  ending_ = true;
  server_.kernel().join_spawned();
  if (const std::string text = controller_.complaints(); !text.empty()) give_up(text);
  nanoseconds slowest{};
  for (uint8_t number = 0; number < units; number++) {
    const drive_set& members = arrays[number / 2].members;
    const bool is_hurt = std::ranges::any_of(
        hurt, [&](unsigned disk) { return std::ranges::count(members, index_of(disk)) != 0; });
    if (is_hurt) continue;
    if (refused_[number]) give_up("a command failed on a unit without sick disks");
    slowest = std::max(slowest, slowest_[number]);
  }
  return slowest;
}

struct sickness {
  const char* name;
  std::array<double, 5> goals;  // in seconds, for each of the events below
  void (*begin)(disk& sick);
  bool is_new = false;  // the disk takes the place of one that was lost long ago
};
constexpr sickness sicknesses[] = {
    {"hangs", {1, 1, 1, 1, 1}, [](disk& sick) { sick.hang(); }},
    // A change of the configuration waits for all I/O to end.
    {"answers after 3 s", {1, 1, 1, 16, 1}, [](disk& sick) { sick.delay(3s); }},
    {"has a link that flickers for 1.5 s",
     {1, 1, 1, 1, 1},
     [](disk& sick) { sick.flicker(1500ms); }},
    {"has a link that flickers for ever", {1, 1, 1, 1, 1}, [](disk& sick) { sick.flicker(1h); }},
    {"hangs in the middle of a transfer",
     {1, 1, 1, 1, 1},
     [](disk& sick) {
       sick.hang();
       sick.stop_late(ahci_port::until_link_ends);
     }},
    {"fails every command", {1, 1, 1, 1, 1}, [](disk& sick) { sick.add_rule({.times = always}); }},
    {"tries 7 s to read a bad sector",
     {1, 1, 1, 16, 1},
     [](disk& sick) { sick.make_unreadable({1024}); }},
    {"is new, and hangs", {1, 1, 1, 1, 1}, [](disk& sick) { sick.hang(); }, true},
    {"is new, and never answers a read",
     {25, 1, 1, 1, 1},
     [](disk& sick) {
       sick.add_rule({.opcodes = ata_reads, .times = always, .action = rule_action::hold});
     },
     true},
};

void flush_units(busy_server& server) { server.flush_now_and_then(); }

void ask_for_status(busy_server& server) {
  const auto ask_drive = [&](uint8_t code, unsigned disk) {
    buffer answer(512);
    server.controller().read_management(code, answer, {static_cast<uint8_t>(index_of(disk))});
  };
  for (const nanoseconds end = now() + 60s; now() < end; sleep_for(2s)) {
    for (uint8_t number = 0; number < units; number++) server.unit(number).state();
    for (unsigned disk = 0; disk < disks; disk++) {
      ask_drive(BMIC_ID_PHYS_DRIVE, disk);
      ask_drive(BMIC_SENSE_DRIVE_FW_STATUS, disk);
    }
  }
}

void manage_disks(busy_server& server) {
  constexpr uint8_t sick = index_of(sick_disk);
  const std::vector<uint8_t> commands[] = {
      {0x26, 0, sick, 0, 0, 0, BMIC_TAPE_INQ, 2, 0, 0},
      {0x26, 0, sick, 0, 0x80, 0, BMIC_MON_PERF, 2, 0, 0},
      {0x26, 0, sick, 1, 0x08, 0, BMIC_MON_PERF, 2, 0, 0},
      {0x26, 0, sick, 0, 0x80, 0, BMIC_DRV_ERRLOG, 2, 0, 0},
      {0x27, 0, sick, 0, 0, 1, BMIC_MP_PARAM_CTL, 2, 0, 0},
      {0x27, 0, 0, 0, 0, 0, BMIC_WRITE_WELLNESS, 2, 0, 0},
      {0x26, 0, 0, 0, 0, 0, BMIC_BKGND_DISABLE, 0, 0, 0},
      {0x26, 0, 0, 0, 0, 0, BMIC_BKGND_ENABLE, 0, 0, 0},
  };
  for (const std::vector<uint8_t>& cdb : commands)
    server.controller().run({.cdb = cdb, .data = buffer(512)});
}

void create_unit(busy_server& server) {
  if (!server.unit(units).create({.members = {index_of(unused_disk)}, .blocks = 2048}).good()) {
    give_up("the new unit was refused");
  }
}

void pull_disk(busy_server& server) { server.drive(pulled_disk).unplug(); }

constexpr void (*events[])(busy_server&) = {flush_units, ask_for_status, manage_disks, create_unit,
                                            pull_disk};

double seconds_of_stall(const sickness& row, void (*event)(busy_server&), uint64_t seed) {
  busy_server server(seed);
  disk& sick = server.drive(sick_disk);
  if (row.is_new) {
    sick.unplug();
    sleep_for(60s);
  }
  server.read_and_write();
  sleep_for(2s);
  if (row.is_new) {
    sick.on_replace = [&] { row.begin(sick); };
    sick.replace();
    sleep_for(2s);
  } else {
    row.begin(sick);
  }
  sleep_for(500ms);
  const nanoseconds begin = now();
  event(server);
  sleep_for(begin + 100s - now());
  const nanoseconds slowest = server.slowest_without(
      event == pull_disk ? drive_set{sick_disk, pulled_disk} : drive_set{sick_disk});
  return std::chrono::duration<double>(slowest).count();
}

// How many commands meet the sickness hangs on the threads' turns, so the worst of some seeds
// counts.
double longest_stall(const sickness& row, void (*event)(busy_server&)) {
  double longest = 0;
  for (uint64_t seed = 1; seed <= 8; seed++)
    longest = std::max(longest, seconds_of_stall(row, event, seed));
  return longest;
}

using figures = std::array<double, std::size(events)>;

// There is one machine at a time in a process, so each event has a process of its own.
figures measure(const sickness& row) {
  static auto* const shared = static_cast<figures*>(
      mmap(nullptr, sizeof(figures), PROT_READ | PROT_WRITE, MAP_SHARED | MAP_ANONYMOUS, -1, 0));
  for (size_t event = 0; event < std::size(events); event++) {
    if (fork() != 0) continue;
    (*shared)[event] = longest_stall(row, events[event]);
    std::_Exit(EXIT_SUCCESS);
  }
  for (int status; wait(&status) > 0;)
    if (status != 0) give_up(std::string("the disk ") + row.name);
  return *shared;
}

}  // namespace

void print_stall_table(score& total) {
  print_heading("The host's slowest command on units that don't use a sick disk, in seconds",
                "the disk", "flush, status, disks, SET_CONFIG, pull");
  for (const sickness& row : sicknesses) {
    const figures found = measure(row);
    print_goal(
        total, row.name,
        text_of("%5.1f %5.1f %5.1f %5.1f %5.1f", found[0], found[1], found[2], found[3], found[4]),
        text_of("%g %g %g %g %g", row.goals[0], row.goals[1], row.goals[2], row.goals[3],
                row.goals[4]),
        std::ranges::equal(found, row.goals, std::less_equal()));
  }
}
