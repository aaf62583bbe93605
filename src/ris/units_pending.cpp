// Answers for what isn't built yet.
#include "src/ris/commands/delete_unit.h"
#include "src/ris/commands/unit_status.h"
#include "src/ris/load/load_config.h"
#include "src/ris/load/old_format.h"
#include "src/ris/load/replacement.h"
#include "src/tasks/io_path.h"

// These have static storage and start at zero. The functions below leave them as they are:
// load_config sets no status, and the two clearing functions change nothing.
uint32_t abnormal_volume_state_bitmap;
uint8_t ris_load_status;
uint16_t ris_load_status_ext;
uint8_t ris_load_flags;
uint8_t ris_state_checks_enabled;
uint64_t remerged_unit_map;
void load_config() {}
void enter_abnormal_volume_state(abnormal_reason) {}
void clear_abnormal_volume_state() {}
void clear_ris_load_status() {}
bool valid_drive_type_for_mix(uint32_t, uint8_t) { return true; }
bool valid_replacement_type(uint32_t) { return true; }
// Accepts the drive without writing through the pointer, so a caller that reads the size
// afterwards finds what it stored there itself.
bool valid_replacement_size(uint32_t, uint64_t*) { return true; }
bool valid_replacement_for_hybrid_volume(const logical_cfg&, uint32_t) { return true; }
// Hands back the number it was given, so the caller goes on with the same drive.
uint32_t move_drive_to_missing_position(uint32_t drive, uint8_t) { return drive; }
void update_ris_format(ris_metadata&, uint32_t) {}
bool ris_delete_unit(uint32_t, uint32_t, after_deletion) { return false; }
void ris_clear_unit_entry(uint32_t) {}
bool ris_set_unit_drive_state(uint32_t, uint32_t, uint8_t, uint8_t) { return false; }
bool ris_mark_drive_failed_everywhere(uint32_t) { return false; }
unit_status_codes bmic_sense_unit_status_code(uint32_t, const logical_cfg&) { return {}; }
