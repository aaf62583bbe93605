// Task management functions: resets and aborts that the host asks for, until they are finished.
#pragma once

#include <cstdint>

struct service_state;

// The work of the "Task Management" service, once a second while functions are outstanding.
void tmf_service_tick(uint32_t period, service_state& state, uint32_t elapsed_ticks);

void tmf_cli_register();
