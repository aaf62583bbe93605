// Answers for what isn't built yet.
#include "src/task_management/task_management.h"
#include "src/tasks/runtime/services_task.h"

// Nothing is ever outstanding, so the service has nothing left to do.
void tmf_service_tick(uint32_t, service_state& state, uint32_t) { service_stop(state); }
void tmf_cli_register() {}
void send_initiator_target_reset(uint32_t) {}
void tmf_device_complete(uint32_t, uint32_t, uint32_t) {}
void tmf_remove_device_records(uint32_t) {}
