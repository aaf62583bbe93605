// The host's port map comes from outside the stack: good ones describe the connectors, bad ones may
// do no harm.
#include <gmock/gmock.h>

#include <vector>

#include "hal_ostrel/hw/host_port_map.h"
#include "hal_ostrel/misc/checksum.h"
#include "src/hw/board/board.h"
#include "src/hw/board/board_id.h"
#include "tests/support/machine_fixture.h"

using testing::Each;
using testing::ElementsAre;
using testing::HasSubstr;

namespace {

// Makes a record valid: the start byte is set first because it is part of the sum, and the
// checksum is cleared so that its old value doesn't enter it. All bytes then add up to 0, and a
// record may be sealed again after a change.
host_port_map_record sealed(host_port_map_record record) {
  record.start = port_map_record_start;
  record.checksum = 0;
  record.checksum = checksum_byte(&record, sizeof record);
  return record;
}

// The type is in the upper half of its byte. The phys run from first_phy to last_phy, both
// included.
host_port_map_record sata(uint8_t connector, uint8_t first_phy, uint8_t last_phy,
                          uint8_t select_code) {
  host_port_map_record record = {};
  record.type_and_letter = port_map_sata << 4;
  record.select_code = select_code;
  record.connector = connector;
  record.first = first_phy;
  record.last = last_phy;
  return sealed(record);
}

// In these records the field last isn't the end of a range but carries the swap flag.
host_port_map_record nvme(uint8_t connector, uint8_t select_code, uint8_t raid = 1,
                          uint8_t last = 0) {
  host_port_map_record record = {};
  record.type_and_letter = port_map_nvme << 4;
  record.select_code = select_code;
  record.connector = connector;
  record.raid = raid;
  record.last = last;
  return sealed(record);
}

// Converts lists of records without the checks that hpm_parse makes on the whole map. The results
// stay in the members, and the architecture is set anew for each test, as one of them changes it.
class PortMapTest : public MachineTest {
 protected:
  PortMapTest() { board_architecture = architecture_8_6_split; }

  // The list is copied into the map's fixed array, so it must not be longer than
  // port_map_record_limit.
  bool convert(const std::vector<host_port_map_record>& list) {
    host_port_map map = {};
    map.record_count = static_cast<uint32_t>(list.size());
    std::copy(list.begin(), list.end(), map.record);
    return hpm_convert(map, next_nvme_bus, records, connectors);
  }

  // The first bus that an NVMe connector may get.
  uint8_t next_nvme_bus = 20;
  port_map_records records;
  phy_to_connector_map connectors;
};

TEST_F(PortMapTest, TwoSataConnectors) {
  // Written out byte by byte and not sealed, so the checksum rule is tested against fixed numbers:
  // 0xFE + 0x20 + 2 + 1 + 3 + 0xDC is 512, which is 0 in eight bits.
  const host_port_map_record first = {0xFE, 0x20, 2, 0, 0, 0, 1, 0, {}, 0, 3, {}, 0xDC};
  const host_port_map_record second = {0xFE, 0x20, 3, 0, 0, 0, 2, 0, {}, 4, 7, {}, 0xD2};
  ASSERT_TRUE(convert({first, second}));
  const std::string log = text();
  for (const char* line : {"Start=00 End=03 PhyMap=0000000f", "Start=04 End=07 PhyMap=000000f0",
                           "Bus=05 Mx1=02", "Bus=06 Mx1=03"})
    EXPECT_THAT(log, HasSubstr(line));

  EXPECT_EQ(connectors.internal_ports, 2);
  EXPECT_EQ(connectors.internal_signals, 2);
  EXPECT_THAT(connectors.int_phy_map, ElementsAre(0xF, 0xF0, 0, 0, 0, 0, 0, 0));
  // Names have two characters each and stand side by side; the third connector is unused and keeps
  // its question marks.
  EXPECT_EQ(std::string(connectors.int_conn_id[0], 6), "1I2I??");
  EXPECT_EQ(records.sata_raid.map, 3u);
}

TEST_F(PortMapTest, RecordsOfOnePathShareItsBus) {
  // The first two records have the same select code 2 and so share bus 5, the bus of the first
  // one's phys. They also count as a single signal.
  ASSERT_TRUE(convert({sata(1, 0, 3, 2), sata(2, 4, 7, 2), sata(3, 12, 15, 4), sata(4, 8, 9, 0)}));
  EXPECT_EQ(records.record[1].bus, 5);
  EXPECT_EQ(records.record[2].bus, 0) << "no signal group reaches phy 15";
  EXPECT_EQ(records.record[3].bus, 0) << "no I2C path";
  EXPECT_EQ(connectors.internal_ports, 4);
  EXPECT_EQ(connectors.internal_signals, 1);
}

TEST_F(PortMapTest, PhysAreThoseOfTheRecordInAnyOrderAndWithGaps) {
  // The connectors keep the order of the records, though the first has the highest phys.
  ASSERT_TRUE(convert({sata(3, 8, 11, 4), sata(1, 0, 1, 2), sata(2, 2, 3, 2)}));
  EXPECT_THAT(std::vector(connectors.int_phy_map, connectors.int_phy_map + 3),
              ElementsAre(0xF00, 0x3, 0xC));
  // A signal group covers four phys. Phys 0 and 1 of one connector and 2 and 3 of the other
  // together fill group 0, nothing is on 4 to 7, and 8 to 11 are group 2.
  EXPECT_EQ(hpm_phys_of_signal_group(records, 0), 0xFu) << "two connectors of one backplane";
  EXPECT_EQ(hpm_phys_of_signal_group(records, 1), 0u);
  EXPECT_EQ(hpm_phys_of_signal_group(records, 2), 0xF00u);
  board_build_connectors(connectors);
  EXPECT_EQ(hw_board.max_direct_attached, 14u) << "the board has more ports than the map";
}

TEST_F(PortMapTest, BusesFollowThePhysButOnAmdBoardsTheRecords) {
  // Phys 8 to 11 are group 2 and get bus 5 + 2, although their record comes first.
  ASSERT_TRUE(convert({sata(1, 8, 11, 2), sata(2, 0, 3, 3)}));
  EXPECT_EQ(records.record[0].bus, 7);
  EXPECT_EQ(records.record[1].bus, 5);
  // On AMD boards the same records get 5 and 6 in the order in which they stand.
  board_architecture = architecture_amd;
  ASSERT_TRUE(convert({sata(1, 8, 11, 2), sata(2, 0, 3, 3)}));
  EXPECT_EQ(records.record[0].bus, 5);
  EXPECT_EQ(records.record[1].bus, 6);
}

TEST_F(PortMapTest, TwoNvmePhysOfOneConnector) {
  constexpr uint8_t swap = 1;
  // Records 0 and 1 are the two phys of connector 1. NVMe phys are numbered from 14, behind those
  // of the 8-6 split, and the flag in the first record exchanges 14 and 15.
  ASSERT_TRUE(convert({nvme(1, 5, 1, swap), nvme(1, 5), nvme(2, 6, 0), nvme(3, 7)}));
  EXPECT_EQ(records.record[0].phy_number, 15);
  EXPECT_EQ(records.record[1].phy_number, 14);
  EXPECT_THAT(text(), HasSubstr("Swapping NVMe PHYs 14<->15"));
  EXPECT_EQ(connectors.external_ports, 2) << "a connector without RAID isn't the stack's";
  // The connector without RAID takes no phy either, so the next one gets phy 16.
  EXPECT_THAT(std::vector(connectors.ext_phy_map, connectors.ext_phy_map + 2),
              ElementsAre(0xC000, 0x10000));
  EXPECT_EQ(records.nvme_all.map, 7u);
  EXPECT_EQ(records.nvme_raid.map, 3u);
  // It does take a bus, though: the three connectors have 20, 21 and 22.
  EXPECT_EQ(records.record[3].bus, 22);
  // Bits 14, 15 and 16, the phys of the three records with RAID.
  EXPECT_EQ(records.raid_drives, 0x1C000u);
}

TEST_F(PortMapTest, MoreConnectorsThanTheBoardHasRoomFor) {
  std::vector<host_port_map_record> list;
  // The codes run from 1 to 15 and leave out 0, which would mean that there is no path.
  for (uint8_t i = 0; i < 20; i++) list.push_back(sata(i, 0, 0, i % 15 + 1));
  for (uint8_t i = 0; i < 38; i++) list.push_back(nvme(i, i % 15 + 1));
  ASSERT_TRUE(convert(list));
  EXPECT_EQ(connectors.internal_ports, board_port_limit);
  EXPECT_EQ(connectors.external_ports, board_port_limit);
  EXPECT_EQ(records.nvme_all.map, 0xFFFu);
  // The NVMe records start at index 20 and take one bus each from 20 on. Record 39 gets the last,
  // and the records after it get the mark for none.
  EXPECT_EQ(records.record[39].bus, 39);
  EXPECT_EQ(records.record[40].bus, 0xFF) << "the buses are used up";
}

TEST_F(PortMapTest, ImpossiblePhysCountAsNone) {
  // A range that ends before it starts and one of 64 phys give an empty mask. Phys 0 to 31 just
  // fit, and there the mask must fill all 32 bits; a range of one phy is valid too.
  ASSERT_TRUE(convert({sata(1, 5, 4, 2), sata(2, 0, 63, 3), sata(3, 0, 31, 4), sata(4, 0, 0, 5)}));
  EXPECT_THAT(std::vector(connectors.int_phy_map, connectors.int_phy_map + 4),
              ElementsAre(0, 0, 0xFFFFFFFF, 1));
}

TEST_F(PortMapTest, AMapWithABadRecordIsRefused) {
  host_port_map_record bad_sum = sata(1, 0, 3, 2);
  bad_sum.checksum++;
  host_port_map_record bad_start = sata(1, 0, 3, 2);
  bad_start.start--;
  // Makes up for the lower start byte: the sum is right again, so only the start byte can be the
  // reason for the refusal.
  bad_start.checksum++;
  host_port_map_record unknown_type = sata(1, 0, 3, 2);
  unknown_type.type_and_letter = 0x30;

  // One bad record spoils the whole map, even behind a good one.
  EXPECT_FALSE(convert({sata(1, 0, 3, 2), bad_sum}));
  EXPECT_THAT(text(), HasSubstr("Bad checksum host port map record 1\n"));
  EXPECT_FALSE(convert({bad_start}));
  EXPECT_THAT(text(), HasSubstr("Invalid record start byte. Entry 0\n"));
  // The type was changed after sealing, so the record is sealed once more. An unknown type is only
  // logged and the map is still taken.
  EXPECT_TRUE(convert({sealed(unknown_type)}));
  EXPECT_THAT(text(), HasSubstr("Record [00] type Unknown (0x3)\n"));
}

TEST_F(PortMapTest, AMapOfAnotherKindOrSizeIsRefused) {
  phy_to_connector_map untouched = internal_connectors(1, {7});
  host_port_map map = {};
  map.signature = port_map_signature;
  // The record itself is good, so the refusals below come from the header.
  map.record[0] = sata(1, 0, 3, 2);
  // Refused means both that the call reports an error and that no records can be had afterwards.
  const auto refused = [&](uint32_t version, uint32_t count) {
    map.version = version;
    map.record_count = count;
    return hpm_parse(&map, untouched) == 1 && !hpm_records();
  };
  EXPECT_TRUE(refused(11, 1));
  EXPECT_TRUE(refused(10, 0));
  EXPECT_TRUE(refused(10, port_map_record_limit + 1));
  // With such a count, a size worked out in 32 bits would wrap around to something small.
  EXPECT_TRUE(refused(10, 0xFFFFFFFF));
  map.signature++;
  EXPECT_TRUE(refused(10, 1));
  EXPECT_EQ(hpm_parse(nullptr, untouched), 1u);
}

}  // namespace
