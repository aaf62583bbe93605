// How the stack finds its drives.
//
// A discovery empties the tables, lets the device layer scan, then identifies every device and
// reads its parameters. A drive ends in service, held as a non-disk device (locked, zoned, another
// block size), or failed. These steps hold the stack lock and leave it for every command. While
// discovery_in_progress is set, only the stack's own commands reach drives and the configuration is
// not saved; a drive whose `blocks` is 0 has no reserved area yet.
#pragma once

#include <cstdint>

#include "src/base/interlocked.h"

// Makes the empty device table, long before the sweep.
void device_table_init();

// The sweep at start; it loads the configuration, too.
void startup_device_discovery();

// Written by the task that discovers.
extern interlocked<uint8_t> startup_discovery_done;  // the board can serve what was found
// The device table and `drive_params` are being built anew: a drive may be missing, or present with
// its size unknown. Nothing may be written to the reserved areas meanwhile.
extern interlocked<uint8_t> discovery_in_progress;
extern uint8_t devices_enabled;  // until disable_all_devices
extern uint8_t dual_domain_detected;
extern uint8_t swapped_cables;  // bit 0: the SAS cabling is invalid

// Forgets all devices and looks for them again. False when it could not: all are disabled then.
bool discover_devices();
enum class rescan_result : uint8_t {
  done,
  refused,  // nothing has changed: a drive is slow, or busy with what a tool has sent it
  failed,   // all devices are disabled
};
// The same while the other tasks run; the drives get their counters back. It ends a hold of
// hot-plug events. If one was missed, it also ends what a tool has sent a drive.
rescan_result rescan_devices();
// Has `set_up(device)` work on drives that are in use, undisturbed as in a rescan. Members that are
// the same usable disks afterwards go on in their units; any other is failed. Hot-plug events that
// are held back stay so. False: refused, as a rescan may be.
[[nodiscard]] bool set_up_devices_again(void (*set_up)(uint32_t device), uint32_t device);
// From the moment a rescan asks others to rest until it has ended: the tables are half built, and
// no debug command or diagnostic test may begin.
extern interlocked<uint8_t> rescan_under_way;
void disable_all_devices();

// Starts the cache and the drives' error logs, once, unless all connectors are in HBA mode.
void discovery_complete();
