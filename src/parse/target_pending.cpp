#include "src/scsi_targets/controller/pass_through.h"
#include "src/scsi_targets/controller/physical_luns.h"
#include "src/scsi_targets/controller/sequential_devices.h"
uint32_t ciss_rpl_verbosity;
bool rpl_device_reported(uint32_t) { return false; }
lun_address_mode rpl_lun_address_mode(uint32_t) { return lun_mode_masked; }
void print_physical_lun_address(uint32_t, uint32_t) {}
void csmi_ssp_status_block(lreq_struct&, uint8_t, const uint8_t*, uint32_t) {}
bool drive_is_tape(uint32_t) { return false; }
bool drive_is_optical(uint32_t) { return false; }
uint32_t passthru_init_sequential_device(uint32_t, lreq_struct*, void*) { return 0; }
