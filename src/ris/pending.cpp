// Answers for what isn't built yet.
#include "src/ris/logical_cfg.h"
#include "src/ris/ris.h"

ris_image* global_ris;
uint8_t ris_save_pending;
void ris_restart() {}
void run_spare_activation() {}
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
uint32_t ris_updates_since_set_config() { return 0; }
void ris_cli_init() {}
