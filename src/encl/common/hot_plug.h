// Devices that arrive or go while the stack runs. The PAL_EVENT task calls here.
#pragma once

#include <cstdint>

#include "src/drive/common/setup/identify.h"

struct PALMGR_EVT;  // src/pal/event_task.h

enum hotplug_action : uint32_t { hotplug_removal = 1, hotplug_arrival = 2, hotplug_failure = 3 };

void encl_device_added(uint32_t device);
void encl_device_removed(uint32_t device, uint32_t path);
// Says in an event where the device of its handle is.
void encl_fill_event_box_bay(PALMGR_EVT& event);

// The drive that is being added, or MAX_BMIC_DRIVES. Only the PAL_EVENT task writes it.
extern uint32_t hot_plug_drive;
extern uint32_t last_expander_arrival_time;  // in ticks

// Spins the drive up and reads its parameters. Its `drive_present` tells whether it came up.
void encl_bring_up_drive(uint32_t drive, drive_setup_buffer buffer);
// Takes a drive back into its units, to be rebuilt, or fails it when it is no fit replacement.
void encl_reintegrate_drive(uint32_t drive);
