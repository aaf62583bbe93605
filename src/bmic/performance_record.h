// The performance statistics as a management application reads them. Little-endian, as is every
// processor that the stack runs on.
#pragma once

#include <cstddef>
#include <cstdint>

#include "src/base/unit_number.h"
#include "src/cli/print/field_desc.h"
#include "src/pal/device_info.h"

constexpr uint32_t pms_size_buckets = 12;
constexpr uint32_t pms_zone_buckets = 16;

// Times are in units of OS_timestamp.
struct pms_volume_record {
  uint32_t logical_writes;
  uint32_t logical_reads;
  uint32_t ave_queue_depth;
  uint32_t cache_hits;
  uint32_t cache_misses;
  uint32_t read_ahead_sector_count;
  uint32_t sectors_read;
  uint32_t sectors_written;
  uint32_t unaligned_reads;  // over a strip's end, though they would fit into one
  uint32_t unaligned_writes;
  uint32_t non_seq_reads;
  uint32_t non_seq_writes;
  uint32_t read_latency;
  uint32_t write_latency;
  uint32_t max_read_latency;
  uint32_t max_write_latency;
  uint32_t posted_writes;
  uint32_t flush_requests;
  uint32_t sectors_flushed;
  uint32_t vol_flags;  // bit 0: configured; then the shift that gives a block's zone
  uint32_t flush_read_requests;
  uint32_t coalesced_requests;
  uint32_t reserved[2];
  uint32_t read_reqs_by_sector_count[pms_size_buckets];
  uint32_t write_reqs_by_sector_count[pms_size_buckets];
  uint32_t read_reqs_by_lba_zone[pms_zone_buckets];
  uint32_t write_reqs_by_lba_zone[pms_zone_buckets];
};
static_assert(offsetof(pms_volume_record, read_reqs_by_sector_count) == 96);
static_assert(sizeof(pms_volume_record) == 320);
FIELD_TABLE(pms_volume_record, FIELD(logical_writes), FIELD(logical_reads), FIELD(ave_queue_depth),
            FIELD(cache_hits), FIELD(cache_misses), FIELD(read_ahead_sector_count),
            FIELD(sectors_read), FIELD(sectors_written), FIELD(unaligned_reads),
            FIELD(unaligned_writes), FIELD(non_seq_reads), FIELD(non_seq_writes),
            FIELD(read_latency), FIELD(write_latency), FIELD(max_read_latency),
            FIELD(max_write_latency), FIELD(posted_writes), FIELD(flush_requests),
            FIELD(sectors_flushed), FIELD(vol_flags), FIELD(flush_read_requests),
            FIELD(coalesced_requests), FIELD(read_reqs_by_sector_count),
            FIELD(write_reqs_by_sector_count), FIELD(read_reqs_by_lba_zone),
            FIELD(write_reqs_by_lba_zone));

struct pms_drive_record {
  uint32_t read_requests;
  uint32_t write_requests;
  uint32_t max_queue_depth;
  uint32_t avg_request_latency;
  uint32_t max_request_latency;
  uint32_t max_wait_betw_completions;  // while further requests were outstanding
  uint32_t phys_flags;                 // bit 0: belongs to a unit; bit 1: present
  uint32_t reserved[6];
};
static_assert(sizeof(pms_drive_record) == 52);
FIELD_TABLE(pms_drive_record, FIELD(read_requests), FIELD(write_requests), FIELD(max_queue_depth),
            FIELD(avg_request_latency), FIELD(max_request_latency),
            FIELD(max_wait_betw_completions), FIELD(phys_flags));

struct pms_record {
  uint32_t sample_interval;  // in tenths of a second
  uint32_t structure_version;
  uint32_t volume_mask;
  uint32_t percent_busy;
  uint32_t command_count;
  uint32_t command_latency;
  uint32_t percent_active;
  uint32_t logical_request_count;
  uint32_t max_outstanding_comm_lists;
  // Sampled once a second, as are free_write_cache_sectors and dirty_queue_length.
  uint32_t free_physical_reqs;
  uint32_t free_logical_reqs;
  uint32_t free_total_xbuf_sectors;
  uint32_t free_largest_xbuf_sectors;
  uint32_t free_total_heap_space;  // not sampled: 0
  uint32_t locked_stripes;
  uint32_t locked_stripe_waiting;

  uint32_t max_dma_xfer_queue_depth;
  uint32_t percent_waiting_for_dma;
  uint32_t total_structure_length;
  uint32_t max_unit_counts;
  uint32_t offset_to_volume_data;
  uint32_t offset_to_physical_data;
  uint32_t fixed_fields_length;
  uint32_t free_write_cache_sectors;
  uint32_t dirty_queue_length;
  uint32_t struct_sizes;
  pms_volume_record volumes[unit_count];
  pms_drive_record drives[MAX_BMIC_DRIVES];
};
static_assert(offsetof(pms_record, fixed_fields_length) == 88);
static_assert(offsetof(pms_record, volumes) == 104);
static_assert(offsetof(pms_record, drives) == 20584);
static_assert(sizeof(pms_record) == 22248);
FIELD_TABLE(pms_record, FIELD(sample_interval), FIELD(structure_version), FIELD(volume_mask),
            FIELD(percent_busy), FIELD(command_count), FIELD(command_latency),
            FIELD(percent_active), FIELD(logical_request_count), FIELD(max_outstanding_comm_lists),
            FIELD(free_physical_reqs), FIELD(free_logical_reqs), FIELD(free_total_xbuf_sectors),
            FIELD(free_largest_xbuf_sectors), FIELD(free_total_heap_space), FIELD(locked_stripes),
            FIELD(locked_stripe_waiting), FIELD(max_dma_xfer_queue_depth),
            FIELD(percent_waiting_for_dma), FIELD(total_structure_length), FIELD(max_unit_counts),
            FIELD(offset_to_volume_data), FIELD(offset_to_physical_data),
            FIELD(fixed_fields_length), FIELD(free_write_cache_sectors), FIELD(dirty_queue_length),
            FIELD(struct_sizes), FIELD(volumes), FIELD(drives));

// Sums that need more than the record's 32 bits. Their fields in the record stay 0 until somebody
// reads them.
struct pms_sums {
  struct unit_latency {
    uint64_t read;
    uint64_t write;
  };

  uint64_t sample_count;
  uint64_t command_latency;
  uint64_t busy_time;
  uint64_t dma_wait;
  unit_latency units[unit_count];
  uint64_t drives[MAX_BMIC_DRIVES];
};
struct pms_counts {
  pms_record record;
  pms_sums sums;
};
