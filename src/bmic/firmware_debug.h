// FIRMWARE_DEBUG: a family of small queries and controls, numbered by the command's block value.
#pragma once

#include <cstdint>

#include "src/parse/command_handler.h"

handler_result bmic_firmware_debug(lreq_struct& request);

// Prints a reply by its sub-command.
void firmware_debug_show(const lreq_struct& request, const void* data, uint32_t size);
