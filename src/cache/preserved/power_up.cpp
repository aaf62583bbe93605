// What becomes of the data that the write region has kept from the previous life: found by the
// scan, examined once the configuration is loaded, and made dirty lines again.
#include <algorithm>
#include <span>
#include <utility>

#include "src/base/set_bits.h"
#include "src/cache/cache.h"
#include "src/cache/cache_regions.h"
#include "src/cache/config_changes.h"
#include "src/cache/data_preservation.h"
#include "src/cache/flush/dirty_queue.h"
#include "src/cache/host_requests.h"
#include "src/cache/lines/hash_sets.h"
#include "src/cache/preserved/cache_module.h"
#include "src/cache/preserved/header.h"
#include "src/cache/preserved/memory_checks.h"
#include "src/cache/preserved/preserved_data.h"
#include "src/cache/state/disable_code.h"
#include "src/cache/state/memory_map.h"
#include "src/cli/diagnostics/data_retention.h"
#include "src/cli/print/debug_print.h"
#include "src/cli/print/severity.h"
#include "src/ris/image/ris_metadata.h"
#include "src/ris/load/load_config.h"
#include "src/ris/logical_cfg.h"
#include "src/ris/ris.h"
#include "src/ris/state/volume_state.h"
#include "src/tasks/io_path.h"
#include "src/tasks/runtime/lockup.h"

namespace {

constexpr uint8_t batteries_gone =
    cache_nvram_batteries_depleted | cache_nvram_batteries_disconnected;

// True when at least one of the given flags is set, so nvram_recorded(batteries_gone) asks for
// either battery flag, not for both.
bool nvram_recorded(uint8_t flags) { return cache_nvram.cache_nvram_flags & flags; }

// What each of its questions means is the backend's own knowledge.
bool backend_lost_data() { return dp_query(1) || dp_query(2) || dp_query(3); }

// The later steps read these fields as results of the current start. examine_preserved_data keeps
// the data on wrong_configuration_signature or not_enough_memory alone, so a value left from
// before would stop it from clearing the memory.
void forget_earlier_findings() {
  clear_cache_flags(cache_suspended);
  cache.valid_data_found_at_reset = 0;
  cache.not_enough_memory = 0;
  cache.cache_size_changed = 0;
  cache.set_config_was_issued = 0;
  cache.valid_data_from_red_ctlr = 0;
  cache.obsolete_data_discarded = 0;
  cache.data_loss_not_batteries = 0;
  cache.data_loss_dead_batteries = 0;
  cache.wrong_configuration_signature = 0;
  cache.flush_disable = 0;
  cache.trying_to_config = 0;
  cache.unknown_disable = 0;
  cache.dual_parity_error = 0;
  cache.parity_write_error = 0;
  cache.ecc_error_limit_reached = 0;
  backend_keeps_power = false;
}

// Errors that recorded battery trouble explains don't count against the memory. With only the
// depleted flag set, dual_parity_error stays clear; with the depleted flag and a recorded memory
// error, it is set and disables the cache.
void report_ecc_error() {
  cache_error_status |= uncorrectable_ecc_error;
  if (!nvram_recorded(batteries_gone) || nvram_recorded(cache_nvram_memory_error)) {
    cache.dual_parity_error = 1;
  }
  if (nvram_recorded(cache_nvram_batteries_depleted)) {
    debug_printf(0, "Cache UnCorr ECC Errors encountered due to Depleted Batteries!\n");
  } else if (nvram_recorded(cache_nvram_batteries_disconnected)) {
    debug_printf(0, "Cache UnCorr ECC Errors encountered due to Disconnected Batteries!\n");
  } else {
    log_alert("Cache UnCorr ECC Errors encountered!\n");
  }
}

void look_for_data(bool memory_had_power) {
  if (!preserved_data_found) {
    // Nothing was read here, so this rests on the record alone. take_over_recorded_losses
    // withdraws it if the record belongs to another configuration.
    if (nvram_recorded(cache_nvram_memory_error)) cache.dual_parity_error = 1;
    cache_disarm_data_preservation();
  } else if (!write_region_is_readable()) {
    report_ecc_error();
    cache_disarm_data_preservation();
  } else {
    debug_printf(0, "dirty cache found!\n");
    cache.valid_data_found_at_reset = 1;
    // The checkpoint is not even loaded unless the memory had power. When data was looked for only
    // because the settings allow a cache without backup power, the cache isn't suspended here.
    if (memory_had_power && load_expand_checkpoint()) set_cache_flags(cache_suspended);
  }
  // A failed read of the region leaves this flag set, and the next transfer would then be taken
  // for a failed one.
  dma_ecc_error_flag = 0;
}

uint32_t stored_write_mib() { return global_ris ? global_ris->ctlr.cache.posted_write_memory : 0; }

// The records that the configured size calls for, limited to those that fit into the window behind
// the header. The present, smaller size would miss records whose lines lie in the absent memory.
// Empty unless not_enough_memory is set.
std::span<cache_status_line> withheld_records() {
  if (!cache.not_enough_memory) return {};
  const size_t in_reach = (wcxc_size - preserved_header_size) / sizeof(cache_status_line);
  return {cache_status_lines, std::min<size_t>(stored_write_mib() * lines_per_mib, in_reach)};
}

// A part of the module's memory is missing, but maybe only this time. Units that served without
// their newest data would be overwritten with it once the memory is back.
void withhold_data() {
  cache.valid_data_found_at_reset = 0;
  // Must precede the count of units: withheld_records returns nothing while this is clear.
  cache.not_enough_memory = 1;
  const uint64_t units = cache_units_with_withheld_data();
  // No dirty record names a unit in range, so there is nothing to wait for. With both flags clear,
  // examine_preserved_data starts afresh and reports no loss.
  if (units == 0) cache.not_enough_memory = preserved_data_found = false;
  for (const uint32_t unit : set_bits(units)) {
    log_alert("U%02u waits for a cache module of %u MiB\n", unit, stored_write_mib());
    ris_evaluate_unit(unit, host_paths::leave);
  }
}

// The first finding wins: another owner, then age, then size. Foreign and withheld data stay in
// the region because examine_preserved_data counts their flags as retained; obsolete data is
// dropped.
void check_owner_and_age() {
  if (!cache_data_matches_config()) {
    debug_printf(0, "dirty cache does not match data for this controller!\n");
    cache.valid_data_found_at_reset = 0;
    // After a memory error the data isn't kept for its owner: with this flag clear,
    // examine_preserved_data starts afresh.
    if (!cache.dual_parity_error) cache.wrong_configuration_signature = 1;
  } else if (cache.possible_obsolete_cache_data) {
    debug_printf(0, "dirty cache data obsolete!\n");
    cache.valid_data_found_at_reset = 0;
    cache.obsolete_data_discarded = 1;
  } else if (stored_write_mib() > write_region_mib() && !cache_has(cache_suspended)) {
    // If the configuration asks for 1024 MiB and the region now has 512, the data is withheld.
    // Without an image the configured size is 0, so this isn't reached.
    withhold_data();
  }
  if (backend_lost_data()) cache.valid_data_found_at_reset = 0;
}

// Needs an image, which the caller checks. The NVRAM's record counts only if it carries this
// configuration's signature, and a memory error takes precedence over the batteries.
void take_over_recorded_losses() {
  const bool memory_error = nvram_recorded(cache_nvram_memory_error);
  if (global_ris->array.configuration_signature != cache_nvram.global_config_sig) {
    // With no data found, look_for_data raised the error from this record alone, and the record is
    // about another configuration. An error met while reading found data stands.
    if (!preserved_data_found && memory_error) cache.dual_parity_error = 0;
  } else if (memory_error) {
    cache.data_loss_not_batteries = 1;
  } else if (nvram_recorded(batteries_gone)) {
    cache.data_loss_dead_batteries = 1;
  }
}

void start_afresh(bool memory_test) {
  // First: a power loss from here on must not find data, of which the test makes rubbish.
  clear_cache_flags(cache_suspended);
  cache_disarm_data_preservation();
  if (memory_test) cache_memory_test();
  clear_cache_status_lines();
  // The memory test may have set parity_write_error, so a header is written only over memory
  // without a known error. The next line asks again instead of using else, so that an error raised
  // during this write counts too.
  if (!cache.parity_write_error && !cache.dual_parity_error) write_cache_preserved_header();
  if (cache.parity_write_error || cache.dual_parity_error) evaluate_cache_state();
}

// Batteries are blamed unless something speaks against it. With two required and two good, a read
// error is put down to other causes; with one good, to the batteries.
void name_cause_of_loss() {
  if (backend_lost_data()) {
    cache.data_loss_not_batteries = 1;
    // take_over_recorded_losses may have set this from the NVRAM before.
    cache.data_loss_dead_batteries = 0;
  } else if (cache.dual_parity_error && good_battery_count >= required_backup_count) {
    cache.data_loss_not_batteries = 1;
  } else {
    cache.data_loss_dead_batteries = 1;
  }
}

// Disarmed, so that the next start doesn't meet the same records.
[[noreturn]] void give_up_on_records() {
  cache_disarm_data_preservation();
  lock_up(LOCKUP_REQ_INVALID_INTERNAL, {"load_cache_status", "power_up", __LINE__});
}

// The unit's range is tested first, because the later tests use it to look up the unit.
void check_record(uint32_t line, uint64_t tag) {
  const uint32_t unit = tag_unit(tag);
  if (unit >= unit_count || ris_unit(unit).volume_state == volume_UNUSED ||
      ris_unit(unit).blocks_on_volume < tag_number(tag) * blocks_per_line) {
    log_alert("load_cache_status: invalid status, tag=0x%llX vol=U%02u\n", tag, unit);
    give_up_on_records();
  }
  // Finds twins because rebuild_line tags each accepted line before the next record is checked.
  if (const uint32_t twin = cache_find_line(unit, tag_number(tag)); twin != no_line) {
    log_alert("load_cache_status: duplicate tag=0x%llX vol=U%02u, index %u and %u\n", tag, unit,
              line, twin);
    give_up_on_records();
  }
}

// The line must be free, or available_write_lines would count it twice. The record comes by value,
// so nothing done to the stored one on the way changes the bits used below.
void rebuild_line(uint32_t line, cache_status_line record) {
  check_record(line, record.tag);
  cache_line_entry& entry = cache.line_table[line];
  cache_retag_line(line, record.tag);
  // The record tells only which blocks are dirty, so no others may count as valid. A value of 0x0F
  // gives four blocks that are both.
  entry.V_bits = entry.D_bits = record.dirty_blocks;
  cache.line_usage[line] |= Dirty_;
  cache.available_write_lines--;
  dirtyq_insert(line);
}

// The cache has just been configured, so all its lines are free. True when some are dirty now.
bool load_cache_status() {
  debug_printf(0, "load_cache_status: Checking data held in write cache\n");
  uint32_t found = 0;
  for (uint32_t line = cache.num_status_lines; is_write_line(line); line++) {
    // The line stays free, and its tag isn't checked, so an old tag without dirty blocks can't
    // cause a lockup.
    if (cache_status_lines[line].dirty_blocks == 0) continue;
    rebuild_line(line, cache_status_lines[line]);
    found++;
  }
  status_lines_are_inherited = false;
  if (found != 0) set_cache_flags(cache_valid | cache_flushing_after_power_up);
  debug_printf(0, "load_cache_status: %u dirty lines found\n", found);
  return found != 0;
}

void drop_data_of_remerged_units() {
  const uint32_t dirty_before = dirtyq_length();
  // The map is emptied as it is read, so a later start of the cache doesn't drop newer data of the
  // same units.
  for (const uint32_t unit : set_bits(std::exchange(remerged_unit_map, 0))) {
    debug_printf(0, "Invalidating cache for re-merged unit %d\n", unit);
    invalidate_unit_cache(unit);
  }
  if (dirtyq_length() == dirty_before) return;
  log_alert("Obsolete dirty cache for re-merged units invalidated\n");
  // Other units still have dirty lines, so the data found remains valid. Only when none are left
  // does restore_preserved_data disarm.
  if (dirtyq_length() != 0) return;
  cache.valid_data_found_at_reset = 0;
  cache.obsolete_data_discarded = 1;
}

}  // namespace

void scan_cache_ecc() {
  stack_lock_guard lock;
  forget_earlier_findings();
  status_lines_are_inherited = true;
  if (dp_ready()) {
    backend_keeps_power = dp_ready();
    dp_report(dp_memory_held, 0);
  }
  // Leaves before the region is read or disarmed, and before the backup power is counted.
  if (diags_retention_test_active) return;
  const bool had_power = backup_power_state == backup_power_good || backend_keeps_power;
  // cache_write_through_forced is false without an image, even if the diagnostics option is set,
  // hence the separate look at that option.
  if (had_power || cache_write_through_forced() ||
      IoPathVars.diags_options & diags_cache_without_backup_power) {
    look_for_data(had_power);
  }
  count_backup_power();
}

void examine_preserved_data(bool memory_test) {
  stack_lock_guard lock;
  if (cache.valid_data_found_at_reset) check_owner_and_age();
  if (global_ris) take_over_recorded_losses();
  const bool retained = cache.valid_data_found_at_reset || cache.wrong_configuration_signature ||
                        cache.not_enough_memory;
  if (!retained) start_afresh(memory_test);
  cache.initialized = 1;
  // A loss needs a cause only if data was found and is now given up. Obsolete data is no loss.
  if (preserved_data_found && !retained && !cache.obsolete_data_discarded) name_cause_of_loss();
}

void restore_preserved_data() {
  stack_lock_guard lock;
  if (cache.valid_data_found_at_reset) cache.valid_data_found_at_reset = load_cache_status();
  if (cache.valid_data_found_at_reset) {
    // Comes before the re-merged units are dropped, so that the rebuilt lines of other units are
    // protected meanwhile.
    cache_arm_data_preservation();
    drop_data_of_remerged_units();
  }
  // Another configuration's data stays for the day when its drives come back.
  if (!cache.valid_data_found_at_reset && !cache_has(cache_suspended) &&
      !cache.wrong_configuration_signature) {
    cache_disarm_data_preservation();
  }
}

// One bit for each unit: dirty records of units 1 and 3 give 10. The range test also keeps a
// damaged tag from shifting too far. Returns 0 when nothing is withheld, so it can be asked at any
// time.
uint64_t cache_units_with_withheld_data() {
  stack_lock_guard lock;
  uint64_t units = 0;
  for (const cache_status_line& record : withheld_records()) {
    if (record.dirty_blocks != 0 && tag_unit(record.tag) < unit_count) {
      units |= uint64_t{1} << tag_unit(record.tag);
    }
  }
  return units;
}

// An emptied record has no dirty blocks, so the next count leaves the unit out. not_enough_memory
// itself stays set.
void cache_give_up_withheld_data(uint32_t unit) {
  stack_lock_guard lock;
  for (cache_status_line& record : withheld_records()) {
    if (record.dirty_blocks != 0 && tag_unit(record.tag) == unit) record = {};
  }
}

void cache_last_unit_deleted() {
  stack_lock_guard lock;
  clear_cache_flags(cache_suspended);
  if (std::exchange(cache.wrong_configuration_signature, 0)) {
    // The records go before the header is written: a power loss in between must not leave foreign
    // records under a header that names this configuration.
    clear_cache_status_lines();
    write_cache_preserved_header();
  }
  check_power_up_flush_complete();
}
