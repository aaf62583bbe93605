#include "src/core/device_port.h"

#include <algorithm>
#include <iterator>

#include "src/encl/common/locations.h"
#include "src/hw/board/board.h"
#include "src/pal/device_table.h"

namespace {

bool path_known(const PAL_DEVICE_INFO& device, uint32_t path) {
  return path < device_path_count && (device.PathPresentMap | device.PathFailureMap) >> path & 1;
}

// A wide link to an expander may run over more connectors than the one that its path names.
void add_further_ports(uint32_t index, uint32_t path, uint8_t (&ports)[device_path_count],
                       uint8_t* boxes) {
  const PAL_DEVICE_PATH& link = device_path(index, path);
  for (uint32_t phys = link.CtlrPhyMap; phys != 0;) {
    const uint8_t port = board_take_connector_for_phys(&phys);
    uint8_t* const slot = std::ranges::find(ports, no_port);
    if (port == board_no_connector || slot == std::end(ports)) return;
    if (port == link.ConnID) continue;
    *slot = port;
    if (boxes) boxes[slot - ports] = boxes[path];
  }
}

}  // namespace

const board_connector* get_device_connector(uint32_t index, uint32_t path,
                                            bool follow_switch_expanders) {
  if (index >= device_not_found) return nullptr;
  const PAL_DEVICE_INFO& device = pal_device(index);
  if (device.DevPresStatus != 1 && !(device.DevState & DevState::HOT_REMOVED)) {
    return board_get_int_connector_for_phy(index);
  }
  if (follow_switch_expanders && is_switch_exp_upstream(index)) {
    static_assert(offsetof(board_connector, name) == 0 && alignof(board_connector) == 1);
    return reinterpret_cast<const board_connector*>(get_switch_exp_connector(index, path));
  }
  const uint32_t number = device_path(index, path).connector_number;
  if (device.External) {
    return number < hw_board.external_connector_count ? &hw_board.external_connector[number]
                                                      : nullptr;
  }
  return number < hw_board.internal_connector_count ? &hw_board.internal_connector[number]
                                                    : nullptr;
}

uint8_t get_device_port(uint32_t index, uint32_t path) {
  if (index >= device_count) return no_port;
  const PAL_DEVICE_INFO& device = pal_device(index);
  path = path_number(device, path);
  return path_known(device, path) ? device.Path[path].ConnID : no_port;
}

void get_device_ports(uint32_t index, uint8_t (&ports)[device_path_count], uint8_t* boxes) {
  std::ranges::fill(ports, no_port);
  if (boxes) std::fill_n(boxes, device_path_count, 0);
  if (index >= device_count) return;
  const PAL_DEVICE_INFO& device = pal_device(index);
  for (uint32_t path = 0; path < device_path_count; path++) {
    if (!path_known(device, path)) continue;
    ports[path] = device.Path[path].ConnID;
    if (boxes) boxes[path] = static_cast<uint8_t>(get_box_on_port(index, path));
  }
  if (device.DeviceType != device_EXP) return;
  for (uint32_t path = 0; path < device_path_count; path++) {
    if (path_known(device, path) && device.Path[path].NumHops < 2) {
      add_further_ports(index, path, ports, boxes);
    }
  }
}
