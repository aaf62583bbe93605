// Those who fill the health log. All run in the PARSE task, with the stack lock held. Each appends
// what fits and keeps its place for the next area.
#pragma once

#include <cstdint>

#include "src/hw/oob_msg/health_area.h"

void quorm_drain_text_events(health_area& area);

// The records about what there is at the start. True when nothing is left.
bool quorm_start_records(health_area& area);

// One pass: over the drives or units from `index` on, or a single record, which ignores `index`.
// True when it is complete.
using health_producer = bool (*)(health_area& area, uint32_t& index);
bool fill_drive_error_log_info(health_area& area, uint32_t& drive);
bool quorm_periodic_drive_records(health_area& area, uint32_t& drive);
bool quorm_periodic_unit_records(health_area& area, uint32_t& unit);
bool quorm_periodic_cache_record(health_area& area, uint32_t& index);
bool quorm_periodic_temperature_record(health_area& area, uint32_t& index);
bool quorm_periodic_ecc_record(health_area& area, uint32_t& index);
bool quorm_periodic_cpu_record(health_area& area, uint32_t& index);
