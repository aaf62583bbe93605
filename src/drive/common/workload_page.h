// The vendor's log page that tells what a drive is rated for and how worn it is.
#pragma once

#include <cstddef>
#include <cstdint>
#include <span>

#include "src/base/byte_order.h"

struct lreq_struct;  // src/resource/lreq.h

struct drive_workload_page {
  uint8_t code;
  uint8_t rest_of_header[3];
  be16 parameter_code;
  uint8_t reserved_6[12];
  be16 power_on_hours;
  uint8_t reserved_20;
  be16 workload_rating;  // terabytes a year
  uint8_t reserved_23[3];
  be16 used;        // hundredths of a percent of its life
  be16 used_range;  // FFFFh: `used` is out of range
  uint8_t reserved_30[230];
};
static_assert(offsetof(drive_workload_page, workload_rating) == 21);
static_assert(offsetof(drive_workload_page, used) == 26 && sizeof(drive_workload_page) == 260);

constexpr uint8_t ata_workload_log = 0xB6;
constexpr uint32_t workload_buffer_size = 512;
// The page, in the transfer buffer; null when the drive has no valid one.
const drive_workload_page* drive_read_workload_page(uint32_t drive, lreq_struct& request,
                                                    std::span<uint8_t> buffer);
void drive_print_workload_page(const drive_workload_page& page);
