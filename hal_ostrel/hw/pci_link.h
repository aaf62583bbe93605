// The speed of the controller's PCI Express link, and its display.
#pragma once

#include <cstdint>

extern uint32_t pci_bandwidth;  // MB/s, as last shown

void pci_show_link(uint32_t revision, uint32_t lanes, uint32_t speed, uint32_t de_emphasis);
// The controller's link, unless it is as at the last call.
void pci_show_link_if_changed();
void pci_cli_register();
