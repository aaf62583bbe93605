// Devices that arrive or go while the stack runs. The PAL_EVENT task calls here.
//
// A drive that is plugged in takes the same two steps as in a discovery: it is identified, then its
// parameters are read.
//
// The host can hold hot-plug events back. A member that is pulled then stays in its units, and its
// requests wait for it, for 20 s at most; one whose write cache was on is failed at once. If an
// event was missed, a rescan ends the hold. It begins when the save and the other tasks that work
// on drives are at rest and waiting requests leave it memory, and keeps them so. A member that it
// finds again goes on, unless it lost its write cache; any other drive in a vacated bay is rebuilt.
#pragma once

#include <cstdint>

#include "src/drive/common/setup/identify.h"
#include "src/event/event_codes.h"

struct PALMGR_EVT;  // src/pal/event_task.h

enum hotplug_action : uint32_t { hotplug_removal = 1, hotplug_arrival = 2, hotplug_failure = 3 };

void encl_device_added(uint32_t device);
void encl_device_removed(uint32_t device, uint32_t path);
// Fills in the event's box and bay: those of the device that has its handle. Also has the
// background check the redundant paths.
void encl_fill_event_box_bay(PALMGR_EVT& event);

void encl_expander_added(uint32_t expander);
void encl_expander_removed(uint32_t expander, uint32_t path);
// What the log's event says of a drive that was inserted or removed.
event_data hot_plug_event_data(uint32_t drive);

// The drive that the PAL_EVENT task is setting up, or MAX_BMIC_DRIVES. Guarded by the stack lock.
extern uint32_t hot_plug_drive;
// Breaks off the set-up of a new drive, because the host waits for a removal and that for the task.
// The drive is added anew after the removal. The caller holds the stack lock.
void leave_new_drive_for_later();
bool new_drive_is_left_for_later(uint32_t drive);
// The set-up may still be broken off, or refuse this drive, so no unit may begin to use it.
bool drive_is_being_set_up(uint32_t drive);
extern uint32_t last_expander_arrival_time;  // in ticks

// Spins the drive up and reads its parameters, or else fails it: its `drive_present` tells. The
// stack lock is released whenever this waits for the drive, even if the caller holds it.
void encl_bring_up_drive(uint32_t drive, drive_setup_buffer buffer);
// Takes a drive back into its units, to be rebuilt. Fails it when it is no fit replacement, or may
// have data that no other drive has.
void encl_reintegrate_drive(uint32_t drive);

// Fails a drive that sits in its bay, but has no link.
void encl_report_missing_phy_link(uint32_t box, uint32_t drive, uint32_t bay);
