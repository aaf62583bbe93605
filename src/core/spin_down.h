// Stopping and starting the drives' motors.
#pragma once

#include <cstdint>

enum drive_spin : uint8_t { drive_spinning = 0, drive_spun_down = 2 };  // drive_spin_state
void spin_drive_up(uint32_t drive);
void spin_down_internal_drives_for_host();
