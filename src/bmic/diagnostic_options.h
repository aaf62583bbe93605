// The diagnostic options: diags_option bits, as the host or the debug command line sets them.
#pragma once

#include <cstdint>

void set_diags_options(uint32_t options);
