// An image and the tables of its drives, without a running stack.
#pragma once

#include <vector>

#include "src/drive/common/drive_params.h"
#include "src/pal/device_table.h"
#include "src/raid/common/raid_methods.h"
#include "tests/support/machine_fixture.h"
#include "tests/support/test_image.h"

// Points the global drive and device tables at vectors of its own for the length of a test, then
// sets up the raid methods; the destructor clears the pointers before the vectors go.
class RaidFixture : public MachineTest {
 protected:
  RaidFixture() {
    drive_params = drives.data();
    PALMGR.PALDeviceInfo = devices.data();
    raid_methods_init();
  }
  ~RaidFixture() override {
    drive_params = nullptr;
    PALMGR.PALDeviceInfo = nullptr;
  }

  std::vector<drive_params_entry> drives{MAX_BMIC_DRIVES};
  std::vector<PAL_DEVICE_INFO> devices{MAX_BMIC_DRIVES};
  TestImage image;
};
