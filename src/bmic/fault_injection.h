// Faults that a test tool asks for, repeated by the heartbeat.
#pragma once

#include <cstdint>

struct fault_injection_timer {
  uint8_t armed;
  uint32_t time_to_first_error;  // seconds left
  uint32_t time_to_next_error;
  uint32_t time_between_errors;
};
extern fault_injection_timer fault_timer;

constexpr uint32_t inject_device_resets = 0x2;  // in `error_types`
constexpr uint32_t inject_request_error = 0x4;

// What is injected. Guarded by the stack lock.
struct fault_injection_parameters {
  uint32_t error_types;
  uint16_t drive_bitmap[8];
  // For inject_request_error: what the next good request of a drive in the map ends with.
  uint8_t iop_error;
  uint8_t iop_scsi_status;
  uint8_t iop_sense_key;
  uint8_t iop_sense_code;
  uint8_t iop_sense_qual;
  uint8_t iop_sense_byte_0;
  uint8_t iop_info_dword[4];

  void select(uint32_t drive) { drive_bitmap[drive / 16] |= 1 << drive % 16; }
  // False when it wasn't selected.
  bool deselect(uint32_t drive) {
    const uint16_t before = drive_bitmap[drive / 16];
    return before != (drive_bitmap[drive / 16] &= ~(1 << drive % 16));
  }
};
extern fault_injection_parameters fault_parameters;

void inject_fault();

extern uint8_t corrupt_background_media;
void inject_background_media_corruption();
