// The performance statistics that a management application reads.
#include <gmock/gmock.h>

#include "tests/support/sense.h"
#include "tests/system/fixtures/config_fixture.h"

using namespace host;
using testing::Each;

namespace {

// Counters are fetched from the controller as one long record and picked out by their offsets,
// after reads whose numbers can be worked out by hand. Counting has to be started first: a fetch
// before the start or after the stop is refused. The flags of a fetch choose the record's format
// and whether the counters go back to zero. The last test adds up such clearing fetches while
// several threads read, to show that none of their reads is lost or counted twice.
constexpr size_t record_length = 22248;
constexpr uint8_t format_110 = 0x0C, and_clear = 0x01;

// Offsets in format 110.
constexpr size_t command_count_at = 16, volume_at = 104, drive_at = 20584;
// These are the counters of unit 0. A unit's part is 320 bytes long, so the 20480 bytes between
// volume_at and drive_at hold 64 of them.
constexpr size_t reads_at = volume_at + 4, sectors_read_at = volume_at + 24,
                 unaligned_reads_at = volume_at + 32, random_reads_at = volume_at + 40,
                 read_sizes_at = volume_at + 96, read_zones_at = volume_at + 192;

class PerformanceTest : public ConfigTest {
 protected:
  explicit PerformanceTest(const server_options& options = server_with_disks(2))
      : ConfigTest(options) {
    UnitTest::start();
  }

  // The bytes 0x56, 0xE8 are record_length, 22248, and must change with it. The command has no
  // buffer yet; the tests that expect a refusal send it as it is.
  static command read_statistics(uint8_t flags) {
    return {.cdb = {0x26, 0, 0, 0, flags, 0, BMIC_PMS_READ, 0x56, 0xE8, 0}};
  }
  bytes statistics(uint8_t flags = format_110) {
    command read = read_statistics(flags);
    const buffer data(record_length);
    read.data = data;
    const reply answer = controller->run(read);
    EXPECT_TRUE(answer.good()) << answer.text();
    return data.bytes(record_length);
  }
  static uint32_t word(const bytes& data, size_t offset) {
    return static_cast<uint32_t>(number_in(data, offset, 4));
  }
  // The sum of a histogram tells how many reads were sorted into it, whichever classes they fell
  // into.
  static uint32_t sum_of(const bytes& data, size_t offset, size_t count) {
    uint32_t sum = 0;
    for (size_t i = 0; i < count; i++) sum += word(data, offset + 4 * i);
    return sum;
  }
};

TEST_F(PerformanceTest, TellsWhatTheHostReads) {
  create({.members = {0, 1}});
  const reply too_early = controller->run(read_statistics(format_110));
  EXPECT_EQ(too_early.command_status, command_invalid);
  EXPECT_EQ(too_early.sense, sense(3, 0x44));

  EXPECT_TRUE(order(BMIC_PMS_START).good());
  // A second start while counting is on is refused with the same sense data as a fetch that comes
  // too early.
  EXPECT_EQ(order(BMIC_PMS_START).sense, sense(3, 0x44));
  // The expected numbers follow from these four reads. They have 8 + 8 + 8 + 1 = 25 sectors. Only
  // block 124 is no multiple of 8, so one read is unaligned. The second read continues the first,
  // while those at 124 and 5000 jump, which makes two random ones.
  for (const auto& [block, count] : {std::pair{0, 8}, {8, 8}, {124, 8}, {5000, 1}}) {
    const buffer data(static_cast<size_t>(count) * 512);
    EXPECT_TRUE(controller->run(unit().read_command(block, data)).good());
  }
  const bytes found = statistics();
  EXPECT_EQ(word(found, 4), 110u);
  EXPECT_EQ(word(found, reads_at), 4u);
  EXPECT_EQ(word(found, sectors_read_at), 25u);
  EXPECT_EQ(word(found, unaligned_reads_at), 1u);
  EXPECT_EQ(word(found, random_reads_at), 2u);
  // The size classes double from one block on: the read of 1 block is in class 0 and the three
  // reads of 8 blocks are in class 3.
  EXPECT_EQ(word(found, read_sizes_at), 1u);
  EXPECT_EQ(word(found, read_sizes_at + 4 * 3), 3u);
  EXPECT_EQ(sum_of(found, read_zones_at, 16), 4u);
  EXPECT_THAT(part_of(found, volume_at + 320, 320), Each(0xFF)) << "there is no such unit";

  // Other formats have the same numbers elsewhere.
  EXPECT_EQ(word(statistics(0x04), 4), 109u);
  EXPECT_EQ(word(statistics(0), 88 + 4), 4u);

  // The fetch that clears still returns the old counts; only the next one finds zero.
  EXPECT_EQ(word(statistics(format_110 | and_clear), reads_at), 4u);
  EXPECT_EQ(word(statistics(), reads_at), 0u);
  EXPECT_TRUE(order(BMIC_PMS_STOP).good());
  EXPECT_EQ(controller->run(read_statistics(0)).sense, sense(3, 0x44));
}

TEST_F(PerformanceTest, AnIdleControllerIsNotBusy) {
  constexpr size_t interval_at = 0, active_at = 24;
  create({.members = {0, 1}});
  EXPECT_TRUE(order(BMIC_PMS_START).good());
  write(0, 8);
  sleep_for(std::chrono::seconds(20));
  const bytes found = statistics();
  // The interval is in tenths of a second: 20 seconds give 200, and the margin of 10 is one
  // second.
  EXPECT_NEAR(word(found, interval_at), 200, 10);
  EXPECT_LE(word(found, active_at), 5u) << "thousandths";
  // Either drive may have taken the small write, so their counters, 52 bytes apart, are added.
  EXPECT_GT(word(found, drive_at + 4) + word(found, drive_at + 52 + 4), 0u);
}

// Several hosts read, and the management processor, too. Another host takes the statistics away,
// again and again.
class WallClockPerformanceTest : public PerformanceTest {
 protected:
  WallClockPerformanceTest() : PerformanceTest(busy_server()) {}
  // It must be static, because it is called for the base class's argument, before the object
  // exists.
  static server_options busy_server() {
    server_options options = server_with_disks(2, 16384, {}, server_on_wall_clock());
    options.management_processor = true;
    return options;
  }
};

TEST_F(WallClockPerformanceTest, NoReadIsLostOrCountedTwice) {
  constexpr uint32_t threads = 4, reads_each = 500, blocks = 8;
  create({.members = {0, 1}});
  EXPECT_TRUE(order(BMIC_PMS_START).good());
  // Only the test's own thread changes these sums, so they need no atomics. The readers and the
  // management processor share running, which does.
  uint32_t reads = 0, sectors = 0, sizes = 0;
  const auto take_statistics = [&] {
    const bytes found = statistics(format_110 | and_clear);
    reads += word(found, reads_at);
    sectors += word(found, sectors_read_at);
    sizes += sum_of(found, read_sizes_at, 12);
  };
  std::atomic<uint32_t> running = threads;
  for (uint32_t thread = 0; thread < threads; thread++) {
    server.kernel().spawn("host " + std::to_string(thread), [&, thread] {
      const buffer data(blocks * 512);
      for (uint32_t i = 0; i < reads_each; i++) {
        // The starting blocks stay below 16000, and the threads begin 4001 blocks apart.
        const reply answer =
            controller->run(unit().read_command((i * 37 + thread * 4001) % 16000, data));
        EXPECT_TRUE(answer.good()) << answer.text();
      }
      // A failed EXPECT doesn't leave the loop, so this is reached even then. Otherwise the loops
      // that wait for zero would not end.
      running--;
    });
  }
  // The start ends by itself, and sets the usual interval again.
  EXPECT_TRUE(controller->wait_for_log("init_cache_controller() w/ rac = 1"));
  const command poll_all_the_time = {.cdb = {0x26, 0, 0, 0, 0, 1, BMIC_KIVO_INIT, 0, 0}};
  EXPECT_TRUE(controller->run(poll_all_the_time).good());
  // These reads go through the management processor and must not appear in the totals below, which
  // allow for the host threads alone.
  server.kernel().spawn("management processor", [&] {
    while (running) {
      const std::optional<reply> answer =
          server.processor()->run(unit().read_command(0, buffer(4096)));
      EXPECT_TRUE(answer && answer->good());
    }
  });
  while (running) take_statistics();
  // Reads may have ended after the last fetch in the loop. Once the threads are joined nothing
  // more is added, and one more fetch collects the rest: 2000 reads and 16000 sectors in all.
  server.kernel().join_spawned();
  take_statistics();
  EXPECT_EQ(reads, threads * reads_each);
  EXPECT_EQ(sectors, threads * reads_each * blocks);
  EXPECT_EQ(sizes, threads * reads_each);
}

}  // namespace
