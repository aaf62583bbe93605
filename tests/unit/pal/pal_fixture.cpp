#include "tests/unit/pal/pal_fixture.h"

#include <cstring>

#include "src/bkgnd/pause.h"
#include "src/core/queues/drive_queue.h"
#include "src/hw/board/board.h"
#include "src/pal/device_control.h"
#include "src/pal/devices/entries.h"
#include "src/pal/devices/expanders.h"
#include "src/pal/events/event_ring.h"
#include "src/tasks/runtime/timeout_ladder.h"

namespace {
uint64_t last_handle = 0x1000;
}

PalTest::PalTest() {
  hw_board = {};
  PALMGR = {};
  memset(PAL_FEI, 0, sizeof PAL_FEI);
  memset(drive_queues, 0, sizeof drive_queues);
  drive_queues_init();
  bus_reset[0] = {};
  disable_hotplug_events = 0;
  drive_params = drives_.data();
  for (drive_params_entry& drive : drives_) drive.phys_bay_in_box = no_bay;

  resets.clear();
  removed_handles.clear();
  reset_status = pal_success;
  root = {};
  root.ScanDevices = [](PAL_ROOT*) -> uint32_t { return scan_done; };
  root.ResetTarget = [](uint32_t, uint64_t handle) {
    resets.push_back(handle);
    return reset_status;
  };
  root.ResetLU = [](uint32_t, uint64_t handle, uint64_t) { return root.ResetTarget(0, handle); };
  root.ResetAllPorts = [](uint32_t) { return reset_status; };
  root.RemoveHandle = [](PAL_ROOT*, uint64_t handle) -> uint32_t {
    removed_handles.push_back(handle);
    return pal_success;
  };
  PALMGR.PALRootPtr[0] = &root;
  PALMGR.PALDeviceInfo = devices_.data();
  initialise_manager();
  EXPECT_EQ(PAL_API_DiscoverDevices(), 0u);
  text();
}

PalTest::~PalTest() {
  PALMGR = {};
  drive_params = nullptr;
}

void PalTest::initialise_manager() { PAL_MGR_Init({1, MAX_BMIC_DRIVES, direct_slots, 7, 16}); }

PAL_DEVICE_DESCRIPTOR PalTest::drive_on(uint32_t phy, device_type type) {
  return {.DeviceType = type,
          .NumHops = 1,
          .NumPhys = 1,
          .PALRootPtr = &root,
          .DevPhyMap = {1},
          .ParentPhyMap = {1u << phy},
          .Handle = ++last_handle};
}

PAL_DEVICE_DESCRIPTOR PalTest::drive_behind(uint32_t expander, uint32_t phy) {
  PAL_DEVICE_DESCRIPTOR drive = drive_on(phy, device_SAS);
  drive.NumHops = device_path(expander).NumHops + 1;
  drive.ParentHandle = device_path(expander).Handle;
  drive.WWN = drive.Handle;
  return drive;
}

PAL_DEVICE_DESCRIPTOR PalTest::expander_on(uint32_t controller_phys, uint64_t address,
                                           uint16_t bays) {
  PAL_DEVICE_DESCRIPTOR expander = drive_on(0, device_EXP);
  expander.ParentPhyMap[0] = controller_phys;
  expander.DevPhyMap[0] = 0xF;
  expander.NumPhys = 4 + bays;
  expander.WWN = expander.BoxID = address;
  for (uint32_t phy = 0; phy < expander.NumPhys; phy++) {
    expander.PhyRouteAttr[phy] = phy < 4 ? route_subtractive : route_table;
    expander.ConnType[phy] = phy < 4 ? 0x02 : 0x20;
  }
  return expander;
}

uint32_t PalTest::add(PAL_DEVICE_DESCRIPTOR device) { return PAL_MGR_AddDevice(device); }

void PalTest::post_arrival(PAL_DEVICE_DESCRIPTOR device) {
  PAL_MGR_SetEvent({.type = pal_event_arrival, .handle = device.Handle, .device = &device});
}

void PalTest::post_removal(uint64_t handle) {
  PAL_API_CompleteDeviceTaskMgmt(0, handle, 0xFFFF, DevState::HOT_REMOVED);
  PAL_MGR_SetEvent({.type = pal_event_removal, .handle = handle});
}

std::vector<int> PalTest::take_events() {
  std::vector<int> types;
  for (; const PALMGR_EVT* event = oldest_event(); retire_oldest_event()) {
    if (!(event->status & pal_event_discarded)) types.push_back(event->type);
  }
  return types;
}

void PalTest::report(uint32_t device, uint32_t status) {
  PAL_API_CompleteDeviceTaskMgmt(0, device_path(device).Handle, whole_device_tag, status);
}
