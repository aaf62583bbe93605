// Management commands and messages with random parameters, while a unit is in use. Whatever they
// ask for, the unit's reads and writes go on, and no block is spoiled.
#include <gmock/gmock.h>

#include "tests/system/fixtures/config_fixture.h"
#include "tests/system/fixtures/random_load.h"

using namespace host;

namespace {

// A seeded generator produces management commands and messages, and a random load on a unit runs
// on after each of them. The answers to the generated commands are ignored, since many are
// invalid; what counts is that the load succeeds, that its data verify at the end and that the
// unit is still ok. Each seed gets a fresh start and a new unit.
constexpr uint64_t unit_blocks = 4096;

class random_commands {
 public:
  // The same seed gives the same commands as long as the draws keep their order. One draw more or
  // less changes the commands that follow.
  explicit random_commands(uint64_t seed) : random_(seed) {}

  command next() { return random_() % 2 ? message() : management(); }

 private:
  command management() {
    static constexpr management_code codes[] = {
        BMIC_ID_CTLR,           BMIC_ID_PHYS_DRIVE,
        BMIC_GET_BP_INVENTORY,  BMIC_SENSE_FEATURES,
        BMIC_SENSE_LOCAL_NVRAM, BMIC_SYSTEM_COMPONENT_INFORMATION,
        BMIC_SENSE_BUS_PARAMS,  BMIC_SENSE_SUBSYS,
        BMIC_SET_CTLR_PARAMS,   BMIC_CSMI_PASS_THRU,
        BMIC_PAL_PASS_THRU,     BMIC_COMPONENT_FLASH,
        BMIC_FIRMWARE_DEBUG,    BMIC_PERFORM_DEVICE_MANAGEMENT,
        BMIC_WRITE_WELLNESS};
    static constexpr size_t sizes[] = {1, 8, 28, 48, 334, 512, 2096, 16384};
    const management_code code = pick(codes);
    bytes data = some_bytes(pick(sizes));
    bytes cdb = some_bytes(16);
    cdb[0] = 0x26 + random_() % 2;
    cdb[6] = code;
    if (code == BMIC_CSMI_PASS_THRU) {
      // Frames to drives may carry any SCSI command, so they are left out.
      static constexpr uint8_t queries_and_smp[] = {20, 21, 22, 23, 25, 26, 27};
      // The other bytes of this field are cleared, so that byte 5 alone decides the request and it
      // can only be one from the list.
      cdb[2] = cdb[3] = cdb[4] = 0;
      cdb[5] = pick(queries_and_smp);
    }
    // The check keeps the four characters from running over the end when the size drawn is 1.
    if (code == BMIC_WRITE_WELLNESS && data.size() > 4) {
      std::ranges::copy(std::string("<HW>"), data.begin());
    }
    return {.cdb = cdb, .data = buffer(data)};
  }
  template <class Value, size_t count>
  Value pick(const Value (&values)[count]) {
    return values[random_() % count];
  }
  // Most numbers that mean something are small.
  bytes some_bytes(size_t size) {
    bytes result(size);
    for (uint8_t& byte : result) byte = uint8_t(random_() >> random_() % 9);
    return result;
  }
  command message() {
    bytes cdb = some_bytes(16);
    constexpr uint8_t task_management = 0, reset = 1, scan = 2;
    // Task management is listed twice and so makes up half of the messages.
    static constexpr uint8_t opcodes[] = {task_management, task_management, reset, scan};
    cdb[0] = pick(opcodes);
    cdb[1] = random_() % 8;
    if (cdb[0] == reset && cdb[1] == 0) cdb[1] = 1;  // a reset of the controller ends its life
    // Three in four messages go to a drive, the others to units 0 to 2. The test creates a single
    // unit, so some are meant for units that don't exist.
    lun_address lun = random_() % 4 ? drive_lun(random_() % 3) : unit_lun(random_() % 3);
    if (random_() % 2) lun[5] = 0x80 | random_() % 4;  // the path
    return {.lun = lun, .cdb = cdb, .type = 1};
  }

  std::mt19937 random_;
};

class RandomCommandsTest : public ConfigTest {};

TEST_F(RandomCommandsTest, LeaveAUnitInService) {
  for (const uint64_t seed : seeds(8)) {
    SCOPED_TRACE(seed);
    start();
    // Even seeds test the cached unit, odd ones the unit without a cache.
    create({.level = raid_level::raid1,
            .members = {0, 1},
            .blocks = unit_blocks,
            .cached = seed % 2 == 0});
    RandomLoad load({.blocks = unit_blocks});
    ASSERT_TRUE(load.fill(*controller));
    random_commands commands(seed);
    for (unsigned i = 0; i < 100; i++) {
      const command sent = commands.next();
      controller->run(sent);
      // The load runs after each single command and stops the test at the first failure, so the
      // command printed is the last one sent before it.
      ASSERT_TRUE(load.run(*controller, 20))
          << "after " << testing::PrintToString(sent.cdb) << testing::PrintToString(sent.lun);
    }
    ASSERT_TRUE(load.verify(*controller));
    EXPECT_EQ(unit().state(), unit_state::ok);
    EXPECT_TRUE(unit().remove().good());
  }
}

}  // namespace
