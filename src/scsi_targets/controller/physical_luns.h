// The physical devices that the host is told of, and the addresses by which it knows them.
#pragma once

#include <cstdint>

#include "src/parse/command_handler.h"

enum lun_address_mode : uint8_t {
  lun_mode_peripheral = 0,  // the host may send commands to the device
  lun_mode_volume = 1,
  lun_mode_logical_unit = 2,
  lun_mode_masked = 3,  // the host may only see it
};

handler_result ciss_report_physical_luns(lreq_struct& request);

bool rpl_device_reported(uint32_t device);
lun_address_mode rpl_lun_address_mode(uint32_t device);

// Prints the 8 bytes of a LUN address field by field.
void print_lun_address(const uint8_t* address);
// Prints the address that the host has for the drive, as two words.
void print_physical_lun_address(uint32_t drive, uint32_t path);
// Formatter of the first 4 bytes of a volume's address.
const char* print_logical_lun_fields(const void* address, uint32_t size, uint32_t depth);

// Above 0, the report is printed while it is built. Written by the debug command line only.
extern uint32_t ciss_rpl_verbosity;
void cli_set_ciss_rpl_dbg(uint32_t argc, char** argv);
void cli_show_report_physical_luns(uint32_t argc, char** argv);
