// What configuration tools learn about the controller, its drives and its boxes.
#include <gmock/gmock.h>

#include "tests/system/fixtures/config_fixture.h"

using namespace host;
using testing::HasSubstr;

namespace {

constexpr uint64_t disk_blocks = 0x200000;

class IdentifyTest : public ConfigTest {
 protected:
  IdentifyTest() : ConfigTest(server_with_disks(3, disk_blocks - reserved_blocks)) { start(); }

  // The reply to a command with these bytes from 2 on in its CDB.
  bytes sense(management_code code, size_t room, const bytes& cdb_2_to_5 = {}) {
    buffer data(room);
    const reply answer = controller->read_management(code, data, cdb_2_to_5);
    EXPECT_TRUE(answer.good()) << answer.text();
    return data.bytes(room);
  }
};

struct expectation {
  size_t offset;
  bytes value;
};
void expect_parts(const bytes& data, const std::vector<expectation>& parts) {
  for (const expectation& part : parts) {
    EXPECT_EQ(part_of(data, part.offset, part.value.size()), part.value) << "at " << part.offset;
  }
}

TEST_F(IdentifyTest, TheControllerTellsWhatItIsAndWhatItHas) {
  const bytes before = sense(BMIC_ID_CTLR, 471);
  expect_parts(before, {{0, bytes(5)},
                        {5, {'2', '.', '0', '2'}},
                        {54, {7, 0, 0, 0}},
                        {184, {0x04, 0xA2, 0x53, 0x24}},
                        {196, {0xD7, 1, 0, 0, 'K', 'R', 'V', ' '}},
                        {286, {0x68, 0x47, 0x49, 0x09}},
                        {455, {7, 0, 0, 0}}});

  create({.level = raid_level::raid1, .members = {0, 1}});
  server.drive(2).unplug();
  const bytes after = sense(BMIC_ID_CTLR, 471);
  EXPECT_EQ(after[0], 1);
  EXPECT_NE(number_in(after, 1, 4), 0u) << "the configuration has a signature";
}

TEST_F(IdentifyTest, ADriveTellsWhereItSitsAndWhatItIsUsedFor) {
  create({.level = raid_level::raid1, .members = {0, 1}, .spares = {2}});
  expect_parts(sense(BMIC_ID_PHYS_DRIVE, 2560, {1}),
               {{0, {0, 1, 0, 2, 0, 0, 0x20, 0}},
                {103, {1}},
                {130, {0x00, 0x08, 0x1F, 0, 0, 0, 0, 0, 0x50, 0x05, 0, 0}}});
  EXPECT_EQ(sense(BMIC_ID_PHYS_DRIVE, 2560, {1})[104] & 0x60, 0x20) << "a member";
  EXPECT_EQ(sense(BMIC_ID_PHYS_DRIVE, 2560, {2})[104] & 0x60, 0x60) << "a spare";

  expect_parts(sense(BMIC_ID_PHYS_DRIVE, 2560, {20}), {{8, bytes(4)}, {103, {0}}, {1792, {0xFF}}});
  buffer data(2560);
  const reply answer = controller->read_management(BMIC_ID_PHYS_DRIVE, data, {32});
  EXPECT_EQ(answer.command_status, command_invalid);
  EXPECT_EQ(answer.sense_key(), 5);
  EXPECT_EQ(answer.asc(), 0x25);

  const std::string shown = controller->cli("bmic id_phys_drive pdrive=1");
  EXPECT_THAT(shown, HasSubstr("D001\n"));
  EXPECT_THAT(shown, HasSubstr("ris_size"));
}

}  // namespace
