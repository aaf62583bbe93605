// SET_CACHE: disables the cache, or gives it all its memory and a map of the units that it must not
// serve.
#include <algorithm>

#include "hal_ostrel/misc/nvram/local_nvram.h"
#include "src/bkgnd/transformation.h"
#include "src/bmic/performance_statistics.h"
#include "src/cache/cache.h"
#include "src/cache/config_changes.h"
#include "src/cache/host_requests.h"
#include "src/cache/preserved/cache_module.h"
#include "src/cache/preserved/preserved_data.h"
#include "src/cache/state/cache_commands.h"
#include "src/cache/state/disable_code.h"
#include "src/cache/state/memory_map.h"
#include "src/cli/diagnostics/data_retention.h"
#include "src/cli/print/debug_print.h"
#include "src/cli/print/severity.h"
#include "src/core/direct_path.h"
#include "src/core/scatter_gather.h"
#include "src/hw/board/board.h"
#include "src/hw/oob_msg/health_log.h"
#include "src/ris/image/ris_metadata.h"
#include "src/ris/image/write_hold.h"
#include "src/ris/ris.h"
#include "src/tasks/io_path.h"

namespace {

constexpr sense_code sense_flush_in_progress = {sense_not_ready, 0x30};
constexpr uint32_t least_memory = 2;  // MiB of a region

struct cache_config {
  uint32_t read_memory;
  uint32_t write_memory;
  uint8_t disable_flag;
  uint8_t cache_cfg_flags;
  uint32_t more_cache_cfg_flags;
  uint32_t disabled_units[8];
};

ris_ctlr_cache& settings() { return global_ris->ctlr.cache; }

// Returns false, for the caller to pass on.
template <class... Arguments>
bool fail(const char* format, const Arguments&... arguments) {
  log_pass_fail(1, format, arguments...);
  return false;
}

template <class... Arguments>
bool invalid(const char* format, const Arguments&... arguments) {
  debug_printf(0, "Cache Cfg Buf Invalid: ");
  debug_printf(0, format, arguments...);
  return false;
}

bool may_be_set(const lreq_struct& request) {
  if (!hw_board.board_supports_ddr_caching || IoPathVars.connectors_all_hba) {
    return fail("Set Cache Configuration: feature not supported\n");
  }
  if (!global_ris) return fail("Set Cache Configuration: No RIS\n");
  if (diags_retention_test_active) {
    return fail("Set Cache Configuration: Diag Data Retention Testing\n");
  }
  if (const uint8_t type = management_cdb_of(request)[1]) {
    return fail("Unknown cache type (%u)\n", type);
  }
  return sg_data_length(request) != 0 || fail("Set Cache Configuration: No S/G information\n");
}

// What the host didn't send counts as 0.
bool read_host_data(lreq_struct& request, void* to, uint32_t length, uint32_t offset) {
  return copy_sg_data(request, to, length, offset, copy_from_list | copy_by_processor) == 0;
}

bool read_unit_map(lreq_struct& request, const cache_config_header& header, cache_config& config) {
  const uint32_t offset = header.disabled_map_offset;
  if (offset == 0) return true;
  if (offset + header.units_in_maps / 8u > sg_data_length(request)) {
    return fail("Set Cache Configuration: Offset to ECDU map is invalid\n");
  }
  le32 words[unit_count / 32] = {};
  const uint32_t count = std::min((header.units_in_maps + 31u) / 32, unit_count / 32);
  if (!read_host_data(request, words, count * uint32_t{sizeof(le32)}, offset)) return false;
  std::ranges::copy(words, config.disabled_units);
  return true;
}

cache_config config_of(const cache_config_header& header) {
  const uint32_t length = header.structure_length;
  const bool has_flags = length >= offsetof(cache_config_header, more_cache_cfg_flags);
  const bool has_more_flags = length >= sizeof header;
  return {.read_memory = header.mbytes_for_read_cache,
          .write_memory = header.mbytes_for_write_cache,
          .disable_flag = header.disable_flag,
          .cache_cfg_flags = has_flags ? header.cache_cfg_flags : settings().cache_cfg_flags,
          .more_cache_cfg_flags = has_more_flags ? uint32_t{header.more_cache_cfg_flags}
                                                 : settings().more_cache_cfg_flags};
}

// Tells every fault, not only the first.
bool sizes_are_valid(const cache_config& config) {
  bool valid = true;
  if (const uint32_t total = config.read_memory + config.write_memory; total > cache_size) {
    valid = invalid("Requested size=%u MiB, Maximum size=%u MiB\n", total, cache_size);
  }
  if (config.read_memory != 0 && config.read_memory < least_memory) {
    valid = invalid("Requested read size=%u MiB.  Minimum size=%u MiB\n", config.read_memory,
                    least_memory);
  }
  if (config.write_memory != 0 && config.write_memory < least_memory) {
    valid = invalid("Requested write size=%u MiB.  Minimum size=%u MiB\n", config.write_memory,
                    least_memory);
  }
  if (config.write_memory != 0 && battery_count == 0 &&
      !(IoPathVars.diags_options & diags_cache_without_backup_power) &&
      !(config.cache_cfg_flags & cache_cfg_no_backup_power_needed)) {
    valid = invalid("batt count=%u, diag opt=0x%08X, cfg flags=0x%02X\n", battery_count,
                    IoPathVars.diags_options, config.cache_cfg_flags);
  }
  return valid;
}

// Writes on the direct path pass the cache unseen.
bool spares_direct_path_units(const cache_config& config) {
  for (uint32_t number = 0; number < unit_count; number++) {
    if (aio_unit_configured(number) && !map_has(config.disabled_units, number)) {
      return invalid("Cache can't be enabled on U%02u since accelerated IO enabled.\n", number);
    }
  }
  return true;
}

bool validate_cache_config(const cache_config& config) {
  if (config.disable_flag == 1) return true;
  if (config.disable_flag != 0) return invalid("Disable flag = 0x%02X\n", config.disable_flag);
  const bool valid = sizes_are_valid(config);
  return spares_direct_path_units(config) && valid;
}

void clear_error_state() {
  cache.parity_write_error = cache.dual_parity_error = cache.ecc_error_limit_reached = 0;
  cache.valid_data_found_at_reset = cache.valid_data_from_red_ctlr = 0;
  cache.possible_obsolete_cache_data = cache.obsolete_data_discarded = 0;
  cache.data_loss_not_batteries = cache.data_loss_dead_batteries = 0;
  cache.set_config_was_issued = cache.wrong_configuration_signature = 0;
  cache.trying_to_config = cache.unknown_disable = cache.flush_disable = 0;
  cache.not_enough_memory = cache.cache_size_changed = 0;
}

void store_in_image(const cache_config& config) {
  ris_ctlr_cache& stored = settings();
  stored.total_memory = static_cast<uint16_t>(cache_size);
  stored.non_battery_backed_memory = static_cast<uint16_t>(read_region_mib());
  stored.cache_status = cache_status_configured;
  stored.posted_write_memory = static_cast<uint16_t>(config.write_memory);
  stored.read_cache_memory = static_cast<uint16_t>(config.read_memory);
  std::copy_n(config.disabled_units, unit_count / 32, stored.logical_drive_disable_map);
  cache.first_snapshot_with_sizes = ris_next_snapshot();

  pms_clear_cache_stats();
  pms_store_cache_stats();
}

// A transformation that has the memory keeps what it has put there.
void start_preserved_data_afresh() {
  const bool is_ours = !cache_has(cache_suspended);
  if (is_ours) clear_cache_status_lines();
  write_cache_preserved_header();
  if (is_ours) cache_disarm_data_preservation();
}

void store_cache_config(const cache_config& config) {
  store_in_image(config);
  clear_error_state();
  evaluate_cache_state();
  expand_update_disable_code();
  expand_check_buffer();
  if (cache_lacks_good_backup_power()) settings().cache_status |= cache_status_lacks_backup_power;
  start_preserved_data_afresh();
}

// trying_to_config stays set until the cache is configured again.
void disable_at_user_request() {
  ris_ctlr_cache& stored = settings();
  cache.cache_failed_lite = 0;
  clear_cache_flags(cache_read_configured | cache_write_configured | cache_made_read_only);
  stored.cache_status = 0;
  stored.posted_write_memory = stored.read_cache_memory = 0;
  std::fill_n(stored.logical_drive_disable_map, unit_count / 32, UINT32_MAX);
  cache_set_unit_disable_map(stored.logical_drive_disable_map);
  debug_printf(0, "Cache disabled at user request\n");
}

bool give_up(const char* reason) {
  cache.trying_to_config = 0;
  evaluate_cache_state();
  return fail(reason);
}

// The requested sizes are only checked: each region is used whole.
bool enable_with_all_memory(cache_config config) {
  config.write_memory = write_region_mib();
  config.read_memory = read_region_mib();
  debug_printf(0, "Set Cache Configuration: Write=%u MiB, Read=%u MiB\n", config.write_memory,
               config.read_memory);
  quorm_queue_text_event(text_event_cache_configured, text_event_informational,
                         "Cache configuration: Write=%u MiB, Read=%u MiB", config.write_memory,
                         config.read_memory);
  if (!configure_cache(config.read_memory, config.write_memory, config.disabled_units)) {
    return false;
  }
  store_cache_config(config);
  return true;
}

void set_flags(uint8_t flags, uint32_t more_flags) {
  settings().cache_cfg_flags = flags;
  settings().more_cache_cfg_flags = more_flags;
  ris_update_honor_fua();
}

bool apply_cache_config(const cache_config& config) {
  stack_lock_guard lock;
  if (IoPathVars.abnormal_volume_state) {
    debug_printf(0, "Abnormal volume state\n");
    return false;
  }
  if (!config.disable_flag && (cache_size == 0 || cache_error_status & uncorrectable_ecc_error)) {
    return fail("No module or fatal error, cache_error_status=0x%04X\n", cache_error_status);
  }
  cache.trying_to_config = 1;
  evaluate_cache_state();
  if (!validate_cache_config(config)) return give_up("Bad parameters\n");
  if (!vacate_cache(true)) return give_up("Unable to flush dirty data\n");

  check_power_up_flush_complete();
  const uint8_t flags_before = settings().cache_cfg_flags;
  const uint32_t more_flags_before = settings().more_cache_cfg_flags;
  set_flags(config.cache_cfg_flags, config.more_cache_cfg_flags);
  if (settings().total_memory == 0) settings().total_memory = static_cast<uint16_t>(cache_size);
  if (config.disable_flag) {
    disable_at_user_request();
    return true;
  }
  if (enable_with_all_memory(config)) return true;
  set_flags(flags_before, more_flags_before);
  return give_up("Cache won't initialize\n");
}

}  // namespace

handler_result bmic_set_cache(lreq_struct& request) {
  if (cache.non_blocking_flush) {
    fail("Set Cache Configuration: Non-Blocking Flush is in progress\n");
    return refuse(request, sense_flush_in_progress, command_invalid);
  }
  cache_config_header header = {};
  if (!may_be_set(request) || !read_host_data(request, &header, sizeof header, 0)) {
    return refuse(request, sense_medium_failed);
  }
  cache_config config = config_of(header);
  if (read_unit_map(request, header, config) && apply_cache_config(config)) {
    return good_when_saved(request);
  }
  fail("Set Cache Configuration: unsuccessful\n");
  return refuse(request, sense_medium_failed);
}

void set_big_block_bypass_limit(uint64_t wanted) {
  const bool in_range = wanted >= 1 && wanted <= max_request_lines;
  const uint32_t limit = in_range ? static_cast<uint32_t>(wanted) : max_request_lines;
  {
    stack_lock_guard lock;
    cache.big_block_bypass_limit = limit;
    local_nvram_image.big_block_bypass_limit = limit;
  }
  save_local_nvram(local_nvram_image);
}
