// Why the cache is disabled, and how its state is reported.
//
// Errors, backup power and commands all end in one disable code. A disabled cache first drains,
// then PARSE empties it.
#pragma once

#include <cstdint>

// Codes without a name come from the data preservation backend, which alone knows their meaning.
enum cache_disable_code : int32_t {
  disable_no_override = -2,
  disable_none = -1,
  disable_foreign_data = 0,  // the preserved data is another configuration's
  disable_backup_power_low = 1,
  disable_by_flush_cache = 2,
  disable_for_configuration = 3,
  disable_no_memory = 4,
  disable_suspended = 5,
  disable_raid_level = 10,
  disable_first_permanent = 16,
  disable_read_error = 17,
  disable_write_error = 18,
  disable_set_config_issued = 19,
  disable_ecc_limit = 20,
  disable_backup_power_failed = 22,
  disable_backup_power_missing = 23,
  disable_reserved_24 = 24,
  disable_reserved_25 = 25,
  disable_backup_power_26 = 26,
  disable_backend_2 = 27,  // dp_query(2) was true; the next three likewise
  disable_backend_3 = 28,
  disable_backend_1 = 29,
  disable_backend_6 = 30,
  disable_incompatible_module = 31,
  disable_last_permanent = 32,
  disable_backup_power_33 = 33,
};
constexpr bool is_permanent(int32_t code) {
  return code >= disable_first_permanent && code <= disable_last_permanent;
}

extern int32_t cache_disable_code_override;  // guarded by the stack lock

// The caller of these holds the stack lock.
int32_t compute_cache_disable_code();
// The override, or else the computed code; filtered.
int32_t current_cache_disable_code();
// Where the cache may do without backup power, the codes for its lack become disable_none.
int32_t filter_cache_disable_code(int32_t code);
// There is an image, and it or the diagnostics allow write caching without backup power.
bool cache_write_through_forced();
// Sources are there, but too few of them are good, and the cache may not do without.
bool cache_lacks_good_backup_power();
bool cache_module_preserves_data();

enum cache_status_bit : uint32_t {
  status_enabled = 1u << 0,
  status_temporarily_disabled = 1u << 1,
  status_permanently_disabled = 1u << 2,
  status_valid_data_found = 1u << 3,
  status_data_lost_with_batteries = 1u << 4,
  status_obsolete_data_discarded = 1u << 7,
  status_lines_stuck = 1u << 8,
  status_most_lines_stuck = 1u << 9,
  status_lines_removed = 1u << 10,
  status_data_lost = 1u << 11,
  status_size_changed = 1u << 12,
  status_data_from_partner = 1u << 13,
  status_backup_power_third_state = 1u << 15,
  status_preserves_data = 1u << 16,
  status_incompatible_module = 1u << 19,
  status_memory_failed = 1u << 30,
};

struct cache_status_report {
  uint32_t status;  // cache_status_bit
  uint16_t code;
};
// With `report_permanent`, an enabled cache still reports the permanent code that the image has.
cache_status_report cache_status_flags(bool report_permanent);
// What it will be once a cache that drains is disabled. The caller holds the stack lock.
cache_status_report cache_status_when_disabled();
