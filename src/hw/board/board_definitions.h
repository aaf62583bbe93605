// Which board the stack runs on, and what is special about it.
#pragma once

#include <cstdint>

// Tells from the PCI subsystem IDs how the AHCI ports are split between controllers.
void board_set_architecture();
// Completes hw_board. After HAL_API_Init.
void board_define();

// Also true, with a warning, for a board that isn't known.
bool board_has_sna_device();
const char* board_architecture_name(uint32_t architecture);
