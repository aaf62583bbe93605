// The commands that the diagnostics send to devices.
#pragma once

#include <cstdint>

#include "src/core/internal/internal_command.h"

// Waits. 0 for success; an answer shorter than its buffer counts as one.
uint32_t diags_scsi_command(internal_command_desc command);
