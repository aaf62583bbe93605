// The ROM layout offset table. Nothing in this stack fills it.
#pragma once

#include <cstdint>

void cli_show_rlot(uint32_t argc, char** argv);
void cli_show_rom_table(uint32_t argc, char** argv);
