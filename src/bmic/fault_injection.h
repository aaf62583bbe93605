// Faults that a test tool asks for, repeated by the heartbeat.
#pragma once

#include <cstddef>
#include <cstdint>

#include "src/cli/print/field_desc.h"
#include "src/parse/command_handler.h"

struct fault_injection_timer {
  uint8_t armed;
  uint32_t time_to_first_error;  // seconds left
  uint32_t time_to_next_error;
  uint32_t time_between_errors;
};
extern fault_injection_timer fault_timer;

enum injected_failure : uint32_t { inject_hang = 0x1, inject_lockup = 0x2 };  // `fail_types`

// `error_types`; at each injection in the order of inject_fault.
enum injected_error : uint32_t {
  inject_root_reset = 0x1,
  inject_device_resets = 0x2,
  inject_request_error = 0x4,  // by the completion of requests
  inject_lun_resets = 0x10,
  inject_task_abort = 0x40,
  inject_task_set_aborts = 0x80,
  inject_media_errors = 0x100,  // by the background
  inject_nexus_resets = 0x400,
  inject_task_query = 0x800,
  inject_task_set_clearing = 0x2000,
};

// What is injected, as the host gives it. Guarded by the stack lock.
struct fault_injection_parameters {
  uint32_t time_to_first_error;  // in seconds, like the next; 0: only inject_request_error acts
  uint32_t time_between_errors;
  uint32_t fail_types;
  uint32_t error_types;
  uint32_t scsi_chip_bitmap;
  uint16_t drive_bitmap[8];
  uint16_t reserved;
  // For inject_request_error: what the next good request of a drive in the map ends with.
  uint8_t iop_error;
  uint8_t iop_scsi_status;
  uint8_t iop_sense_key;
  uint8_t iop_sense_code;
  uint8_t iop_sense_qual;
  uint8_t iop_sense_byte_0;
  uint8_t iop_info_dword[4];
  // Of memories that this controller doesn't have.
  uint8_t rom_fault_bitmap;
  uint8_t rom_fault_sector;
  uint8_t reserved_50[2];
  uint8_t ram_ecc_fault_bitmap;
  uint8_t reserved_53[3];

  void select(uint32_t drive) { drive_bitmap[drive / 16] |= 1 << drive % 16; }
  bool selects(uint32_t drive) const { return drive_bitmap[drive / 16] >> drive % 16 & 1; }
  // False when it wasn't selected.
  bool deselect(uint32_t drive) {
    const uint16_t before = drive_bitmap[drive / 16];
    return before != (drive_bitmap[drive / 16] &= ~(1 << drive % 16));
  }
};
static_assert(offsetof(fault_injection_parameters, iop_error) == 38);
static_assert(offsetof(fault_injection_parameters, ram_ecc_fault_bitmap) == 52);
static_assert(sizeof(fault_injection_parameters) == 56);
FIELD_TABLE(fault_injection_parameters, FIELD(time_to_first_error), FIELD(time_between_errors),
            FIELD(fail_types), FIELD(error_types), FIELD(scsi_chip_bitmap), FIELD(drive_bitmap),
            FIELD(iop_error), FIELD(iop_scsi_status), FIELD(iop_sense_key), FIELD(iop_sense_code),
            FIELD(iop_sense_qual), FIELD(iop_sense_byte_0), FIELD(iop_info_dword).as_block(),
            FIELD(rom_fault_bitmap), FIELD(rom_fault_sector), FIELD(ram_ecc_fault_bitmap));
extern fault_injection_parameters fault_parameters;

handler_result bmic_inject_faults(lreq_struct& request);

// One injection. For the heartbeat, under the stack lock: it waits for no drive.
void inject_fault();
