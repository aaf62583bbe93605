// The background task. It serves everything slow: rebuilds and other long operations, the debug
// command line, diagnostics, and what others leave for it.
#pragma once

#include <cstdint>

void bkgnd_task(uintptr_t);

// The command `show bkgnd`.
void bkgnd_info_show(uint32_t argc, char** argv);
