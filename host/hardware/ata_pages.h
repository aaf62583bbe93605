// The pages in which drives tell about themselves.
#pragma once

#include "host/hardware/disk.h"

namespace host {

// Makes the sum of all bytes 0.
void close_with_sum(ata_page& page);

ata_page identify_page(const disk_options& options, const disk_identity& identity);
ata_page identify_packet_page();

// A page of the device statistics log; nothing when there is no such page.
std::optional<ata_page> statistics_page(uint16_t number, const disk_health& health,
                                        bool solid_state);

ata_page smart_attributes(const disk_health& health, bool solid_state);
ata_page smart_thresholds(bool solid_state);
ata_page temperature_status(const disk_health& health);

}  // namespace host
