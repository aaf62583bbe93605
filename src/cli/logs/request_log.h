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

// When a log stops by itself.
struct log_limits {
  uint32_t max_latency = 0;  // in units of OS_timestamp; 0: none
  bool locks_up = false;     // then
  bool stops_at_fatal = false;
};
// A word in memory that each entry of the logical log keeps a copy of.
struct watched_word {
  const volatile uint32_t* address = nullptr;
  char name[19] = {};
};

// They replace a log that exists; 0 entries only end it. 0, or -1 without memory.
int32_t cli_log_lreq_start(uint32_t entries, bool wraps, const log_limits& limits = {},
                           const watched_word& watch = {});
int32_t cli_log_preq_start(uint32_t entries, bool wraps, const log_limits& limits = {});
// Nothing adds entries to this one.
int32_t cli_log_dma_start(uint32_t entries, bool wraps);

void request_logs_init();
void stop_lreq_log();
void stop_preq_log();
void stop_dma_log();
void free_lreq_log();
void free_preq_log();
void free_dma_log();
// Their part of the state that the host and "log boot_logging show" see.
void describe_request_logs(io_logging_params& state);

// Says so when a log is larger than the largest, which it returns then.
uint32_t capped_log_size(uint32_t entries);

void cli_show_lreq(uint32_t argc, char** argv);
void cli_show_preq(uint32_t argc, char** argv);
void cli_show_dma(uint32_t argc, char** argv);
