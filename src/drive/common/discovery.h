// How the stack finds its drives.
#pragma once

#include <cstdint>

// The sweep at start; it loads the configuration, too.
void startup_device_discovery();
extern uint8_t startup_discovery_done;

// Looks for devices again; false when it could not.
bool discover_devices();
void show_devices();
