// The last 32 MiB of every drive belong to the controller. What lies where, in sectors from the
// drive's `metadata_start`.
#pragma once

#include <cstdint>

constexpr uint32_t reserved_area_bytes = 32 * 1024 * 1024;

constexpr uint32_t reserved_image_first = 2048;       // the configuration image
constexpr uint32_t reserved_image_old_second = 2724;  // its second copy in the older format
constexpr uint32_t reserved_image_second = 3408;
constexpr uint32_t reserved_firmware_store = 0x4000;  // drive firmware that waits to be flashed
constexpr uint32_t reserved_monitoring_log = 0x6200;
constexpr uint32_t reserved_failed_drive_page = 0x6250;
constexpr uint32_t reserved_saved_blocks = 0x6318;  // 8 of them, during the repair of bad blocks
constexpr uint32_t reserved_wellness = 0x6320;
constexpr uint32_t reserved_link_test = 0x8000;  // 16, which the diagnostics put back as they were
