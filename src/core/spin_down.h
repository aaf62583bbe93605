// Stopping and starting the drives' motors. Results are a `driver_status`; the caller waits.
#pragma once

#include <cstdint>

struct lreq_struct;

// `drive_spin_state`
enum drive_spin : uint8_t {
  drive_spinning = 0,
  drive_spinning_up = 1,  // also after a spin-up that failed
  drive_spun_down = 2,
};

enum class spin_direction : uint8_t { down, up };
// Records the new state. The buffer, of smp_buffer_size, serves a drive behind an expander; without
// one the function takes its own.
uint32_t spin_drive(uint32_t drive, spin_direction direction, void* buffer = nullptr,
                    uint32_t length = 0);
// One START STOP UNIT that stops the drive; the state isn't recorded.
uint32_t spin_down_drive(uint32_t drive, lreq_struct* logical);
// Asks the drive's expander whether it holds the spin-up back, so that its phy needs a link reset.
// The logical request and the buffer may be null.
uint32_t ChkExpndrNotifyEnableSpinupFailure(uint32_t drive, lreq_struct* logical, void* buffer,
                                            uint32_t length, bool& needs_reset);

// Stops all disks at once; their states aren't recorded.
void SpinDownInternalDrives();
// The same, and tells the host in the configuration table.
void spin_down_internal_drives_for_host();
