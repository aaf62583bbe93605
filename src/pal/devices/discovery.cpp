// The device layer's part of a discovery: the roots scan, and their devices enter the table.
#include <algorithm>
#include <span>

#include "src/cli/command_line.h"
#include "src/cli/print/debug_print.h"
#include "src/cli/print/severity.h"
#include "src/drive/common/connector_mode.h"
#include "src/drive/common/drive_params.h"
#include "src/hw/board/board.h"
#include "src/pal/device_table.h"
#include "src/pal/devices/entries.h"

namespace {

// A view of the manager's own array, cut to the current root count, so a loop doesn't meet unused
// slots.
std::span<PAL_ROOT* const> roots() { return {PALMGR.PALRootPtr, PALMGR.PALRootCount}; }

// A root without a PLConfig hook counts as configured. Both pal_failed and pal_invalid end in
// false, which stops the whole discovery, even though an invalid configuration may have been
// applied in part.
bool configure_protocol_layer(PAL_ROOT& root) {
  constexpr uint32_t switch_mode = 3;
  if (!root.PLConfig) return true;
  uint32_t configuration[2] = {1, in_switch_mode() ? switch_mode : 0};
  const uint32_t status = root.PLConfig(configuration);
  if (status == pal_failed) {
    log_error("PL configuration for PAL_ROOT[%u] failed.  PAL_CONFIG:\n", root.RootIndex);
  } else if (status == pal_invalid) {
    log_error(
        "PL configuration for PAL_ROOT[%u] invalid.  Some settings may not have been applied\n",
        root.RootIndex);
  } else {
    return true;
  }
  if (!cli_abort_output) {
    debug_printf(0, " 0x%04X:%08X %08X \n", 0, configuration[0], configuration[1]);
  }
  debug_printf(0, "\n");
  return false;
}

// Outside the lock, which the adapters take as they report each device.
uint32_t scan_unlocked(PAL_ROOT& root) {
  // The caller holds the stack lock. The pause lasts until the scan's result has been computed, so
  // the lock is back before anything else here touches the table.
  stack_lock_pause outside;
  return root.ScanDevices(&root);
}

// Results up to scan_misbehaving_expander count as success, so a topology error or a device in
// spinup hold is logged and discovery goes on. Result 2 has no text and passes silently.
bool scan(PAL_ROOT& root) {
  constexpr const char* outcomes[] = {"successful",
                                      "successful",
                                      nullptr,
                                      "completed with some devices in spinup hold",
                                      "completed with a topology error",
                                      "completed with a misbehaving expander"};
  const uint32_t index = root.RootIndex;
  // A disabled root reports success, because a failure here would keep the roots after it from
  // being scanned.
  if (root.Flags & root_discovery_disabled) {
    debug_printf(0, "Discovery disabled on protocol device %u\n", index);
    return true;
  }
  debug_printf(0, "Scanning for devices on protocol device %u...\n", index);
  const uint32_t result = scan_unlocked(root);
  // This check must precede the lookup, since the result is the index into outcomes.
  if (result > scan_misbehaving_expander) {
    debug_printf(0, "Protocol device %u scan device received unknown error (0x%X)\n\n", index,
                 result);
    return false;
  }
  if (outcomes[result]) {
    debug_printf(0, "Protocol device %u scan device %s\n\n", index, outcomes[result]);
  }
  return true;
}

void put_in_no_box(uint32_t index) {
  drive_params[index].box_index = no_box;
  drive_params[index].phys_bay_in_box = no_bay;
}

// The controller is entered by hand, as PAL_MGR_AddDevice refuses protocol adapters. It gets one
// path, number 0, on the first root, so at least one root must exist.
void enter_controller() {
  PAL_DEVICE_INFO& controller = pal_device(controller_device);
  controller.DeviceType = device_PROTOCOL_ADAPTER;
  controller.PathsPresent = controller.PathPresentMap = 1;
  controller.Path[0].PALRootPtr = PALMGR.PALRootPtr[0];
  controller.Path[0].RootIndex = 0;
  PALMGR.PALRootPtr[0]->DevIndex = controller_device;
  put_in_no_box(controller_device);
}

void announce_sgpio_device() {
  // Without a present SGPIO device the root is still notified, with no_handle. The handle is read
  // here, while the lock is still held, because the call below runs without it.
  uint64_t handle = no_handle;
  if (pal_device(sgpio_device).DevPresStatus) {
    handle = device_path(sgpio_device, 0).Handle;
    put_in_no_box(sgpio_device);
  }
  const uint8_t sideband = hw_board.global_connector_info.sgpio;
  if (hw_board.internal_connector_count == 0 ||
      (sideband != sideband_sgpio_ibpi && sideband != sideband_sgpio_krv)) {
    return;
  }
  PAL_ROOT* const root = PALMGR.PALRootPtr[0];
  stack_lock_pause outside;
  root->SgpioNotify(root, handle);
}

bool may_have_missed_devices(const PAL_ROOT* root) {
  return root->Flags & root_may_have_missed_devices;
}
bool brings_devices_up(const PAL_ROOT* root) { return root->DiscoveryMissedDevices != 0; }

// Waits only if some root asks for it: 500 ticks at once, then up to 999 single ticks while a root
// still counts missed devices, so 1499 at most. Devices still missing after that are reported, but
// don't fail the discovery.
void wait_for_missed_devices() {
  constexpr uint32_t first_wait = 500;  // ticks
  constexpr uint32_t longest_further_wait = 999;
  if (std::ranges::none_of(roots(), may_have_missed_devices)) return;
  debug_printf(
      0, "Workaround: waiting for devices that might have been missed during discovery... \n");
  sleep_ticks(first_wait);
  for (PAL_ROOT* root : roots()) root->Flags &= ~root_may_have_missed_devices;
  for (uint32_t tick = 0;
       tick < longest_further_wait && std::ranges::any_of(roots(), brings_devices_up); tick++) {
    sleep_ticks(1);
  }
  for (PAL_ROOT* root : roots()) {
    // Cleared a second time, so that a flag raised during the further wait doesn't remain.
    root->Flags &= ~root_may_have_missed_devices;
    if (!brings_devices_up(root)) continue;
    debug_printf(0, "Adapter %u discovery missed %u devices!\n", root->RootIndex,
                 root->DiscoveryMissedDevices);
  }
}

void drop_drives_beyond_the_limit() {
  // With a limit of 24 this empties entries 24 and 25; the end index, 26, stays. Free entries need
  // no test, as PAL_MGR_RemovePath returns at once for them.
  for (uint32_t index = PALMGR.MaxDrivesOnCtlr; index < PALMGR.MgmtDevEndIndex; index++) {
    PAL_MGR_RemovePath(index, every_path, vacated_entry::not_attached);
  }
}

}  // namespace

uint32_t PAL_API_DiscoverDevices() {
  stack_lock_guard lock;
  // All roots are configured before the first one scans. Any failure returns early and leaves
  // manager_discovery_done unset.
  for (PAL_ROOT* root : roots()) {
    if (!configure_protocol_layer(*root)) return pal_failed;
  }
  for (PAL_ROOT* root : roots()) {
    if (!scan(*root)) return pal_failed;
  }
  enter_controller();
  announce_sgpio_device();
  wait_for_missed_devices();
  // Set only after the wait, so that devices which come up late still count as part of the
  // discovery and not as hot-plug events. PAL_MGR_AddDevice also answers repeated reports
  // differently from here on.
  PALMGR.Flags |= manager_discovery_done;
  drop_drives_beyond_the_limit();
  return pal_success;
}
