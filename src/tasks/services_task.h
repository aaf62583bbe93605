// Services: periodic work that others switch on when they need it.
#pragma once

#include <cstdint>

#include "project_ostrel/services.h"

extern event_group services_events;

void services_task(uintptr_t);
