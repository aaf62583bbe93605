// Answers for what isn't built yet.
#include "src/core/bypass/bypass.h"
#include "src/core/direct_path.h"
#include "src/tasks/intake/submit.h"

uint8_t sw_bypass_enabled = 1;
void print_bypass_counts(bool) {}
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
