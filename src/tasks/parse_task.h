// The PARSE task: finishes start-up, then takes in host commands.
#pragma once

#include <cstdint>

void parse_task(uintptr_t);
