// Answers for what isn't built yet.
#include "src/bmic/controller_features.h"
#include "src/bmic/device_rescan.h"
#include "src/bmic/fault_injection.h"

uint32_t ctlr_feature_flags;

fault_injection_timer fault_timer;
fault_injection_parameters fault_parameters;
void inject_fault() {}
uint8_t corrupt_background_media;
void inject_background_media_corruption() {}

void perform_device_rescan(uint32_t) {}
controller_options ctlr_feature_record;
