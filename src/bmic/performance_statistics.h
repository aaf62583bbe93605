// Performance statistics of units and drives, kept while pms_running of IoPathVars is set.
#pragma once

#include <cstdint>

#include "src/parse/command_handler.h"

struct host_object;
struct logical_cfg;
struct preq_struct;

void pms_init();
// Once a second, with the stack lock held.
void pms_periodic_update();
// After units were made or deleted.
void pms_set_unit_lba_shift();

// The hooks may run on any thread, with or without the stack lock. They are cold so that they cost
// the road of a command nothing while the statistics are off.

// Fed by the host path, only while the statistics are kept and only with commands that were stamped
// at intake. `held` counts the host commands held, the new one included.
[[gnu::cold, gnu::noinline]] void pms_command_taken(uint32_t held);
[[gnu::cold]] void pms_command_done(const host_object& object);
[[gnu::cold]] void pms_host_idle();  // adds the busy time up to now, also while the host is busy
[[gnu::cold]] void pms_unit_request(const lreq_struct& request, const logical_cfg& unit);
[[gnu::cold]] void pms_account_request(const lreq_struct& request);
[[gnu::cold]] void pms_dma_waited(uint32_t time);  // in units of OS_timestamp
// Fed by the cache, while the statistics are kept.
[[gnu::cold]] void pms_cache_hit(uint32_t unit);
[[gnu::cold]] void pms_cache_miss(uint32_t unit);
[[gnu::cold]] void pms_cache_filled(uint32_t unit, uint32_t blocks);
[[gnu::cold]] void pms_write_posted(uint32_t unit);
[[gnu::cold]] void pms_flush_read(uint32_t unit);
[[gnu::cold]] void pms_flush_write(uint32_t unit, uint32_t blocks);
// Fed at the submit of physical requests, while the statistics are kept.
[[gnu::cold]] void pms_drive_read(uint32_t drive);
[[gnu::cold]] void pms_drive_write(uint32_t drive);
[[gnu::cold]] void pms_drive_load(uint32_t drive, uint32_t requests);  // queued and outstanding
// A stamped request is back from its drive and counted off: latency, and gaps between completions.
[[gnu::cold]] void pms_drive_request_done(const preq_struct& request, uint32_t now);

// The error counts of the cache's NVRAM: zeroed, and copied into the image.
void pms_clear_cache_stats();
void pms_store_cache_stats();

handler_result bmic_pms_start(lreq_struct& request);
handler_result bmic_pms_read(lreq_struct& request);
handler_result bmic_pms_stop(lreq_struct& request);
// "show pms", and how the debug line shows a reply to PMS_READ.
void pms_show(uint32_t argc, char** argv);
void pms_record_show_entry(const lreq_struct& request, const void* data, uint32_t size);
