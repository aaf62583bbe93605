// From a request's SCSI command to the ATA commands in its slot.
#pragma once

#include "src/pal/ahci/state.h"

// True when the slot has a command for the drive, false when the request has been answered or
// refused without one.
bool build_first_command(AhciPort& port, preq_struct& request, AhciSlot& slot);

// Once the slot's command has ended well: copies what a read has staged to its request.
void deliver_staged_data(const AhciPort& port, AhciSlot& slot);
// After deliver_staged_data: builds the next command of a request whose last one was only a piece.
// Returns the same as build_first_command.
bool build_next_command(const AhciPort& port, AhciSlot& slot);

// Makes the command in the slot, a read or write, one that isn't queued.
void take_out_of_queue(AhciSlot& slot);

// The driver's own commands; their data is the slot's own_data().
void build_request_sense(AhciSlot& slot);
void build_recovery_command(const AhciPort& port, AhciSlot& slot);
