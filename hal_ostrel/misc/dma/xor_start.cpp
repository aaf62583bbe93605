// Start and test of the DMA and XOR engine.
#include "hal_ostrel/misc/dma/bulk_memory.h"
#include "hal_ostrel/misc/dma/dma.h"
#include "project_ostrel/locks.h"
#include "src/cache/cache_regions.h"
#include "src/cache/data_preservation.h"
#include "src/cli/diagnostics/data_retention.h"
#include "src/cli/print/debug_print.h"
#include "src/resource/memory.h"
#include "src/resource/xrram.h"

namespace {

constexpr uint32_t test_words = 0x40000;

class test_buffer {
 public:
  explicit test_buffer(uint32_t value)
      : words_(static_cast<uint32_t*>(
            mem_alloc_aligned(LPRAM, true, test_words * sizeof(uint32_t), 32))) {
    for (uint32_t i = 0; i < test_words; i++) words_[i] = value;
  }
  ~test_buffer() { __mem_free(LPRAM, reinterpret_cast<void**>(words_)[-1]); }
  test_buffer(const test_buffer&) = delete;
  test_buffer& operator=(const test_buffer&) = delete;

  uint32_t* words() const { return words_; }

 private:
  uint32_t* words_;
};

// 0 when it passed.
uint32_t test_xor() {
  constexpr uint32_t a = 0x12345678;
  constexpr uint32_t b = 0xABCDEF01;
  const test_buffer source(a);
  const test_buffer result(b);
  HalDmaSoftXor(result.words(), source.words(), test_words * sizeof(uint32_t));
  debug_printf(0, "XOR Verify: ");
  for (uint32_t i = 0; i < test_words; i++) {
    if (result.words()[i] == (a ^ b)) continue;
    debug_printf(0, "FAILED! got=0x%x, exp=0x%x, cnt=%d\n", result.words()[i], a ^ b, i);
    return 1;
  }
  debug_printf(0, "PASSED!\n");
  return 0;
}

}  // namespace

uint32_t XOR_Init(uint8_t again) {
  debug_printf(0, "%s XRRAM, DMA/XOR Engine, PSWC...\n",
               again ? "Re-initializing" : "Initializing");
  cache_find_write_region();
  uint32_t failed = 0;
  if (!again) {
    cache_find_read_region();
    failed = OS_spin_lock_init(&xor_spin_lock);
    use_vectors(best_vectors());
  }
  test_xor();
  if (!again) {
    failed |= XRRAM_Init();
    if (wcxc_size != 0) diags_data_retention_boot_check();
  }
  data_preservation_initialise();
  return failed;
}

uint32_t HAL_XOR_ReInit() {
  debug_printf(0, "Not really applicable for this compile...\n");
  uint32_t result = test_xor();
  if (result != 0) result = test_xor();
  debug_printf(0, "Done with HAL_XOR_ReInit. Status=%d\n\n", result);
  return result;
}
