// Answers for what isn't built yet.
#include "src/drive/common/drive_params.h"

static drive_params_entry drive_table[MAX_BMIC_DRIVES];
drive_params_entry* drive_params = drive_table;

void drive_init() {}
void mp_init_counter_layout() {}
void mp_increment_counter(uint32_t, uint32_t) {}
bool drive_is_hba_exposed(uint32_t) { return false; }
