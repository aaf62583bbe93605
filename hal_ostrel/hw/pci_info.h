// Who the controller is on the PCI bus, from the host's copies of its configuration header.
#pragma once

#include <cstddef>
#include <cstdint>

// What an absent capability would give stays 0.
struct pci_config_info {
  uint16_t vendor_id;
  uint16_t device_id;
  uint16_t command;
  uint16_t status;
  uint8_t revision;
  uint8_t programming_interface;
  uint8_t subclass;
  uint8_t base_class;
  uint16_t subsystem_vendor_id;
  uint16_t subsystem_id;
  uint8_t power_id;
  uint16_t power_capabilities;
  uint16_t power_control;
  uint8_t power_data;
  struct {
    uint8_t id;
    uint16_t capabilities;
    uint32_t device_capabilities;
    uint16_t device_control;
    uint16_t device_status;
    uint32_t link_capabilities;
    uint16_t link_control;
    uint16_t link_status;  // bits 3-0 speed code, 9-4 lanes
  } express;
  struct {
    uint32_t device_capabilities;
    uint16_t device_control;
    uint16_t device_status;
    uint32_t link_capabilities;
    uint16_t link_control;
    uint16_t link_status;
  } second_express;       // of the second header
  uint16_t link_status2;  // of the controller; bit 0: de-emphasis
};
static_assert(offsetof(pci_config_info, express) == 24);
static_assert(offsetof(pci_config_info, second_express) == 44);
static_assert(offsetof(pci_config_info, link_status2) == 60);

void hal_get_pci_info(pci_config_info* info);

// Subsystem ID in the upper half, subsystem vendor ID in the lower.
uint32_t hal_get_board_id();
