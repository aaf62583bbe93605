#include "src/drive/common/connector_mode.h"

#include <algorithm>
#include <bit>
#include <cstring>
#include <span>

#include "project_ostrel/locks.h"
#include "src/cli/print/debug_print.h"
#include "src/cli/print/field_printer.h"
#include "src/cli/print/severity.h"
#include "src/core/device_port.h"
#include "src/core/direct_path.h"
#include "src/drive/common/discovery.h"
#include "src/drive/common/drive_params.h"
#include "src/drive/common/write_cache.h"
#include "src/encl/common/boxes.h"
#include "src/event/event_log.h"
#include "src/hw/board/board.h"
#include "src/hw/oob_msg/health_log.h"
#include "src/pal/device_table.h"
#include "src/ris/image/drive_id.h"
#include "src/ris/ris.h"

uint8_t connector_supported_modes[connector_limit];
uint32_t connector_flags[connector_limit];
uint8_t connector_mode_flags;

namespace {

using mode_table = local_nvram_ctrlr_mode;

mode_table& live_modes() { return local_nvram_image.ctrlr_mode; }

std::span<const uint8_t> real_connectors(const mode_table& modes) {
  return {modes.connector_mode, connector_count()};
}

connector_mode mode_in(const mode_table& modes, uint32_t connector) {
  if (connector >= connector_count()) return connector_mode_none;
  return static_cast<connector_mode>(modes.connector_mode[connector]);
}

bool all_are(const mode_table& modes, uint8_t mode) {
  return std::ranges::all_of(real_connectors(modes), [=](uint8_t each) { return each == mode; });
}

void update_controller_mode() {
  IoPathVars.connectors_all_hba = all_are(live_modes(), connector_mode_hba);
  IoPathVars.connectors_all_raid = all_are(live_modes(), connector_mode_raid);
}

// The connector of the device's active path, even if that has failed.
uint32_t connector_of_device(uint32_t index) {
  const PAL_DEVICE_INFO& device = pal_device(index);
  const bool known = device.ActivePath < device_path_count &&
                     (device.PathPresentMap | device.PathFailureMap) >> device.ActivePath & 1;
  return known ? device_path(index).ConnID : board_no_connector;
}

void connector_mode_set_flag(connector_mode_flag flag, uint32_t connector, uint32_t other) {
  if (connector_mode_flags & flag) return;
  connector_mode_flags |= flag;
  if (flag == connector_modes_conflicted) {
    log_alert("Setting Connector Mode Flags: Connector Modes are in Conflicted State\n");
    _log_event(event_connector_modes_conflict, {connector, other});
  } else {
    log_info("Setting Connector Mode Flags: Connector Mode changed without user input\n");
    _log_event(event_connector_mode_changed, {connector, other});
  }
}

void connector_mode_clear_flag(connector_mode_flag flag) {
  if (!(connector_mode_flags & flag)) return;
  connector_mode_flags &= static_cast<uint8_t>(~flag);
  log_info("Clearing Connector Mode Flags: %s\n",
           flag == connector_modes_conflicted ? "Connector Modes are no longer in Conflicted State"
                                              : "User changed connector modes");
}

// Tells whether all paths that it is given leave through connectors of one mode.
class same_mode_check {
 public:
  explicit same_mode_check(const mode_table& modes) : modes_(modes) {}

  bool accepts_path(uint32_t device, uint32_t number) {
    const PAL_DEVICE_PATH& path = device_path(device, number);
    if (pal_device(device).DeviceType != device_EXP || path.NumHops >= 2)
      return accepts(path.ConnID);
    // A wide port may span connectors.
    for (uint32_t phys = path.CtlrPhyMap; phys;) {
      const uint8_t connector = board_take_connector_for_phys(&phys);
      if (connector == board_no_connector) {
        log_error(
            "Could not find connector for phy map, D%03u path:%u, CtlrPhyMap:0x%08x, phy map "
            "that couldn't be matched:0x%08x\n",
            device, number, path.CtlrPhyMap, phys);
        break;
      }
      if (!accepts(connector)) return false;
    }
    return true;
  }

 private:
  bool accepts(uint32_t connector) {
    if (mode_ == connector_mode_none) mode_ = mode_in(modes_, connector);
    return mode_ == mode_in(modes_, connector);
  }

  const mode_table& modes_;
  connector_mode mode_ = connector_mode_none;
};

bool is_present_expander(uint32_t device) {
  return device < device_count && pal_device(device).DevPresStatus == 1 &&
         pal_device(device).DeviceType == device_EXP;
}

bool connector_mode_check_device_paths(uint32_t device, const mode_table& modes) {
  if (device >= device_not_found) return false;
  if (pal_device(device).DevPresStatus != 1) return true;
  same_mode_check check(modes);
  for (uint32_t path = 0; path < device_path_count; path++) {
    if (has_path(pal_device(device), path) && !check.accepts_path(device, path)) return false;
  }
  return true;
}

bool expanders_agree(const mode_table& modes) {
  bool multipath = false;
  for (uint32_t device = PALMGR.MgmtDevEndIndex; device <= last_management_device; device++) {
    multipath |=
        is_present_expander(device) && std::popcount(pal_device(device).PathPresentMap) > 1;
  }
  for (uint32_t device = PALMGR.MgmtDevEndIndex; multipath && device <= last_management_device;
       device++) {
    if (is_present_expander(device) && !connector_mode_check_device_paths(device, modes))
      return false;
  }
  return true;
}

bool box_agrees(const SAS_ENCLOSURE_DATA& box, const mode_table& modes) {
  same_mode_check check(modes);
  return !box.present || std::ranges::all_of(box.expanders(), [&](uint32_t device) {
    return !is_present_expander(device) ||
           check.accepts_path(device, pal_device(device).ActivePath);
  });
}

// No device may be the host's on one path and the arrays' on another.
bool connector_mode_check_paths(const mode_table& modes) {
  if (!startup_discovery_done) return true;
  for (uint32_t device = 0; device < PALMGR.MaxDirectAttachDevices; device++) {
    if (pal_device(device).PathsPresent > 1 && !connector_mode_check_device_paths(device, modes))
      return false;
  }
  return expanders_agree(modes) &&
         std::all_of(sas_enclosure, sas_enclosure + box_count,
                     [&](const SAS_ENCLOSURE_DATA& box) { return box_agrees(box, modes); });
}

bool modes_are_supported(const mode_table& modes) {
  for (uint32_t connector = 0; connector < connector_count(); connector++) {
    const uint8_t mode = modes.connector_mode[connector];
    if (mode <= connector_mode_mixed && connector_supported_modes[connector] >> mode & 1) continue;
    const board_connector* const record = board_get_connector_by_index(connector);
    debug_print_nop("Tried to set %s to %s, which violates the supported modes.\n",
                    record ? record->name : "NULL", connector_mode_name(mode));
    return false;
  }
  return true;
}

bool arrays_keep_their_drives(const mode_table& modes) {
  if (!global_ris || !std::ranges::count(real_connectors(modes), connector_mode_hba)) return true;
  for (uint32_t drive = 0; drive < PALMGR.MaxDrivesOnCtlr; drive++) {
    if (!ris_drive_is_configured(drive)) continue;
    if (!drive_params[drive].drive_present) return false;  // nobody knows where it will return
    const uint32_t connector = connector_of_device(drive);
    if (mode_in(modes, connector) != connector_mode_hba) continue;
    debug_print_nop("Can't change connector mode: Connector %s has volumes configured.\n",
                    board_get_connector_by_index(connector));
    return false;
  }
  return true;
}

void forget_configuration() {
  if (!global_ris) return;
  debug_printf(0, "Deleting local RIS data.\n");
  ris_free_metadata();
  driveid_reset_maps();
}

void report_new_mode(uint32_t connector) {
  const board_connector* const record = board_get_connector_by_index(connector);
  if (!record) return;
  quorm_queue_text_event(text_event_connector_mode, text_event_informational,
                         "%s's mode was changed to %s", record->name,
                         connector_mode_name(live_modes().connector_mode[connector]));
}

bool allows_mixed(uint32_t connector) {
  return connector_supported_modes[connector] >> connector_mode_mixed & 1;
}

}  // namespace

uint32_t connector_count() {
  return std::min<uint32_t>(hw_board.internal_connector_count + hw_board.external_connector_count,
                            connector_limit);
}

connector_mode connector_mode_of(uint32_t connector) { return mode_in(live_modes(), connector); }

bool drive_is_on_boot_connector(uint32_t drive) {
  if (!boot_connector_enabled || drive >= PALMGR.MaxDrivesOnCtlr ||
      pal_device(drive).ActivePath >= device_path_count) {
    return false;
  }
  const board_connector* const connector = get_device_connector(drive, the_active_path, false);
  return connector && connector->index < connector_count() && is_boot_connector(connector->index);
}

const char* connector_mode_name(uint32_t mode) {
  static constexpr const char* names[] = {"RAID", "HBA", "Mixed"};
  return mode < std::size(names) ? names[mode] : "unknown";
}

const char* cli_fmt_connector_mode(const void* element, uint32_t size, uint32_t) {
  const bool is_number = size == 1 || size == 2 || size == 4 || size == 8;
  return connector_mode_name(is_number ? *static_cast<const uint8_t*>(element)
                                       : uint8_t{connector_mode_none});
}

connector_mode controller_mode() {
  if (IoPathVars.connectors_all_hba) return connector_mode_hba;
  return IoPathVars.connectors_all_raid ? connector_mode_raid : connector_mode_mixed;
}

void connector_mode_update_globals() {
  stack_lock_guard lock;
  std::ranges::fill(live_modes().connector_mode, connector_mode_raid);
  std::ranges::fill(connector_supported_modes, 1 << connector_mode_raid);
  update_controller_mode();
}

bool connector_mode_validate(const mode_table& modes) {
  stack_lock_guard lock;
  return modes_are_supported(modes) &&
         (all_are(modes, modes.connector_mode[0]) || connector_mode_check_paths(modes)) &&
         arrays_keep_their_drives(modes);
}

bool connector_mode_set(const mode_table& modes, mode_change origin) {
  {
    stack_lock_guard lock;
    if (!connector_mode_validate(modes)) return false;
    connector_mode_clear_flag(connector_modes_conflicted);
    const bool changed = !std::ranges::equal(real_connectors(modes), real_connectors(live_modes()));
    live_modes() = modes;
    if (!changed) return false;
    update_controller_mode();
    if (IoPathVars.connectors_all_hba) forget_configuration();
  }
  discovery_complete();
  aio_revoke_ineligible_drives();
  aio_reevaluate_paths();
  drive_set_write_cache_all();
  aio_notify_host(aio_change::other);
  if (origin == mode_change::by_console) save_local_nvram(local_nvram_image);
  stack_lock_guard lock;
  connector_mode_clear_flag(connector_mode_changed_unasked);
  return true;
}

void connector_mode_apply(const mode_table& modes, mode_change origin) {
  const mode_table before = live_modes();
  if (connector_mode_set(modes, origin) || origin == mode_change::by_console)
    connector_mode_print({});
  for (uint32_t connector = 0; connector < connector_limit; connector++) {
    if (before.connector_mode[connector] != live_modes().connector_mode[connector])
      report_new_mode(connector);
  }
}

uint32_t connector_mode_check_path_change(uint32_t device, uint32_t proposed, uint32_t current) {
  stack_lock_guard lock;
  if (proposed == current || controller_mode() != connector_mode_mixed) return proposed;
  uint32_t compared = current;
  for (uint32_t path = 0; path < device_path_count && !has_path(pal_device(device), compared);
       path++) {
    if (path != proposed && has_path(pal_device(device), path)) compared = path;
  }
  const uint32_t from = get_device_port(device, compared), to = get_device_port(device, proposed);
  const connector_mode old_mode = connector_mode_of(from), new_mode = connector_mode_of(to);
  if (old_mode == new_mode || old_mode == connector_mode_none || new_mode == connector_mode_none ||
      allows_mixed(from) || allows_mixed(to)) {
    return proposed;
  }
  log_error(
      "Previous connector mode = %s is not equal to the present connector mode = %s for D%03u "
      "new p=%u old p=%u\n",
      connector_mode_name(old_mode), connector_mode_name(new_mode), device, proposed, compared);
  connector_mode_set_flag(connector_modes_conflicted, from, to);
  return compared;
}

bool box_is_hba_exposed(uint32_t box) {
  stack_lock_guard lock;
  if (controller_mode() != connector_mode_mixed) return controller_mode() == connector_mode_hba;
  if (box > box_count || !sas_enclosure[box].present) return false;
  const SAS_ENCLOSURE_DATA& record = sas_enclosure[box];
  const uint32_t device = record.expanders().index[0];  // D000 if there is none
  if (device < device_count)
    return connector_mode_of(connector_of_device(device)) == connector_mode_hba;
  log_error("box_device_index not found\n");
  return false;
}
