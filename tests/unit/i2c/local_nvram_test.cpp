// Saving the controller's settings while others do the same, and when nothing else runs any more.
#include "hal_ostrel/misc/nvram/local_nvram.h"

#include "hal_ostrel/misc/nvram/nvram.h"
#include "project_ostrel/locks.h"
#include "src/hw/board/board.h"
#include "tests/unit/i2c/i2c_fixture.h"

using testing::HasSubstr;
using bytes = std::vector<uint8_t>;

namespace {

// Starts the stack with the redundant copy switched on and loads the image from the local EEPROM,
// so each test begins with memory and EEPROM in step.
class LocalNvramTest : public I2cTest {
 protected:
  explicit LocalNvramTest(const host::machine_options& options = simulated()) : I2cTest(options) {
    start();
    hw_board.redundant_copy_of_local_nvram = 1;
    load_nvram(nvram_local, &local_nvram_image);
  }
  // The flag is global, and a test that halts the stack leaves it at 0.
  ~LocalNvramTest() override { stack_lock_enabled = 1; }

  // The image as raw bytes, to compare with what the EEPROM holds.
  bytes image() {
    const auto* start = reinterpret_cast<const uint8_t*>(&local_nvram_image);
    return {start, start + sizeof local_nvram_image};
  }
};

class WallClockLocalNvram : public LocalNvramTest {
 protected:
  WallClockLocalNvram() : LocalNvramTest(on_wall_clock()) {}
};

// Two tasks raise different settings of one shared image, each change and its save under the stack
// lock. Whichever save comes last must hold the final value of both, so the whole 4096 bytes are
// compared.
TEST_F(WallClockLocalNvram, EverybodysLastSettingIsStored) {
  const auto set_often = [](uint8_t* setting) {
    for (int i = 0; i < 5; i++) {
      stack_lock_guard lock;
      ++*setting;
      EXPECT_NE(save_local_nvram(local_nvram_image), 0u);
    }
  };
  machine.spawn("one", [&] { set_often(&local_nvram_image.hal.tdp_level); });
  machine.spawn("two", [&] { set_often(&local_nvram_image.sanitize_policy); });
  machine.join_spawned();
  EXPECT_EQ(local.read_back(0, 4096), image());
}

TEST_F(LocalNvramTest, AHaltedStackStillSaves) {
  // On the heap so that the lock can be released before the test ends.
  auto hold = std::make_unique<stack_lock_guard>();
  stack_lock_enabled = 0;
  local_nvram_image.hal.tdp_level++;
  // The primary copy is written without its first 6 bytes, 4096 - 6 = 4090, and the redundant copy
  // in full.
  EXPECT_EQ(save_local_nvram(local_nvram_image), 4090u + 4096u);
  EXPECT_EQ(local.read_back(0, 4096), image());
  EXPECT_EQ(machine.complaints(), "");
  // Checked for complaints above, because releasing the lock now may cause some, which are then
  // forgotten.
  hold.reset();
  machine.forget_complaints();  // a real lock-up never gives the lock back
}

TEST_F(LocalNvramTest, FactoryDefaultsMayKeepWhoTheControllerIs) {
  // The settings are made anew in each round, since the defaults of the round before have wiped
  // them.
  for (const bool keep_identity : {true, false}) {
    local_nvram_image.hal.tdp_level = 3;
    local_nvram_image.pci.slot = 9;
    local_nvram_image.host_serial_number[0] = 'S';
    local_nvram_image.ctrlr_mode.connector_mode[5] = 1;
    local_nvram_factory_defaults(keep_identity);
    EXPECT_EQ(local_nvram_image.hal.tdp_level, 0);
    EXPECT_EQ(local_nvram_image.pci.slot, keep_identity ? 9 : 0);
    EXPECT_EQ(local_nvram_image.host_serial_number[0], keep_identity ? 'S' : 0);
    EXPECT_EQ(local_nvram_image.ctrlr_mode.connector_mode[5], 0) << "only RAID is allowed";
    // The defaults reach the EEPROM without a separate save.
    EXPECT_EQ(local.read_back(0, 4096), image());
  }
}

TEST_F(LocalNvramTest, ABadPrimaryCopyIsMendedFromTheRedundantOne) {
  local_nvram_image.hal.tdp_level++;
  // Brings both copies up to date, so that the redundant one can stand in for the primary.
  EXPECT_EQ(save_local_nvram(local_nvram_image), 4090u + 4096u);
  const bytes good = image();

  local.overwrite(0, bytes{1, 2, 3});  // not the stack's
  // One changed byte in the checksummed area is enough to make the primary copy bad.
  local.overwrite(100, bytes{77});
  EXPECT_EQ(load_nvram(nvram_local, &local_nvram_image), 4096u);
  EXPECT_THAT(text(), HasSubstr("local nvram HAL area checksum is bad\n"));
  // The first 6 bytes still come from the primary copy, here the 2 of {1, 2, 3}; that is why the
  // comparison below begins at byte 6.
  EXPECT_EQ(local_nvram_image.hal.reserved_0[1], 2);
  EXPECT_TRUE(std::equal(good.begin() + 6, good.end(), image().begin() + 6));

  EXPECT_NE(save_local_nvram(local_nvram_image), 0u);
  // The save has put the good byte back into the primary copy.
  EXPECT_EQ(local.read_back(100, 1)[0], 0);
  local.overwrite(100, bytes{77});
  // The redundant copy begins at 4096, so this spoils the same byte there. With both copies bad
  // the load returns 0 and leaves defaults, which clears the raised tdp_level.
  local.overwrite(4096 + 100, bytes{77});
  EXPECT_EQ(load_nvram(nvram_local, &local_nvram_image), 0u);
  EXPECT_EQ(local_nvram_image.hal.tdp_level, 0);
}

}  // namespace
