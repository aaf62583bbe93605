// Answers for what isn't built yet.
#include "src/hw/oob_msg/kivo_channel.h"

void kivo_channel_setup() {}
void kivo_channel_poll() {}
ciss_cmd* kivo_cmd_parent;
uint8_t periodic_sampling_command_ready_for_parse;
uint32_t kivo_command_complete(lreq_struct*, void*, uint8_t) { return 1; }
void kivo_return_ownership(host_object&) {}
void kivo_polling_setting(uint16_t) {}
hal_mem_region kivo_shared_memory;
void kivo_polling_pause() {}
void kivo_polling_enable() {}
