// What keeps a port usable when commands fail, its device doesn't get ready, or the stack asks for
// a reset. Every request ends exactly once: failed, or issued again.
//
// After a resume, or a link that began anew unasked, the driver first asks the drive who it is.
// Another drive is reported as pulled and plugged in; the same one gets its write cache turned off
// again if the stack had it so.
#pragma once

#include "src/pal/ahci/state.h"
#include "src/resource/request_status.h"

// `interrupts` is PxIS, with an overflow, or an error or a new link that has halted the port.
[[gnu::cold, gnu::noinline]] void AhciHandleError(AhciPort& port, uint32_t interrupts);
// Takes the next step if the driver's own command has ended well.
[[gnu::cold, gnu::noinline]] void continue_recovery(AhciPort& port);
// For a stopped port whose device may have been exchanged, or been without power, unseen. It gets
// no request until it has shown its serial number and has its write cache as the stack believes.
// One that may have lost writes is reported as pulled and plugged in.
void doubt_device(AhciPort& port);
// For a port without active commands. Also ends its recovery from a queued command's error. The
// stack gets them back once no data can move for them any more.
void AhciFailAllCommands(AhciPort& port, request_status error, const char* context);

// Both have reported their end to the stack when they return 0. The abort does nothing else.
uint32_t AhciResetTarget(PAL_ROOT* adapter, uint64_t local_handle);
uint32_t AhciAbortTaskSet(uint32_t root_index, uint64_t handle, uint32_t tag);
