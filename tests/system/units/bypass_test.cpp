// Units with their cache off, which the software bypass serves while they are healthy.
#include <gmock/gmock.h>

#include <cstring>
#include <regex>

#include "host/kernel/thread.h"
#include "tests/system/fixtures/unit_fixture.h"

using namespace std::chrono_literals;
using host::raid_level;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::Not;

namespace {

// Drives a simulated disk server through units of several RAID levels and checks which of two
// roads served a command, what reached the drives and whether the data came back right. A test
// normally begins with start_with, which creates the unit and clears the counters, then issues
// commands and compares counts, drive traces or controller logs. Faults come from rules, hangs,
// unplugging and exchanges at the drives. Counters and traces are emptied by reading them, so a
// test reads and discards them just before the part it wants to measure. The last tests cover the
// control requests, the order of queued commands and spinning drives down.
class BypassTest : public UnitTest {
 protected:
  using UnitTest::UnitTest;

  // The level and members vary, while strip 16 stays fixed; the tests choose block numbers to lie
  // within or across such strips. Clearing the counters last keeps the set-up write out of the
  // first counts().
  void start_with(raid_level level, const host::drive_set& members) {
    start();
    create({.level = level, .members = members, .strip = 16, .cached = false});
    write(0, 1);  // ends when the configuration is on the drives
    controller->cli("swraid bypass print clear");
  }

  // Bypassed reads and writes, then those that went the ordinary way, since the last call.
  std::vector<int> counts() {
    // Printing and clearing in one request means that two calls in a row never count the same
    // command twice.
    std::string text = controller->cli("swraid bypass print clear");
    // A number printed with commas would otherwise stop the digit groups of the pattern from
    // matching.
    std::erase(text, ',');
    std::smatch row;
    if (!std::regex_search(text, row, std::regex(R"(U000: +(\d+) +(\d+) +(\d+) +(\d+))"))) {
      // With no row for unit 0 the result is four zeros, not a failure, so a test that expects
      // traffic must compare against nonzero numbers.
      return {0, 0, 0, 0};
    }
    return {std::stoi(row[1]), std::stoi(row[2]), std::stoi(row[3]), std::stoi(row[4])};
  }

  host::pending_reply begin_read(uint64_t block) {
    return controller->begin(unit().read_command(block, host::buffer(512)));
  }
  // The drive receives the matching command but leaves it unanswered until release() or a reset,
  // which lets a test keep one command outstanding for as long as it needs.
  void hold(unsigned drive, const std::vector<uint8_t>& opcodes, uint64_t block) {
    server.drive(drive).add_rule(
        {.opcodes = opcodes, .first = block, .count = 1, .action = host::rule_action::hold});
  }
  // Calling this also empties the trace, so a call whose result is ignored marks the start of a
  // measurement. Reads at block 16384 and above are left out of the result.
  std::vector<uint64_t> blocks_read(unsigned drive) {
    std::vector<uint64_t> blocks;
    for (const host::received_command& command : server.drive(drive).trace()) {
      const bool reads = std::ranges::count(host::ata_reads, command.opcode);
      if (reads && command.lba < 16384) blocks.push_back(command.lba);
    }
    return blocks;
  }
  // With a depth of one, the held read of block 1000 occupies the drive while the other four
  // arrive. Once it is released, the trace shows the order in which the waiting reads were sent.
  std::vector<uint64_t> order_at_depth_one() {
    start_with(raid_level::raid0, {0});
    controller->cli("set max_drive_queue_depth 1");
    hold(0, host::ata_reads, 1000);
    blocks_read(0);
    std::vector<host::pending_reply> reads;
    for (const uint64_t block : {1000, 5000, 3000, 2000, 500}) reads.push_back(begin_read(block));
    // Gives the later reads time to queue up before the drive is let go; without it there might be
    // nothing to put in order.
    host::sleep_for(10ms);
    server.drive(0).release();
    for (const auto& read : reads) EXPECT_TRUE(controller->await(read).good());
    return blocks_read(0);
  }
};

TEST_F(BypassTest, ARotatingDiskTakesNothingNewWhileItStarvesItsOldestCommand) {
  start_with(raid_level::raid0, {0});
  controller->cli("set fls_setting 1");  // 250 ms
  hold(0, host::ata_reads, 1000);
  blocks_read(0);
  const host::pending_reply oldest = begin_read(1000);
  // Makes the held read older than the 250 ms limit before any other read overtakes it.
  host::sleep_for(300ms);
  // Runs 251 reads, one at a time, past the held one. All must succeed, which shows that age alone
  // does not stop the disk.
  for (int overtakers = 0; overtakers <= 250; overtakers++) {
    EXPECT_TRUE(controller->await(begin_read(8)).good()) << "a slow disk goes on";
  }
  blocks_read(0);
  const host::pending_reply next = begin_read(500);
  host::sleep_for(10ms);
  // The read of block 500 has been issued but must not have reached the drive, because the one for
  // block 1000 is still held. It appears in the trace only after the release.
  EXPECT_THAT(blocks_read(0), ElementsAre());
  server.drive(0).release();
  EXPECT_TRUE(controller->await(oldest).good());
  EXPECT_TRUE(controller->await(next).good());
  EXPECT_THAT(blocks_read(0), ElementsAre(500));
}

TEST_F(BypassTest, PutsEveryBlockWhereTheOrdinaryWayFindsIt) {
  const struct {
    raid_level level;
    // In the order of counts(): 384 blocks in steps of 8 make 48 writes and 48 reads. RAID 5 reads
    // are bypassed, but its writes go the ordinary way.
    std::vector<int> counts;
  } cases[] = {{raid_level::raid0, {48, 48, 0, 0}},
               {raid_level::raid1, {48, 48, 0, 0}},
               {raid_level::raid5, {48, 0, 0, 48}}};
  for (const auto& [level, expected] : cases) {
    SCOPED_TRACE(name_of(level));
    start_with(level, {0, 1, 2, 3});
    // Each level uses this number and the next one for its data. Level value 1 gives 4 and 5,
    // value 2 gives 6 and 7, so data left by an earlier unit on the same drives cannot pass for
    // new data.
    const auto number = static_cast<uint64_t>(level) * 2 + 2;
    for (uint64_t block = 0; block < 384; block += 8) write(block, 8, number);
    for (uint64_t block = 0; block < 384; block += 8) EXPECT_TRUE(holds(block, 8, number));
    EXPECT_EQ(counts(), expected);

    // Starting at block 1 and running over 383 blocks, the request crosses many strips, so neither
    // this read nor the write after it may be bypassed.
    EXPECT_TRUE(holds(1, 383, number));
    write(1, 383, number + 1);
    EXPECT_THAT(counts(), ElementsAre(0, 0, testing::Gt(0), testing::Gt(0)));
    // Begins at 16 because block 0 still has the old number, which makes the first strip a
    // mixture.
    for (uint64_t block = 16; block < 384; block += 16) EXPECT_TRUE(holds(block, 16, number + 1));
    if (level == raid_level::raid1) {
      // Two copies of 384 blocks spread over four drives take 192 blocks on each, and equal copies
      // cancel out in the XOR.
      EXPECT_TRUE(xor_is_zero({0, 1, 2, 3}, 0, 192));
    }
    EXPECT_TRUE(unit().remove().good());
  }
}

TEST_F(BypassTest, RefusesWhatTheOrdinaryWayRefuses) {
  start_with(raid_level::raid0, {0});
  const uint64_t blocks = unit().layout()->blocks;
  const host::buffer two_blocks(1024);
  // The last two blocks of the unit are still in range, which fixes the boundary that the next
  // reads overstep.
  EXPECT_TRUE(controller->run(unit().read_command(blocks - 2, two_blocks)).good());
  blocks_read(0);

  host::command empty = unit().read_command(0, host::buffer(512));
  // A READ(10) with a transfer length of zero; it is expected to get the same sense data as a read
  // past the end.
  empty.cdb = {0x28, 0, 0, 0, 0, 0, 0, 0, 0, 0};
  // The first read ends one block too far. The second starts at the highest 64-bit number, where
  // adding its two blocks wraps round to 1, so a plain check of the end would let it through.
  for (const host::command& command : {unit().read_command(blocks - 1, two_blocks),
                                       unit().read_command(~uint64_t{0}, two_blocks), empty}) {
    const host::reply reply = controller->run(command);
    EXPECT_EQ(std::pair(reply.sense_key(), reply.asc()), std::pair(uint8_t{5}, uint8_t{0x21}));
  }
  host::command short_list = unit().read_command(0, two_blocks);
  // The list describes 512 bytes although the command asks for 1024.
  short_list.elements = {{two_blocks.bus_address(), 512, 0}};
  EXPECT_EQ(controller->run(short_list).command_status, 4);
  for (const host::lun_address lun : {host::lun_address{0, 1, 0, 0x40}, {0, 0, 0, 0x80}}) {
    host::command read = unit().read_command(0, two_blocks);
    read.lun = lun;
    EXPECT_EQ(controller->run(read).command_status, 4);
  }
  // The refusals must come before any drive is asked.
  EXPECT_THAT(blocks_read(0), ElementsAre());
}

TEST_F(BypassTest, MovesTheRightDataThroughLongAndChainedLists) {
  start_with(raid_level::raid0, {0});
  // Builds a list with one element per 512-byte block. If there are more than own, the rest move
  // to the chain buffer and a chain element takes their place at the end.
  const auto scattered = [](host::command command, uint32_t own, const host::buffer& chain) {
    const auto total = static_cast<uint32_t>(command.data->size() / 512);
    std::vector<scatter_gather_element> list;
    for (uint32_t i = 0; i < total; i++)
      list.push_back({command.data->bus_address(i * 512), 512, 0});
    if (own < total) {
      const uint32_t bytes = (total - own) * sizeof list[0];
      // The tail must be copied before resize() drops it from the list.
      memcpy(chain.data(), &list[own], bytes);
      list.resize(own);
      list.push_back({chain.bus_address(), bytes, sg_chain});
      // The total counts the chain element too: with own 63 and total 73, the list has 64
      // elements, 10 more lie in the chain, and the total is 74.
      command.sg_total = static_cast<uint16_t>(total + 1);
    }
    command.elements = list;
    return command;
  };
  const host::buffer chain(1024);
  // Covers 64 elements without a chain, a chained list, and 100 elements in one piece. The total
  // also serves as the data number, so a round cannot pass on what the round before left at block
  // 200.
  for (const auto& [own, total] : {std::pair(64u, 64u), {63, 73}, {100, 100}}) {
    const host::buffer out(host::pattern(200, total, total));
    const host::buffer in(total * 512);
    EXPECT_TRUE(controller->run(scattered(unit().write_command(200, out), own, chain)).good());
    EXPECT_TRUE(holds(200, total, total));
    EXPECT_TRUE(controller->run(scattered(unit().read_command(200, in), own, chain)).good());
    EXPECT_TRUE(in.bytes(in.size()) == out.bytes(out.size())) << total;
  }
}

TEST_F(BypassTest, WhatFailsAtADriveIsServedAgainTheOrdinaryWay) {
  start_with(raid_level::raid1, {0, 1});
  for (const unsigned drive : {0, 1}) {
    server.drive(drive).add_rule({.opcodes = host::ata_writes, .first = 32, .count = 8});
    // The copies get number 5 in the first round and 6 in the second, so the read below must find
    // 6.
    write(32, 8, drive + 5);
    EXPECT_THAT(controller->new_log(), HasSubstr("Bypass Failed!"));
    EXPECT_TRUE(xor_is_zero({0, 1}, 32, 8));
  }
  // Either copy may be chosen for the read, so both drives have to fail it.
  for (const unsigned drive : {0, 1}) {
    server.drive(drive).add_rule({.opcodes = host::ata_reads, .first = 32, .count = 8});
  }
  EXPECT_TRUE(holds(32, 8, 6));
  EXPECT_THAT(controller->new_log(), HasSubstr("Bypass Failed!"));
  // A retry that kept its stripe lock would show up here and block later writes to the same
  // blocks.
  EXPECT_THAT(controller->cli("show stripe_locks"), Not(HasSubstr("locked stripes")));
}

// Just after the second reset the ERROR task still reads each block for the host.
TEST_F(BypassTest, ADiskThatTwoResetsHaveCuredIsSoonAskedOnceForEachRead) {
  start_with(raid_level::raid5, {0, 1, 2});
  write(0, 512);
  const auto read_all = [&] {
    for (uint64_t block = 0; block < 512; block += 8) EXPECT_TRUE(holds(block, 8));
  };
  for (int resets = 0; resets < 2; resets++) {
    server.drive(0).hang(host::sata_drive::cure::link_reset);
    read_all();
  }
  host::sleep_for(20s);
  for (const unsigned drive : {0, 1, 2}) blocks_read(drive);
  read_all();
  // There are 512 / 8 = 64 reads, each within one strip and so on one drive. Rebuilding a block
  // from the other two members would add reads and raise the sum.
  EXPECT_EQ(blocks_read(0).size() + blocks_read(1).size() + blocks_read(2).size(), 64u);
}

// The direct road gives no disk up: the unit would stand half of the time.
TEST_F(BypassTest, ADiskThatHangsAgainAfterEachResetIsGivenUp) {
  start_with(raid_level::raid1, {0, 1});
  for (int hangs = 0; hangs < 5; hangs++) {
    // Taken before the hang, so that recovery time is part of the 50 seconds and the hangs keep an
    // even spacing.
    const host::nanoseconds next = host::now() + 50s;
    server.drive(1).hang(host::sata_drive::cure::link_reset);
    for (; host::now() < next; host::sleep_for(100ms)) write(0, 8);
  }
  EXPECT_EQ(unit().state(), host::unit_state::degraded);
}

TEST_F(BypassTest, BothCopiesTakeOverlappingWritesInTheSameOrder) {
  start_with(raid_level::raid1, {0, 1});
  std::vector<host::pending_reply> writes;
  for (uint64_t i = 0; i < 200; i++) {
    // Twenty places, 16 blocks apart, are written ten times each, with the start shifted by 0 to
    // 2. For example, i = 160 writes blocks 1 to 8 and i = 180 writes 0 to 7. A write ends at most
    // 10 blocks into its place, so it never crosses a strip or touches a neighbour.
    const uint64_t block = i % 20 * 16 + i % 3;
    writes.push_back(
        controller->begin(unit().write_command(block, host::buffer(host::pattern(block, 8, i)))));
  }
  for (const auto& write : writes) EXPECT_TRUE(controller->await(write).good());
  EXPECT_TRUE(xor_is_zero({0, 1}, 0, 320));
  // The last twenty writes must win, which holds only if overlapping writes are carried out in the
  // order they were issued.
  for (uint64_t i = 180; i < 200; i++) EXPECT_TRUE(holds(i % 20 * 16 + i % 3, 8, i));
  EXPECT_EQ(counts()[1], 200);
}

TEST_F(BypassTest, LosingAMemberUnderLoadCostsNoCommandAndResetsNoOtherDrive) {
  start_with(raid_level::raid1, {0, 1});
  std::vector<host::pending_reply> writes;
  for (uint64_t i = 0; i < 300; i++) {
    // Each of 60 places is written five times, and always with the same data.
    const uint64_t block = i % 60 * 8;
    writes.push_back(
        controller->begin(unit().write_command(block, host::buffer(host::pattern(block, 8, 7)))));
    // By now 101 writes have been issued, and the other 199 follow with the member already gone.
    if (i == 100) server.drive(1).unplug();
  }
  for (const auto& write : writes) EXPECT_TRUE(controller->await(write).good());
  wait_for(host::unit_state::degraded);
  EXPECT_TRUE(holds(0, 480, 7));
  EXPECT_THAT(controller->cli("show aio_config"), HasSubstr("U00 allowed:0, enabled:0"));
  EXPECT_THAT(controller->log(), Not(HasSubstr("D000 p0: reset")));
}

TEST_F(BypassTest, ARemovalDoesNotWaitForWritesThatItHoldsUpItself) {
  start_with(raid_level::raid1, {0, 1});
  write(0, 8);
  controller->cli("set max_drive_queue_depth 1");
  server.drive(0).delay(std::chrono::milliseconds(100));
  // These go the ordinary way, and the last has the stripe lock that the bypass then waits for.
  std::vector<host::pending_reply> writes;
  for (uint64_t block = 0; block <= 2048; block += 512) {
    // Five writes of 512 blocks pile up behind a slow drive that accepts one command at a time;
    // the last one covers blocks 2048 to 2559.
    writes.push_back(controller->begin(unit().write_command(block, host::buffer(512 * 512))));
  }
  host::sleep_for(std::chrono::milliseconds(10));
  // This single block overlaps the last large write, so it has to wait for that write's stripe
  // lock.
  writes.push_back(controller->begin(unit().write_command(2048, host::buffer(512))));
  const host::nanoseconds pulled_at = host::now();
  server.drive(1).unplug();
  ASSERT_TRUE(controller->wait_for_log("Succesfully removed"));
  EXPECT_LT(host::now() - pulled_at, std::chrono::seconds(4));
  for (const auto& write : writes) EXPECT_TRUE(controller->await(write).good());
}

TEST_F(BypassTest, CommandsThatWaitForADriveDoNotReachItOnceTheirUnitIsWithdrawn) {
  start_with(raid_level::raid0, {0});
  controller->cli("set max_drive_queue_depth 1");
  hold(0, host::ata_reads, 1000);
  const host::pending_reply stuck = begin_read(1000);
  // The depth of one keeps this read waiting in the controller while the held one occupies the
  // drive.
  const host::pending_reply queued = begin_read(2000);
  controller->new_log();
  controller->cli("test aio raid enable=0");
  // Nothing releases the held read here; it completes because withdrawing the bypass leads to a
  // reset, after which both reads are served the ordinary way.
  EXPECT_TRUE(controller->await(stuck).good());
  EXPECT_TRUE(controller->await(queued).good());
  const std::string log = controller->new_log();
  EXPECT_THAT(log, HasSubstr("D000 p0: reset on timeout or link fault"));
  EXPECT_THAT(log, HasSubstr("cnt=2.  Resubmitting via slow-path"));
}

// On a real server a thread may lose its processor for as long as it takes to exchange a disk.
struct hold_up {
  std::string thread;
  int steps;  // to the one that it is held up before
  std::function<void()> meanwhile;
  // The original service, which the replacement calls so that the counting still takes place.
  decltype(os_services::OS_atomic_increment) increment;
} hold_up;

// Steps are the interlocked increments, by which the stack counts what is under way.
uint64_t hold_up_at_increments(void* services, uint64_t, uint64_t, uint64_t) {
  auto& increment = static_cast<os_services*>(services)->OS_atomic_increment;
  hold_up.increment = std::exchange(increment, [](volatile uint32_t* word) {
    // The name is tested first, so other threads do not use up steps. With steps at 2, the first
    // increment passes and the second runs meanwhile before it counts; later ones go below zero
    // and just pass.
    if (host::the_scheduler().current().name == hold_up.thread && --hold_up.steps == 0) {
      hold_up.meanwhile();
    }
    return hold_up.increment(word);
  });
  return 0;
}

TEST_F(BypassTest, AReadThatIsHeldUpNeverReturnsTheBlocksOfAnExchangedDisk) {
  start();
  controller->call([](const ts_interface& entries) {
    entries.fill_os_service_table(hold_up_at_increments, 0, 0, 0);
  });
  int steps_met = 0;
  // Each round holds the reader up one increment later. A positive rest means that the read ended
  // before reaching the chosen step, so all its increments have been tried.
  for (int step = 1; hold_up.steps <= 0; step++) {
    SCOPED_TRACE(step);
    create({.members = {0}, .cached = false});
    write(8, 8);
    const host::buffer data(512);
    host::reply answer;
    // The whole struct is replaced, so the saved increment has to be carried over or the next call
    // would go through a null pointer.
    hold_up = {.thread = "reader",
               .steps = step,
               .meanwhile =
                   [&] {
                     steps_met++;
                     server.drive(0).replace();
                     host::sleep_for(30s);
                   },
               .increment = hold_up.increment};
    server.kernel().spawn("reader",
                          [&] { answer = controller->run(unit().read_command(8, data)); });
    server.kernel().join_spawned();
    // The read may fail, but if it succeeds it must return what was written before the exchange.
    EXPECT_TRUE(!answer.good() || data.bytes(512) == host::pattern(8, 1));
    EXPECT_TRUE(unit().remove().good());
  }
  // Guards against a loop that ends without having held the reader up at all.
  EXPECT_GE(steps_met, 2);
}

TEST_F(BypassTest, TheDirectPathFollowsItsControlRequestsAndTheUnitsItSharesDrivesWith) {
  start();
  create({.members = {0, 1}, .blocks = 4096, .cached = false});
  create({.members = {0, 1}, .blocks = 4096, .first_block = 4096, .cached = false}, 1);
  // Collects the character after each "enabled:", giving one flag per unit in the order printed; 8
  // is the length of that word with its colon.
  const auto enabled = [&] {
    const std::string text = controller->cli("show aio_config");
    std::string flags;
    for (size_t at = 0; (at = text.find("enabled:", at)) != text.npos;) flags += text[at += 8];
    return flags;
  };
  EXPECT_EQ(enabled(), "11");
  restart();
  EXPECT_EQ(enabled(), "11");

  controller->cli("test aio raid unit=1 enable=0");
  // Only unit 1 was named, yet unit 0 loses the direct path too, because both lie on the same
  // drives.
  EXPECT_EQ(enabled(), "00");
  controller->cli("test aio raid unit=1 enable=1");
  controller->cli("test aio raid enable=1");
  EXPECT_EQ(enabled(), "11");

  controller->cli("test aio raid enable=0");
  controller->cli("test aio raid enable=1");
  EXPECT_EQ(enabled(), "00") << "only a new evaluation gives the permission back";
  EXPECT_THAT(controller->cli("test aio raid unit=5 enable=1"),
              HasSubstr("U05 is not a valid unit"));
  EXPECT_THAT(controller->cli("test aio hba type=2 drive=0 enable=1"),
              HasSubstr("D000 is not a valid drive for enabling HBA AIO"));
}

TEST_F(BypassTest, ARotatingDriveGetsItsCommandsInTheOrderOfTheElevator) {
  // After 1000 and 5000, the reads that arrived as 3000, 2000, 500 go out in ascending order.
  EXPECT_THAT(order_at_depth_one(), ElementsAre(1000, 5000, 500, 2000, 3000));
}

class SolidStateBypassTest : public BypassTest {
 protected:
  // The same steps on a solid-state disk, so that the kind of drive is what makes the order
  // differ.
  SolidStateBypassTest() : BypassTest(server_with_disks(1, 16384, {.solid_state = true})) {}
};

TEST_F(SolidStateBypassTest, TheDriveGetsItsCommandsInTheOrderOfTheirArrival) {
  EXPECT_THAT(order_at_depth_one(), ElementsAre(1000, 5000, 3000, 2000, 500));
}

TEST_F(UnitTest, ADriveThatWasSpunDownServesReadsAgain) {
  start();
  create({.members = {0}});
  write(0, 8);
  EXPECT_THAT(controller->cli("test spin up 29"),
              HasSubstr("D029 is an invalid drive to spin down"));
  EXPECT_THAT(controller->cli("test spin down 0"), HasSubstr("Spinning down D000\nDone, status=0"));
  // No spin-up was requested in between, so the read itself must get the drive going again.
  EXPECT_TRUE(holds(0, 8));
  EXPECT_THAT(controller->cli("test spin down_internal"),
              HasSubstr("All internal drives spun down"));
  EXPECT_THAT(controller->cli("test spin up 1"), HasSubstr("Done, status=0"));
}

}  // namespace
