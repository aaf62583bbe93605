// Whether the SAS cabling is one that the stack supports. Declared in enclosures.h.
#include <algorithm>
#include <bit>
#include <cstring>
#include <utility>

#include "project_ostrel/locks.h"
#include "src/cli/print/severity.h"
#include "src/drive/common/drive_params.h"
#include "src/encl/common/boxes.h"
#include "src/encl/common/enclosures.h"
#include "src/encl/common/locations.h"
#include "src/event/event_log.h"
#include "src/hw/board/board.h"
#include "src/pal/device_table.h"
#include "src/pal/devices/expanders.h"

namespace {

// Events

// A condition is told when it is found, and again only when it was gone for ten minutes.
class cabling_condition {
 public:
  constexpr explicit cabling_condition(uint32_t code) : code_(code) {}

  // `port` are the two characters of the connector's name.
  void look(bool holds, uint32_t box, const char* port) {
    constexpr uint32_t longest_gap = 600 * ticks_per_second;
    const uint32_t now = OS_time_get();
    if (!holds) {
      if (std::exchange(latched_, false)) cleared_at_ = std::max(now, 1u);
      return;
    }
    const bool is_news = !latched_ && (cleared_at_ == 0 || now - cleared_at_ > longest_gap);
    latched_ = true;
    if (!is_news) return;
    const auto characters =
        static_cast<uint32_t>(static_cast<uint8_t>(port[0]) | static_cast<uint8_t>(port[1]) << 8);
    _log_event(event_unsupported_cabling, {box, characters, code_});
  }
  bool holds() const { return latched_; }

 private:
  const uint32_t code_;
  bool latched_ = false;
  uint32_t cleared_at_ = 0;  // in ticks; 0: never
};

// Guarded by the stack lock.
constinit cabling_condition mixed_redundancy(1);
constinit cabling_condition port_loopback(2);
constinit cabling_condition modules_on_same_port(4);

struct port_characters {
  char text[2];
};

port_characters port_of(const char (&connector_name)[8]) {
  port_characters port = {{'?', '?'}};
  if (!connector_name[0]) return port;
  board_connector connector = {};
  memcpy(connector.name, connector_name, sizeof connector.name);
  board_get_connector_name(port.text, &connector);
  return port;
}

void set_manager_flag(manager_flag flag, bool on) {
  PALMGR.Flags = static_cast<uint8_t>(on ? PALMGR.Flags | flag : PALMGR.Flags & ~flag);
}

void look_for_mixed_redundancy() {
  const auto is_mixed = [](const box_summary::counts& boxes) {
    return boxes.two_modules && boxes.one_module;
  };
  box_summary boxes;
  encl_count_boxes(&boxes);
  const auto& name = boxes.external.two_modules ? boxes.external_name : boxes.internal_name;
  mixed_redundancy.look(is_mixed(boxes.external) || is_mixed(boxes.internal), no_box,
                        port_of(name).text);
  set_manager_flag(manager_mixed_redundancy, mixed_redundancy.holds());
}

bool modules_share_port(const SAS_ENCLOSURE_DATA& box) {
  if (box.num_io_module < io_modules_per_box) return false;
  const uint32_t first = box.io_module[0].parent_dev_index;
  const uint32_t second = box.io_module[1].parent_dev_index;
  if (first > last_management_device || second > last_management_device) return false;
  if (pal_device(first).DevPresStatus != 1 || pal_device(second).DevPresStatus != 1) return false;
  for (const uint32_t path : present_paths(pal_device(first))) {
    for (const uint32_t other : present_paths(pal_device(second))) {
      if (pal_device(first).Path[path].connector_number ==
          pal_device(second).Path[other].connector_number)
        return true;
    }
  }
  return false;
}

void look_for_modules_on_same_port() {
  uint32_t found = box_count;
  for (uint32_t index = 0; index < box_count; index++) {
    SAS_ENCLOSURE_DATA& box = sas_enclosure[index];
    if (!box.present) continue;
    box.flags &= static_cast<uint16_t>(~box_modules_on_same_port);
    if (found == box_count && modules_share_port(box)) {
      box.flags |= box_modules_on_same_port;
      found = index;
    }
  }
  const bool holds = found < box_count;
  modules_on_same_port.look(holds, found, port_of(sas_enclosure[found].connector_name).text);
}

bool is_loopback(const PAL_DEVICE_INFO& expander) {
  uint32_t direct_paths = 0;
  for (const uint32_t path : present_paths(expander))
    direct_paths += expander.Path[path].NumHops == 1;
  return expander.DevPresStatus == 1 && expander.Flags & device_on_board_expander &&
         direct_paths >= 2;
}

void look_for_loopback() {
  bool found = false;
  for (uint32_t device = 0; device < device_count; device++)
    found |= is_expander(device) && is_loopback(pal_device(device));
  constexpr char no_name[8] = {};
  port_loopback.look(
      found, no_box,
      port_of(hw_board.external_connector_count ? hw_board.external_connector[0].name : no_name)
          .text);
  set_manager_flag(manager_port_loopback, port_loopback.holds());
}

// Validation

// Calls for every present expander that hangs on the controller itself, by each path.
template <class Check>
bool all_near_expanders(Check check) {
  bool good = true;
  for (uint32_t device = last_management_device + 1; device-- > PALMGR.MgmtDevEndIndex;) {
    const PAL_DEVICE_INFO& expander = pal_device(device);
    if (!is_expander(device) || expander.DevPresStatus != 1) continue;
    for (const uint32_t path : present_paths(expander))
      if (expander.Path[path].NumHops < 2) good &= check(device, path);
  }
  return good;
}

// The controller's phys are in blocks of eight. A wide port can't reach over two.
constexpr uint32_t phy_blocks = 3;
constexpr uint32_t block_of(uint32_t phys, uint32_t block) { return phys >> 8 * block & 0xFF; }

bool has_valid_wide_port(uint32_t expander, uint32_t path) {
  const uint32_t phys = pal_device(expander).Path[path].CtlrPhyMap;
  uint32_t blocks = 0;
  for (uint32_t block = 0; block < phy_blocks; block++) blocks += block_of(phys, block) != 0;
  if (blocks <= 1) return true;
  log_error(
      "invalid cabling configuration - unsupported wide port comprised of multiple OSSP HW "
      "blocks\n");
  log_error("   D%03u wide port connection is not valid (map=0x%08X) OSSP_count=%u, path=%u\n",
            expander, phys & 0xFFFFFF, blocks, path);
  return false;
}

bool has_connector(uint32_t expander, uint32_t path) {
  uint32_t phys = pal_device(expander).Path[path].CtlrPhyMap;
  if (board_take_connector_for_phys(&phys) != board_no_connector) return true;
  log_error("Expander D%03u does not have a valid connection to a connector\n", expander);
  return false;
}

bool check_drive_phy(uint32_t expander, uint32_t drive, uint8_t type) {
  if (type == 0) {
    log_warning("Expander D%03u failed to specify connector type for D%03u\n", expander, drive);
  } else if (!is_drive_connector(type)) {
    log_error("D%03u not cabled correctly to D%03u (connType 0x%02X)\n", drive, expander, type);
    return false;
  }
  return true;
}

bool check_controller_phy(uint32_t expander, uint8_t type) {
  if (type == 0) {
    log_warning("Expander D%03u failed to specify connector type for controller-attached PHY\n",
                expander);
  } else if (is_drive_connector(type)) {
    log_error("controller attached to wrong connector on D%03u (connType=0x%02X)\n", expander,
              type);
    return false;
  }
  return true;
}

bool encl_check_expander_connector_types() {
  return all_near_expanders([](uint32_t expander, uint32_t) {
    const PAL_DEVICE_INFO& device = pal_device(expander);
    const PAL_EXP_INFO& info = expander_info(expander);
    if (device.Flags & device_fan_out_expander) return true;
    bool good = true;
    for (uint32_t phy = 0; phy < std::min<uint32_t>(device.NumPhys, device_phy_limit); phy++) {
      const uint8_t type = info.Conn_ID[phy].PhyConnType;
      const uint32_t attached = std::max(device.PhytoIndex[phy], info.AssignedPhytoIndex[phy]);
      if (device.PhytoIndex[phy] == attached_controller) {
        good &= check_controller_phy(expander, type);
      } else if (attached < PALMGR.MaxDrivesOnCtlr &&
                 !drive_params[attached].non_disk_device_present) {
        good &= check_drive_phy(expander, attached, type);
      }
    }
    return good;
  });
}

void log_location(uint32_t device, const SAS_ENCLOSURE_DATA& box, uint32_t bay) {
  log_error("   D%03u: %.*s, Box %u, Bay %u\n", device, 8, box.connector_name, box.box_on_port,
            bay);
}

// `device` of the first box and one of the second claim the same bay.
bool is_shared(uint32_t device, uint32_t bay, const SAS_ENCLOSURE_DATA& first, uint32_t second) {
  const uint32_t other = encl_find_device_in_bay(second, bay);
  if (other == device_not_found) return false;
  log_error("invalid cabling configuration - two drives with matching location string\n");
  log_location(device, first, bay);
  log_location(other, sas_enclosure[second], bay);
  return true;
}

bool shares_bays_of_expander(const SAS_ENCLOSURE_DATA& box, uint32_t expander, uint32_t other) {
  const PAL_EXP_INFO& info = expander_info(expander);
  for (uint32_t phy = 0; phy < std::min<uint32_t>(pal_device(expander).NumPhys, device_phy_limit);
       phy++) {
    const expander_phy_connector& connector = info.Conn_ID[phy];
    const bool for_drive = connector.PhyConnType == 0 || is_drive_connector(connector.PhyConnType);
    const uint32_t bay = connector.DeviceSlotNum;
    if (info.PhyRouteAttr[phy] == route_direct && for_drive && bay >= 1 && bay <= box.bay_count &&
        is_shared(expander, bay, box, other))
      return true;
  }
  return false;
}

bool share_a_bay(uint32_t index, uint32_t other) {
  const SAS_ENCLOSURE_DATA& box = sas_enclosure[index];
  if (box.protocol == box_SES) {
    return std::ranges::any_of(box.exp_dev_index, [&](uint16_t expander) {
      return expander && shares_bays_of_expander(box, expander, other);
    });
  }
  const uint32_t end = std::min(box.starting_drive_index + bays_per_connector, MAX_BMIC_DRIVES);
  for (uint32_t drive = box.starting_drive_index; drive < end; drive++) {
    const uint8_t bay = drive_params[drive].phys_bay_in_box;
    if (bay != no_bay && is_shared(drive, bay, box, other)) return true;
  }
  return false;
}

bool encl_check_duplicate_drive_locations() {
  for (uint32_t index = 0; index < box_count; index++) {
    const SAS_ENCLOSURE_DATA& box = sas_enclosure[index];
    if (!box.present || box.external == 1) continue;
    for (uint32_t other = index + 1; other < box_count; other++) {
      const SAS_ENCLOSURE_DATA& second = sas_enclosure[other];
      const bool looks_the_same = second.present && box.box_on_port == second.box_on_port &&
                                  std::ranges::equal(box.connector_name, second.connector_name);
      if (looks_the_same && share_a_bay(index, other)) return false;
    }
  }
  return true;
}

constexpr const char* map_name = "get_enclosure_drive_present_map";

// no_bay for a drive that doesn't belong into its box; what is out of range is told by the caller.
uint32_t bay_index_of(uint32_t drive) {
  const drive_params_entry& entry = drive_params[drive];
  if (!drive_is_direct_attached(drive)) {
    const uint8_t element = entry.ses_array_elem_index_1based;
    return element >= 1 && element != no_ses_element ? element - 1u : UINT32_MAX;
  }
  if (encl_is_sideband_box(entry.box_index)) {
    const uint32_t bay_index = encl_bay_index_of_direct_drive(drive);
    return bay_index < bays_per_connector ? bay_index : UINT32_MAX;
  }
  log_error("%s: Direct-attached D%03u in bay %u in non-I2C box %u; box protocol=0x%x\n", map_name,
            drive, entry.phys_bay_in_box, entry.box_index, sas_enclosure[entry.box_index].protocol);
  return no_bay;
}

}  // namespace

void encl_check_redundant_cabling() {
  stack_lock_guard lock;
  encl_update_box_connections();
  look_for_mixed_redundancy();
  look_for_modules_on_same_port();
  look_for_loopback();
}

bool encl_validate_sas_cabling() {
  stack_lock_guard lock;
  bool good = encl_check_duplicate_drive_locations();
  good &= all_near_expanders(has_valid_wide_port);
  good &= encl_check_expander_connector_types();
  good &= all_near_expanders(has_connector);
  return good;
}

bool encl_is_exp_x8_wide_port(const PAL_DEVICE_INFO& device) {
  if (device.DeviceType != device_EXP || device.Path[0].NumHops > 1) return false;
  if (std::popcount(device.PathPresentMap) != 1) return false;
  const uint32_t phys = device.Path[std::countr_zero(device.PathPresentMap)].CtlrPhyMap;
  bool found = false;
  for (uint32_t block = 0; block < phy_blocks; block++) {
    const uint32_t lower = block_of(phys, block) & 0x0F, upper = block_of(phys, block) & 0xF0;
    if (!lower) continue;
    if (found) return false;
    if (!upper) continue;
    found = true;
  }
  return found;
}

void get_enclosure_drive_present_map(uint32_t index, std::span<uint8_t> map) {
  std::ranges::fill(map, 0);
  stack_lock_guard lock;
  if (index >= box_count || !sas_enclosure[index].present) return;
  for (uint32_t drive = 0; drive <= std::min<uint32_t>(PALMGR.MaxDriveIndex, MAX_BMIC_DRIVES - 1);
       drive++) {
    const drive_params_entry& entry = drive_params[drive];
    if (entry.box_index != index || !entry.drive_installed) continue;
    const uint32_t bay_index = bay_index_of(drive);
    if (bay_index == no_bay) continue;
    if (bay_index >= 8 * map.size()) {
      log_error("%s: box=%u, D%03u, bay_index=%u, bay_number=%u\n", map_name, index, drive,
                bay_index, entry.phys_bay_in_box);
    } else if (map[bay_index / 8] >> bay_index % 8 & 1) {
      log_error("%s: bay_index was already set; box=%u, D%03u, bay_index=%u, bay_number=%u\n",
                map_name, index, drive, bay_index, entry.phys_bay_in_box);
    } else {
      map[bay_index / 8] |= static_cast<uint8_t>(1 << bay_index % 8);
    }
  }
}
