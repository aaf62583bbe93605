// The SCSI answers that the driver makes for a SATA device, mostly from its IDENTIFY data.
#pragma once

#include "src/pal/ahci/state.h"

enum sat_mode_page : uint8_t { caching_page = 0x08, control_page = 0x0A, all_mode_pages = 0x3F };
constexpr uint8_t WCE = 0x04;      // in the third byte of the caching page
constexpr uint8_t D_SENSE = 0x04;  // and of the control page

enum sat_log_page : uint8_t { supported_log_pages = 0x00, informational_exceptions_page = 0x2F };

// The slot's last command has ended well: gives its request the status, and any answer.
void AhciCompleteSlot(AhciPort& port, const AhciSlot& slot);

// Of a MODE SENSE.
bool asks_for_mode_page(const preq_struct& request, sat_mode_page page);
// Only the caching page needs `identify`.
void AhciModeSense(const AhciPort& port, preq_struct& request, const ata::identify_data* identify);
void answer_supported_log_pages(preq_struct& request);

void note_host_managed_zones(AhciPort& port);
