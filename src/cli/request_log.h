// The log of completed logical requests.
#pragma once

#include <cstdint>

struct lreq_struct;
struct preq_struct;

// Starts the logs that the local NVRAM asks for.
void start_boot_logging();

// Called while lrequest_log_enabled of IoPathVars is set.
void log_lreq(const lreq_struct& request);
// The same for prequest_log_enabled; the time is an OS_timestamp.
void log_preq(const preq_struct& request, uint32_t completion_time);

void cli_show_lreq(uint32_t argc, char** argv);
