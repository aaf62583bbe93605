#include "src/encl/common/locations.h"

#include <algorithm>
#include <bit>
#include <cstring>
#include <span>
#include <utility>

#include "hal_ostrel/hw/host_port_map.h"
#include "project_ostrel/locks.h"
#include "src/cli/print/severity.h"
#include "src/core/device_port.h"
#include "src/drive/common/connector_mode.h"
#include "src/encl/common/boxes.h"
#include "src/encl/ses/ses_boxes.h"
#include "src/hw/board/board.h"
#include "src/pal/device_table.h"
#include "src/pal/devices/expanders.h"
#include "src/resource/request_status.h"

namespace {

constexpr uint32_t deepest_chain = 20;  // of expanders; a longer one is a loop

bool is_switch(uint32_t device) { return pal_device(device).Flags & device_fan_out_expander; }

// The expander's parent on the way to that connector, or attached_nothing.
uint32_t parent_towards(uint32_t expander, uint8_t connector) {
  const PAL_DEVICE_INFO& device = pal_device(expander);
  for (uint32_t path = 0; path < device_path_count; path++) {
    if ((device.PathPresentMap | device.PathFailureMap) >> path & 1 &&
        device.Path[path].connector_number == connector) {
      return device.Path[path].ParentDevIndex;
    }
  }
  return attached_nothing;
}

// Counts from the expander `node` up to the controller.
uint32_t count_boxes_upstream(uint32_t device, uint32_t path, uint32_t node) {
  const bool by_switch =
      (in_switch_mode() || hw_board.reports_switch_group) && is_switch_exp_upstream(node);
  uint32_t boxes = 0, last_box = box_count;
  for (uint32_t steps = 1;
       is_expander(node) && !(pal_device(node).Flags & device_on_board_expander); steps++) {
    const PAL_EXP_INFO& info = expander_info(node);
    if (is_switch(node)) return by_switch ? info.group_number : boxes;
    if (!by_switch) {
      if (info.DefaultBoxIndex >= box_count) return 0;
      if (info.DefaultBoxIndex != last_box) boxes++;
      last_box = info.DefaultBoxIndex;
    }
    const uint32_t parent = parent_towards(node, device_path(device, path).connector_number);
    if (parent == attached_nothing || steps > deepest_chain) {
      log_alert("%s: unable to get box for D%03u p%u (iter=%u, parent=D%03u)\n", "get_box_on_port",
                device, path, steps, node);
      return 0;
    }
    node = parent;
  }
  return boxes;
}

uint32_t lowest_phy(const uint32_t (&map)[device_phy_limit / 32]) {
  uint32_t phy = 0;
  while (phy < device_phy_limit && !has_phy(map, phy)) phy++;
  return phy;
}

// True when something changed.
bool update_connector(SAS_ENCLOSURE_DATA& box) {
  const uint32_t expander = box.active_io_module < no_io_module
                                ? box.io_module[box.active_io_module].parent_dev_index
                                : box.exp_dev_index[0];
  if (!box.num_expanders || !is_expander(expander)) return false;
  const board_connector* const connector = get_device_connector(expander, the_active_path, true);
  if (!connector) {
    memset(box.connector_name, 0, sizeof box.connector_name);
    return false;
  }
  const uint16_t hops = device_path(expander).NumHops;
  if (std::ranges::equal(connector->name, box.connector_name) && hops == box.num_hops) return false;
  std::ranges::copy(connector->name, box.connector_name);
  box.num_hops = hops;
  return true;
}

bool update_number(uint32_t index) {
  if (encl_is_sideband_box(index)) return false;
  SAS_ENCLOSURE_DATA& box = sas_enclosure[index];
  const auto number = static_cast<uint8_t>(get_box_on_port(box.active_sep_index, the_active_path));
  return std::exchange(box.box_on_port, number) != number;
}

// An element of a control page that shows characters.
struct display_element {
  static constexpr uint8_t select = 0x80;
  uint8_t common;
  uint8_t mode;
  char character[2];
};
static_assert(sizeof(display_element) == ses_element_size);

// Empty unless all of them lie within the page.
std::span<display_element> elements_at(const ses_page_set& pages, uint32_t first, uint32_t count) {
  const uint32_t size = pages.ses_control_page_size;
  if (count == 0 || !ses_element(pages.ses_control_page, size, first + count - 1)) return {};
  return {reinterpret_cast<display_element*>(ses_element(pages.ses_control_page, size, first)),
          count};
}

// An element for each digit. Returns those of the last display.
std::span<display_element> write_standard_displays(const ses_page_set& pages, const char* digits) {
  std::span<display_element> written;
  for_each_ses_type(pages, [&](const ses_type_header& type, uint32_t number) {
    if (type.type != ses_display) return;
    written = elements_at(pages, number + 1, std::min<uint32_t>(type.element_count, 2));
    for (size_t i = 0; i < written.size(); i++) {
      written[i].common |= display_element::select;
      written[i].character[0] = digits[i];
    }
  });
  return written;
}

// One element for both digits.
std::span<display_element> write_vendor_display(const ses_page_set& pages, const char* digits) {
  constexpr uint8_t show_number = 0x01;
  const uint32_t number =
      pages.non_standard_seven_segment_display_element_offset / ses_element_size;
  const auto written = elements_at(pages, number + 1, 1);
  for (display_element& element : written) {
    element.common |= display_element::select;
    element.mode |= show_number;
    memcpy(element.character, digits, sizeof element.character);
  }
  return written;
}

bool serves_bay(uint32_t expander, uint32_t bay) {
  constexpr uint8_t unreported = 0;
  const PAL_EXP_INFO& info = expander_info(expander);
  for (uint32_t phy = 0; phy < std::min<uint32_t>(pal_device(expander).NumPhys, device_phy_limit);
       phy++) {
    const uint8_t type = info.Conn_ID[phy].PhyConnType;
    const bool for_drive = type == unreported || is_drive_connector(type);
    if (info.PhyRouteAttr[phy] == route_direct && for_drive &&
        info.Conn_ID[phy].DeviceSlotNum == bay)
      return true;
  }
  return false;
}

// Without a port map, each group has a connector of its own.
uint32_t phys_of_signal_group(uint32_t group, bool external) {
  if (const port_map_records* const map = external ? nullptr : hpm_records()) {
    if (const uint32_t phys = hpm_phys_of_signal_group(*map, group)) return phys;
  }
  const uint32_t count =
      external ? hw_board.external_connector_count : hw_board.internal_connector_count;
  const board_connector* const records =
      external ? hw_board.external_connector : hw_board.internal_connector;
  return group < count ? records[group].logical_phy_map : 0;
}

uint8_t bay_of_phy(uint32_t phy) {
  const std::span in_bay_order(hw_board.phy_map, hw_board.number_of_phys);
  const auto found = std::ranges::find(in_bay_order, phy);
  return static_cast<uint8_t>((found != in_bay_order.end() ? found - in_bay_order.begin() : phy) +
                              1);
}

}  // namespace

uint32_t get_box_on_port(uint32_t device, uint32_t path) {
  if (device >= device_not_found) return 0;
  stack_lock_guard lock;
  const uint32_t box = drive_params[device].box_index;
  if (device < PALMGR.MaxDrivesOnCtlr && box >= box_count) return 0;
  if (box < box_count && drive_is_direct_attached(device) && !sas_enclosure[box].num_expanders) {
    return sas_enclosure[box].box_on_port;
  }
  const PAL_DEVICE_INFO& info = pal_device(device);
  path = path_number(info, path);
  if (path >= device_path_count) return 0;
  const uint32_t start = info.DeviceType == device_EXP ? device : info.Path[path].ParentDevIndex;
  if (!is_expander(start)) return 0;
  if (info.PathFailureMap >> path & 1 && pal_device(start).DevPresStatus != 1) return 0;
  return count_boxes_upstream(device, path, start);
}

bool is_switch_exp_upstream(uint32_t device) {
  constexpr const char* name = "is_switch_exp_upstream";
  if (device >= device_not_found) {
    log_error("%s: D%03u is invalid\n", name, device);
    return false;
  }
  stack_lock_guard lock;
  const PAL_DEVICE_INFO& info = pal_device(device);
  uint32_t node = device;
  for (uint32_t level = 0; level <= deepest_chain; level++) {
    if (is_switch(node)) return true;
    node = device_path(node).ParentDevIndex;
    if (node > last_management_device) return false;
    if (node >= PALMGR.MgmtDevEndIndex) continue;
    const bool never_there =
        node == 0 && info.DevPresStatus != 1 && !(info.DevState & DevState::HOT_REMOVED);
    if (!never_there) log_error("%s: D%03u has invalid parent D%03u\n", name, device, node);
    return false;
  }
  return false;
}

const char* get_switch_exp_connector(uint32_t device, uint32_t path) {
  if (device >= device_not_found) return nullptr;
  stack_lock_guard lock;
  uint32_t child = device, node = device_path(device, path).ParentDevIndex;
  for (uint32_t level = 0; node > last_management_device || !is_switch(node); level++) {
    if (node > last_management_device || level == deepest_chain) return nullptr;
    child = std::exchange(node, device_path(node).ParentDevIndex);
  }
  const bool own_sep = child == device && pal_device(device).DeviceType == device_SES;
  if (own_sep && drive_params[device].box_index >= box_count) return nullptr;

  if (const uint32_t phy = lowest_phy(device_path(child).ParentPhyMap); phy < device_phy_limit) {
    const auto& name = expander_info(node).connector_name[phy];
    if (std::ranges::any_of(name, [](char character) { return character != 0; })) return name;
  }
  const board_connector* const connector = get_device_connector(device, path, false);
  return connector ? connector->name : nullptr;
}

void encl_set_phy_connector_name(uint32_t expander, uint32_t phy, const char* name) {
  constexpr uint32_t phys_per_connector = 4;
  stack_lock_guard lock;
  if (!is_switch(expander) || phy >= device_phy_limit) return;
  auto& stored = expander_info(expander).connector_name[phy];
  memset(stored, 0, sizeof stored);
  if (!drive_params[expander].krv_vendor_id) {
    bounded_snprintf(stored, sizeof stored, "SCN%u", phy / phys_per_connector);
  } else if (name) {
    memcpy(stored, name, 2);
  }
}

void encl_update_box_connections() {
  stack_lock_guard lock;
  for (uint32_t index = 0; index < box_count; index++) {
    SAS_ENCLOSURE_DATA& box = sas_enclosure[index];
    if (!box.present) continue;
    const bool moved = update_connector(box);
    const bool renumbered = update_number(index);
    if (box.external && (moved || renumbered)) encl_ses_show_box_number(index);
  }
}

bool encl_ses_show_box_number(uint32_t index) {
  if (in_switch_mode()) return false;
  stack_lock_guard lock;
  const SAS_ENCLOSURE_DATA& box = sas_enclosure[index];
  if (box.active_io_module >= no_io_module) {
    SetEnclError(std::source_location::current(), index, encl_error_no_active_module, "");
    return false;
  }
  const ses_page_set& pages = box.io_module[box.active_io_module].ses_pages;
  const bool standard = pages.standard_seven_segment_display;
  if (!standard && !pages.non_standard_seven_segment_display_element_offset) return true;
  uint8_t* const page = pages.ses_control_page;
  if (!page) return false;

  char digits[3];
  bounded_snprintf(digits, sizeof digits, "%02u", box.box_on_port);
  std::span<display_element> written;
  if (PALMGR.Flags & manager_zoning_reported) {
    encl_ses_select_present_slots(index);
  } else {
    written =
        standard ? write_standard_displays(pages, digits) : write_vendor_display(pages, digits);
  }
  const uint32_t status =
      encl_ses_send_diagnostic(box.active_sep_index, page, pages.ses_control_page_size);
  if (pages.ses_control_page == page) {  // the module may have gone meanwhile
    for (display_element& element : written)
      element.common &= static_cast<uint8_t>(~display_element::select);
  }
  return !command_failed(status);
}

uint32_t encl_signal_group_first_phy(uint32_t signal_group, connector_side side) {
  const bool external = side == connector_side::external;
  const uint32_t phys = phys_of_signal_group(signal_group, external);
  const auto first = static_cast<uint32_t>(std::countr_zero(phys));
  if (first >= controller_phy_limit) {
    log_error("Invalid PHY map (0x%X) for signal_idx=%u is_external=%u\n", phys, signal_group,
              external);
  }
  return first;
}

uint32_t encl_box_of_direct_drive(uint32_t drive) {
  stack_lock_guard lock;
  for (uint32_t index = 0; drive < PALMGR.MaxDirectAttachDevices && index < box_count; index++) {
    const SAS_ENCLOSURE_DATA& box = sas_enclosure[index];
    if ((box.present || box.protocol == box_SGPIO) &&
        drive - box.starting_drive_index < box.bay_count)
      return index;
  }
  return box_count;
}

uint32_t encl_bay_index_of_direct_drive(uint32_t drive) {
  stack_lock_guard lock;
  const uint32_t box = encl_box_of_direct_drive(drive);
  return box < box_count ? drive - sas_enclosure[box].starting_drive_index : bays_per_connector;
}

void encl_set_direct_attached_bay(uint32_t drive, bay_occupancy occupancy) {
  if (drive >= MAX_BMIC_DRIVES) return;
  stack_lock_guard lock;
  drive_params_entry& entry = drive_params[drive];
  entry.phys_bay_in_box =
      drive_is_direct_attached(drive) ? bay_of_phy(drive_first_ctlr_phy(drive)) : no_bay;
  entry.box_index = no_box;
  if (occupancy == bay_occupancy::installed || drive_or_non_disk_present(drive))
    entry.drive_installed = 1;
}

void encl_set_drive_box_from_expander(uint32_t drive) {
  if (drive >= MAX_BMIC_DRIVES) return;
  stack_lock_guard lock;
  const PAL_DEVICE_INFO& device = pal_device(drive);
  if (device.DeviceType == device_EXP || device.ActivePath >= device_path_count ||
      device_path(drive).NumHops < 2)
    return;
  const auto take_box = [&](uint32_t path) {
    const uint32_t parent = device.Path[path].ParentDevIndex;
    if (parent > last_management_device || !drive_params[parent].non_disk_device_present)
      return false;
    drive_params[drive].box_index = expander_info(parent).DefaultBoxIndex;
    return true;
  };
  if (take_box(device.ActivePath)) return;
  for (uint32_t path = 0; path < device_path_count; path++) {
    if (has_path(device, path) && take_box(path)) return;
  }
}

uint32_t encl_find_device_in_bay(uint32_t index, uint32_t bay) {
  if (index >= box_count) return device_not_found;
  stack_lock_guard lock;
  const SAS_ENCLOSURE_DATA& box = sas_enclosure[index];
  if (box.protocol == box_SES) {
    for (const uint16_t expander : box.exp_dev_index) {
      if (expander && bay >= 1 && bay <= box.bay_count && serves_bay(expander, bay))
        return expander;
    }
    return device_not_found;
  }
  const uint32_t end = std::min(box.starting_drive_index + bays_per_connector, MAX_BMIC_DRIVES);
  for (uint32_t drive = box.starting_drive_index; drive < end; drive++) {
    if (drive_params[drive].phys_bay_in_box == bay) return drive;
  }
  return device_not_found;
}
