// Whether a device is known already, and whether two expanders share a box. Declared in
// expanders.h.
#include <algorithm>
#include <string_view>

#include "src/cli/print/debug_print.h"
#include "src/core/internal/internal_command.h"
#include "src/drive/common/discovery.h"
#include "src/drive/common/drive_params.h"
#include "src/drive/common/expander/smp.h"
#include "src/drive/common/setup/identify.h"
#include "src/pal/device_table.h"
#include "src/pal/devices/descriptor.h"
#include "src/pal/devices/expanders.h"
#include "src/pal/event_buffers.h"
#include "src/resource/lreq.h"
#include "src/tasks/runtime/task_table.h"

namespace {

enum board_flag : uint32_t {
  board_no_routable_phys = 0x1,
  board_adjust_bays_by_30 = 0x2,
  board_takes_parent_box_id = 0x4,
  board_adjust_child_box_id = 0x8,
};

// Boards of enclosures that have several expanders in each module.
constexpr struct {
  std::string_view vendor;  // both are how the identification begins
  std::string_view product;
  uint32_t flags;
} known_expander_boards[] = {
    {"VANTOR", "VD6000 DRAWER", board_takes_parent_box_id},
    {"VANTOR", "VD7000 DRAWER", board_takes_parent_box_id},
    {"VANTOR", "VD7000 FANOUT", board_no_routable_phys | board_adjust_child_box_id},
    {"VANTOR", "VD6000 FANOUT", board_no_routable_phys | board_adjust_child_box_id},
    {"ELMSTRAN", "ES60 FRONT", board_takes_parent_box_id},
    {"ELMSTRAN", "ES60 REAR", board_takes_parent_box_id | board_adjust_bays_by_30},
    {"ELMSTRAN", "ES60 HUB", board_no_routable_phys | board_adjust_child_box_id},
    {"ELMSTRAN", "ES48 EDGE", board_takes_parent_box_id},
};

enum class box_match : uint8_t { same, different, only_box_ids_differ };

// The addresses of a device's ports differ only in their two lowest bits.
uint64_t device_address(be64 port_address) { return port_address & ~uint64_t{3}; }
uint64_t device_address(uint64_t wwn) { return device_address(std::bit_cast<be64>(wwn)); }

bool is_present(uint32_t device) {
  return device < device_count && pal_device(device).DevPresStatus == 1;
}

bool is_present_expander(uint32_t device) { return is_present(device) && is_expander(device); }

// The first present device for which one of its paths behind an expander has the address and passes
// the test, with that path.
struct device_port {
  uint32_t device = device_not_found;
  const PAL_DEVICE_PATH* path = nullptr;
};
template <class Test>
device_port find_port(uint64_t address, Test passes) {
  for (uint32_t device = 0; device < device_not_found && address != 0; device++) {
    if (!is_present(device)) continue;
    for (const uint32_t number : present_paths(pal_device(device))) {
      const PAL_DEVICE_PATH& path = device_path(device, number);
      if (path.NumHops > 1 && device_address(path.WWN) == address && passes(path)) {
        return {device, &path};
      }
    }
  }
  return {};
}

// For a path that has the address of the descriptor's device.
bool device_path_is_other_domain(const PAL_DEVICE_DESCRIPTOR& descriptor,
                                 const PAL_DEVICE_PATH& path) {
  constexpr uint32_t both_ports = 0x3;
  if (path.Handle == descriptor.Handle ||
      !std::ranges::equal(path.ParentPhyMap, descriptor.ParentPhyMap)) {
    return false;
  }
  const bool same_parent =
      path.ParentDevIndex < device_count &&
      device_path(path.ParentDevIndex, 0).WWN == device_path(descriptor.ParentDevIndex, 0).WWN;
  return same_parent || (path.DevPhyMap[0] ^ descriptor.DevPhyMap[0]) == both_ports;
}

uint32_t find_device_by_sas_address(const PAL_DEVICE_DESCRIPTOR& descriptor) {
  const auto is_other_domain = [&](const PAL_DEVICE_PATH& path) {
    return device_path_is_other_domain(descriptor, path);
  };
  return find_port(device_address(descriptor.WWN), is_other_domain).device;
}

// Moves on to the device's successor, if that is there already.
known_device state_of_management_entry(uint32_t& index) {
  const PAL_DEVICE_INFO& device = pal_device(index);
  if (device.DevPresStatus != 1) return known_device::absent;
  if (!device_is(index, DevState::HOT_REMOVED)) return known_device::present;
  if (!(device.Flags & device_has_temporary_entry)) return known_device::being_removed;
  if (is_present(device.TempIndex)) {
    index = device.TempIndex;
    return known_device::present;
  }
  debug_printf(0, "SES/SAS expander device D%03u temp index D%03u not present\n", index,
               device.TempIndex);
  return known_device::being_removed;
}

uint32_t expander_board_flags(uint32_t expander) {
  const drive_inquiry& inquiry = drive_params[expander].inquiry;
  for (const auto& board : known_expander_boards) {
    if (text_starts_with(inquiry.product_id, board.product) &&
        text_starts_with(inquiry.vendor_id, board.vendor)) {
      return board.flags;
    }
  }
  return 0;
}

bool is_in_fan_out_box(uint32_t expander) {
  return expander_info(expander).Flags & expander_in_fan_out_box;
}

bool expander_is_box_top(uint32_t expander) {
  const uint32_t parent = device_path(expander).ParentDevIndex;
  return parent >= device_count || expander_info(parent).BoxID != expander_info(expander).BoxID;
}

// Marks the expander and those above it in its box.
void expander_mark_fan_out(uint32_t expander) {
  while (true) {
    uint32_t& flags = expander_info(expander).Flags;
    if (flags & expander_no_end_devices) pal_device(expander).Flags |= device_no_routable_phys;
    flags = (flags & ~expander_no_end_devices) | expander_in_fan_out_box;
    const uint32_t parent = device_path(expander, 0).ParentDevIndex;
    if (parent >= device_count || is_in_fan_out_box(parent) || expander_is_box_top(expander))
      return;
    expander = parent;
  }
}

bool box_shows_fan_out(uint32_t expander) {
  if (is_in_fan_out_box(expander) || expander_shares_parent_box_id(expander)) return true;
  const uint64_t box_id = expander_info(expander).BoxID;
  for (uint32_t other = PALMGR.MgmtDevEndIndex; box_id && other <= last_management_device;
       other++) {
    if (other != expander && is_present_expander(other) && expander_info(other).BoxID == box_id &&
        (is_in_fan_out_box(other) || device_path(other).ParentDevIndex == expander)) {
      return true;
    }
  }
  return false;
}

void take_board_flags(uint32_t expander, uint32_t flags) {
  PAL_EXP_INFO& block = expander_info(expander);
  const uint32_t parent = device_path(expander, 0).ParentDevIndex;
  if (flags & board_takes_parent_box_id && parent < device_count) {
    block.BoxID = expander_info(parent).BoxID;
    block.Flags &= ~expander_reported_box_id_valid;
  }
  if (flags & board_no_routable_phys) {
    pal_device(expander).Flags |= device_no_routable_phys;
    block.Flags &= ~expander_no_end_devices;
  }
  if (flags & board_adjust_bays_by_30) block.Flags |= expander_adjust_bays_by_30;
  if (flags & board_adjust_child_box_id) block.Flags |= expander_adjust_child_box_id;
}

// In a box with several expanders in each module: whether the two have the same place in theirs.
// First applies their board flags, if that hasn't been done.
bool expanders_fan_out_pair(uint32_t a, uint32_t b) {
  if (!is_in_fan_out_box(a)) expander_apply_board_flags(a);
  if (!is_in_fan_out_box(b)) expander_apply_board_flags(b);
  if (expander_is_box_top(a) || expander_is_box_top(b)) {
    return expander_is_box_top(a) && expander_is_box_top(b);
  }
  const PAL_DEVICE_INFO& above_a = pal_device(device_path(a).ParentDevIndex);
  const PAL_DEVICE_INFO& above_b = pal_device(device_path(b).ParentDevIndex);
  for (uint32_t phy = 0; &above_a != &above_b && phy < above_a.NumPhys; phy++) {
    if (above_a.PhytoIndex[phy] == a && above_b.PhytoIndex[phy] == b) return true;
  }
  return false;
}

bool are_routed_alike(uint32_t a, uint32_t b) {
  const uint32_t phys = pal_device(a).NumPhys;
  return a != b && phys != 0 &&
         std::ranges::equal(
             std::span(expander_info(a).PhyRouteAttr, phys),
             std::span(expander_info(b).PhyRouteAttr, phys),
             [](uint8_t of_a, uint8_t of_b) { return of_b == route_vacant || of_b == of_a; });
}

box_match expanders_in_same_box(uint32_t a, uint32_t b) {
  using enum box_match;
  const PAL_EXP_INFO& first = expander_info(a);
  const PAL_EXP_INFO& second = expander_info(b);
  if (!is_present_expander(b) || !first.BoxID || !second.BoxID ||
      pal_device(a).NumPhys != pal_device(b).NumPhys) {
    return different;
  }
  if (first.BoxID != second.BoxID) return only_box_ids_differ;
  if ((is_in_fan_out_box(a) || is_in_fan_out_box(b)) && !expanders_fan_out_pair(a, b)) {
    return different;
  }
  const bool doubtful = first.Flags & expander_box_id_generated ||
                        second.Flags & (expander_box_id_generated | expander_wrong_box_id);
  if (!doubtful || PALMGR.Flags & manager_zoning_reported) return same;
  return are_routed_alike(a, b) ? same : different;
}

// The first of the other expanders that passes the test, or device_not_found.
template <class Test>
uint32_t find_other_expander(uint32_t expander, Test passes) {
  const uint32_t lowest =
      PALMGR.MgmtDevEndIndex == last_management_device ? expander : PALMGR.MgmtDevEndIndex;
  for (uint32_t other = last_management_device + 1; other-- > lowest;) {
    if (other != expander && is_present_expander(other) && passes(other)) return other;
  }
  return device_not_found;
}

// The address of the drive or other target behind a phy, or 0. The controller doesn't count: two
// boxes on two of its ports have it behind the same phys.
uint64_t target_behind(uint32_t expander, uint32_t phy) {
  constexpr uint8_t type_mask = 0x70, end_device = 0x10, target_protocols = 0x0D;
  const std::span buffer(pal_event_buffer.dual_domain_discovery, smp_buffer_size);
  if (command_failed(get_smp_discover(expander, phy, get_thread_logical(), buffer))) return 0;
  const auto& response = smp_response_in<smp_discover_response>(expander, buffer);
  const bool is_target = response.header.result == smp_accepted &&
                         (response.attached_device & type_mask) == end_device &&
                         response.attached_target & target_protocols;
  return is_target ? device_address(response.attached_sas_address) : 0;
}

// The expander through which the target behind a phy is reached as well.
uint32_t other_expander_of_target(uint32_t expander, uint32_t phy) {
  const uint64_t address = target_behind(expander, phy);
  if (address == 0) return device_not_found;
  const device_port known = find_port(address, [](const PAL_DEVICE_PATH&) { return true; });
  if (!known.path) {
    return find_other_expander(
        expander, [&](uint32_t other) { return target_behind(other, phy) == address; });
  }
  const uint32_t parent = known.path->ParentDevIndex;
  const bool is_partner =
      known.device < PALMGR.MaxDrivesOnCtlr && parent != expander && is_present(parent);
  return is_partner ? parent : device_not_found;
}

uint32_t find_dual_domain_partner(uint32_t expander) {
  uint32_t& flags = expander_info(expander).Flags;
  // An adapter's own thread can't wait: the search stays due for the task that takes its report.
  if (!(flags & expander_check_child_box_id) || current_task() == task_external) {
    return device_not_found;
  }
  flags &= ~expander_check_child_box_id;
  if (!pal_event_buffer.dual_domain_discovery || !startup_discovery_done) return device_not_found;
  for (uint32_t phy = 0; phy < pal_device(expander).NumPhys; phy++) {
    const uint32_t partner = other_expander_of_target(expander, phy);
    if (partner != device_not_found) return partner;
  }
  return device_not_found;
}

void print_identity(uint32_t expander) {
  const drive_inquiry& inquiry = drive_params[expander].inquiry;
  debug_printf(0, "D%03u vendor=%.*s product=%.*s\n", expander, sizeof inquiry.vendor_id,
               inquiry.vendor_id, sizeof inquiry.product_id, inquiry.product_id);
}

uint32_t update_BoxID_for_dual_domain(uint32_t expander, uint32_t partner) {
  if (expander == partner) return device_not_found;
  PAL_EXP_INFO& block = expander_info(expander);
  const uint64_t reported = std::exchange(block.BoxID, expander_info(partner).BoxID);
  if (expanders_in_same_box(expander, partner) != box_match::same) {
    block.BoxID = reported;
    debug_printf(0,
                 "%s: Expected to find Expander D%03u and Expander D%03u in dual domain but "
                 "didn't\n",
                 __func__, partner, expander);
    return device_not_found;
  }
  debug_printf(0,
               "Expander D%03u and Expander D%03u are in dual domain but BoxID didn't match, so "
               "force same BoxID\n",
               partner, expander);
  print_identity(partner);
  print_identity(expander);
  block.Flags |= expander_wrong_box_id;
  return partner;
}

}  // namespace

known_device pal_find_known_device(const PAL_DEVICE_DESCRIPTOR& descriptor, uint32_t* device) {
  stack_lock_guard lock;
  if (descriptor.DeviceType != device_EXP &&
      (descriptor.NumHops <= 1 || descriptor.ParentDevIndex >= device_not_found)) {
    return known_device::no;
  }
  if (!is_management_type(descriptor.DeviceType)) {
    const uint32_t found = find_device_by_sas_address(descriptor);
    if (found == device_not_found) return known_device::no;
    *device = found;
    return known_device::present;
  }
  for (uint32_t index = last_management_device + 1; index-- > PALMGR.MgmtDevEndIndex;) {
    if (device_path(index, 0).WWN != descriptor.WWN) continue;
    *device = index;
    return state_of_management_entry(*device);
  }
  return known_device::no;
}

bool expander_shares_parent_box_id(uint32_t expander) {
  const uint32_t parent = device_path(expander, 0).ParentDevIndex;
  const uint64_t box_id = expander_info(expander).BoxID;
  return parent < device_count && box_id != 0 && expander_info(parent).BoxID == box_id;
}

void expander_apply_board_flags(uint32_t expander) {
  stack_lock_guard lock;
  const uint32_t flags = expander_board_flags(expander);
  if (flags != 0 || box_shows_fan_out(expander)) {
    take_board_flags(expander, flags);
    expander_mark_fan_out(expander);
  }
  if (drive_params[expander].inquiry.vendor_id[0]) {
    expander_info(expander).Flags &= ~expander_box_id_recorded;
  }
}

uint32_t find_expander_in_same_box(uint32_t expander) {
  if (expander > last_management_device) return device_not_found;
  stack_lock_guard lock;
  bool has_look_alike = false;
  const uint32_t neighbour = find_other_expander(expander, [&](uint32_t other) {
    const box_match match = expanders_in_same_box(expander, other);
    has_look_alike |= match == box_match::only_box_ids_differ;
    return match == box_match::same;
  });
  if (neighbour != device_not_found || !has_look_alike) {
    expander_info(expander).Flags &= ~expander_check_child_box_id;
    return neighbour;
  }
  const uint32_t partner = find_dual_domain_partner(expander);
  return partner < device_not_found ? update_BoxID_for_dual_domain(expander, partner)
                                    : device_not_found;
}
