// Answers for what isn't built yet.
#include "src/core/bypass/bypass.h"
#include "src/core/device_port.h"
#include "src/core/direct_path.h"
#include "src/core/drive_queue.h"
#include "src/core/internal/ata_passthru.h"
#include "src/core/issue.h"
#include "src/core/port_reset.h"
#include "src/core/queue_depth.h"
#include "src/core/scatter_gather.h"
#include "src/core/schedule.h"
#include "src/core/spin_down.h"
#include "src/core/stripe_lock.h"
#include "src/tasks/completion/physical_completion.h"

drive_queue_struct drive_queues[MAX_BMIC_DRIVES];
spin_lock drive_queue_lock;
uint32_t priority_lpr_lock_wait, priority_lpr_ca_retry;
void queue_drive_request(preq_struct&, queue_as) {}
void enqueue_drive_request(preq_struct&, queue_as) {}
preq_struct* dequeue_drive_request(uint32_t) { return nullptr; }
uint32_t issue_next_drive_request(uint32_t) { return issue_nothing_queued; }
void issue_queued_drive_requests(uint32_t) {}
void restart_drive_queue(uint32_t) {}
void fail_outstanding_drive_requests(uint32_t) {}
void drive_latency_unwatch(preq_struct&) {}
void update_elevator_settings(uint32_t) {}
void update_drive_queue_depth(uint32_t) {}
void update_all_drive_queue_depths() {}
preq_reject submit_drive_request(preq_struct&) { return reject_halted; }
bool rebuild_window_holds(uint32_t) { return false; }
preq_struct* find_outstanding_drive_request(uint32_t) { return nullptr; }
uint8_t write_verify_enabled;
void undo_write_verify(preq_struct&) {}
void schedule_physical_requests(preq_struct*) {}
void queue_all_requests(preq_struct*) {}
void boost_low_priority_range(const lreq_struct&) {}
const board_connector* get_device_connector(uint32_t, uint32_t, bool) { return nullptr; }
uint8_t get_device_port(uint32_t, uint32_t) { return no_port; }
void get_device_ports(uint32_t, uint8_t (&)[device_path_count], uint8_t*) {}
uint8_t host_bit_bucket_write_seen;
void build_sg(preq_struct&, uint32_t, uint32_t, uint32_t) {}
uint32_t platform_sg_list_size(uint32_t) { return 0; }
void freeze_port(uint32_t) {}
void unfreeze_port(uint32_t) {}
void port_reset_complete(uint32_t) {}
void restart_port_queues(uint32_t) {}
void update_port_freeze_state() {}
bool device_port_frozen(uint32_t) { return false; }
void io_freeze_timer_tick(uint32_t) {}
lreq_struct* reset_logical_request;
uint32_t locked_stripes, locked_stripe_waiting, stripe_lock_fairness_c1, stripe_lock_fairness_c2;
uint32_t stripe_lock_structures;
void stripe_lock_init() {}
bool lock_stripe_for_request(preq_struct&) { return true; }
void lock_stripe_and_schedule(preq_struct&) {}
const stripe_lock_entry* try_lock_stripe_for_request(preq_struct&, uint16_t&) { return nullptr; }
const stripe_lock_entry* try_lock_stripe_range(uint64_t, uint32_t, uint32_t, lreq_struct&,
                                               uint16_t&) {
  return nullptr;
}
uint16_t lock_stripe_range_wait(uint64_t, uint32_t, uint32_t, lreq_struct&) { return 0; }
void unlock_stripe(uint32_t, uint16_t) {}
uint32_t spin_drive(uint32_t, spin_direction, void*, uint32_t) { return 0; }
uint32_t spin_down_drive(uint32_t, lreq_struct*) { return 0; }
uint32_t ChkExpndrNotifyEnableSpinupFailure(uint32_t, lreq_struct*, void*, uint32_t, bool&) {
  return 0;
}
void SpinDownInternalDrives() {}
void spin_down_internal_drives_for_host() {}
uint32_t run_internal_command(internal_command_desc) { return FATAL_ERROR; }
uint32_t internal_command(internal_command_desc&) { return FATAL_ERROR; }
uint32_t __internal_command(internal_command_desc&) { return FATAL_ERROR; }
uint32_t internal_test_unit_ready(uint32_t, lreq_struct*) { return FATAL_ERROR; }
uint32_t test_unit_ready_after_reset(uint32_t, lreq_struct*) { return FATAL_ERROR; }
uint32_t test_unit_ready_with_retries(uint32_t, lreq_struct*, bool) { return FATAL_ERROR; }
uint32_t internal_request_sense(uint32_t, lreq_struct*) { return FATAL_ERROR; }
uint32_t internal_command_with_sense(uint32_t, lreq_struct*, uint8_t, uint8_t, void*, void*,
                                     uint32_t, internal_sense_result*) {
  return FATAL_ERROR;
}
uint32_t internal_raw_cdb_command(uint32_t, const uint8_t (&)[10], void*, uint32_t) {
  return FATAL_ERROR;
}
uint32_t _internal_ata_passthru_pio_in(internal_command_desc&, lreq_struct&, preq_struct&, void*,
                                       uint32_t, uint32_t, ata_retries) {
  return FATAL_ERROR;
}
uint32_t internal_ata_passthru_with_taskfile(internal_command_desc&, lreq_struct&, void*, uint32_t,
                                             ata_retries) {
  return FATAL_ERROR;
}
void fill_smart_read_data_taskfile(internal_command_desc&) {}
void fill_smart_read_thresholds_taskfile(internal_command_desc&) {}
void fill_read_log_b6_taskfile(internal_command_desc&) {}
bool retry_physical_request(preq_struct&) { return false; }
void physical_request_complete(preq_struct&) {}
void physical_post_process(preq_struct&) {}
void queue_physical_completion(preq_struct&) {}
bool dma_sequence_complete(preq_struct&) { return true; }
uint32_t decrement_physicals_outstanding(lreq_struct&) { return 0; }
void finish_physical_and_logical(preq_struct&, lreq_struct&) {}
void fold_physical_status(const preq_struct&) {}

void complete_bypass_request(preq_struct&) {}
uint8_t aio_unit_enabled[64];
bool aio_unit_configured(uint32_t) { return false; }
void aio_reevaluate_paths() {}
void aio_reevaluate_unit(uint32_t) {}
void aio_disable_all_paths() {}
void aio_allow_units(uint32_t, bool) {}
void aio_allow_unit(uint32_t, bool) {}
void aio_quiesce_unit(uint32_t) {}
void aio_update_hba_drives() {}
void aio_disable_hba_drives() {}
void aio_revoke_ineligible_drives() {}
bool aio_drive_path_allowed(uint32_t) { return false; }
void aio_mark_handles_changed(uint32_t) {}
void aio_notify_host(aio_change) {}
uint8_t monitor_aio_qdepth;
uint32_t aio_qdepth_monitor_interval = 30;
bool aio_adjust_drive_qdepth(uint32_t) { return false; }
uint32_t fwdebug_set_aio(lreq_struct&) { return 4; }
