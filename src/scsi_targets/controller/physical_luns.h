// The physical devices that the host is told of, and the addresses by which it knows them.
#pragma once

#include <cstdint>

#include "src/base/interlocked.h"
#include "src/parse/command_handler.h"
#include "src/scsi_targets/controller/lun_address.h"

handler_result ciss_report_physical_luns(lreq_struct& request);

bool rpl_device_reported(uint32_t device);
lun_address_mode rpl_lun_address_mode(uint32_t device);

// Prints the address that the host has for the drive, as two words.
void print_physical_lun_address(uint32_t drive, uint32_t path);

// Above 0, the host's reports are printed. Written by the debug command line only.
extern interlocked<uint32_t> ciss_rpl_verbosity;
void cli_set_ciss_rpl_dbg(uint32_t argc, char** argv);
void cli_show_report_physical_luns(uint32_t argc, char** argv);
