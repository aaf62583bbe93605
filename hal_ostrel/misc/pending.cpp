// Answers for what isn't built yet.
#include "hal_ostrel/misc/dma.h"
#include "src/resource/xrram.h"

uint32_t HAL_API_DMA_SimpleMove(uint32_t, uint64_t, uint64_t, uint32_t, dma_xfer_status* status) {
  status->status |= dma_fatal_error;
  return 0;
}

uint32_t XOR_Init(uint8_t again) {
  if (!again) XRRAM_Init();
  return 0;
}
