// Boxes that an enclosure processor (SEP) manages, and those of expanders without one.
#pragma once

#include <cstdint>

#include "src/encl/common/hot_plug.h"

void init_ses_enclosures();
void ses_handle_sep_enclosure_hotplug(uint32_t sep, hotplug_action action);
void encl_ses_refresh_box_of_sep(uint32_t sep);
// Takes the SEP out of the box, or with device_count all SEPs that the box has.
void encl_ses_remove_sep(uint32_t box, uint32_t sep);
// Hands the box over from `module`, if that is active, to the other one. Waits for its processor;
// if that doesn't answer, no module is active any more.
void set_new_active_iomodule(uint32_t box, uint32_t module);
void encl_compute_box_drive_range(uint32_t box);
// Finds out which drive is in which bay of the box.
void encl_update_drive_bay_info(uint32_t box);
// The drive is in service, or was until it failed; false for one that was pulled.
bool encl_is_drive_known(uint32_t drive);

// A drive behind an expander came or went. The second is only for boxes with a SEP.
void encl_drive_slot_hotplug(uint32_t drive, hotplug_action action);
void encl_ses_slot_hotplug(hotplug_action action, uint32_t drive);

// These prepare the box's control page.
void encl_ses_set_drive_slot_leds(uint32_t drive);
void encl_ses_select_present_slots(uint32_t box);
void encl_ses_fill_drive_temperatures(uint32_t box);

// Returns the status of the command.
uint32_t encl_ses_read_status(uint32_t box);
enum class status_pass : uint8_t { later, initial };
// Both act on the status page that was read last.
void encl_ses_process_status_changes(uint32_t box, status_pass pass);
void encl_ses_scan_array_slots(uint32_t box);

void cli_test_ses_led(uint32_t argc, char** argv);
