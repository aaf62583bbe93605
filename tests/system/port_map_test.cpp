// The host tells how its drive connectors are wired.
#include <gmock/gmock.h>

#include "tests/system/controller_fixture.h"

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
    // The last byte brings the sum of the values to a multiple of 256: 0xFE + 0x20 + 2 + 1 + 3 +
    // 0xDC is 0x200.
    map.record[0] = {0xFE, 0x20, 2, 0, 0, 0, 1, 0, {}, 0, 3, {}, 0xDC};
    map.record[1] = {0xFE, 0x20, 3, 0, 0, 0, 2, 0, {}, 4, 7, {}, 0xD2};
  }
};

TEST_F(PortMapTest, GivesTheBoardItsConnectors) {
  start();
  EXPECT_THAT(controller->log(), HasSubstr("internal ports=2 signals=2\n"));
  // The records' phy ranges 0 to 3 and 4 to 7 show up as the masks 000F and 00F0.
  EXPECT_THAT(controller->log(), HasSubstr("int_phy_map  {000F,00F0,0000,"));
  const std::string connectors = controller->cli("hw board connector");
  EXPECT_THAT(connectors, HasSubstr("Internal Connector 1:"));
  EXPECT_THAT(connectors, Not(HasSubstr("Internal Connector 2:")));
}

TEST_F(PortMapTest, ABadOneIsReplacedByTheBuiltInConnectors) {
  // One more makes the record's sum 0x201, so the check must fail.
  server.shared_info().port_map.record[1].checksum++;
  start();
  EXPECT_THAT(controller->log(), HasSubstr("ALERT: HPM does not look complete."));
  // One bad record discards the whole map: two records could not give a fourth connector.
  EXPECT_THAT(controller->cli("hw board connector"), HasSubstr("Internal Connector 4:"));
}

}  // namespace
