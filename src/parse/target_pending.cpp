// Answers for what isn't built yet.
#include "src/parse/error_task.h"
#include "src/tasks/runtime/task_table.h"

event_group error_events;
lreq_struct* error_task_lreq;
uint32_t recover_requests_total;

void error_task(uintptr_t) {
  uint32_t seen;
  while (!task_should_exit()) {
    OS_event_flags_get(&error_events, event_error, event_wait_main, &seen, no_time_limit);
  }
}

#include "src/bkgnd/media_errors.h"
#include "src/parse/recovery/bad_blocks.h"
#include "src/parse/recovery/drive_errors.h"
#include "src/parse/recovery/error_resolution.h"
#include "src/parse/recovery/media_repair.h"
#include "src/parse/recovery/recovery_resources.h"
#include "src/scsi_targets/controller/pass_through.h"
#include "src/scsi_targets/controller/physical_luns.h"
#include "src/scsi_targets/controller/sequential_devices.h"

recovery_resources recovery;
preq_struct& recovery_take_own_request() { return *recovery.own; }
void recover_queue_physical(preq_struct&) {}
bool process_errors(preq_struct&, const logical_cfg*, preq_struct&) { return true; }
void count_drive_error(preq_struct&) {}
void record_drive_error(const preq_struct&) {}
void open_drive_error_logs() {}
void drive_predictive_failure_sense(uint32_t, uint8_t) {}
uint32_t drive_block_size(uint32_t) { return 512; }
uint8_t drive_read_block(uint32_t, uint64_t, block_read) { return 4; }
uint8_t drive_write_block(uint32_t, uint64_t) { return 4; }
uint8_t mark_bad_permanently(uint32_t, uint64_t, uint32_t, uint32_t, lreq_struct&) { return 4; }
bool is_block_in_write_sequence(uint32_t, uint64_t, const preq_struct*, uint64_t&) { return false; }
repair_result pblock_regen(uint8_t, uint32_t, logical_cfg&, uint64_t, uint64_t, uint32_t) {
  return repair_result::failed;
}

void media_error_list_init() {}
void log_media_error(const preq_struct&) {}
void media_error_log_add(uint32_t, uint64_t, uint8_t) {}
bool media_error_fail_listed_read(preq_struct&) { return false; }
void media_error_mark_fixed(uint32_t, uint64_t, uint32_t) {}
void media_error_mark_unfixable(uint32_t, uint64_t) {}
void media_error_clear_drive(uint32_t) {}
void media_error_repair() {}

uint32_t ciss_rpl_verbosity;
bool rpl_device_reported(uint32_t) { return false; }
lun_address_mode rpl_lun_address_mode(uint32_t) { return lun_mode_masked; }
void print_physical_lun_address(uint32_t, uint32_t) {}
void csmi_ssp_status_block(lreq_struct&, uint8_t, const uint8_t*, uint32_t) {}
bool drive_is_tape(uint32_t) { return false; }
bool drive_is_optical(uint32_t) { return false; }
uint32_t passthru_init_sequential_device(uint32_t, lreq_struct*, void*) { return 0; }
