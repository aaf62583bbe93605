// Which board the stack finds, and its connectors.
#include "src/hw/board/board.h"

#include <gmock/gmock.h>

#include <algorithm>

#include "hal_ostrel/hw/adapter_table.h"
#include "src/hw/board/board_definitions.h"
#include "src/hw/board/board_id.h"
#include "tests/support/machine_fixture.h"

using testing::ElementsAre;
using testing::HasSubstr;
using testing::Not;

namespace {

// Stands in for the host: the tests fill the global adapter table, let the stack define its board
// from it, and look at hw_board and the log.
class BoardTest : public MachineTest {
 protected:
  BoardTest() {
    hal_host_adapter_table = {};
    pci_header& own = hal_host_adapter_table.adapter.pci;
    // A board number carries the subsystem vendor in its lower 16 bits and the subsystem device in
    // its upper 16.
    own.subsystem_vendor_id = board_qvd5 & 0xFFFF;
    own.subsystem_id = board_qvd5 >> 16;
  }

  // Returns the log.
  std::string define_with(const std::vector<uint32_t>& secondary_boards) {
    host_adapter_table& table = hal_host_adapter_table;
    // The count tells the full size of the list even if the table can't hold it, so a test can
    // claim more entries than are written.
    table.secondary_count = static_cast<uint8_t>(secondary_boards.size());
    for (size_t i = 0; i < secondary_boards.size() && i < secondary_adapter_limit; i++)
      table.secondary[i].board_id = secondary_boards[i];
    text();
    board_define();
    return text();
  }
  void build(const phy_to_connector_map& map) { board_build_connectors(map); }
};

// Boards that aren't AHCI controllers are passed over, as the NVMe one in the fourth case. A later
// controller that disagrees is logged but changes nothing, and without a known one the 8-6 split
// is taken.
TEST_F(BoardTest, TheFirstAhciControllerDecidesTheArchitecture) {
  const struct {
    std::vector<uint32_t> boards;
    uint32_t architecture;
    const char* log;
  } cases[] = {
      {{board_amd}, architecture_amd, "Board mode is: AMD\n"},
      {{board_8_6_split_a, board_8_6_split_b}, architecture_8_6_split, "Board mode is: 8-6 Split"},
      {{board_8_6_split_a, board_6_4_split_a}, architecture_8_6_split, "Conflicting AHCI"},
      {{board_nvme, board_8_0_split}, architecture_8_0_split, "Board mode is: 8-0 Split"},
      {{0xBAD}, architecture_8_6_split, "Unknown secondary device type. entry=0 SSID=00000bad!\n"},
      {{}, architecture_8_6_split, "Unknown Architecture!  Defaulting to 8-6 split"},
  };
  for (const auto& one : cases) {
    const std::string log = define_with(one.boards);
    EXPECT_EQ(board_architecture, one.architecture) << log;
    EXPECT_THAT(log, HasSubstr(one.log));
    // The complaint about an unknown device must appear in the 0xBAD case and in no other; an NVMe
    // board or an empty list doesn't cause it.
    EXPECT_EQ(log.find("Unknown secondary") != std::string::npos,
              one.boards == std::vector<uint32_t>{0xBAD});
  }
  define_with(std::vector<uint32_t>(255, board_amd));  // the host's list has 10 entries
}

TEST_F(BoardTest, EveryBoardHasItsNvramsAndBackplanes) {
  define_with({board_8_6_split_a});
  EXPECT_EQ(hw_board.get_nv_params(nvram_local)->address, 0xA4);
  EXPECT_EQ(hw_board.get_nv_params(nvram_i2c_multiplexer), nullptr);
  EXPECT_EQ(hw_board.get_nv_params(nvram_cache), nullptr);
  uint8_t buses[board_port_limit];
  // The 9 marks entries that the call doesn't write.
  std::fill(std::begin(buses), std::end(buses), 9);
  uint32_t count = board_port_limit;
  hw_board.get_backplane_i2c_buses(buses, &count);
  // All eight groups are counted, though only the first three have a bus.
  EXPECT_EQ(count, 8u);
  EXPECT_THAT(buses, ElementsAre(5, 6, 7, 9, 9, 9, 9, 9)) << "groups without a bus are left alone";

  define_with({board_8_0_split});
  EXPECT_EQ(hw_board.get_nv_params(nvram_i2c_multiplexer)->address, 0xE0);
  EXPECT_EQ(hw_board.get_int_backplane_map(), 3u);
  std::fill(std::begin(buses), std::end(buses), 9);
  // The count still holds 8 from the call before, which is also the size of the array.
  hw_board.get_backplane_i2c_buses(buses, &count);
  EXPECT_EQ(count, 2u);
  EXPECT_THAT(buses, ElementsAre(5, 6, 9, 9, 9, 9, 9, 9));
}

TEST_F(BoardTest, ConnectorsAreFoundByTheirPhys) {
  define_with({board_8_6_split_a});
  // The masks have 4 + 4 + 2 + 2 + 2 bits, which makes the 14 phys expected below.
  build(internal_connectors(3, {0x000F, 0x00F0, 0x0300, 0x0C00, 0x3000}));
  EXPECT_EQ(hw_board.number_of_phys, 14);
  EXPECT_EQ(hw_board.max_direct_attached, 14u);
  EXPECT_EQ(hw_board.internal_signal_group_count, 8);

  // Phys 4 and 5 are only half of the second connector, 0x00F0, yet they are enough to find it.
  // The call clears the phys it has dealt with from the mask.
  uint32_t phys = 0x30;
  EXPECT_EQ(board_take_connector_for_phys(&phys), 1);
  EXPECT_EQ(phys, 0u);
  // Phy 16 is in no connector, so the mask must come back as it was.
  phys = 0x10000;
  EXPECT_EQ(board_take_connector_for_phys(&phys), board_no_connector);
  EXPECT_EQ(phys, 0x10000u);

  EXPECT_EQ(board_get_int_connector_for_phy(9)->index, 2);
  EXPECT_EQ(board_get_int_connector_for_phy(31), nullptr);
  // A name fills both characters and has no terminator, hence the explicit length when the strings
  // are made.
  char name[2];
  board_get_connector_name(name, board_get_int_connector_for_phy(0));
  EXPECT_EQ(std::string(name, 2), "1I");
  // The five connectors have the indexes 0 to 4, so 5 is the first without a name.
  board_get_connector_name(name, board_get_connector_by_index(5));
  EXPECT_EQ(std::string(name, 2), "??");
}

TEST_F(BoardTest, ConnectorRecordsStayInPlace) {
  define_with({board_amd});
  phy_to_connector_map map = internal_connectors(1, {0x0F});
  map.external_ports = 1;
  // Phys 14 and 15, which with the four internal ones make 6.
  map.ext_phy_map[0] = 0xC000;
  build(map);
  EXPECT_EQ(hw_board.number_of_phys, 6);
  EXPECT_EQ(hw_board.max_direct_attached, 8u) << "what such boards advertise";
  // External connectors are numbered from 8, behind the room for eight internal ones, however few
  // of those exist.
  const board_connector* const external = board_get_connector_by_index(8);
  ASSERT_NE(external, nullptr);

  // Building again must reuse the same record, or pointers taken before would no longer show the
  // current connector.
  build(map);
  EXPECT_EQ(board_get_connector_by_index(8), external);
  // One more port than the arrays have room for. The count must not become 9.
  map.internal_ports = board_port_limit + 1;
  build(map);
  EXPECT_EQ(hw_board.internal_connector_count, 1) << "no map has so many";
}

}  // namespace
