// Answers for what isn't built yet.
#include "src/bmic/controller_features.h"
#include "src/bmic/fault_injection.h"
#include "src/bmic/performance_statistics.h"

uint32_t ctlr_feature_flags;

fault_injection_timer fault_timer;
void inject_fault() {}
void pms_periodic_update() {}
