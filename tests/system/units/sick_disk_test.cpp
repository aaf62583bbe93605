// A sick disk costs only its own units: the host's commands to all others are soon answered.
#include <map>

#include "src/base/management_codes.h"
#include "tests/system/fixtures/messages.h"
#include "tests/system/fixtures/unit_fixture.h"

using namespace host;
using namespace std::chrono_literals;

namespace {

constexpr uint8_t sick = 0, other = 1, third = 2;  // units and their disks; the fourth has no unit

class SickDiskTest : public UnitTest {
 protected:
  SickDiskTest()
      : UnitTest(server_with_disks(4, 16384, {.solid_state = true, .takes_real_time = true})) {
    start();
    for (const uint8_t number : {sick, other, third}) {
      create({.members = {number}}, number);
      write(0, 64, 1, number);
    }
    sleep_for(5s);  // the configuration is saved
  }

  // The slowest of the other unit's reads and flushes in that time.
  nanoseconds slowest_of_other(nanoseconds time) {
    nanoseconds slowest = 0ns;
    for (const nanoseconds end = now() + time; now() < end; sleep_for(100ms)) {
      const nanoseconds begun = now();
      EXPECT_TRUE(holds(0, 8, 1, other));
      EXPECT_TRUE(unit(other).synchronize().good());
      slowest = std::max(slowest, now() - begun);
    }
    return slowest;
  }
};

TEST_F(SickDiskTest, AFlushWaitsForItsOwnUnitsWritesAndForNoOthers) {
  server.drive(sick).delay(3s);
  std::string answered;
  const auto note = [&](char name) { return [&, name](const reply&) { answered += name; }; };
  controller->submit(unit(sick).write_command(0, buffer(pattern(0, 8, 2))), note('w'));
  controller->submit(unit(sick).synchronize_command(), note('f'));
  sleep_for(100ms);
  controller->submit(unit(sick).write_command(8, buffer(pattern(8, 8, 2))), note('W'));
  controller->submit(unit(sick).synchronize_command(), note('F'));
  EXPECT_LT(slowest_of_other(2s), 1s);
  EXPECT_EQ(answered, "");
  sleep_for(10s);
  EXPECT_EQ(answered, "wfWF");
}

// How many commands fail before the first of them has the disk reset depends on the threads' turns.
TEST_F(SickDiskTest, OneResetServesAllTheCommandsThatFailedWithALink) {
  nanoseconds slowest = 0ns;
  for (int round = 0; round < 16; round++) {
    std::vector<pending_reply> writes;
    for (uint64_t at = 0; at < 256; at += 8) {
      writes.push_back(controller->begin(unit(sick).write_command(at, buffer(pattern(at, 8)))));
    }
    server.drive(sick).flicker(1500ms);
    const nanoseconds begun = now();
    for (const pending_reply& each : writes) EXPECT_TRUE(controller->await(each).good());
    slowest = std::max(slowest, now() - begun);
    sleep_for(5s);
  }
  EXPECT_LT(slowest, 8s);
  EXPECT_EQ(unit(sick).state(), unit_state::ok);
}

TEST_F(SickDiskTest, APulledDiskHoldsUpItsOwnUnitsWhileANewOneHangs) {
  auto& added = server.drive(3);
  added.unplug();
  sleep_for(5s);
  added.on_replace = [&] { added.hang(); };
  added.replace();
  sleep_for(3s);
  server.drive(third).unplug();
  EXPECT_LT(slowest_of_other(20s), 1s);
  EXPECT_EQ(unit(other).state(), unit_state::ok);
}

TEST_F(SickDiskTest, NobodyElseWaitsWhenAnotherDiskIsPulledBesideOneThatHangs) {
  const pending_reply held = controller->begin(unit(sick).read_command(0, buffer(8 * 512)));
  server.drive(sick).hang();
  server.drive(third).unplug();
  EXPECT_LT(slowest_of_other(40s), 1s);
  controller->await(held);
}

// What a tool or an operator does while a disk hangs, right after it was given a command.
TEST_F(SickDiskTest, NothingThatIsDoneToOthersWaitsForADiskThatHangs) {
  const std::map<std::string, command> deeds = {
      {"a tool asks for the firmware's state",
       {.cdb = {0x26, 0, 0, 0, 0, 0, BMIC_SENSE_DRIVE_FW_STATUS, 2, 0, 0}, .data = buffer(512)}},
      {"a unit is configured",
       management_command(BMIC_SET_CONFIG, 3,
                          buffer(configuration_buffer({.members = {3}, .blocks = 2048})), true)},
      {"a unit is reset", reset_unit(other)},
      {"all units are flushed",
       management_command(BMIC_FLUSH_CACHE, 0, buffer(std::vector<uint8_t>(4)), true)},
  };
  for (const auto& [name, deed] : deeds) {
    SCOPED_TRACE(name);
    const pending_reply held = controller->begin(unit(sick).read_command(0, buffer(8 * 512)));
    server.drive(sick).hang();
    const pending_reply done = controller->begin(deed);
    EXPECT_LT(slowest_of_other(15s), 1s);
    server.drive(sick).wake();
    EXPECT_TRUE(controller->await(done).good());
    EXPECT_TRUE(controller->await(held).good());
    sleep_for(10s);
  }
}

}  // namespace
