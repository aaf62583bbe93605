// All units share the stack's memory and requests. However the host fills its queue, and whatever
// becomes of the disks meanwhile, its commands go on.
#include "src/base/management_codes.h"
#include "tests/system/fixtures/unit_fixture.h"

using namespace host;
using namespace std::chrono_literals;

namespace {

constexpr unsigned full_queue = 1020;  // commands of the host

class SharedPoolsTest : public UnitTest {
 protected:
  explicit SharedPoolsTest(const server_options& options = server_with_disks(6))
      : UnitTest(options) {
    start();
  }

  void begin(const command& command) { open_.push_back(controller->begin(command)); }
  // How many of them have ended well by then.
  size_t good_within(nanoseconds time) {
    sleep_for(time);
    EXPECT_EQ(controller->commands_in_flight(), 0u);
    if (controller->commands_in_flight()) controller->cut_power();
    return std::ranges::count_if(
        open_, [&](const pending_reply& each) { return controller->await(each).good(); });
  }

  // Of small reads, one after the other.
  nanoseconds slowest_read(uint8_t number, nanoseconds time) {
    nanoseconds slowest{};
    const buffer data(4096);
    for (const nanoseconds end = now() + time; now() < end; sleep_for(5ms)) {
      const nanoseconds begun = now();
      EXPECT_TRUE(controller->run(unit(number).read_command(begun / 1ms % 1000, data)).good());
      slowest = std::max(slowest, now() - begun);
    }
    return slowest;
  }

 private:
  std::vector<pending_reply> open_;
};

// The writes have all memory, and wait for the task that fails the pulled disk. That task first
// takes in the new one.
TEST_F(SharedPoolsTest, ADiskIsPulledUnderLargeWritesSecondsAfterAnotherWasReplaced) {
  create({.level = raid_level::raid1, .members = {0, 1}, .blocks = 2048});
  unit_layout layout{
      .level = raid_level::raid5, .members = {2, 3, 4, 5}, .strip = 512, .blocks = 3072};
  for (uint8_t n = 1; n < most_units; n++, layout.first_block += 1024) create(layout, n);
  sleep_for(10s);
  server.drive(0).replace();
  sleep_for(5s);
  server.drive(2).unplug();
  const buffer data(pattern(0, layout.blocks));
  for (unsigned i = 0; i < 12; i++) {
    for (uint8_t n = 1; n < most_units; n++) begin(unit(n).write_command(0, data));
  }
  EXPECT_EQ(good_within(1min), 12u * (most_units - 1));
  wait_for(unit_state::ok);
}

command verify(uint8_t unit, uint8_t options, uint16_t block, uint16_t count,
               std::optional<buffer> data = {}) {
  const auto high = [](uint16_t value) { return static_cast<uint8_t>(value >> 8); };
  const auto low = [](uint16_t value) { return static_cast<uint8_t>(value); };
  return {.lun = unit_lun(unit),
          .cdb = {0x2F, options, 0, 0, high(block), low(block), 0, high(count), low(count), 0},
          .data = data};
}

TEST_F(SharedPoolsTest, AQueueFullOfVerifiesOfAnySizeIsServed) {
  constexpr uint8_t each_block = 2, one_block_with_all = 6;  // BYTCHK
  for (uint8_t n = 0; n < 3; n++) {
    create({.members = {n}, .blocks = 16384, .cached = n == 2}, n);
    ASSERT_TRUE(unit(n).write(0, pattern(0, 64)).good());
    server.drive(n).delay(20ms);
  }
  const buffer same(pattern(0, 64)), zeros(512), other(pattern(1, 64));
  for (unsigned i = 0; i < full_queue; i++) {
    const auto n = static_cast<uint8_t>(i % 3);
    switch (i % 5) {
      case 0:
        begin(verify(n, 0, 0, 7680));
        break;
      case 1:
        begin(verify(n, each_block, 0, 64, same));
        break;
      case 2:
        begin(verify(n, one_block_with_all, 8192, 8, zeros));
        break;
      default:
        begin(verify(n, 0, i, 1));
    }
  }
  EXPECT_EQ(good_within(10min), full_queue);
  EXPECT_EQ(controller->run(verify(0, each_block, 0, 64, other)).sense_key(), 0xE);
  EXPECT_EQ(controller->run(verify(0, one_block_with_all, 0, 8, zeros)).sense_key(), 0xE);
}

TEST_F(SharedPoolsTest, AllUnitsAreFlushedWhileWritesFillTheQueue) {
  unit_layout layout{.level = raid_level::raid5, .members = {0, 1, 2, 3}, .blocks = 3072};
  for (uint8_t n = 0; n < 5; n++, layout.first_block += 1024) create(layout, n);
  controller->cli("set drive_cfg_flags 1");  // then each member is flushed, too
  const buffer data(pattern(0, 3072));
  for (unsigned i = 0; i < full_queue; i++) {
    if (i % 100 == 99) {
      begin(management_command(BMIC_FLUSH_CACHE, 0, buffer(4), true));
    } else {
      begin(unit(i % 5).write_command(0, data));
    }
  }
  EXPECT_EQ(good_within(10min), full_queue);
}

// Each of them would take nearly all memory, or all requests.
TEST_F(SharedPoolsTest, HugeCommandsForADiskThatHangsLeaveTheOthersTheirShare) {
  constexpr uint64_t blocks = 16384;
  create({.level = raid_level::raid5, .members = {0, 1, 2}, .strip = 8, .blocks = blocks});
  create({.level = raid_level::raid5,
          .members = {0, 1, 2},
          .strip = 512,
          .blocks = blocks,
          .first_block = blocks / 2},
         1);
  create({.members = {3}, .blocks = 2048}, 2);
  const buffer data(pattern(0, blocks));
  server.drive(0).hang();
  for (const uint8_t n : {0, 1, 0, 1}) begin(unit(n).write_command(0, data));
  EXPECT_LT(slowest_read(2, 10s), 300ms);
  EXPECT_EQ(good_within(5min), 4u);
  for (const uint8_t n : {0, 1}) {
    std::vector<uint8_t> found(blocks * 512);
    EXPECT_TRUE(unit(n).read(0, found).good());
    EXPECT_TRUE(found == pattern(0, blocks));
  }
}

// Each is read in more pieces than one part may have, and together they want more than there are.
TEST_F(SharedPoolsTest, VerifiesOfVeryManyStripsLeaveTheOthersTheirShare) {
  constexpr uint16_t blocks = 7680;
  constexpr uint8_t each_block = 2;  // BYTCHK
  create({.level = raid_level::raid5, .members = {0, 1, 2}, .strip = 8, .blocks = blocks});
  create({.members = {3}}, 1);
  const std::vector<uint8_t> data = pattern(0, blocks);
  ASSERT_TRUE(unit().write(0, data).good());
  const auto compare = [&](const std::vector<uint8_t>& expected) {
    return controller->run(verify(0, each_block, 0, blocks, buffer(expected))).sense_key();
  };
  std::vector<uint8_t> last_byte_wrong = data;
  last_byte_wrong.back() ^= 1;
  EXPECT_EQ(compare(data), 0);
  EXPECT_EQ(compare(last_byte_wrong), 0xE);

  server.drive(0).hang();
  for (unsigned i = 0; i < 20; i++) begin(verify(0, 0, 0, blocks));
  const nanoseconds begun = now();
  EXPECT_TRUE(controller->run(unit(1).synchronize_command()).good());
  EXPECT_LT(now() - begun, 1s);
  EXPECT_LT(slowest_read(1, 10s), 300ms);

  // What was computed on the way is told when all has been read.
  wait_for(unit_state::degraded);
  EXPECT_EQ(compare(data), 1);
  EXPECT_EQ(compare(last_byte_wrong), 0xE);
}

// Beside its pieces, each has a buffer for what it reads, and for what it compares that with.
TEST_F(SharedPoolsTest, VerifiesOfTwoArraysThatHangLeaveTheThirdItsShare) {
  constexpr uint16_t blocks = 7680;
  constexpr uint8_t each_block = 2;  // BYTCHK
  create({.level = raid_level::raid5, .members = {0, 1, 2}, .strip = 8, .blocks = blocks});
  create({.level = raid_level::raid0, .members = {3, 4}, .strip = 8, .blocks = blocks}, 1);
  create({.members = {5}, .blocks = blocks}, 2);
  const buffer data(pattern(0, blocks));
  for (const uint8_t n : {0, 1})
    ASSERT_TRUE(controller->run(unit(n).write_command(0, data)).good());
  size_t begun_verifies = 0;
  for (const uint8_t options : {uint8_t{0}, each_block}) {
    server.drive(0).hang();
    server.drive(3).hang();
    for (const uint8_t n : {0, 1}) {
      for (unsigned i = 0; i < 20; i++) begin(verify(n, options, 0, blocks, data));
      begun_verifies += 20;
    }
    const nanoseconds begun = now();
    EXPECT_TRUE(controller->run(verify(2, 0, 0, blocks)).good());
    EXPECT_LT(now() - begun, 1s);
    server.drive(0).wake();
    server.drive(3).wake();
    EXPECT_EQ(good_within(10s), begun_verifies);
  }
}

class ManyUnitsTest : public SharedPoolsTest {
 protected:
  ManyUnitsTest() : SharedPoolsTest(server_with_disks(4, 65536)) {}
};

// Together they want more memory than there is.
TEST_F(ManyUnitsTest, CommandsForADiskThatHangsLeaveTheOthersTheirShare) {
  constexpr uint16_t blocks = 7680;
  constexpr uint8_t healthy = most_units - 1;
  unit_layout layout{.level = raid_level::raid5, .members = {0, 1, 2}, .blocks = blocks};
  for (uint8_t n = 0; n < healthy; n++, layout.first_block += blocks / 2) create(layout, n);
  create({.members = {3}, .blocks = blocks}, healthy);
  server.drive(0).hang();
  for (unsigned i = 0; i < 300; i++) {
    begin(verify(i % healthy, 0, 0, i % 3 ? blocks : 1 + i));
    begin(unit(i % healthy).read_command(i * 8, buffer(64 * 512)));
  }
  for (unsigned i = 0; i < 10; i++) {
    const nanoseconds begun = now();
    EXPECT_TRUE(controller->run(verify(healthy, 0, 0, blocks)).good());
    EXPECT_LT(now() - begun, 1s);
  }
  controller->cut_power();
}

// Two members can't be read, so each read is tried again.
TEST_F(SharedPoolsTest, CommandsThatAreTriedAgainLeaveTheOthersTheirShare) {
  constexpr uint64_t blocks = 32768;
  create({.level = raid_level::raid5, .members = {0, 1, 2, 3}, .blocks = blocks});
  create({.members = {4}}, 1);
  ASSERT_TRUE(unit().write(0, pattern(0, blocks)).good());
  for (uint64_t at = 0; at < 8192; at += 16) {
    server.drive(0).make_unreadable(block{at});
    server.drive(1).make_unreadable(block{at + 8});
  }
  for (uint64_t at = 0; at < blocks; at += 2048) {
    begin(unit().read_command(at, buffer(2048 * 512)));
  }
  EXPECT_LT(slowest_read(1, 20s), 300ms);
  controller->cut_power();
}

// A request that served a unit before serves a tool now.
TEST_F(SharedPoolsTest, AToolReadsDisksOfNoUnitBesideTheHostsLoad) {
  create({.level = raid_level::raid1, .members = {0, 1}});
  slowest_read(0, 3s);
  for (unsigned n = 0; n < 4; n++) {
    for (int times = 0; times < 10; times++) {
      const command read = {
          .lun = drive_lun(n), .cdb = {0x28, 0, 0, 0, 0, 6, 0, 0, 1, 0}, .data = buffer(512)};
      EXPECT_TRUE(controller->run(read).good()) << "disk " << n;
    }
  }
}

class LargeWritesTest : public SharedPoolsTest {
 protected:
  LargeWritesTest()
      : SharedPoolsTest(server_with_disks(4, 128 * 2048, {.takes_real_time = true})) {}
};

TEST_F(LargeWritesTest, EveryUnitHasItsTurn) {
  constexpr size_t mib = 1 << 20;
  constexpr uint8_t units = 4;
  for (uint8_t n = 0; n < units; n++) {
    create({.level = raid_level::raid5,
            .members = {0, 1, 2, 3},
            .blocks = 3 * 65536,
            .first_block = n * 65536u},
           n);
  }
  bool ends = false;
  nanoseconds slowest{};
  const auto write = [&](uint8_t n, size_t size) {
    for (const buffer data(size); !ends;) {
      const nanoseconds begun = now();
      controller->run(unit(n).write_command(0, data));
      if (n == units - 1) slowest = std::max(slowest, now() - begun);
    }
  };
  for (unsigned i = 0; i < 12; i++) {
    server.kernel().spawn("host", [&, i] { write(i % (units - 1), 16 * mib); });
  }
  server.kernel().spawn("host", [&] { write(units - 1, 512); });
  sleep_for(20s);
  ends = true;
  server.kernel().join_spawned();
  EXPECT_LT(slowest, 4s);
}

}  // namespace
