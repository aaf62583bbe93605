// The logs of completed requests: logical ones, and physical ones, which are commands to drives.
#pragma once

#include <cstdint>

#include "src/cli/logs/io_logging.h"

struct lreq_struct;
struct preq_struct;

// Called while lrequest_log_enabled of IoPathVars is set.
void log_lreq(const lreq_struct& request);
// The same for prequest_log_enabled; the time is an OS_timestamp.
void log_preq(const preq_struct& request, uint32_t completion_time);

// When a log stops by itself, and the other one with it.
struct log_limits {
  uint32_t max_latency = 0;     // stops at a slower request; in units of OS_timestamp, 0: never
  bool locks_up = false;        // at such a request the whole stack locks up
  bool stops_at_fatal = false;  // stops when a host's command to a unit fails
};
// A word in memory that each entry of the logical log keeps a copy of.
struct watched_word {
  const volatile uint32_t* address = nullptr;
  char name[19] = {};
};

// Each begins a new log in place of its old one; 0 entries only end that. Also starts the
// performance statistics, which give host commands their time stamps. Returns 0, or -1 when there
// is no memory for the log.
int32_t cli_log_lreq_start(uint32_t entries, bool wraps, const log_limits& limits = {},
                           const watched_word& watch = {});
int32_t cli_log_preq_start(uint32_t entries, bool wraps, const log_limits& limits = {});
// The log of DMA operations stays empty: nothing adds entries to it.
int32_t cli_log_dma_start(uint32_t entries, bool wraps);

void request_logs_init();
void stop_lreq_log();
void stop_preq_log();
void stop_dma_log();
void free_lreq_log();
void free_preq_log();
void free_dma_log();
// The request logs' part of the state that the host and "log boot_logging show" see.
void describe_request_logs(io_logging_params& state);

// The largest size that a log may have, after a message, if `entries` is more than that.
uint32_t capped_log_size(uint32_t entries);

void cli_show_lreq(uint32_t argc, char** argv);
void cli_show_preq(uint32_t argc, char** argv);
void cli_show_dma(uint32_t argc, char** argv);
