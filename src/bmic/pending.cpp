// Answers for what isn't built yet.
#include "src/bmic/controller_features.h"
#include "src/bmic/device_rescan.h"
#include "src/bmic/fault_injection.h"
#include "src/bmic/host_facts.h"
#include "src/bmic/performance_statistics.h"

constinit int13_unit int13_unit_table[9] = {};
uint8_t host_facts_received;
uint32_t ctlr_feature_flags;

fault_injection_timer fault_timer;
fault_injection_parameters fault_parameters;
void inject_fault() {}
uint8_t corrupt_background_media;
void inject_background_media_corruption() {}
void pms_periodic_update() {}
void pms_set_unit_lba_shift() {}
void pms_command_taken(uint32_t) {}
void pms_command_done(const host_object&) {}
void pms_host_idle() {}
void pms_drive_request_done(const preq_struct&, uint32_t) {}
void pms_unit_request(const lreq_struct&, const logical_cfg&) {}
void pms_account_request(const lreq_struct&) {}
void pms_dma_waited(uint32_t) {}

void perform_device_rescan(uint32_t) {}
void pms_drive_read(uint32_t, uint32_t) {}
void pms_drive_write(uint32_t, uint32_t) {}
void pms_drive_load(uint32_t, uint32_t) {}
controller_options ctlr_feature_record;
void pms_cache_hit(uint32_t) {}
void pms_cache_miss(uint32_t) {}
void pms_cache_filled(uint32_t, uint32_t) {}
void pms_write_posted(uint32_t) {}
void pms_flush_read(uint32_t) {}
void pms_flush_write(uint32_t, uint32_t) {}
void pms_clear_cache_stats() {}
void pms_store_cache_stats() {}
