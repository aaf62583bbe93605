#include "src/ris/load/old_format.h"

#include <algorithm>
#include <bit>
#include <cstring>
#include <numeric>
#include <span>

#include "src/cli/print/debug_print.h"
#include "src/resource/memory.h"
#include "src/ris/load/old_layout.h"

namespace {

constexpr uint16_t first_version_with_last_unit = 25;
constexpr uint32_t units_of_earliest_versions = 32;

// Big-endian numbers that lie side by side.
struct number_run {
  uint32_t offset;
  uint8_t width;
  uint16_t count;
};
constexpr number_run image_numbers[] = {
    // The controller section
    {4096, 4, 1},
    {4108, 2, 2},
    {4112, 4, 2},
    {4212, 2, 4},
    {4228, 4, 3},
    {4240, 2, 2},
    {4608, 2, 6},
    {4624, 4, 24},
    {4724, 4, 2},
    {4756, 4, 2},
    // The event log
    {8192, 4, 1},
    {8204, 2, 2},
    {8208, 4, 2},
    {8224, 2, 2},
    // The disk section
    {16384, 4, 1},
    {16396, 2, 2},
    {16400, 4, 2},
    {23584, 2, 256},
    // The array section
    {24576, 4, 1},
    {24588, 2, 2},
    {24592, 4, 2},
    {24608, 4, 3},
    {25528, 4, 2},
    {25656, 2, 256},
    {26176, 8, 16},
    {26304, 2, 1},
    {26688, 4, 2}};
constexpr number_run event_numbers[] = {{0, 2, 3}, {8, 4, 9}};
constexpr number_run box_numbers[] = {{10, 2, 1}};
constexpr number_run rebuild_numbers[] = {{10, 2, 1}, {12, 4, 3}, {28, 4, 3}, {48, 8, 2}};
constexpr number_run logical_numbers[] = {{64, 4, 1}, {72, 4, 1}};
constexpr number_run unit_numbers[] = {{144, 2, 16}, {432, 2, 16}, {464, 2, 6}, {480, 8, 1},
                                       {488, 4, 1},  {496, 8, 2},  {512, 4, 1}, {544, 8, 1},
                                       {552, 4, 4},  {568, 4, 1},  {604, 2, 1}, {608, 4, 1}};
constexpr number_run previous_unit_numbers[] = {{516, 2, 1}, {525, 2, 1}};

void reverse_numbers(void* record, std::span<const number_run> runs) {
  for (const number_run& run : runs) {
    uint8_t* number = static_cast<uint8_t*>(record) + run.offset;
    for (uint32_t i = 0; i < run.count; i++, number += run.width) {
      std::reverse(number, number + run.width);
    }
  }
}

void turn_to_host_order(old_image& old) {
  reverse_numbers(&old, image_numbers);
  for (uint32_t event = 0; event < event_log_length; event++) {
    const size_t offset = offsetof(event_log_section, entries) + event * sizeof(event_log_entry);
    reverse_numbers(&old.events[offset], event_numbers);
  }
  for (old_box& box : old.disk.box) reverse_numbers(&box, box_numbers);
  for (old_rebuild& rebuild : old.array.rebuild) reverse_numbers(&rebuild, rebuild_numbers);
  for (old_logical& entry : old.array.logical) {
    reverse_numbers(&entry, logical_numbers);
    reverse_numbers(&entry.cfg, unit_numbers);
    reverse_numbers(&entry.previous, unit_numbers);
    reverse_numbers(&entry.previous, previous_unit_numbers);
  }
}

uint8_t& state_of(old_unit& unit) { return unit.first_bytes[offsetof(logical_cfg, volume_state)]; }

std::span<const uint8_t> expansion_queue(const old_array& array) {
  return std::span(array.expand_unit_queue)
      .first(std::min<size_t>(array.expand_unit_count, ris_unit_slots));
}

// On the drive the first 128 substitutes lie where the states of drives 128 to 255 belong, and the
// other way round: the layout grew from 128 drives. Firmware for 128 leaves the new part unset.
void sort_out_upper_drives(old_unit& unit, bool has_upper_drives) {
  constexpr uint32_t half = old_drive_slots / 2;
  std::swap_ranges(unit.substitute, unit.substitute + half, unit.drive_state + half);
  if (has_upper_drives) return;
  std::iota(unit.substitute + half, std::end(unit.substitute), uint8_t{half});
  std::fill_n(unit.drive_state + half, half, drive_failed);
}

uint8_t last_unit_of_earliest_version(old_array& array) {
  uint8_t last = units_of_earliest_versions - 1;
  while (last > 0 && state_of(array.logical[last].cfg) == volume_UNUSED) last--;
  return last;
}

void repair_units(old_image& old) {
  if (old.header.header.version < first_version_with_last_unit) {
    old.array.last_unit_in_use = last_unit_of_earliest_version(old.array);
  }
  const uint32_t units = old.array.last_unit_in_use + 1u;
  for (uint32_t unit = 0; unit < ris_unit_slots; unit++) {
    old_logical& entry = old.array.logical[unit];
    if (unit >= units) state_of(entry.cfg) = volume_UNUSED;
    if (state_of(entry.cfg) == volume_UNUSED) continue;
    const bool has_upper_drives = entry.cfg.substitute[old_drive_slots - 1] == old_drive_slots - 1;
    sort_out_upper_drives(entry.cfg, has_upper_drives);
    if (std::ranges::count(expansion_queue(old.array), unit)) {
      sort_out_upper_drives(entry.previous, has_upper_drives);
    }
  }
}

void convert_controller(const ris_ctlr& old, ris_ctlr& ctlr) {
  constexpr size_t first = offsetof(ris_ctlr, subsys_name);
  memcpy(reinterpret_cast<uint8_t*>(&ctlr) + first, reinterpret_cast<const uint8_t*>(&old) + first,
         offsetof(ris_ctlr, reserved_155) - first);
  memcpy(&ctlr.cache, &old.cache, offsetof(ris_ctlr_cache, logical_drive_disable_map));
  ctlr.reserved_120 = ctlr.reserved_128 = ctlr.cache.reserved_14 = 0;
  std::copy_n(old.cache.logical_drive_disable_map, 2, ctlr.cache.logical_drive_disable_map);
  std::copy_n(old.cache.cache_failure_map, 2, ctlr.cache.cache_failure_map);
}

void convert_disk(const old_disk& old, ris_disk& disk) {
  std::ranges::copy(old.header, disk.header);
  std::ranges::copy(old.device, disk.device);
  std::ranges::copy(old.erase, disk.erase);
  std::iota(disk.global_spare_map, std::end(disk.global_spare_map), uint16_t{0});
  for (uint32_t number = 0; number < ris_box_count; number++) {
    const old_box& from = old.box[number];
    ris_box& box = disk.box[number];
    std::ranges::copy(from.sas_address, box.sas_address);
    std::ranges::copy(from.connector_name, box.connector_name);
    box.protocol = from.protocol;
    box.box_on_port = from.box_on_port;
    box.flags = from.flags;
    box.starting_drive_index = from.starting_drive_index;
    box.num_drive_entries = from.num_drive_entries;
  }
}

void convert_rebuild(const old_rebuild& old, rebuild_record& rebuild) {
  rebuild.rebuild_unit = old.rebuild_unit;
  rebuild.drive_rebuilding = old.drive_rebuilding;
  rebuild.source_drive = old.source_drive;
  rebuild.main_drive = old.main_drive;
  rebuild.mirror_drive = old.mirror_drive;
  rebuild.spare_drive = old.spare_drive;
  rebuild.mirror_spare_drive = old.mirror_spare_drive;
  rebuild.spare_building = old.spare_building;
  rebuild.spare_replaced_drive = old.spare_replaced_drive;
  rebuild.read_err_drive = old.read_err_drive;
  rebuild.hot_plugs = old.hot_plugs;
  rebuild.count = old.count;
  rebuild.just_check = old.just_check;
  rebuild.consistency_counter = old.consistency_counter;
  rebuild.start_time = old.start_time;
  rebuild.large_current_block =
      old.large_current_block ? old.large_current_block : old.current_block;
  rebuild.big_blocks_left_to_rebuild =
      old.big_blocks_left_to_rebuild ? old.big_blocks_left_to_rebuild : old.blocks_left_to_rebuild;
}

void convert_remap(const old_array& old, ris_remap& remap) {
  std::ranges::copy(old.remapped_blocks, remap.remapped_blocks);
  std::ranges::copy(old.block_to_remap, remap.block_to_remap);
  std::ranges::copy(old.block_saved, remap.block_saved);
  remap.drive_to_remap = old.drive_to_remap;
  remap.bad_blocks = old.bad_blocks;
  remap.remap_interrupted = old.remap_interrupted;
  remap.remap_interrupted_unit = old.remap_interrupted_unit;
  remap.remap_interrupted_expand_old_unit = old.remap_interrupted_expand_old_unit;
}

void convert_array(const old_array& old, ris_array& array) {
  std::ranges::copy(old.section_header, array.section_header);
  array.configuration_signature = old.configuration_signature;
  array.updates_since_set_config = old.updates_since_set_config;
  array.logical_drive_count = old.logical_drive_count;
  array.physical_drive_count = old.physical_drive_count;
  array.last_unit_in_use = old.last_unit_in_use;
  array.expand_unit_count = old.expand_unit_count;
  array.expand_running = old.expand_running;
  array.last_cfg_change_ymd = old.last_cfg_change_ymd;
  array.last_cfg_change_hms = old.last_cfg_change_hms;
  std::ranges::copy(old.global_drive_state, array.global_drive_state);
  std::ranges::copy(old.last_failure_reason, array.last_failure_reason);
  std::ranges::copy(old.expand_unit_queue, array.expand_unit_queue);
  std::ranges::copy(old.expand_failure_map, array.expand_failure_map);
  convert_remap(old, array.remap);
  for (size_t i = 0; i < std::size(old.rebuild); i++)
    convert_rebuild(old.rebuild[i], array.rebuild[i]);
}

void convert_surface(const old_unit& old, surface_record& surface) {
  surface.control = old.surface_control;
  surface.status = old.surface_status;
  surface.waiting_for_first_write = old.waiting_for_first_write;
  surface.days_since_last_sa_pass = old.days_since_last_sa_pass;
  surface.volume_inconsistencies_repaired = old.volume_inconsistencies_repaired;
  surface.block = old.surface_block;
  surface.pass_time = old.pass_time;
  surface.passes = old.passes;
  surface.resets = old.resets;
  surface.blocks_reassigned = old.blocks_reassigned;
}

void convert_geometry(const old_unit& old, logical_cfg& cfg) {
  cfg.strip_size = old.strip_size;
  cfg.num_parity_groups = old.num_parity_groups;
  cfg.drives_per_parity_group = old.drives_per_parity_group;
  cfg.parity_drive_count = old.parity_drive_count;
  cfg.raid1 = old.raid1;
  cfg.blocks_on_volume = old.blocks_on_volume;
  cfg.blocks_per_row = old.blocks_per_row;
  cfg.blk_size_shift_factor = old.blk_size_shift_factor;
  cfg.offset_to_data = old.offset_to_data;
  cfg.blocks_per_drive = old.blocks_per_drive;
  cfg.bytes_per_group = old.bytes_per_group;
  for (const uint32_t named_byte : {0, 1, 2, 3, 4, 9, 10, 11, 14}) {
    cfg.drive_parameter_table[named_byte] = old.drive_parameter_table[named_byte];
  }
}

// Each unit had its own substitutes; now there is one table.
void merge_substitutes(const old_unit& old, ris_disk& disk) {
  for (uint32_t drive = 0; drive < old_drive_slots; drive++) {
    const uint8_t substitute = old.substitute[drive];
    auto& entry = disk.global_spare_map[drive];
    if (substitute == drive) continue;
    if (entry != drive && entry != substitute) {
      debug_printf(0, "error new spare_map[%u]=%u old spare_map[%u]=%u\n", drive, entry, drive,
                   substitute);
    }
    entry = substitute;
  }
}

void convert_unit(const old_unit& old, logical_cfg& cfg, ris_disk& disk) {
  memcpy(&cfg, old.first_bytes, sizeof old.first_bytes);
  std::ranges::fill(cfg.reserved_0, 0);
  std::ranges::copy(old.drive_map, cfg.drive_map);
  std::ranges::copy(old.spare_assignment_map, cfg.spare_assignment_map);
  std::ranges::copy(old.replaced_marked_ok_map, cfg.replaced_marked_ok_map);
  std::ranges::copy(old.drive_state, cfg.drive_state);
  std::ranges::copy(old.scratch_pad, cfg.scratch_pad);
  std::ranges::copy(old.page_83_data, cfg.page_83_data);
  cfg.operating_system = old.operating_system;
  cfg.no_access_yet_zones = old.no_access_yet_zones;
  cfg.no_write_yet_zones = old.no_write_yet_zones;
  cfg.redundant_path_flags = old.redundant_path_flags;
  cfg.erase = old.erase;
  cfg.more_unit_flags = old.more_unit_flags;
  cfg.miscellaneous_unit_flags = old.miscellaneous_unit_flags;
  cfg.configuration_signature = old.configuration_signature;
  cfg.split_config_sig = old.split_config_sig;
  cfg.unit_encryption_flags = old.unit_encryption_flags;
  cfg.additional_unit_encryption_flags = old.additional_unit_encryption_flags;
  cfg.progress_data = old.progress_data;
  cfg.ris_lu_cache = old.ris_lu_cache;
  convert_geometry(old, cfg);
  convert_surface(old, cfg.surface);
  if (cfg.volume_state != volume_UNUSED) merge_substitutes(old, disk);
}

void convert_units(const old_array& old, ris_metadata& image) {
  ris_array& array = image.array;
  for (logical_cfg& slot : array.logical_old_cfg) slot.volume_state = volume_UNUSED;
  for (ris_logical& entry : array.logical) {
    entry.cfg.volume_state = volume_UNUSED;
    entry.logical_old_cfg_index = no_old_cfg;
  }
  for (uint32_t unit = 0; unit < ris_unit_slots; unit++) {
    ris_logical& entry = array.logical[unit];
    std::ranges::copy(old.logical[unit].volume_label, entry.volume_label);
    entry.volume_identifier = old.logical[unit].volume_identifier;
    convert_unit(old.logical[unit].cfg, entry.cfg, image.disk);
  }
  const std::span<const uint8_t> queue = expansion_queue(old);
  for (uint8_t slot = 0; slot < queue.size(); slot++) {
    const uint32_t unit = queue[slot];
    if (unit >= ris_unit_slots) continue;
    convert_unit(old.logical[unit].previous, array.logical_old_cfg[slot], image.disk);
    array.logical[unit].logical_old_cfg_index = slot;
  }
}

void convert(const old_image& old, ris_metadata& image) {
  memset(&image, 0, sizeof image);
  image.header.bmic_index = old.header.bmic_index & 0xFF;
  image.header.offset_to_crc = sizeof(ris_drive_header);
  image.header.header = old.header.header;
  convert_controller(old.ctlr, image.ctlr);
  memcpy(reinterpret_cast<uint8_t*>(&image) + offsetof(ris_metadata, events), old.events,
         sizeof old.events);
  convert_disk(old.disk, image.disk);
  convert_array(old.array, image.array);
  convert_units(old.array, image);
}

}  // namespace

void update_ris_format(ris_metadata& copy, uint32_t drive) {
  ris_header& header = copy.header.header;
  const auto stored = std::bit_cast<ris_stored_header>(header);
  header.crc = stored.crc;
  header.version = stored.version;
  header.update_counter = stored.update_counter;
  header.valid_length = stored.valid_length;
  if (header.version >= ris_version) return;

  debug_printf(0, "%s D%03u - update RIS format from version %u to %u\n", "update_ris_format",
               drive, header.version, ris_version);
  void* scratch = __mem_alloc(LPRAM, true, sizeof(old_image));
  old_image& old = *static_cast<old_image*>(memcpy(scratch, &copy, sizeof(old_image)));
  turn_to_host_order(old);
  repair_units(old);
  convert(old, copy);
  __mem_free(LPRAM, scratch);
}
