// The tables of links and paths. Declared in device_display.h.
#include <algorithm>
#include <bit>
#include <cstring>

#include "project_ostrel/locks.h"
#include "src/base/byte_order.h"
#include "src/cli/parameters.h"
#include "src/cli/print/debug_print.h"
#include "src/drive/common/display/device_display.h"
#include "src/encl/common/boxes.h"
#include "src/encl/common/locations.h"
#include "src/hw/board/board.h"
#include "src/pal/device_table.h"
#include "src/pal/devices/expanders.h"
#include "src/pal/devices/phys.h"

namespace {

constexpr uint8_t rate_unknown = 0;

struct phy_census {
  uint32_t by_rate[link_rate_mask + 1] = {};
  uint32_t vacant = 0;

  uint32_t between(uint32_t first, uint32_t last) const {
    uint32_t sum = 0;
    for (uint32_t rate = first; rate <= last; rate++) sum += by_rate[rate];
    return sum;
  }
};

template <class HasErrors>
void show_link_errors(uint32_t phys, HasErrors has_errors) {
  debug_printf(0, "\n");
  debug_printf(0, "              Link Errors,");
  for (uint32_t phy = 0; phy < phys; phy++) debug_printf(0, has_errors(phy) ? "*" : " ");
  debug_printf(0, "\n");
}

void show_expander_links(uint32_t expander, phy_census& census) {
  const PAL_DEVICE_INFO& device = pal_device(expander);
  const PAL_EXP_INFO& info = expander_info(expander);
  const uint32_t phys = std::min<uint32_t>(device.NumPhys, device_phy_limit);
  show_device_prefix(expander, column_location);
  for (uint32_t phy = 0; phy < phys; phy++) {
    const bool vacant = info.PhyRouteAttr[phy] == route_vacant;
    const uint8_t rate = device.NegLinkRate[phy] & link_rate_mask;
    debug_printf(0, vacant ? "V" : "%1X", rate);
    (vacant ? census.vacant : census.by_rate[rate])++;
  }
  show_link_errors(phys, [&](uint32_t phy) { return has_phy(info.ErrorPrintedMap, phy); });
}

void show_controller_links(phy_census& census) {
  const PAL_ROOT& root = pal_roots[0];
  debug_printf(0, "D%03u (Controller)        ,", controller_device);
  for (const uint8_t rate : PALMGR.PhyNegLinkRate) {
    debug_printf(0, "%1X", rate & link_rate_mask);
    if (!hw_board.number_of_onboard_expander) census.by_rate[rate & link_rate_mask]++;
  }
  show_link_errors(32, [&](uint32_t phy) { return root.ErrorEventGeneratedMap >> phy & 1; });
  debug_printf(0, "Adapter supported link rates: Min=0x%X, Max=0x%X\n", root.MinSupportedLinkRate,
               root.MaxSupportedLinkRate);
}

void show_census(const phy_census& census) {
  debug_printf(0, "Total        Future     phys = %4u\n",
               census.between(link_rate_12 + 1, link_rate_mask));
  debug_printf(0, "Total       12 Gbps (B) phys = %4u\n", census.by_rate[link_rate_12]);
  debug_printf(0, "Total        6 Gbps (A) phys = %4u\n", census.by_rate[link_rate_6]);
  debug_printf(0, "Total        3 Gbps (9) phys = %4u\n", census.by_rate[link_rate_3]);
  debug_printf(0, "Total      1.5 Gbps (8) phys = %4u\n", census.by_rate[link_rate_1_5]);
  debug_printf(0, "Total      Disabled (1) phys = %4u\n", census.by_rate[link_rate_disabled]);
  debug_printf(0, "Total       Unknown (0) phys = %4u\n", census.by_rate[rate_unknown]);
  debug_printf(0, "Total        Vacant (V) phys = %4u\n", census.vacant);
  debug_printf(0, "Total         Other     phys = %4u\n",
               census.between(link_rate_disabled + 1, link_rate_1_5 - 1));
  debug_printf(0, "\n");
}

bool has_paths_to_show(const PAL_DEVICE_INFO& device) {
  const uint8_t type = device.DeviceType;
  return device.DevPresStatus && type <= device_NVMe && type != device_SATA_LOGICAL &&
         type != device_SAS_LOGICAL && type != device_SGPIO;
}

void show_path(const PAL_DEVICE_INFO& device, uint32_t number) {
  const PAL_DEVICE_PATH& path = device.Path[number];
  const bool failed = device.PathFailureMap >> number & 1;
  debug_printf(0, number == device.ActivePath ? " * " : failed ? " x " : "   ");
  debug_printf(0, "p%u hops=%02u, handle=0x%08llx, ", number, path.NumHops, path.Handle);
  if (path.ParentDevIndex == attached_controller) {
    debug_printf(0, "parent=Cntl");
  } else if (path.ParentDevIndex == attached_nothing) {
    debug_printf(0, "parent=None");
  } else {
    debug_printf(0, "parent=D%03u", path.ParentDevIndex);
  }
  debug_printf(0, ", parent_handle=0x%08llx, WWN=0x%016llX\n", path.ParentHandle,
               uint64_t{std::bit_cast<be64>(path.WWN)});
}

void show_connector_of(uint32_t device, const PAL_DEVICE_PATH& path) {
  const bool external = pal_device(device).External;
  const uint32_t count =
      external ? hw_board.external_connector_count : hw_board.internal_connector_count;
  const board_connector* const records =
      external ? hw_board.external_connector : hw_board.internal_connector;
  debug_printf(0, "%.*s -> ", sizeof(board_connector::name),
               path.connector_number < count ? records[path.connector_number].name : "");
}

// From the controller's connector down to the device. `depth` ends a loop of parents.
void show_dev_path_chain(uint32_t device, uint32_t number, uint32_t depth) {
  if (device >= device_not_found || depth >= device_not_found) return;
  const PAL_DEVICE_PATH& path = device_path(device, number);
  const uint32_t parent = path.ParentDevIndex;
  if (parent > device_not_found ||
      (hw_board.number_of_onboard_expander && parent == PALMGR.OECfg.DevIndex)) {
    show_connector_of(device, path);
  } else {
    show_dev_path_chain(parent, 0, depth + 1);
  }
  if (pal_device(device).DeviceType != device_EXP) {
    debug_printf(0, "D%03u %s\n", device, device_type_name(device));
    return;
  }
  const uint32_t module = encl_get_io_module_of_expander(drive_params[device].box_index, device);
  if (module == no_io_module) {
    debug_printf(0, " ??? , D%03u -> ", device);
  } else {
    debug_printf(0, "Box %02u, IOM%u (D%03u) -> ", get_box_on_port(device, number), module + 1,
                 device);
  }
}

}  // namespace

void show_phy_link_rates() {
  stack_lock_guard lock;
  debug_printf(0, "***** Controller and Expander Physical Link Rates *****\n");
  debug_printf(0, "%26s0         1         2         ", "");
  debug_printf(0, "\nDevice                   :012345678901234567890123456789\n");
  phy_census census;
  for (uint32_t index = PALMGR.MgmtDevEndIndex; index <= last_management_device; index++) {
    const PAL_DEVICE_INFO& device = pal_device(index);
    if (device.DevPresStatus == 1 && device.DeviceType == device_EXP)
      show_expander_links(index, census);
  }
  show_controller_links(census);
  show_census(census);
}

void show_dev_paths() {
  stack_lock_guard lock;
  debug_printf(0, "DEV TYPE PathsPresent|PathsFailed STATE EXT_STATE\n");
  for (uint32_t index = 0; index < device_not_found; index++) {
    const PAL_DEVICE_INFO& device = pal_device(index);
    if (!has_paths_to_show(device)) continue;
    debug_printf(0, "D%03u %-6s%02X|%02X 0x%08X\n", index, device_type_name(index),
                 device.PathPresentMap, device.PathFailureMap, device.DevState);
    for (uint32_t path = 0; path < device_path_count; path++) show_path(device, path);
  }
}

void show_dev_path_detail(uint32_t argc, char** argv) {
  if (argc == 0) {
    debug_printf(0, "Usage:  show dev_path_detail <device #>\n");
    debug_printf(
        0,
        "Note: use at your own risk in ISR context!  The current implementation is recursive!!\n");
    return;
  }
  const uint64_t number = cli_parse_number(argv[0]);
  if (number >= device_count) {
    debug_printf(0, "D%03u is too large\n", number);
    return;
  }
  const auto device = static_cast<uint32_t>(number);
  stack_lock_guard lock;
  for (uint32_t path = 0; path < device_path_count; path++) {
    if (has_path(pal_device(device), path)) show_dev_path_chain(device, path, 0);
  }
}
