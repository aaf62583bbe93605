#include "src/pal/ahci/devices.h"

#include <algorithm>

#include "src/cli/print/debug_print.h"
#include "src/drive/common/self_test.h"
#include "src/pal/ahci/port.h"
#include "src/pal/ahci/recovery.h"
#include "src/pal/device_table.h"
#include "src/pal/devices/descriptor.h"
#include "src/pal/devices/phys.h"
#include "src/pal/event_task.h"
#include "src/tasks/runtime/task_table.h"

using namespace hba;

namespace {

enum class found_by : uint8_t { scan, hot_plug };

constinit std::atomic<uint32_t> glitches_seen;

// A port that the board has no drive number for is never reported.
bool has_drive_number(const AhciPort& port) {
  return port.implemented && port.number < port.state->port_drive_map.size();
}
uint8_t drive_number(const AhciPort& port) {
  return static_cast<uint8_t>(port.state->port_drive_map[port.number]);
}

// Without the adapter lock, as all that calls up into the stack.
void report_link(const AhciPort& port) {
  constexpr uint8_t rates[] = {0, 0x88, 0x99, 0xAA};  // none; 1.5, 3 and 6 Gbit/s
  const uint32_t generation = port.link().generation();
  const PAL_ROOT& adapter = *port.state->adapter;
  adapter.vcallout.controller_phy_changed(
      adapter.RootIndex, {.phy = drive_number(port),
                          .rate = rates[generation < std::size(rates) ? generation : 0],
                          .attached_handle = 0});
}

struct device_handles {
  uint64_t local;
  uint64_t stack;  // 0: still to be made
};

// False when there is nothing to report.
bool mark_reported(AhciPort& port, found_by way, device_handles& handles) {
  if (way == found_by::hot_plug && !port.state->scanned) {
    debug_printf(0, "Ignoring HotAdd for Port %s pre-ScanDevice call\n", port.name);
    return false;
  }
  if (const link_status link = port.link(); !link.up()) {
    if (link.detected()) debug_printf(0, "\nPort %s Unrecognized Device.  Is it SAS?\n", port.name);
    return false;
  }
  // A scan and a hot add have met: the one that came first reports the device.
  const bool known = port.stack_handle && way == found_by::hot_plug;
  if (port.reported && (port.awaits_handle || known)) return false;
  if (!port.state->scanned && port.engine != port_state::running) {
    debug_printf(0, "Port %s Device isn't ready\n", port.name);
    return false;
  }
  if (!port.reported || !port.stack_handle) {
    // The stack may yet remove the handle of the device before: the new one must differ.
    const bool first = way == found_by::scan && !port.stack_handle;
    port.local_handle = (first ? 0 : uint64_t{OS_timestamp()} << 16) | drive_number(port);
    port.stack_handle = 0;
    port.reported = port.awaits_handle = true;
  }
  handles = {port.local_handle, port.stack_handle};
  return true;
}

// Without the adapter lock. False: there is no memory for it, or the device has gone meanwhile.
bool make_stack_handle(AhciPort& port, PAL_DEVICE_DESCRIPTOR& device, uint64_t local_handle) {
  const uint64_t handle = port.state->adapter->vcallout.make_handle(device, local_handle);
  if (spin_guard guard(port.state->lock); port.reported && port.local_handle == local_handle) {
    port.awaits_handle = false;
    port.lacks_handle = handle == 0;
    port.stack_handle = handle;
    return handle != 0;
  }
  if (handle) device.PALRootPtr->RemoveHandle(device.PALRootPtr, handle);
  return false;
}

// Without the adapter lock.
void AhciAddPortDevice(AhciPort& port, found_by way) {
  AhciPalState& state = *port.state;
  PAL_ROOT& adapter = *state.adapter;
  device_handles handles;
  if (spin_guard guard(state.lock); !mark_reported(port, way, handles)) return;

  PAL_DEVICE_DESCRIPTOR device = {.DeviceType = device_SATA,
                                  .NumHops = 1,
                                  .NumPhys = 1,
                                  .PALRootPtr = &adapter,
                                  .DevPhyMap = {1},
                                  .ParentPhyMap = {bit(drive_number(port))},
                                  .Handle = handles.stack};
  if (!handles.stack && !make_stack_handle(port, device, handles.local)) return;
  if (way == found_by::scan) {
    adapter.vcallout.add_device(device);
  } else {
    PALMGR_EVT event = {.type = pal_event_arrival,
                        .root_index = adapter.RootIndex,
                        .handle = handles.local,
                        .device = &device};
    adapter.vcallout.post_event(event);
  }
  debug_printf(0, "%sAdded Port %s, TS PHY=%d. Local Hdl=%x, cpu=0x%x\n",
               way == found_by::hot_plug ? "Hot-" : "", port.name, drive_number(port),
               static_cast<uint32_t>(handles.local), 0);
  report_link(port);
}

bool is_unknown_to_stack(AhciPort& port) {
  spin_guard guard(port.state->lock);
  return port.reported && port.lacks_handle;
}

// A member that came after the scan would be rebuilt, so a short lack of memory is waited for.
void report_in_scan(AhciPort& port) {
  constexpr uint32_t longest_wait = ticks_per_second;
  AhciAddPortDevice(port, found_by::scan);
  for (uint32_t i = 0; i < longest_wait && is_unknown_to_stack(port); i++) {
    sleep_ticks(1);
    AhciAddPortDevice(port, found_by::scan);
  }
}

// The timers decide soon whether its device is gone.
bool has_lost_link(const AhciPort& port) {
  spin_guard guard(port.state->lock);
  return port.state->enabled && port.link_lost;
}

void forget_device(AhciPort& port, const char* context) {
  stop_engine(port);
  if (port.link_lost) watch_link(port);
  port.reported = false;
  port.device = {};
  AhciFailAllCommands(port, SMGR_ERR_ABORTED, context);
}

void report_removal(PAL_ROOT& adapter, uint64_t handle) {
  constexpr uint32_t no_tag = 0xFFFF;
  adapter.vcallout.complete_task_management(adapter.RootIndex, handle, no_tag,
                                            DevState::HOT_REMOVED);
  PALMGR_EVT event = {.type = pal_event_removal, .root_index = adapter.RootIndex, .handle = handle};
  adapter.vcallout.post_event(event);
}

// The stack has cleared its device table for the scan, so that nobody else would release the handle
// of a device that has gone since. One that came after that is in the table: its removal does.
void drop_if_gone(AhciPort& port) {
  PAL_ROOT& adapter = *port.state->adapter;
  uint64_t handle = 0;
  bool is_news = false;
  with_adapter_lock(*port.state, [&] {
    if (port.reported && port.link().detected()) return;
    if (port.reported) {
      forget_device(port, "PAL_AHCI_ScanDevice");
      is_news = true;
    }
    handle = port.stack_handle;
  });
  if (!handle) return;
  if (PAL_API_DevHandleToIndex(handle, adapter.RootIndex) == device_not_found) {
    adapter.pParentRoot->RemoveHandle(adapter.pParentRoot, handle);
  } else if (is_news) {
    report_removal(adapter, handle);
  }
}

// Hot plug

void report_glitch(const AhciPort& port) {
  constexpr uint32_t most_glitch_messages = 5;
  if (glitches_seen++ < most_glitch_messages)
    debug_printf(0, "\nPort %s Unrecognized Device or temporary glitch. Is it SAS?\n", port.name);
}

void AhciHotAddDevice(AhciPort& port) {
  forget_device(port, "AhciHotAddDevice");
  note_coming_up(port);
  AhciStartPort(port);
  debug_printf(0, "Hot adding device in port %s\n", port.name);
}

// To the stack, one device was pulled and another plugged in.
plug_news replace_device(AhciPort& port) {
  plug_news news = remove_device(port);
  AhciHotAddDevice(port);
  news.arrived = true;
  return news;
}

}  // namespace

bool any_is_starting(AhciPalState& state) {
  spin_guard guard(state.lock);
  return state.enabled && std::ranges::any_of(state.ports, [](const AhciPort& port) {
           return port.link_lost ||
                  (port.engine != port_state::stopped && port.engine != port_state::running);
         });
}

uint32_t PAL_AHCI_ScanDevice(PAL_ROOT* adapter) {
  const state_in_use state(adapter);
  if (!state) {
    debug_printf(0, "Scan Device FAILED!\n");
    return scan_topology_error;
  }
  debug_printf(0, "Enter %s: %d-port\n", "PAL_AHCI_ScanDevice", state->port_count);
  // A member that came after the first scan would be rebuilt.
  while (!state->scanned && any_is_starting(*state)) sleep_ticks(1);
  for (AhciPort& port : state->ports) {
    if (!has_drive_number(port)) continue;
    while (has_lost_link(port)) sleep_ticks(1);
    drop_if_gone(port);
    report_in_scan(port);
  }
  debug_printf(0, "\n");
  spin_guard guard(state->lock);
  state->scanned = true;
  return scan_done;
}

AhciPort* find_port_locked(AhciPalState& state, uint64_t local_handle) {
  for (AhciPort& port : state.ports)
    if (port.stack_handle && port.local_handle == local_handle) return &port;
  return nullptr;
}

uint32_t AhciRemoveHandle(PAL_ROOT* adapter, uint64_t local_handle) {
  if (const state_in_use state(adapter); state) {
    spin_guard guard(state->lock);
    if (AhciPort* const port = find_port_locked(*state, local_handle)) {
      port->stack_handle = port->local_handle = 0;
      debug_printf(0, "Succesfully removed Handle 0x%llx from Port %s\n", local_handle, port->name);
      return pal_success;
    }
  }
  debug_printf(0, "Unable to remove Handle 0x%llx\n", local_handle);
  return pal_failed;
}

plug_news remove_device(AhciPort& port) {
  debug_printf(0, "Device hot removed in port %s\n", port.name);
  if (std::exchange(port.seen_dead, false)) debug_printf(0, "Drive was dead\n");
  forget_device(port, "AhciHotRemoveDevice");
  return {.link_changed = true, .removed = port.stack_handle};
}

plug_news AhciHotRemoveDevice(AhciPort& port, uint32_t interrupts) {
  if (port.recovery == port_recovery::replace_device) return replace_device(port);
  // The device has begun anew unasked, and knows none of its commands. The adapter holds the
  // others back only until DIAG_X is cleared, and they may not be for this device.
  const bool began_anew = interrupts & PCS && port.engine == port_state::running;
  if (began_anew) stop_engine(port);
  // Before the link is looked at: a later change interrupts again.
  port.write(PxSERR, (interrupts & PCS ? DIAG_X : 0) | (interrupts & PRCS ? DIAG_N : 0));
  if (!has_drive_number(port)) return {};
  const link_status link = port.link();

  if (!port.reported) {
    if (link.up()) port.seen_dead = false;
    if (link.detected() && !link.up() && !port.seen_dead) lose_link(port);
    if (!link.up() || !(interrupts & (PCS | PRCS | CPDS))) return {};
    if (port.device.link_is_due && !port.state->scanned) {
      AhciStartPort(port);
      return {};
    }
    if (!(interrupts & PCS)) debug_printf(0, "Delayed hot add for %s\n", port.name);
    AhciHotAddDevice(port);
    return {.arrived = true};
  }
  if (began_anew) {
    // Writes that it has confirmed may have gone with its power, and no flush would tell.
    if (port.device.cache_may_hold_writes()) return replace_device(port);
    AhciFailAllCommands(port, SMGR_ERR_BUS_RESET, "AhciHotRemoveDevice");
  }
  if (interrupts & PCS) {
    doubt_device(port);
    note_coming_up(port);
  }
  link.up() ? AhciStartPort(port) : lose_link(port);
  return {.link_changed = (interrupts & (PRCS | CPDS)) != 0};
}

bool has_lost_failed_device(AhciPort& port) {
  uint64_t handle;
  {
    spin_guard guard(port.state->lock);
    if (!port.link_lost || !port.reported || !port.stack_handle) return false;
    handle = port.stack_handle;
  }
  const uint32_t device = PAL_API_DevHandleToIndex(handle, port.state->adapter->RootIndex);
  return device < MAX_BMIC_DRIVES && (device_is(device, DevState::FAILED) || dst_running[device]);
}

plug_news look_for_lost_link(AhciPort& port, bool device_has_failed) {
  constexpr uint32_t longest_loss = 3 * timestamps_per_second / 2;
  const link_status link = port.link();
  if (device_has_failed && port.reported)
    return link.up() ? replace_device(port) : remove_device(port);
  if (link.up()) {
    debug_printf(0, "Port %s Device is good\n", port.name);
    watch_link(port);
    // A device that has begun anew interrupts now, and has lost its commands.
    if (!(port.read(PxSERR) & DIAG_X)) AhciStartPort(port);
    return {.link_changed = port.reported};
  }
  const bool may_return = port.reported || link.detected();
  if (may_return && OS_timestamp() - port.link_lost_at < longest_loss) {
    lose_link(port);
    return {};
  }
  watch_link(port);
  if (port.reported) return remove_device(port);
  port.engine = port_state::stopped;
  port.seen_dead = true;
  if (!link.detected()) report_glitch(port);
  return {};
}

bool is_unknown_device(AhciPort& port) {
  if (port.reported) return port.lacks_handle;
  if (!has_drive_number(port) || !port.link().up()) return false;
  AhciStartPort(port);
  return port.engine == port_state::running;
}

void report_plug_news(AhciPort& port, const plug_news& news) {
  if (news.link_changed) report_link(port);
  if (news.removed) report_removal(*port.state->adapter, news.removed);
  if (news.arrived) AhciAddPortDevice(port, found_by::hot_plug);
}
