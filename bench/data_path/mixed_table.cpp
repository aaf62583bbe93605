// The loads of ordinary servers, which mix: on rotating disks, one client's work costs the others.
#include <algorithm>
#include <random>

#include "bench/data_path/rig.h"
#include "bench/data_path/tables.h"

using namespace host;
using namespace std::chrono_literals;

namespace {

using enum raid_level;

constexpr auto settling_time = 2s;
constexpr auto measured_time = 30s;

// An array with clients that each have one command under way, until it is destroyed.
class busy_array {
 public:
  // `array_` is declared before `blocks_` and so is built first, which this initializer relies on.
  explicit busy_array(const setup& chosen)
      : array_(chosen), blocks_(array_.unit().layout().value().blocks) {}
  // The clients use the array and this object through `this`, so they must be joined before any
  // member goes. Each one ends its current piece of work first. Complaints are read last, when no
  // client can add to them.
  ~busy_array() {
    ending_ = true;
    array_.server().kernel().join_spawned();
    if (const std::string text = array_.controller().complaints(); !text.empty()) give_up(text);
  }
  busy_array(const busy_array&) = delete;
  busy_array& operator=(const busy_array&) = delete;

  rig& array() { return array_; }
  uint64_t blocks() const { return blocks_; }

  // `work` does one piece of a client's work after the other.
  void add_client(std::function<void()> work) {
    // Each client gets its own copy of `work`, and with it its own generator or buffer.
    array_.server().kernel().spawn("client", [this, work] {
      while (!ending_) work();
    });
  }
  // Each of them rests after a read.
  void add_random_readers(unsigned count, nanoseconds rest = 0s) {
    for (unsigned reader = 0; reader < count; reader++) {
      // The lambda is mutable so that its generator moves on from one read to the next. The
      // reader's number is the seed: readers differ from each other, but repeat their places in
      // every run.
      add_client([=, this, random = std::mt19937_64(reader)]() mutable {
        read_page(random);
        if (rest != 0s) sleep_for(rest);
      });
    }
  }
  void add_backup() {
    constexpr unsigned in_flight = 4;
    // Shared by the four clients, and still needed after this function has returned, hence the
    // shared pointer.
    const auto next = std::make_shared<uint64_t>(0);
    for (unsigned i = 0; i < in_flight; i++) {
      add_client([=, this, data = buffer(1024 * KiB)] {
        // The place is taken and moved on before the command waits. Otherwise the other clients
        // would read the same piece, and the four wouldn't form one sequential stream.
        const uint64_t place = *next;
        *next += data.size() / unit_block_size;
        run(array_.unit().read_command(place, data));
      });
    }
  }

  void read_page(std::mt19937_64& random) {
    const buffer page(4 * KiB);
    const uint64_t page_blocks = page.size() / unit_block_size;
    // Only whole pages are chosen, at multiples of their size. If a page had 8 blocks and the unit
    // 1003, there would be 125 pages, the last at block 992, and the odd 3 blocks would never be
    // read.
    run(array_.unit().read_command(random() % (blocks_ / page_blocks) * page_blocks, page));
  }
  void run(const command& wanted) {
    if (!array_.controller().run(wanted).good()) give_up("a command failed");
  }

 private:
  rig array_;
  const uint64_t blocks_;
  bool ending_ = false;
};

constexpr setup usual_array = {.kind = medium::rotating, .level = raid5};

double in_seconds(nanoseconds time) { return std::chrono::duration<double>(time).count(); }

// A file system's or a database's journal, which lies in the middle.
void measure_commits(score& total, unsigned readers, unsigned goal) {
  busy_array busy({.kind = medium::rotating, .drives = 8, .cached = true});
  busy.add_random_readers(readers);
  sleep_for(settling_time);
  const buffer record(4 * KiB);
  uint64_t place = busy.blocks() / 2;
  unsigned commits = 0;
  // One commit is a write and then a flush, each awaited, so there is never more than one under
  // way. A commit that begins within the 30 seconds counts even if it ends after them.
  for (const nanoseconds begin = now(); now() - begin < measured_time; commits++) {
    busy.run(busy.array().unit().write_command(place, record));
    busy.run(busy.array().unit().synchronize_command());
    place += record.size() / unit_block_size;
  }
  const double speed = commits / in_seconds(measured_time);
  print_goal(total, text_of("writes, each with a flush, beside %u readers, 8 disks", readers),
             text_of("%.1f a second", speed), std::to_string(goal), speed >= goal);
}

double busy_rebuild_speed(unsigned priority, unsigned readers, nanoseconds rest) {
  busy_array busy(usual_array);
  // Set before the rebuild begins, so that all of it runs at this priority.
  busy.array().controller().cli("set rebuild_priority " + std::to_string(priority));
  disk& fresh = busy.array().begin_rebuild();
  busy.add_random_readers(readers, rest);
  sleep_for(settling_time);
  return bytes_written_a_second(fresh, measured_time);
}

void measure_urgent_rebuild(score& total, unsigned readers, double goal) {
  const double speed = busy_rebuild_speed(1, readers, 0s);
  // A goal of 2 days needs 2e12 / 172,800 s, about 11.6 MB/s; 5 days need about 4.6 MB/s.
  const double days = 2e12 / speed / in_seconds(24h);
  print_goal(total, text_of("rebuild of 2 TB, priority 1, beside %u readers, RAID 5", readers),
             text_of("%.1f days, %.1f MB/s", days, speed / 1e6), text_of("%g days", goal),
             days <= goal);
}

void measure_patient_rebuild(score& total, const char* load, unsigned readers, nanoseconds rest) {
  constexpr double goal = 4.8e6;
  const double speed = busy_rebuild_speed(0, readers, rest);
  print_goal(total, text_of("rebuild, priority 0, beside %s, RAID 5", load),
             text_of("%.1f MB/s", speed / 1e6), "4.8 MB/s", speed >= goal);
}

void measure_database_beside_backup(score& total) {
  constexpr unsigned database_readers = 3;
  constexpr double goal = 48;
  constexpr auto longest_goal = 313ms;
  busy_array busy(usual_array);
  busy.add_backup();
  // Only the backup runs while things settle. The readers come after that, so their counts begin
  // with the measured time.
  sleep_for(settling_time);
  unsigned reads = 0;
  nanoseconds longest{};
  for (unsigned reader = 0; reader < database_readers; reader++) {
    busy.add_client([&, random = std::mt19937_64(reader)]() mutable {
      const nanoseconds begin = now();
      busy.read_page(random);
      // A read is counted, and its time compared, only once it has ended.
      longest = std::max(longest, now() - begin);
      reads++;
    });
  }
  sleep_for(measured_time);
  const double speed = reads / in_seconds(measured_time);
  // One goal with two conditions: a good rate doesn't make up for one slow read. At 48 a second,
  // three readers wait 3 / 48 s = 62.5 ms for a read on average, a fifth of the longest time
  // allowed.
  print_goal(total, "a database's reads beside a backup, RAID 5",
             text_of("%.0f a second, %.0f ms at worst", speed, 1000 * in_seconds(longest)),
             "48, 313 ms", speed >= goal && longest <= longest_goal);
}

}  // namespace

void print_mixed_table(score& total) {
  print_heading("Mixed loads on rotating disks", "work", "measured");
  measure_commits(total, 8, 37);
  measure_commits(total, 32, 16);
  measure_urgent_rebuild(total, 8, 2);
  measure_urgent_rebuild(total, 32, 5);
  // 37 reads a second leave 27 ms for each: 17 ms of rest and about 10 ms for the read itself.
  measure_patient_rebuild(total, "37 reads a second", 1, 17ms);
  measure_patient_rebuild(total, "8 readers", 8, 0s);
  measure_database_beside_backup(total);
}
