// Answers for what isn't built yet.
#include "src/core/direct_path.h"
#include "src/core/drive_queue.h"
#include "src/core/port_reset.h"
#include "src/core/scatter_gather.h"

drive_queue_struct drive_queues[MAX_BMIC_DRIVES];
spin_lock drive_queue_lock;

void aio_reevaluate_paths() {}
void port_reset_complete(uint32_t) {}
void io_freeze_timer_tick(uint32_t) {}

uint32_t copy_sg_data(lreq_struct&, void*, uint32_t, uint32_t, uint32_t, dma_xfer_status*) {
  return 1;
}
