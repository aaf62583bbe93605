// How worn a solid-state drive is. Each routine updates the drive's entry; a buffer has at least
// 512 bytes.
#pragma once

#include <cstdint>
#include <span>

struct lreq_struct;  // src/resource/lreq.h

void ssd_wear_read_workload_page(uint32_t drive, lreq_struct& request, std::span<uint8_t> buffer);
void ssd_wear_read_percent_used(uint32_t drive, lreq_struct& request, std::span<uint8_t> buffer);
void ssd_wear_read_power_on_hours(uint32_t drive, lreq_struct& request, std::span<uint8_t> buffer);
