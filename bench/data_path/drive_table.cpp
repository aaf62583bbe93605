// What reaches the host of the speed that the same disks have when they are driven bare.
#include "bench/data_path/rig.h"
#include "bench/data_path/tables.h"

using namespace host;
using namespace std::chrono_literals;

namespace {

using enum access_order;
using enum raid_level;

constexpr unsigned bare_depth = 32;

constexpr load random_reads = {};
constexpr load random_writes = {.way = direction::write};

// With 2000 commands measured, the warm-up is 500. The default of 20,000 would move 20 GB at 1 MiB
// each.
constexpr load sequential_load(direction way, uint32_t bytes, unsigned in_flight = bare_depth) {
  return {way, sequential, bytes, in_flight, 2000};
}

load with_in_flight(load work, unsigned in_flight) {
  work.in_flight = in_flight;
  return work;
}

setup array_of(raid_level level, medium kind = medium::solid_state) {
  return {.kind = kind, .drives = level == raid1 ? 2u : 4u, .level = level};
}

const char* level_name(raid_level level) {
  return level == raid0 ? "RAID 0" : level == raid1 ? "RAID 1" : "RAID 5";
}

const char* medium_name(medium kind) {
  return kind == medium::solid_state ? "solid state" : "rotating";
}

// Speeds are in bytes a second.

double bare_speed(const setup& disks, const load& work) {
  // A meter serves one run: once finished, it stays so.
  meter measured(work);
  run_bare(disks, work, measured);
  return measured.bytes_a_second();
}

double speed_of(rig& array, const load& work) {
  meter measured(work);
  array.run(work, measured);
  return measured.bytes_a_second();
}

// Builds a fresh array for one load. Callers that must first change the array's state, such as
// unplugging a drive, use the overload that takes a rig.
double speed_of(const setup& chosen, const load& work) {
  rig array(chosen);
  return speed_of(array, work);
}

// Right only for loads of 4 KiB commands: 409,600,000 bytes a second become 100,000 commands.
std::string as_commands(double speed) { return text_of("%.0f a second", speed / (4 * KiB)); }
std::string as_megabytes(double speed) { return text_of("%.0f MB/s", speed / 1e6); }

void print_share(score& total, const std::string& work, std::string (*shown)(double), double speed,
                 double bare, unsigned goal, obstacle known = obstacle::none) {
  // The goal is compared with the unrounded share, so 97.96 is printed as 98.0% and still misses a
  // goal of 98.
  const double percent = 100 * speed / bare;
  print_goal(total, work, text_of("%5.1f%%, %s", percent, shown(speed).c_str()),
             text_of("%u%%", goal), percent >= goal, known);
}

void measure_random_reads(score& total, medium kind, unsigned depth, unsigned goal) {
  for (const raid_level level : {raid0, raid1, raid5}) {
    const setup array = array_of(level, kind);
    // The depth is for each drive, so four drives at 32 get 128 commands in flight. With four
    // drives, a row of RAID 5 holds three strips of data, and the parity has visited every drive
    // after four rows: 4 * 3 = 12 strips. That is also a multiple of the four strips after which
    // RAID 0 repeats, and the 2 for a pair suits the mirror, so one formula serves all three
    // levels.
    const load work = {.in_flight = depth * array.drives,
                       .cycle = array.drives * (array.drives - 1)};
    // The bare drives keep their 32 commands each, whatever depth the array gets.
    print_share(total,
                text_of("random 4 KiB reads, %s, %s, %u a drive", level_name(level),
                        medium_name(kind), depth),
                as_commands, speed_of(array, work), bare_speed(array, random_reads), goal);
  }
}

void measure_sequential(score& total, direction way) {
  const setup array = array_of(raid0);
  const load work = sequential_load(way, 1024 * KiB);
  // One command goes out for each strip, which costs writes more.
  const obstacle known = way == direction::write ? obstacle::design : obstacle::none;
  // The same load means different depths: the array has 32 commands in flight over all its drives,
  // but each bare drive has 32 of its own.
  print_share(total,
              text_of("sequential 1 MiB %s, RAID 0, solid state",
                      way == direction::read ? "reads" : "writes"),
              as_megabytes, speed_of(array, work), bare_speed(array, work), 95, known);
}

void measure_mirror_writes(score& total) {
  const setup array = array_of(raid1);
  // Each write goes to both drives, while the bare figure adds the two drives up. If each manages
  // 100, bare is 200 and the mirror at best 100, so 50% is the ceiling above this goal.
  print_share(total, "random 4 KiB writes, RAID 1, solid state", as_commands,
              speed_of(array, random_writes), bare_speed(array, random_writes), 49);
}

void measure_full_rows(score& total) {
  const setup array = array_of(raid5);
  // A row on four drives is 3 * 64 = 192 KiB of data and one strip of parity. Only three of four
  // strips written are the host's, so 75% is the ceiling. Eight rows in flight make 32 strips, 8
  // for each drive. The bare drives write single strips, as the members do.
  print_share(total, "full rows written, RAID 5, solid state, 8 in flight", as_megabytes,
              speed_of(array, sequential_load(direction::write, (array.drives - 1) * strip, 8)),
              bare_speed(array, sequential_load(direction::write, strip)), 72);
}

void measure_small_writes(score& total) {
  // In bytes a second like every speed here, so that it compares with what the meter gives;
  // as_commands() divides the 4 KiB out again.
  constexpr double goal = 73'000 * 4 * KiB;
  const setup array = array_of(raid5);
  const double speed = speed_of(array, with_in_flight(random_writes, bare_depth * array.drives));
  print_goal(total, "random 4 KiB writes, RAID 5, solid state", as_commands(speed), "73000",
             speed >= goal);
}

// Writes as a file system that wants its data safe. Another unit on the same drives serves reads.
void measure_flushed_writes(score& total) {
  constexpr double goal = 130'000 * 4 * KiB;
  setup chosen = array_of(raid0);
  chosen.units = 2;
  chosen.cached = true;
  rig array(chosen);
  Controller& controller = array.controller();
  const load reads = {.unit = 1};
  // This meter also ends the writing: it is finished after 5000 reads of warm-up and 20,000
  // measured ones.
  meter other_unit(reads);
  array.server().kernel().spawn("other client", [&] { array.run(reads, other_unit); });

  const buffer data(4 * KiB);
  const nanoseconds begin = now();
  uint64_t writes = 0;
  while (!other_unit.finished()) {
    std::vector<pending_reply> batch;
    for (; batch.size() < 32; writes++) {
      // Each write starts a strip of its own, so neighbouring writes go to different drives and
      // can't be merged into one.
      const uint64_t block = writes * strip / unit_block_size;
      batch.push_back(controller.begin(array.unit().write_command(block, data)));
    }
    // A flush vouches only for writes that have ended before it, so all 32 replies are awaited
    // first.
    for (const pending_reply& each : batch)
      if (!controller.await(each).good()) give_up("a write failed");
    if (!array.unit().synchronize().good()) give_up("a flush failed");
  }
  // The loop looks at the other unit only between batches, so each write counted here has also
  // been flushed, and the time includes the flushes.
  const double bytes = static_cast<double>(writes * data.size());
  const double speed = bytes / std::chrono::duration<double>(now() - begin).count();
  array.server().kernel().join_spawned();
  print_goal(total, "4 KiB writes, a flush after every 32, beside a busy unit", as_commands(speed),
             "130000", speed >= goal);
}

void measure_degraded_reads(score& total) {
  const setup chosen = array_of(raid5);
  // bare_speed() adds up all the drives, hence the division.
  const double one_drive = bare_speed(chosen, random_reads) / chosen.drives;
  rig array(chosen);
  array.server().drive(1).unplug();
  // Waits until the array has noticed the loss, so that finding it out isn't part of the
  // measurement.
  array.wait_for(unit_state::degraded);
  const double speed = speed_of(array, with_in_flight(random_reads, bare_depth * chosen.drives));
  // Of four reads, three go to a remaining drive, and the fourth needs all three of them to
  // rebuild its data: six drive reads for four. Three drives then give 3 * 4 / 6 = 2 drives'
  // worth, just above the goal.
  print_goal(total, "random 4 KiB reads, RAID 5, solid state, a member missing",
             text_of("%.2f drives, %s", speed / one_drive, as_commands(speed).c_str()),
             "1.9 drives", speed / one_drive >= 1.9);
}

void measure_single_reader(score& total) {
  setup array = array_of(raid0, medium::rotating);
  array.cached = true;
  load work = sequential_load(direction::read, strip);
  // Small pieces need more commands: 2000 to warm up, then 8000 * 64 KiB = 500 MiB measured.
  work.commands = 8000;
  // Read-ahead begins only when a read waits for another one's line.
  print_share(total, "one reader of 64 KiB pieces, RAID 0, rotating, cache on", as_megabytes,
              speed_of(array, with_in_flight(work, 1)), bare_speed(array, work), 90,
              obstacle::design);
}

double rebuild_speed(const setup& chosen) {
  rig array(chosen);
  disk& fresh = array.begin_rebuild();
  // Lets the rebuild get under way before the second in which the written bytes are counted.
  sleep_for(100ms);
  return bytes_written_a_second(fresh, 1s);
}

// The speed of rotating disks depends on the angles between them, which the seed chooses.
double mean_rebuild_speed(setup chosen) {
  // Solid state has no angles, so one run with seed 1 is enough. Rotating disks get the mean of
  // seeds 1 to 8, each with a new array.
  const unsigned seeds = chosen.kind == medium::rotating ? 8 : 1;
  double sum = 0;
  for (chosen.seed = 1; chosen.seed <= seeds; chosen.seed++) sum += rebuild_speed(chosen);
  return sum / seeds;
}

void measure_rebuilds(score& total, medium kind, unsigned goal) {
  // Measured once for each medium, and the yardstick for both levels, since a rebuild writes to a
  // single fresh drive.
  const double one_drive =
      bare_speed({.kind = kind, .drives = 1}, sequential_load(direction::write, 1024 * KiB));
  for (const raid_level level : {raid1, raid5}) {
    // A rotating disk loses a turn or two whenever a transfer is compared.
    const obstacle known =
        kind == medium::rotating && level == raid5 ? obstacle::design : obstacle::none;
    print_share(
        total,
        text_of("idle rebuild, %s, %s, against one drive", level_name(level), medium_name(kind)),
        as_megabytes, mean_rebuild_speed(array_of(level, kind)), one_drive, goal, known);
  }
}

}  // namespace

void print_drive_table(score& total) {
  print_heading("What the drives can give, on the simulated clock", "work",
                "of the bare drives' speed");
  measure_random_reads(total, medium::solid_state, 32, 98);
  measure_random_reads(total, medium::rotating, 64, 99);
  measure_sequential(total, direction::read);
  measure_sequential(total, direction::write);
  measure_mirror_writes(total);
  measure_full_rows(total);
  measure_small_writes(total);
  measure_flushed_writes(total);
  measure_degraded_reads(total);
  measure_single_reader(total);
  measure_rebuilds(total, medium::solid_state, 38);
  measure_rebuilds(total, medium::rotating, 83);
}
