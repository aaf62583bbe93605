// The pages of one enclosure processor (SEP), and what its configuration says of the box. For the
// files of this room.
#pragma once

#include <cstdint>

#include "src/encl/ses/ses_pages.h"

// Notes in the box's record which pages the processor has.
void get_ses_supported_diagnostic_pages(uint32_t box, uint32_t sep);
// Returns a status, as commands do. What it has read until a failure stays in `pages`.
uint32_t get_ses_config_pages(uint32_t box, uint32_t sep, ses_page_set& pages);

// Takes over from the active module's configuration what the box consists of; makes the memory for
// its bays anew when their number has changed. False for a configuration that contradicts itself,
// and for a control page that is too short for all bays.
bool encl_ses_take_configuration(uint32_t box);

// The pages of the box's active module. Null without one, or when no SEP manages the box.
ses_page_set* ses_active_pages(uint32_t box);
// The claimed module that has this SEP, or no_io_module.
uint32_t ses_module_of_sep(uint32_t box, uint32_t sep);

// A page of the set with its size.
struct held_page {
  uint8_t* ses_page_set::*bytes;
  uint32_t ses_page_set::*size;
};
inline constexpr held_page held_status = {&ses_page_set::ses_status_page,
                                          &ses_page_set::ses_status_page_size};
inline constexpr held_page held_current_status = {&ses_page_set::ses_current_status_page,
                                                  &ses_page_set::ses_current_status_page_size};
inline constexpr held_page held_hotplug_status = {&ses_page_set::ses_arraydevice_hotplug,
                                                  &ses_page_set::ses_arraydevice_hotplug_size};
// Reads the module's status into one of its pages, which keeps what it has unless that works.
// Returns the status of the command.
uint32_t ses_read_status_into(uint32_t box, uint32_t module, held_page page);
