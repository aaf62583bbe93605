// What is read from an identified drive, and set in it, before it is used.
#pragma once

#include <cstdint>
#include <span>

#include "src/drive/common/setup/identify.h"

// A drive that doesn't pass a step is failed, or held as a non-disk device.
void drive_get_parameters(uint32_t drive, lreq_struct& request, drive_setup_buffer buffer);

// These return a command status; status_refused for an unfit drive. `request` may be null.
uint32_t set_drive_param_read_capacity(uint32_t drive, lreq_struct* request,
                                       std::span<uint8_t> buffer);
uint32_t drive_setup_mode_pages(uint32_t drive, lreq_struct& request, drive_setup_buffer buffer);
uint32_t drive_read_phy_mode_page(uint32_t drive, lreq_struct* request, drive_setup_buffer buffer);

// The drive's version descriptor is one of the first SAS standards.
bool drive_version_descriptor_listed(uint32_t drive);

extern uint8_t ata_log_debug;  // a debug setting: print the ATA logs that are read
