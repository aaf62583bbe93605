// The host tells how its drive connectors are wired.
#include <gmock/gmock.h>

#include "src/hw/board/board_id.h"
#include "tests/system/fixtures/unit_fixture.h"

using namespace host;
using namespace std::chrono_literals;
using testing::HasSubstr;
using testing::Not;

namespace {

class PortMapTest : public ControllerTest {
 protected:
  PortMapTest() {
    host_port_map& map = server.shared_info().port_map;
    map.signature = port_map_signature;
    map.version = 1;
    map.record_count = 2;
    map.record[0] = {0xFE, 0x20, 2, 0, 0, 0, 1, 0, {}, 0, 3, {}, 0xDC};
    map.record[1] = {0xFE, 0x20, 3, 0, 0, 0, 2, 0, {}, 4, 7, {}, 0xD2};
  }
};

TEST_F(PortMapTest, GivesTheBoardItsConnectors) {
  start();
  EXPECT_THAT(controller->log(), HasSubstr("internal ports=2 signals=2\n"));
  EXPECT_THAT(controller->log(), HasSubstr("int_phy_map  {000F,00F0,0000,"));
  const std::string connectors = controller->cli("hw board connector");
  EXPECT_THAT(connectors, HasSubstr("Internal Connector 1:"));
  EXPECT_THAT(connectors, Not(HasSubstr("Internal Connector 2:")));
}

TEST_F(PortMapTest, ABadOneIsReplacedByTheBuiltInConnectors) {
  server.shared_info().port_map.record[1].checksum++;
  start();
  EXPECT_THAT(controller->log(), HasSubstr("ALERT: HPM does not look complete."));
  EXPECT_THAT(controller->cli("hw board connector"), HasSubstr("Internal Connector 4:"));
}

class UnmappedPortTest : public UnitTest {
 protected:
  static server_options server_with_14_ports() {
    server_options options = server_with_disks(14);
    options.ahci = {{.board_id = board_8_6_split_a}, {.board_id = board_8_6_split_b, .ports = 6}};
    options.connectors = {{1, 0, 3}, {2, 4, 7}, {3, 8, 11}};
    return options;
  }
  UnmappedPortTest() : UnitTest(server_with_14_ports()) {}
};

TEST_F(UnmappedPortTest, DisksWithoutAConnectorStayThroughARescanAndCanBeReplaced) {
  start();
  create({.level = raid_level::raid1, .members = {12, 13}});
  write(0, 64);
  EXPECT_TRUE(controller->run({.cdb = {2, 0}, .type = 1}).good());
  sleep_for(10s);
  EXPECT_EQ(unit().state(), unit_state::ok);
  server.drive(13).replace();
  wait_for(unit_state::degraded);
  wait_for(unit_state::ok);
  EXPECT_TRUE(holds(0, 64));
}

// A backplane behind two multiplexers on bus 5, and one on bus 6 whose multiplexer isn't in the
// map.
class SwitchedBackplaneTest : public PortMapTest {
 protected:
  SwitchedBackplaneTest() {
    host_port_map_record& behind_muxes = server.shared_info().port_map.record[0];
    behind_muxes.second_mux = 0xE2;
    behind_muxes.third_mux = 0xE4;
    behind_muxes.mux_channels = 0x38;  // channel 3 of the second, channel 4 of the third
    behind_muxes.checksum -= 0xE2 + 0xE4 + 0x38;

    host::logic_device& logic = server.logic();
    logic.bus(5).attach(0xE2, second_);
    second_.channel(2).attach(0xE4, third_);
    third_.channel(3).attach(0xA0, mapped);
    logic.bus(6).attach(0xE6, other_);
    other_.channel(0).attach(0xA0, unmapped_);
    logic.bus(7).attach(0xA0, unmapped_);
  }
  ~SwitchedBackplaneTest() override { controller.reset(); }  // before its devices

  static constexpr host::eeprom_shape small = {.size = 256, .page = 8, .offset_bytes = 1};
  host::eeprom mapped{small, std::vector<uint8_t>{0x11, 0x22, 0x33, 0x44}};

 private:
  host::eeprom unmapped_{small};
  host::i2c_mux second_, third_, other_;
};

TEST_F(SwitchedBackplaneTest, IsReachedThroughItsMultiplexers) {
  start();
  EXPECT_THAT(controller->cli("hal i2c direct_read 5 0xa0 0 1 0 4"),
              HasSubstr(" 0x0000:11 22 33 44"));
  EXPECT_THAT(controller->cli("hal i2c direct_write 5 0xa0 0 1 2 0x55"), HasSubstr("Succeeded"));
  EXPECT_EQ(mapped.read_back(2, 1)[0], 0x55);
  EXPECT_THAT(controller->cli("hal i2c direct_read 8 0xa0 0 1 0 4"),
              HasSubstr("bad HPM match! bus=8 type=3 numRecords=2\n"));
}

TEST_F(SwitchedBackplaneTest, IsFoundByTheScansOfTheMap) {
  server.adapter_table().secondary[0].board_id = board_8_6_split_a;
  start();
  EXPECT_THAT(controller->log(), HasSubstr("BPSnA: B/T=7/5")) << "before the map is known";
  EXPECT_THAT(controller->cli("hal i2c discover"), Not(HasSubstr("B/T=7/5")));

  const std::string scan = controller->cli("hal i2c scan hpm");
  EXPECT_THAT(scan, HasSubstr("  --> 1 total i2c devices on this hpm entry\n"));
  EXPECT_THAT(scan, HasSubstr("**3 total i2c devices were discovered on all hpm busses**\n"));
  EXPECT_THAT(controller->cli("hal i2c scan dev 0xa0"),
              HasSubstr("** 2 total i2c devices were discovered with addr 0xa0 **\n"));
}

}  // namespace
