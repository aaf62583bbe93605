// How worn a solid-state drive is. Each routine updates the drive's entry; a buffer has at least
// 512 bytes.
#pragma once

#include <cstdint>
#include <span>

#include "src/base/interlocked.h"

struct lreq_struct;  // src/resource/lreq.h

void ssd_wear_read_workload_page(uint32_t drive, lreq_struct& request, std::span<uint8_t> buffer);
void ssd_wear_read_percent_used(uint32_t drive, lreq_struct& request, std::span<uint8_t> buffer);
void ssd_wear_read_power_on_hours(uint32_t drive, lreq_struct& request, std::span<uint8_t> buffer);
// Stores a reading, in hundredths of a percent, and warns once of each threshold that it has
// passed.
void ssd_wear_update(uint32_t drive, uint16_t hours, uint16_t used);

// For the periodic job.
void ssd_wear_poll_when_due(uint32_t now);
// When the drives were last polled, in ticks. 0: the next minute step polls them.
extern interlocked<uint32_t> wear_poll_time;
uint32_t ssd_usage_poll_interval();
void cli_set_gas_gauge_timer(uint32_t argc, char** argv);
