// Back to an unconfigured controller, and the controller's memories as raw bytes.
#include <gmock/gmock.h>

#include "tests/system/fixtures/config_fixture.h"
#include "tests/system/fixtures/random_load.h"

using namespace host;
using namespace std::chrono_literals;
using testing::HasSubstr;

namespace {

constexpr uint64_t unit_blocks = 4096;
constexpr uint32_t every_drive = 0xFFFFFFFF;

class ClearConfigTest : public ConfigTest {
 protected:
  ClearConfigTest() : ConfigTest(server_with_disks(4, 16384)) {
    start();
    create({.level = raid_level::raid1, .members = {0, 1}, .blocks = unit_blocks});
  }
  reply clear(uint32_t actions, uint32_t drive = every_drive) {
    return send(BMIC_CLEAR_CONFIG, with(bytes(8), {{0, 4, actions}, {4, 4, drive}}));
  }
  static std::pair<int, int> sense(const reply& answer) {
    return {answer.sense_key(), answer.asc()};
  }
  bool has_copy(unsigned drive) { return StoredCopy(server.drive(drive)).intact(); }
};

TEST_F(ClearConfigTest, NoUnitIsLeftAlthoughAMemberIsPulledUnderWrites) {
  RandomLoad load({.blocks = unit_blocks, .read_percent = 0});
  ASSERT_TRUE(load.fill(*controller));
  ASSERT_TRUE(load.run(*controller, 100));
  server.drive(1).unplug();
  EXPECT_TRUE(clear(1).good());
  EXPECT_EQ(unit().state(), unit_state::unused);
  restart();
  EXPECT_EQ(unit().state(), unit_state::unused);
  EXPECT_FALSE(has_copy(0));
}

TEST_F(ClearConfigTest, ARefusalChangesNothing) {
  write(0, unit_blocks);
  const std::pair medium_failed = {3, 0x11}, bad_parameter = {5, 0x26};
  EXPECT_EQ(sense(send(BMIC_CLEAR_CONFIG, bytes(4))), medium_failed);
  EXPECT_EQ(sense(clear(2, 0)), bad_parameter) << "a member";
  EXPECT_EQ(sense(clear(2, 9)), bad_parameter) << "an absent drive";
  EXPECT_EQ(sense(clear(3, 0)), bad_parameter) << "a member alone";
  EXPECT_EQ(sense(clear(1, 2)), bad_parameter) << "all units, but a single drive";
  EXPECT_TRUE(clear(2).good()) << "wipes free drives only";
  EXPECT_TRUE(has_copy(0));
  EXPECT_TRUE(holds(0, unit_blocks));
}

TEST_F(ClearConfigTest, AWipeThatFailsIsReported) {
  server.drive(0).add_rule({.opcodes = ata_writes, .first = 16384, .times = always});
  const reply answer = clear(1);
  EXPECT_EQ(sense(answer), std::pair(3, 0x11)) << answer.text();
  EXPECT_FALSE(has_copy(1)) << "the others are wiped";
}

TEST_F(ClearConfigTest, WhoeverNamesADiskMeansThatOneAlone) {
  create({.members = {2}, .blocks = unit_blocks}, 1);
  create({.members = {3}, .blocks = unit_blocks}, 2);
  const std::vector<uint8_t> copies =
      server.drive(2).dump({block_of(server.drive(2))}, 2 * copy_sectors);
  for (const uint8_t number : {1, 2}) ASSERT_TRUE(unit(number).remove().good());
  for (const unsigned drive : {2, 3})
    server.drive(drive).overwrite({block_of(server.drive(drive))}, copies);

  EXPECT_TRUE(clear(3, 2).good());
  EXPECT_FALSE(has_copy(2));
  EXPECT_TRUE(has_copy(3));
  EXPECT_THAT(controller->cli("test clear_config 3"),
              HasSubstr("PASSED: Clear Config, Drive:3, Action Bits:0x3\n"));
  EXPECT_FALSE(has_copy(3));
  EXPECT_THAT(controller->cli("test clear_config 1"), HasSubstr("FAILED: Clear Config, Drive:1"));
  EXPECT_EQ(unit().state(), unit_state::ok);
}

TEST_F(ClearConfigTest, TheDebugLineLeavesTheWorkToTheIntake) {
  const std::string absent = controller->cli("test clear_config 9");
  EXPECT_THAT(absent, HasSubstr("D009 is not present\n"));
  EXPECT_THAT(controller->cli("test clear_config al"), HasSubstr("Usage: test clear_config"));
  EXPECT_EQ(unit().state(), unit_state::ok);

  RandomLoad load({.blocks = unit_blocks, .read_percent = 0});
  ASSERT_TRUE(load.fill(*controller));
  ASSERT_TRUE(load.run(*controller, 100));
  EXPECT_THAT(controller->cli("test clear_config all"),
              HasSubstr("PASSED: Clear Config, Drive:4294967295, Action Bits:0x3\n"));
  EXPECT_EQ(unit().state(), unit_state::unused);
}

TEST_F(ClearConfigTest, SettingsGoBackToTheFactorys) {
  controller->cli("set max_drive_queue_depth 7");
  EXPECT_TRUE(clear(0x24).good());
  EXPECT_TRUE(logged("Returning to factory defaults\n"));
  EXPECT_TRUE(logged("Unsupported bits = 0x00000020\n"));
  EXPECT_EQ(unit().state(), unit_state::ok);
}

TEST_F(ClearConfigTest, MemoriesCanBeRead) {
  const bytes local = ask(BMIC_SENSE_LOCAL_NVRAM, 4096);
  EXPECT_EQ(part_of(local, 6, 2), (bytes{3, 0})) << "its major version";
  for (const auto code : {BMIC_SENSE_FACTORY_NVRAM, BMIC_SENSE_CACHE_NVRAM}) {
    EXPECT_EQ(ask(code, 16), bytes(16)) << "this board has none";
  }
  EXPECT_EQ(sense(send(BMIC_SET_FACTORY_NVRAM, bytes(256))), std::pair(3, 0x11));
}

}  // namespace
