// Tape and optical devices: their set-up, and what the host is told of their identity.
#pragma once

#include <cstdint>

#include "src/parse/command_handler.h"

bool drive_is_tape(uint32_t device);
bool drive_is_optical(uint32_t device);

// For the identification of a device. `request` may be null; `buffer` is transfer memory of
// drive_setup_buffer_size bytes. 0: the identification may go on.
uint32_t passthru_init_sequential_device(uint32_t device, lreq_struct* request, void* buffer);

handler_result bmic_tape_inq(lreq_struct& request);
