// What configuration tools learn about the controller, its drives and its boxes.
#include <gmock/gmock.h>

#include "tests/system/fixtures/config_fixture.h"

using namespace host;
using testing::HasSubstr;

namespace {

// Reads what the controller tells of itself, its drives, feature pages, boxes and connectors, and
// compares chosen bytes of each reply. The helper sense expects success and returns the whole
// buffer, and expect_parts checks pieces of it by offset. Where the status or the residual is
// itself in question, as with refusals, the tests call read_management directly. The size of a
// disk here comes back in the reply about a drive.
constexpr uint64_t disk_blocks = 0x200000;

class IdentifyTest : public ConfigTest {
 protected:
  IdentifyTest() : ConfigTest(server_with_disks(3, disk_blocks - reserved_blocks)) { start(); }

  // The reply to a command with these bytes from 2 on in its CDB.
  bytes sense(management_code code, size_t room, const bytes& cdb_2_to_5 = {}) {
    buffer data(room);
    const reply answer = controller->read_management(code, data, cdb_2_to_5);
    // A failure is noted but doesn't end the test: the buffer is returned as it is, and later
    // comparisons may fail as a result.
    EXPECT_TRUE(answer.good()) << answer.text();
    return data.bytes(room);
  }
};

struct expectation {
  size_t offset;
  bytes value;
};
// Only the listed ranges are compared, so bytes between them may change without a test noticing.
void expect_parts(const bytes& data, const std::vector<expectation>& parts) {
  for (const expectation& part : parts) {
    EXPECT_EQ(part_of(data, part.offset, part.value.size()), part.value) << "at " << part.offset;
  }
}

TEST_F(IdentifyTest, TheControllerTellsWhatItIsAndWhatItHas) {
  // Byte 0 counts the units and bytes 1 to 4 hold the signature of the configuration. All five are
  // zero until a unit is created.
  const bytes before = sense(BMIC_ID_CTLR, 471);
  expect_parts(before, {{0, bytes(5)},
                        {5, {'2', '.', '0', '2'}},
                        {54, {7, 0, 0, 0}},
                        {184, {0x04, 0xA2, 0x53, 0x24}},
                        {196, {0xD7, 1, 0, 0, 'K', 'R', 'V', ' '}},
                        {286, {0x68, 0x47, 0x49, 0x09}},
                        {455, {7, 0, 0, 0}}});

  create({.level = raid_level::raid1, .members = {0, 1}});
  // This drive belongs to no unit, so the count below stays 1.
  server.drive(2).unplug();
  const bytes after = sense(BMIC_ID_CTLR, 471);
  EXPECT_EQ(after[0], 1);
  EXPECT_NE(number_in(after, 1, 4), 0u) << "the configuration has a signature";
}

TEST_F(IdentifyTest, ADriveTellsWhereItSitsAndWhatItIsUsedFor) {
  create({.level = raid_level::raid1, .members = {0, 1}, .spares = {2}});
  // The lowest byte comes first: 0, 2 at offset 2 is 512, the size of a block, and 0, 0, 0x20, 0
  // at offset 4 is 0x200000, which is disk_blocks.
  expect_parts(sense(BMIC_ID_PHYS_DRIVE, 2560, {1}),
               {{0, {0, 1, 0, 2, 0, 0, 0x20, 0}},
                {103, {1}},
                {130, {0x00, 0x08, 0x1F, 0, 0, 0, 0, 0, 0x50, 0x05, 0, 0}}});
  EXPECT_EQ(sense(BMIC_ID_PHYS_DRIVE, 2560, {1})[104] & 0x60, 0x20) << "a member";
  // A spare has both bits of the mask set, a member only the lower one.
  EXPECT_EQ(sense(BMIC_ID_PHYS_DRIVE, 2560, {2})[104] & 0x60, 0x60) << "a spare";

  // A drive number without a drive still has a good reply, with zeros where a present drive tells
  // about itself. Only a number out of range, such as 32, is refused.
  expect_parts(sense(BMIC_ID_PHYS_DRIVE, 2560, {20}), {{8, bytes(4)}, {103, {0}}, {1792, {0xFF}}});

  const std::string shown = controller->cli("bmic id_phys_drive pdrive=1");
  EXPECT_THAT(shown, HasSubstr("D001\n"));
  EXPECT_THAT(shown, HasSubstr("ris_size"));
}

TEST_F(IdentifyTest, FeaturePagesFollowEachOtherAndTellHowMuchRoomTheyNeed) {
  // The third byte is the length with the header: 4 for the header, 4 for the head of page 2 and 8
  // for its content make 16.
  EXPECT_EQ(sense(BMIC_SENSE_FEATURES, 16, {2, 0xFF}),
            (bytes{2, 0xFF, 16, 0, 2, 1, 8, 0, 0x3E, 0xDB, 7, 0, 0x0B, 2, 0, 0}));
  // With the header if all pages fit, else without.
  const std::map<size_t, uint8_t> length_by_room = {{512, 113}, {113, 113}, {112, 109}, {4, 109}};
  // All pages need 113 bytes. With room for 112 the reply says 109, which is 113 less the 4 of the
  // header.
  for (const auto& [room, length] : length_by_room) {
    EXPECT_EQ(sense(BMIC_SENSE_FEATURES, room, {0xFF, 0xFF})[2], length) << room;
  }
  // By page and sub-page.
  const bytes all = sense(BMIC_SENSE_FEATURES, 512, {0xFF, 0xFF});
  std::vector<std::pair<int, int>> pages;
  // Each page has a head of 4 bytes whose third byte is the length of the rest. The walk starts
  // behind the reply's header and ends at the total, which fits into one byte here.
  for (size_t at = 4; at < all[2]; at += 4 + all[at + 2]) pages.push_back({all[at], all[at + 1]});
  EXPECT_THAT(pages, testing::ElementsAre(std::pair(1, 1), std::pair(2, 1), std::pair(3, 1),
                                          std::pair(4, 1), std::pair(4, 2), std::pair(5, 1),
                                          std::pair(6, 1), std::pair(8, 1), std::pair(10, 1),
                                          std::pair(12, 1), std::pair(14, 1), std::pair(14, 2),
                                          std::pair(14, 3), std::pair(14, 4), std::pair(14, 5)));
  // A page that doesn't exist is no error: only the header comes, with length 4.
  EXPECT_EQ(sense(BMIC_SENSE_FEATURES, 8, {11, 0xFF}), (bytes{11, 0xFF, 4, 0, 0, 0, 0, 0}));
  EXPECT_THAT(controller->cli("bmic sense_features"),
              HasSubstr("(0x01) Requery of a device is supported\n"));
}

TEST_F(IdentifyTest, TheComponentSaysWhenTheHostsRoomWasAnother) {
  struct {
    size_t room;
    uint16_t status;
    uint32_t residual;
  } const cases[] = {
      {64, command_underrun, 39}, {25, command_success, 0}, {10, command_overrun, 15}};
  // The reply has 25 bytes: 4 of header and the 21 told at offset 3. Room for 64 leaves 39 unused,
  // and room for 10 lacks 15.
  for (const auto& expected : cases) {
    buffer data(expected.room);
    const reply answer =
        controller->read_management(BMIC_SYSTEM_COMPONENT_INFORMATION, data, {0xFF, 0xFF});
    EXPECT_EQ(answer.command_status, expected.status);
    EXPECT_EQ(answer.residual, expected.residual);
    // Even after an overrun the part that fits has been delivered.
    EXPECT_EQ(data.bytes(10), (bytes{0xFF, 0xFF, 0, 21, 1, 0, 0, 1, 3, 1}));
  }
}

TEST_F(IdentifyTest, BoxesAndConnectorsAreDescribed) {
  // Nothing is known of a box that isn't there.
  expect_parts(sense(BMIC_SENSE_BUS_PARAMS, 1288, {0, 0, 0, 15}),
               {{0, bytes(128)}, {412, {0x08, 5, 0, 0, 0, 0, 32, 0}}, {1276, bytes(12)}});
  // The connector's name, 1I, stands in two places, at 504 and at 1584.
  expect_parts(sense(BMIC_SENSE_SUBSYS, 1744),
               {{492, {4, 0}},
                {496, {0x0F, 0, 0, 0, 0, 0, 0, 0, '1', 'I', 0, 0, 0xF0}},
                {704, {0xD0, 6, 0, 0, ' ', ' ', ' ', ' ', ' ', ' ', ' ', ' ', 0, 0, 1}},
                {740, {' ', ' ', ' ', ' ', ' ', ' ', ' ', '$', 1}},
                {1584, {'1', 'I'}}});
}

// A refusal is known by the status of the command as well as by its sense data, since some end as
// invalid commands and others with a status from the target.
struct refused_inquiry {
  management_code code;
  bytes cdb_2_to_5;
  size_t room;
  uint16_t status;
  uint8_t key, asc;
};

// Box 16 is one past the last that is answered above, and 3 bytes are one too few for the header
// of the feature pages.
TEST_F(IdentifyTest, WhatIsntThereIsRefused) {
  const refused_inquiry refusals[] = {
      {BMIC_ID_PHYS_DRIVE, {32}, 2560, command_invalid, 5, 0x25},
      {BMIC_SENSE_BUS_PARAMS, {0, 0, 0, 16}, 1288, command_invalid, 5, 0x24},
      {BMIC_SENSE_FEATURES, {1, 1}, 3, command_target_status, 3, 0x11},
      {BMIC_SYSTEM_COMPONENT_INFORMATION, {1, 1}, 3, command_target_status, 5, 0x24},
  };
  for (const refused_inquiry& expected : refusals) {
    SCOPED_TRACE(expected.code);
    buffer data(expected.room);
    const reply answer = controller->read_management(expected.code, data, expected.cdb_2_to_5);
    EXPECT_EQ(answer.command_status, expected.status);
    EXPECT_EQ(answer.sense_key(), expected.key);
    EXPECT_EQ(answer.asc(), expected.asc);
  }
}

}  // namespace
