// Reads and writes of a unit behind the read cache.
#include <deque>
#include <random>

#include "src/resource/request_status.h"
#include "tests/system/fixtures/cache_fixture.h"

using namespace host;
using namespace std::chrono_literals;
using testing::HasSubstr;

namespace {

class ReadCacheTest : public CacheTest {
 protected:
  using CacheTest::CacheTest;

  struct started_read {
    uint64_t block;
    buffer data;
    pending_reply reply;
  };
  started_read begin_read(uint64_t block, uint32_t count) {
    const buffer data(count * unit_block_size);
    return {block, data, controller->begin(unit().read_command(block, data))};
  }
  bytes finish(const started_read& read) {
    EXPECT_TRUE(controller->await(read.reply).good()) << log_tail();
    return read.data.bytes(read.data.size());
  }
  void expect_pattern(const started_read& read, uint64_t number = 1) {
    const bytes expected = pattern(read.block, read.data.size() / unit_block_size, number);
    EXPECT_TRUE(finish(read) == expected) << "at " << read.block;
  }

  void hold_next_read() {
    for (const unsigned drive : {0, 1}) {
      server.drive(drive).add_rule({.opcodes = ata_reads, .action = rule_action::hold});
    }
  }
  void release_drives() {
    for (const unsigned drive : {0, 1}) server.drive(drive).clear_rules();
  }

  void mix_streams_and_writes(unsigned steps);
};

TEST_F(ReadCacheTest, TheSeventhReadOfAStreamIsKeptUntilItIsOverwritten) {
  start_with_cache();
  lead_stream_up_to(384);
  EXPECT_FALSE(hits(384, 64));
  EXPECT_TRUE(hits(384, 64));
  EXPECT_TRUE(hits(413, 7));
  EXPECT_FALSE(hits(0, 64));

  write(384, 64, 2);
  for (const unsigned drive : {0, 1}) {
    EXPECT_TRUE(server.drive(drive).dump(block{384}, 64) == pattern(384, 64, 2)) << drive;
  }
  hits(384, 64, 2);
  expect_cache_at_rest();
}

decltype(os_services::OS_map_command_buffer) map_command_buffer;
int refused_mappings;  // of data, from now on

TEST_F(ReadCacheTest, AReadIsAnsweredBusyWhileTheHostCantMapItsBuffer) {
  start_with_cache();
  lead_stream_up_to(384);
  EXPECT_FALSE(hits(384, 64));
  controller->call([](const ts_interface& entries) {
    const auto refuse_some = [](void* table, uint64_t, uint64_t, uint64_t) -> uint64_t {
      auto& service = static_cast<os_services*>(table)->OS_map_command_buffer;
      map_command_buffer = service;
      service = [](uint64_t tag, uint32_t kind, uint32_t zero) -> void* {
        if (kind == command_data_buffer && refused_mappings > 0 && refused_mappings--)
          return nullptr;
        return map_command_buffer(tag, kind, zero);
      };
      return 0;
    };
    entries.fill_os_service_table(refuse_some, 0, 0, 0);
  });
  for (const uint32_t count : {8u, 60u}) {  // in one line of the cache, and in several
    refused_mappings = 1;
    const reply answer = controller->await(begin_read(384, count).reply);
    EXPECT_EQ(answer.scsi_status, scsi_busy) << answer.text();
    expect_pattern(begin_read(384, count));
  }
  EXPECT_TRUE(hits(384, 64));
  expect_cache_at_rest();
}

// The fill lies on two disks: the write lands on the one that has already been read. The longer
// write goes past the cache.
TEST_F(ReadCacheTest, AWriteDuringAFillIsNotUndoneByIt) {
  start_with_cache({.level = raid_level::raid0, .members = {0, 1}}, 8192);
  for (const auto& [first, written] : {std::pair<uint64_t, uint32_t>{480, 32}, {4576, 2112}}) {
    lead_stream_up_to(first);
    server.drive(0).add_rule({.opcodes = ata_reads, .action = rule_action::hold});
    const started_read fill = begin_read(first, 64);
    sleep_for(10ms);
    const started_read parked = begin_read(first, 32);
    const uint64_t start = first + 32 - written;
    EXPECT_TRUE(
        controller->run(unit().write_command(start, buffer(pattern(start, written, 2)))).good());
    EXPECT_EQ(server.drive(0).held(), 1u);
    release_drives();

    expect_pattern(fill, 1);
    expect_pattern(parked, 2);
    hits(first, 32, 2);
    expect_cache_at_rest();
  }
}

// More than a line's count of waiters can hold.
TEST_F(ReadCacheTest, EveryReadThatWaitsForAFillIsWoken) {
  start_with_cache();
  lead_stream_up_to(384);
  hold_next_read();
  std::vector<started_read> reads;
  for (int i = 0; i < 1 + 256; i++) reads.push_back(begin_read(384 + i % 32, 1));
  sleep_for(100ms);
  release_drives();
  for (const started_read& read : reads) expect_pattern(read);
  EXPECT_EQ(shown("ready_queued_total"), 256u);
}

TEST_F(ReadCacheTest, AReadThatSharesALineWithItsPredecessorWaitsForThatLineOnly) {
  start_with_cache();
  lead_stream_up_to(384);
  hold_next_read();
  const uint64_t before = drive_reads();
  const started_read first = begin_read(384, 72);
  sleep_for(1ms);
  EXPECT_EQ(drive_reads(), before + 1);
  const started_read second = begin_read(456, 72);
  sleep_for(1ms);
  EXPECT_EQ(drive_reads(), before + 2);
  release_drives();
  expect_pattern(first);
  expect_pattern(second);
  expect_cache_at_rest();
}

TEST_F(ReadCacheTest, AReaderWhoOutrunsTheDrivesIsReadAheadOf) {
  start_with_cache();
  lead_stream_up_to(384);
  hold_next_read();
  const started_read reads[] = {begin_read(384, 8), begin_read(392, 8), begin_read(400, 8)};
  sleep_for(10ms);
  release_drives();
  for (const started_read& read : reads) expect_pattern(read);
  expect_cache_at_rest();
  EXPECT_TRUE(hits(448, 64)) << "up to the end of the strip";
  EXPECT_TRUE(hits(512, 512)) << "the next group of 16 lines";
  EXPECT_FALSE(hits(1024, 64));
  EXPECT_EQ(shown("deep_read_ahead_total"), 1u);
}

// While PARSE waits for the cache to come to rest, the third read wakes from the first fill, waits
// for the second, and starts a read-ahead that only PARSE can dispatch.
TEST_F(ReadCacheTest, TheCacheComesToRestThoughAReadAheadStartsMeanwhile) {
  start_with_cache({.level = raid_level::raid0, .members = {0, 1}});
  lead_stream_up_to(480);
  server.drive(1).delay(1s);
  server.drive(0).delay(2s);
  const started_read reads[] = {begin_read(480, 32), begin_read(512, 32), begin_read(500, 20)};
  sleep_for(10ms);
  for (const unsigned drive : {0, 1}) server.drive(drive).delay(0s);
  create({.members = {2}}, 1);
  for (const started_read& read : reads) expect_pattern(read);
  EXPECT_EQ(shown("deep_read_ahead_total"), 1u);
  expect_cache_at_rest();
}

TEST_F(ReadCacheTest, ABadBlockBesideTheHostsDoesNotFailItsRead) {
  start_with_cache({.level = raid_level::raid0, .members = {0}});
  lead_stream_up_to(384);
  server.drive(0).make_unreadable(block{410});
  EXPECT_FALSE(hits(384, 8));
  EXPECT_EQ(shown("read_ahead_fatal_error_count"), 1u);
  EXPECT_FALSE(hits(392, 8)) << "the failed fill has left nothing valid";
  EXPECT_FALSE(controller->run(unit().read_command(408, buffer(8 * unit_block_size))).good());
  expect_cache_at_rest();
}

TEST_F(ReadCacheTest, NothingIsFilledBeyondTheEndOfAUnit) {
  start_with_cache({.level = raid_level::raid0, .members = {0}, .blocks = 400}, 400);
  ASSERT_EQ(unit().layout()->blocks, 400u);
  lead_stream_up_to(384);
  EXPECT_FALSE(hits(384, 16));
  EXPECT_FALSE(hits(384, 16));
  expect_cache_at_rest();
}

TEST_F(ReadCacheTest, AHostListOfAnyLengthIsServed) {
  start_with_cache();
  lead_stream_up_to(384);
  for (uint64_t block = 384; block < 1024; block += 64) hits(block, 64);
  for (const uint32_t pieces : {2u, 200u, 520u}) {
    const buffer data(pieces * unit_block_size);
    std::vector<scatter_gather_element> list;
    for (uint32_t i = 0; i < pieces; i++) {
      list.push_back({data.bus_address(i * unit_block_size), unit_block_size, 0});
    }
    const auto raw = std::as_bytes(std::span(list));
    const buffer segment(raw.size());
    std::ranges::copy(raw, reinterpret_cast<std::byte*>(segment.data()));
    command read = unit().read_command(400, data);
    read.elements = {{segment.bus_address(), static_cast<uint32_t>(raw.size()), sg_chain}};
    read.sg_total = pieces + 1;

    const uint64_t before = drive_reads();
    EXPECT_TRUE(controller->run(read).good()) << pieces;
    EXPECT_TRUE(data.bytes(data.size()) == pattern(400, pieces)) << pieces;
    EXPECT_EQ(drive_reads() == before, pieces <= 512) << pieces;
  }
}

// A disk drops out, the other one goes on alone, and dies. The first comes back with its old data.
TEST_F(ReadCacheTest, AnAcceptedUnitIsReadFromItsDisks) {
  start_with_cache();
  server.drive(0).unplug();
  wait_for(unit_state::degraded);
  write(0, 4096, 2);
  lead_stream_up_to(384, 2);
  hits(384, 64, 2);
  EXPECT_TRUE(hits(384, 64, 2));
  server.drive(1).unplug();
  wait_for(unit_state::failed);
  server.drive(0).plug();
  sleep_for(30s);
  ASSERT_TRUE(unit().accept_media().good());
  EXPECT_FALSE(hits(384, 64));
}

TEST_F(ReadCacheTest, ANewUnitGetsNothingOfTheOneThatHadItsNumber) {
  start_with_cache();
  create({.level = raid_level::raid0, .members = {2}}, 1);
  const auto read_stream = [this] {
    for (uint64_t block = 0; block <= 384; block += 64) {
      bytes data(64 * unit_block_size);
      ASSERT_TRUE(unit(1).read(block, data).good());
      EXPECT_TRUE(data ==
                  server.drive(2).dump(host::block{unit(1).layout()->first_block + block}, 64))
          << block;
    }
  };
  write(0, 1024, 5, 1);
  read_stream();
  ASSERT_TRUE(unit(1).remove().good());
  create({.level = raid_level::raid0, .members = {2}, .first_block = 512}, 1);
  read_stream();
}

class LargeUnitsTest : public ReadCacheTest {
 protected:
  LargeUnitsTest() : ReadCacheTest(server_with_disks(3, 40960)) {}
};

TEST_F(LargeUnitsTest, LinesOfTwoUnitsInOneSetAreKeptApart) {
  constexpr uint64_t distance = 32768;  // between blocks of units 0 and 1 whose lines share a set
  start();
  for (const uint8_t number : {0, 1}) create({.members = {number}}, number);
  write(distance, 1024);
  write(0, 1024, 5, 1);
  restart();
  controller->run(management_command(BMIC_BKGND_DISABLE, 0));
  lead_stream_up_to(distance + 384);
  lead_stream_up_to(384, 5, 1);
  EXPECT_FALSE(hits(distance + 384, 64));
  EXPECT_FALSE(hits(384, 64, 5, 1));
  EXPECT_TRUE(hits(distance + 384, 64));
  EXPECT_TRUE(hits(384, 64, 5, 1));

  write(distance + 384, 64, 2);
  EXPECT_TRUE(hits(384, 64, 5, 1));
  hits(distance + 384, 64, 2);
  write(384, 64, 6, 1);
  hits(384, 64, 6, 1);
  hits(distance + 384, 64, 2);
  expect_cache_at_rest();
}

// Commands of up to 66 lines, eight at a time. A read may give any block as it was at some time
// while the read ran: every version from the last write that had ended before it began.
void ReadCacheTest::mix_streams_and_writes(unsigned steps) {
  constexpr uint32_t span = 4096;
  struct operation {
    uint32_t block, count;
    uint64_t version;  // 0: a read
    buffer data;
    std::vector<uint64_t> before;
    pending_reply reply;
  };
  std::vector<uint64_t> settled(span, 1), latest(span, 1);
  std::deque<operation> running;
  const auto finish_oldest = [&] {
    const operation& done = running.front();
    ASSERT_TRUE(controller->await(done.reply).good()) << log_tail();
    for (uint32_t i = 0; i < done.count; i++) {
      const uint32_t block = done.block + i;
      if (done.version) settled[block] = done.version;
      bool matches = done.version != 0;
      for (uint64_t version = done.before[i]; !matches && version <= latest[block]; version++) {
        matches = std::ranges::equal(pattern(block, 1, version),
                                     std::span(done.data.data() + i * 512, 512));
      }
      ASSERT_TRUE(matches) << "block " << block << " should be version " << done.before[i];
    }
    running.pop_front();
  };

  std::mt19937 random(simulated().seed);
  uint32_t streams[] = {0, span / 2};
  uint64_t version = 1;
  for (unsigned step = 0; step < steps && !HasFatalFailure(); step++) {
    uint32_t& stream = streams[random() % 2];
    const bool writes = random() % 24 == 0, huge = random() % 60 == 0;
    const uint32_t count = huge ? 2080 + random() % 2 * 32 : 1 + random() % (step % 4 ? 16 : 200);
    const bool follows = !writes && !huge && random() % 8 != 0;
    const uint32_t wanted = follows ? stream : (stream + span - 128 + random() % 256) % span;
    const uint32_t block = huge ? random() % 32 * 32 : wanted + count <= span ? wanted : 0;
    if (follows) stream = block + count;

    // Two writes of the same block may land in either order.
    while (!running.empty() && !HasFatalFailure() &&
           (running.size() >= 8 ||
            (writes && !std::equal(&settled[block], &settled[block] + count, &latest[block])))) {
      finish_oldest();
    }
    if (writes) std::fill_n(&latest[block], count, ++version);
    const buffer data = writes ? buffer(pattern(block, count, version)) : buffer(count * 512);
    running.push_back({block,
                       count,
                       writes ? version : 0,
                       data,
                       {&settled[block], &settled[block] + count},
                       controller->begin(writes ? unit().write_command(block, data)
                                                : unit().read_command(block, data))});
  }
  while (!running.empty() && !HasFatalFailure()) finish_oldest();
  expect_cache_at_rest();
}

TEST_F(ReadCacheTest, StreamsAndWritesAlwaysAgreeWithAShadowCopy) {
  start_with_cache({.level = raid_level::raid5, .members = {0, 1, 2}});
  mix_streams_and_writes(1500);
  EXPECT_GT(shown("ready_queued_total"), 0u) << "no read has met a fill";
  server.drive(1).unplug();
  wait_for(unit_state::degraded);
  write(0, 4096);
  mix_streams_and_writes(300);
}

TEST_F(ReadCacheTest, AFullCacheGivesUpTheLinesThatWereFilledFirst) {
  start_with_cache({.level = raid_level::raid1, .members = {0, 1}}, 8192);
  ASSERT_TRUE(set_cache({}).good());
  restart_with_stored_size(read_memory_at, 2);
  ASSERT_EQ(shown("num_read_cache_lines"), 128u);
  for (uint64_t block = 0; block < 8192; block += 256) hits(block, 256);
  EXPECT_TRUE(hits(8192 - 2048, 2048));
  EXPECT_TRUE(hits(8192 - 3968, 64));
  EXPECT_FALSE(hits(2048, 64));
  mix_streams_and_writes(1000);
}

class WallClockReadCacheTest : public ReadCacheTest {
 protected:
  WallClockReadCacheTest()
      : ReadCacheTest(server_with_disks(3, 16384, {}, server_on_wall_clock())) {}
};

TEST_F(WallClockReadCacheTest, StreamsAndWritesAlwaysAgreeWithAShadowCopy) {
  start();
  create({.level = raid_level::raid1, .members = {0, 1}});
  ASSERT_TRUE(set_cache({}).good());
  write(0, 4096);
  mix_streams_and_writes(1500);
}

}  // namespace
