// What a due surface scan costs the others while the host reads large rotating disks, and how long
// it takes.
#include <algorithm>
#include <random>

#include "bench/data_path/load.h"
#include "bench/data_path/tables.h"
#include "host/driver/units.h"
#include "src/base/management_codes.h"
#include "tests/system/fixtures/stored_copy.h"

using namespace host;
using namespace std::chrono_literals;

namespace {

using enum raid_level;

constexpr uint64_t TB = 1'000'000'000'000;
constexpr auto measured_time = 100s;

double in_seconds(nanoseconds time) { return std::chrono::duration<double>(time).count(); }

// Unit 0 has a reader, and its scan is due. The disks behind its own are free.
class scanned_array {
 public:
  scanned_array(const unit_layout& layout, unsigned disks, uint64_t disk_size);
  ~scanned_array();
  scanned_array(const scanned_array&) = delete;
  scanned_array& operator=(const scanned_array&) = delete;

  disk& drive(unsigned number) { return server_.drive(number); }
  Controller& controller() { return *controller_; }
  Unit unit(uint8_t number = 0) { return {*controller_, number}; }
  void turn_scan_off();
  // The reader looks at this before each read, so a read under way still ends first.
  void rest_reader() { rests_ = true; }

  double reads_a_second();
  // How fast the scan goes over each member.
  double scanned_bytes_a_second(nanoseconds time);

 private:
  void start();
  void read_on();

  Server server_;
  std::optional<Controller> controller_;
  uint64_t reads_ = 0;
  bool rests_ = false;
  bool ending_ = false;
};

// Creates unit 0 with one controller, marks its parity as initialised on the members while none
// runs, and goes on with a second one. Disks that aren't in the layout are left alone, so a caller
// can build another unit on them. When the constructor returns, the reader has been running for
// two minutes.
scanned_array::scanned_array(const unit_layout& layout, unsigned disks, uint64_t disk_size)
    : server_({.disks = std::vector<disk_options>(disks,
                                                  {.size = disk_size, .takes_real_time = true})}) {
  start();
  if (!unit().create(layout).good()) give_up("the unit was refused");
  if (!controller_->stop()) give_up("the controller didn't stop");
  controller_.reset();
  for (const unsigned member : layout.members)
    patch_copies(drive(member), [](StoredCopy& copy) { mark_parity_initialised(copy, 0); });
  start();
  if (!unit().write(0, pattern(0, 8)).good()) give_up("the first write failed");
  server_.kernel().spawn("reader", [this] { read_on(); });
  // Units are chosen once a minute.
  sleep_for(2min);
}

scanned_array::~scanned_array() {
  // read_on() leaves its loop only when it sees this, so it must be set before the join. The join
  // in turn comes before the complaints are read and before the controller and server that the
  // reader uses are destroyed.
  ending_ = true;
  server_.kernel().join_spawned();
  if (const std::string text = controller_->complaints(); !text.empty()) give_up(text);
}

void scanned_array::start() {
  if (!controller_.emplace(server_).start()) give_up("the controller didn't start");
}

// Nothing here turns the scan on again, so whatever is measured beside it has to be measured
// before this call.
void scanned_array::turn_scan_off() {
  const std::vector<uint8_t> without_delay(512);
  if (!controller_->write_management(BMIC_SET_SURFACE_ANALYSIS_CONFIG, without_delay).good())
    give_up("the scan wasn't turned off");
}

void scanned_array::read_on() {
  const buffer page(4 * KiB);
  const uint64_t pages = unit().layout().value().blocks * unit_block_size / page.size();
  // Seeded by default, so every array is read in the same order of random numbers.
  std::mt19937_64 random;
  for (; !ending_; reads_++) {
    if (rests_) {
      sleep_for(1s);
      continue;
    }
    // A random page number times the blocks in a page: each read is aligned to its own size, and
    // the last page still ends within the unit.
    const uint64_t block = random() % pages * (page.size() / unit_block_size);
    if (!controller_->run(unit().read_command(block, page)).good()) give_up("a read failed");
  }
}

// The reader has one read under way at a time, so the rate drops as soon as single reads take
// longer because of the scan.
double scanned_array::reads_a_second() {
  const uint64_t before = reads_;
  sleep_for(measured_time);
  return (reads_ - before) / in_seconds(measured_time);
}

// Drive 0 stands for every member. The reader's commands are told from the scan's by size alone: a
// read of 4 KiB is left out, one of 64 KiB counts. If the reader's page grew, its reads would be
// taken for the scan.
double scanned_array::scanned_bytes_a_second(nanoseconds time) {
  drive(0).trace();
  sleep_for(time);
  double bytes = 0;
  for (const received_command& each : drive(0).trace())
    if (each.count * unit_block_size > 4 * KiB) bytes += each.count * unit_block_size;
  return bytes / in_seconds(time);
}

// Both figures come from the same array, first with the scan and then without it. The days are
// those of a whole pass over one member: at 2.5 MB/s, 8 TB take 3,200,000 s, or 37 days, which is
// within the goal of 40.
void measure_reader(score& total, const char* name, const unit_layout& layout) {
  constexpr uint64_t size = 8 * TB;
  scanned_array array(layout, layout.members.size(), size);
  const double beside = array.reads_a_second();
  const double days = size / array.scanned_bytes_a_second(measured_time) / in_seconds(24h);
  array.turn_scan_off();
  const double alone = array.reads_a_second();
  print_goal(total, text_of("a reader beside a due scan, %s of 8 TB", name),
             text_of("%.1f%%, the pass takes %.0f days", 100 * beside / alone, days), "95%, 40",
             beside >= 0.95 * alone && days <= 40);
}

// With the reader at rest the scan has the disks to itself, and gets a minute to settle into that
// before it is measured. One day for 8 TB asks for about 93 MB/s on each member.
void measure_idle_scan(score& total, const char* name, const unit_layout& layout) {
  constexpr uint64_t size = 8 * TB;
  scanned_array array(layout, layout.members.size(), size);
  array.rest_reader();
  sleep_for(1min);
  const double speed = array.scanned_bytes_a_second(10s);
  print_goal(total, text_of("a scan of an idle server, %s of 8 TB", name),
             text_of("%.0f MB/s, %.1f days", speed / 1e6, size / speed / in_seconds(24h)), "1 day",
             size / speed <= in_seconds(24h));
}

// Disks 0 to 3 carry the scanned and read RAID 5, disks 4 and 5 a mirror that is rebuilt, so the
// two arrays share the controller but no disk.
void measure_rebuild(score& total) {
  constexpr uint8_t mirror = 1;
  scanned_array array({.level = raid5, .members = {0, 1, 2, 3}}, 6, 20 * TB);
  // The rebuild must outlast the minute of waiting and both measurements of 100 s. With 2^30
  // blocks it would need more than 4 million blocks a second to end sooner.
  const reply created =
      array.unit(mirror).create({.level = raid1, .members = {4, 5}, .blocks = 1 << 30});
  if (!created.good() || !array.unit(mirror).write(0, pattern(0, 8)).good())
    give_up("the mirror was refused");
  array.drive(5).replace();
  if (!array.unit(mirror).wait_for(unit_state::rebuilding)) give_up("no rebuild has begun");
  sleep_for(1min);
  // Blocks left fall as the rebuild goes on, so the earlier value minus the later one is what was
  // rebuilt in between.
  const auto speed = [&] {
    const uint64_t before = array.unit(mirror).status().blocks_left;
    sleep_for(measured_time);
    return (before - array.unit(mirror).status().blocks_left) * unit_block_size /
           in_seconds(measured_time);
  };
  const double beside = speed();
  array.turn_scan_off();
  const double alone = speed();
  print_goal(total, "a rebuild beside the due scan of another array, 20 TB",
             text_of("%.1f%%, %.0f MB/s", 100 * beside / alone, beside / 1e6), "90%",
             beside >= 0.9 * alone);
}

void measure_console(score& total) {
  scanned_array array({.level = raid5, .members = {0, 1, 2, 3}, .strip = 8}, 4, 20 * TB);
  nanoseconds longest{};
  // The lines are spread over at least 70 s of scanning, and the slowest one decides, so a single
  // late answer misses the goal.
  for (unsigned i = 0; i < 100; i++) {
    const nanoseconds begin = now();
    array.controller().cli("show bkgnd");
    longest = std::max(longest, now() - begin);
    sleep_for(700ms);
  }
  print_goal(total, "a console line beside a due scan of small strips",
             text_of("%.2f s at worst", in_seconds(longest)), "1 s", longest <= 1s);
}

}  // namespace

void print_scan_table(score& total) {
  print_heading("What a surface scan costs on rotating disks that the host reads", "work",
                "of the speed without it");
  // Each call builds an array of its own and destroys it before it returns, so there is one server
  // at a time.
  measure_reader(total, "a mirror", {.level = raid1, .members = {0, 1}});
  measure_reader(total, "a RAID 5", {.level = raid5, .members = {0, 1, 2, 3}});
  measure_idle_scan(total, "a mirror", {.level = raid1, .members = {0, 1}});
  measure_idle_scan(total, "a RAID 5", {.level = raid5, .members = {0, 1, 2, 3}});
  measure_rebuild(total);
  measure_console(total);
}
