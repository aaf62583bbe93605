// Host commands in, answers out.
#include <gmock/gmock.h>

#include <cstring>
#include <map>
#include <random>
#include <set>

#include "src/base/management_codes.h"
#include "src/base/scsi_codes.h"
#include "tests/support/sense.h"
#include "tests/system/fixtures/controller_fixture.h"

using namespace host;
using testing::ElementsAre;
using testing::HasSubstr;

namespace {

using bytes = std::vector<uint8_t>;

// Six zero bytes, since the opcode of TEST UNIT READY is 0.
const bytes test_unit_ready(6);
// Reads one block from address 0.
const bytes read_10 = {0x28, 0, 0, 0, 0, 0, 0, 0, 1, 0};

class HostCommandTest : public ControllerTest {
 protected:
  void SetUp() override { start(); }

  // Reads one 32-bit word from a fresh copy of the table. The offset may be at most 192, as the
  // table has 196 bytes and the word takes 4.
  uint32_t configuration_word(uint32_t offset) {
    uint8_t table[196];
    controller->call(
        [&](const ts_interface& entries) { entries.ts_get_cfg_table(table, sizeof table); });
    uint32_t word;
    std::memcpy(&word, table + offset, sizeof word);
    return word;
  }
};

TEST_F(HostCommandTest, TheConfigurationTableTellsWhatTheStackSupports) {
  const std::map<uint32_t, uint32_t> words = {
      {0, 0x53534943},  {4, 3},         {8, 0x86000142}, {12, 0x100},  {16, 0x100},
      {32, 0x400},      {36, 0x200000}, {64, 0x20},      {68, 0x20},   {72, 0xE},
      {76, 0x20},       {80, 0x20},     {92, 9},         {96, 0},      {100, 0x383DF},
      {112, 0x77F0000}, {120, 0x3BF},   {156, 0x800},    {176, 0x110}, {192, 0}};
  for (const auto& [offset, word] : words) {
    EXPECT_EQ(configuration_word(offset), word) << "at " << offset;
  }
}

TEST_F(HostCommandTest, AGoodCommandWritesNoErrorInformation) {
  EXPECT_TRUE(controller->run({.cdb = test_unit_ready}).good());
}

TEST_F(HostCommandTest, ARefusalTellsTheHostAndTheLog) {
  const host::reply answer = controller->run({.cdb = {0x26, 0, 0, 0, 0, 0, 0xA3, 0, 0x10, 0}});
  EXPECT_TRUE(answer.error_written);
  EXPECT_EQ(answer.scsi_status, 2);
  EXPECT_EQ(answer.command_status, 1);
  EXPECT_EQ(answer.residual, 0u);
  EXPECT_EQ(answer.sense, sense(5, 0x20));
  EXPECT_THAT(controller->log(),
              HasSubstr("ALERT: Invalid BMIC command: name=SENSE_TH_STATUS req_type=0x00000003 "
                        "cmd=0xA3 opcode=0x26 BMIC Cmd=0xA3\n"));
  // An opcode without a name is logged too, with nothing after "name=".
  controller->run({.cdb = {0xEE}});
  EXPECT_THAT(controller->log(), HasSubstr("ALERT: Invalid SCSI command: name= req_type=0x01000003 "
                                           "cmd=0x90 opcode=0xEE\n"));
}

// One command and the full answer expected for it. A refusal takes one of two forms: sense data
// with a target status, or the invalid status with a code and a value. The two helpers below fill
// in whichever half is unused with empty values, and the test checks that half as well.
struct refusal {
  const char* title;
  command sent;
  uint16_t command_status;
  bytes sense;
  uint16_t code;  // of an invalid command
  uint32_t value;
};

refusal with_sense(const char* title, command sent, bytes sense) {
  return {title, std::move(sent), command_target_status, std::move(sense), 0, 0};
}
refusal invalid(const char* title, command sent, uint16_t code, uint32_t value) {
  return {title, std::move(sent), command_invalid, {}, code, value};
}

TEST_F(HostCommandTest, RefusesWhatItCannotDo) {
  const buffer block(512);
  // Six blocks of 512 bytes need 3072 bytes, while the buffer has 512. Unit 0 does not exist
  // either, so the expected code also shows that the memory is checked before the unit.
  const bytes read_6_blocks_of_nothing = {0x08, 0, 0, 0, 6, 0};
  const refusal refusals[] = {
      with_sense("an opcode that nobody knows", {.cdb = {0xEE}}, sense(5, 0x20)),
      with_sense("a read of the controller", {.cdb = read_10}, sense(5, 0x20)),
      with_sense("a drive by its address", {.lun = {0, 0, 1, 0}, .cdb = {0x12}}, sense(5, 0x20)),
      invalid("a message of no kind", {.cdb = {9}, .type = 1}, 0x1801, 9),
      with_sense("a management command in a long CDB", {.cdb = {0xC0, 0x11}}, sense(5, 0x20)),
      with_sense("a management command to a unit",
                 {.lun = unit_lun(0), .cdb = {0x26, 0, 0, 0, 0, 0, 0x11}}, sense(5, 0x20)),
      with_sense("a read of a unit that isn't there",
                 {.lun = unit_lun(0), .cdb = read_10, .data = block}, sense(5, 0x68)),
      with_sense("a unit that isn't there", {.lun = unit_lun(70), .cdb = test_unit_ready},
                 sense(5, 0x25)),
      invalid("a LUN address of no kind", {.lun = {0, 1, 0, 0x40}, .cdb = {0x12}}, 0x0C08,
              0x40000100),
      invalid("a request of no type", {.cdb = {0x12}, .type = 2}, 0x1501, 2),
      invalid("a management command to unit 64", {.cdb = {0x26, 64, 0, 0, 0, 0, 0x11}}, 0x1901, 64),
      invalid("a read with too little memory",
              {.lun = unit_lun(0), .cdb = read_6_blocks_of_nothing, .data = block}, 0x3400, 0),
      invalid("more elements than a command may have",
              {.cdb = test_unit_ready, .data = block, .sg_total = 545}, 0x0202, 545),
  };
  for (const refusal& expected : refusals) {
    SCOPED_TRACE(expected.title);
    const host::reply answer = controller->run(expected.sent);
    EXPECT_TRUE(answer.error_written);
    EXPECT_EQ(answer.command_status, expected.command_status);
    EXPECT_EQ(answer.sense, expected.sense);
    // The error information holds the code in bytes 2-3 and the value in bytes 4-7, low byte
    // first. The LUN address of no kind, code 0x0C08 with value 0x40000100, thus gives 0, 0, 08,
    // 0C, 00, 01, 00, 40.
    const auto low = [](uint32_t value, int byte) { return uint8_t(value >> 8 * byte); };
    const uint32_t value = expected.value;
    EXPECT_THAT(answer.info,
                ElementsAre(0, 0, low(expected.code, 0), low(expected.code, 1), low(value, 0),
                            low(value, 1), low(value, 2), low(value, 3)));
  }
}

TEST_F(HostCommandTest, TakesAsManyElementsAsACommandMayHave) {
  // The refusal test sends 545, one more than this, so the two tests together fix the limit.
  constexpr uint16_t most = 544;
  const buffer data(most);
  const auto element = [&](uint32_t i) {
    return scatter_gather_element{data.bus_address(i), 1, 0};
  };
  // 63 elements, one that points to the rest, and the rest.
  const buffer segment((most - 64) * sizeof(scatter_gather_element));
  std::vector<scatter_gather_element> list;
  for (uint32_t i = 0; i < 63; i++) list.push_back(element(i));
  // The chain element counts towards the total: 63 + 1 + 480 = 544. Its length is that of the
  // segment in bytes, not a number of elements.
  list.push_back({segment.bus_address(), static_cast<uint32_t>(segment.size()), sg_chain});
  for (uint32_t i = 0; i < most - 64; i++) {
    // Continues where the first list stopped, so the segment describes bytes 63 to 542 of the
    // data.
    const scatter_gather_element next = element(63 + i);
    std::memcpy(segment.data() + i * sizeof next, &next, sizeof next);
  }
  EXPECT_TRUE(
      controller->run({.cdb = test_unit_ready, .data = data, .elements = list, .sg_total = most})
          .good());
}

// What the stack must refuse as long as there are no units, whatever it learns to do.
bool must_fail(const command& command) {
  // Built once from the stack's own command lists, on first use. The language guarantees that this
  // happens once even when the four storm threads arrive together. The flag in the key keeps
  // management codes apart from SCSI opcodes of the same number.
  static const auto named = [] {
    std::map<std::pair<bool, uint8_t>, bool> commands;
#define NAMED_MANAGEMENT(name, code, data, paired) commands[{true, code}] = true;
#define NAMED_SCSI(name, opcode, length, flags) commands[{false, opcode}] = true;
    MANAGEMENT_COMMANDS(NAMED_MANAGEMENT)
    SCSI_OPCODES(NAMED_SCSI)
#undef NAMED_MANAGEMENT
#undef NAMED_SCSI
    return commands;
  }();
  // Needs a CDB of at least 7 bytes, because a management command has its code in byte 6.
  // any_command() makes them 16 bytes long.
  const uint8_t opcode = command.cdb[0];
  const bool management = opcode == 0x26 || opcode == 0x27;
  const uint8_t code = management ? command.cdb[6] : opcode;
  static const std::set<uint8_t> reads_and_writes = {0x08, 0x0A, 0x28, 0x2A,
                                                     0x88, 0x8A, 0xA8, 0xAA};
  const bool reads_or_writes =
      management ? code == 0x20 || code == 0x30 || code == 0x31 : reads_and_writes.contains(opcode);
  // False promises nothing: a command with a known name may succeed or fail. Only reads, writes
  // and unnamed codes are certain to fail while there is no unit.
  return reads_or_writes || !named.contains({management, code});
}

// Draws everything but the code at random. The same generator state gives the same command, which
// makes a storm repeatable from its seed.
command any_command(std::mt19937& random, uint8_t code) {
  static constexpr size_t sizes[] = {0, 1, 3, 4, 16, 64, 512, 1000, 4096, 16384, 65536};
  command result;
  result.cdb.resize(16);
  for (uint8_t& byte : result.cdb) byte = uint8_t(random());
  // Half of the commands carry the code as a management command in byte 6, the others as the
  // opcode itself.
  if (random() % 2) {
    result.cdb[0] = 0x26 + random() % 2;
    result.cdb[6] = code;
  } else {
    result.cdb[0] = code;
  }
  // A command that waits for an event may stay open for hours.
  if (code == 0xD0) result.cdb[2] = result.cdb[3] = 1;
  // Units run from 0 to 79, so some lie beyond 63, the highest that a management command may name.
  if (random() % 4 == 0) result.lun = unit_lun(random() % 80);
  if (random() % 16 == 0) {
    // One command in 16 gets a wholly random address, which need not be of any valid kind.
    for (uint8_t& byte : result.lun) byte = uint8_t(random());
  }
  // Size 0 leaves the command without a buffer.
  if (const size_t size = sizes[random() % std::size(sizes)]) result.data = buffer(bytes(size));
  return result;
}

// A reset ends this life, and random options and faults make all other commands fail on purpose.
bool ends_the_test(const command& sent) {
  // The long opcodes have their code in byte 1, the others in byte 6. Byte 6 is examined whatever
  // the opcode is, so a few ordinary SCSI commands are skipped as well.
  const bool long_management = sent.cdb[0] == 0xC0 || sent.cdb[0] == 0xC1;
  const uint8_t code = sent.cdb[long_management ? 1 : 6];
  return code == BMIC_RESET_CONTROLLER || code == BMIC_SET_DIAGS_OPTIONS ||
         code == BMIC_INJECT_FAULTS;
}

// Every code, from four threads at once.
void storm(Server& server, Controller& controller, uint32_t seed) {
  for (uint32_t thread = 0; thread < 4; thread++) {
    server.kernel().spawn("host " + std::to_string(thread), [&controller, seed, thread] {
      // Four consecutive seeds belong to each storm, so no two threads share a sequence, not even
      // across neighbouring storm seeds.
      std::mt19937 random(seed * 4 + thread);
      // Each thread goes through all 256 codes from a different start. Thread 3 counts from 3 to
      // 258, and the cast turns the last three into 0, 1 and 2.
      for (uint32_t code = thread; code < 256 + thread; code++) {
        const command sent = any_command(random, uint8_t(code));
        if (ends_the_test(sent)) continue;
        const host::reply answer = controller.run(sent);
        if (must_fail(sent)) {
          EXPECT_TRUE(answer.error_written) << testing::PrintToString(sent.cdb);
        }
      }
    });
  }
  // The threads use the controller by reference, so they must have ended before the caller
  // destroys it.
  server.kernel().join_spawned();
}

// What is free in every pool but the background's work list, which has something every second.
std::string pools(Controller& controller) {
  const std::string text = controller.cli("show mem_info");
  const size_t table = text.find("LPRAM");
  if (table == std::string::npos) return "no answer";
  // Keeps the text from "LPRAM" up to the background's row, so that two calls can be compared as
  // strings.
  return text.substr(table, text.find("Bkgnd Task") - table);
}

// On the real clock the threads interleave differently from run to run, so the seed fixes the
// commands but not their order.
TEST(WallClockHostCommandTest, EveryCommandCompletesOnce) {
  Server server(server_on_wall_clock());
  Controller controller(server);
  ASSERT_TRUE(controller.start());
  storm(server, controller, 1);
  EXPECT_EQ(controller.complaints(), "");
  EXPECT_EQ(controller.commands_in_flight(), 0u);
}

TEST(HostCommandStormTest, EveryCommandCompletesOnce) {
  for (const uint64_t seed : seeds(100)) {
    SCOPED_TRACE(seed);
    // With the simulated clock the same seed drives both the machine and the commands.
    Server server({.machine = {.clock = clock_kind::simulated, .seed = seed}});
    Controller controller(server);
    ASSERT_TRUE(controller.start());
    // Taken after the start and before the first command, so any difference after the storm is
    // something that a command did not give back.
    const std::string before = pools(controller);
    storm(server, controller, seed);
    EXPECT_EQ(pools(controller), before);
    EXPECT_EQ(controller.complaints(), "");
    EXPECT_EQ(controller.commands_in_flight(), 0u);
    // Stops at the first seed that fails, so its messages are not buried under those of later
    // seeds.
    if (testing::Test::HasFailure()) return;
  }
}

}  // namespace
