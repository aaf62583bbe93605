// Requests to the local EEPROMs on every platform, and what happens when the bus doesn't play
// along.
#include "hal_ostrel/hw/adapter_table.h"
#include "hal_ostrel/i2c/i2c_request.h"
#include "hal_ostrel/i2c/i2c_scan.h"
#include "project_ostrel/locks.h"
#include "project_ostrel/registers.h"
#include "src/bmic/controller_features.h"
#include "tests/unit/i2c/i2c_fixture.h"

using host::logic_device_kind;
using testing::HasSubstr;
using testing::Not;

namespace {

const nvram_device_descriptor local_nvram = eeprom_at(1, 0xA4);

uint32_t write(const nvram_device_descriptor& device, uint32_t offset,
               const std::vector<uint8_t>& data) {
  return HAL_API_I2C_Write(device, offset, data.size(), data.data());
}

std::vector<uint8_t> read(const nvram_device_descriptor& device, uint32_t offset, uint32_t length) {
  std::vector<uint8_t> data(length);
  // Cut to the count that was really read, so a failed request gives an empty vector and a partial
  // one a short vector.
  data.resize(HAL_API_I2C_Read(device, offset, length, data.data()));
  return data;
}

// Runs each test on the platforms listed below, which differ in the logic device and in how the
// end of a transfer is noticed.
class PlatformTest : public I2cTest, public testing::WithParamInterface<platform> {};

INSTANTIATE_TEST_SUITE_P(
    All, PlatformTest,
    testing::Values(platform{logic_device_kind::qvd4_fet, completion::msix},
                    platform{logic_device_kind::qvd4_fet, completion::line_interrupt},
                    platform{logic_device_kind::qvd4_mux, completion::msix},
                    platform{logic_device_kind::qvd4_mux, completion::polled},
                    platform{logic_device_kind::qvd5, completion::msix},
                    platform{logic_device_kind::qvd5, completion::line_interrupt},
                    platform{logic_device_kind::qvd5, completion::polled}));

TEST_P(PlatformTest, StartsAndMovesData) {
  build(GetParam());
  start();
  const std::string log = text();
  EXPECT_THAT(log, Not(HasSubstr("timed out")));
  EXPECT_THAT(log, Not(HasSubstr("bad rtn")));
  EXPECT_TRUE(ctlr_feature_flags & feature_i2c_working);

  // Pages, bursts of the block engine, and what lies around their ends.
  for (const bool by_block : {true, false}) {
    // The first pass may use the block engine for both directions, the second has to do without
    // it.
    hal_adapter.bte_read_enabled = hal_adapter.bte_write_enabled = by_block;
    // The lengths lie on and around the ends of bursts, such as 127, 128 and 129. The longest,
    // 4090 from offset 6, ends exactly at 4096.
    for (const uint32_t length : {1, 14, 15, 30, 100, 127, 128, 129, 144, 256, 300, 4090}) {
      // by_block changes the seed, so the second pass can't succeed on data that the first one
      // left: for length 128 the seeds are 129 and 128.
      const std::vector<uint8_t> data = pattern(length, static_cast<uint8_t>(length + by_block));
      EXPECT_EQ(write(local_nvram, 6, data), length);
      EXPECT_EQ(local.read_back(6, length), data) << length;
      EXPECT_EQ(read(local_nvram, 6, length), data) << length;
    }
  }
  // Moving data must not print anything, which also shows that no transfer needed recovery
  // messages.
  EXPECT_THAT(text(), testing::IsEmpty());
}

TEST_P(PlatformTest, HoldsABusInResetForTheWantedTime) {
  build(GetParam());
  start();
  const auto before = host::now();
  HAL_API_I2C_ResetBus(5, 500);
  // Only a lower bound: the reset may take longer, but never less than was asked for.
  EXPECT_GE(host::now() - before, std::chrono::milliseconds(500));
  EXPECT_EQ(register_read32(hal_adapter.select_reg), 0u);
}

class RequestTest : public I2cTest {};

TEST_F(RequestTest, ADeadBusFailsRequestsUntilItRevives) {
  start();
  // The fault comes after start(), so the feature flag was set and this request has to clear it.
  device->lose_events();
  text();
  EXPECT_THAT(read(local_nvram, 0, 16), testing::IsEmpty());
  EXPECT_THAT(text(), HasSubstr("i2c_err: Incomplete txfer. B/T=1/1 addr=a4 rd len=16\n"));
  EXPECT_FALSE(ctlr_feature_flags & feature_i2c_working);

  device->heal();
  // Nothing else tells the layer that the bus is back: the next request tries it, succeeds and
  // turns the feature on again.
  EXPECT_EQ(read(local_nvram, 0, 16), local.read_back(0, 16));
  EXPECT_THAT(text(), HasSubstr("Re-enabling i2c_working feature\n"));
}

TEST_F(RequestTest, ABusThatIsDeadAtStartMayReviveLater) {
  // Set before start(), so the sanity test already fails. That must not rule out the bus for good.
  device->lose_events();
  start();
  EXPECT_THAT(text(), HasSubstr("I2C Sanity Test 3 failed!\n"));
  device->heal();
  EXPECT_EQ(read(local_nvram, 0, 16).size(), 16u);
}

TEST_F(RequestTest, AScanOfADeadBusEnds) {
  start();
  device->lose_events();
  const auto before = host::now();
  // The scan returns 0 on a dead bus too, so the time it takes is what is tested here.
  EXPECT_EQ(hal_i2c_scan(-2), 0u);
  EXPECT_LT(host::now() - before, std::chrono::minutes(5)) << "settings can't be saved meanwhile";
}

// What makes the simulated device release the data line, and the step that the log must then name.
struct sda_case {
  host::sda_cure cure;
  const char* report;
};

// Three logic devices with three cures each, nine runs in all.
class HeldLineTest : public I2cTest,
                     public testing::WithParamInterface<std::tuple<logic_device_kind, sda_case>> {};

INSTANTIATE_TEST_SUITE_P(
    All, HeldLineTest,
    testing::Combine(testing::Values(logic_device_kind::qvd4_fet, logic_device_kind::qvd4_mux,
                                     logic_device_kind::qvd5),
                     testing::Values(sda_case{host::sda_cure::clock_pulses, "whatFixedIt?=4"},
                                     sda_case{host::sda_cure::bus_reset, "whatFixedIt?=5"},
                                     sda_case{host::sda_cure::hard_reset, "whatFixedIt?=6"})));

TEST_P(HeldLineTest, IsFreedByTheMildestMeansThatHelps) {
  const auto& [kind, held] = GetParam();
  build({.device = kind});
  start();
  text();
  // The line stays held until this cure is applied, so the request has to go through recovery as
  // far as that step and then still deliver its data.
  device->hold_sda(held.cure);
  EXPECT_EQ(read(local_nvram, 0, 16), local.read_back(0, 16));
  EXPECT_THAT(text(), HasSubstr(held.report));
}

TEST_F(RequestTest, ALineThatNothingFreesFailsRequests) {
  start();
  // With no cure recovery has to give up, and the request returns nothing instead of waiting on.
  // After heal() the next one works without a new start.
  device->hold_sda(host::sda_cure::nothing);
  EXPECT_THAT(read(local_nvram, 0, 16), testing::IsEmpty());
  device->heal();
  EXPECT_EQ(read(local_nvram, 0, 16).size(), 16u);
}

TEST_F(RequestTest, AWriteThatTheDeviceCutsShortTellsHowFarItCame) {
  start();
  const std::vector<uint8_t> image = pattern(4090);
  // The EEPROM refuses bytes from offset 2000 on. The write begins at 6, so at most 2000 - 6 =
  // 1994 bytes can count. If the whole page that begins at 1984 were left out, it would be 1978,
  // still above the lower limit of 1900.
  local.refuse_from(2000);
  const uint32_t written = write(local_nvram, 6, image);
  EXPECT_GT(written, 1900u);
  EXPECT_LE(written, 2000u - 6);
  // Each byte that is counted must be in the EEPROM.
  EXPECT_EQ(local.read_back(6, written), std::vector(image.begin(), image.begin() + written));

  local.heal();
  EXPECT_EQ(write(local_nvram, 6, image), image.size());
  EXPECT_EQ(local.read_back(6, image.size()), image);
}

// Moves the failure in steps of 7 microseconds, from 10000 to 10294 after the request is prepared,
// so that it strikes at different points of the transfer. Whatever count comes back, that many
// bytes must have been moved.
TEST_F(RequestTest, WhatCountsAsMovedWasMovedWheneverTheBusFails) {
  start();
  for (int moment = 0; moment < 300; moment += 7) {
    const auto fail_for_a_while = [&] {
      host::after(std::chrono::microseconds(10000 + moment), [this] { device->lose_events(); });
      // The bus revives after 7 seconds, and the sleep of 10 seconds after each request outlasts
      // this, so the next one begins on a healthy bus.
      host::after(std::chrono::seconds(7), [this] { device->heal(); });
    };
    const std::vector<uint8_t> data = pattern(200, static_cast<uint8_t>(moment * 5));
    fail_for_a_while();
    const uint32_t written = write(local_nvram, 1000, data);
    // Only the counted part is compared: bytes behind it may or may not have been stored.
    EXPECT_EQ(local.read_back(1000, written), std::vector(data.begin(), data.begin() + written));
    host::sleep_for(std::chrono::seconds(10));

    // The write above may have stopped early, so the full data is put in place before the read is
    // tried.
    local.overwrite(1000, data);
    fail_for_a_while();
    const std::vector<uint8_t> found = read(local_nvram, 1000, 200);
    EXPECT_EQ(found, std::vector(data.begin(), data.begin() + found.size()));
    host::sleep_for(std::chrono::seconds(10));
  }
}

// The local EEPROM has the same address, and recovery selects its bus to test the engine.
TEST_F(RequestTest, RecoveryNeverTurnsAnotherBusIntoTheLocalOne) {
  start();
  const std::vector<uint8_t> settings = pattern(64);
  local.overwrite(0, settings);
  std::vector<uint8_t> data = pattern(64, 99);
  // Bus 5 has no device at this address, so each request must return 0. If recovery left the local
  // bus selected, the write would land in the local EEPROM instead.
  i2c_device_entry absent = {.dev_kind = i2c_paged_memory,
                             .address = 0xA4,
                             .size = 8192,
                             .page_size = 32,
                             .offset_width = i2c_two_offset_bytes,
                             .bus_type = i2c_bus_numbered,
                             .bus = 5};
  i2c_request request = {nullptr, &absent, data.data(), 0, 64, i2c_write};
  // The revival falls 1, 4, 7 and so on up to 97 seconds after the failure, to meet recovery at
  // different steps. The sleep of 100 seconds lets it pass before the next round.
  for (int revived_after = 1; revived_after < 100; revived_after += 3) {
    device->lose_events();
    host::after(std::chrono::seconds(revived_after), [this] { device->heal(); });
    EXPECT_EQ(i2c_submit(&request), 0u) << revived_after;
    host::sleep_for(std::chrono::seconds(100));
  }
  for (const auto cure : {host::sda_cure::bus_reset, host::sda_cure::hard_reset}) {
    device->hold_sda(cure);
    EXPECT_EQ(i2c_submit(&request), 0u);
  }
  // One comparison after all attempts is enough, as the data written differs from the settings and
  // nothing puts them back.
  EXPECT_EQ(local.read_back(0, 64), settings);
}

TEST_F(RequestTest, IsRefusedUnderTheStackLockUntilALockUp) {
  start();
  text();
  auto hold = std::make_unique<stack_lock_guard>();
  // A request may have to wait for an interrupt, which can't be served under the stack lock, so it
  // is refused at once and logged.
  EXPECT_THAT(read(local_nvram, 0, 4), testing::IsEmpty());
  EXPECT_THAT(text(), HasSubstr("DONT CALL I2C WITH INTS DISABLED! Addr=0xa4. rd\n"));

  // Stands for the lock-up: the lock is still held, but requests are now let through.
  stack_lock_enabled = 0;
  // Replaces the handler that build() installed. Any interrupt now fails the test, so the
  // transfers must finish by polling.
  device->on_interrupt = [] { FAIL() << "nobody serves interrupts any more"; };
  EXPECT_EQ(read(local_nvram, 0, 4).size(), 4u);
  EXPECT_EQ(write(local_nvram, 0, pattern(40)), 40u);
  EXPECT_EQ(machine.complaints(), "");
  // Switched on again before the lock is released, and the complaints are dropped only after that.
  stack_lock_enabled = 1;
  hold.reset();
  machine.forget_complaints();  // a real lock-up never gives the lock back
}

TEST_F(RequestTest, TheHostCanForbidAllTraffic) {
  start();
  text();
  // Set after start(), so the option has to be looked at for each request and not only at the
  // start. Requests are then refused without a message.
  hal_host_adapter_table.host_start_option_flags = start_option_vendor;
  EXPECT_THAT(read(local_nvram, 0, 4), testing::IsEmpty());
  EXPECT_EQ(write(local_nvram, 0, {1}), 0u);
  EXPECT_EQ(text(), "");
}

TEST_F(RequestTest, AWriteBehindTheEndOfAnEepromIsRefused) {
  start();
  const std::vector<uint8_t> before = boot.read_back(0, 8192);
  const nvram_device_descriptor bootstrap = eeprom_at(1, 0xAC);
  EXPECT_EQ(write(bootstrap, 8192, {1}), 0u);
  // Begins inside the EEPROM, but 8190 + 3 = 8193 is one byte too far. The whole write is refused,
  // not cut to fit.
  EXPECT_EQ(write(bootstrap, 8190, {1, 2, 3}), 0u);
  // Offset plus length wraps to 0 in 32 bits, so a plain comparison of the sum with the size would
  // let this one pass.
  EXPECT_EQ(write(bootstrap, 0xFFFFFFFF, {1}), 0u);
  EXPECT_EQ(boot.read_back(0, 8192), before);
  // 8190 + 2 = 8192 ends exactly at the end and must still work.
  EXPECT_EQ(write(bootstrap, 8190, {1, 2}), 2u);
}

}  // namespace
