// The checksum of the configuration image and of the other records that the stack keeps on drives.
#pragma once

#include <cstdint>

// The CRC-32 of IEEE 802.3.
uint32_t crc32_ieee(const void* buffer, uint32_t length);
