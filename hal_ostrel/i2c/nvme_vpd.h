// The vital product data that NVMe drives show on their SMBus.
#pragma once

#include <cstdint>

// Prints the data in whichever of its two layouts it has.
void nvme_vpd_dump_details(const uint8_t* data, uint32_t length);
