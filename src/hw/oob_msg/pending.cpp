// Answers for what isn't built yet.
#include "src/hw/oob_msg/health_log.h"
#include "src/hw/oob_msg/kivo_channel.h"
#include "src/resource/lreq.h"

void kivo_channel_setup() {}
void kivo_channel_poll() {}
ciss_cmd* kivo_cmd_parent;
uint8_t periodic_sampling_command_ready_for_parse;
callback_result kivo_command_complete(lreq_struct*, void*, uint8_t) {
  return callback_result::free_request;
}
void kivo_return_ownership(host_object&) {}
uint32_t bkgnd_sampling_control;
uint32_t kivo_command_fetch_interval;
void kivo_polling_setting(uint16_t) {}
hal_mem_region kivo_shared_memory;
void kivo_polling_pause() {}
void kivo_polling_enable() {}

void quorm_text_ring_init() {}
void quorm_log_event(uint16_t, uint16_t, uint16_t, const event_data&) {}
void quorm_queue_text(text_event_code, uint8_t, const char*) {}
