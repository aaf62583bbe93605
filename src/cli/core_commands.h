// Debug commands that belong to no other room.
#pragma once

#include <cstdint>

#include "src/cli/command_groups.h"

// A mistyped address must not take the stack down: only the stack's own pools and records will do,
// and only those that are never released.
bool cli_can_show(uint64_t address, uint64_t length);

void cli_calc(uint32_t argc, char** argv);

void cli_show_ciss_cfg_space(uint32_t argc, char** argv);

// These get the command word, too.
void cli_mem_dump(uint32_t argc, char** argv);
void cli_host_mem_dump(uint32_t argc, char** argv);
void cli_swraid(uint32_t argc, char** argv);
void cli_ahci(uint32_t argc, char** argv);
void cli_nvme(uint32_t argc, char** argv);
