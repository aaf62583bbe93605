#include "src/cli/logs/request_log.h"

#include "src/base/management_codes.h"
#include "src/cli/logs/request_log_entries.h"
#include "src/cli/print/debug_print.h"
#include "src/core/queues/drive_queue.h"
#include "src/core/queues/schedule.h"
#include "src/core/read_write_cdb.h"
#include "src/resource/lreq.h"
#include "src/resource/preq.h"
#include "src/tasks/intake/intake.h"
#include "src/tasks/io_path.h"
#include "src/tasks/runtime/lockup.h"

constinit log_ring<lreq_log_entry, lreq_log_options> lreq_log;
constinit log_ring<preq_log_entry, log_limits> preq_log;
constinit log_ring<dma_log_entry, no_options> dma_log;

namespace {

void stop_both_logs() {
  IoPathVars.lrequest_log_enabled = 0;
  IoPathVars.prequest_log_enabled = 0;
}

bool has_scsi_command(const lreq_struct& request) {
  return request.request_type & (req_unit | req_controller_lun) &&
         !reads_or_writes(request.command);
}

uint32_t submit_time_of(const lreq_struct& request, uint32_t completion_time) {
  if (request.request_type & req_host) {
    const host_object& host = request.host_object;
    return host.pms_running ? host.pms_time_stamp : completion_time;
  }
  return request.lreq_log_enabled ? request.start_time : completion_time;
}

void fill_entry(lreq_log_entry& entry, const lreq_struct& request, uint32_t now,
                const watched_word& watch) {
  const bool counts_lines = request.request_type & req_cache && !request.cache_fill_req;
  entry = {.unit = request.unit,
           .command = has_scsi_command(request) ? request.CmdCdb[0] : request.command,
           .status = request.status,
           .code_path_debug = request.code_path_debug,
           .outstanding = static_cast<uint16_t>(outstanding_logical_io()),
           .submit_time = submit_time_of(request, now),
           .completion_time = now,
           .block_count = request.block_count,
           .host_count = counts_lines ? request.org_host_count : request.block_count,
           .request_type = request.request_type,
           .watched = watch.address ? *watch.address : 0,
           .block = request.block};
}

void print_size(uint32_t entries, uint32_t entry_size, const char* requests) {
  debug_printf(0, "   Logging next %u %s requests (%u bytes LPRAM needed).\n", entries, requests,
               entries * entry_size);
}

void enable_statistics() {
  if (IoPathVars.pms_running) return;
  IoPathVars.pms_running = 1;
  debug_printf(0, "   Automatically enabling PMS.\n");
}

void announce_end(bool wraps, const log_limits& limits) {
  constexpr uint32_t second = timestamps_per_second;
  if (!wraps) {
    debug_printf(0, "   Logging will STOP when log is full (wrap disabled).\n");
  } else if (limits.max_latency) {
    debug_printf(0, "   Log will WRAP until a request completes with latency > %u.%05u seconds.\n",
                 limits.max_latency / second, limits.max_latency % second);
    if (limits.locks_up) {
      debug_printf(0, "   *** Firmware will lock up when max latency reached!\n");
    }
  } else if (limits.stops_at_fatal) {
    debug_printf(0,
                 "   Log will WRAP (circular log) until a host-fatal error to a LUN is "
                 "encountered.\n");
  } else {
    debug_printf(0, "   Log will WRAP (circular log) until manually stopped.\n");
  }
}

int32_t no_memory() {
  debug_printf(0, "  MEMORY ALLOCATION FAILED\n");
  return -1;
}

void announce_use(const char* command, const char* kind) {
  debug_printf(0, "   Use 'show %s' to view %s log contents.\n", command, kind);
  debug_printf(0, "   Log will remain allocated until erased via 'log %s 0'\n", command);
}

}  // namespace

void request_logs_init() {
  lreq_log.initialise();
  preq_log.initialise();
  dma_log.initialise();
}

uint32_t capped_log_size(uint32_t entries) {
  if (entries <= most_log_entries) return entries;
  debug_printf(0, "log size %u is too large.  Defaulting to max %u\n", entries, most_log_entries);
  return most_log_entries;
}

void log_lreq(const lreq_struct& request) {
  const uint32_t now = OS_timestamp();
  log_limits limits;
  if (!lreq_log.add([&](lreq_log_entry& entry, const lreq_log_options& options) {
        fill_entry(entry, request, now, options.watch);
        limits = options.limits;
      })) {
    return;
  }
  const uint32_t type = request.request_type;
  if (limits.max_latency && type & req_host &&
      now - submit_time_of(request, now) > limits.max_latency) {
    stop_both_logs();
    debug_printf(0, "Logging stopped (max lreq latency exceeded)\n");
    if (limits.locks_up) lock_up(LOCKUP_CLI_FORCED_LOCKUP, {"log_lreq", "cli_log", 1309});
  }
  if (limits.stops_at_fatal && request.status == logical_fatal && type & req_unit &&
      type & (req_host | req_coalesced)) {
    stop_both_logs();
    debug_printf(0, "Logging stopped (fatal host request=%p)\n", &request);
  }
}

void log_preq(const preq_struct& request, uint32_t completion_time) {
  const drive_queue_struct& queue = drive_queues[request.actual_drive];
  log_limits limits;
  if (!preq_log.add([&](preq_log_entry& entry, const log_limits& options) {
        entry = {.drive = request.actual_drive,
                 .opcode = request.scsi_cdb[0],
                 .driver_status = request.driver_status,
                 .outstanding = queue.outstanding,
                 .queued = queue.queued,
                 .submit_time = request.start_time,
                 .completion_time = completion_time,
                 .block_count = cdb_blocks(request),
                 .block = cdb_lba(request),
                 .request_type = request_type_of(request),
                 .tweak_block = request.transfer.tweak_lba,
                 .encryption_flags = request.transfer.encryption_flags,
                 .key_index = request.transfer.key_index};
        limits = options;
      })) {
    return;
  }
  if (limits.max_latency == 0 || completion_time - request.start_time <= limits.max_latency) return;
  stop_both_logs();
  debug_printf(0, "Logging stopped (max preq latency exceeded)\n");
  if (limits.locks_up) lock_up(LOCKUP_CLI_FORCED_LOCKUP, {"log_preq", "cli_log", 1384});
}

int32_t cli_log_lreq_start(uint32_t entries, bool wraps, const log_limits& limits,
                           const watched_word& watch) {
  free_lreq_log();
  entries = capped_log_size(entries);
  if (entries == 0) {
    debug_printf(0, "   Zero log size specified.\n");
    return 0;
  }
  print_size(entries, sizeof(lreq_log_entry), "host");
  enable_statistics();
  announce_end(wraps, limits);
  if (!lreq_log.start(entries, wraps, {limits, watch})) return no_memory();
  IoPathVars.lrequest_log_enabled = 1;
  announce_use("lreq", "logical request");
  return 0;
}

int32_t cli_log_preq_start(uint32_t entries, bool wraps, const log_limits& limits) {
  free_preq_log();
  entries = capped_log_size(entries);
  if (entries == 0) {
    debug_printf(0, "   Zero log size specified.\n");
    return 0;
  }
  print_size(entries, sizeof(preq_log_entry), "physical disk");
  enable_statistics();
  announce_end(wraps, limits);
  if (!preq_log.start(entries, wraps, limits)) return no_memory();
  IoPathVars.prequest_log_enabled = 1;
  announce_use("preq", "physical request");
  return 0;
}

int32_t cli_log_dma_start(uint32_t entries, bool wraps) {
  free_dma_log();
  entries = capped_log_size(entries);
  if (entries == 0) {
    debug_printf(0, "   Zero log size specified.\n");
    return 0;
  }
  print_size(entries, sizeof(dma_log_entry), "DMA");
  enable_statistics();
  announce_end(wraps, {});
  if (!dma_log.start(entries, wraps, {})) return no_memory();
  IoPathVars.dma_log_enabled = 1;
  announce_use("dma", "dma request");
  return 0;
}

namespace {

template <class Log>
void stop(Log& log, interlocked<uint8_t>& enabled, const char* name) {
  if (log.look().size == 0) {
    debug_printf(0, "   %s log wasn't enabled.\n", name);
  } else if (!enabled) {
    debug_printf(0, "   %s logging ALREADY stopped.\n", name);
  } else {
    enabled = 0;
    debug_printf(0, "   %s logging stopped.\n", name);
  }
}

template <class Log>
void free(Log& log, interlocked<uint8_t>& enabled, const char* name) {
  if (log.look().size == 0) return;
  enabled = 0;
  debug_printf(0, "   Deallocating old %s log.\n", name);
  log.free();
}

}  // namespace

void stop_lreq_log() { stop(lreq_log, IoPathVars.lrequest_log_enabled, "Lreq"); }
void stop_preq_log() { stop(preq_log, IoPathVars.prequest_log_enabled, "Preq"); }
void stop_dma_log() { stop(dma_log, IoPathVars.dma_log_enabled, "DMA"); }
void free_lreq_log() { free(lreq_log, IoPathVars.lrequest_log_enabled, "logical request"); }
void free_preq_log() { free(preq_log, IoPathVars.prequest_log_enabled, "physical request"); }
void free_dma_log() { free(dma_log, IoPathVars.dma_log_enabled, "dma"); }

void describe_request_logs(io_logging_params& state) {
  const auto describe = [&](const auto& log, uint32_t on, uint32_t wraps) {
    if (log.size) state.flags |= log.wraps ? on | wraps : on;
    return log.size;
  };
  state.lreq_num_entries = describe(lreq_log.look(), io_log_lreq, io_log_lreq_wrap);
  state.preq_num_entries = describe(preq_log.look(), io_log_preq, io_log_preq_wrap);
  state.dma_num_entries = describe(dma_log.look(), io_log_dma, io_log_dma_wrap);
}
