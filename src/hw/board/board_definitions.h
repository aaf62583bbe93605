// Which board the stack runs on, and what is special about it.
#pragma once

// Completes hw_board. After HAL_API_Init.
void board_define();

// Always true: a board that isn't known only gets a warning.
bool board_has_sna_device();
