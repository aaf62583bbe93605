#include "src/bmic/identify_drive.h"

#include <algorithm>
#include <cstring>

#include "hal_ostrel/misc/nvram/local_nvram.h"
#include "project_ostrel/locks.h"
#include "src/base/block.h"
#include "src/base/management_codes.h"
#include "src/cli/diagnostics/post_message_test.h"
#include "src/cli/print/debug_print.h"
#include "src/cli/print/field_printer.h"
#include "src/core/device_port.h"
#include "src/core/spin_down.h"
#include "src/drive/common/connector_mode.h"
#include "src/drive/common/drive_params.h"
#include "src/drive/common/temperature.h"
#include "src/encl/common/boxes.h"
#include "src/encl/common/locations.h"
#include "src/hw/board/board.h"
#include "src/pal/device_table.h"
#include "src/pal/devices/expanders.h"
#include "src/pal/devices/phys.h"
#include "src/resource/lpram_record.h"
#include "src/resource/lreq.h"
#include "src/ris/image/ris_metadata.h"
#include "src/ris/ris.h"
#include "src/ris/state/drive_failure.h"
#include "src/scsi_targets/controller/physical_luns.h"

namespace {

struct subject {
  uint32_t index;
  const drive_params_entry& params;
  const PAL_DEVICE_INFO& device;
  bool present;  // counts as a drive

  explicit subject(uint32_t drive)
      : index(drive),
        params(drive_params[drive]),
        device(pal_device(drive)),
        present(drive_counts_as_present(drive)) {}

  bool has_active_path() const { return device.ActivePath < device_path_count; }
  bool supports(uint32_t flags) const { return params.support_flags & flags; }
};

template <class Flags>
uint32_t when(bool condition, Flags flag) {
  return condition ? uint32_t{flag} : 0;
}

// Who the drive is.

bool monitoring_applies(const subject& drive) {
  if (drive.index >= device_not_found || !is_drive_type(drive.device.DeviceType)) return false;
  const uint8_t reason = drive.params.init_failure_reason;
  return drive.params.drive_present || drive.params.non_disk_device_present ||
         (reason != failure_none && reason != failure_removed);
}

void describe_identity(const subject& drive, id_phys_drive_reply& data) {
  const drive_inquiry& inquiry = drive.params.inquiry;
  data.scsi_bus = static_cast<uint8_t>(drive.index / 16);
  data.scsi_id = drive.index % 16;
  std::ranges::copy(inquiry.vendor_id, data.vendor);
  std::ranges::copy(inquiry.product_id, data.model);
  std::ranges::copy(drive.params.serial_number, data.serial_number);
  if (drive.device.DeviceType == device_SATA) {
    std::ranges::copy(drive.params.firmware_version, data.firmware_revision);
  } else {
    std::ranges::copy(inquiry.product_revision, data.firmware_revision);
  }
  data.inquiry_support_bits = inquiry.support_bits[2];
  std::ranges::copy(inquiry.vendor_specific, data.inquiry_unique);
  std::ranges::copy(drive.params.min_fw, data.min_firmware_revision);
  std::ranges::copy(drive.params.page83_identifier, data.page_83_identifier);
  std::ranges::copy(drive.params.drive_key_name, data.drive_key_name);
  if (drive.has_active_path()) memcpy(data.WWID, &device_path(drive.index).WWN, sizeof(uint64_t));
  data.drive_type = drive.device.DeviceType;
  data.mp_supported = monitoring_applies(drive);
  data.last_failure_reason = global_ris ? global_ris->array.last_failure_reason[drive.index]
                                        : drive.params.init_failure_reason;
  data.physical_drive_flags = drive.present ? 1 : drive.params.non_disk_device_present ? 2 : 0;
}

// Where it sits.

uint8_t box_behind_expander(const subject& drive) {
  constexpr uint32_t directly_attached = device_on_controller_phy | device_on_board_expander_phy;
  const uint8_t type = drive.device.DeviceType;
  if (type == device_PROTOCOL_ADAPTER || type == device_SGPIO || is_management_type(type) ||
      !drive_or_non_disk_present(drive.index) || drive.device.Flags & directly_attached ||
      !drive.has_active_path()) {
    return 0;
  }
  const uint32_t parent = device_path(drive.index).ParentDevIndex;
  const uint32_t box = is_expander(parent) ? expander_info(parent).DefaultBoxIndex : box_count;
  return box < box_count ? sas_enclosure[box].box_on_port + 1 : 0;
}

uint8_t box_on_port(const subject& drive) {
  if (drive.params.box_index >= box_count) return box_behind_expander(drive);
  const uint8_t box = sas_enclosure[drive.params.box_index].box_on_port;
  if (!drive.present) return box;
  for (const uint32_t path : present_paths(drive.device)) {
    if (path < device_path_count && get_box_on_port(drive.index, path) == box) return box;
  }
  return static_cast<uint8_t>(get_box_on_port(drive.index, the_active_path));
}

void describe_place(const subject& drive, id_phys_drive_reply& data) {
  data.box_index = drive.params.box_index;
  data.phys_box_on_port = box_on_port(drive);
  data.phys_bay_in_box = drive.params.box_index < box_count ? drive.params.phys_bay_in_box
                                                            : drive_get_bay_number(drive.index);
}

// How it is linked.

uint32_t earlier_links_to(const PAL_DEVICE_INFO& device, uint32_t phy) {
  return static_cast<uint32_t>(
      std::count(device.PhytoIndex, device.PhytoIndex + phy, device.PhytoIndex[phy]));
}

// The number of the bit `nth` in the maps of the device's direct paths; 0 when there is none.
uint8_t controller_phy_of_link(const PAL_DEVICE_INFO& device, uint32_t nth) {
  for (const PAL_DEVICE_PATH& path : device.Path) {
    for (uint32_t phy = 0; path.NumHops == 1 && phy < device_phy_limit; phy++) {
      if (has_phy(path.ParentPhyMap, phy) && nth-- == 0) return static_cast<uint8_t>(phy);
    }
  }
  return 0;
}

uint8_t phy_that_leads_back(const PAL_DEVICE_INFO& neighbour, uint32_t drive, uint32_t nth) {
  for (uint32_t phy = 0; phy < neighbour.NumPhys; phy++) {
    if (neighbour.PhytoIndex[phy] == drive && nth-- == 0) return static_cast<uint8_t>(phy);
  }
  return 0;
}

void describe_neighbour(const subject& drive, uint32_t phy, id_phys_drive_reply& data) {
  const uint16_t neighbour = drive.device.PhytoIndex[phy];
  data.phy_to_device_index[phy] = neighbour;
  const uint8_t own_bay =
      is_drive_type(drive.device.DeviceType) ? data.phys_bay_in_box : uint8_t{no_bay};
  data.phy_to_drive_bay_number[phy] = own_bay;
  if (neighbour == attached_controller) {
    data.phy_connected_device_type[phy] = device_CNTRL;
    data.phy_to_phy_map[phy] =
        controller_phy_of_link(drive.device, earlier_links_to(drive.device, phy));
  } else if (neighbour >= device_count) {
    data.phy_connected_device_type[phy] = device_NOT_ATTACHED;
    data.phy_to_drive_bay_number[phy] = no_bay;
  } else {
    const PAL_DEVICE_INFO& other = pal_device(neighbour);
    data.phy_connected_device_type[phy] = other.DeviceType;
    data.phy_to_phy_map[phy] =
        phy_that_leads_back(other, drive.index, earlier_links_to(drive.device, phy));
    if (own_bay == no_bay && (other.DeviceType == device_SATA || other.DeviceType == device_SAS)) {
      data.phy_to_drive_bay_number[phy] = drive_params[neighbour].phys_bay_in_box;
    }
  }
}

// An expander's links have the physical rate in the upper half. Of the controller's own only the
// lower half counts.
void describe_link_rates(const subject& drive, uint32_t phy, id_phys_drive_reply& data) {
  data.maximum_link_rate[phy] = drive_get_phy_rate_limit(drive.index, phy);
  if (drive.index >= device_not_found) return;
  const uint8_t rates = drive.device.NegLinkRate[phy];
  const bool is_direct = drive.device.PhytoIndex[phy] == attached_controller;
  data.negotiated_logical_link_rate[phy] = rates & link_rate_mask;
  data.negotiated_physical_link_rate[phy] = is_direct ? rates & link_rate_mask : rates >> 4;
}

void describe_links(const subject& drive, id_phys_drive_reply& data) {
  const uint32_t phys = std::min<uint32_t>(drive.device.NumPhys, device_phy_limit);
  data.phy_count = static_cast<uint16_t>(phys);
  for (uint32_t phy = 0; phy < phys; phy++) {
    describe_neighbour(drive, phy, data);
    if (drive.device.DevPresStatus) describe_link_rates(drive, phy, data);
  }
  if (drive.params.box_index >= box_count) {
    std::ranges::fill(data.phy_to_drive_bay_number, 0);
  }
  if (!drive.has_active_path()) return;
  const uint32_t controller_phys = device_path(drive.index).CtlrPhyMap;
  uint64_t map = 0;
  for (uint32_t phy = 0; phy < std::min<uint32_t>(hw_board.number_of_phys, 64); phy++) {
    if (has_bit(controller_phys, hw_board.phy_map[phy])) map |= uint64_t{1} << phy;
  }
  data.controller_phy_map = map;
}

// Through which of the controller's connectors it is reached.

const board_connector* connector_of_port(const subject& drive, uint32_t path, uint8_t port) {
  return is_switch_exp_upstream(drive.index) ? get_device_connector(drive.index, path, true)
                                             : board_get_connector_by_index(port);
}

void id_phys_drive_identity(const subject& drive, id_phys_drive_reply& data) {
  const board_connector* const own = get_device_connector(drive.index, the_active_path, true);
  board_get_connector_name(data.box_connector_name_kr, own);
  if (own) std::ranges::copy(own->name, data.box_connector_name);

  const connector_mode mode = controller_mode();
  const uint8_t own_port = get_device_port(drive.index, the_active_path);
  data.connector_info.mode = mode == connector_mode_mixed ? connector_mode_of(own_port) : mode;
  if (drive.has_active_path()) {
    data.connector_map = data.active_connector_map =
        static_cast<uint8_t>(1 << drive.device.ActivePath);
  }
  uint8_t ports[device_path_count];
  get_device_ports(drive.index, ports,
                   data.phys_box_on_port ? data.alt_paths_phys_box_on_port : nullptr);
  std::ranges::copy(ports, data.connector_info.index);
  for (uint32_t i = 0; i < device_path_count; i++) {
    if (ports[i] == no_port) continue;
    const auto bit = static_cast<uint8_t>(1 << i);
    data.connector_map |= bit;
    if (!((drive.device.PathPresentMap | drive.device.PathFailureMap) & bit)) {
      data.active_connector_map |= bit;
    }
    const board_connector* const connector = connector_of_port(drive, i, ports[i]);
    if (!connector || connector->name[0] == 0) continue;
    std::ranges::copy(connector->name, data.connector_name[i]);
    board_get_connector_name(data.alt_paths_connector_names[i], connector);
  }
}

// How large it is, and how it does.

// Blocks of the drive in so many bytes; 0 while its block size is unknown.
uint64_t blocks_in(const subject& drive, uint64_t bytes) {
  const uint8_t shift = drive.params.logical_block_size_shift_factor;
  return shift ? bytes >> shift : 0;
}

void describe_size(const subject& drive, id_phys_drive_reply& data) {
  const uint64_t blocks = drive.params.blocks;
  const uint8_t shift = drive.params.logical_block_size_shift_factor;
  data.block_size_in_bytes = static_cast<uint16_t>(shift ? 1 << shift : 0);
  data.blocks = static_cast<uint32_t>(std::min<uint64_t>(blocks, UINT32_MAX));
  data.total_blocks = blocks;
  data.blocks_in_32_mib = static_cast<uint32_t>(blocks_in(drive, reserved_area_bytes));
  if (shift) {
    constexpr uint64_t image_offset = uint64_t{reserved_image_first} * block_size;
    data.ris_starting_lba = drive.params.metadata_start + blocks_in(drive, image_offset);
    data.ris_size = static_cast<uint32_t>(blocks_in(drive, ris_image_bytes));
  }
  data.phys_block_size_shift_factor = drive.params.physical_block_size_shift_factor;
}

void describe_health(const subject& drive, id_phys_drive_reply& data) {
  const drive_params_entry& params = drive.params;
  constexpr uint8_t unknown_temperature = 0xFF;
  data.temperature_current = drive.present ? params.current_temp : unknown_temperature;
  data.temperature_threshold = params.threshold_temp;
  data.temperature_maximum = params.max_temp;
  data.power_on_hours = params.power_on_hours;
  data.percent_endurance_used = params.ssd_percentage_used;
  data.drive_sanitize_policy_status = params.drive_sanitize_status;
  data.rpm = params.rpm;
  data.current_qdepth_limit = params.bmic_qdepth_limit;
  data.multi_lun_device_lun_count = static_cast<uint8_t>(std::min<uint16_t>(params.lun_cnt, 255));
}

void describe_carrier(const subject& drive, id_phys_drive_reply& data) {
  if (!drive.present) return;
  constexpr uint8_t authentic = 0x80;
  data.drive_authentication = authentic;
  data.yarrow_carrier_authentication = drive.params.authentic_kr_yarrow_carrier;
  if (drive.params.authentic_kr_yarrow_carrier != carrier_genuine) return;
  data.yarrow_carrier_app_fw_version = drive.params.yc_fw_version;
  data.yarrow_carrier_bl_fw_version = drive.params.yc_bootloader_fw_version;
}

// What it can do, and what it is used for.

bool is_first_with_bad_firmware(const subject& drive) {
  for (uint32_t lower = 0; lower < drive.index; lower++) {
    const drive_params_entry& other = drive_params[lower];
    if (drive_counts_as_present(lower) && other.bad_drive_fw_flags & firmware_is_old &&
        std::ranges::equal(other.inquiry.product_id, drive.params.inquiry.product_id)) {
      return false;
    }
  }
  return true;
}

uint32_t boot_flags(const subject& drive) {
  const bool is_tape = drive.params.non_disk_device_present == 1 &&
                       drive.params.inquiry.peripheral == peripheral_tape;
  if (is_tape || !rpl_device_reported(drive.index)) return 0;
  uint16_t primary, secondary;
  // Without a choice the server may boot from any drive.
  const bool is_chosen = boot_vol_find_drives(&primary, &secondary);
  return when(!is_chosen || primary == drive.index, id_boots_as_primary) |
         when(is_chosen && secondary == drive.index, id_boots_as_secondary);
}

uint32_t miscellaneous_flags(const subject& drive) {
  return when(drive.supports(support_write_buffer_mode_d), id_write_buffer_mode_d) |
         when(drive.supports(support_write_buffer_mode_e), id_write_buffer_mode_e) |
         when(drive.supports(support_write_buffer_mode_7), id_write_buffer_mode_7) |
         when(drive.supports(support_write_buffer_mode_5), id_write_buffer_mode_5) |
         when(drive.present && drive_is_host_side(drive.index), id_in_hba_mode) |
         when(drive.supports(support_zoned_host_aware), id_zoned_host_aware) |
         when(drive.supports(support_zoned_host_managed), id_zoned_host_managed) |
         when(drive.supports(support_zoned_device_managed), id_zoned_drive_managed) |
         when(drive_is_hba_exposed(drive.index), id_exposed_to_host) |
         when(drive_is_on_boot_connector(drive.index), id_on_boot_connector) | boot_flags(drive);
}

uint32_t extra_flags(const subject& drive) {
  const drive_params_entry& params = drive.params;
  const bool old_firmware = params.bad_drive_fw_flags & firmware_is_old;
  return when(params.previously_overheated, id_previously_overheated) |
         when(old_firmware, id_bad_firmware) | when(params.offline, id_offline) |
         when(params.rpm == rpm_solid_state, id_ssd) |
         when(old_firmware && is_first_with_bad_firmware(drive), id_first_with_bad_firmware) |
         when(params.drive_spin_state == drive_spun_down, id_spun_down) |
         when(params.ssd_gas_gauge_flags & gas_gauge_worn_out, id_worn_out) |
         when(params.ssd_gas_gauge_flags & (gas_gauge_workload_page | gas_gauge_endurance),
              id_reports_wear) |
         when(drive.supports(support_rapid_parity), id_rapid_parity) |
         when(drive.supports(support_immediate_firmware_update), id_immediate_firmware_update);
}

uint8_t support_code(const subject& drive) {
  if (drive_is_held_secured(drive.index)) return 1;
  if (drive_is_held_zoned(drive.index)) return 7;
  return drive_is_held_4k(drive.index) ? 6 : 0;
}

uint32_t feature_flags(uint32_t support) {
  return when(support & support_security_hold, 1u) | (support >> 16 & 3) << 1 |
         (support >> 20 & 3) << 3 | (support >> 18 & 3) << 5;
}

void describe_flags(const subject& drive, id_phys_drive_reply& data) {
  const drive_params_entry& params = drive.params;
  const uint32_t index = drive.index;
  const bool is_spare = ris_drive_is_spare(index, any_unit);
  data.more_flags = static_cast<uint8_t>(
      params.smart_supported |
      when(drive_has_predicted_failure(index, mp_copy::lifetime), id_predicts_failure) |
      when(drive_has_predicted_failure(index, mp_copy::current), id_predicted_failure_since_power) |
      when(drive.device.External, id_on_external_connector) |
      when(ris_drive_is_configured(index), id_configured) | when(is_spare, id_used_as_spare) |
      when(params.write_cache_status & write_cache_was_enabled, id_write_cache_was_on));
  data.yet_more_flags = static_cast<uint8_t>(
      when(drive.device.NumPhys < 2, id_non_redundant) |
      when(params.write_cache_status & write_cache_is_enabled, id_write_cache_is_on) |
      when(params.write_cache_status & write_cache_changeable, id_write_cache_changeable));
  const bool hot =
      params.temp_status == temperature_over || params.temp_status == temperature_over_reported;
  const bool queues =
      drive.device.DeviceType == device_SATA && drive.device.Flags & device_sata_ncq;
  data.even_more_flags |= static_cast<uint8_t>(
      when(hot, id_overheated) | when(queues, id_ncq_supported) | when(queues, id_ncq_enabled));
  data.extra_flags = static_cast<uint16_t>(extra_flags(drive));
  data.miscellaneous_drive_flags = miscellaneous_flags(drive);
  data.drive_support_codes = support_code(drive);
  data.drive_feature_flags = feature_flags(params.support_flags);
}

void describe_paths(const subject& drive, id_phys_drive_reply& data) {
  data.path_present_map = drive.device.PathPresentMap;
  data.path_failure_map = drive.device.PathFailureMap;
  data.active_path_number = drive.device.ActivePath;
}

void describe(const subject& drive, id_phys_drive_reply& data) {
  describe_identity(drive, data);
  describe_place(drive, data);
  describe_links(drive, data);
  id_phys_drive_identity(drive, data);
  if (!drive.params.drive_present && drive.device.DeviceType == device_EXP) return;
  describe_size(drive, data);
  describe_health(drive, data);
  describe_carrier(drive, data);
  describe_flags(drive, data);
  describe_paths(drive, data);
}

}  // namespace

handler_result bmic_id_phys_drive(lreq_struct& request) {
  const uint32_t index = management_cdb_of(request).drive();
  if (index >= MAX_BMIC_DRIVES) return refuse(request, sense_no_such_unit, command_invalid);
  const lpram_record<id_phys_drive_reply> data;
  bool present;
  {
    stack_lock_guard lock;
    const subject drive(index);
    describe(drive, *data);
    present = drive.params.drive_present;
  }
  cli_postmsg_test_check(BMIC_ID_PHYS_DRIVE, &*data);
  const handler_result result = reply(request, *data);
  // Not a failure: the reply is good, but about no disk.
  if (request.status == SMGR_OK && !present) request.status = SMGR_ERR_ABORTED;
  return result;
}

void id_phys_drive_field_show(const lreq_struct& request, const void* data, uint32_t size) {
  debug_printf(0, "D%03u\n", management_cdb_of(request).drive());
  cli_print_record(data, size, field_table<id_phys_drive_reply>::rows, 0, false);
}
