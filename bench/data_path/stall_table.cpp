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
#include <functional>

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
// Disks 0 to 3 keep their number, while 4 becomes 8 and 7 becomes 11. Layouts and management
// commands need the stack's number; busy_server::drive() and hurt take the plain one.
constexpr unsigned index_of(unsigned disk) { return disk < 4 ? disk : disk + 4; }

// Two units of each, one past the cache and one through it.
constexpr uint64_t blocks_of_a_unit = 8192;
// The sick disk is only in the RAID 5 and the pulled one only in the mirror. The RAID 0 uses
// neither, so there are units left to measure in every case. The unused disk must stay out of all
// three, as create_unit() needs it.
const unit_layout arrays[] = {{.level = raid5, .members = {index_of(0), index_of(1), index_of(2)}},
                              {.level = raid1, .members = {index_of(3), index_of(4)}},
                              {.level = raid0, .members = {index_of(5), index_of(6)}}};
// Six units: number / 2 chooses the array and number % 2 whether it is cached, so unit 3 is the
// cached mirror. The count is also the number of the next unit to be created.
constexpr uint8_t units = 2 * std::size(arrays);
constexpr unsigned in_flight = 8;  // for each unit

// A server under the host's load. Threads made by repeat() run commands until ending_ is set and
// note the slowest for each unit; slowest_elsewhere() ends them and picks the worst among the
// units whose disks are well. It has to be called before the object goes, because the threads use
// its members.
class busy_server {
 public:
  explicit busy_server(uint64_t seed);

  disk& drive(unsigned number) { return server_.drive(number); }
  logic_device& logic() { return server_.logic(); }
  Controller& controller() { return controller_; }
  Unit unit(uint8_t number) { return {controller_, number}; }

  void read_and_write();
  void flush_now_and_then();
  // Ends the load; the slowest command on units without the hurt disks.
  nanoseconds slowest_elsewhere();

  // Plain disk numbers, not the stack's. An event that hurts another disk must add it here, or its
  // units would count as healthy.
  drive_set hurt = {sick_disk};

 private:
  void repeat(uint8_t unit, nanoseconds pause, std::function<command()> next);

  Server server_;
  Controller controller_{server_};
  bool ending_ = false;
  std::array<nanoseconds, units> slowest_{};
  // Only noted while the load runs, since a command may fail on a unit with hurt disks.
  // slowest_elsewhere() decides whether it matters.
  std::array<bool, units> refused_{};
};

// The first controller has only four ports in use, which is why the fifth disk is on the second
// one. The seed is what differs between the runs of longest_stall().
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
    // The two units of an array share its disks: the uncached one begins at block 0, the cached
    // one at 16,384, well behind the first one's 8192 blocks.
    layout.first_block = number % 2 * 2 * blocks_of_a_unit;
    if (!unit(number).create(layout).good() ||
        !unit(number).write(0, pattern(0, blocks_of_a_unit)).good()) {
      give_up("a unit was refused");
    }
  }
  sleep_for(60s);
}

// The thread outlives this call, so it holds copies of the arguments. The time runs from before
// the command is made until it has ended, without the pause. A command under way when ending_ is
// set is still waited for and counted.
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
      // Each stream has its own count, which starts at the stream's number and grows by 9. As 9 is
      // odd, reads and writes alternate and the sizes go through 4, 8, 16 and 32 KiB. Stream 0
      // first reads 4 KiB at block 0; then its count is 9, and it writes 8 KiB at 9 * 7919 % (8192
      // - 16) = 5863. The subtraction keeps the end of the transfer within the unit.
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

// Adds one more thread for each unit, whose flushes go into the same slowest_ as the reads and
// writes, so a slow flush counts as a stall too.
void busy_server::flush_now_and_then() {
  for (uint8_t number = 0; number < units; number++)
    repeat(number, 2s, [=, this] { return unit(number).synchronize_command(); });
}

nanoseconds busy_server::slowest_elsewhere() {
  // The join waits for commands that are still stuck, so their full time is in slowest_ before it
  // is read.
  ending_ = true;
  server_.kernel().join_spawned();
  if (const std::string text = controller_.complaints(); !text.empty()) give_up(text);
  nanoseconds slowest{};
  for (uint8_t number = 0; number < units; number++) {
    const drive_set& members = arrays[number / 2].members;
    // One hurt member is enough to leave a unit out, for both its time and its failures.
    const bool is_hurt = std::ranges::any_of(
        hurt, [&](unsigned disk) { return std::ranges::count(members, index_of(disk)) != 0; });
    if (is_hurt) continue;
    if (refused_[number]) give_up("a command failed on a unit without sick disks");
    slowest = std::max(slowest, slowest_[number]);
  }
  return slowest;
}

// One row of the table: how the trouble starts, and the longest stall allowed for each event. The
// goals are matched to events[] by position.
struct sickness {
  const char* name;
  std::array<double, 5> goals;  // in seconds, for each of the events below
  void (*begin)(disk& sick);    // null: the disk is well, but the I2C bus is dead
  bool is_new = false;          // the disk takes the place of one that was lost long ago
};
constexpr sickness sicknesses[] = {
    {"hangs", {1, 1, 1, 1, 1}, [](disk& sick) { sick.hang(); }},
    // A change of the configuration waits for all I/O to end.
    {"answers after 3 s", {1, 1, 1, 16, 1}, [](disk& sick) { sick.delay(3s); }},
    {"has a link that flickers for 1.5 s",
     {1, 1, 1, 1, 1},
     [](disk& sick) { sick.flicker(1500ms); }},
    // The change may begin while the link is up, and then waits until it is again.
    {"has a link that flickers for ever", {1, 1, 1, 2, 1}, [](disk& sick) { sick.flicker(1h); }},
    {"hangs in the middle of a transfer",
     {1, 1, 1, 1, 1},
     [](disk& sick) {
       sick.hang();
       sick.stop_late(ahci_port::until_link_ends);
     }},
    {"fails every command", {1, 1, 1, 1, 1}, [](disk& sick) { sick.add_rule({.times = always}); }},
    {"tries 7 s to read a bad sector",
     {1, 1, 1, 1, 1},
     [](disk& sick) { sick.make_unreadable({1024}); }},
    {"is new, and hangs", {1, 1, 1, 1, 1}, [](disk& sick) { sick.hang(); }, true},
    {"is new, and never answers a read",
     {1, 1, 1, 1, 1},
     [](disk& sick) {
       sick.add_rule({.opcodes = ata_reads, .times = always, .action = rule_action::hold});
     },
     true},
};

// Returns at once, and the flushes go on beside the load until it ends. The other events do their
// work before they return.
void flush_units(busy_server& server) { server.flush_now_and_then(); }

void ask_for_status(busy_server& server) {
  // The answers are dropped, since a sick disk may well refuse them. What counts is how long the
  // host's own commands wait meanwhile.
  const auto ask_drive = [&](uint8_t code, unsigned disk) {
    buffer answer(512);
    server.controller().read_management(code, answer, {static_cast<uint8_t>(index_of(disk))});
  };
  // At most 30 rounds, because the pause of 2 s follows each round however long that took.
  for (const nanoseconds end = now() + 60s; now() < end; sleep_for(2s)) {
    for (uint8_t number = 0; number < units; number++) server.unit(number).state();
    for (unsigned disk = 0; disk < disks; disk++) {
      ask_drive(BMIC_ID_PHYS_DRIVE, disk);
      ask_drive(BMIC_SENSE_DRIVE_FW_STATUS, disk);
    }
  }
}

// What a tool asks the disks themselves or a bus, or has written there.
struct question {
  const char* name;
  std::vector<uint8_t> cdb;
  lun_address lun = controller_lun;
};
constexpr uint8_t sick_index = index_of(sick_disk);
// The transfer length in a command has to agree with the buffer from ask(): 2 and 0 in bytes 7 and
// 8 are 2 * 256 = 512 bytes, and the MAINTENANCE OUT has its 68 in byte 9. That one goes to the
// last unit, the cached RAID 0, which doesn't use the sick disk.
const question questions[] = {
    {"TAPE_INQ", {0x26, 0, sick_index, 0, 0, 0, BMIC_TAPE_INQ, 2, 0, 0}},
    {"MON_PERF 01h", {0x26, 0, sick_index, 0, 0x01, 0, BMIC_MON_PERF, 2, 0, 0}},
    {"MON_PERF 08h", {0x26, 0, sick_index, 1, 0x08, 0, BMIC_MON_PERF, 2, 0, 0}},
    {"MON_PERF 80h", {0x26, 0, sick_index, 0, 0x80, 0, BMIC_MON_PERF, 2, 0, 0}},
    {"DRV_ERRLOG", {0x26, 0, sick_index, 0, 0x80, 0, BMIC_DRV_ERRLOG, 2, 0, 0}},
    {"MP_PARAM_CTL", {0x27, 0, sick_index, 0, 0, 1, BMIC_MP_PARAM_CTL, 2, 0, 0}},
    {"MARK_BAD_SECTOR", {0x27, 0, sick_index, 0, 0, 0, BMIC_MARK_BAD_SECTOR, 2, 0, 0}},
    {"READ_DRIVE_FW_UPDATE", {0x26, 0, sick_index, 1, 1, 0, BMIC_READ_DRIVE_FW_UPDATE, 2, 0, 0}},
    {"WRITE_WELLNESS", {0x27, 0, 0, 0, 0, 0, BMIC_WRITE_WELLNESS, 2, 0, 0}},
    {"BKGND_DISABLE", {0x26, 0, 0, 0, 0, 0, BMIC_BKGND_DISABLE, 0, 0, 0}},
    {"BKGND_ENABLE", {0x26, 0, 0, 0, 0, 0, BMIC_BKGND_ENABLE, 0, 0, 0}},
    {"MAINTENANCE OUT", {0xA4, 6, 0, 0, 0, 0, 0, 0, 0, 68, 0, 0}, unit_lun(units - 1)},
    {"SENSE_CTLR_PARAMS", {0x26, 0, 0, 0, 0, 0, BMIC_SENSE_CTLR_PARAMS, 2, 0, 0}},
    {"SENSE_LOCAL_NVRAM", {0x26, 0, 0, 0, 0, 0, BMIC_SENSE_LOCAL_NVRAM, 2, 0, 0}},
};

// Returns when the command has ended and drops its reply, as a failure is no fault of the
// measurement.
void ask(busy_server& server, const question& asked) {
  const size_t length = asked.lun == controller_lun ? 512 : 68;
  server.controller().run({.lun = asked.lun, .cdb = asked.cdb, .data = buffer(length)});
}

// One question after the other, so one that a sick disk holds up also delays those behind it.
void manage_disks(busy_server& server) {
  for (const question& each : questions) ask(server, each);
}

void create_unit(busy_server& server) {
  // Takes the first free unit number and a disk without load, so what the others feel is the
  // change of the configuration and not more I/O on their disks.
  if (!server.unit(units).create({.members = {index_of(unused_disk)}, .blocks = 2048}).good()) {
    give_up("the new unit was refused");
  }
}

void pull_disk(busy_server& server) {
  // Marked as hurt as well, so the mirror's units no longer count and only those of the RAID 0
  // remain.
  server.hurt.push_back(pulled_disk);
  server.drive(pulled_disk).unplug();
}

// The order is that of sickness::goals and of the columns that print_sicknesses() prints, so the
// three have to change together.
constexpr void (*events[])(busy_server&) = {flush_units, ask_for_status, manage_disks, create_unit,
                                            pull_disk};

// Runs one case on a fresh server: the load for 2 s, then the sickness, half a second later the
// event, and the load on until 100 s after the event began. The result covers the whole load,
// including the time before the event.
double seconds_of_stall(const sickness& row, const std::function<void(busy_server&)>& event,
                        uint64_t seed) {
  busy_server server(seed);
  disk& sick = server.drive(sick_disk);
  // The disk is lost a minute before the load starts, so the stall of losing it isn't measured,
  // only that of its successor.
  if (row.is_new) {
    sick.unplug();
    sleep_for(60s);
  }
  server.read_and_write();
  sleep_for(2s);
  if (row.is_new) {
    // Set before replace(), so that the new disk is sick from the start and not only after the
    // controller has begun to use it.
    sick.on_replace = [&] { row.begin(sick); };
    sick.replace();
    sleep_for(2s);
  } else if (row.begin) {
    row.begin(sick);
  } else {
    server.logic().lose_events();
  }
  sleep_for(500ms);
  const nanoseconds begin = now();
  event(server);
  // The event's own time is part of the 100 s: after the 60 s of ask_for_status() about 40 s are
  // left.
  sleep_for(begin + 100s - now());
  const nanoseconds slowest = server.slowest_elsewhere();
  return std::chrono::duration<double>(slowest).count();
}

// How many commands meet the sickness hangs on the threads' turns, so the worst of some seeds
// counts.
double longest_stall(const sickness& row, void (*event)(busy_server&)) {
  double longest = 0;
  // Each server is gone when seconds_of_stall() returns, so eight can follow one another in a
  // process.
  for (uint64_t seed = 1; seed <= 8; seed++)
    longest = std::max(longest, seconds_of_stall(row, event, seed));
  return longest;
}

// There is one machine at a time in a process, so each figure has a process of its own.
template <size_t count>
std::array<double, count> measure(const char* row, const std::function<double(size_t)>& figure) {
  using figures = std::array<double, count>;
  // Mapped as shared before the forks, so the parent sees what the children write. There is one
  // mapping for each count, used again for every row; old figures don't matter, because each child
  // writes its column anew.
  static auto* const shared = static_cast<figures*>(
      mmap(nullptr, sizeof(figures), PROT_READ | PROT_WRITE, MAP_SHARED | MAP_ANONYMOUS, -1, 0));
  for (size_t column = 0; column < count; column++) {
    // The parent goes straight on to the next column, so the children of a row run side by side.
    if (fork() != 0) continue;
    (*shared)[column] = figure(column);
    // Ends the child without destructors or the flushing of streams, so output the parent had
    // buffered before the fork isn't printed twice.
    std::_Exit(EXIT_SUCCESS);
  }
  // Runs until wait() finds no more children, so all columns are filled before they are copied. A
  // child that gave up or crashed has a status other than 0 and fails the row.
  for (int status; wait(&status) > 0;)
    if (status != 0) give_up(row);
  return *shared;
}

void print_sicknesses(score& total) {
  print_heading("The host's slowest command on units that don't use a sick disk, in seconds",
                "the disk", "flush, status, disks, SET_CONFIG, pull");
  for (const sickness& row : sicknesses) {
    const auto found = measure<std::size(events)>(
        row.name, [&](size_t event) { return longest_stall(row, events[event]); });
    // Compared column by column: 1.2 s against a goal of 1 misses the row's goal even if the other
    // four are 0.
    print_goal(
        total, row.name,
        text_of("%5.1f %5.1f %5.1f %5.1f %5.1f", found[0], found[1], found[2], found[3], found[4]),
        text_of("%g %g %g %g %g", row.goals[0], row.goals[1], row.goals[2], row.goals[3],
                row.goals[4]),
        std::ranges::equal(found, row.goals, std::less_equal()));
  }
}

void print_questions(score& total) {
  // The goals stay empty because they aren't read here: each figure has the same limit of 1 s. The
  // last trouble has no function to begin it, so seconds_of_stall() takes the I2C bus away
  // instead.
  constexpr sickness troubles[] = {
      {"hangs", {}, [](disk& sick) { sick.hang(); }},
      {"answers after 18 s", {}, [](disk& sick) { sick.delay(18s); }},
      {"is well", {}, nullptr},
  };
  print_heading("The same, while a tool sends one command", "the command",
                "a disk hangs, takes 18 s; a dead I2C bus");
  for (const question& row : questions) {
    // Here the event is a single question and the columns are the troubles. One seed is used for
    // each figure, not the worst of eight as in print_sicknesses().
    const auto found = measure<std::size(troubles)>(row.name, [&](size_t trouble) {
      return seconds_of_stall(
          troubles[trouble], [&](busy_server& server) { ask(server, row); }, 1);
    });
    print_goal(total, row.name, text_of("%5.1f %5.1f %5.1f", found[0], found[1], found[2]), "1 1 1",
               std::ranges::max(found) <= 1);
  }
}

}  // namespace

void print_stall_table(score& total) {
  print_sicknesses(total);
  print_questions(total);
}
