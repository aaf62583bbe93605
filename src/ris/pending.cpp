// Answers for what isn't built yet.
#include "src/event/event_log.h"
#include "src/ris/logical_cfg.h"
#include "src/ris/ris.h"
#include "src/ris/spare_activation.h"

ris_image* global_ris;
uint8_t ris_save_pending;
uint8_t ris_save_in_progress;
uint32_t ris_last_save_time;
void save_ris() { ris_save_pending = 0; }
void ris_restart() {}
void run_spare_activation() {}
unit_pending unit_pending_flags[unit_count];
logical_cfg& ris_unit(uint32_t) {
  static constinit logical_cfg unit = [] {
    logical_cfg unused = {};
    unused.volume_state = volume_UNUSED;
    return unused;
  }();
  return unit;
}
logical_cfg& ris_previous_unit(uint32_t unit) { return ris_unit(unit); }
uint8_t ris_effective_volume_state(const logical_cfg& unit) { return unit.volume_state; }
uint8_t ris_rebuild_priority() { return 0; }
uint8_t ris_expand_priority() { return 0; }
uint32_t ris_surface_time_delay() { return 0; }
uint32_t ris_performance_time_delay() { return 0; }
uint32_t ris_updates_since_set_config() { return 0; }
event_log_section* ris_event_log() {
  static event_log_section log;
  return global_ris ? &log : nullptr;
}
bool ris_drive_is_member(uint32_t, uint32_t) { return false; }
bool ris_drive_is_old_member(uint32_t, uint32_t) { return false; }
bool ris_drive_is_spare(uint32_t, uint32_t) { return false; }
void ris_update_redundant_paths(uint32_t) {}
void predictive_fail_device(uint32_t) {}
void ris_cli_init() {}
