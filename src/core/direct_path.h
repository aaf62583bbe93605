// The host's direct path to drives, past the controller: which units and drives may be reached so.
// What withdraws a unit or a drive waits up to 5 s for its commands to end, outside the stack lock,
// and then has the drives reset. Tasks that a unit's commands may need to end don't wait for them.
#pragma once

#include <cstdint>

#include "src/base/interlocked.h"

struct lreq_struct;

// By unit: the host, and with it the software bypass, may use the direct path now. Written under
// the stack lock.
extern interlocked<uint8_t> aio_unit_enabled[64];
// The unit's configuration asks for the direct path.
bool aio_unit_configured(uint32_t unit);

// Decides again which units and drives the host may reach directly.
void aio_reevaluate_paths();
// The same for one unit below 64.
void aio_reevaluate_unit(uint32_t unit);
// Before the image goes away: the bypass reads it without any lock.
void aio_forget_units();
// Gives or withdraws the permission; any_unit stands for every unit. A withdrawal also disables the
// units that share a drive with it.
void aio_allow_units(uint32_t unit, bool allow);
// For a reset of the unit, whose commands have ended: its drives may be reached from now on.
void aio_quiesce_unit(uint32_t unit);

// For the drives that are presented to the host themselves.
void aio_update_hba_drives();
void aio_disable_hba_drives();
// Withdraws the access to drives that aren't presented to the host any more, and that no unit uses.
void aio_revoke_ineligible_drives();

// The host may reach the drive directly, so it has to hear of changes to its handles.
bool aio_drive_path_allowed(uint32_t drive);
void aio_mark_handles_changed(uint32_t drive);

enum class aio_change : uint32_t { other = 0, unit_enable = 1 };
void aio_notify_host(aio_change change);

constexpr uint32_t default_aio_monitor_seconds = 30;
extern uint8_t monitor_aio_qdepth;
extern uint32_t aio_qdepth_monitor_interval;  // in seconds
// Shares the drive's queue anew between the direct path and the stack. True: its share changed.
bool aio_adjust_drive_qdepth(uint32_t drive);

// The direct-path control of FIRMWARE_DEBUG: 0, or FATAL_ERROR when the request is refused.
uint32_t fwdebug_set_aio(lreq_struct& request);
