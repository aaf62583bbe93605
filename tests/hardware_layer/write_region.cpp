#include "src/bmic/controller_features.h"
#include "src/cache/cache_regions.h"
#include "tests/hardware_layer/module_description.h"

void cache_find_write_region() {
  config_start = reinterpret_cast<uint8_t*>(hal_host_adapter_table.extra_region_address);
  wcxc_start = hal_host_adapter_table.extra_region_second_address;
  wcxc_size = module_mib() << 20;
  backup_power_state = backup_power_good;
  ctlr_feature_flags |= feature_cache_memory;
}
