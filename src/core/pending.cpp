// Answers for what isn't built yet.
#include "src/core/drive_queue.h"
#include "src/core/port_reset.h"

drive_queue_struct drive_queues[MAX_BMIC_DRIVES];
spin_lock drive_queue_lock;

void port_reset_complete(uint32_t) {}
void io_freeze_timer_tick(uint32_t) {}
