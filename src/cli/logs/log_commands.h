// The command group "log", and what begins and ends the logs for others.
#pragma once

#include <cstdint>

struct lreq_struct;

void cli_log_register();

// Starts the logs that the local NVRAM asks for.
void start_boot_logging();

// For FIRMWARE_DEBUG: the host changes the settings, and reads them with the state. False when too
// few bytes came, the copy failed, or those for the next start couldn't be saved.
[[nodiscard]] bool cli_log_host_set(lreq_struct& request);
[[nodiscard]] bool cli_log_host_get(lreq_struct& request);
// Prints what the host has read.
void cli_log_host_show(const lreq_struct& request, const void* data, uint32_t size);
