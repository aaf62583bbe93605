// Who the controller is, and which firmware it runs.
#pragma once

#include <cstdint>

struct controller_identity {
  uint8_t major_version;
  uint8_t minor_version;
  uint16_t build;
  char firmware_revision[5];  // "2.02"
  char build_date[16];
  char build_time[16];
  char serial_number[16];      // a blank first character: not set
  uint8_t controller_wwid[8];  // world-wide name; the same
  char brand[17];
};
extern controller_identity ctlr_identity;

// "A" plus the revision of the controller chip, of which there is none.
constexpr char controller_marketing_revision = 'A';

// The lines about the firmware in the start-up banner and in `show version`.
void cli_print_firmware_version();
