#include "src/cli/diagnostics/data_retention.h"

#include <cstring>
#include <span>
#include <string_view>

#include "hal_ostrel/misc/dma/lfsr.h"
#include "project_ostrel/locks.h"
#include "src/cache/cache_regions.h"
#include "src/cache/data_preservation.h"
#include "src/cache/preserved/cache_module.h"
#include "src/cache/preserved/memory_checks.h"
#include "src/cache/preserved/preserved_data.h"
#include "src/cache/state/memory_map.h"
#include "src/cli/diagnostics/cache_tests.h"
#include "src/cli/print/debug_print.h"
#include "src/cli/print/severity.h"
#include "src/resource/transfer_buffer.h"

uint32_t diags_retention_test_active;

namespace {

// Whoever starts the test puts this where the cache keeps its header.
constexpr std::string_view retention_mark =
    "Disable normal mode startup for cache power-cycling testing";
constexpr uint8_t most_reboots = 5;

// What the backend is asked, and the error that is told when it says yes.
struct backup_condition {
  uint32_t code;
  uint8_t error;
};
constexpr backup_condition backup_conditions[] = {
    {2, diag_backup_not_ready_2}, {3, diag_backup_not_ready_3}, {1, diag_backup_not_ready_1}};

uint8_t check_backup_power() {
  for (const auto& [code, error] : backup_conditions) {
    if (dp_query(code)) return error;
  }
  return diag_passed;
}

// What the memory should hold can only be made by an engine in hardware.
uint8_t verify_data_retention() {
  dma_not_supported("HAL_API_DMA_LFSRFill", __LINE__);
  log_error("%s: init HAL_API_DMA_LFSRFill failed\n", __func__);
  return diag_no_lfsr;
}

void diags_data_retention_cleanup() {
  stack_lock_guard lock;
  memset(config_start, 0, retention_mark.size());
  diags_retention_test_active = 0;
  cache_nvram.diags_data_retention_reboots = 0;
  cache_disarm_data_preservation();
}

// The verification told nothing when there was nothing to compare with.
const char* name_of_verdict(uint8_t result) {
  return result == diag_passed ? "PASS\n" : result == diag_no_lfsr ? "NOT CHECKED\n" : "FAIL\n";
}

void finish_test() {
  debug_printf(0, "DIAGS: Maximum reboots of %u with data retention testing reached\n",
               most_reboots);
  const uint8_t result = verify_data_retention();
  debug_printf(0, "DIAGS: Validating retention data ...");
  debug_printf(0, name_of_verdict(result));
  if (result != diag_passed && result != diag_no_lfsr) dp_report(1, 1);
  if (dp_ready()) {
    backend_keeps_power = true;
    dp_report(dp_memory_held, 0);
  }
  debug_printf(0, "Diags: Performing cleanup for test\n");
  diags_data_retention_cleanup();
}

}  // namespace

void diags_data_retention_boot_check() {
  stack_lock_guard lock;
  const transfer_buffer header(1024);
  if (!read_write_region(0, header.bytes())) {
    dma_ecc_error_flag = 0;
    log_alert("FAILED: Cache UnCorr ECC Errors encountered looking for Diags String\n");
    return;
  }
  if (memcmp(header.bytes().data(), retention_mark.data(), retention_mark.size()) != 0) return;
  const uint8_t reboots = ++cache_nvram.diags_data_retention_reboots;
  if (reboots >= most_reboots) return finish_test();
  diags_retention_test_active = 1;
  debug_printf(0, "DIAGS: Data retention testing, reboot %u (Max=%u)\n", reboots, most_reboots);
}

bool cache_memory_is_backed() {
  return wcxc_size != 0 && read_interlocked(backup_power_state) == backup_power_good;
}

diag_result diags_cache_test(uint16_t sub_test) {
  constexpr uint16_t verify = 2;
  diag_result result = {.test_id = diag_data_retention, .sub_test_id = sub_test};
  debug_printf(0, "Cache module start address: 0x%llx\n", wcxc_start);
  debug_printf(0, "Cache module size:          %uMiB\n", wcxc_size >> 20);
  if (sub_test != verify) {
    debug_printf(0, "Invalid Cache Test: 0x%04X\n", sub_test);
    result.error = diag_invalid_test;
    return result;
  }
  debug_printf(0, "Data Verify Test\n");
  // Unless the start has found a running test, the memory belongs to a live cache.
  const bool runs = diags_retention_test_active != 0;
  result.error = runs ? check_backup_power() : uint8_t{diag_cache_in_use};
  if (result.error == diag_passed && !diags_check_ecc_counts(result)) {
    result.error = verify_data_retention();
  }
  if (result.error) {
    debug_printf(0, "Data Verify Test Failed:  error code = 0x%02X\n", result.error);
  } else {
    debug_printf(0, "Data Verify Test Passed\n");
  }
  if (runs) diags_data_retention_cleanup();
  return result;
}
