// Which devices are found on which bus, how they are shown, and how they are addressed.
#include "hal_ostrel/i2c/i2c_discovery.h"
#include "hal_ostrel/i2c/i2c_engine.h"
#include "hal_ostrel/i2c/i2c_request.h"
#include "hal_ostrel/i2c/i2c_scan.h"
#include "project_ostrel/registers.h"
#include "tests/unit/i2c/i2c_fixture.h"

using host::logic_device_kind;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::Not;

namespace {

// 256 bytes are exactly what a single offset byte can address, so this shape needs no second one.
constexpr host::eeprom_shape small = {.size = 256, .page = 8, .offset_bytes = 1};

// Bytes 0 to 7 add up to 1 + 0xFF = 0x100, which is zero in eight bits. Byte 129 lies outside
// those first eight and marks the far end of the 130-byte read in the multiplexer test.
std::vector<uint8_t> backplane_contents() {
  std::vector<uint8_t> contents(256);
  contents[0] = 1;
  contents[7] = 0xFF;
  contents[129] = 0x43;
  return contents;
}

// Remembers what was written to it, transfer by transfer.
class recorder : public host::i2c_device {
 public:
  bool start(bool reading) override {
    // A start for reading keeps what was collected, so offset bytes sent ahead of a read stay part
    // of the same transfer.
    if (!reading) current_.clear();
    return true;
  }
  bool write(uint8_t byte) override {
    current_.push_back(byte);
    return true;
  }
  uint8_t read() override { return 0; }
  void stop() override {
    // The exchange empties current_ for the next transfer. A stop after no written byte records
    // nothing, so transfers that carry no bytes leave no entry.
    if (!current_.empty()) transfers.push_back(std::exchange(current_, {}));
  }

  std::vector<std::vector<uint8_t>> transfers;

 private:
  std::vector<uint8_t> current_;
};

class DiscoveryTest : public I2cTest {
 protected:
  host::eeprom backplane{small, backplane_contents()};
  // EEPROMs play the temperature sensors here: bytes 5 and 6 hold the temperature in sixteenths of
  // a degree, high byte first. 0x0190 is 400, and 400 / 16 gives the 25C that the scan prints.
  host::eeprom sensor{small, std::vector<uint8_t>{0, 0, 0, 0, 0, 0x01, 0x90}};
  // A negative value in 13 bits: 0x1F60 - 0x2000 is -160, and -160 / 16 is -10C.
  host::eeprom cold_sensor{small, std::vector<uint8_t>{0, 0, 0, 0, 0, 0x1F, 0x60}};
  host::i2c_mux mux;
};

TEST_F(DiscoveryTest, StartFindsBackplanesBehindSelectCodes) {
  device->bus(6).attach(0xA0, backplane);
  start();
  const std::string log = text();
  EXPECT_THAT(log, HasSubstr("I2C Init: Board=05d04b52 Arch:Vox10. Hal=3 Detail:QVD5\n"));
  EXPECT_THAT(log, HasSubstr("Nested mutex enabled: Sanity check: PASSED (0x0)\n"));
  EXPECT_THAT(log, HasSubstr("Local: B/T=1/1 A=a4 N/A        D=00 00"));
  EXPECT_THAT(log, HasSubstr("BPSnA: B/T=6/5 A=a0 IPMI 03    D=01 00 00 00 00 00 00 ff\n"));
  // The fixture's two local EEPROMs and the backplane.
  EXPECT_THAT(log, HasSubstr("3 total i2c devices were discovered on i2c bus\n"));
}

TEST_F(DiscoveryTest, AScanOfEverySelectionLooksBehindMultiplexers) {
  device->bus(5).attach(0x36, sensor);
  device->bus(6).attach(0xE2, mux);
  mux.channel(1).attach(0x36, cold_sensor);
  start();
  // text() hands out the log and empties it, so this call drops what start() printed and leaves
  // the scan's own output for the checks below.
  text();
  EXPECT_EQ(hal_i2c_scan(-2), 0u);
  const std::string log = text();
  EXPECT_THAT(log, HasSubstr("Scanning Bus with GPO 2:\n"));
  // The device on bus 5 is listed under GPO 2, and those on bus 6 under 3.
  EXPECT_THAT(log, HasSubstr("  Temp:  B/T=2/5 A=36 25C"));
  EXPECT_THAT(log, HasSubstr("  --> 1 (+0 skipped) i2c devices discovered on bus 2\n\n"));
  EXPECT_THAT(log, HasSubstr("    Temp:  B/T=3/5 A=36 -10C"));
  // The channel appears as its select mask: channel 1 is 1 << 1 = 0x02.
  EXPECT_THAT(log, HasSubstr("--> 1 more i2c devices discovered on mux=e2 channel=0x02\n\n"));
  // Two local EEPROMs, the sensor on bus 5, the multiplexer itself and the sensor behind it make
  // five.
  EXPECT_THAT(log, HasSubstr("**5 total i2c devices were discovered on all GPO busses**\n"));
  // The scan has to leave no bus selected and no channel joined, or later requests to the local
  // bus would reach devices of another one as well.
  EXPECT_EQ(register_read32(hal_adapter.select_reg), 0u);
  EXPECT_EQ(mux.read(), 0) << "a channel is still joined";
}

TEST_F(DiscoveryTest, AMultiplexerIsSwitchedForTheDeviceBehindIt) {
  // build() replaces the logic device and everything attached to it, so it has to come before
  // attach() and start().
  build({.device = logic_device_kind::qvd4_fet});
  device->bus(5).attach(0xE2, mux);
  mux.channel(3).attach(0xA0, backplane);
  start();
  // The scan entry supplies the defaults for this bus and address; the lines below add the route
  // through channel 3 of the multiplexer.
  i2c_device_entry entry = hal_i2c_scan_entry(5, 0xA0);
  entry.bus_type = i2c_bus_switched;
  entry.behind_mux = 1;
  entry.mux_address = 0xE2;
  entry.mux_select = 1 << 3;
  // A revert value other than zero shows at the end that it was really written: the multiplexer
  // must read 0x80, neither the 0x08 of the selection nor 0.
  entry.mux_revert = 1 << 7;
  uint8_t found[130];
  i2c_request request = {nullptr, &entry, found, 0, sizeof found, i2c_read};
  EXPECT_EQ(i2c_submit(&request), sizeof found);
  EXPECT_EQ(found[129], backplane_contents()[129]);
  EXPECT_EQ(mux.read(), 1 << 7);
}

// Runs the same checks on both kinds of QVD4.
class SwitchedBusTest : public DiscoveryTest,
                        public testing::WithParamInterface<logic_device_kind> {};

INSTANTIATE_TEST_SUITE_P(Qvd4, SwitchedBusTest,
                         testing::Values(logic_device_kind::qvd4_fet, logic_device_kind::qvd4_mux));

TEST_P(SwitchedBusTest, IsJoinedOnlyWhileARequestNeedsIt) {
  build({.device = GetParam()});
  device->bus(5).attach(0xA0, backplane);
  start();
  nvram_device_descriptor described = eeprom_at(5, 0xA0);
  // eeprom_at() describes two offset bytes and 32-byte pages, but the backplane has one offset
  // byte and 8-byte pages. With the wrong width the second offset byte would be taken for data.
  described.offset_width = 1;
  described.page_size = 8;
  const std::vector<uint8_t> data = pattern(20);
  // Bytes 3 to 22 cross the page borders at 8 and 16, so they fall into pieces of 5, 8 and 7
  // bytes.
  EXPECT_EQ(HAL_API_I2C_Write(described, 3, data.size(), data.data()), data.size());
  EXPECT_EQ(backplane.read_back(3, data.size()), data);

  // An absent device leaves no bus joined either: its neighbours would answer for the local ones.
  uint8_t byte;
  EXPECT_EQ(HAL_API_I2C_Read(eeprom_at(5, 0xA2), 0, 1, &byte), 0u);
  // The backplane answers to 0xA0 on bus 5 only. If it is detected without selecting that bus, the
  // bus is still joined.
  EXPECT_FALSE(i2c_detect_device(0xA0));

  // Nothing on bus 5 has address 0xA4, but the local EEPROM on bus 1 does, so even one byte read
  // here came from the wrong bus.
  EXPECT_EQ(HAL_API_I2C_Read(eeprom_at(5, 0xA4), 0, 1, &byte), 0u) << "read the local EEPROM";
}

struct transfer_case {
  uint32_t dev_kind;
  uint32_t offset_width;
  uint8_t address;
  std::vector<size_t> lengths;  // of the transfers, offset bytes included
};

// Sends the same 100 bytes from offset 30 with different kinds of entry and compares the transfers
// that reach the device.
TEST_F(DiscoveryTest, WritesAreSplitAtPagesAndCarryTheirOffset) {
  recorder written;
  for (const uint8_t address : {0xA2, 0x84}) device->bus(5).attach(address, written);
  start();
  std::vector<uint8_t> data = pattern(100);
  // With 32-byte pages the data ends at offset 129 and splits into 2 + 32 + 32 + 32 + 2 bytes. Two
  // offset bytes make each piece two longer, hence 4, 34, 34, 34, 4. Unpaged devices get
  // everything at once: 100 + 1 offset byte, and at address 0x84 one check byte more.
  const transfer_case cases[] = {
      {i2c_paged_memory, i2c_two_offset_bytes, 0xA2, {4, 34, 34, 34, 4}},
      {i2c_unpaged, i2c_one_offset_byte, 0xA2, {101}},
      {i2c_unpaged, i2c_one_offset_byte, 0x84, {102}},
      {i2c_no_write_cycle, i2c_no_offset, 0xA2, {2, 32, 32, 32, 2}},
  };
  for (const transfer_case& each : cases) {
    i2c_device_entry entry = {.dev_kind = each.dev_kind,
                              .address = each.address,
                              .page_size = 32,
                              .offset_width = each.offset_width,
                              .bus_type = i2c_bus_numbered,
                              .bus = 5};
    i2c_request request = {nullptr, &entry, data.data(), 30, 100, i2c_write};
    // Drops what start() or the case before has sent.
    written.transfers.clear();
    // The result counts data bytes only, not the offset bytes that the recorder sees.
    EXPECT_EQ(i2c_submit(&request), 100u);
    std::vector<size_t> lengths;
    for (const auto& transfer : written.transfers) lengths.push_back(transfer.size());
    EXPECT_EQ(lengths, each.lengths);
    if (each.address == 0x84) {
      EXPECT_EQ(written.transfers[0][0], 30);
      // Address, offset and check byte add up to zero in eight bits: 0x84 is 132, 132 + 30 = 162,
      // and the check byte is 256 - 162 = 94.
      EXPECT_EQ(written.transfers[0][1], uint8_t(-(30 + 0x84))) << "the offset's check byte";
    }
  }
}

}  // namespace
