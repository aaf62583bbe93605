// The firmware clock: set from the host's time, advanced by the heartbeat.
#pragma once

#include <cstdint>

#include "project_ostrel/services.h"

struct firmware_clock {
  uint32_t date;     // year << 16 | month << 8 | day; 0 until the host has set the time
  uint32_t seconds;  // of the day
  uint32_t uptime;   // seconds since start, counted while the date is 0
};

extern firmware_clock fw_clock;
extern spin_lock fw_clock_lock;  // guards all of it

firmware_clock host_time_read();

// Ignores a date or a time that can't be.
void host_time_set(uint32_t century, uint32_t year, uint32_t month, uint32_t day, uint32_t hour,
                   uint32_t minute, uint32_t second);
// "YYYY-MM-DD HH:MM:SS" into the destination, or into the log when there is none.
void host_time_format(char* destination, uint32_t room);
