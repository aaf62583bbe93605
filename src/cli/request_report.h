// How physical requests failed, for the log.
#pragma once

#include <cstdint>

struct preq_struct;

// "Age:1234.5s" since the request started; empty when its start wasn't stamped. Always true.
bool request_age_text(const preq_struct& request, char (&destination)[12]);
void log_physical_request_error(const preq_struct& request, uint32_t drive, uint32_t level);
void log_sense_data(const preq_struct& request);
