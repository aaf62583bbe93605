// SYSTEM_COMPONENT_INFORMATION: the controller as a component of the server.
#pragma once

#include <cstdint>

#include "src/parse/command_handler.h"

handler_result bmic_system_component_information(lreq_struct& request);
// For the debug command line.
void component_info_show(const lreq_struct& request, const void* buffer, uint32_t size);
