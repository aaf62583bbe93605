// Answers for what isn't built yet.
#include "src/core/direct_path.h"
#include "src/core/drive_queue.h"
#include "src/core/port_reset.h"
#include "src/core/scatter_gather.h"
#include "src/core/spin_down.h"
#include "src/core/stripe_lock.h"

drive_queue_struct drive_queues[MAX_BMIC_DRIVES];
spin_lock drive_queue_lock;
uint32_t priority_lpr_lock_wait;
uint32_t priority_lpr_ca_retry;

void aio_reevaluate_paths() {}
uint8_t monitor_aio_qdepth;
uint32_t aio_qdepth_monitor_interval = 30;
bool aio_adjust_drive_qdepth(uint32_t) { return false; }
uint8_t host_bit_bucket_write_seen;
void port_reset_complete(uint32_t) {}
void io_freeze_timer_tick(uint32_t) {}

uint32_t locked_stripes;
uint32_t locked_stripe_waiting;
uint32_t stripe_lock_fairness_c1;
uint32_t stripe_lock_fairness_c2;
uint32_t stripe_lock_structures;
void stripe_lock_init() {}
lreq_struct* reset_logical_request;
void spin_drive_up(uint32_t) {}
void spin_down_internal_drives_for_host() {}
