/*
 * Drives the simulated EEPROM byte by byte, as the master on its bus would, and compares what its
 * memory holds afterwards. A transfer is a start, the offset with its high byte first, the data
 * and a stop. After the stop a start gets no acknowledge until the write cycle is over, so a test
 * polls before its next transfer.
 */
#include "host/hardware/eeprom.h"

#include <gtest/gtest.h>
#include <unistd.h>

#include <filesystem>

namespace {

using bytes = std::vector<uint8_t>;

// One transfer: offset, then data. False as soon as a byte gets no acknowledge.
bool write(host::eeprom& device, uint16_t offset, const bytes& data) {
  bool acknowledged =
      device.start(false) && device.write(offset >> 8) && device.write(offset & 0xFF);
  for (size_t i = 0; acknowledged && i < data.size(); i++) acknowledged = device.write(data[i]);
  device.stop();
  return acknowledged;
}

void finish_write_cycle(host::eeprom& device) {
  while (!device.start(false)) {
  }
  device.stop();
}

TEST(Eeprom, WritesWrapInTheirPageAndTakeAWhile) {
  host::eeprom device({.size = 128, .page = 32, .offset_bytes = 2});
  EXPECT_TRUE(write(device, 30, {1, 2, 3, 4}));
  EXPECT_FALSE(write(device, 64, {9})) << "answers during its write cycle";
  finish_write_cycle(device);
  // Offsets 30 and 31 take 1 and 2; there the page of 32 bytes ends, so 3 and 4 land at 0 and 1,
  // not at 32 and 33.
  EXPECT_EQ(device.read_back(30, 4), (bytes{1, 2, 0, 0}));
  EXPECT_EQ(device.read_back(0, 3), (bytes{3, 4, 0}));
  EXPECT_EQ(device.pages_written(), 1u);
}

TEST(Eeprom, StoresOnlyWhatEndedWithAStopWhilePowerWasOn) {
  host::eeprom device;
  device.start(false);
  for (const uint8_t byte : {0, 0, 7}) device.write(byte);
  device.power_cycle();
  device.stop();
  EXPECT_EQ(device.read_back(0, 1), (bytes{0}));
}

TEST(Eeprom, ItsFileSurvives) {
  const std::filesystem::path file =
      std::filesystem::path(testing::TempDir()) / ("eeprom-" + std::to_string(getpid()));
  {
    host::eeprom device({}, bytes{5, 6}, file);
    EXPECT_TRUE(write(device, 1, {7, 8}));
  }
  // What the file holds wins over the initial byte 1.
  EXPECT_EQ(host::eeprom({}, bytes{1}, file).read_back(0, 4), (bytes{5, 7, 8, 0}));
  std::filesystem::resize_file(file, 100);
  EXPECT_THROW(host::eeprom({}, {}, file), std::runtime_error);
  std::filesystem::remove(file);
}

}  // namespace
