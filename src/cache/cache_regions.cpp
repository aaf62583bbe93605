#include "src/cache/cache_regions.h"

#include "hal_ostrel/hw/memory_regions.h"

uint64_t wcxc_start;
uint32_t wcxc_size;
uint8_t* rc_start;
uint64_t rc_second_address;
uint32_t rc_size;
uint8_t* config_start;
uint32_t backup_power_state;

void cache_find_read_region() {
  constexpr uint32_t read_region = 1;
  uint8_t count;
  hal_mem_region region;
  if (HAL_API_GetMemRegion(read_region, &count, &region) || region.size_kib == 0 ||
      region.flags & (region_preserved | region_management_processor | region_type_3)) {
    return;
  }
  rc_start = reinterpret_cast<uint8_t*>(region.virtual_address);
  rc_second_address = region.second_address;
  rc_size = region.size_kib * 1024;
  if (wcxc_size == 0) config_start = rc_start;
}
