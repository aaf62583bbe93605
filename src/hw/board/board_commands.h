// The debug commands of the board.
#pragma once

#include <cstdint>

void board_cli_register();

// Formatter: what the pin of this handle is for.
const char* board_gpio_name(const void* handle, uint32_t size, uint32_t depth);
