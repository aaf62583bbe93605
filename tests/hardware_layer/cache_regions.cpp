#include "src/cache/cache_regions.h"

#include <atomic>

#include "hal_ostrel/hw/memory_regions.h"
#include "src/bmic/controller_features.h"
#include "tests/hardware_layer/module_description.h"

uint64_t wcxc_start;
uint32_t wcxc_size;
uint8_t* rc_start;
uint64_t rc_second_address;
uint32_t rc_size;
uint8_t* config_start;
uint32_t backup_power_state;

void cache_find_write_region() {
  config_start = reinterpret_cast<uint8_t*>(hal_host_adapter_table.extra_region_address);
  wcxc_start = hal_host_adapter_table.extra_region_second_address;
  wcxc_size = module_mib() << 20;
  backup_power_state = backup_power_good;
  std::atomic_ref(ctlr_feature_flags) |= feature_cache_memory;
}

void cache_find_read_region() {
  constexpr uint32_t read_region = 1;
  uint8_t count;
  hal_mem_region region;
  if (HAL_API_GetMemRegion(read_region, &count, &region)) return;
  rc_start = reinterpret_cast<uint8_t*>(region.virtual_address);
  rc_second_address = region.second_address;
  rc_size = region.size_kib * 1024;
}
