// What the decisions on the direct path share with its control requests and its display.
#pragma once

#include <cstdint>

#include "src/base/unit_number.h"
#include "src/core/direct_path.h"

// All written under the stack lock.
extern uint8_t aio_unit_allowed[unit_count];  // by its configuration and its state
// A member has a new handle: the next enable applies the unit again.
extern uint8_t aio_unit_handles_changed[unit_count];
extern uint8_t hba_aio_allowed;  // host-visible drives get access by themselves
extern uint8_t smr_aio_enabled;  // zoned devices are among them

bool host_supports_aio();

// There is a configuration, and the unit is part of it.
bool aio_unit_exists(uint32_t unit);
// Enabling needs the permission of every unit that shares a drive with this one, and none of them
// may be cached.
void aio_set_unit_enable(uint32_t unit, bool enable);
// Closes the direct paths of all units, and of all drives that are presented to the host
// themselves.
void aio_disable_all_paths();
// As aio_reevaluate_unit, if the host can use the result; any_unit stands for every unit.
void aio_host_reevaluate(uint32_t unit);

// Nothing stands in the way of aio_update_hba_drives.
bool aio_hba_updates_are_on();
bool aio_drive_eligible(uint32_t drive);
// Waits for the drive's commands before it withdraws the access. True: the access has changed.
bool aio_set_drive_access(uint32_t drive, bool grant);
// The same without the wait.
bool aio_mark_drive_access(uint32_t drive, bool grant);
// Has the heartbeat reset a drive whose commands don't end.
void aio_reset_stuck_drive(uint32_t drive);
constexpr uint32_t aio_drain_ticks = 500;
