#include "hal_ostrel/hw/pci_info.h"

#include <cstring>

#include "hal_ostrel/hw/adapter_table.h"

namespace {

constexpr uint8_t capability_power = 0x01;
constexpr uint8_t capability_express = 0x10;
constexpr uint32_t link_status2_offset = 0x32;

struct [[gnu::packed]] power_capability {
  uint8_t id;
  uint8_t next;
  uint16_t capabilities;
  uint16_t control;
  uint8_t bridge;
  uint8_t data;
};

struct [[gnu::packed]] express_capability {
  uint8_t id;
  uint8_t next;
  uint16_t capabilities;
  uint32_t device_capabilities;
  uint16_t device_control;
  uint16_t device_status;
  uint32_t link_capabilities;
  uint16_t link_control;
  uint16_t link_status;
};

// Copies `size` bytes from the header when they lie in it.
bool read_header(const pci_header& header, uint32_t offset, void* destination, uint32_t size) {
  if (offset + size > sizeof header) return false;
  memcpy(destination, reinterpret_cast<const uint8_t*>(&header) + offset, size);
  return true;
}

// The offset of the first capability with this ID, or 0.
uint32_t find_capability(const pci_header& header, uint8_t id) {
  if (!(header.status & pci_status_capabilities)) return 0;
  constexpr uint32_t most_entries = sizeof header / 4;  // a longer list goes round in circles
  uint32_t offset = header.capabilities;
  for (uint32_t i = 0; offset && i < most_entries; i++) {
    uint8_t entry[2];
    if (!read_header(header, offset, entry, sizeof entry)) return 0;
    if (entry[0] == id) return offset;
    offset = entry[1];
  }
  return 0;
}

template <class Capability>
uint32_t read_capability(const pci_header& header, uint8_t id, Capability& capability) {
  const uint32_t offset = find_capability(header, id);
  return offset && read_header(header, offset, &capability, sizeof capability) ? offset : 0;
}

}  // namespace

void hal_get_pci_info(pci_config_info* info) {
  const pci_header& header = hal_host_adapter_table.adapter.pci;
  *info = {};
  info->vendor_id = header.vendor_id;
  info->device_id = header.device_id;
  info->command = header.command;
  info->status = header.status;
  info->revision = header.revision;
  info->programming_interface = header.programming_interface;
  info->subclass = header.subclass;
  info->base_class = header.base_class;
  info->subsystem_vendor_id = header.subsystem_vendor_id;
  info->subsystem_id = header.subsystem_id;

  power_capability power;
  if (read_capability(header, capability_power, power)) {
    info->power_id = power.id;
    info->power_capabilities = power.capabilities;
    info->power_control = power.control;
    info->power_data = power.data;
  }
  express_capability express;
  if (const uint32_t offset = read_capability(header, capability_express, express)) {
    info->express = {.id = express.id,
                     .capabilities = express.capabilities,
                     .device_capabilities = express.device_capabilities,
                     .device_control = express.device_control,
                     .device_status = express.device_status,
                     .link_capabilities = express.link_capabilities,
                     .link_control = express.link_control,
                     .link_status = express.link_status};
    read_header(header, offset + link_status2_offset, &info->link_status2, 2);
  }
  if (read_capability(hal_host_adapter_table.second_pci, capability_express, express)) {
    info->second_express = {.device_capabilities = express.device_capabilities,
                            .device_control = express.device_control,
                            .device_status = express.device_status,
                            .link_capabilities = express.link_capabilities,
                            .link_control = express.link_control,
                            .link_status = express.link_status};
  }
}

uint32_t hal_get_board_id() {
  const pci_header& header = hal_host_adapter_table.adapter.pci;
  return uint32_t{header.subsystem_id} << 16 | header.subsystem_vendor_id;
}
