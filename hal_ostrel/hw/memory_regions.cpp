#include "hal_ostrel/hw/memory_regions.h"

#include "hal_ostrel/hw/adapter_table.h"

namespace {

constexpr uint32_t extra_region_kib = 0x80000;

// False for segments that are no region.
bool region_flags(uint32_t index, uint32_t type, uint32_t& flags) {
  flags = 0;
  if (index == 0) return true;
  if (type == segment_management_processor) {
    flags = region_management_processor;
  } else if (type == segment_type_3) {
    flags = region_type_3;
  } else {
    return index == 1 && (type == segment_shared || type == segment_read_cache);
  }
  return true;
}

}  // namespace

uint32_t HAL_API_GetMemRegion(uint32_t index, uint8_t* count, hal_mem_region* region) {
  const host_adapter_table& host = hal_host_adapter_table;
  const uint32_t segments =
      host.segment_count < host_segment_limit ? host.segment_count : host_segment_limit;
  const uint32_t regions = segments + (host.extra_region_offered ? 1 : 0);
  *count = static_cast<uint8_t>(regions);
  *region = {};
  if (index >= regions) return 1;

  if (index < segments) {
    const host_memory_segment& segment = host.segment[index];
    uint32_t flags;
    if (!region_flags(index, segment.type, flags)) return 0;
    region->virtual_address = segment.virtual_address;
    region->size_kib = segment.size / 1024;
    region->flags = flags;
    region->width = 64;
    if (index > 0) region->second_address = segment.second_address;
    region->extra = segment.extra;
  } else if (host.driver_interface_version == extra_region_version) {
    *region = {.virtual_address = host.extra_region_address,
               .size_kib = extra_region_kib,
               .flags = region_preserved | region_host_supplied,
               .width = 32,
               .rate = 800,
               .second_address = host.extra_region_second_address,
               .value_a = host.extra_region_a,
               .value_b = host.extra_region_b,
               .extra = 0};
  }
  return 0;
}
