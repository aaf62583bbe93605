// What a lock-up leaves to the host: a report, a history, and the debug command line.
#include <gmock/gmock.h>

#include "src/base/lockup_codes.h"
#include "tests/system/fixtures/controller_fixture.h"

namespace {

using testing::HasSubstr;

class LockupTest : public ControllerTest {
 protected:
  LockupTest() { expect_lockup(); }

  // The code in an entry of the history, as the EEPROM has it.
  uint32_t history(uint32_t entry) {
    const std::vector<uint8_t> code = server.local_nvram().read_back(487 + 14 * entry + 2, 4);
    return code[0] | code[1] << 8 | code[2] << 16 | code[3] << 24;
  }
};

TEST_F(LockupTest, ReportsKeepsItsHistoryAndServesTheCommandLine) {
  start();
  EXPECT_THAT(controller->cli("test lockup start 0x1e20"),
              HasSubstr("LOCKUP: code=0x1E20, detail=0x00000000, address=0x00000000, ie=1\n"
                        "  task=4\n"
                        "  code=0x01E20=LOCKUP_FAULT_INJECTION\n"
                        "Logging lockup to local and cache NVRAM\n"
                        "Waiting for CLI input...\n"));
  EXPECT_EQ(history(0), LOCKUP_FAULT_INJECTION);
  EXPECT_THAT(controller->cli("services show"), HasSubstr("0) Task Management"));

  // A flush can't end any more, and holds up the task that takes in the host's text.
  EXPECT_TRUE(controller->write_management(BMIC_FLUSH_CACHE, {0, 0, 0, 0}).lost);
  EXPECT_THAT(controller->cli("services show"), HasSubstr("0) Task Management"));
  controller->cut_power();
}

// The command line runs in other contexts, too; each of them may fail.
TEST_F(LockupTest, EveryContextThatFailsIsReported) {
  const struct {
    const char* line;
    const char* task;
  } cases[] = {{"!test lockup", "  task=6\n"},
               {"test lockup int", "  task=23\n"},
               {"test lockup start 0", "  task=4\n"}};
  uint32_t entry = 0;
  for (const auto& [line, task] : cases) {
    start();
    controller->cli(line);
    EXPECT_TRUE(controller->wait_for_log("Waiting for CLI input...\n"));
    EXPECT_THAT(controller->log(), HasSubstr(task));
    EXPECT_THAT(controller->cli("services show"), HasSubstr("0) Task Management")) << line;
    EXPECT_EQ(history(entry++), LOCKUP_CLI_FORCED_LOCKUP);
    controller.reset();
  }
}

// The PARSE task takes in the host's text; here it fails itself, during start-up.
TEST_F(LockupTest, TheCommandLineDoesNotNeedThePARSETask) {
  // So the task waits for adapters while the others are still being created.
  server.adapter_table().secondary_count = 0;
  load();
  host::machine& machine = server.kernel();
  bool tasks_created = false;
  machine.on_print = [&, print = machine.on_print](std::string_view text) {
    print(text);
    tasks_created |= text.find("Num threads created") != text.npos;
    if (text.find("PAL_CO_Init: tbl_entries") == text.npos) return;
    // The next allocation must be this task's, not one for a task that is still to come.
    while (!tasks_created) host::sleep_for(std::chrono::milliseconds(1));
    machine.fail_creations("memory", 1);
  };
  EXPECT_FALSE(controller->start(std::chrono::seconds(10)));
  EXPECT_THAT(controller->log(), HasSubstr(" Cannot allocate enough memory for PALDeviceInfo !!!"));
  EXPECT_THAT(controller->log(), HasSubstr("  task=2\n"));
  EXPECT_THAT(controller->cli("services show"), HasSubstr("0) Task Management"));
  // The host gives up on it after a minute.
  controller->call([](const ts_interface& entries) { entries.wait_for_ts_start(); });
  EXPECT_THAT(controller->log(), HasSubstr("wait_for_ts_start: i= 0.\n"));
}

TEST_F(LockupTest, AfterADumpTheStackGoesOn) {
  start();
  const std::string dump = controller->cli("test lockup start 0x1dd0");
  EXPECT_THAT(dump, HasSubstr("Implementing SW RAID logic for DROP_DEAD call...\n"));
  EXPECT_THAT(dump, HasSubstr("### 'show stripe_locks' ###\n"));
  EXPECT_TRUE(controller->run({.cdb = {0, 0, 0, 0, 0, 0}}).good()) << "the stack hangs";
  EXPECT_EQ(history(0), 0u);

  EXPECT_THAT(controller->cli("test lockup"), HasSubstr("=LOCKUP_CLI_FORCED_LOCKUP\n"));
  EXPECT_EQ(history(0), LOCKUP_CLI_FORCED_LOCKUP);
}

}  // namespace
