// The embedded diagnostics, as a host's program uses them.
#include <gmock/gmock.h>

#include "tests/system/fixtures/backplane_fixture.h"
#include "tests/system/fixtures/config_fixture.h"
#include "tests/system/fixtures/module_fixture.h"
#include "tests/system/fixtures/random_load.h"

using namespace host;
using namespace std::chrono_literals;
using testing::AllOf;
using testing::HasSubstr;

namespace {

// Only the memory test's random load uses this range. The link test takes the unit's whole size
// from its layout instead.
constexpr uint64_t unit_blocks = 4096;
// One row of the table that code 0xD3 returns. Its first four bytes are the test, the error code
// and the sub-test in two bytes, low byte first.
constexpr size_t result_length = 36;

struct diag_request {
  uint8_t code;
  uint8_t function = 0;
  uint16_t param1 = 0;
  uint16_t param2 = 0;
  uint16_t param3 = 0;
};

// Builds a 16-byte CDB in which 0x26 reads and 0x27 writes, byte 6 selects the diagnostics and
// bytes 8 and 9 hold the code and the function. The three parameters go low byte first into bytes
// 2-3, 4-5 and 10-11, so a param1 of 0x1FFD becomes FD 1F in bytes 2 and 3.
command diagnostics(const diag_request& asked, const buffer& data, bool writes = false) {
  const auto low = [](uint16_t value) { return uint8_t(value); };
  const auto high = [](uint16_t value) { return uint8_t(value >> 8); };
  return {.cdb = {uint8_t(writes ? 0x27 : 0x26), 0, low(asked.param1), high(asked.param1),
                  low(asked.param2), high(asked.param2), 0x42, 0, asked.code, asked.function,
                  low(asked.param3), high(asked.param3), 0, 0, 0, 0},
          .data = data};
}

template <class Fixture>
class Diagnosing : public Fixture {
 protected:
  using Fixture::Fixture;

  // Hands back the reply unchecked, for tests that expect a refusal; answer() is for reads that
  // must succeed.
  reply ask_diagnostics(const diag_request& asked, const buffer& data) {
    return this->controller->run(diagnostics(asked, data));
  }
  bytes answer(const diag_request& asked, size_t length) {
    // The inner parentheses matter: without them this would declare a function instead of a
    // buffer. The buffer starts out zeroed, so a zero in the result can also mean that nothing was
    // written there.
    const buffer data((bytes(length)));
    const reply got = ask_diagnostics(asked, data);
    EXPECT_TRUE(got.good()) << got.text();
    return data.bytes(length);
  }
  reply tell_diagnostics(const diag_request& asked, const bytes& data) {
    return this->controller->run(diagnostics(asked, buffer(data), true));
  }
  // The list is made of 8-byte entries: the test in byte 0, the sub-test in bytes 2-3 and the
  // number of iterations in bytes 4-7, low byte first. The function byte carries the number of
  // entries, so 136 bytes of list announce 17 tests and more than 255 entries would not fit.
  reply run_tests(const bytes& list) {
    return tell_diagnostics({0xD1, uint8_t(list.size() / 8)}, list);
  }
  // The first four bytes of each result.
  std::vector<bytes> results(size_t count) {
    // Asks for the full table of 16 rows, 576 bytes, whatever the count, and cuts it up
    // afterwards. A count above 16 would reach past its end.
    const bytes table = answer({0xD3}, 16 * result_length);
    std::vector<bytes> found;
    for (size_t i = 0; i < count; i++) found.push_back(part_of(table, i * result_length, 4));
    return found;
  }
  // Reduces a reply to its sense key and additional sense code, so that one comparison covers
  // both.
  static std::pair<int, int> sense(const reply& got) { return {got.sense_key(), got.asc()}; }
};

// In SCSI terms these are an illegal request with an invalid field in the CDB, the same with an
// invalid field in the parameter list, and a medium error with an unrecovered read.
constexpr std::pair bad_field = {5, 0x24}, bad_parameter = {5, 0x26}, medium_failed = {3, 0x11};

class DiagnosticsTest : public Diagnosing<ConfigTest> {
 protected:
  // The controller runs from here on, but there is no unit yet: a test that needs one creates it.
  DiagnosticsTest() : Diagnosing(server_with_disks(4, 8192)) { start(); }
};

TEST_F(DiagnosticsTest, TellsWhatThereIs) {
  EXPECT_EQ(answer({0xD7}, 4), (bytes{5, 2, 2, 0}));
  const bytes tests = answer({0xD0}, 64);
  EXPECT_EQ(number_in(tests, 4, 2), 0u);
  // 0x3E0 has bits 5 to 9 set, which are the sub-tests 32, 64, 128, 256 and 512 that
  // CacheDiagnosticsTest runs.
  EXPECT_EQ(number_in(tests, 8, 4), 0x3E0u) << "cache";
  EXPECT_EQ(number_in(tests, 12, 4), 0u) << "no backup power";
  EXPECT_EQ(ask_diagnostics({0xDA}, buffer(64)).command_status, 4);
  EXPECT_EQ(sense(ask_diagnostics({0xDA}, buffer(64))), bad_field);
  EXPECT_EQ(answer({0xEA}, 4), bytes(4));
  EXPECT_EQ(answer({0x80, 255}, 2), (bytes{2, 0}));
  EXPECT_EQ(answer({0x80, 0, 0xFFFF, 1}, 2), (bytes{0, 0})) << "the first SATA disk";
}

TEST_F(DiagnosticsTest, ABadListIsRefused) {
  // A refused entry still leaves a row in the table, with 0xFF as its error code.
  EXPECT_EQ(sense(run_tests({7, 0, 2, 0, 1, 0, 0, 0})), bad_parameter);
  EXPECT_EQ(results(1).front(), (bytes{7, 0xFF, 7, 0}));
  EXPECT_TRUE(controller->run(diagnostics({0xD1, 0}, buffer(8), true)).good()) << "no tests";
  const bytes one_entry = {1, 0, 1, 0, 1, 0, 0, 0};
  // The function byte announces four entries, 32 bytes, but only 8 arrive. The list is refused as
  // a whole: the empty table below shows that not even the complete first entry was run.
  EXPECT_EQ(sense(tell_diagnostics({0xD1, 4}, one_entry)), bad_parameter) << "cut short";
  EXPECT_EQ(results(1).front(), bytes(4)) << "no test has run";
}

TEST_F(DiagnosticsTest, MemoryIsTestedUnderLoad) {
  create({.level = raid_level::raid5, .members = {0, 1, 2}});
  RandomLoad load({.blocks = unit_blocks});
  ASSERT_TRUE(load.fill(*controller));
  ASSERT_TRUE(load.run(*controller, 100));
  // The sub-test field is a mask. Bytes 7 and 1 make 0x0107, that is 1 + 2 + 4 + 256, and each set
  // bit gets its own row in the results, lowest first.
  const bytes memory_test = {1, 0, 7, 1, 1, 0, 0, 0};
  // Begun without waiting, so that the next 200 steps of the load compete with the test for the
  // same memory. The verification at the end shows that no data was damaged.
  const pending_reply tested = controller->begin(diagnostics({0xD1, 1}, buffer(memory_test), true));
  ASSERT_TRUE(load.run(*controller, 200));
  EXPECT_TRUE(controller->await(tested).good());
  EXPECT_EQ(results(4),
            (std::vector<bytes>{{1, 0, 1, 0}, {1, 0, 2, 0}, {1, 0, 4, 0}, {1, 0, 0, 1}}));
  EXPECT_TRUE(load.verify(*controller));

  bytes many;
  // One entry more than the table has rows. The list must still be accepted, and the last row must
  // be filled.
  for (int i = 0; i < 17; i++) many.insert(many.end(), {1, 0, 0, 1, 1, 0, 0, 0});
  EXPECT_TRUE(run_tests(many).good());
  EXPECT_EQ(results(16).back(), (bytes{1, 0, 0, 1}));
}

TEST_F(DiagnosticsTest, LinksAreTestedBesideTheUnitsData) {
  create({.members = {0, 1, 2, 3}});
  // The load fills the whole unit, so a link test that wrote anywhere into the unit's data would
  // be caught by verify().
  RandomLoad load({.blocks = unit().layout()->blocks});
  ASSERT_TRUE(load.fill(*controller));
  for (const uint8_t pattern : {1, 2, 4, 8, 16}) {
    EXPECT_TRUE(run_tests({12, 0, pattern, 0, 1, 0, 0, 0}).good());
    EXPECT_EQ(results(1).front(), (bytes{12, 0, pattern, 0}));
  }
  EXPECT_TRUE(load.verify(*controller));

  // Added only after the data has been verified, because reads that hit this rule return a wrong
  // byte. It starts 32768 blocks before the end of the disk, where the link test must notice it.
  server.drive(2).add_rule({.opcodes = ata_reads,
                            .first = server.drive(2).blocks() - 32768,
                            .times = always,
                            .action = rule_action::wrong_byte});
  // A test that finds a fault does not fail the command. The fault shows only in the row's error
  // code, here 0x87.
  EXPECT_TRUE(run_tests({12, 0, 1, 0, 1, 0, 0, 0}).good());
  EXPECT_EQ(results(1).front(), (bytes{12, 0x87, 1, 0}));
}

TEST_F(DiagnosticsTest, AnEndlessTestHoldsNobodyUp) {
  // Four bytes of 0xFF ask for 4294967295 iterations, so these tests end only when something stops
  // them.
  const bytes endless = {1, 0, 1, 0, 0xFF, 0xFF, 0xFF, 0xFF};
  const pending_reply first = controller->begin(diagnostics({0xD1, 1}, buffer(endless), true));
  const pending_reply second = controller->begin(diagnostics({0xD1, 1}, buffer(endless), true));
  sleep_for(1s);
  create({.level = raid_level::raid1, .members = {0, 1}});
  write(0, 100);
  // The stop has to come before the awaits, since it is what ends both tests. Awaiting either of
  // them first would not return.
  EXPECT_TRUE(controller->stop());
  EXPECT_EQ(sense(controller->await(first)), medium_failed);
  EXPECT_EQ(sense(controller->await(second)), medium_failed);
}

TEST_F(DiagnosticsTest, ATestEndsWhenTheServerSleepsButNotWhenTheBackgroundIsPaused) {
  const auto pause = [&](uint8_t code) {
    EXPECT_TRUE(controller->run(management_command(code, 0)).good());
  };
  const bytes links = {12, 0, 1, 0, 200, 0, 0, 0};
  // 200 iterations and a short sleep let the pause arrive after the first list has been sent. The
  // second list is then sent and must finish while the background is paused.
  const pending_reply begun = controller->begin(diagnostics({0xD1, 1}, buffer(links), true));
  sleep_for(10ms);
  pause(BMIC_BKGND_DISABLE);
  EXPECT_TRUE(run_tests(links).good());
  EXPECT_TRUE(controller->await(begun).good());
  // The two lists overlap, so both rows are in the table. Lists that follow one another start
  // again at the first row, as the link test's loop over patterns shows.
  EXPECT_EQ(results(2), (std::vector<bytes>{{12, 0, 1, 0}, {12, 0, 1, 0}}));
  pause(BMIC_BKGND_ENABLE);

  // The error code of a test that was ended before its iterations were done.
  constexpr uint8_t cut_short = 0x3E;
  for (const uint8_t test : {1, 12}) {
    const bytes endless = {test, 0, 1, 0, 0xFF, 0xFF, 0xFF, 0xFF};
    const pending_reply cut = controller->begin(diagnostics({0xD1, 1}, buffer(endless), true));
    sleep_for(1s);
    // The announcement must complete although an endless test is running. The test's row is then
    // read after resume(), so the table has to outlast the sleep.
    EXPECT_TRUE(controller->await(announce(hibernate)).good());
    EXPECT_EQ(sense(controller->await(cut)), medium_failed);
    resume();
    EXPECT_EQ(results(1).front(), (bytes{test, cut_short, 1, 0}));
  }
}

TEST_F(DiagnosticsTest, EepromsAreReadAndWritten) {
  EXPECT_EQ(answer({0xD4, 7, 6, 4}, 4), (bytes{3, 0, 0, 0}));
  // 0x1FFD + 4 = 0x2001, so this read would end one byte beyond 0x2000.
  EXPECT_EQ(sense(ask_diagnostics({0xD4, 7, 0x1FFD, 4}, buffer(4))), bad_field);
  // Taken before the refused write, to prove that the refusal left the contents alone.
  const bytes before = server.bootstrap_nvram().read_back(0, 256);
  EXPECT_EQ(sense(tell_diagnostics({0xD4, 1, 0, 4}, bytes(4))), medium_failed);
  EXPECT_EQ(server.bootstrap_nvram().read_back(0, 256), before);
  // Announces 16 bytes but brings 4, and is refused for its data rather than for a field of the
  // CDB.
  EXPECT_EQ(sense(tell_diagnostics({0xD4, 7, 0x1000, 16}, bytes(4))), bad_parameter);
  EXPECT_TRUE(tell_diagnostics({0xD4, 7, 0x1000, 4}, {1, 2, 3, 4}).good());
  EXPECT_EQ(server.local_nvram().read_back(0x1000, 4), (bytes{1, 2, 3, 4}));
}

TEST_F(DiagnosticsTest, TheDebugLineRunsTestsToo) {
  // The count is the diagnostic code here, and cdb[9] the number of entries. The named values
  // after them stand for the fields of one list entry.
  EXPECT_THAT(controller->cli("bmic 0x42 count=0xd1 cdb[9]=1 test_id=5 sub_test_id=1 iteration=1"),
              HasSubstr("Test ID=0x05, Subtest ID=0x0001, Error Code=0 No Error - SGPIO LED "
                        "Controller Test\n"));
  EXPECT_THAT(controller->cli("test cache_lfsr 1"), HasSubstr("Cache LFSR Test\n"));
  EXPECT_TRUE(run_tests({2, 0, 64, 0, 1, 0, 0, 0}).good());
  EXPECT_EQ(results(1).front(), (bytes{2, 0x99, 64, 0})) << "no cache module";
}

class CacheDiagnosticsTest : public Diagnosing<ModuleTest> {
 protected:
  CacheDiagnosticsTest() : Diagnosing(module_options{.power_source = true}) {}
  // Runs one iteration of one sub-test and returns its row as a list of one. The sub-test is split
  // into two bytes, so 512 is sent as 0, 2.
  std::vector<bytes> test_cache(uint16_t sub_test) {
    EXPECT_TRUE(run_tests({2, 0, uint8_t(sub_test), uint8_t(sub_test >> 8), 1, 0, 0, 0}).good());
    return results(1);
  }
};

TEST_F(CacheDiagnosticsTest, DataThatIsNeededIsLeftAlone) {
  start_with({.level = raid_level::raid1, .members = {0, 1}});
  // With writes held on both halves of the mirror, the cache cannot be emptied, and the blocks
  // written next exist only in its memory.
  for (const unsigned disk : {0, 1}) {
    server.drive(disk).add_rule(
        {.opcodes = ata_writes, .count = 1000, .action = rule_action::hold});
  }
  write(0, 100);  // stays in the cache
  // The command succeeds but the test declines with 0x32. Had it overwritten the memory, the check
  // after the power cut would fail.
  EXPECT_EQ(test_cache(64).front(), (bytes{2, 0x32, 64, 0}));
  EXPECT_TRUE(run_tests({3, 0, 2, 0, 1, 0, 0, 0}).good());
  EXPECT_EQ(results(1).front(), (bytes{3, 0x32, 2, 0}));
  restart_after_power_cut();
  EXPECT_TRUE(holds(0, 100));
}

TEST_F(CacheDiagnosticsTest, FreeMemoryIsTested) {
  start();
  for (const uint16_t sub_test : {64, 128, 256, 512}) {
    EXPECT_EQ(test_cache(sub_test).front(),
              (bytes{2, 0, uint8_t(sub_test), uint8_t(sub_test >> 8)}));
  }
  EXPECT_EQ(test_cache(32).front(), (bytes{2, 0x37, 32, 0})) << "needs an engine in hardware";
  create({.level = raid_level::raid1, .members = {0, 1}});
  restart();
  // The memory that was just tested now has to carry real data across a power cut.
  write(0, 100);
  restart_after_power_cut();
  EXPECT_TRUE(holds(0, 100));
  EXPECT_EQ(unit().state(), unit_state::ok);
}

TEST_F(CacheDiagnosticsTest, ACacheThatIsOffIsTestedAndServesAgain) {
  // Byte 8 of the settings is 1 to turn the cache off and 0 to turn it on.
  const auto set_cache = [&](uint8_t off) {
    bytes settings(32);
    settings[8] = off;
    return controller->write_management(BMIC_SET_CACHE, settings).good();
  };
  start_with({.level = raid_level::raid1, .members = {0, 1}});
  write(0, 100);
  ASSERT_TRUE(set_cache(1));
  sleep_for(1s);  // it is emptied after the command has ended
  // The same sub-test that is declined while data is waiting runs here, since the emptied cache
  // holds nothing that is needed.
  EXPECT_EQ(test_cache(64).front(), (bytes{2, 0, 64, 0}));
  EXPECT_TRUE(holds(0, 100));
  ASSERT_TRUE(set_cache(0));
  write(100, 100);
  restart_after_power_cut();
  EXPECT_TRUE(holds(0, 200));
}

TEST_F(CacheDiagnosticsTest, ARetentionTestOwnsTheMemoryUntilItIsVerified) {
  constexpr std::string_view mark = "Disable normal mode startup for cache power-cycling testing";
  start_with({.level = raid_level::raid1, .members = {0, 1}});
  stop();
  // The mark is put into the module while the controller is stopped, so that the next start finds
  // it there.
  std::ranges::copy(mark, module.memory().begin());
  start();
  // Copied after the start, so the comparison below covers only what the write does. The write
  // must go to the disk and leave every byte of the module alone.
  const bytes kept(module.memory().begin(), module.memory().end());
  write(0, 100);
  EXPECT_EQ(server.drive(0).dump(block{0}, 100), pattern(0, 100)) << "the write was posted";
  EXPECT_TRUE(std::ranges::equal(module.memory(), kept));

  // This verification ends the memory's reservation even though its result is an error. After the
  // restart writes are cached again: block 100 is not yet on the disk when the write returns.
  EXPECT_TRUE(run_tests({3, 0, 2, 0, 1, 0, 0, 0}).good());
  EXPECT_EQ(results(1).front(), (bytes{3, 0x37, 2, 0})) << "needs an engine in hardware";
  restart();
  write(100, 100);
  EXPECT_FALSE(server.drive(0).dump(block{100}, 100) == pattern(100, 100)) << "not posted";
  restart_after_power_cut();
  EXPECT_TRUE(holds(0, 200));
}

using CarrierDiagnosticsTest = Diagnosing<BackplaneTest>;

TEST_F(CarrierDiagnosticsTest, CarriersAreReadAndLit) {
  start();
  EXPECT_EQ(answer({0x81, 0, 0}, 16).front(), 0xD0);
  // Function 4 takes the bay and then the light pattern. An unknown pattern does not fail the
  // command; the error is kept for code 0x81 with function 0xEF, and reading it clears it, which
  // is why the second read gives 0.
  EXPECT_TRUE(tell_diagnostics({0x81, 4, 0, 11}, {}).good());
  EXPECT_EQ(answer({0x81, 0xEF}, 1), bytes{4}) << "no such pattern";
  EXPECT_EQ(answer({0x81, 0xEF}, 1), bytes{0});
  EXPECT_TRUE(tell_diagnostics({0x81, 4, 0, 9}, {}).good());
  EXPECT_EQ(answer({0x81, 0, 0}, 16)[3], 8);
  create({.members = {0}});
  EXPECT_TRUE(shows(0, led_online | led_do_not_remove));
  // Pattern 0 ends the light test and gives the lights back to the state of the drive.
  EXPECT_TRUE(tell_diagnostics({0x81, 4, 0, 0}, {}).good());
  EXPECT_TRUE(shows(0, led_online | led_do_not_remove)) << "the test is over";
  EXPECT_EQ(answer({0x83, 4, 0}, 4), bytes(4)) << "no Tarvo backplane";
}

TEST_F(CarrierDiagnosticsTest, CarriersAreWrittenResetAndCheckedForTheirMaker) {
  start();
  const bytes text = {'h', 'e', 'r', 'e'};
  EXPECT_TRUE(tell_diagnostics({0x81, 1, 1, 200, 4}, text).good());
  EXPECT_EQ(answer({0x81, 1, 1, 200, 4}, 4), text);
  EXPECT_EQ(part_of(server.carrier(1).memory(), 200, 4), text);
  bytes whole = answer({0x81, 1, 2, 0, 256}, 256);
  // One flipped byte makes the image differ from what was read, so the comparison after the write
  // cannot pass on unchanged contents alone.
  whole[255] ^= 0xFF;
  EXPECT_TRUE(tell_diagnostics({0x81, 7, 0, 3, 256}, whole).good());
  EXPECT_EQ(answer({0x81, 7, 0, 3, 256}, 256), whole);
  EXPECT_EQ(answer({0x81, 0xEF}, 1), bytes{0});

  EXPECT_TRUE(tell_diagnostics({0x81, 6}, {}).good()) << "the activity is forgotten";
  EXPECT_TRUE(answer({0x81, 3}, 1).size()) << "a reset";
  EXPECT_EQ(answer({0x81, 0, 0}, 16).front(), 0xD0);
  // Sixteen bytes of 0x5A and a final zero.
  bytes challenge(17, 0x5A);
  challenge[16] = 0;
  EXPECT_TRUE(tell_diagnostics({0x81, 2}, challenge).good()) << log_tail();
  EXPECT_EQ(answer({0x81, 5}, 1024), bytes(1024));
}

class TarvoDiagnosticsTest : public Diagnosing<BackplaneTest> {
 protected:
  TarvoDiagnosticsTest() : Diagnosing(with_backplanes({backplane_kind::tarvo})) {}
};

TEST_F(TarvoDiagnosticsTest, TheBackplanesMicrocontrollerIsFound) {
  start();
  EXPECT_EQ(answer({0x83, 4, 0}, 4), (bytes{1, 0, 0, 0}));
  EXPECT_TRUE(tell_diagnostics({0x83, 2, 0, 5}, {}).good());
  EXPECT_EQ(leds(0), 8);
  // The drive fails while the light pattern is on. The fault must show at once and still be there
  // when pattern 0 ends the test.
  controller->cli("test fail_drive 0 7");
  EXPECT_TRUE(shows(0, led_fault));
  EXPECT_TRUE(tell_diagnostics({0x83, 2, 0, 0}, {}).good());
  EXPECT_TRUE(shows(0, led_fault)) << "the test is over";

  // Kept from before the reset. Only the first 4 of these 48 bytes are compared with what is read
  // afterwards.
  const bytes registers = answer({0x83, 0, 0}, 48);
  EXPECT_TRUE(tell_diagnostics({0x83, 3, 0}, {}).good());
  EXPECT_EQ(answer({0x83, 5, 0}, 4), bytes(4)) << "no activity since";
  EXPECT_TRUE(tell_diagnostics({0x83, 1, 0}, {}).good());
  EXPECT_EQ(part_of(answer({0x83, 0, 0}, 48), 0, 4), part_of(registers, 0, 4)) << "after a reset";
  EXPECT_EQ(answer({0x83, 0xEF}, 1), bytes{0});
}

}  // namespace
