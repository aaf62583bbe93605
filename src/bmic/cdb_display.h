// How the debug output shows the command descriptor block of a request.
#pragma once

#include <cstdint>

// A formatter that prints the whole field.
const char* bmic_cdb_field_show(const void* cdb, uint32_t size, uint32_t depth);
