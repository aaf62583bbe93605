// SENSE_CACHE: the stored configuration, the state, and what the hardware is.
#include <algorithm>

#include "src/base/management_codes.h"
#include "src/cache/cache.h"
#include "src/cache/data_preservation.h"
#include "src/cache/flush/dirty_queue.h"
#include "src/cache/preserved/cache_module.h"
#include "src/cache/state/cache_commands.h"
#include "src/cache/state/disable_code.h"
#include "src/cache/state/memory_map.h"
#include "src/cli/diagnostics/post_message_test.h"
#include "src/cli/print/severity.h"
#include "src/core/direct_path.h"
#include "src/core/scatter_gather.h"
#include "src/hw/board/board.h"
#include "src/ris/image/ris_metadata.h"
#include "src/ris/ris.h"
#include "src/tasks/io_path.h"

namespace {

void describe_layout(cache_config_header& config) {
  constexpr uint16_t first_map = offsetof(sense_cache_reply, extended_cache_disabled_unit_map);
  config.disabled_map_offset = first_map;
  config.failure_map_offset = offsetof(sense_cache_reply, extended_cache_failure_map);
  config.total_length = sizeof(sense_cache_reply);
  config.units_in_maps = unit_count;
  config.structure_length = first_map;
}

// While the cache is off, the image excludes all units. For a tool that sends back what it has read
// to switch the cache on, only those have to stay out whose writes would pass it.
void describe_excluded_units(sense_cache_reply& data, const ris_ctlr_cache& settings) {
  uint32_t excluded[8] = {};
  if (settings.cache_status & cache_status_configured) {
    std::ranges::copy(settings.logical_drive_disable_map, excluded);
  } else {
    for (uint32_t unit = 0; unit < unit_count; unit++) {
      if (aio_unit_configured(unit)) map_add(excluded, unit);
    }
  }
  data.config.disabled_units = excluded[0];
  std::copy_n(excluded, 2, data.extended_cache_disabled_unit_map);
}

void describe_settings(sense_cache_reply& data, const ris_ctlr_cache& settings) {
  describe_excluded_units(data, settings);
  data.config.mbytes_for_read_cache = settings.read_cache_memory;
  data.config.mbytes_for_write_cache = settings.posted_write_memory;
  data.config.disable_flag = !(settings.cache_status & cache_status_configured);
  data.config.cache_cfg_flags = settings.cache_cfg_flags;
  data.config.more_cache_cfg_flags = settings.more_cache_cfg_flags;
  data.failed_units = settings.cache_failure_map[0];
  std::copy_n(settings.cache_failure_map, 2, data.extended_cache_failure_map);
}

void describe_module(sense_cache_reply& data) {
  if (hw_board.board_supports_ddr_caching && !IoPathVars.connectors_all_hba) {
    data.total_memory = static_cast<uint16_t>(cache_size);
    data.read_region_memory = static_cast<uint16_t>(read_region_mib());
  }
  data.read_errors = cache_nvram.read_errors;
  data.write_errors = cache_nvram.write_errors;
  std::ranges::transform(cache_nvram.error_log, data.error_log, [](const ris_cache_error& error) {
    return sense_cache_error{error.address, error.transfer_count};
  });
  data.nvram_load_status = static_cast<uint8_t>(cache_nvram_status);
  data.module_memory = static_cast<uint16_t>(cache_module_info.size_mib);
  std::ranges::copy(cache_module_info.reported_words, data.module_words);
  data.required_backup_power_type = hw_board.data_preservation_type;
}

void describe_state(sense_cache_reply& data) {
  constexpr uint8_t always_supported = 0x1C;
  constexpr uint8_t backend_failed = 0x20;
  const cache_status_report report = cache_status_flags(true);
  data.status = report.status;
  data.disable_code = report.code;
  data.backup_power_ready = dp_power_ok();
  data.backend_fault = dp_power_ok() && dp_query(6);
  data.board_present = write_region_present || report.code == disable_backend_1;
  data.cache_support_flags =
      always_supported | (report.code == disable_backend_2 || dp_query(2) ? backend_failed : 0);
  data.dirty_queue_length = dirtyq_length();
}

sense_cache_reply build_sense_cache_buffer() {
  stack_lock_guard lock;
  if (data_preservation_ops.dp_fill_info) {
    uint8_t scratch[256];
    data_preservation_ops.dp_fill_info(2, scratch);
  }
  sense_cache_reply data = {.config = {.disable_flag = 1}};
  describe_layout(data.config);
  if (global_ris) describe_settings(data, global_ris->ctlr.cache);
  describe_module(data);
  describe_state(data);
  return data;
}

}  // namespace

handler_result bmic_sense_cache(lreq_struct& request) {
  if (const uint8_t type = management_cdb_of(request)[1]) {
    log_error("Unknown cache type (%u)\n", type);
    return refuse(request, sense_medium_failed);
  }
  sense_cache_reply data = build_sense_cache_buffer();
  cli_postmsg_test_check(BMIC_SENSE_CACHE, &data);
  if (copy_sg_data(request, &data, sizeof data, 0, copy_to_list | copy_by_processor) != 0) {
    return refuse(request, sense_medium_failed);
  }
  return good(request);
}
