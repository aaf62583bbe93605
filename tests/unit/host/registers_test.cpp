/*
 * Maps a window of 0x1100 bytes that belongs to a mocked device and reaches into it through the
 * register functions. An access must arrive at the mock with its offset, width and value, or end
 * the process if it hits no device. The mock is strict, so an access that no test expects is a
 * failure too.
 */
#include "host/hardware/registers.h"

#include <gmock/gmock.h>

#include "project_ostrel/registers.h"
#include "tests/support/machine_fixture.h"

namespace {

using testing::Return;

struct device : host::register_window {
  MOCK_METHOD(uint32_t, read, (uint64_t offset, unsigned bytes), (override));
  MOCK_METHOD(void, write, (uint64_t offset, unsigned bytes, uint32_t value), (override));
};

class RegistersTest : public MachineTest {
 protected:
  // Runs before model is destroyed, so the window doesn't outlive the device behind it.
  ~RegistersTest() override { host::unmap_registers(registers); }

  testing::StrictMock<device> model;
  uint8_t* registers = static_cast<uint8_t*>(host::map_registers(model, 0x1100));
};

TEST_F(RegistersTest, EveryAccessReachesTheDevice) {
  EXPECT_CALL(model, write(0x10FC, 4, 0x80000002)).Times(2);
  EXPECT_CALL(model, write(2, 2, 0xFFFF));
  EXPECT_CALL(model, write(1, 1, 0xFF));
  EXPECT_CALL(model, read(0x1004, 4)).WillOnce(Return(5));
  EXPECT_CALL(model, read(0, 1)).WillOnce(Return(0x1FF));
  register_write32(registers + 0x10FC, 0x80000002);
  register_write32(registers + 0x10FC, 0x80000002);
  register_write16(registers + 2, 0xFFFF);
  register_write8(registers + 1, 0xFF);
  EXPECT_EQ(register_read32(registers + 0x1004), 5u);
  EXPECT_EQ(register_read8(registers), 0xFF);
}

TEST_F(RegistersTest, AccessesThatHitNoDeviceEndTheTest) {
  // Four bytes from 0x10FE would end at 0x1102, past the window's 0x1100.
  EXPECT_DEATH(register_read32(registers + 0x10FE), "where no device is");
  EXPECT_DEATH(register_write8(&model, 0), "where no device is");
  EXPECT_DEATH(*static_cast<volatile uint8_t*>(registers), "");
}

}  // namespace
