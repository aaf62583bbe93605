// The displays of the group "show" that belong to no other room.
#pragma once

#include <cstdint>

void cli_show_version(uint32_t argc, char** argv);
void cli_show_stacks(uint32_t argc, char** argv);
void cli_show_dq_events(uint32_t argc, char** argv);
void cli_show_adapter_info(uint32_t argc, char** argv);
void cli_show_vol_ids(uint32_t argc, char** argv);
void cli_show_platform_nvram(uint32_t argc, char** argv);
void cli_show_batt_info(uint32_t argc, char** argv);
void cli_show_diags_options(uint32_t argc, char** argv);
void cli_show_ris_priority(uint32_t argc, char** argv);
void cli_show_cfg_flags(uint32_t argc, char** argv);
void cli_show_bios_flags(uint32_t argc, char** argv);
void cli_show_ciss_cfg_table(uint32_t argc, char** argv);
void cli_show_pointers(uint32_t argc, char** argv);
// The range lies in one of the areas that cli_show_pointers lists, but for the configuration image,
// which may be released.
bool cli_lies_in_shown_area(uint64_t address, uint64_t length);

// Several of the displays one after the other. An argument like "-globals" leaves that one out.
void cli_show_most(uint32_t argc, char** argv);
void cli_show_all(uint32_t argc, char** argv);
