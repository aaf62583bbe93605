// What the health log tells once: the controller, its cache, units, drives and boxes, and the last
// lock-up.
#include <algorithm>
#include <bit>
#include <iterator>

#include "hal_ostrel/hw/pci_info.h"
#include "hal_ostrel/misc/nvram/local_nvram.h"
#include "project_ostrel/identity.h"
#include "src/bkgnd/surface_analysis.h"
#include "src/cache/cache.h"
#include "src/cache/preserved/cache_module.h"
#include "src/cache/state/memory_map.h"
#include "src/cli/print/format.h"
#include "src/core/device_port.h"
#include "src/drive/common/drive_params.h"
#include "src/encl/common/boxes.h"
#include "src/encl/common/locations.h"
#include "src/encl/i2c_backplane/backplane_records.h"
#include "src/hw/board/board.h"
#include "src/hw/oob_msg/health_producers.h"
#include "src/hw/oob_msg/health_records.h"
#include "src/hw/oob_msg/kivo_status.h"
#include "src/pal/device_table.h"
#include "src/pal/devices/phys.h"
#include "src/raid/common/raid_methods.h"
#include "src/ris/image/listings.h"
#include "src/ris/image/ris_metadata.h"
#include "src/ris/logical_cfg.h"
#include "src/ris/ris.h"
#include "src/ris/state/volume_state.h"

namespace {

constexpr health_record_id at_start(uint32_t type) {
  return {health_kind::once, type, health_at_start};
}

// The texts of the log have a terminator only where there is room for one.
template <size_t room>
void set_text(char (&field)[room], const char* text) {
  memcpy(field, text, strnlen(text, room));
}

const char* name_of_link_speed(uint32_t code) {
  constexpr const char* names[] = {"Unknown", "2.5 GT/s", "5.0 GT/s", "8.0 GT/s"};
  return names[code < std::size(names) ? code : 0];
}

void describe_pci(health_controller_record& record) {
  constexpr uint16_t speed_mask = 0x0F, last_known_speed = 3;
  pci_config_info pci;
  hal_get_pci_info(&pci);
  const uint32_t speed = pci.express.link_status & speed_mask;
  if (speed >= 1 && speed <= last_known_speed) record.pci_revision = pci.revision;
  record.pci_lanes = pci.express.link_status >> 4 & 0x3F;
  set_text(record.pci_speed, name_of_link_speed(speed));
  record.pci_device_id = pci.device_id;
  record.pci_vendor_id = pci.vendor_id;
}

void describe_configuration(health_controller_record& record) {
  for (uint32_t drive = 0; drive < PALMGR.MaxDrivesOnCtlr; drive++) {
    record.drives = static_cast<uint8_t>(record.drives + drive_counts_as_present(drive));
  }
  for (uint32_t box = 0; box < box_count; box++) {
    if (!sas_enclosure[box].present) continue;
    record.expanders = static_cast<uint8_t>(record.expanders + sas_enclosure[box].num_expanders);
  }
  record.boxes = static_cast<uint8_t>(encl_count_boxes(nullptr));
  if (global_ris) record.units = static_cast<uint8_t>(global_ris->array.logical_drive_count);
  record.configuration_signature =
      global_ris ? global_ris->array.configuration_signature : local_nvram_image.global_config_sig;
}

bool quorm_controller_record(health_area& area, uint32_t&) {
  constexpr uint8_t units = 14, cpld = 15;
  health_controller_record record = {.controller = static_cast<uint16_t>(health_controller()),
                                     .backup_power_sources = static_cast<uint16_t>(battery_count),
                                     .max_units = units,
                                     .max_drives_per_unit = MAX_BMIC_DRIVES,
                                     .max_drives = static_cast<uint16_t>(PALMGR.MaxDrivesOnCtlr),
                                     .board_id = hal_get_board_id(),
                                     .marketing_revision = controller_marketing_revision,
                                     .cpld_revision = cpld,
                                     .build = ctlr_identity.build,
                                     .incarnation = local_nvram_image.incarnation_number,
                                     .nvram_flags = local_nvram_image.hal.nvram_flags};
  set_text(record.firmware_version, ctlr_identity.firmware_revision);
  set_text(record.hal_version, "1.0.0.0");
  std::ranges::copy(hw_board.product_id, record.product_id);
  set_text(record.serial_number, ctlr_identity.serial_number);
  for (uint32_t i = 0; i < sizeof ctlr_identity.controller_wwid; i++) {
    bounded_snprintf(record.wwid + 2 * i, 3, "%02X", ctlr_identity.controller_wwid[i]);
  }
  std::ranges::copy(local_nvram_image.old_host_serial_numbers[0], record.previous_host_serial_1);
  std::ranges::copy(local_nvram_image.old_host_serial_numbers[1], record.previous_host_serial_2);
  set_text(record.spare_part_number, "               ");
  describe_pci(record);
  describe_configuration(record);
  return quorm_append_record(area, at_start(1), record);
}

bool quorm_cache_record(health_area& area, uint32_t&) {
  constexpr uint8_t industrial = 'I', commercial = 'C';
  const module_manufacturing_data& parts = cache_module_info.manufacturing;
  health_cache_module_record record = {
      .controller = health_controller_byte(),
      .dram_vendor = parts.dram_vendor,
      .dram_revision = parts.dram_revision,
      .buffer_vendor = parts.buffer_vendor,
      .buffer_revision = parts.buffer_revision,
      .flash_vendor = parts.flash_vendor,
      .flash_revision = parts.flash_revision,
      .flash_grade = parts.temperature_grade == industrial ? industrial : commercial,
      .pcb_vendor = parts.pcb_vendor};
  set_text(record.serial_number, "               ");
  set_text(record.transfer_rate_reason, "Normal");
  set_text(record.spare_part_number, "               ");
  return quorm_append_record(area, at_start(2), record);
}

bool quorm_cache_configuration_record(health_area& area, uint32_t&) {
  health_cache_record record = {.controller = health_controller_byte(),
                                .memory_size = static_cast<uint16_t>(cache_size)};
  if (global_ris) {
    const ris_ctlr_cache& settings = global_ris->ctlr.cache;
    const uint32_t reads = settings.read_cache_memory, writes = settings.posted_write_memory;
    record.read_size = static_cast<uint16_t>(reads);
    record.write_size = static_cast<uint16_t>(writes);
    if (reads + writes) {
      record.write_percentage = static_cast<uint8_t>(writes * 100 / (reads + writes));
    }
    record.disabled = !(settings.cache_status & cache_status_configured);
  }
  return quorm_append_record(area, at_start(3), record);
}

void describe_maps(const logical_cfg& unit, health_unit_record& record) {
  constexpr uint32_t words_of_present_drives = 2;
  for (const uint16_t member : unit.members()) {
    if (member >= MAX_BMIC_DRIVES) continue;
    map_add(record.drive_map, member);
    const uint32_t drive = ris_drive_for(member);
    if (drive != member && drive < MAX_BMIC_DRIVES) map_add(record.active_spare_map, drive);
  }
  memcpy(record.spare_map, unit.spare_assignment_map, sizeof record.spare_map);
  for (uint32_t i = 0; i < words_of_present_drives; i++) {
    record.spares =
        static_cast<uint8_t>(record.spares + std::popcount(unit.spare_assignment_map[i]));
  }
}

void describe_surface(const logical_cfg& unit, health_unit_record& record) {
  const uint8_t status = unit.surface.status;
  const char* const scan = unit.fault_tolerance_mode == raid_0 ? "None      "
                           : status & surface_initialised      ? "Complete  "
                                                               : "Incomplete";
  set_text(record.scan_status, scan);
  record.consistency_check_failed = (status & surface_inconsistent) != 0;
  record.waits_for_first_write = unit.surface.waiting_for_first_write >> 2 & 1;
  record.unrecoverable_blocks = (status & surface_unrecoverable_seen) != 0;
  record.new_unrecoverable_blocks = (status & surface_unrecoverable_this_pass) != 0;
}

void fill_unit_record(uint32_t number, health_unit_record& record) {
  const logical_cfg& unit = ris_unit(number);
  const uint32_t data_drives = unit.primary_drive_count * unit.num_parity_groups;
  const bool grouped = unit.data_distribution_mode == distribution_parity_groups;
  const bool cached = ris_unit_cache_enabled(number);
  record = {.controller = health_controller_byte(),
            .unit = static_cast<uint8_t>(number),
            .strip_bytes = unit.strip_size * 512u,
            .drives = unit.physical_drive_count,
            .data_drives = static_cast<uint16_t>(data_drives),
            .parity_drives = static_cast<uint16_t>(
                unit.physical_drive_count - (grouped ? data_drives : unit.primary_drive_count)),
            .parity_groups = unit.num_parity_groups,
            .size_in_mib = unit.blocks_on_volume / 2048,
            .configuration_signature = unit.configuration_signature,
            .block_size = 512,
            .blocks = unit.blocks_on_volume,
            .cache_enabled = cached,
            .spare_state = unit.spare_status};
  const char* const level =
      get_raid_level_name(unit.fault_tolerance_mode, unit.data_distribution_mode);
  memcpy(record.raid_level, level, strnlen(level, sizeof record.raid_level - 1));
  set_text(record.state, volume_state_name(ris_effective_volume_state(unit)));
  set_text(record.cache_attribute, cached ? "Enabled " : "Disabled");
  set_text(record.data_security,
           unit.unit_encryption_flags & unit_encrypted ? "Encrypted" : "Plaintext");
  set_text(record.direct_path,
           unit.more_unit_flags & unit_direct_path_allowed ? "allowed " : "disabled");
  std::ranges::copy(unit.page_83_data, record.unique_id);
  describe_maps(unit, record);
  describe_surface(unit, record);
}

bool quorm_unit_records(health_area& area, uint32_t& unit) {
  static health_unit_record record;  // only the PARSE task gets here
  for (; global_ris && unit < unit_count; unit++) {
    if (ris_unit(unit).volume_state == volume_UNUSED) continue;
    fill_unit_record(unit, record);
    if (!quorm_append_record(area, at_start(5), record)) return false;
  }
  return true;
}

health_port port_of(uint32_t device) {
  char name[2];
  board_get_connector_name(name, get_device_connector(device, the_active_path, false));
  return {.second = name[1], .first = name[0]};
}

// Without leading blanks, and filled up with blanks.
template <size_t room>
void set_serial_number(char (&field)[room], uint32_t device) {
  const serial_number_text serial = drive_serial_number_trimmed(device);
  bounded_snprintf(field, room, "%-20.20s", serial.text);
}

void describe_firmware(uint32_t drive, health_drive_record& record) {
  const drive_params_entry& entry = drive_params[drive];
  char revision[4];
  kivo_drive_firmware(drive, revision);
  std::ranges::copy(revision, record.firmware);
  if (pal_device(drive).DeviceType == device_SATA) {
    std::ranges::copy(entry.firmware_version, record.extended_firmware);
  } else {
    set_text(record.extended_firmware, "        ");
    std::ranges::copy(revision, record.extended_firmware);
  }
}

health_drive_record drive_record_of(uint32_t drive) {
  constexpr uint8_t authentic = 0x80;
  const drive_params_entry& entry = drive_params[drive];
  const PAL_DEVICE_INFO& device = pal_device(drive);
  const uint8_t rate = drive <= sgpio_device ? device.NegLinkRate[0] : uint8_t{0};
  health_drive_record record = {
      .controller = health_controller_byte(),
      .drive = static_cast<uint16_t>(drive),
      .port = port_of(drive),
      .box = static_cast<uint16_t>(get_box_on_port(drive, the_active_path)),
      .bay = entry.phys_bay_in_box,
      .wwid = device_path(drive).WWN,
      .authentication = authentic,
      .carrier_authentication = entry.authentic_kr_yarrow_carrier,
      .logical_link_rate = static_cast<uint8_t>(rate & link_rate_mask),
      .size = entry.blocks << entry.logical_block_size_shift_factor,
      .rpm = uint32_t{entry.rpm},
      .max_link_rate = static_cast<uint8_t>(entry.max_link_rate & link_rate_mask),
      .form_factor = entry.form_factor,
      .physical_link_rate = static_cast<uint8_t>(rate >> 4)};
  if (entry.authentic_kr_yarrow_carrier == carrier_genuine) {
    record.carrier_firmware = entry.yc_fw_version;
    record.carrier_boot_loader = entry.yc_bootloader_fw_version;
  }
  const char* const type = pal_device_type_name(&device.DeviceType, sizeof device.DeviceType);
  memcpy(record.type, type, strnlen(type, sizeof record.type - 1));
  std::ranges::copy(entry.inquiry.product_id, record.model);
  set_serial_number(record.serial_number, drive);
  describe_firmware(drive, record);
  return record;
}

bool quorm_drive_records(health_area& area, uint32_t& drive) {
  for (; drive < PALMGR.MaxDrivesOnCtlr; drive++) {
    if (!drive_counts_as_present(drive)) continue;
    if (!quorm_append_record(area, at_start(6), drive_record_of(drive))) return false;
  }
  return true;
}

health_box_record box_record_of(uint32_t index) {
  const SAS_ENCLOSURE_DATA& box = sas_enclosure[index];
  health_box_record record = {
      .controller = health_controller_byte(),
      .box = static_cast<uint16_t>(index),
      .port = {.second = box.connector_name[1], .first = box.connector_name[0]},
      .box_on_port = box.box_on_port,
      .external = box.external,
      .bay_count = box.bay_count,
      .protocol = static_cast<uint8_t>(box.protocol)};
  if (const bp_data* const backplane = backplane_of_box(index);
      backplane && backplane->eeprom_valid) {
    std::ranges::copy(backplane->record.name, record.model);
  }
  if (box.protocol != box_SES || box.active_sep_index >= MAX_BMIC_DRIVES) return record;
  const drive_params_entry& processor = drive_params[box.active_sep_index];
  std::ranges::copy(processor.inquiry.product_id, record.model);
  std::ranges::copy(processor.inquiry.product_revision, record.firmware);
  set_serial_number(record.serial_number, box.active_sep_index);
  record.wwid = device_path(box.active_sep_index).WWN;
  return record;
}

bool quorm_enclosure_records(health_area& area, uint32_t& box) {
  for (; box < box_count; box++) {
    if (!sas_enclosure[box].present) continue;
    if (!quorm_append_record(area, at_start(7), box_record_of(box))) return false;
  }
  return true;
}

// Lines of text, each with a terminator.
class lockup_text {
 public:
  template <class... Arguments>
  void add(const char* format, const Arguments&... arguments) {
    bounded_snprintf(text_ + length_, sizeof text_ - length_, format, arguments...);
    length_ += static_cast<uint32_t>(strnlen(text_ + length_, sizeof text_ - length_ - 1)) + 1;
  }
  const char* text() const { return text_; }
  uint32_t length() const { return length_; }

 private:
  char text_[768] = {};
  uint32_t length_ = 0;
};

bool lockup_was_sent;

// False when there is nothing to tell, or no room for it.
bool append_last_lockup(health_area& area) {
  constexpr uint32_t least_room = 1024;
  const lockup_context& last = local_nvram_image.last_lockup_context;
  if (lockup_was_sent || !last.code || area.room() < least_room) return false;
  lockup_text text;
  text.add("Last Lockup Code = 0x%08X\n", last.code);
  text.add(" Last lockup registers:\n");
  for (uint32_t i = 0; i < std::size(last.registers); i++) {
    text.add("  Register %u = 0x%08X\n", i, last.registers[i]);
  }
  text.add("\n");
  text.add(" Last lockup call stack:\n");
  for (const uint32_t caller : last.call_stack) text.add("  0x%08X", caller);
  lockup_was_sent =
      quorm_append_record(area, at_start(health_last_lockup), text.text(), text.length());
  return lockup_was_sent;
}

// In the order of their record types.
constexpr health_producer start_producers[] = {
    quorm_controller_record, quorm_cache_record,  quorm_cache_configuration_record,
    quorm_unit_records,      quorm_drive_records, quorm_enclosure_records};
uint32_t next_producer;
uint32_t next_index;

}  // namespace

bool quorm_start_records(health_area& area) {
  if (append_last_lockup(area)) return false;
  // One producer for each area, unless it has nothing to tell.
  while (next_producer < std::size(start_producers) && !area.used()) {
    if (!start_producers[next_producer](area, next_index)) return false;
    next_producer++;
    next_index = 0;
  }
  return next_producer == std::size(start_producers);
}
