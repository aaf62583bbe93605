// Debug commands that belong to no other room.
#pragma once

#include <cstdint>

#include "src/cli/command_groups.h"

void cli_calc(uint32_t argc, char** argv);

void cli_show_ciss_cfg_space(uint32_t argc, char** argv);

// These get the command word, too.
void cli_mem_dump(uint32_t argc, char** argv);
void cli_host_mem_dump(uint32_t argc, char** argv);
void cli_swraid(uint32_t argc, char** argv);
void cli_ahci(uint32_t argc, char** argv);
void cli_nvme(uint32_t argc, char** argv);

// The periodic statistics line, when it is due.
void cli_bump_stats();
