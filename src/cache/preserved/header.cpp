/*
 * Keeps the header at the start of the write region, by which the next start judges whether the
 * data there is armed, belongs to this configuration and is recent enough. Writes go through
 * store, which refuses once the memory is unusable and afterwards checks whether the memory has
 * reported an error; reads are followed by header_is_readable for the same reason. A signature, a
 * state, an update count and two checkpoint copies each answer one question about the inherited
 * data. Most of the work is done under the stack lock, which also guards
 * status_lines_are_inherited.
 */
#include "src/cache/preserved/header.h"

#include <cstring>
#include <utility>

#include "hal_ostrel/misc/checksum.h"
#include "src/bkgnd/transformation.h"
#include "src/cache/cache.h"
#include "src/cache/cache_regions.h"
#include "src/cache/config_changes.h"
#include "src/cache/preserved/memory_checks.h"
#include "src/cache/preserved/preserved_data.h"
#include "src/cache/state/memory_map.h"
#include "src/cli/diagnostics/data_retention.h"
#include "src/cli/print/debug_print.h"
#include "src/resource/transfer_buffer.h"
#include "src/ris/image/ris_metadata.h"
#include "src/ris/ris.h"

bool status_lines_are_inherited;

namespace {

// Laid over the first four bytes of the signature; write_armed_signature puts just those four
// back.
constexpr uint32_t disarmed_marker = 0x99999999;
constexpr uint32_t state_written = 2;
constexpr uint32_t last_valid_state = 100;

preserved_header& header() { return *reinterpret_cast<preserved_header*>(cache_preserved_header); }

// After an access: when the memory has reported an error since the last one, raises the flag.
bool access_succeeded(uint8_t& error_flag) {
  // The exchange takes the report and clears it, so an error is charged to one access. It clears
  // uncorrectable_ecc_error as well, which is why callers ask preserved_memory_is_usable before
  // it.
  if (cache_error_status.exchange(0) == 0) return true;
  error_flag = 1;
  return false;
}

// False when it may not have reached the memory.
bool store(void* field, const void* value, size_t size) {
  if (!preserved_memory_is_usable()) return false;
  stack_lock_guard lock;
  memcpy(field, value, size);
  return access_succeeded(cache.parity_write_error);
}
bool store(uint32_t& field, uint32_t value) { return store(&field, &value, sizeof value); }

// Raises dual_parity_error for an error that the memory has reported.
bool header_is_readable() {
  return preserved_memory_is_usable() && access_succeeded(cache.dual_parity_error);
}

void print_signature(const char* label, const char* signature) {
  debug_printf(0, label);
  for (uint32_t i = 0; i < cache_signature_size; i++) debug_printf(0, "%c", signature[i]);
  debug_printf(0, "\n");
}

}  // namespace

bool preserved_memory_is_usable() {
  return wcxc_size != 0 && !(cache_error_status & uncorrectable_ecc_error);
}

bool cache_signature_matches() {
  if (wcxc_size == 0) return false;
  // The header is fetched by DMA into a buffer instead of through header(), as the region may not
  // be mapped yet.
  const transfer_buffer copy(1024);
  if (!read_write_region(0, copy.bytes()) || !header_is_readable()) return false;
  const char* found = reinterpret_cast<const preserved_header*>(copy.bytes().data())->signature;
  if (memcmp(found, expected_cache_signature, cache_signature_size) == 0) return true;
  debug_printf(0, "Cache signature does not match expected value!\n");
  print_signature("       Expected cache signature: ", expected_cache_signature);
  print_signature("       Actual cache signature:   ", found);
  debug_printf(0, "\n");
  return false;
}

bool cache_data_matches_config() {
  // Without a configuration there is nothing that the data could contradict.
  if (!global_ris) return true;
  // The error check comes first, so fields from a failed memory aren't believed. A state from 2 to
  // 100 counts as written; 0, 1 and 101 don't.
  return header_is_readable() &&
         header().configuration_signature == global_ris->array.configuration_signature &&
         header().state >= state_written && header().state <= last_valid_state;
}

// Stops at the first store that fails, so the state isn't marked as written after a failed
// signature.
void write_cache_preserved_header() {
  if (!preserved_memory_is_usable()) return;
  stack_lock_guard lock;
  if (!store(header().signature, expected_cache_signature, cache_signature_size)) return;
  // A suspended cache may have lent the region to a transformation: then the signature stays whole
  // and the checkpoints are kept, so that a power loss can still be recovered from.
  if (!cache_has(cache_suspended)) {
    if (!store(header().signature, &disarmed_marker, sizeof disarmed_marker)) return;
    // What an earlier transformation, or the memory test, has left there is no checkpoint.
    for (expand_record& copy : header().checkpoint)
      memset(static_cast<void*>(&copy), 0, sizeof copy);
  }
  if (global_ris &&
      !store(header().configuration_signature, global_ris->array.configuration_signature)) {
    return;
  }
  store(header().state, state_written);
  if (global_ris) store(header().update_count, global_ris->array.updates_since_set_config);
}

void write_armed_signature() {
  if (!preserved_memory_is_usable()) return;
  // Four bytes are enough, as the rest of the signature is in place since
  // write_cache_preserved_header.
  store(header().signature, expected_cache_signature, sizeof disarmed_marker);
}

void clear_cache_status_lines() {
  if (wcxc_size == 0) return;
  stack_lock_guard lock;
  // The subtraction leaves out the header's share of the status lines.
  memset(cache_status_lines, 0, cache.num_status_lines * line_size - preserved_header_size);
  status_lines_are_inherited = false;
}

// The next start must not take another configuration's data for this one's.
void cache_store_config_signature() {
  if (!preserved_memory_is_usable()) return;
  stack_lock_guard lock;
  if (cache.wrong_configuration_signature) return;
  // The old records go before the new signature is stored; the other way round, a power loss in
  // between would present them as this configuration's.
  if (status_lines_are_inherited && !cache.not_enough_memory) clear_cache_status_lines();
  store(header().configuration_signature, global_ris->array.configuration_signature);
}

void cache_store_update_count(uint32_t count) {
  if (!preserved_memory_is_usable() || diags_retention_test_active) return;
  stack_lock_guard lock;
  if (cache.cache_test_in_pogress) return;
  // Data that is obsolete or foreign has to look so after another power loss, too.
  if (status_lines_are_inherited &&
      (cache.possible_obsolete_cache_data || !cache_data_matches_config())) {
    return;
  }
  store(header().update_count, count);
}

// A header that can't be read counts as obsolete. Otherwise the counts decide: 7 in the header
// against 9 in the image is obsolete, 9 against 9 isn't.
void cache_check_preserved_data_age() {
  stack_lock_guard lock;
  cache.possible_obsolete_cache_data =
      global_ris && preserved_data_found &&
      (!header_is_readable() || header().update_count < global_ris->array.updates_since_set_config);
}

void cache_store_expand_checkpoint(const expand_record& record) {
  if (!preserved_memory_is_usable()) return;
  // The copies are written one after the other, so an interrupted write spoils at most one and
  // load_expand_checkpoint can use the other.
  for (expand_record& copy : header().checkpoint) store(&copy, &record, sizeof record);
}

bool load_expand_checkpoint() {
  for (const expand_record& copy : header().checkpoint) {
    memcpy(&xp, &copy, sizeof xp);
    // Asked after the copy is made, since the memory reports an error through the access itself. A
    // bad read or a wrong sum moves on to the second copy.
    if (!header_is_readable() || sum_dwords32(&xp) != expand_record_sum) continue;
    if (xp.running || xp.buffer_size_in_512_blocks != 0 || xp.buffer != no_expand_buffer) {
      return true;
    }
    // A record with a good sum that shows no work settles the matter; the second copy isn't
    // consulted, and xp is reset.
    break;
  }
  xp = {};
  return false;
}
