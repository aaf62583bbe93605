#include "src/ris/load/spare_movement.h"

#include <algorithm>
#include <bit>
#include <cstring>
#include <utility>

#include "hal_ostrel/misc/nvram/local_nvram.h"
#include "src/bkgnd/transformation.h"
#include "src/cli/print/debug_print.h"
#include "src/cli/print/severity.h"
#include "src/drive/common/drive_params.h"
#include "src/encl/common/boxes.h"
#include "src/hw/board/board.h"
#include "src/raid/common/geometry.h"
#include "src/ris/commands/config_change.h"
#include "src/ris/image/ris_metadata.h"
#include "src/ris/load/load_config.h"
#include "src/ris/load/reconcile.h"
#include "src/ris/load/replacement.h"
#include "src/ris/ris.h"
#include "src/ris/state/data_holders.h"

namespace {

// After the release of an oversized spare: it goes to the need that was given up, and a free drive
// takes its old place. Only then may another one be released.
constexpr uint32_t reassignments_of_an_exchange = 2;

enum class spare_fate : uint8_t { to_reassign, kept, reassigned, given_up };

// What the units ask of the spare at one index.
struct spare_record {
  uint64_t required_blocks;
  uint64_t units;
  uint8_t mix;
  bool needs_two_paths;
  bool is_data_member;
  bool unfit;  // too small, or of the wrong kind
  spare_fate fate;
};

struct spare_search {
  const config_load& load;
  spare_record spares[MAX_BMIC_DRIVES] = {};
  uint32_t taken = 0;  // a bit for each drive, like the next two
  uint32_t blank_candidates = 0;
  uint32_t used_candidates = 0;  // they carry a copy that lost the vote
  uint32_t reassignments_since_release = reassignments_of_an_exchange;
};

bool is_data_member(uint32_t drive) {
  for (const uint32_t unit : existing_units()) {
    if (has_bit(member_bitmap(ris_unit(unit)), drive) || ris_drive_is_old_member(drive, unit)) {
      return true;
    }
  }
  return false;
}

bool is_known_mix(uint8_t mix) {
  if (mix > mix_nvme) log_alert("Invalid drive type in logical.\n");
  return mix <= mix_nvme;
}

uint64_t smallest_member_blocks(const logical_cfg& cfg) {
  uint64_t smallest = 0;
  for (const uint32_t member : cfg.members()) {
    const uint64_t blocks = drive_params[member].blocks;
    if (blocks && (!smallest || blocks < smallest)) smallest = blocks;
  }
  return smallest;
}

// False for a unit whose drive types make no sense.
bool collect_requirements(spare_search& search) {
  for (const uint32_t unit : existing_units()) {
    const logical_cfg& cfg = ris_unit(unit);
    if (!(cfg.spare_status & spare_assigned)) continue;
    for (const uint32_t drive : set_bits(spare_bitmap(cfg))) {
      if (spare_serves_a_member(drive)) continue;
      const uint8_t mix = cfg.drive_type_mix_allowance;
      if (!is_known_mix(mix)) return false;
      spare_record& spare = search.spares[drive];
      spare.units |= uint64_t{1} << unit;
      spare.needs_two_paths |= (cfg.redundant_path_flags & paths_redundant) != 0;
      spare.mix = mix == mix_any ? uint8_t{mix_unspecified} : mix;
      spare.required_blocks = std::max(spare.required_blocks, smallest_member_blocks(cfg));
      spare.is_data_member = is_data_member(drive);
    }
  }
  return true;
}

bool has_lost_too_many_members(const logical_cfg& cfg) {
  const auto absent = [&cfg](uint32_t position) {
    return !drive_params[ris_drive_for(cfg.drive_map[position])].drive_present;
  };
  uint32_t absent_members = 0;
  uint32_t living_columns = 0;  // of a mirror
  for (uint32_t position = 0; position < cfg.physical_drive_count; position++) {
    if (absent(position)) {
      absent_members++;
    } else {
      living_columns |= 1u << position % cfg.primary_drive_count;
    }
  }
  switch (cfg.fault_tolerance_mode) {
    case raid_0:
      return absent_members > 0;
    case raid_mirror:
    case raid_n_way_mirror:
      return std::popcount(living_columns) < cfg.primary_drive_count;
    case raid_4:
    case raid_5:
    case raid_6:
      return absent_members > cfg.parity_drive_count;
    default:
      return false;
  }
}

// The spare is probably away together with the rest of its array.
bool all_its_units_are_down(uint32_t spare) {
  for (const uint32_t unit : existing_units()) {
    const logical_cfg& cfg = ris_unit(unit);
    const uint8_t state = cfg.volume_state;
    const bool down = state == volume_FAILED || state == volume_WRONG_REPLACE ||
                      state == volume_LOOSE_CABLE || state == volume_NOT_AVAILABLE ||
                      has_lost_too_many_members(cfg);
    if (map_has(cfg.spare_assignment_map, spare) && !down) return false;
  }
  return true;
}

// The spare stood in for a member when one of these units last served.
bool has_newest_data_of(uint64_t units, uint32_t spare) {
  for (const uint32_t unit : set_bits(units)) {
    if (has_bit(ris_spares_with_newest_data(unit), spare)) return true;
  }
  return false;
}

// True when some spare has to be reassigned.
bool check_spares(spare_search& search) {
  bool needed = false;
  for (uint32_t drive = 0; drive < MAX_BMIC_DRIVES; drive++) {
    spare_record& spare = search.spares[drive];
    if (!spare.units) continue;
    const bool present = drive_params[drive].drive_present;
    spare.unfit =
        present && !spare.is_data_member &&
        (drive_params[drive].blocks < spare.required_blocks || !spare_fits_mix(drive, spare.mix));
    const bool may_come_back =
        all_its_units_are_down(drive) || has_newest_data_of(spare.units, drive);
    const bool keep = !spare.is_data_member && (present ? !spare.unfit : may_come_back);
    if (keep) {
      spare.fate = spare_fate::kept;
      search.taken |= 1u << drive;
    }
    needed |= !keep;
  }
  return needed;
}

void collect_candidates(spare_search& search) {
  for (uint32_t drive = 0; drive < search.load.drives.size(); drive++) {
    if (!drive_params[drive].drive_present || ris_drive_is_new_or_old_member(drive, any_unit) ||
        drive_is_host_side(drive) || search.load.standing[drive] != drive_standing::free) {
      continue;
    }
    (search.load.drives[drive].ris ? search.used_candidates : search.blank_candidates) |= 1u
                                                                                          << drive;
  }
}

bool box_holds_member_of(uint32_t box, uint64_t units) {
  for (const uint32_t unit : set_bits(units)) {
    for (const uint32_t drive :
         set_bits(member_bitmap(ris_unit(unit)) | member_bitmap(ris_previous_unit(unit)))) {
      if (drive_params[drive].box_index == box) return true;
    }
  }
  return false;
}

bool box_suits(uint32_t drive, const spare_record& spare) {
  if (!board_can_have_two_paths() || !spare.needs_two_paths) return true;
  const uint32_t number = drive_params[drive].box_index;
  if (number >= box_count) return false;
  const SAS_ENCLOSURE_DATA& box = sas_enclosure[number];
  return box.present && box.flags & box_has_io_modules &&
         (box.num_io_module > 1 || box_holds_member_of(number, spare.units));
}

bool suits(uint32_t drive, const spare_record& spare) {
  return box_suits(drive, spare) && spare_fits_mix(drive, spare.mix);
}

uint32_t free_candidates(const spare_search& search) {
  return (search.blank_candidates | search.used_candidates) & ~search.taken;
}

uint32_t find_by_serial_number(const spare_search& search, uint32_t index) {
  const ris_device& known = global_ris->disk.device[index];
  if (!(known.flags & ris_device_spare)) return no_such_drive;
  for (const uint32_t drive : set_bits(free_candidates(search))) {
    // At its old index the drive has just been found unfit.
    if (drive != index && suits(drive, search.spares[index]) &&
        memcmp(known.identity, drive_params[drive].serial_number, sizeof known.identity) == 0) {
      return drive;
    }
  }
  return no_such_drive;
}

uint32_t best_fit(uint32_t candidates, const spare_record& spare) {
  uint32_t best = no_such_drive;
  for (const uint32_t drive : set_bits(candidates)) {
    const uint64_t blocks = drive_params[drive].blocks;
    if (blocks < spare.required_blocks || !suits(drive, spare)) continue;
    if (best == no_such_drive || blocks < drive_params[best].blocks) best = drive;
  }
  return best;
}

uint32_t find_drive_for(const spare_search& search, uint32_t index) {
  uint32_t drive = find_by_serial_number(search, index);
  for (const uint32_t candidates : {search.blank_candidates, search.used_candidates}) {
    if (drive == no_such_drive) drive = best_fit(candidates & ~search.taken, search.spares[index]);
  }
  return drive;
}

// In the layouts of these units. `successor` may be no_such_drive.
void replace_spare(uint64_t units, uint32_t spare, uint32_t successor) {
  for (const uint32_t unit : set_bits(units)) {
    for (logical_cfg* cfg : {&ris_unit(unit), &ris_previous_unit(unit)}) {
      remove_spare(*cfg, spare);
      if (successor == no_such_drive) continue;
      map_add(cfg->spare_assignment_map, successor);
      cfg->drive_state[successor] = drive_rebuilding;
      cfg->spare_status |= spare_assigned;
    }
  }
}

// The drive was a spare itself, of no use to its own units. They get the old spare in exchange, and
// their need goes on under its index.
void exchange_needs(spare_search& search, uint32_t index, uint32_t drive) {
  spare_record& served = search.spares[index];
  spare_record& waiting = search.spares[drive];
  waiting.units &= ~served.units;
  replace_spare(waiting.units, drive, served.is_data_member ? no_such_drive : index);
  std::swap(served.is_data_member, waiting.is_data_member);
  std::swap(served, waiting);
}

void reassign(spare_search& search, uint32_t index, uint32_t drive) {
  spare_record& spare = search.spares[index];
  replace_spare(spare.units, index, drive);
  spare.fate = spare_fate::reassigned;
  spare.unfit = false;
  search.taken |= 1u << drive;
  ris_load_status |= load_status_drives_moved;
  if (search.spares[drive].unfit) exchange_needs(search, index, drive);
  if (search.reassignments_since_release++ < reassignments_of_an_exchange) {
    debug_printf(0, "   Spare at 0x%X re-assigned\n", drive);
  }
}

uint32_t neediest_spare(const spare_search& search, uint8_t mix) {
  uint32_t neediest = no_such_drive;
  for (uint32_t index = 0; index < MAX_BMIC_DRIVES; index++) {
    const spare_record& spare = search.spares[index];
    if (!spare.units || spare.fate != spare_fate::to_reassign) continue;
    if (spare.mix != mix && spare.mix != mix_unspecified) continue;
    if (neediest == no_such_drive ||
        spare.required_blocks > search.spares[neediest].required_blocks) {
      neediest = index;
    }
  }
  return neediest;
}

// A kept spare that is large enough for a need that was given up, and whose own units a free drive
// can serve.
uint32_t find_oversized_spare(const spare_search& search) {
  uint64_t smallest_need = UINT64_MAX;
  for (const spare_record& spare : search.spares) {
    if (spare.fate == spare_fate::given_up) {
      smallest_need = std::min(smallest_need, spare.required_blocks);
    }
  }
  uint64_t largest_free = 0;
  for (const uint32_t drive : set_bits(free_candidates(search))) {
    largest_free = std::max(largest_free, drive_params[drive].blocks);
  }
  uint32_t largest = no_such_drive;
  for (uint32_t index = 0; index < MAX_BMIC_DRIVES; index++) {
    const spare_record& spare = search.spares[index];
    const uint64_t blocks = drive_params[index].blocks;
    if (spare.fate != spare_fate::kept || blocks <= spare.required_blocks ||
        blocks < smallest_need || largest_free < spare.required_blocks ||
        has_newest_data_of(spare.units, index)) {
      continue;
    }
    if (largest == no_such_drive || blocks > drive_params[largest].blocks) largest = index;
  }
  return largest;
}

bool release_oversized_spare(spare_search& search) {
  if (search.reassignments_since_release < reassignments_of_an_exchange) return false;
  const uint32_t index = find_oversized_spare(search);
  if (index == no_such_drive) return false;
  for (spare_record& spare : search.spares) {
    if (spare.fate == spare_fate::given_up) spare.fate = spare_fate::to_reassign;
  }
  search.spares[index].fate = spare_fate::to_reassign;
  search.taken &= ~(1u << index);
  search.reassignments_since_release = 0;
  debug_printf(0, "Spare Exchange Attempt: Oversized spare 0x%X released\n", index);
  return true;
}

// True when a spare has found another drive.
bool re_assign_spares(spare_search& search) {
  debug_printf(0, "%s: spare drive reassignment triggered\n", "re_assign_spares");
  collect_candidates(search);
  bool reassigned = false;
  for (uint8_t mix = mix_sas_hdd; mix <= mix_nvme; mix++) {
    while (true) {
      const uint32_t index = neediest_spare(search, mix);
      if (index == no_such_drive) {
        if (!release_oversized_spare(search)) break;
      } else if (const uint32_t drive = find_drive_for(search, index); drive != no_such_drive) {
        reassign(search, index, drive);
        reassigned = true;
      } else {
        search.spares[index].fate = spare_fate::given_up;
      }
    }
  }
  return reassigned;
}

}  // namespace

bool spare_serves_a_member(uint32_t spare) {
  for (const uint32_t unit : existing_units()) {
    for (const uint32_t member : ris_unit(unit).members()) {
      if (member != spare && ris_drive_for(member) == spare) return true;
    }
  }
  return false;
}

bool spare_fits_mix(uint32_t drive, uint8_t mix) {
  return is_known_mix(mix) && valid_drive_type_for_mix(drive, mix);
}

void remove_spare(logical_cfg& unit, uint32_t spare) {
  map_remove(unit.spare_assignment_map, spare);
  if (!spare_bitmap(unit)) unit.spare_status &= ~(spare_assigned | spare_available);
  if (unit.drive_state[spare] == drive_rebuilding && !ris_drive_in_cfg(spare, &unit)) {
    unit.drive_state[spare] = drive_failed;
  }
}

void remove_spares_that_are_members(serving_spares serving) {
  for (const uint32_t unit : existing_units()) {
    for (const uint32_t spare : set_bits(spare_bitmap(ris_unit(unit)))) {
      if (serving == serving_spares::keep && spare_serves_a_member(spare)) continue;
      if (is_data_member(spare)) replace_spare(uint64_t{1} << unit, spare, no_such_drive);
    }
  }
}

void handle_spare_movement(config_load& load) {
  spare_search search = {load};
  const bool understood = collect_requirements(search);
  remove_spares_that_are_members(serving_spares::keep);
  if (!understood || !(local_nvram_image.hal.more_nvram_flags & more_nvram_flag_spares)) return;
  const bool lost_to_units = std::ranges::any_of(search.spares, &spare_record::is_data_member);
  if (!check_spares(search)) return;

  const bool reassigned = re_assign_spares(search);
  if (lost_to_units) {
    ris_load_status |= load_status_drives_moved;
    ris_load_flags |= load_flag_spares_reassigned;
  }
  if (!reassigned && !lost_to_units) return;
  debug_printf(0, "\n\n%s RIS Update needed, Moved Spare\n", "handle_spare_movement");
  load.ris_update_needed = true;
}
