// Keeps the image's tables of devices and boxes in step with what is attached.
#pragma once

#include <cstdint>

constexpr uint32_t all_ris_devices = 1024;
// The record of an absent drive stays while the drive is configured.
void ris_update_device_record(uint32_t drive);

constexpr uint32_t all_ris_boxes = 16;
void ris_update_box_records(uint32_t box);
