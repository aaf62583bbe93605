#include "hal_ostrel/misc/dma/lfsr.h"

uint32_t HAL_API_DMA_LFSRFill(const lfsr_seeds&, void*, uint32_t) {
  return dma_not_supported("HAL_API_DMA_LFSRFill", 767);
}

uint32_t HAL_API_DMA_LFSRCheck(const lfsr_seeds&, const void*, uint32_t) {
  return dma_not_supported("HAL_API_DMA_LFSRCheck", 782);
}
