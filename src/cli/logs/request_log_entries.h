// What the request logs keep, for the hooks and the displays.
#pragma once

#include "src/cli/logs/log_ring.h"
#include "src/cli/logs/request_log.h"

struct lreq_log_entry {
  uint8_t unit;
  uint8_t command;
  uint8_t status;
  uint8_t code_path_debug;
  uint16_t outstanding;  // logical requests
  uint32_t submit_time;  // these two are OS_timestamps
  uint32_t completion_time;
  uint32_t block_count;
  uint32_t host_count;
  uint32_t request_type;
  uint32_t watched;
  uint64_t block;

  uint32_t latency() const { return completion_time - submit_time; }
};
static_assert(sizeof(lreq_log_entry) == 40);

struct preq_log_entry {
  uint32_t drive;
  uint8_t opcode;
  uint8_t driver_status;
  uint32_t outstanding;  // requests that the drive has
  uint32_t queued;       // those in its queue
  uint32_t submit_time;
  uint32_t completion_time;
  uint32_t block_count;
  uint64_t block;
  uint32_t request_type;
  uint64_t tweak_block;
  uint32_t encryption_flags;
  uint32_t key_index;

  uint32_t latency() const { return completion_time - submit_time; }
};
static_assert(sizeof(preq_log_entry) == 64);

struct dma_log_entry {
  uint8_t bytes[128];
};

struct lreq_log_options {
  log_limits limits;
  watched_word watch;
};
struct no_options {};

extern log_ring<lreq_log_entry, lreq_log_options> lreq_log;
extern log_ring<preq_log_entry, log_limits> preq_log;
extern log_ring<dma_log_entry, no_options> dma_log;
