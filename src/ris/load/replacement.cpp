#include "src/ris/load/replacement.h"

#include <algorithm>

#include "project_ostrel/locks.h"
#include "src/cli/print/debug_print.h"
#include "src/cli/print/severity.h"
#include "src/drive/common/drive_params.h"
#include "src/pal/device_table.h"
#include "src/pal/devices/entries.h"
#include "src/raid/common/geometry.h"
#include "src/ris/commands/config_change.h"
#include "src/ris/image/ris_metadata.h"
#include "src/ris/ris.h"

namespace {

constexpr uint8_t shift_of_512_bytes = 9;

bool is_member_or_spare(uint32_t drive, uint32_t unit) {
  return ris_drive_is_member(drive, unit) || ris_drive_is_spare(drive, unit);
}

bool fits_unit(uint32_t drive, const logical_cfg& unit) {
  const drive_params_entry& entry = drive_params[drive];
  const uint8_t mix = unit.drive_type_mix_allowance;
  return entry.logical_block_size_shift_factor == shift_of_512_bytes &&
         unit.offset_to_data % (uint64_t{1} << entry.physical_block_size_shift_factor) == 0 &&
         valid_drive_type_for_mix(drive, mix) &&
         ((mix != mix_sas && mix != mix_sata) || valid_replacement_for_hybrid_volume(unit, drive));
}

}  // namespace

uint64_t blocks_needed_for(const logical_cfg& unit) {
  return unit.offset_to_data + unit.blocks_per_drive + member_reserve_blocks;
}

bool valid_drive_type_for_mix(uint32_t drive, uint8_t mix) {
  if (drive >= MAX_BMIC_DRIVES || !drive_params[drive].drive_present) return false;
  const uint8_t type = pal_device(drive).DeviceType;
  switch (mix) {
    case mix_sas_hdd:
      return type == device_SAS && !drive_is_ssd(drive);
    case mix_sata_hdd:
      return type == device_SATA && !drive_is_ssd(drive);
    case mix_ssd:
      return drive_is_ssd(drive);
    case mix_sas_ssd:
      return type == device_SAS && drive_is_ssd(drive);
    case mix_sata_ssd:
      return type == device_SATA && drive_is_ssd(drive);
    case mix_sas:
      return type == device_SAS;
    case mix_sata:
      return type == device_SATA;
    case mix_nvme:
      return type == device_NVMe;
    default:
      return true;
  }
}

bool valid_replacement_type(uint32_t drive) {
  if (drive >= PALMGR.MaxDrivesOnCtlr) {
    log_alert("%s :INVALID DRIVE D%03u \n", "valid_replacement_type", drive);
    return false;
  }
  if (!global_ris) return true;
  for (const uint32_t unit : existing_units()) {
    if (is_member_or_spare(drive, unit) && !fits_unit(drive, ris_unit(unit))) return false;
  }
  return true;
}

bool valid_replacement_size(uint32_t drive, uint64_t* required_blocks) {
  uint64_t required = 0;
  for (const uint32_t unit : global_ris ? existing_units() : set_bits(0)) {
    if (is_member_or_spare(drive, unit)) {
      required = std::max(required, blocks_needed_for(ris_unit(unit)));
    }
  }
  if (required_blocks) *required_blocks = required;
  return drive < MAX_BMIC_DRIVES && drive_params[drive].blocks >= required;
}

bool valid_replacement_for_hybrid_volume(const logical_cfg& unit, uint32_t drive) {
  if (!is_mirror_level(unit.fault_tolerance_mode) || !(unit.more_unit_flags & unit_hybrid_mirror)) {
    return true;
  }
  constexpr const char* name = "valid_replacement_for_hybrid_volume";
  const uint32_t columns = unit.primary_drive_count;
  debug_printf(0, "%s: num_ways = %d\n", name, unit.raid1);
  debug_printf(0, "%s: logical->primary_drive_count = %d\n", name, columns);
  const std::span<const uint16_t> members = unit.members();
  const auto own = static_cast<size_t>(std::ranges::find(members, drive) - members.begin());
  if (own == members.size()) return true;  // a spare: which copy it will hold is not known yet

  uint32_t solid_state = 0;
  uint32_t rotating = 0;
  for (size_t position = own % columns; position < members.size(); position += columns) {
    if (position == own || !drive_params[members[position]].drive_present) continue;
    (drive_is_ssd(members[position]) ? solid_state : rotating)++;
  }
  debug_printf(0, "%s: ssd_count = %d, hdd_count = %d\n", name, solid_state, rotating);
  const uint32_t of_its_kind = drive_is_ssd(drive) ? solid_state : rotating;
  if (of_its_kind + 1 >= unit.raid1 && of_its_kind == solid_state + rotating) return false;
  debug_printf(0, "%s: returns TRUE \n", name);
  return true;
}

uint32_t move_drive_to_missing_position(uint32_t drive, uint8_t bay) {
  stack_lock_guard lock;
  const uint8_t box = drive_params[drive].box_index;
  const uint8_t wanted_bay = bay == own_bay ? drive_params[drive].phys_bay_in_box : bay;
  if (box >= box_count || wanted_bay == no_bay) return drive;

  const auto is_there = [&](const auto& record) {
    return record.box_index == box && record.phys_bay_in_box == wanted_bay;
  };
  for (uint32_t index = 0; index < PALMGR.MaxDrivesOnCtlr; index++) {
    if (index == drive || drive_params[index].drive_present || !ris_drive_is_configured(index)) {
      continue;
    }
    if (bay == own_bay ? is_there(global_ris->disk.device[index]) : is_there(drive_params[index])) {
      debug_printf(
          0, "D%03u moved to matching replacement index for missing drive at position D%03u\n",
          drive, index);
      PAL_MGR_MoveDeviceEntry(drive, index);
      return index;
    }
  }
  return drive;
}
