// Names of SCSI and request status, for log lines and as formatters of field tables.
#pragma once

#include <cstdint>

// The status is the first byte of a field of 1, 2, 4 or 8 bytes.
const char* scsi_status_name(const void* field, uint32_t width, uint32_t depth = 0);
const char* request_status_name(const void* field, uint32_t width, uint32_t depth = 0);
