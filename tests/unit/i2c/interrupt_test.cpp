// The device's interrupts, its set-up at run time, and many tasks at once.
#include <thread>

#include "hal_ostrel/hw/hal_interrupts.h"
#include "hal_ostrel/i2c/i2c_discovery.h"
#include "hal_ostrel/i2c/i2c_request.h"
#include "hal_ostrel/i2c/i2c_scan.h"
#include "hal_ostrel/i2c/i2c_start.h"
#include "project_ostrel/locks.h"
#include "project_ostrel/registers.h"
#include "project_ostrel/stop.h"
#include "tests/unit/i2c/i2c_fixture.h"

using host::logic_device_kind;
using testing::HasSubstr;

namespace {

const nvram_device_descriptor local_nvram = eeprom_at(1, 0xA4);
const nvram_device_descriptor boot_nvram = eeprom_at(1, 0xAC);

// Writes and reads back its own part of a device again and again; false when that ever failed.
bool keeps_its_data(const nvram_device_descriptor& device, uint32_t offset, uint32_t rounds) {
  for (uint32_t round = 0; round < rounds; round++) {
    // The seed moves with each round, so data left from the round before can't pass for the new.
    const std::vector<uint8_t> written = pattern(50, static_cast<uint8_t>(offset + round));
    std::vector<uint8_t> found(written.size());
    // A short write ends the check before the read, and a short read before the comparison.
    if (HAL_API_I2C_Write(device, offset, written.size(), written.data()) != written.size() ||
        HAL_API_I2C_Read(device, offset, found.size(), found.data()) != found.size() ||
        found != written)
      return false;
  }
  return true;
}

class InterruptTest : public I2cTest {
 protected:
  using I2cTest::I2cTest;

  // Four tasks write 50 bytes each, 100 apart: the even ones at 2000 and 2200 of the bootstrap
  // EEPROM, the odd ones at 2100 and 2300 of the local one. No two parts overlap, so wrong data
  // means that requests got mixed up.
  void run_tasks(uint32_t rounds) {
    for (uint32_t i = 0; i < 4; i++)
      machine.spawn("task", [=] {
        // i is captured by value, because the loop moves on before the task is done with it.
        EXPECT_TRUE(keeps_its_data(i % 2 ? local_nvram : boot_nvram, 2000 + 100 * i, rounds));
      });
    machine.join_spawned();
  }
};

TEST_F(InterruptTest, OfAQvd5EndWithTheFirstLineInterrupt) {
  build({logic_device_kind::qvd5, completion::line_interrupt});
  start();
  EXPECT_THAT(text(), HasSubstr("QVD5 switching to polling method. orig int=1\n"));
  EXPECT_EQ(register_read32(hal_adapter.int_enable_reg), 0u);
  // Read before the handler is called, as the handler has to return this same value. It must also
  // print nothing, since the switch to polling is reported once.
  const uint32_t status = register_read32(hal_adapter.int_status_reg);
  EXPECT_EQ(hal_line_interrupt(nullptr, 0, 0, 0), status);
  EXPECT_EQ(text(), "");
}

TEST_F(InterruptTest, AreLeftToOtherDevicesWhileAQvd4IsMasked) {
  build({logic_device_kind::qvd4_fet, completion::line_interrupt});
  start();
  // Zero tells the host that the interrupt wasn't this device's.
  EXPECT_EQ(hal_adapter.operations.line_interrupt(hal_adapter, 1, 0, 0), 0u);
}

TEST_F(InterruptTest, ArriveBeforeAndWithoutTheirDeferredCalls) {
  // Has to be set before start(), which creates the deferred calls. The handler must still claim
  // its interrupt, and requests must still complete, without one.
  machine.fail_creations("deferred call", 1);
  start();
  EXPECT_THAT(text(), HasSubstr("Unable to initialize QVD DPC!\n"));
  EXPECT_EQ(hal_msix_interrupt(nullptr, 0, 0, 0), 1u);
  EXPECT_TRUE(keeps_its_data(local_nvram, 0, 1));
}

TEST_F(InterruptTest, TasksShareTheBus) {
  start();
  run_tasks(5);
}

TEST_F(InterruptTest, RequestsWaitOrFailWhileTheDeviceIsSetUpAgain) {
  start();
  bool done = false;
  machine.spawn("task", [&] {
    uint8_t found[300];
    while (!done) {
      const uint32_t length = HAL_API_I2C_Read(local_nvram, 0, sizeof found, found);
      // A request may fail as a whole while the device is set up again, but a part of the 300
      // bytes must never be reported.
      EXPECT_TRUE(length == 0 || length == sizeof found) << length;
    }
  });
  for (int i = 0; i < 10; i++) {
    OS_thread_sleep(3);
    {
      // Holding the bus mutex keeps transfers out while the device is reset under them. The block
      // ends the guard before hal_i2c_start() runs.
      const mutex_guard no_traffic(hal_i2c.doz_i2c_mutex);
      hal_device_init();
    }
    EXPECT_EQ(hal_i2c_start(), 0u);
  }
  // The task loops until it sees this, so it has to be set before the join.
  done = true;
  machine.join_spawned();
  EXPECT_TRUE(keeps_its_data(local_nvram, 0, 1));
}

// Lines are shared: the host calls for every device's interrupt.
TEST_F(InterruptTest, OfOtherDevicesArriveWhileTheDeviceIsStoppedOrSetUpAgain) {
  start();
  bool done = false;
  machine.spawn("another device", [&] {
    while (!done) {
      hal_line_interrupt(nullptr, 0, 0, 0);
      OS_stall_us(1);
    }
  });
  for (int i = 0; i < 50; i++) {
    // Odd rounds stop the adapter first, even rounds set it up while it still runs, so interrupts
    // meet both ways.
    if (i % 2) stop_hal_adapter();
    hal_device_init();
    OS_thread_sleep(1);
  }
  done = true;
  machine.join_spawned();
}

// Somebody who waited for the bus must see that there is none any more.
TEST_F(InterruptTest, WhoWaitsForTheBusFindsItGoneAfterAStop) {
  start();
  {
    // Taken before the tasks are spawned, so that they have to wait for the bus. The sleep gives
    // them time to get there, the adapter is stopped with the mutex still held, and only the end
    // of the block lets them go on.
    const mutex_guard traffic(hal_i2c.doz_i2c_mutex);
    // 1 is the scan's failure; a scan that ran returns 0. The other tasks only have to come back,
    // or the join below would not end.
    machine.spawn("scan", [] { EXPECT_EQ(hal_i2c_scan(5), 1u); });
    machine.spawn("scan of all", [] { hal_i2c_scan(-2); });
    machine.spawn("discovery", [] { hal_i2c_discover(); });
    machine.spawn("topology", [] { HAL_API_I2C_UpdateTopology(); });
    OS_thread_sleep(5);
    stop_hal_adapter();
  }
  machine.join_spawned();
  EXPECT_EQ(hal_adapter.operations.reset_bus, nullptr);
}

// Repeats the sharing test on the wall clock instead of simulated time, with twice the rounds.
class WallClockInterruptTest : public InterruptTest {
 protected:
  WallClockInterruptTest() : InterruptTest(on_wall_clock()) {}
};

TEST_F(WallClockInterruptTest, TasksShareTheBus) {
  start();
  run_tasks(10);
}

}  // namespace
