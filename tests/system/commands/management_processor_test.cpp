// The server's management processor: what it is told, and the commands that it sends.
#include <gmock/gmock.h>

#include "tests/support/sense.h"
#include "tests/system/fixtures/config_fixture.h"

using namespace host;
using namespace std::chrono_literals;
using testing::Each;
using testing::HasSubstr;
using testing::IsSupersetOf;
using testing::Not;

namespace {

// Checks both directions between the controller and the server's management processor. The status
// commands are sent by the host and return lists of units, boxes and drives, or the next piece of
// a health log. In the other direction a command is laid into the processor's mailbox and handed
// over, and the controller finds it when it next looks there. The tests compare such commands with
// those of the host, and check that malformed ones are handed back and touch no disk. The largest
// reply asked for, 10912 bytes, is 0x2AA0, as in bytes 7 and 8 of several CDBs.
constexpr size_t most_status = 10912;
constexpr size_t health_log_at = 32;  // behind the header and four empty sections

server_options with_management_processor(server_options options = server_with_disks(5)) {
  options.management_processor = true;
  return options;
}

class ManagementProcessorTest : public ConfigTest {
 protected:
  explicit ManagementProcessorTest(const server_options& options = with_management_processor())
      : ConfigTest(options) {
    start();
  }

  // There is a processor only if the options ask for one, so a fixture built on this one has to
  // pass its options through with_management_processor.
  management_processor& processor() { return *server.processor(); }

  bytes status(const bytes& cdb, size_t length = most_status) {
    const buffer data(length);
    EXPECT_TRUE(controller->run({.cdb = cdb, .data = data}).good());
    return data.bytes(length);
  }
  // Each call brings the next piece of the log, so the number and the order of calls matter to a
  // test.
  bytes health_log() { return status({0x26, 0, 2, 0x40, 0, 0, BMIC_KIVO_INIT, 0x2A, 0xA0}); }

  // What the log gives within so many reads. Periodic records have their type plus 100.
  struct health_record {
    unsigned type;
    bytes payload;
  };
  std::vector<health_record> read_health_log(unsigned reads) {
    std::vector<health_record> records;
    while (reads-- > 0) {
      const bytes found = health_log();
      // The length at 32 includes its own 4 bytes. In the first read it is 0x388, or 904: 4 for
      // itself, 4 for the head of the item and 0x380 for its content.
      const size_t end = health_log_at + number_in(found, health_log_at, 4);
      for (size_t at = health_log_at + 4; at < end; at += 4 + number_in(found, at + 2, 2)) {
        EXPECT_EQ(found[at], 1) << at;
        // The length of an unknown item can't be relied on, so the rest of this read is left out;
        // the next read goes on.
        if (found[at] != 1) break;
        // Records have their type at 24 and their payload at 68; a schema item has neither.
        if (number_in(found, at + 4, 4) != 0x12) continue;
        // A 9 in the second byte marks a periodic record, so a periodic one of type 2 is listed as
        // 102.
        records.push_back({found[at + 24] + (found[at + 1] == 9 ? 100u : 0u),
                           part_of(found, at + 68, number_in(found, at + 16, 4))});
      }
    }
    return records;
  }

  // The controller looks at the mailbox every 23.43 seconds unless told otherwise, so 25 seconds
  // cover one look. Without an answer in that time the result is empty.
  std::optional<reply> send_by_mailbox(const command& command) {
    return processor().run(command, 25s);
  }
};

TEST_F(ManagementProcessorTest, IsToldOfTheControllerAndItsUnits) {
  EXPECT_EQ(part_of(status({0x26, 0, 2, 1, 0, 0, BMIC_KIVO_INIT, 0x2A, 0xA0}), 0, 24),
            (bytes{9, 0, 0, 0, 0, 0, 1, 2, 92, 0, 0, 0, 0, 0, 0, 0, 64, 0, 0, 0, 0x1F, 1, 0, 7}));

  for (uint8_t number = 0; number < 5; number++) create({.members = {number}}, number);
  // A reply holds at most two units and names the one to go on with. From 0 the next is 2, from 2
  // it is 4, and from 4 there is one unit left and the next is 0, which ends the list.
  for (const uint8_t start : {0, 2, 4}) {
    const uint8_t units = start == 4 ? 1 : 2, next = start == 4 ? 0 : start + 2;
    const bytes found = status({0x26, 0, 6, 2, 0, 0, BMIC_KIVO_INIT, 0, 2, 0, start, 0});
    const bytes header = {
        static_cast<uint8_t>(12 + 40 * units), 0, 0, 0, units, 0, 40, 0, next, 0, 0, 0};
    EXPECT_EQ(part_of(found, 20, 12), header);
    // The records begin at 20 + 12 = 32 and take 40 bytes each.
    for (uint8_t i = 0; i < units; i++) EXPECT_EQ(found[32 + 40 * i], start + i);
  }
}

TEST_F(ManagementProcessorTest, GetsAHealthLogThatDescribesItself) {
  // This has to be the first read of the log, as the second one already brings another item.
  EXPECT_EQ(part_of(health_log(), health_log_at, 12),
            (bytes{0x88, 3, 0, 0, 1, 0x30, 0x80, 3, 0x11, 0, 0, 0}));
  EXPECT_EQ(part_of(health_log(), health_log_at, 8), (bytes{0x20, 1, 0, 0, 1, 9, 0x18, 1}));

  create({.level = raid_level::raid1, .members = {0, 1}});
  server.drive(1).unplug();
  wait_for(unit_state::degraded);
  std::vector<unsigned> types;
  std::string events;
  // The log comes in small pieces, so it takes many reads until the events and the periodic
  // records have been seen.
  for (const auto& [type, payload] : read_health_log(60)) {
    types.push_back(type);
    if (type >= 11 && type <= 13) events.append(payload.begin() + 3, payload.end());
  }
  // The repeated 6 asks for at least four records of that type.
  EXPECT_THAT(types, IsSupersetOf({1u, 2u, 3u, 5u, 6u, 6u, 6u, 6u, 19u, 101u, 102u, 103u}));
  const size_t made = events.find("U00 created"), removed = events.find("Hot-plug drive removed");
  EXPECT_LT(made, removed);
  // If the removal were missing, its position would be npos and the comparison above would hold
  // for no reason.
  EXPECT_NE(removed, std::string::npos) << events;

  // Nothing beyond the host's buffer is touched, however short it is.
  const buffer data(512);
  // The element tells the controller a shorter length than the buffer really has. The bytes behind
  // it keep their 0xEE only if the controller stops exactly there.
  for (uint32_t length = 1; length <= 400; length++) {
    std::fill_n(data.data(), data.size(), 0xEE);
    const command asked = {.cdb = {0x26, 0, 2, 0x7F, 0, 0, BMIC_KIVO_INIT, 0, 0},
                           .data = data,
                           .elements = {{{data.bus_address(), length, 0}}}};
    ASSERT_TRUE(controller->run(asked).good()) << length;
    ASSERT_THAT(part_of(data.bytes(512), length, 512 - length), Each(0xEE)) << length;
  }
}

// These records come every 8 hours of the host's clock.
class LaterManagementProcessorTest : public ManagementProcessorTest {
 protected:
  LaterManagementProcessorTest() : ManagementProcessorTest(after_nine_hours()) {}
  static server_options after_nine_hours() {
    constexpr uint32_t ticks_an_hour = 360'000;
    server_options options = with_management_processor();
    // At 360,000 ticks an hour the clock starts at 3,240,000, past the first 8 hours, so the test
    // needn't wait for them.
    options.machine.first_timestamp = 9 * ticks_an_hour;
    return options;
  }
};

TEST_F(LaterManagementProcessorTest, GetsTheErrorsOfConfiguredDisks) {
  constexpr unsigned drive_errors = 18;
  // Without the cache the read of block 4 has to go to the disk and meet the error that the log is
  // to tell of.
  create({.members = {0}, .cached = false});
  write(0, 8);
  server.drive(0).make_unreadable(block{4});
  EXPECT_FALSE(holds(4, 1));
  std::vector<bytes> errors;
  for (const auto& [type, payload] : read_health_log(60)) {
    if (type == drive_errors) errors.push_back(payload);
  }
  ASSERT_FALSE(errors.empty());
  const bytes& first = errors.front();
  // 0x28 is the opcode of READ(10), and the 3 below is the sense key.
  EXPECT_EQ(first[2], 0x28) << "the failed command";
  EXPECT_EQ(first[5], 3) << "a medium error";
}

class ManagementProcessorBoxTest : public ManagementProcessorTest {
 protected:
  ManagementProcessorBoxTest() : ManagementProcessorTest(with_backplane()) {}
  static server_options with_backplane() {
    server_options options = with_management_processor(server_with_disks(3));
    options.backplanes = {backplane_kind::carriers};
    return options;
  }
};

TEST_F(ManagementProcessorBoxTest, IsToldOfBoxesAndTheirDrives) {
  sleep_for(1min);  // the boxes are found after the drives
  const bytes found = status({0x26, 0, 6, 0x14, 0, 0, BMIC_KIVO_INIT, 0, 0, 0, 0, 0});
  // Both lists have a head of 12 bytes that their length includes: one box of 80 makes 92, three
  // drives of 32 make 108. The drives thus begin at 24 + 92 = 116.
  constexpr size_t boxes_at = 24, drives_at = boxes_at + 12 + 80;
  EXPECT_EQ(part_of(found, boxes_at, 8), (bytes{92, 0, 0, 0, 1, 0, 80, 0}));
  EXPECT_EQ(found[boxes_at + 12 + 64], 4) << "bays";
  EXPECT_EQ(std::string(&found[boxes_at + 12 + 68], &found[boxes_at + 12 + 70]), "1I");
  EXPECT_EQ(part_of(found, drives_at, 8), (bytes{108, 0, 0, 0, 3, 0, 32, 0}));
  for (uint8_t drive = 0; drive < 3; drive++) {
    const size_t record = drives_at + 12 + 32 * drive;
    EXPECT_EQ(part_of(found, record, 4), (bytes{drive, 0, 1, 0})) << "present";
    EXPECT_EQ(found[record + 6], 0) << "the box";
    EXPECT_EQ(found[record + 8], 30) << "degrees";
  }
}

TEST_F(ManagementProcessorTest, SendsCommandsLikeAHost) {
  // Until this line is logged, a command in the mailbox might not be looked at within the time
  // that send_by_mailbox allows.
  ASSERT_TRUE(controller->wait_for_log("Kivo cmd polling intvl=23.430sec"));
  create({.level = raid_level::raid1, .members = {0, 1}});
  for (const lun_address& lun : {controller_lun, drive_lun(2)}) {
    // Two buffers, so that what the processor gets can be compared with what the host gets for the
    // same command.
    const buffer for_host(36), for_processor(36);
    const command inquiry = {.lun = lun, .cdb = {0x12, 0, 0, 0, 36, 0}};
    command by_host = inquiry, by_mailbox = inquiry;
    by_host.data = for_host;
    by_mailbox.data = for_processor;
    EXPECT_TRUE(controller->run(by_host).good());
    const std::optional<reply> answer = send_by_mailbox(by_mailbox);
    ASSERT_TRUE(answer && answer->good()) << log_tail();
    EXPECT_EQ(for_processor.bytes(36), for_host.bytes(36));
  }
  const std::vector<uint8_t> data = pattern(40, 8);
  // No answer in time becomes a lost reply, which isn't good, so the assertion fails and nothing
  // empty is read.
  ASSERT_TRUE(
      send_by_mailbox(unit().write_command(40, buffer(data))).value_or(reply{.lost = true}).good());
  EXPECT_TRUE(holds(40, 8));
  const buffer read(data.size());
  ASSERT_TRUE(send_by_mailbox(unit().read_command(40, read)).value_or(reply{.lost = true}).good());
  EXPECT_EQ(read.bytes(data.size()), data);

  // A refusal is an answer too: the result isn't empty, and the sense data come back through the
  // mailbox.
  const std::optional<reply> refused =
      send_by_mailbox({.cdb = {0x26, 0, 0, 0, 0, 0, BMIC_PMS_READ, 0, 0, 0}});
  ASSERT_TRUE(refused);
  EXPECT_EQ(refused->command_status, command_invalid);
  EXPECT_EQ(refused->sense_key(), 3);
  EXPECT_EQ(refused->asc(), 0x44);
}

TEST_F(ManagementProcessorTest, AUnitIsNotChangedUnderACommandOfTheMailbox) {
  create({.members = {0, 1}});
  server.drive(0).add_rule({.opcodes = ata_writes, .count = 8, .action = rule_action::hold});
  // Data and command must both be in place before hand_over, as the controller may take them from
  // then on.
  processor().write(management_processor::data_at, pattern(0, 1));
  processor().write(management_processor::command_at,
                    processor().mailbox_with(unit().write_command(0, buffer(512))));
  processor().hand_over();
  // The controller may take a whole interval to look at the mailbox, hence up to 30 seconds until
  // the write is held.
  for (int i = 0; i < 30 && !server.drive(0).held(); i++) sleep_for(1s);
  ASSERT_EQ(server.drive(0).held(), 1u);

  std::atomic<bool> deleted = false;
  // An empty configuration deletes the unit. It has to wait for the held write, though that came
  // from the processor and not from the host. The callback refers to a local variable, so the test
  // must outlast it.
  controller->submit(management_command(BMIC_SET_CONFIG, 0, buffer(configuration_buffer({})), true),
                     [&](const reply&) { deleted = true; });
  sleep_for(5s);
  EXPECT_FALSE(deleted);
  server.drive(0).release();
  EXPECT_TRUE(processor().wait_for_mailbox());
  sleep_for(5s);
  EXPECT_TRUE(deleted);
}

TEST_F(ManagementProcessorTest, AWrongSignatureKeepsTheMailboxClosed) {
  // The signature has to change before the restart, when the controller looks at it anew. Its
  // first four characters, TS-2, read as a number with the lowest byte first, are the 0x322d5354
  // in the log.
  processor().signature = "TS-2-Kva";
  restart();
  sleep_for(1min);
  EXPECT_THAT(controller->log(), HasSubstr("Unknown Kivo signature 0x322d5354"));
  EXPECT_THAT(controller->log(), Not(HasSubstr("Kivo cmd polling intvl")));
  // A minute is more than two of the usual intervals, so silence means that nobody looks at the
  // mailbox.
  EXPECT_FALSE(processor().run({.cdb = {0, 0, 0, 0, 0, 0}}, 1min));
}

TEST_F(ManagementProcessorTest, AMalformedCommandIsHandedBackAndNotRun) {
  create({.members = {0}});
  write(0, 8, 1);
  sleep_for(10s);  // the controller sets the channel up a second time
  // A host may change how often the mailbox is looked at, but not where it is.
  ASSERT_TRUE(controller->run({.cdb = {0x26, 0, 0, 0, 1, 0, BMIC_KIVO_INIT, 0, 0}}).good());
  EXPECT_THAT(controller->log(), HasSubstr("Kivo cmd polling intvl=1.000sec"));

  const buffer outside(4096);
  // The first address behind the processor's memory. A block of 512 bytes at segment_end - 511
  // reaches just one byte too far.
  const uint64_t segment_end = processor().bus_address(processor().segment_size());
  // Each case overwrites some fields of a good mailbox, given as offset, width and value. Faults
  // in the list of data keep the command from running, but odd places or lengths for the error
  // information don't.
  const struct {
    const char* name;
    std::vector<buffer_field> fields;
    bool runs;
  } cases[] = {
      {"200 elements", {{1, 1, 200}, {2, 2, 200}}, false},
      {"unequal counts", {{2, 2, 2}}, false},
      {"a chain", {{64, 4, 0x80000000}}, false},
      {"data elsewhere", {{52, 8, outside.bus_address()}}, false},
      {"data beyond the end", {{52, 8, segment_end - 511}}, false},
      {"a length that wraps", {{60, 4, 0xFFFFFFFF}}, false},
      {"no error information", {{48, 4, 0}}, true},
      {"little error information", {{48, 4, 8}}, true},
      {"much error information", {{48, 4, 272}}, true},
      {"error information elsewhere", {{40, 8, outside.bus_address()}}, true},
  };
  // Block 0 already holds pattern 1, so the cases begin with 2. As each has its own number, the
  // content of the disk tells whether its write has come through.
  uint64_t number = 2;
  for (const auto& [name, fields, runs] : cases) {
    SCOPED_TRACE(name);
    const std::vector<uint8_t> data = pattern(0, 1, number);
    const command write_block = unit().write_command(0, buffer(data));
    processor().write(management_processor::data_at, data);
    // Filled anew so that the answer to an earlier case can't pass for this one's.
    processor().write(management_processor::error_at, bytes(8, 0xEE));
    processor().write(management_processor::command_at,
                      with(processor().mailbox_with(write_block), fields));
    // What was recorded so far is dropped, or the write that ended the previous case would be
    // counted too.
    server.drive(0).trace();
    processor().hand_over();
    ASSERT_TRUE(processor().wait_for_mailbox(5s)) << log_tail();
    // The mailbox may be free again before the disk is reached; a write that should not have run
    // gets time to show itself.
    sleep_for(3s);
    const auto is_ours = [](const received_command& received) {
      return std::ranges::count(ata_writes, received.opcode) && received.lba == 0;
    };
    // A flag compared with a count: a command that runs must write exactly once, a refused one not
    // at all.
    EXPECT_EQ(std::ranges::count_if(server.drive(0).trace(), is_ours), runs);
    if (!runs) {
      EXPECT_EQ(processor().read(management_processor::error_at + 2, 2), (bytes{4, 0}));
    }
    EXPECT_EQ(holds(0, 1, number), runs);
    // Whether or not the case ran, the block now holds this number, and the next case uses
    // another.
    write(0, 1, number++);
  }
  // The host's memory outside the processor's segment stays untouched, even where a command ran
  // with its error information pointed there.
  EXPECT_THAT(outside.bytes(4096), Each(0));
}

}  // namespace
