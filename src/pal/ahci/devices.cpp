#include "src/pal/ahci/devices.h"

#include <algorithm>

#include "src/cli/print/debug_print.h"
#include "src/drive/common/self_test.h"
#include "src/pal/ahci/looks.h"
#include "src/pal/ahci/port.h"
#include "src/pal/ahci/recovery.h"
#include "src/pal/device_table.h"
#include "src/pal/devices/descriptor.h"
#include "src/pal/devices/phys.h"
#include "src/pal/event_task.h"
#include "src/ris/load/kept_drives.h"
#include "src/tasks/runtime/task_table.h"

using namespace hba;

namespace {

constinit std::atomic<uint32_t> glitches_seen;

// A port that the board has no drive number for is never reported.
bool has_drive_number(const AhciPort& port) {
  return port.implemented && port.number < port.state->port_drive_map.size();
}
uint8_t drive_number(const AhciPort& port) {
  return static_cast<uint8_t>(port.state->port_drive_map[port.number]);
}

// Runs without the adapter lock, as everything does that calls up into the stack.
void report_link(const AhciPort& port) {
  constexpr uint8_t rates[] = {0, 0x88, 0x99, 0xAA};  // none; 1.5, 3 and 6 Gbit/s
  const uint32_t generation = port.link().generation();
  const PAL_ROOT& adapter = *port.state->adapter;
  adapter.vcallout.controller_phy_changed(
      adapter.RootIndex, {.phy = drive_number(port),
                          .rate = rates[generation < std::size(rates) ? generation : 0],
                          .attached_handle = 0});
}

plug_news& news_of(AhciPort& port) {
  port.state->ports_with_news |= bit(port.number);
  return port.news;
}

// Unless a scan is about to report the device, which it does in any case.
void note_arrival(AhciPort& port) {
  plug_news& news = news_of(port);
  if (news.arrived == found_by::nobody) news.arrived = found_by::hot_plug;
}

struct device_handles {
  uint64_t local;
  uint64_t stack;  // 0: still to be made
};

bool may_be_reported(AhciPort& port, found_by way) {
  if (way == found_by::hot_plug && !port.state->scanned) {
    debug_printf(0, "Ignoring HotAdd for Port %s pre-ScanDevice call\n", port.name);
    return false;
  }
  // A scan has reported the device already.
  if (way == found_by::hot_plug && port.reported && port.stack_handle) return false;
  // Whether a known device without its link has gone is decided by the next looks at the port.
  if (port.reported) return true;
  if (const link_status link = port.link(); !link.up()) {
    if (link.detected()) debug_printf(0, "\nPort %s Unrecognized Device.  Is it SAS?\n", port.name);
    return false;
  }
  if (!port.state->scanned && port.engine != port_state::running) {
    debug_printf(0, "Port %s Device isn't ready\n", port.name);
    return false;
  }
  return true;
}

// False when there is nothing to report.
bool mark_reported(AhciPort& port, found_by way, device_handles& handles) {
  if (!may_be_reported(port, way)) return false;
  if (!port.reported || !port.stack_handle) {
    // The stack may yet remove the handle of the device before: the new one must differ.
    const bool first = way == found_by::scan && !port.stack_handle;
    port.local_handle = (first ? 0 : uint64_t{OS_timestamp()} << 16) | drive_number(port);
    port.stack_handle = 0;
    port.reported = true;
  }
  handles = {port.local_handle, port.stack_handle};
  return true;
}

void release_handle(PAL_ROOT& adapter, uint64_t handle) {
  if (handle) adapter.pParentRoot->RemoveHandle(adapter.pParentRoot, handle);
}

// False: there is no memory for it, or the device has gone meanwhile.
bool make_stack_handle(AhciPort& port, PAL_DEVICE_DESCRIPTOR& device, uint64_t local_handle) {
  const uint64_t handle = port.state->adapter->vcallout.make_handle(device, local_handle);
  if (spin_guard guard(port.state->lock); port.reported && port.local_handle == local_handle) {
    port.stack_handle = handle;
    return handle != 0;
  }
  release_handle(*port.state->adapter, handle);
  return false;
}

// For the port's teller.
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

// A discovery empties the stack's device table before it scans, and nobody else would release the
// handle of a device that has gone by then. But the discovery compares handles to find out who has
// stayed. So this one is kept until there is another, and its address belongs to no newcomer.
void report_removal(AhciPort& port, uint64_t handle) {
  constexpr uint32_t no_tag = 0xFFFF;
  PAL_ROOT& adapter = *port.state->adapter;
  if (PAL_API_DevHandleToIndex(handle, adapter.RootIndex) == device_not_found)
    return release_handle(adapter, std::exchange(port.stale_handle, handle));
  adapter.vcallout.complete_task_management(adapter.RootIndex, handle, no_tag,
                                            DevState::HOT_REMOVED);
  PALMGR_EVT event = {.type = pal_event_removal, .root_index = adapter.RootIndex, .handle = handle};
  adapter.vcallout.post_event(event);
}

// The telling

struct port_report {
  plug_news news;
  finished_requests failed;
};

// An engine that is still at work may move data for them.
bool may_return_requests(const AhciPort& port) {
  return (port.engine != port_state::stopping && port.engine != port_state::resetting) ||
         engine_has_stopped(port);
}

// False when there is nothing to tell at the moment.
bool take_report(AhciPort& port, port_report& report) {
  const bool returns_requests = !port.failed.empty() && may_return_requests(port);
  report = {.news = std::exchange(port.news, {}),
            .failed = returns_requests ? port.failed.take_all() : finished_requests{}};
  if (port.failed.empty()) port.state->ports_with_news &= ~bit(port.number);
  return returns_requests || report.news != plug_news{};
}

void tell(AhciPort& port, port_report& report) {
  if (report.news.link_changed) report_link(port);
  if (report.news.removed) report_removal(port, report.news.removed);
  complete_requests(report.failed);
  if (report.news.arrived != found_by::nobody) AhciAddPortDevice(port, report.news.arrived);
}

bool become_teller(AhciPort& port) {
  spin_guard guard(port.state->lock);
  return !std::exchange(port.has_teller, true);
}

// Whoever has news later finds the teller gone, and becomes it.
void tell_until_nothing_is_left(AhciPort& port) {
  const auto goes_on = [&port](port_report& report) {
    spin_guard guard(port.state->lock);
    return port.has_teller = take_report(port, report);
  };
  for (port_report report; goes_on(report);) tell(port, report);
}

// True when the stack knows the device, but has had no memory for its handle.
bool lacks_handle(const AhciPort& port) { return port.reported && !port.stack_handle; }

// The devices' ends and beginnings

void forget_device(AhciPort& port, const char* context) {
  stop_engine(port);
  if (port.link_lost) watch_link(port);
  port.reported = port.coming_up = port.start_failed = port.lost_power = false;
  port.device = {};
  AhciFailAllCommands(port, SMGR_ERR_ABORTED, context);
}

// For a device that was reported. Its requests fail.
void remove_device(AhciPort& port) {
  debug_printf(0, "Device hot removed in port %s\n", port.name);
  if (std::exchange(port.seen_dead, false)) debug_printf(0, "Drive was dead\n");
  forget_device(port, "AhciHotRemoveDevice");
  news_of(port) = {.link_changed = true, .removed = port.stack_handle, .arrived = found_by::nobody};
}

void AhciHotAddDevice(AhciPort& port) {
  forget_device(port, "AhciHotAddDevice");
  note_coming_up(port);
  AhciStartPort(port);
  debug_printf(0, "Hot adding device in port %s\n", port.name);
  note_arrival(port);
}

// To the stack, one device was pulled and another plugged in.
void replace_device(AhciPort& port) {
  remove_device(port);
  AhciHotAddDevice(port);
}

void report_glitch(const AhciPort& port) {
  constexpr uint32_t most_glitch_messages = 5;
  if (glitches_seen++ < most_glitch_messages)
    debug_printf(0, "\nPort %s Unrecognized Device or temporary glitch. Is it SAS?\n", port.name);
}

bool has_failed_device(AhciPort& port) {
  uint64_t handle;
  bool link_lost;
  {
    spin_guard guard(port.state->lock);
    link_lost = port.link_lost;
    if (!(link_lost || port.awaited) || !port.reported || !port.stack_handle) return false;
    handle = port.stack_handle;
  }
  const uint32_t device = PAL_API_DevHandleToIndex(handle, port.state->adapter->RootIndex);
  // One that is left as it is would be rebuilt if it counted as plugged in again.
  return device < MAX_BMIC_DRIVES &&
         (device_is(device, DevState::FAILED) || (link_lost && dst_running[device])) &&
         !ris_drive_is_kept(device);
}

// A device is there and ready, but the stack has no handle for it. Starts the port to find out.
bool is_unknown_device(AhciPort& port) {
  if (port.reported) return lacks_handle(port);
  if (!has_drive_number(port) || !port.link().up()) return false;
  AhciStartPort(port);
  return port.engine == port_state::running;
}

// The scan

// Ports that have lost their link decide soon whether the device has gone. The first scan waits for
// all ports, since a member that came later would be rebuilt.
void await_devices(AhciPalState& state) {
  {
    spin_guard guard(state.lock);
    for (AhciPort& port : state.ports)
      if (port.link_lost) await_port(port);
  }
  while (any_is_awaited(state)) sleep_ticks(1);
}

// False: there was no memory for it.
bool report_in_scan(AhciPort& port) {
  AhciPalState& state = *port.state;
  with_adapter_lock(state, [&] {
    // Nobody watches the links of a disabled adapter.
    if (!state.enabled && port.reported && !port.link().detected()) remove_device(port);
    news_of(port).arrived = found_by::scan;
  });
  const auto is_being_told = [&] {
    spin_guard guard(state.lock);
    return port.has_teller;
  };
  while (is_being_told()) sleep_ticks(1);
  spin_guard guard(state.lock);
  return !lacks_handle(port);
}

// A member that came after the first scan would be rebuilt, so a short lack of memory is waited
// for.
void scan_port(AhciPort& port) {
  constexpr uint32_t longest_wait = ticks_per_second;
  for (uint32_t i = 0; !report_in_scan(port) && i < longest_wait; i++) sleep_ticks(1);
}

}  // namespace

void tell_stack(AhciPalState& state, uint32_t ports) {
  for (const uint32_t number : set_bits(ports))
    if (become_teller(state.port(number))) tell_until_nothing_is_left(state.port(number));
}

uint32_t PAL_AHCI_ScanDevice(PAL_ROOT* adapter) {
  const state_in_use state(adapter);
  if (!state) {
    debug_printf(0, "Scan Device FAILED!\n");
    return scan_topology_error;
  }
  debug_printf(0, "Enter %s: %d-port\n", "PAL_AHCI_ScanDevice", state->port_count);
  await_devices(*state);
  for (AhciPort& port : state->ports)
    if (has_drive_number(port)) scan_port(port);
  debug_printf(0, "\n");
  spin_guard guard(state->lock);
  state->scanned = true;
  return scan_done;
}

AhciPort* find_port_under_adapter_lock(AhciPalState& state, uint64_t local_handle) {
  for (AhciPort& port : state.ports)
    if (port.stack_handle && port.local_handle == local_handle) return &port;
  return nullptr;
}

uint32_t AhciRemoveHandle(PAL_ROOT* adapter, uint64_t local_handle) {
  if (const state_in_use state(adapter); state) {
    spin_guard guard(state->lock);
    if (AhciPort* const port = find_port_under_adapter_lock(*state, local_handle)) {
      port->stack_handle = port->local_handle = 0;
      debug_printf(0, "Succesfully removed Handle 0x%llx from Port %s\n", local_handle, port->name);
      return pal_success;
    }
  }
  debug_printf(0, "Unable to remove Handle 0x%llx\n", local_handle);
  return pal_failed;
}

void release_stale_handles(AhciPalState& state) {
  for (AhciPort& port : state.ports)
    release_handle(*state.adapter, std::exchange(port.stale_handle, 0));
}

void AhciHotRemoveDevice(AhciPort& port, uint32_t interrupts) {
  if (port.recovery == port_recovery::replace_device) return replace_device(port);
  // The device has begun anew unasked, and knows none of its commands. The adapter holds the
  // others back only until DIAG_X is cleared, and they may not be for this device.
  const bool began_anew = interrupts & PCS && port.engine == port_state::running;
  if (began_anew) stop_engine(port);
  // Before the link is looked at: a later change interrupts again.
  port.write(PxSERR, (interrupts & PCS ? DIAG_X : 0) | (interrupts & PRCS ? DIAG_N : 0));
  if (!has_drive_number(port)) return;
  const link_status link = port.link();

  if (!port.reported) {
    if (link.up()) port.seen_dead = false;
    if (link.detected() && !link.up() && !port.seen_dead) lose_link(port);
    if (!link.up() || !(interrupts & (PCS | PRCS | CPDS))) return;
    if (port.device.link_is_due && !port.state->scanned) {
      note_coming_up(port);  // it may have been given up while it had no link
      return AhciStartPort(port);
    }
    if (!(interrupts & PCS)) debug_printf(0, "Delayed hot add for %s\n", port.name);
    return AhciHotAddDevice(port);
  }
  if (began_anew) {
    // Writes that it has confirmed may have gone with its power, and no flush would tell.
    if (port.device.cache_may_hold_writes()) return replace_device(port);
    AhciFailAllCommands(port, SMGR_ERR_BUS_RESET, "AhciHotRemoveDevice");
  }
  if (interrupts & PCS) {
    if (!port.device.link_is_due) allow_whole_start(port);
    doubt_device(port);
    note_coming_up(port);
  }
  if (link.up())
    AhciStartPort(port);
  else if (!link_is_still_due(port))
    lose_link(port);
  if (interrupts & (PRCS | CPDS)) news_of(port).link_changed = true;
}

uint32_t ports_of_failed_devices(AhciPalState& state) {
  uint32_t ports = 0;
  for (AhciPort& port : state.ports)
    if (port.implemented && has_failed_device(port)) ports |= bit(port.number);
  return ports;
}

void look_for_lost_link(AhciPort& port, bool device_has_failed) {
  const link_status link = port.link();
  if (device_has_failed && port.reported)
    return link.up() ? replace_device(port) : remove_device(port);
  if (link.up()) {
    debug_printf(0, "Port %s Device is good\n", port.name);
    watch_link(port);
    // A device that has begun anew interrupts now, and has lost its commands.
    if (!(port.read(PxSERR) & DIAG_X)) AhciStartPort(port);
    if (port.reported) news_of(port).link_changed = true;
    return;
  }
  const bool may_return = port.reported || link.detected();
  if (may_return && patience_with_link(port) > 0) return;
  watch_link(port);
  if (port.reported) return remove_device(port);
  enter_state(port, port_state::stopped);
  port.seen_dead = true;
  if (!link.detected()) report_glitch(port);
}

void look_for_unknown_devices(AhciPalState& state) {
  for (AhciPort& port : state.ports) {
    with_adapter_lock(state, [&] {
      if (state.enabled && state.scanned && is_unknown_device(port)) note_arrival(port);
    });
  }
}
