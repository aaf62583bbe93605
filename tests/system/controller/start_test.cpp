// Start-up as the host follows it: its log, its queries, and what it makes of a host that gives it
// too little.
#include <gmock/gmock.h>

#include <cstring>

#include "host/kernel/memory.h"
#include "src/base/lockup_codes.h"
#include "tests/system/fixtures/unit_fixture.h"

namespace {

using namespace host;
using std::chrono::seconds;
using testing::HasSubstr;

class StartTest : public ControllerTest {
 protected:
  // Checks that the log has these texts, in this order.
  void expect_log(std::initializer_list<const char*> texts) {
    const std::string log = controller->log();
    size_t at = 0;
    for (const char* text : texts) {
      at = log.find(text, at);
      ASSERT_NE(at, std::string::npos) << '"' << text << "\" is missing or late in\n" << log;
    }
  }

  // What ts_get_cfg_table writes into a buffer of 500 bytes A5h.
  std::vector<uint8_t> config_table(uint32_t length) {
    std::vector<uint8_t> table(500, 0xA5);
    controller->call(
        [&](const ts_interface& entries) { entries.ts_get_cfg_table(table.data(), length); });
    return table;
  }
};

TEST_F(StartTest, LogsItsSteps) {
  start();
  expect_log(
      {"PASSED: Memory initialization (rtn=0x0)", "Physical Requests supported  =     2180\n",
       "Logical Requests supported   =     1056\n", "Command Lists supported      =     1025\n",
       "PASSED: DMAXOR Initialization\n", "Start Up Complete\n", "Ready for commands\n"});
  expect_log({"Command Lists supported", "Num threads created=12 started=5\n"});
  expect_log({"UEFI version: 1.00-1\n", "Driver info:     Simulated driver\n"});

  controller->new_log();
  const nanoseconds before = now();
  controller->call([](const ts_interface& entries) { entries.wait_for_ts_init(); });
  EXPECT_THAT(controller->new_log(), HasSubstr("wait_for_ts_init: i= 60.\n"));
  EXPECT_LT(now() - before, seconds(1)) << "it slept";
}

TEST_F(StartTest, GivesItsConfigurationTable) {
  start();
  const std::vector<uint8_t> table = config_table(500);
  const std::vector<uint8_t> expected = {0x43, 0x49, 0x53, 0x53, 3, 0, 0, 0};
  EXPECT_EQ(std::vector<uint8_t>(table.begin(), table.begin() + 8), expected);
  EXPECT_NE(table[195], 0xA5);
  EXPECT_EQ(table[196], 0xA5);

  const std::vector<uint8_t> cut = config_table(5);
  EXPECT_EQ(cut[4], 3);
  EXPECT_EQ(cut[5], 0xA5);
  EXPECT_EQ(config_table(0)[0], 0xA5);
}

TEST_F(StartTest, CrashModeTakesLittleMemoryAndIsReadyAtOnce) {
  server.adapter_table().host_start_option_flags = start_option_crash;
  load();
  bool ready = false;
  controller->call([&](const ts_interface& entries) {
    entries.ts_start();
    ready = entries.ts_is_init_done();
  });
  EXPECT_TRUE(ready);
  EXPECT_TRUE(controller->wait_for_log("Ready for commands"));
  expect_log({"Turning SW Bypass from on to off\n"});
  expect_log(
      {"Physical Requests supported  =      196\n", "Logical Requests supported   =       64\n"});
}

class CrashDumpTest : public UnitTest {};

TEST_F(CrashDumpTest, ADumpIsWrittenToAUnitAndReadAfterTheNextStart) {
  start();
  create({.level = raid_level::raid5, .members = {0, 1, 2}});
  write(0, 64);
  controller->cut_power();
  server.adapter_table().host_start_option_flags = start_option_crash;
  start();
  write(64, 8192, 2);
  EXPECT_TRUE(holds(0, 64) && holds(64, 8192, 2));

  server.adapter_table().host_start_option_flags = 0;
  restart_after_power_cut();
  EXPECT_TRUE(holds(0, 64) && holds(64, 8192, 2));
}

// The signature is what tells the host's header from what memory happened to hold.
TEST_F(StartTest, ClearsAHeaderWithoutSignature) {
  std::memset(&server.shared_info(), 0x5A, 4096);
  start();
  expect_log({"UEFI version: Unknown\n"});
  EXPECT_EQ(controller->log().find("Driver info:"), std::string::npos);
  EXPECT_EQ(server.shared_info().signature, 0u);
}

uint32_t polls;
uint32_t arriving_poll;  // the poll that finds an adapter; 0: none does

TEST_F(StartTest, WaitsForAdaptersThatTheHostIsStillFinding) {
  for (const auto& [arrival, expected] : {std::pair{0u, 11u}, std::pair{3u, 9u}}) {
    polls = 0;
    arriving_poll = arrival;
    server.adapter_table().secondary_count = 0;
    load();
    controller->call([](const ts_interface& entries) {
      const auto count_polls = [](void* table, uint64_t, uint64_t, uint64_t) -> uint64_t {
        static_cast<host_services*>(table)->HOST_new_adapter_count = []() -> uint32_t {
          return ++polls == arriving_poll;
        };
        return 0;
      };
      entries.fill_host_service_table(count_polls, 0, 0, 0);
    });
    ASSERT_TRUE(controller->start());
    EXPECT_EQ(polls, expected);
    EXPECT_THAT(controller->log(), HasSubstr(arrival ? "Num new adapters=1. time=100\n"
                                                     : "Found 0 adapter changes\n"));
    controller.reset();
  }
}

decltype(os_services::OS_thread_create) create_thread;

TEST_F(StartTest, ATaskMayRunLongBeforeTheOthersExist) {
  load();
  controller->call([](const ts_interface& entries) {
    const auto make_slow = [](void* table, uint64_t, uint64_t, uint64_t) -> uint64_t {
      auto& service = static_cast<os_services*>(table)->OS_thread_create;
      create_thread = service;
      service = [](thread_block* thread, const char* name, thread_entry entry, uintptr_t argument,
                   uint32_t zero1, uint32_t zero2, uint32_t auto_start) {
        sleep_for(seconds(1));
        return create_thread(thread, name, entry, argument, zero1, zero2, auto_start);
      };
      return 0;
    };
    entries.fill_os_service_table(make_slow, 0, 0, 0);
  });
  EXPECT_TRUE(controller->start());
}

using PoorHostTest = UnitTest;

// No logic device with EEPROMs, no cache, no port map, little memory.
TEST_F(PoorHostTest, IsServedAllTheSame) {
  host_adapter_table& table = server.adapter_table();
  table = {.adapter_count = 1,
           .segment_count = 1,
           .segment = {table.segment[0]},
           .secondary_count = 1,
           .secondary = {table.secondary[0]}};
  for (const auto& [options, size] :
       {std::pair{0u, 24u << 20}, {start_option_crash + 0u, 16u << 20}}) {
    std::memset(&server.shared_info(), 0, sizeof(host_shared_info_block));
    table.host_start_option_flags = options;
    table.segment[0].size = size;
    start();
    const unit_layout layout = {.level = raid_level::raid5, .members = {0, 1, 2}};
    if (!options) create(layout);
    write(0, 16384, 1 + options);
    EXPECT_TRUE(holds(0, 16384, 1 + options));
  }
}

class RefusedStartTest : public StartTest {
 protected:
  RefusedStartTest() { expect_lockup(); }

  void expect_refusal(std::initializer_list<const char*> report) {
    load();
    EXPECT_FALSE(controller->start(seconds(10)));
    expect_log(report);
    controller.reset();
  }
};

TEST_F(RefusedStartTest, LocksUpWithoutMemoryForItsHeaps) {
  host_adapter_table& table = server.adapter_table();
  const host_adapter_table whole = table;
  const auto report = {"FAILED: HAL API Initialization no shared memory!\n",
                       "  code=0x01A00=LOCKUP_MEM_INVALID_CFG\n"};

  table.segment_count = 0;
  expect_refusal(report);

  table = whole;
  table.segment[0].virtual_address = 0;
  expect_refusal(report);

  table = whole;
  table.segment[0].size = (24 << 20) - 1024;
  expect_refusal(report);

  table.host_start_option_flags = start_option_crash;
  table.segment[0].size = (16 << 20) - 1024;
  expect_refusal(report);
}

TEST_F(RefusedStartTest, LocksUpWithoutItsTasks) {
  server.kernel().fail_creations("mutex", 1);
  expect_refusal({"OS_mutex_create Failed \n", "=LOCKUP_THREAD_UNAVAILABLE\n"});
  server.kernel().fail_creations("queue", 1);
  expect_refusal({"Task Init Failed 5\n", "=LOCKUP_THREAD_UNAVAILABLE\n"});
  server.kernel().fail_creations("thread", 1);
  expect_refusal({"Task 0x0 Init Failed 3 0x1\n", "=LOCKUP_THREAD_UNAVAILABLE\n"});
}

TEST_F(RefusedStartTest, LocksUpUnlessTheHostHasOneAdapter) {
  for (const uint32_t count : {0, 2}) {
    server.adapter_table().adapter_count = count;
    expect_refusal(
        {"LOCKUP: function=HAL_API_Init, file=hal_misc, line=193\n", "=HAL_SHIM_ASSERT_ERROR\n"});
  }
}

}  // namespace
