// Raw bytes of the controller's memories and of its backplanes, for service tools.
#include <gtest/gtest.h>

#include "src/base/management_codes.h"
#include "tests/system/fixtures/backplane_fixture.h"

using namespace host;

namespace {

using bytes = std::vector<uint8_t>;

// Raw bytes are read from and written to the memories of the controller and its backplanes, and
// compared with what the simulated hardware holds. An access describes one request, a read unless
// it says otherwise, and pass_through turns it into a command. expect_refusals runs a table of
// requests that must fail and compares their status and sense data. The inventory command is
// checked against the same memories.
struct access {
  uint8_t device;
  uint16_t offset;
  size_t length;
  bool writes = false;
};

// Offset and length go into the command with the high byte first: offset 0x1FFE becomes 0x1F,
// 0xFE. Reads and writes differ only in byte 3, and the buffer serves both directions.
reply pass_through(Controller& controller, const access& asked, const buffer& data) {
  const auto high = [](size_t number) { return uint8_t(number >> 8); };
  return controller.run(
      {.cdb = {0x26, 0, asked.device, asked.writes, high(asked.offset), uint8_t(asked.offset),
               BMIC_I2C_NVRAM_PASSTHRU, high(asked.length), uint8_t(asked.length)},
       .data = data});
}

struct refused_access {
  const char* title;
  access asked;
  uint16_t status;
  uint8_t key, asc;
};

void expect_refusals(Controller& controller, const std::vector<refused_access>& refusals) {
  for (const refused_access& expected : refusals) {
    SCOPED_TRACE(expected.title);
    // The buffer is larger than the lengths in the tables, so a refusal comes from the request and
    // not from a lack of room.
    const reply answer = pass_through(controller, expected.asked, buffer(64));
    EXPECT_EQ(answer.command_status, expected.status);
    EXPECT_EQ(answer.sense_key(), expected.key);
    EXPECT_EQ(answer.asc(), expected.asc);
  }
}

bytes inventory(Controller& controller, size_t length) {
  buffer data(1964);
  EXPECT_TRUE(controller.read_management(BMIC_GET_BP_INVENTORY, data).good());
  return data.bytes(length);
}

using NvramPassThroughTest = ControllerTest;

TEST_F(NvramPassThroughTest, TheControllersOwnMemoriesAreReached) {
  start();
  const buffer version(4);
  ASSERT_TRUE(pass_through(*controller, {0, 6, 4}, version).good());
  EXPECT_EQ(version.bytes(4), (bytes{3, 0, 0, 0}));
  // The access at 0x1FFE covers 0x1FFE to 0x2001, so it is its end that must be checked and not
  // just its start. The write to the bootstrap table differs from the rest: it fails with a target
  // status and other sense data.
  expect_refusals(*controller,
                  {{"nothing", {0, 0, 0}, command_invalid, 5, 0x24},
                   {"a device that nobody knows", {9, 0, 4}, command_invalid, 5, 0x26},
                   {"a device that the board lacks", {1, 0, 4}, command_invalid, 5, 0x26},
                   {"the end of the memory", {0, 0x1FFE, 4}, command_invalid, 5, 0x26},
                   {"a connector without a backplane", {4, 0, 4}, command_invalid, 5, 0x26},
                   {"the bootstrap table", {3, 0, 4, true}, command_target_status, 3, 0x11}});
  // Bytes 2 and 3 are the total length, lowest byte first. Without a backplane that is the
  // header's own 4 bytes.
  EXPECT_EQ(inventory(*controller, 4), (bytes{1, 0, 4, 0}));
}

using BackplaneMemoryTest = BackplaneTest;

TEST_F(BackplaneMemoryTest, TheBoxOfABackplaneIsDescribed) {
  start();
  buffer box(1288);
  ASSERT_TRUE(controller->read_management(BMIC_SENSE_BUS_PARAMS, box).good());
  const bytes data = box.bytes(1288);
  EXPECT_EQ(data[266], 4) << "bays";
  EXPECT_EQ(data[325], 4) << "reached over I2C";
  EXPECT_EQ(bytes(data.begin() + 214, data.begin() + 217), (bytes{'1', 'I', 0x0F}))
      << "its connector, and its drives";
  buffer drive(2560);
  // Drive 2 sits in bay 3, because bays are counted from one.
  ASSERT_TRUE(controller->read_management(BMIC_ID_PHYS_DRIVE, drive, {2}).good());
  EXPECT_EQ(drive.data()[115], 3) << "the bay";
  EXPECT_EQ(drive.data()[452], 3);
  EXPECT_EQ(drive.data()[1220], 0) << "the box";
  EXPECT_EQ(drive.data()[1863], 1) << "a genuine carrier";
}

TEST_F(BackplaneMemoryTest, ABackplanesMemoryIsReachedAndListed) {
  start();
  eeprom& memory = server.backplane_at(0).memory();
  // The record is read from the simulated memory directly, past the controller, to have something
  // independent to compare with.
  const bytes record = memory.read_back(0, 128);
  const buffer data(128);
  ASSERT_TRUE(pass_through(*controller, {4, 0, 128}, data).good());
  EXPECT_EQ(data.bytes(128), record);

  const bytes listed = inventory(*controller, 4 + 140);
  // The length is 144: a header of 4 bytes, 12 bytes about the backplane and its record of 128
  // bytes.
  EXPECT_EQ(bytes(listed.begin(), listed.begin() + 16),
            (bytes{1, 0, 144, 0, 1, 0xA0, 0, 1, 0, 0, 0, 0, 0, 0, 0, 0}));
  EXPECT_EQ(bytes(listed.begin() + 16, listed.end()), record);

  // One offset byte reaches no further: such a write would land on the record.
  expect_refusals(*controller, {{"behind its end", {4, 0x100, 4, true}, command_invalid, 5, 0x26}});
  // Offset 0x100 cut to one byte would be 0, the start of the record.
  EXPECT_EQ(memory.read_back(0, 128), record);
  // Offset 200 lies behind the 128 bytes of the record, so this write leaves the record whole.
  ASSERT_TRUE(pass_through(*controller, {4, 200, 2, true}, buffer(bytes{7, 8})).good());
  EXPECT_EQ(memory.read_back(200, 2), (bytes{7, 8}));
}

}  // namespace
