// The image's table of boxes against the boxes that are there. Drive indexes behind an expander are
// given out by box, so the boxes that are present may have taken those of one that is missing.
#include "src/encl/common/boxes.h"

#include <algorithm>
#include <array>
#include <bit>
#include <cstring>
#include <numeric>

#include "project_ostrel/identity.h"
#include "src/base/byte_order.h"
#include "src/cli/print/debug_print.h"
#include "src/cli/print/severity.h"
#include "src/drive/common/connector_mode.h"
#include "src/drive/common/drive_params.h"
#include "src/hw/board/board.h"
#include "src/pal/device_table.h"
#include "src/pal/devices/expanders.h"
#include "src/resource/memory.h"
#include "src/ris/commands/config_change.h"
#include "src/ris/image/device_records.h"
#include "src/ris/image/ris_metadata.h"
#include "src/ris/load/reconcile.h"
#include "src/ris/load/replacement.h"
#include "src/ris/ris.h"

namespace {

// Matches the boxes recorded in the image with those present and settles which numbers and drive
// indexes they get. make_room_for_missing_boxes has to run first: it finds absent boxes with
// configured drives, plans new places for the present boxes that stand in their way, and moves the
// tables only if the whole plan fits. It also notes replaced boxes in the config_load, and
// update_box_table needs that to bring the recorded table in line with the hardware. Both work on
// global_ris, and sets of boxes or drives are 32-bit maps.
constexpr uint32_t no_such_box = box_count;

ris_box& recorded(uint32_t box) { return global_ris->disk.box[box]; }
bool is_recorded(uint32_t box) { return recorded(box).flags & ris_box_present; }

// Boxes with these protocols are not looked up by address; see find_only_backplane.
bool is_direct(uint32_t protocol) {
  return protocol == box_SGPIO || protocol == box_I2C || protocol == box_I2C_TARVO;
}

// A bit for each drive; indexes that the controller does not have are left out.
uint32_t drive_range(uint32_t first, uint32_t count) {
  // The shift is done in 64 bits because an end of 32 would overflow a 32-bit one. For first 30
  // and count 4 the end is cut to 32, which leaves bits 30 and 31. A count of 0 gives an empty
  // map.
  const auto below = [](uint32_t end) { return (uint64_t{1} << std::min(end, 32u)) - 1; };
  return static_cast<uint32_t>(below(first + count) & ~below(first));
}
template <class Box>
uint32_t drives_of(const Box& box) {
  return drive_range(box.starting_drive_index, box.num_drive_entries);
}

// Drives outside the units don't count, so no room is kept for a box that holds only such drives.
uint32_t configured_drives() {
  uint32_t drives = 0;
  for (const uint32_t unit : existing_units()) drives |= ris_unit_drive_bitmap(unit);
  return drives;
}

// The record keeps two characters, and the brand decides which of the live name they are. For a
// live name "1AB" the record must read "1A" if the first three bytes of the brand match, otherwise
// "1B".
bool has_connector_of(const SAS_ENCLOSURE_DATA& box, const ris_box& record) {
  const bool own_brand = memcmp(ctlr_identity.brand, server_brand, 3) == 0;
  return record.connector_name[0] == box.connector_name[0] &&
         record.connector_name[1] == box.connector_name[own_brand ? 1 : 2];
}

// The range test has to come first, as callers pass indexes straight from the enclosure's list.
bool is_present_expander(uint32_t device) {
  return device < device_count && pal_device(device).DeviceType == device_EXP &&
         pal_device(device).DevPresStatus == 1;
}

bool expander_matches(uint32_t device, const ris_box& record) {
  if (!is_present_expander(device)) return false;
  const PAL_EXP_INFO& info = expander_info(device);
  // The flag decides both the byte order of the stored address and what it is compared with: here
  // big-endian, against the box ID that the expander reports, and nothing else.
  if (record.flags & ris_box_address_reported) {
    return info.Flags & expander_reported_box_id_valid &&
           info.BoxID == from_bytes<be64>(record.sas_address);
  }
  // Without the flag the address is little-endian and may be the expander's own, or lead to its
  // box ID once reduced to its base. A box ID of 0 is no match, whatever the base is.
  const uint64_t address = from_bytes<le64>(record.sas_address);
  return address == device_path(device).WWN ||
         (info.BoxID && info.BoxID == PAL_API_SasAddressBase(address, pal_device(device).NumPhys));
}

// One matching expander is enough, so a box is still found when another of its expanders is gone.
bool box_matches(const SAS_ENCLOSURE_DATA& box, const ris_box& record) {
  return box.num_expanders && std::ranges::any_of(box.exp_dev_index, [&record](uint32_t device) {
           return expander_matches(device, record);
         });
}

// Searches by address over all numbers, since the box may have come up at another one. no_such_box
// is one past the last number, so range checks against box_count catch it.
uint32_t find_box(const ris_box& record) {
  if (from_bytes<le64>(record.sas_address) == 0) return no_such_box;
  for (uint32_t number = 0; number < box_count; number++) {
    const SAS_ENCLOSURE_DATA& box = sas_enclosure[number];
    // An unmanaged box must also have the recorded number of drive entries.
    const bool same_kind =
        box.protocol == box_SES ||
        (box.protocol == box_unmanaged && box.num_drive_entries == record.num_drive_entries);
    if (box.present && !box_is_hba_exposed(number) && same_kind && box_matches(box, record)) {
      return number;
    }
  }
  return no_such_box;
}

// The box at this number is another one, but holds the drives of the recorded one.
bool valid_replacement_box(uint32_t number, std::span<const drive_ris_data> drives,
                           const ris_metadata& winner) {
  const SAS_ENCLOSURE_DATA& box = sas_enclosure[number];
  const ris_box& record = recorded(number);
  if (!box.present || box_is_hba_exposed(number) || !record.num_drive_entries) return false;
  // The last index, inclusive: 8 with 12 entries gives 19, so there must be at least 20 drives.
  // The test above for 0 entries keeps this from falling below the start.
  const uint32_t last = record.starting_drive_index + record.num_drive_entries - 1u;
  if (last >= drives.size()) {
    log_error("%s D%03u max=%u\n", "valid_replacement_box", last, PALMGR.MaxDrivesOnCtlr);
    return false;
  }
  const uint32_t range = drives_of(record);
  const uint32_t configured = configured_drives();
  // The box must share indexes with the record and cover its configured drives. With 8 to 19
  // recorded and 8 to 15 present, one configured drive at 17 rules it out.
  if (!(range & drives_of(box)) || range & ~drives_of(box) & configured) return false;
  for (uint32_t drive = 0; drive < drives.size(); drive++) {
    const uint32_t claimed = drives[drive].bmic_index;
    if (has_bit(range, drive)) {
      // A drive in the range whose own image places it outside the range came from elsewhere.
      // Drives without an image don't count against the box.
      if (drives[drive].ris && !has_bit(range, claimed)) return false;
    } else if (drives[drive].ris == &winner && has_bit(range & configured, claimed) &&
               !drive_params[claimed].drive_present) {
      // A drive of the latest image belongs in this range but sits outside it, and its place is
      // empty. So the recorded drives are somewhere else, not in this box.
      return false;
    }
  }
  return true;
}

// A recorded SES box that isn't found is either replaced, and the box at its number keeps number
// and indexes; or missing, if it has configured drives; or neither, and then no room is made for
// it.
uint32_t find_missing_boxes(config_load& load, const ris_metadata& winner) {
  uint32_t missing = 0;
  for (uint32_t box = 0; box < box_count; box++) {
    const ris_box& record = recorded(box);
    if (!is_recorded(box) || record.protocol != box_SES || find_box(record) != no_such_box)
      continue;
    if (valid_replacement_box(box, load.drives, winner)) {
      debug_printf(0, "Box %u replacement detected!\n", box);
      load.replaced_boxes |= 1u << box;
    } else if (drives_of(record) & configured_drives()) {
      missing |= 1u << box;
    }
  }
  return missing;
}

// Where the present boxes and their drives go.
struct box_plan {
  uint32_t missing;  // a bit for each box, like the next
  uint32_t needing_new_indexes = 0;
  // The direct-attached indexes are reserved from the start, so no box behind an expander is moved
  // onto them.
  uint32_t reserved_indexes = drive_range(0, PALMGR.MaxDirectAttachDevices);
  // Both maps lead from the present number to the new one. They must hold the identity before
  // planning starts: the planners write only what they place, and move_entries takes an equal
  // number as staying.
  std::array<uint8_t, box_count> box_number = {};
  std::array<uint8_t, device_count> drive_index = {};
};

// An external box gets the first free number from its own upwards. If box 2 is missing and others
// are present at 2 and 3, they go to 3 and 4; their order is kept.
bool plan_box_numbers(box_plan& plan) {
  if (encl_count_boxes(nullptr) + std::popcount(plan.missing) > box_count) return false;
  uint32_t taken = plan.missing;
  for (const uint32_t box : set_bits(plan.missing))
    plan.reserved_indexes |= drives_of(recorded(box));
  // Internal boxes keep their numbers, so these must all be taken before the first external box
  // looks for one.
  for (uint32_t box = 0; box < box_count; box++) {
    if (sas_enclosure[box].present && !sas_enclosure[box].external) taken |= 1u << box;
  }
  for (uint32_t box = 0; box < box_count; box++) {
    const SAS_ENCLOSURE_DATA& present = sas_enclosure[box];
    if (!present.present || !present.external) continue;
    uint32_t number = box;
    while (has_bit(taken, number)) number++;
    // Fails even if a lower number is free, because boxes only move up.
    if (number >= box_count) return false;
    taken |= 1u << number;
    plan.box_number[box] = static_cast<uint8_t>(number);
    // A box that keeps its number still needs new indexes if its drives overlap those of a missing
    // box or of one already placed.
    if (number != box || drives_of(present) & plan.reserved_indexes) {
      plan.needing_new_indexes |= 1u << box;
    } else {
      plan.reserved_indexes |= drives_of(present);
    }
  }
  return true;
}

// Gives each box that moves the lowest free run of indexes after the previous one. With indexes up
// to 19 reserved, a box with 4 drives at 8 to 11 gets 20 to 23.
bool plan_drive_indexes(box_plan& plan) {
  uint32_t first = PALMGR.MaxDirectAttachDevices;
  for (const uint32_t number : set_bits(plan.needing_new_indexes)) {
    const SAS_ENCLOSURE_DATA& box = sas_enclosure[number];
    const uint32_t count = box.num_drive_entries;
    while (drive_range(first, count) & plan.reserved_indexes) first++;
    // The search above ends at 32 at the latest, where drive_range is empty, so running out of
    // indexes shows only here.
    if (first + count > PALMGR.MgmtDevEndIndex) return false;
    for (const uint32_t drive : set_bits(drives_of(box))) {
      // Keeps the drive's offset within the box: with a start of 8 and first at 20, drive 9
      // becomes 21.
      plan.drive_index[drive] = static_cast<uint8_t>(first + drive - box.starting_drive_index);
    }
    first += count;
  }
  return true;
}

// Moves each entry to its planned place, and calls `vacate` for the places that nothing moves to.
template <class Entry, size_t size, class Vacate>
void move_entries(Entry* table, const std::array<uint8_t, size>& places, Vacate vacate) {
  // Moves can chain, as in 2 to 3 and 3 to 4, so they read from a copy; in place, the first would
  // overwrite the source of the second.
  auto* before = static_cast<Entry*>(__mem_alloc(LPRAM, true, size * sizeof(Entry)));
  std::copy_n(table, size, before);
  uint32_t vacated = 0;
  uint32_t filled = 0;
  for (uint32_t from = 0; from < size; from++) {
    if (places[from] == from) continue;
    table[places[from]] = before[from];
    vacated |= 1u << from;
    filled |= 1u << places[from];
  }
  // In that example 2 and 3 are vacated, 3 and 4 filled, and only 2 is cleared.
  for (const uint32_t place : set_bits(vacated & ~filled)) vacate(place);
  __mem_free(LPRAM, before);
}

void move_boxes(const box_plan& plan) {
  for (const uint32_t number : set_bits(plan.needing_new_indexes)) {
    SAS_ENCLOSURE_DATA& box = sas_enclosure[number];
    // This reads the table by present numbers, so it has to precede the move below. A box without
    // drives keeps its start, as no index was planned for it.
    if (drives_of(box)) box.starting_drive_index = plan.drive_index[box.starting_drive_index];
    PALMGR.NextBoxIndex = std::max<uint8_t>(PALMGR.NextBoxIndex, plan.box_number[number] + 1);
  }
  move_entries(sas_enclosure, plan.box_number,
               [](uint32_t box) { memset(&sas_enclosure[box], 0, sizeof sas_enclosure[box]); });
}

// A missing box keeps its position on its connector, too.
void number_boxes_on_connectors(uint32_t missing) {
  // Works upwards on the table as moved, because each position builds on the final ones of the
  // boxes before it.
  for (uint32_t number = 0; number < box_count; number++) {
    SAS_ENCLOSURE_DATA& box = sas_enclosure[number];
    if (!box.present) continue;
    for (const SAS_ENCLOSURE_DATA& earlier : std::span(sas_enclosure).first(number)) {
      if (earlier.present &&
          memcmp(earlier.connector_name, box.connector_name, sizeof box.connector_name) == 0) {
        box.box_on_port = std::max<uint8_t>(box.box_on_port, earlier.box_on_port + 1);
      }
    }
    if (box.protocol == box_unmanaged) continue;
    // If a missing box with a lower number was at position 1 of this connector and the present box
    // also claims 1, the present one becomes 2.
    for (const uint32_t gone : set_bits(missing & ((1u << number) - 1))) {
      if (has_connector_of(box, recorded(gone)) && recorded(gone).box_on_port == box.box_on_port) {
        box.box_on_port++;
      }
    }
  }
}

void move_drives(const box_plan& plan, std::span<drive_ris_data> records) {
  void* acl_buffers[MAX_BMIC_DRIVES];  // they belong to the index, not to the drive
  for (uint32_t drive = 0; drive < MAX_BMIC_DRIVES; drive++) {
    acl_buffers[drive] = drive_params[drive].acl_buffer;
  }
  move_entries(PALMGR.PALDeviceInfo, plan.drive_index, [](uint32_t device) {
    memset(&pal_device(device), 0, sizeof(PAL_DEVICE_INFO));
    pal_device(device).DeviceType = device_NOT_ATTACHED;
  });
  move_entries(drive_params, plan.drive_index, [](uint32_t drive) {
    drive_params_clear_entry(drive, entry_part::all, entry_buffers::keep);
  });
  // The moves carried the buffer pointers along with the entries, so each goes back to its index.
  // Otherwise two entries could share one buffer.
  for (uint32_t drive = 0; drive < MAX_BMIC_DRIVES; drive++) {
    drive_params[drive].acl_buffer = acl_buffers[drive];
  }
  std::array<uint8_t, MAX_BMIC_DRIVES> places = plan.drive_index;
  // The records move only if there is one for each drive; a shorter span would be overrun by the
  // copy in move_entries.
  if (records.size() == places.size()) {
    move_entries(records.data(), places, [records](uint32_t drive) { records[drive] = {}; });
  }
}

// Runs after the tables have moved, so the loop finds devices at their new indexes while the
// numbers stored in them are still old. Running it twice would renumber them twice.
void rewrite_references(const box_plan& plan) {
  const auto renumber = [](auto& number, const auto& places) {
    // Numbers outside the table, such as those that stand for no drive or box, stay as they are.
    if (number < places.size()) number = places[number];
  };
  for (uint32_t device = 0; device < device_count; device++) {
    if (drive_or_non_disk_present(device))
      renumber(drive_params[device].box_index, plan.box_number);
    if (!is_present_expander(device)) continue;
    PAL_EXP_INFO& info = expander_info(device);
    renumber(info.DefaultBoxIndex, plan.box_number);
    for (uint16_t& index : info.AssignedPhytoIndex) renumber(index, plan.drive_index);
    for (uint16_t& index : pal_device(device).PhytoIndex) renumber(index, plan.drive_index);
  }
}

// When the box comes back, its expander finds its number and its drives' indexes here.
void remember_as_failed_expander(uint32_t box) {
  const auto entry = std::ranges::find_if(
      PAL_FEI, [](const failed_expander& known) { return !(known.Flags & failed_expander_valid); });
  // With all entries in use, the box isn't remembered.
  if (entry == std::end(PAL_FEI)) return;
  const ris_box& record = recorded(box);
  entry->WWN = entry->BoxID = record.flags & ris_box_address_reported
                                  ? uint64_t{from_bytes<be64>(record.sas_address)}
                                  : uint64_t{from_bytes<le64>(record.sas_address)};
  entry->DefaultBoxIndex = static_cast<uint8_t>(box);
  for (uint32_t phy = 0; phy < device_phy_limit; phy++) {
    // A record with start 8 and 12 entries gives phy 0 index 8 and phy 11 index 19; from phy 12 on
    // there is none.
    entry->AssignedPhytoIndex[phy] = static_cast<uint16_t>(
        phy < record.num_drive_entries ? record.starting_drive_index + phy : UINT16_MAX);
  }
  entry->UpdateCntr++;
  entry->Flags = failed_expander_valid | failed_expander_indexes_in_order;
}

void report_missing_boxes(uint32_t missing) {
  debug_printf(0, "\nFollowing boxes with configured drives missing:\n");
  for (const uint32_t box : set_bits(missing)) {
    const ris_box& record = recorded(box);
    remember_as_failed_expander(box);
    sas_enclosure[box].active_io_module = no_io_module;
    debug_printf(0, "  Box %02u: %.*s[%02u] D%03u - D%03u\n", box, 2, record.connector_name,
                 record.box_on_port, record.starting_drive_index,
                 record.starting_drive_index + record.num_drive_entries - 1);
  }
  debug_printf(0, " (present boxes and drives moved to accommodate the above!)\n\n");
}

// How the records of the image relate to the present boxes. The words have a bit for each box.
struct box_matching {
  uint32_t replaced;
  uint32_t reserved = 0;  // records whose box has not been found
  uint32_t occupied = 0;  // records at whose number there may be another box
  // Counted by the number of the present box, not by that of the record that led to it.
  uint32_t to_rewrite = 0;
  uint32_t with_missing_drives = 0;
  // Starts as the identity; a record whose box turned up at another number gets that number.
  std::array<uint8_t, box_count> box_of_record = {};

  // `box` may be no_such_box.
  void assign(uint32_t record, uint32_t box) {
    if (box != no_such_box) {
      box_of_record[record] = static_cast<uint8_t>(box);
      to_rewrite |= 1u << box;
    } else if (!has_bit(replaced, record)) {
      // A replaced box isn't reserved: its drives go on using the box that now has its number.
      reserved |= 1u << record;
    }
  }
};

void match_absent_box(box_matching& matching, uint32_t number) {
  const ris_box& record = recorded(number);
  const uint32_t found = record.protocol == box_SES ? find_box(record) : no_such_box;
  matching.assign(number, found);
  if (found != no_such_box) return;
  // The empty live entry takes over the recorded connector and position, so it still tells where
  // the absent box belongs.
  SAS_ENCLOSURE_DATA& box = sas_enclosure[number];
  memset(box.connector_name, 0, sizeof box.connector_name);
  memcpy(box.connector_name, record.connector_name, sizeof record.connector_name);
  box.box_on_port = record.box_on_port;
}

// Backplanes have no address: only a single one can be recognised.
uint32_t find_only_backplane(uint32_t number) {
  for (uint32_t other = 0; other < box_count; other++) {
    if (other != number && is_recorded(other) && is_direct(recorded(other).protocol)) {
      return no_such_box;
    }
  }
  const auto boxes = std::span(sas_enclosure).first(box_count);
  // If none is found the difference is box_count, which is no_such_box.
  return static_cast<uint32_t>(
      std::ranges::find_if(boxes, is_direct, &SAS_ENCLOSURE_DATA::protocol) - boxes.begin());
}

void match_present_box(box_matching& matching, uint32_t number) {
  const ris_box& record = recorded(number);
  const SAS_ENCLOSURE_DATA& box = sas_enclosure[number];
  const bool was_direct = is_direct(record.protocol);
  bool changed = true;
  // A managed box where a backplane was recorded counts as unchanged if the connector is the same.
  if (was_direct && !is_direct(box.protocol)) {
    changed = memcmp(box.connector_name, record.connector_name, sizeof record.connector_name) != 0;
  } else if (!is_direct(box.protocol) && box_matches(box, record)) {
    changed =
        !has_connector_of(box, record) || box.starting_drive_index != record.starting_drive_index;
  } else {
    // Another box has this number, so the record looks for its own elsewhere. A backplane recorded
    // as one comes here, too, and may find itself.
    matching.occupied |= 1u << number;
    matching.assign(number, was_direct ? find_only_backplane(number) : find_box(record));
  }
  if (changed) matching.to_rewrite |= 1u << number;
}

uint8_t device_type_for(uint8_t mix) {
  if (mix == mix_sas_hdd || mix == mix_sas_ssd || mix == mix_sas) return device_SAS;
  return mix == mix_nvme ? device_NVMe : device_SATA;
}

// Tools show what kind of drive is missing, and where.
void describe_absent_drive(box_matching& matching, uint32_t drive, const logical_cfg& unit) {
  drive_params_entry& entry = drive_params[drive];
  ris_device& record = global_ris->disk.device[drive];
  auto& type = pal_device(drive).DeviceType;
  // The drive answered far enough for its type to be known before its start failed, so that type
  // is kept. Otherwise the mix that the unit allows has to supply one.
  const bool was_seen = entry.init_failure_reason &&
                        (type == device_SATA || type == device_SAS || type == device_NVMe);
  if (!was_seen) type = device_type_for(unit.drive_type_mix_allowance);
  if (drive_is_direct_attached(drive)) return;
  if (!was_seen || entry.phys_bay_in_box == no_bay) {
    entry.box_index = record.box_index;
    entry.phys_bay_in_box = record.phys_bay_in_box;
  }
  const uint32_t box = entry.box_index;
  if (record.box_index >= box_count || box >= box_count) return;
  // The record has to be kept for this drive. If another box may be at that number, the live entry
  // names no box, so the drive isn't shown in the wrong one.
  if (has_bit(matching.reserved, box)) {
    matching.with_missing_drives |= 1u << box;
    if (has_bit(matching.occupied, box)) entry.box_index = no_such_box;
  } else {
    // With record 2 found as box 3, index 2 becomes 3 in both the image and the live entry.
    record.box_index = entry.box_index = matching.box_of_record[box];
  }
}

void describe_absent_drives(box_matching& matching) {
  // A drive can belong to several units but must be described once: a second pass would take the
  // translated box index for a recorded one and translate it again.
  uint32_t described = 0;
  for (const uint32_t unit : existing_units()) {
    const uint32_t drives = ris_unit_drive_bitmap(unit);
    for (const uint32_t drive : set_bits(drives & ~described)) {
      if (!drive_or_non_disk_present(drive)) describe_absent_drive(matching, drive, ris_unit(unit));
    }
    described |= drives;
  }
}

void rewrite_record(const box_matching& matching, uint32_t box) {
  ris_box& record = recorded(box);
  // A present box gets the record at its number, even if the record there is reserved for an
  // absent one.
  if (sas_enclosure[box].present) {
    if (!is_recorded(box) || has_bit(matching.to_rewrite, box) || record.flags & ris_box_missing) {
      ris_update_box_records(box);
    }
  } else if (has_bit(matching.with_missing_drives, box)) {
    // Keeps the address and indexes of the absent box, so that a later load can still recognise
    // it.
    record.flags |= ris_box_missing;
  } else if (has_bit(matching.reserved, box) || matching.box_of_record[box] != box) {
    record = {};
  }
}

// Records at 0, 1 and 3 have a gap, as nothing is recorded right below 3. A record marked missing
// rules out closing gaps, since its number is being kept.
bool table_has_needless_gap() {
  bool gap = false;
  for (uint32_t box = 0; box < box_count; box++) {
    if (recorded(box).flags & ris_box_missing) return false;
    gap |= box > 0 && is_recorded(box) && !is_recorded(box - 1);
  }
  return gap;
}

}  // namespace

// Until both plans have succeeded only load.replaced_boxes has changed, so a return before that
// leaves boxes and drives where they are.
void make_room_for_missing_boxes(config_load& load, const ris_metadata& winner) {
  box_plan plan = {find_missing_boxes(load, winner)};
  if (!plan.missing) return;
  std::iota(plan.box_number.begin(), plan.box_number.end(), uint8_t{0});
  std::iota(plan.drive_index.begin(), plan.drive_index.end(), uint8_t{0});
  if (!plan_box_numbers(plan)) {
    debug_printf(0, "No room for missing configured boxes in box table!\n");
    return;
  }
  if (!plan_drive_indexes(plan)) {
    debug_printf(0, "No room for drives of missing boxes in device table!\n");
    return;
  }
  // From here on the order matters: positions are worked out from the new box numbers, and
  // references are rewritten once the devices that hold them have moved.
  move_boxes(plan);
  number_boxes_on_connectors(plan.missing);
  move_drives(plan, load.drives);
  rewrite_references(plan);
  report_missing_boxes(plan.missing);
}

// Returns whether the recorded table differs byte for byte from before, so a record rewritten with
// the same content doesn't count as a change.
bool update_box_table(const config_load& load) {
  ris_box before[ris_box_count];
  std::ranges::copy(global_ris->disk.box, before);
  box_matching matching = {load.replaced_boxes};
  std::iota(matching.box_of_record.begin(), matching.box_of_record.end(), uint8_t{0});
  for (uint32_t box = 0; box < box_count; box++) {
    if (box_is_hba_exposed(box) || !is_recorded(box)) continue;
    sas_enclosure[box].present ? match_present_box(matching, box) : match_absent_box(matching, box);
  }
  // Needs the matching of all boxes, and has to precede the rewriting, which drops absent boxes
  // that no drive was found to need.
  describe_absent_drives(matching);
  for (uint32_t box = 0; box < box_count; box++) rewrite_record(matching, box);
  if (table_has_needless_gap()) {
    ris_update_box_records(all_ris_boxes);
    debug_printf(0, "Updated full box tbl in RIS\n");
  }
  return memcmp(before, global_ris->disk.box, sizeof before) != 0;
}
