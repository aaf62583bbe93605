/*
 * Works out why the cache must be off, and turns that into the status word and code that are
 * reported. The reasons are asked in a fixed order, memory first and circumstances after, and the
 * first that applies gives the code. A filter then drops reasons that don't count when the cache
 * may work without backup power, and an override can replace the computed code. Reports take the
 * code stored in the cache or the image instead of computing it, and add bits about data found,
 * lost or stuck. Reporting can also clear outdated records in the NVRAM.
 */
#include "src/cache/state/disable_code.h"

#include "src/cache/cache.h"
#include "src/cache/cache_regions.h"
#include "src/cache/data_preservation.h"
#include "src/cache/flush/dirty_queue.h"
#include "src/cache/preserved/cache_module.h"
#include "src/cache/preserved/lending.h"
#include "src/cache/state/memory_map.h"
#include "src/hw/board/board.h"
#include "src/ris/image/ris_metadata.h"
#include "src/ris/ris.h"
#include "src/tasks/io_path.h"

// As long as this is disable_no_override, the code is computed. Another value replaces the
// computed code but still passes through the filter.
int32_t cache_disable_code_override = disable_no_override;

namespace {

// One such unit is enough to disable the cache for all. A mirror counts only if its striped layout
// isn't supported.
bool has_uncacheable_unit() {
  for (uint32_t number = 0; global_ris && number < unit_count; number++) {
    const logical_cfg& unit = ris_unit(number);
    if (unit.volume_state == volume_UNUSED) continue;
    if (unit.fault_tolerance_mode == raid_6 ||
        (unit.fault_tolerance_mode == raid_n_way_mirror &&
         !ris_raid_layout_supported(raid_n_way_mirror, distribution_striped))) {
      return true;
    }
  }
  return false;
}

// The order is the ranking: with foreign data and a read error at once, foreign data is reported,
// and the error shows only after that is settled.
int32_t code_of_memory() {
  // If the backend answers question 1, the missing memory isn't the reason to name, and the later
  // tests decide.
  if (cache_size == 0 && !dp_query(1)) return disable_no_memory;
  if (!hw_board.has_compatible_cache_module) return disable_incompatible_module;
  if (cache.wrong_configuration_signature || cache.not_enough_memory) return disable_foreign_data;
  if (cache.dual_parity_error) return disable_read_error;
  if (cache.parity_write_error) return disable_write_error;
  if (cache.ecc_error_limit_reached) return disable_ecc_limit;
  // Repeats the code that the image has stored, as the cause itself isn't known here.
  if (global_ris && cache.unknown_disable) return global_ris->ctlr.cache.perm_disable_code;
  if (cache.set_config_was_issued) return disable_set_config_issued;
  if (dp_query(2)) return disable_backend_2;
  if (dp_query(3)) return disable_backend_3;
  if (dp_query(1)) return disable_backend_1;
  if ((dp_query(6) || dp_query(15)) && (!backend_keeps_power || cache_has(cache_suspended))) {
    return disable_backend_6;
  }
  return disable_none;
}

int32_t code_of_circumstances() {
  if (cache.flush_disable) return disable_by_flush_cache;
  if (dp_query(17)) return 6;
  if (battery_count < required_backup_count && !backend_keeps_power) {
    return disable_backup_power_missing;
  }
  if (cache_lacks_good_backup_power()) return disable_backup_power_low;
  if (dp_query(11)) return 13;
  if (dp_query(10) || cache.trying_to_config) return disable_for_configuration;
  if (dp_query(18)) return 7;
  if (cache_has(cache_suspended)) return disable_suspended;
  if (backup_power_status_five) return disable_backup_power_failed;
  if (has_uncacheable_unit()) return disable_raid_level;
  // The cache stays on while such a flush still has dirty lines to write, and goes off with the
  // last one.
  if (cache.non_blocking_flush && dirtyq_length() == 0) return disable_for_configuration;
  return dp_query(14) ? 14 : disable_none;
}

// The codes that stand even when the cache may work without backup power. A code not listed here
// is turned into disable_none by the filter, so a new code needs a decision here.
bool holds_without_backup_power(int32_t code) {
  return code == disable_foreign_data ||
         (code >= disable_by_flush_cache && code <= disable_suspended) || code == 8 ||
         code == disable_raid_level || code == 11 || code == 13 || (code >= 15 && code <= 21) ||
         code == disable_reserved_24 || code == disable_incompatible_module;
}

constexpr uint32_t bit_if(bool condition, cache_status_bit bit) { return condition ? bit : 0u; }

// A working cache can still have a permanent disable stored in the image. It is reported only on
// request, and only if the filter lets the stored code stand.
cache_status_report report_enabled(const ris_ctlr_cache& settings, bool report_permanent) {
  constexpr uint16_t unknown_code = 255;
  if (!(settings.cache_status & cache_status_permanently_disabled) || !report_permanent) {
    return {status_enabled, 0};
  }
  const int32_t code = filter_cache_disable_code(settings.perm_disable_code);
  if (code == disable_none) return {status_enabled, 0};
  // A stored code that isn't among the permanent ones is reported as 255.
  return {status_permanently_disabled,
          is_permanent(code) ? static_cast<uint16_t>(code) : unknown_code};
}

cache_status_report report_disabled() {
  const uint16_t code = cache.disable_code;
  const bool memory_failed = code == disable_first_permanent || code == disable_read_error ||
                             code == disable_write_error || code == disable_ecc_limit;
  return {(is_permanent(code) ? status_permanently_disabled : status_temporarily_disabled) |
              bit_if(memory_failed, status_memory_failed),
          code};
}

// Without a configuration only memory errors are worth a report. If both kinds are set, the write
// error is named.
cache_status_report report_unconfigured() {
  if (!cache.parity_write_error && !cache.dual_parity_error) return {};
  return {
      write_region_present ? status_permanently_disabled | status_memory_failed : 0u,
      static_cast<uint16_t>(cache.parity_write_error ? disable_write_error : disable_read_error)};
}

// What the NVRAM has recorded of another configuration is forgotten.
uint32_t data_loss_bits() {
  constexpr uint8_t batteries = cache_nvram_batteries_depleted | cache_nvram_batteries_disconnected;
  // A changed size hides the other causes of loss, and the NVRAM's record is then left as it is.
  if (cache.cache_size_changed) return status_size_changed;
  // A reference, so that the clearing below changes the record itself. The caller has checked that
  // there is an image, which the comparison needs.
  uint8_t& recorded = cache_nvram.cache_nvram_flags;
  if (global_ris->array.configuration_signature != cache_nvram.global_config_sig) {
    recorded &= ~(cache_nvram_memory_error | batteries);
    return 0;
  }
  const bool lost = cache.data_loss_not_batteries || recorded & cache_nvram_memory_error ||
                    (dp_query(2) && !dp_query(4)) || (dp_query(3) && !dp_query(5));
  return bit_if(cache.data_loss_dead_batteries || recorded & batteries,
                status_data_lost_with_batteries) |
         bit_if(lost, status_data_lost);
}

uint32_t data_bits() {
  return bit_if(cache.valid_data_found_at_reset, status_valid_data_found) |
         bit_if(cache.obsolete_data_discarded, status_obsolete_data_discarded) | data_loss_bits() |
         bit_if(cache.valid_data_from_red_ctlr, status_data_from_partner) |
         bit_if(cache.lines_perm_locked != 0, status_lines_stuck) |
         bit_if(cache.lines_perm_locked > cache.num_write_cache_lines / 2,
                status_most_lines_stuck) |
         bit_if(cache.lines_ecc_locked != 0, status_lines_removed);
}

cache_status_report report_state(bool enabled, bool report_permanent) {
  cache_status_report report;
  if (global_ris && global_ris->ctlr.cache.cache_status & cache_status_configured) {
    report = enabled ? report_enabled(global_ris->ctlr.cache, report_permanent) : report_disabled();
    report.status |= data_bits();
  } else {
    report = report_unconfigured();
  }
  report.status |=
      bit_if(backup_power_state == backup_power_third_state, status_backup_power_third_state) |
      bit_if(cache_module_preserves_data(), status_preserves_data) |
      bit_if(write_region_present && !hw_board.has_compatible_cache_module,
             status_incompatible_module);
  if (cache_module_preserves_data() &&
      (dp_query(1) || cache_nvram.perm_disabled == disable_backend_1)) {
    // Comes last, so that this code replaces whatever was chosen above, even for an enabled cache.
    report.status |= status_permanently_disabled;
    report.code = disable_backend_1;
  }
  return report;
}

}  // namespace

bool cache_write_through_forced() {
  // Both settings need an image: without one the result is false, whatever the diagnostics option
  // says.
  return global_ris && (global_ris->ctlr.cache.cache_cfg_flags & cache_cfg_no_backup_power_needed ||
                        IoPathVars.diags_options & diags_cache_without_backup_power);
}

bool cache_lacks_good_backup_power() {
  // With two batteries required and present but one good, this is true. With none present it is
  // false, as missing batteries have a code of their own.
  return good_battery_count < required_backup_count && battery_count != 0 &&
         !cache_write_through_forced();
}

bool cache_module_preserves_data() {
  return cache_module_info.initialised && hw_board.data_preservation_type != 0;
}

int32_t compute_cache_disable_code() {
  const int32_t code = code_of_memory();
  return code != disable_none ? code : code_of_circumstances();
}

int32_t filter_cache_disable_code(int32_t code) {
  return !cache_write_through_forced() || holds_without_backup_power(code) ? code : disable_none;
}

int32_t current_cache_disable_code() {
  const bool overridden = cache_disable_code_override != disable_no_override;
  const int32_t code = filter_cache_disable_code(overridden ? cache_disable_code_override
                                                            : compute_cache_disable_code());
  // Lent memory disables the cache only if nothing else does, so it never hides another reason.
  return code == disable_none && write_region_is_lent() ? disable_for_configuration : code;
}

cache_status_report cache_status_flags(bool report_permanent) {
  stack_lock_guard lock;
  return report_state(cache.enabled, report_permanent);
}

// Reports as if the cache were off, whatever cache.enabled says. Unlike cache_status_flags it
// doesn't take the stack lock itself.
cache_status_report cache_status_when_disabled() { return report_state(false, false); }
