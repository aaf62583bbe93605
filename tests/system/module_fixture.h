// A system test on a board with a cache module.
#pragma once

#include "tests/system/module_board.h"
#include "tests/system/raid_fixture.h"

class ModuleTest : public RaidFixture {
 protected:
  // Mirrors of solid-state disks never post.
  explicit ModuleTest(const module_options& chosen = {},
                      const host::server_options& options = server_with_disks(4))
      : RaidFixture(options), module(server, chosen) {}

  // The cache of a new configuration is off until the next start.
  void start_with(const host::unit_layout& layout) {
    start();
    create(layout);
    restart();
  }

  module_board module;
};
