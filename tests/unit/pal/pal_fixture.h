// The device layer under a scripted root, for what SATA ports can't give: expanders, further paths,
// resets that take time or fail.
#pragma once

#include <vector>

#include "src/drive/common/drive_params.h"
#include "src/pal/device_table.h"
#include "src/pal/devices/descriptor.h"
#include "src/pal/event_task.h"
#include "tests/support/pool_fixture.h"

class PalTest : public PoolTest {
 protected:
  static constexpr uint32_t direct_slots = 8;

  PalTest();
  ~PalTest() override;
  static void initialise_manager();

  // Each with a new handle.
  static PAL_DEVICE_DESCRIPTOR drive_on(uint32_t phy, device_type type = device_SATA);
  static PAL_DEVICE_DESCRIPTOR drive_behind(uint32_t expander, uint32_t phy);
  // Phys 0 to 3 lead upstream, the next ones to bays.
  static PAL_DEVICE_DESCRIPTOR expander_on(uint32_t controller_phys, uint64_t address,
                                           uint16_t bays = 4);
  static uint32_t add(PAL_DEVICE_DESCRIPTOR device);

  static void post_arrival(PAL_DEVICE_DESCRIPTOR device);
  static void post_removal(uint64_t handle);
  // Empties the ring; the types of the events that weren't discarded.
  static std::vector<int> take_events();
  // As the adapter does.
  static void report(uint32_t device, uint32_t status);

  static inline PAL_ROOT& root = pal_roots[0];
  static inline std::vector<uint64_t> resets;  // by handle, as the next
  static inline std::vector<uint64_t> removed_handles;
  static inline uint32_t reset_status;  // what the root answers to any reset

 private:
  std::vector<PAL_DEVICE_INFO> devices_{device_count};
  std::vector<drive_params_entry> drives_{MAX_BMIC_DRIVES};
};
