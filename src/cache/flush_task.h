// The FLUSH task: writes dirty cache lines to the drives.
#pragma once

#include <cstdint>

#include "project_ostrel/services.h"

extern event_group Flush_Events;

void Flush_Task(uintptr_t);
