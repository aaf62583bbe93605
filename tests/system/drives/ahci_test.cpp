// SATA drives behind the AHCI driver, from the host's side.
#include <gmock/gmock.h>

#include "tests/system/fixtures/unit_fixture.h"

namespace {

using namespace host;
using namespace std::chrono_literals;
using testing::AllOf;
using testing::ElementsAre;
using testing::HasSubstr;
using bytes = std::vector<uint8_t>;

command to_drive(uint8_t drive, uint8_t opcode, uint16_t block, uint8_t count,
                 std::optional<buffer> data = {}) {
  return {.lun = drive_lun(drive),
          .cdb = {opcode, 0, 0, 0, uint8_t(block >> 8), uint8_t(block), 0, 0, count, 0},
          .data = data};
}

class SataTest : public UnitTest {
 protected:
  SataTest() : UnitTest(server_with_disks(2)) {}

  // A READ or WRITE of the unit whose list has so many pieces, none next to its neighbour.
  reply run_scattered(command command, uint32_t pieces, uint32_t odd_bytes = 0) {
    const buffer whole = *command.data;
    const auto piece = static_cast<uint32_t>(whole.size() / pieces);
    const buffer spread(2 * whole.size() + odd_bytes);
    const auto place = [&](uint32_t i) { return 2 * i * piece + odd_bytes; };
    command.elements.emplace();
    for (uint32_t i = 0; i < pieces; i++) {
      std::copy_n(whole.data() + i * piece, piece, spread.data() + place(i));
      command.elements->push_back({spread.bus_address(place(i)), piece, 0});
    }
    const reply answer = controller->run(command);
    for (uint32_t i = 0; i < pieces; i++)
      std::copy_n(spread.data() + place(i), piece, whole.data() + i * piece);
    return answer;
  }
};

TEST_F(SataTest, ADiskAnswersAsAScsiDevice) {
  start();
  const buffer data(255);
  const reply inquiry =
      controller->run({.lun = drive_lun(0), .cdb = {0x12, 0, 0, 0, 60, 0}, .data = data});
  EXPECT_EQ(inquiry.command_status, 2) << inquiry.text();
  EXPECT_EQ(inquiry.residual, 195u);
  EXPECT_THAT(data.bytes(8), ElementsAre(0, 0, 5, 2, 0x37, 0, 0, 0));
  EXPECT_EQ(std::string(data.data() + 8, data.data() + 36), "ATA     SIMULATED DISK  SIM1");

  create({.level = raid_level::raid1, .members = {0, 1}});
  const buffer modes(48);
  ASSERT_TRUE(
      controller
          ->run({.lun = drive_lun(0), .cdb = {0x5A, 0, 0x3F, 0, 0, 0, 0, 0, 48, 0}, .data = modes})
          .good());
  bytes expected = {0, 0x2E, 0, 0, 0, 0, 0, 8, 0, 0, 0, 0, 0, 0, 2, 0, 0x08, 0x12};
  expected.resize(48);
  expected[36] = expected[37] = 0x0A;
  EXPECT_EQ(modes.bytes(48), expected) << "a member's write cache is off";

  const reply refused = controller->run(to_drive(0, 0x2F, 0, 0));
  EXPECT_EQ(refused.sense_key(), 5) << refused.text();
  EXPECT_EQ(refused.asc(), 0x24);
}

TEST_F(SataTest, ABadBlockFailsOnlyItsOwnReadAmongFlushesAndVerifies) {
  constexpr uint16_t first = 0x1000 - 8 * 20, bad = 0x1000;
  server.drive(0).overwrite(block{first}, pattern(first, 8 * 32));
  server.drive(0).make_unreadable(block{bad});
  start();
  std::vector<std::pair<buffer, pending_reply>> reads;
  std::vector<pending_reply> others;
  for (uint16_t i = 0; i < 32; i++) {
    const buffer data(4096);
    reads.emplace_back(data, controller->begin(to_drive(0, 0x28, first + 8 * i, 8, data)));
    if (i % 6 == 0) others.push_back(controller->begin(to_drive(0, i % 4 ? 0x35 : 0x2F, 0, 8)));
  }
  for (uint16_t block = first; const auto& [data, pending] : reads) {
    const reply answer = controller->await(pending);
    if (block == bad) {
      ASSERT_GE(answer.sense.size(), 13u) << answer.text();
      EXPECT_THAT(bytes(&answer.sense[0], &answer.sense[7]),
                  ElementsAre(0xF0, 0, 3, 0, 0, 0x10, 0));
      EXPECT_EQ(answer.asc(), 0x11);
    } else {
      EXPECT_TRUE(answer.good() && data.bytes(4096) == pattern(block, 8)) << block << answer.text();
    }
    block += 8;
  }
  for (const pending_reply& other : others) EXPECT_TRUE(controller->await(other).good());
  EXPECT_THAT(controller->log(),
              AllOf(HasSubstr(" KCQ=3:11:00"), HasSubstr(" LBA=0x1000 Cnt=0x8")));
}

// It answers again after a reset of its link, and hangs anew with the next error in its queue.
TEST_F(SataTest, ABadBlockOfADiskThatHangsWhenAskedForItsQueueErrorFailsOnlyItsOwnRead) {
  start();
  create({.level = raid_level::raid0, .members = {0, 1}, .cached = false});
  write(0, 1024);
  server.drive(0).add_rule(
      {.opcodes = {ata_read_log, ata_read_log_dma}, .times = always, .action = rule_action::hold});
  server.drive(0).make_unreadable(block{100});
  for (int round = 0; round < 3; round++) {
    std::vector<pending_reply> reads;
    for (uint64_t first = 0; first < 512; first += 16) {
      reads.push_back(controller->begin(unit().read_command(first, buffer(16 * 512))));
    }
    const auto good = std::ranges::count_if(
        reads, [this](const pending_reply& read) { return controller->await(read).good(); });
    EXPECT_EQ(good, 31) << log_tail();
  }
  EXPECT_EQ(unit().state(), unit_state::ok);
}

TEST_F(SataTest, NoListOfTheHostFailsAMember) {
  constexpr uint64_t blocks = 4096;
  start();
  uint64_t number = 1;
  for (const bool cached : {true, false}) {
    for (const raid_level level : {raid_level::raid1, raid_level::raid0}) {
      create({.level = level, .members = {0, 1}, .strip = 32, .cached = cached});
      for (const auto& [pieces, odd_bytes] : {std::pair{1, 0}, {32, 0}, {32, 1}}) {
        const uint64_t count = odd_bytes ? 128 : blocks;
        const buffer out(pattern(5, count, ++number)), in(count * 512);
        EXPECT_TRUE(run_scattered(unit().write_command(5, out), pieces, odd_bytes).good())
            << number;
        EXPECT_TRUE(run_scattered(unit().read_command(5, in), pieces, odd_bytes).good()) << number;
        EXPECT_TRUE(in.bytes(in.size()) == out.bytes(out.size())) << number;
        EXPECT_TRUE(holds(5, count, number));
      }
      EXPECT_EQ(unit().state(), unit_state::ok) << log_tail();
      ASSERT_TRUE(unit().remove().good());
    }
  }
}

TEST_F(SataTest, WithWriteVerifyEveryWriteIsReadBack) {
  constexpr uint32_t write_verify_status = 1438, checksum = 4094;
  start();
  create({.level = raid_level::raid1, .members = {0, 1}});
  controller.reset();
  eeprom& settings = server.local_nvram();
  settings.overwrite(write_verify_status, bytes{1});
  settings.overwrite(checksum, bytes{uint8_t(settings.read_back(checksum, 1)[0] - 1)});
  start();
  for (const unsigned drive : {0, 1}) server.drive(drive).trace();
  write(100, 8);
  for (const unsigned drive : {0, 1}) {
    bytes opcodes;
    for (const received_command& command : server.drive(drive).trace())
      if (command.lba == 100) opcodes.push_back(command.opcode);
    EXPECT_THAT(opcodes, ElementsAre(ata_write_queued, ata_read_verify));
  }
  EXPECT_TRUE(holds(100, 8));
  EXPECT_EQ(unit().state(), unit_state::ok);
}

// A disk of a RAID 0: it would be lost with all data.
TEST_F(SataTest, ADiskIsAwayForAMomentOrComesUpSlowlyAtNoCost) {
  start();
  create({.members = {0, 1}, .cached = false});
  write(0, 1024);
  disk& slow = server.drive(1);
  const std::function<void()> troubles[] = {
      [&] { slow.lose_contact(1ms); }, [&] { slow.lose_contact(1s); },
      [&] { slow.hang(sata_drive::cure::link_reset), slow.delay_signature(12s); },
      [&] { slow.hang(sata_drive::cure::link_reset), slow.delay_signature(3s); }};
  for (uint64_t round = 2; const auto& trouble : troubles) {
    const pending_reply busy =
        controller->begin(unit().write_command(0, buffer(pattern(0, 1024, round))));
    trouble();
    EXPECT_TRUE(controller->await(busy).good()) << round << log_tail();
    EXPECT_TRUE(holds(0, 1024, round)) << round;
    round++;
  }
  EXPECT_EQ(unit().state(), unit_state::ok);
}

class LateInterruptTest : public UnitTest {
 protected:
  static server_options options() {
    server_options late = server_with_disks(3, 16384, {.queued_commands = false});
    late.ahci.front().interrupt_delay = 50us;
    return late;
  }
  LateInterruptTest() : UnitTest(options()) {}

  // The next command that the rule is for fails, and its disk's link changes at once.
  template <class Change>
  void fail_and_change_link(const drive_rule& rule, Change change) {
    const uint64_t before = weak.rules_applied();
    weak.add_rule(rule);
    server.kernel().spawn("link", [this, before, change] {
      while (weak.rules_applied() == before) sleep_for(5us);
      change();
    });
  }

  disk& weak = server.drive(1);
};

// A dip of its supply, for example. Without a link its registers look like those of a dead disk.
TEST_F(LateInterruptTest, ADiskMayAbortACommandAndLoseItsLinkBeforeAnybodyLooks) {
  start();
  for (const raid_level level : {raid_level::raid5, raid_level::raid0}) {
    create({.level = level, .members = {0, 1, 2}, .cached = false});
    fail_and_change_link({.opcodes = ata_writes}, [this] { weak.lose_contact(500ms); });
    write(0, 512);
    server.kernel().join_spawned();
    ASSERT_EQ(unit().state(), unit_state::ok) << log_tail();
    EXPECT_TRUE(holds(0, 512));
    ASSERT_TRUE(unit().remove().good());
  }
}

// It tells so only once.
TEST_F(LateInterruptTest, ADisksFlushTellsOfALostBlockThoughItsLinkFlickersThen) {
  start();
  create({.members = {1}, .cached = false});
  controller->cli("set drive_cfg_flags 1");  // the disks' write caches
  sleep_for(10s);
  write(0, 512);
  fail_and_change_link({.opcodes = {ata_flush_cache}, .error = error_uncorrectable},
                       [this] { weak.flicker(1ms); });
  EXPECT_FALSE(unit().synchronize().good());
  server.kernel().join_spawned();
}

// In time for the scan, or as if it were plugged in later.
TEST_F(SataTest, ADiskThatIsReadyLateAtAStartIsTakenInAllTheSame) {
  start();
  create({.level = raid_level::raid1, .members = {0, 1}});
  write(0, 64);
  for (const nanoseconds delay : {25s, 60s}) {
    controller.reset();
    server.drive(1).delay_signature(delay);
    start();
    EXPECT_TRUE(delay > 40s || unit().state() == unit_state::ok) << delay / 1s;
    EXPECT_TRUE(unit().wait_for(unit_state::ok, 3min)) << delay / 1s << log_tail();
  }
}

class FewSlotsTest : public UnitTest {
 protected:
  static server_options options() {
    server_options small = simulated_server();
    small.ahci = {{.board_id = board_amd, .command_slots = 4}};
    return server_with_disks(3, 2048, {}, small);
  }
  FewSlotsTest() : UnitTest(options()) {}
};

// Refused commands come back at once: without end, if nothing else has to be done.
TEST_F(FewSlotsTest, AnAdapterGetsNoMoreCommandsThanItTakes) {
  start();
  create({.level = raid_level::raid5, .members = {0, 1, 2}, .cached = false});
  const std::function<void()> changes[] = {[] {}, [&] { server.drive(1).replace(); },
                                           [&] {  // drives may get more than they say they take
                                             controller->cli("set diags_options 0x04000000");
                                             controller->cli("set max_drive_queue_depth 64");
                                           }};
  for (const auto& change : changes) {
    change();
    const nanoseconds end = now() + 20s;
    while (now() < end) {
      std::vector<pending_reply> writes;
      for (uint64_t block = 0; block < 2048; block += 64)
        writes.push_back(
            controller->begin(unit().write_command(block, buffer(pattern(block, 64)))));
      for (const pending_reply& write : writes) EXPECT_TRUE(controller->await(write).good());
      sleep_for(200ms);
    }
  }
  const std::string log = controller->log();
  unsigned refused = 0;
  for (size_t at = 0; (at = log.find("Ran out of AHCI command slots", at)) != log.npos; at++)
    refused++;
  EXPECT_EQ(refused, 0u);
  EXPECT_TRUE(unit().wait_for(unit_state::ok, 3min));
}

class StaggeredSpinUpTest : public UnitTest {
 protected:
  static server_options options() {
    server_options staggered = simulated_server();
    staggered.ahci = {{.board_id = board_amd, .staggered_spin_up = true}};
    staggered = server_with_disks(4, 2048, {}, staggered);
    // These have no link until their motors turn.
    for (const unsigned slow : {1, 2})
      staggered.disks[slow].pace = {.first_link = 9s, .spin_up = 20s};
    return staggered;
  }
  StaggeredSpinUpTest() : UnitTest(options()) {}
};

TEST_F(StaggeredSpinUpTest, TheDriverStartsTheDisksAtAStartAndAfterASleep) {
  start();
  create({.level = raid_level::raid5, .members = {0, 1, 2, 3}});
  write(0, 64);
  ASSERT_TRUE(controller->await(announce(sleep)).good());
  server.ahci().front()->power_cycle();
  resume();
  sleep_for(60s);
  EXPECT_EQ(unit().state(), unit_state::ok) << log_tail();
  EXPECT_TRUE(holds(0, 64));
  stop();
  controller.reset();
  server.ahci().front()->power_cycle();
  start();
  EXPECT_EQ(unit().state(), unit_state::ok) << log_tail();
  EXPECT_TRUE(holds(0, 64));
}

class TwoControllersTest : public UnitTest {
 protected:
  static server_options options() {
    server_options split = simulated_server();
    split.ahci = {{.board_id = board_8_6_split_a}, {.board_id = board_8_6_split_b, .ports = 6}};
    return server_with_disks(14, 2048, {}, split);
  }
  TwoControllersTest() : UnitTest(options()) {}
};

TEST_F(TwoControllersTest, AUnitSpansBoth) {
  start();
  EXPECT_THAT(controller->log(), HasSubstr("Added Port B5, TS PHY=13."));
  create({.level = raid_level::raid1, .members = {5, 13}});
  write(0, 64);
  for (const unsigned drive : {5, 13})
    EXPECT_EQ(server.drive(drive).dump(block{0}, 64), pattern(0, 64)) << drive;
}

class HugeSectorsTest : public UnitTest {
 protected:
  static constexpr uint32_t blocks_of_sector = 1 << 15;
  HugeSectorsTest()
      : UnitTest(server_with_disks(2, 4 * blocks_of_sector,
                                   {.takes_real_time = true,
                                    .physical_block_size = blocks_of_sector * 512,
                                    .read_effort = 60s})) {}
};

// The standard lets a disk say so. After a time-out the stack reads whole sectors to find the bad
// one.
TEST_F(HugeSectorsTest, NoReadOfASectorIsLargerThanItsBuffer) {
  constexpr uint32_t largest_buffer = 8192;
  start();
  controller->cli("set diags_options 0x800000");  // reads go to drive 0
  create({.level = raid_level::raid1, .members = {0, 1}});
  const uint64_t across = blocks_of_sector - unit().layout()->first_block - 32;
  write(across, 64);
  restart();
  server.drive(0).make_unreadable(block{blocks_of_sector + 5});
  EXPECT_TRUE(holds(across, 64));
  for (const received_command& command : server.drive(0).trace())
    EXPECT_LE(command.count, largest_buffer) << command.lba;
}

}  // namespace
