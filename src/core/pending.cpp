// Answers for what isn't built yet.
#include "src/core/scatter_gather.h"

uint32_t copy_sg_data(lreq_struct&, void*, uint32_t, uint32_t, uint32_t, dma_xfer_status*) {
  return 1;
}
