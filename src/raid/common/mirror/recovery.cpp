// What one copy cannot give, another one does: for a failed read, a bad block, a new drive.
#include "project_ostrel/locks.h"
#include "src/bkgnd/rebuild.h"
#include "src/core/read_write_cdb.h"
#include "src/drive/common/drive_params.h"
#include "src/parse/recovery/bad_blocks.h"
#include "src/parse/recovery/recovery_resources.h"
#include "src/raid/common/members.h"
#include "src/raid/common/mirror/operations.h"
#include "src/raid/common/redundancy.h"
#include "src/ris/ris.h"

namespace {

constexpr uint32_t attempts_per_copy = 2;

// The drive of the copy that lies `step` copies behind the position, going round.
uint16_t further_copy(const logical_cfg& unit, uint32_t position, uint32_t step) {
  const uint32_t other = (position + step * unit.primary_drive_count) % unit.physical_drive_count;
  return service_of(unit, unit.drive_map[other]).reader();
}

// Into the failed request's own memory.
bool read_again_from(uint16_t drive, const preq_struct& failed, uint32_t unit_number,
                     logical_cfg& unit) {
  preq_struct& read = *recovery().member[0];
  recovery_copy_request(read, failed);
  read.drive = read.actual_drive = drive;
  request_chain chain;
  chain.append(read);
  run_recovery_reads(chain, failed, unit_number, unit);
  const bool served = !has_failed(read);
  recovery_release_copy(read);
  return served;
}

bool raid1_read_other_copy(const preq_struct& failed, uint32_t unit_number, logical_cfg& unit) {
  const uint32_t position = raid_member_position(unit, failed.drive);
  if (position == no_position) return false;
  for (uint32_t step = 1; step < copy_count(unit); step++) {
    const uint16_t drive = further_copy(unit, position, step);
    for (uint32_t i = 0; i < attempts_per_copy && unit.drive_state[drive] == drive_good; i++) {
      if (read_again_from(drive, failed, unit_number, unit)) return true;
    }
  }
  return false;
}

// A drive that predicts its failure is spared if there is another; members go before substitutes.
uint32_t raid1_find_rebuild_source(const logical_cfg& unit, const column_copies& copies) {
  for (const bool ailing_too : {false, true}) {
    const auto serves = [&](uint32_t drive) {
      return unit.drive_state[drive] == drive_good &&
             (ailing_too || !drive_params[drive].predictive_failure_logged);
    };
    for (const uint16_t member : copies) {
      if (serves(member)) return member;
    }
    for (const uint16_t member : copies) {
      if (serves(ris_drive_for(member))) return ris_drive_for(member);
    }
  }
  return no_rebuild_drive;
}

enum class rebuild_targets : uint8_t { lost_copies, any_substitute };

bool choose_in_column(const logical_cfg& unit, uint32_t column, rebuild_targets targets) {
  const column_copies copies(unit, column);
  rebuild_consider(copies[0]);
  const uint32_t source = raid1_find_rebuild_source(unit, copies);
  if (source == no_rebuild_drive) return false;
  const bool any_substitute = targets == rebuild_targets::any_substitute;
  for (const uint16_t member : copies) {
    if (any_substitute || !rebuild_may_choose(unit, member)) continue;
    rebuild_choose(member, member, source);
    return true;
  }
  for (const uint16_t member : copies) {
    if (!any_substitute && unit.drive_state[member] != drive_failed) continue;
    if (!rebuild_may_choose(unit, ris_drive_for(member))) continue;
    rebuild_choose(ris_drive_for(member), member, source);
    return true;
  }
  return false;
}

// A spare may take another member's place meanwhile.
column_copies copies_of_drive_rebuilding(const logical_cfg& unit) {
  stack_lock_guard lock;
  return {unit, raid_member_position(unit, rebuild_state.drive_rebuilding)};
}

}  // namespace

void raid1_recover_read(preq_struct& failed, uint32_t unit_number, logical_cfg& unit,
                        bool& redundant_write) {
  if (is_drive_write(failed)) return recover_redundant_write(failed, unit, redundant_write);
  const bool served = is_drive_read(failed) && raid1_read_other_copy(failed, unit_number, unit);
  failed.driver_status = served ? NON_FATAL_ERROR : FATAL_ERROR;
}

uint8_t raid1_regenerate_sector(uint32_t drive, uint64_t block, uint8_t, logical_cfg& unit,
                                preq_struct*) {
  const uint32_t position = raid_member_position(unit, drive);
  if (position == no_position || !in_member_extent(unit, block)) return FATAL_ERROR;
  if (read_block_from_twin(unit, position, drive, block)) return 0;
  for (uint32_t step = 1; step < copy_count(unit); step++) {
    const uint16_t other = further_copy(unit, position, step);
    if (unit.drive_state[other] != drive_good) continue;
    if (const uint8_t status = drive_read_block(other, block); !command_failed(status)) {
      return status;
    }
  }
  return FATAL_ERROR;
}

void raid1_choose_rebuild_drives(logical_cfg& unit) {
  for (const auto targets : {rebuild_targets::lost_copies, rebuild_targets::any_substitute}) {
    for (uint32_t column = 0; column < unit.primary_drive_count; column++) {
      if (choose_in_column(unit, column, targets)) return;
    }
  }
  rebuild_state.drive_rebuilding = no_rebuild_drive;
}

uint32_t raid1_rebuild_step() {
  const logical_cfg& unit = *rebuild_cfg;
  uint32_t result = run_row_operation(rebuild_row(rebuild_state.source_drive));
  const auto try_instead = [&](uint32_t drive) {
    if (result != row_read_failed || drive == rebuild_state.source_drive) return;
    if (unit.drive_state[drive] == drive_good) result = run_row_operation(rebuild_row(drive));
  };
  const column_copies copies = copies_of_drive_rebuilding(unit);
  for (const uint16_t member : copies) try_instead(member);
  for (const uint16_t member : copies) {
    if (ris_drive_for(member) != member) try_instead(ris_drive_for(member));
  }
  return result;
}
