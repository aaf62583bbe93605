// Many units on few disks, and a host that wants everything at once: one block here, 16 MiB there,
// VERIFYs by the hundred, and the status of all. Disks fail, hang, are exchanged and get new
// firmware meanwhile, seconds after each other, and the machine sleeps. Each unit keeps its data,
// and the ones whose disks are all well are answered at once.
#include <numeric>

#include "src/base/management_codes.h"
#include "tests/system/fixtures/disk_monitor.h"
#include "tests/system/fixtures/unit_fixture.h"
#include "tests/system/storm/dice.h"
#include "tests/system/storm/tally.h"
#include "tests/system/storm/timings.h"

using namespace host;
using namespace std::chrono_literals;

namespace {

constexpr nanoseconds prompt = 2s;     // for units whose disks are well
constexpr nanoseconds longest = 5min;  // for everybody
// In seconds, as the tool's limit. Before it runs, the command may wait for a resume, and after it
// the disk is reset: all three have to fit into `longest`.
constexpr uint16_t longest_self_test = 200;
constexpr uint64_t mib = 2048;  // in blocks
// The host may have 1024 commands open, but the stack takes the last ones in only when others have
// ended: it has 1056 requests, and needs some itself.
constexpr uint32_t most_taken_in = 900;

// Disks that the same units share.
struct disk_group {
  raid_level level;
  drive_set disks;
  bool is_well = true;
  std::optional<unsigned> sick = {};  // the one that the units can do without
  bool is_slow = false;               // that one: then no thread has several commands at once
  nanoseconds time_for_each{};        // of its commands, at most
  uint64_t bad_block_distance = 0;    // if there are any: then they can do without none
  uint64_t end = 0;                   // of the last unit's area
};

// A part of a unit that one thread of the host has for itself.
struct tenancy {
  uint8_t unit;
  const disk_group& group;
  uint64_t first;
  std::vector<uint32_t> written;  // the number of each block's pattern
};

class CrowdedDisks : public UnitTest {
 public:
  CrowdedDisks(uint64_t seed, tally& counts)
      : UnitTest(with_timings(server_with_disks(disk_count, disk_blocks,
                                                {.queue_places = seed % 4 == 0 ? 4u : 32u},
                                                {.machine = {.seed = seed}}))),
        counts_(counts),
        dice_(seed * 7 + 1) {}

  void TestBody() override {
    start();
    make_units();
    for (tenancy& part : tenancies_) {
      server.kernel().spawn("host", [this, &part, seed = dice_.below(UINT32_MAX)] {
        for (dice dice(seed); !ends_; sleep_for(1ms * dice.below(1000))) use(part, dice);
      });
    }
    for (unsigned tools = 0; tools < 3; tools++) {
      server.kernel().spawn("tool", [this, seed = dice_.below(UINT32_MAX)] {
        for (dice dice(seed); !ends_; sleep_for(1ms * dice.below(1000))) ask_controller(dice);
      });
    }
    for (auto steps = dice_.between(3, 7); steps > 0 && !ends_; steps--) {
      sleep_for(1ms * dice_.below(dice_.of({100, 3000, 8000})));
      disk_group& group = groups_[dice_.below(groups_.size() - 1)];  // the last one stays well
      switch (dice_.below(6)) {
        case 0:
          sleep_and_resume();
          break;
        case 1:
          give_new_firmware(group);
          break;
        default:
          strike(group);
      }
    }
    sleep_for(1ms * dice_.below(10'000));
    ends_ = true;
    finish();
  }

 private:
  static constexpr unsigned disk_count = 8;
  static constexpr uint64_t disk_blocks = 48 * mib;

  void note(const std::string& what, const std::string& detail) {
    counts_[what]++;
    story_ += "  at " + std::to_string(now() / 1ms) + " ms: " + what + ", " + detail + "\n";
  }
  void fail(const std::string& what) {
    ends_ = true;
    if (std::exchange(has_failed_, true)) return;
    ADD_FAILURE() << "at " << now() / 1ms << " ms: " << what << "\nThe storm so far:\n"
                  << story_ << log_tail();
  }

  void make_units() {
    groups_ = {{raid_level::raid5, {0, 1, 2}},
               {raid_level::raid1, {3, 4}},
               {dice_.of({raid_level::raid0, raid_level::raid5}), {5, 6, 7}}};
    const auto units = static_cast<uint8_t>(dice_.of<unsigned>({4, 12, most_units}));
    const bool share_all_disks = dice_.one_in(2);
    for (uint8_t number = 0; number < units; number++) {
      const bool is_alone = number < groups_.size();
      disk_group& group = groups_[is_alone || !share_all_disks ? number % groups_.size() : 0];
      const uint64_t data_disks = group.level == raid_level::raid1
                                      ? 1
                                      : group.disks.size() - (group.level == raid_level::raid5);
      const uint64_t size = is_alone ? 16 * mib : mib;
      create({.level = group.level,
              .members = group.disks,
              .strip = dice_.of<uint16_t>({32, 128, 512}),
              .blocks = size,
              .first_block = group.end,
              .cached = dice_.one_in(2)},
             number);
      // The first write into a sixteenth of a unit waits until the configuration is saved on all
      // disks, the sick ones included.
      for (uint64_t zone = 0; zone < 16; zone++) UnitTest::write(zone * size / 16, 1, 0, number);
      group.end += size / data_disks / 1024 * 1024 + 2048;
      const uint64_t parts = dice_.between(1, 4);
      for (uint64_t part = 0; part < parts; part++) {
        tenancies_.push_back(
            {number, group, size / parts * part, std::vector<uint32_t>(size / parts)});
      }
      story_ += "  unit " + std::to_string(number) + ": " + name_of(group.level) + " from disk " +
                std::to_string(group.disks[0]) + "\n";
    }
  }

  // By disks that paused or flushed for long, by interrupts that got lost, and by threads without a
  // processor.
  nanoseconds time_lost_by(const disk_group& group) {
    nanoseconds sum = server.kernel().time_held_up();
    for (const auto& adapter : server.ahci()) sum += adapter->time_lost();
    for (const unsigned number : group.disks) sum += server.drive(number).time_lost();
    return sum;
  }

  // Sends them all at once.
  void run(const tenancy& part, const std::string& what, std::span<const command> commands) {
    const bool was_well = part.group.is_well;
    const nanoseconds lost_before = time_lost_by(part.group);
    std::vector<pending_reply> open;
    for (const command& each : commands) open.push_back(controller->begin(each));
    const nanoseconds begun = now();  // the host's queue may have been full until now
    const bool is_taken_in = controller->commands_in_flight() <= most_taken_in;
    for (size_t i = 0; i < open.size(); i++) {
      const reply answer = controller->await(open[i]);
      if (answer.lost) return;
      if (!is_served(part, commands[i], answer)) {
        fail(what + " of " + unit_of(part) + " fails: " + answer.text());
      }
    }
    const nanoseconds time = now() - std::max(begun, awake_since_);
    const nanoseconds lost = time_lost_by(part.group) - lost_before;
    if (was_well && part.group.is_well && is_taken_in && time > prompt + lost) {
      fail(what + " of " + unit_of(part) + ", whose disks are well, takes " +
           std::to_string(time / 1ms) + " ms");
    }
  }
  static bool is_served(const tenancy& part, const command& sent, const reply& answer) {
    if (answer.good()) return true;
    if (part.group.is_well) return false;
    // A VERIFY tells of blocks that had to be computed. A tool's command has only its one disk.
    return answer.sense_key() == 1 || sent.lun != unit_lun(part.unit);
  }
  static std::string unit_of(const tenancy& part) { return "unit " + std::to_string(part.unit); }

  void use(tenancy& part, dice& dice) {
    const uint64_t size = part.written.size();
    const uint64_t most = dice.of<uint64_t>({1, 8, 8, 64, 64, dice.of<uint64_t>({1024, size})});
    const uint64_t count = dice.one_in(20) ? size : std::min(size, dice.between(1, most));
    const uint64_t at = dice.below(size - count + 1);
    const uint64_t piece = dice.one_in(4) && !part.group.is_slow ? count / 64 + 1 : count;
    switch (dice.below(12)) {
      case 0:
        return verify(part, dice);
      case 1:
        return run(part, "a flush", {{unit(part.unit).synchronize_command()}});
      case 2:
        return read_as_a_tool(part, dice);
      case 3:
      case 4:
      case 5:
      case 6:
        return write(part, {at, count, piece});
      default:
        return read(part, {at, count, piece});
    }
  }

  // Blocks of a part, with so many for each command.
  struct range {
    uint64_t at;
    uint64_t count;
    uint64_t piece;
  };
  template <class Make>
  static std::vector<command> cut(const range& blocks, Make command_for) {
    std::vector<command> commands;
    for (uint64_t done = 0; done < blocks.count; done += blocks.piece) {
      commands.push_back(
          command_for(blocks.at + done, std::min(blocks.piece, blocks.count - done)));
    }
    return commands;
  }

  void write(tenancy& part, const range& blocks) {
    const uint32_t number = ++patterns_;
    std::fill_n(part.written.begin() + blocks.at, blocks.count, number);
    run(part, "a write", cut(blocks, [&](uint64_t at, uint64_t count) {
          const uint64_t first = part.first + at;
          return unit(part.unit).write_command(first, buffer(pattern(first, count, number)));
        }));
  }

  void read(const tenancy& part, const range& blocks) {
    const std::vector<command> commands = cut(blocks, [&](uint64_t at, uint64_t count) {
      return unit(part.unit).read_command(part.first + at, buffer(count * unit_block_size));
    });
    run(part, "a read", commands);
    for (size_t i = 0; i < commands.size(); i++) {
      compare(part, blocks.at + i * blocks.piece, *commands[i].data);
    }
  }

  void compare(const tenancy& part, uint64_t at, const buffer& data) {
    const uint64_t count = data.size() / unit_block_size;
    if (has_failed_ || !controller->running()) return;
    for (uint64_t done = 0; done < count;) {
      const uint32_t number = part.written[at + done];
      uint64_t alike = 1;
      while (done + alike < count && part.written[at + done + alike] == number) alike++;
      const std::vector<uint8_t> expected = pattern(part.first + at + done, alike, number);
      if (number && !std::ranges::equal(expected, std::span(data.data() + done * unit_block_size,
                                                            expected.size()))) {
        return fail(unit_of(part) + " returns wrong data near block " +
                    std::to_string(part.first + at + done));
      }
      done += alike;
    }
  }

  void verify(const tenancy& part, dice& dice) {
    std::vector<command> commands(part.group.is_slow ? 1 : dice.of<size_t>({1, 1, 20, 100}));
    for (command& each : commands) {
      const uint64_t count = std::min<uint64_t>(
          part.written.size(), dice.of<uint64_t>({1, 8, 64, dice.of<uint64_t>({512, 7680})}));
      each = {.lun = unit_lun(part.unit),
              .cdb = {0x2F, 0, 0, 0, 0, 0, 0, uint8_t(count >> 8), uint8_t(count), 0}};
    }
    run(part, std::to_string(commands.size()) + " VERIFYs", commands);
  }

  // Past the unit, to a disk of its own.
  void read_as_a_tool(const tenancy& part, dice& dice) {
    if (!part.group.is_well) return;
    const unsigned disk = dice.among(part.group.disks);
    const command read = {
        .lun = drive_lun(disk), .cdb = {0x28, 0, 0, 0, 0, 6, 0, 0, 1, 0}, .data = buffer(512)};
    run(part, "a tool's read", {{read}});
  }

  // Whatever becomes of the disks, each question has an answer.
  void ask_controller(dice& dice) {
    const auto number = static_cast<uint8_t>(dice.below(tenancies_.back().unit + 1));
    command question = dice.of({management_command(BMIC_SENSE_UNIT_STATUS, number, buffer(1240)),
                                management_command(BMIC_ID_PHYS_DRIVE, 0, buffer(2560)),
                                management_command(BMIC_SENSE_SUBSYS, 0, buffer(4096)),
                                management_command(BMIC_FLUSH_CACHE, 0, buffer(4), true)});
    if (question.cdb[6] == BMIC_ID_PHYS_DRIVE) question.cdb[2] = uint8_t(dice.below(disk_count));
    controller->run(question);
  }

  void strike(disk_group& group) {
    group.is_well = false;
    if (group.sick) return exchange(group);
    if (group.bad_block_distance || dice_.one_in(3)) return make_blocks_unreadable(group);
    group.sick = dice_.among(group.disks);
    disk& victim = server.drive(*group.sick);
    const std::string name = "disk " + std::to_string(*group.sick);
    switch (dice_.below(7)) {
      case 5:
        note("disks that take no writes", name);
        return victim.add_rule(
            {.opcodes = ata_writes, .times = always, .action = rule_action::hold});
      case 0:
        note("hangs", name);
        return victim.hang();
      case 1:
        note("long self-tests", name);
        victim.add_rule({.opcodes = {ata_smart}, .action = rule_action::hold});
        return controller->submit(
            begin_self_test(uint8_t(*group.sick), self_test::brief_captive, longest_self_test),
            [](const reply&) {});
      case 2:
        note("slow disks", name);
        return slow_down(group, dice_.of<nanoseconds>({30ms, 1s, 3s}));
      case 3:
        note("lasting errors", name);
        return victim.add_rule({.times = always});
      case 4:
        return exchange(group);
      default:
        note("pulled disks", name);
        return victim.unplug();
    }
  }

  // What it has to do may all be for one row, and then waits for four answers each. Before a sleep
  // that has to end within the five minutes for which the units may rest.
  void slow_down(disk_group& group, nanoseconds time_for_each) {
    const uint32_t open = std::max(1u, controller->commands_in_flight());
    server.drive(*group.sick).delay(std::min<nanoseconds>(time_for_each, 1min / open));
    group.is_slow = true;
    group.time_for_each = time_for_each;
  }

  // The host's threads go on meanwhile.
  void sleep_and_resume() {
    // The resume waits for all disks that start, those that are exchanged meanwhile included.
    constexpr nanoseconds longest_resume = 45s;
    note("sleeps", "");
    awake_since_ = now() + longest;
    for (disk_group& group : groups_) {
      if (group.is_slow) slow_down(group, group.time_for_each);  // it may have more to do by now
    }
    controller->await(announce(hibernate));
    sleep_for(dice_.of<nanoseconds>({1ms, 1s, 1min}));
    const nanoseconds firmware_waits = dice_.of<nanoseconds>({0s, 0s, 1s, 10s});
    for (const auto& adapter : server.ahci()) adapter->power_cycle(firmware_waits);
    resume();
    awake_since_ = now() + longest_resume;
  }

  // By a tool. The disk takes its time, and then restarts its link.
  void give_new_firmware(disk_group& group) {
    const unsigned number = dice_.among(group.disks);
    if (group.sick == number) return;
    note("disks with new firmware", "disk " + std::to_string(number));
    group.is_well = false;
    disk& disk = server.drive(number);
    disk.add_rule({.opcodes = {ata_download_microcode}, .action = rule_action::hold});
    const pending_reply download =
        controller->begin({.lun = drive_lun(number),
                           .cdb = {0x3B, 5, 0, 0, 0, 0, 0, 4, 0, 0},
                           .data = buffer(disk_microcode(disk_options().revision, 2)),
                           .timeout = 400});
    sleep_for(1ms * dice_.below(dice_.of({100, 75'000})));
    disk.release();
    const reply answer = controller->await(download);
    // A disk that tries for too long to read a bad block is reset, which ends the download.
    if (!answer.good() && !group.bad_block_distance) {
      fail("the download fails: " + answer.text());
    }
    sleep_for(1ms);
    disk.restart(1ms * dice_.between(1, 800));
  }

  void exchange(disk_group& group) {
    note("disks replaced", "disk " + std::to_string(*group.sick));
    disk& old = server.drive(*group.sick);
    old.clear_rules();
    old.delay(0ns);
    group.is_slow = false;
    old.wake();
    old.replace();
  }

  // In every other row on one member, in the rows between on the next.
  void make_blocks_unreadable(disk_group& group) {
    // Always the same distance, so that no block is bad on both.
    uint64_t& distance = group.bad_block_distance;
    if (distance == 0) distance = dice_.of<uint64_t>({1024, 4096});
    const uint64_t first = dice_.below(512);
    note("bad blocks on two members", "disk " + std::to_string(group.disks[0]) + ", from block " +
                                          std::to_string(first) + ", every " +
                                          std::to_string(distance));
    for (uint64_t at = first; at + distance < group.end; at += 2 * distance) {
      server.drive(group.disks[0]).make_unreadable(block{at});
      server.drive(group.disks[1]).make_unreadable(block{at + distance});
    }
  }

  // A slow disk may have a hundred writes of one row before it, which follow each other. So the
  // limit is for the next end, not for the last one.
  void finish() {
    uint32_t in_flight = 0;
    for (nanoseconds time{}; controller->commands_in_flight() && time < longest; time += 100ms) {
      if (std::exchange(in_flight, controller->commands_in_flight()) != in_flight) time = {};
      sleep_for(100ms);
    }
    sleep_for(5s);  // until the last disk that went is missed
    if (controller->commands_in_flight()) {
      fail(std::to_string(controller->commands_in_flight()) + " commands don't end");
      controller->cut_power();
    }
    server.kernel().join_spawned();
    for (unsigned number = 0; number < disk_count; number++) server.drive(number).wake();
    if (has_failed_) controller->cut_power();
  }

  tally& counts_;
  dice dice_;
  std::vector<disk_group> groups_;
  std::deque<tenancy> tenancies_;
  std::atomic<uint32_t> patterns_ = 0;
  nanoseconds awake_since_{};  // in the future while the machine sleeps
  std::atomic<bool> ends_ = false;
  bool has_failed_ = false;
  std::string story_;
};

TEST(CrowdedDisksStorm, KeepNobodyWaiting) {
  run_seeds(8,
            {"hangs", "long self-tests", "slow disks", "lasting errors", "pulled disks",
             "disks that take no writes", "disks replaced", "bad blocks on two members", "sleeps",
             "disks with new firmware"},
            [](uint64_t seed, tally& counts) { CrowdedDisks(seed, counts).TestBody(); });
}

}  // namespace
