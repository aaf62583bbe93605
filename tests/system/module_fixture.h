// A system test on a board with a cache module. Its library is the second one, with the hardware
// layer of tests/hardware_layer: writes are posted, and survive a power cut in the module.
#pragma once

#include "host/hardware/cache_module.h"
#include "tests/system/raid_fixture.h"

struct module_options {
  uint32_t mib = 8;           // a multiple of 8
  bool power_source = false;  // the board supports data preservation, as transformations require
};

class ModuleTest : public RaidFixture {
 protected:
  // Mirrors of solid-state disks never post.
  explicit ModuleTest(const module_options& module = {},
                      const host::server_options& options = server_with_disks(4));
  ~ModuleTest() override;

  // The cache of a new configuration is off until the next start.
  void start_with(const host::unit_layout& layout);

  host::cache_module module;
};
