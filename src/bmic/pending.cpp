// Answers for what isn't built yet.
#include "src/bmic/cdb_display.h"
#include "src/bmic/controller_features.h"
#include "src/bmic/fault_injection.h"
#include "src/bmic/performance_statistics.h"
#include "src/cli/field_printer.h"

const char* bmic_cdb_field_show(const void* cdb, uint32_t size, uint32_t depth) {
  cli_print_field_label(0, "CmdCdb", 1, depth);
  cli_print_number(cdb, size, false, false, nullptr, false);
  return nullptr;
}

uint32_t ctlr_feature_flags;

fault_injection_timer fault_timer;
void inject_fault() {}
void pms_periodic_update() {}
void pms_command_taken(uint32_t) {}
void pms_command_done(const host_object&) {}
void pms_host_idle() {}
void pms_unit_request(const lreq_struct&, const logical_cfg&) {}
void pms_account_request(const lreq_struct&) {}
void pms_dma_waited(uint32_t) {}
