#include "src/bmic/box_information.h"

#include <algorithm>
#include <cstring>
#include <span>

#include "hal_ostrel/hw/pci_info.h"
#include "project_ostrel/locks.h"
#include "src/base/management_codes.h"
#include "src/cli/diagnostics/post_message_test.h"
#include "src/cli/print/debug_print.h"
#include "src/cli/print/field_printer.h"
#include "src/cli/print/severity.h"
#include "src/core/device_port.h"
#include "src/drive/common/drive_params.h"
#include "src/encl/common/boxes.h"
#include "src/encl/common/locations.h"
#include "src/hw/board/board.h"
#include "src/pal/device_table.h"
#include "src/resource/lpram_record.h"
#include "src/resource/lreq.h"

namespace {

using reply_record = sense_bus_parameters_reply;

// Flags of a box, and the bits by which tools know them.
struct flag_bit {
  uint16_t flag;
  uint16_t reported;
};
constexpr uint16_t box_reserved_flag = 0x1000;  // nothing here sets it
constexpr flag_bit connection_bits[] = {
    {box_sep_capability_1, 0x0100}, {box_sep_capability_2, 0x0200},
    {box_io_module_errors, 0x0400}, {box_missing_phy_link, 0x1000},
    {box_reserved_flag, 0x2000},    {box_modules_on_same_port, 0x4000}};
constexpr flag_bit more_connection_bits[] = {{box_unsupported_upstream_phy, 0x40},
                                             {box_has_io_modules, 0x80}};
constexpr uint16_t connection_external = 1, connection_internal = 2;
constexpr uint16_t connection_without_sep = 0x8000;

uint16_t reported_flags(uint16_t flags, std::span<const flag_bit> bits) {
  uint16_t result = 0;
  for (const flag_bit& bit : bits) {
    if (flags & bit.flag) result |= bit.reported;
  }
  return result;
}

bool has_sep(const SAS_ENCLOSURE_DATA& box) {
  return box.active_sep_index < device_count && pal_device(box.active_sep_index).DevPresStatus == 1;
}

void describe_sep(const SAS_ENCLOSURE_DATA& box, reply_record& data) {
  if (box.protocol != box_SES || box.active_sep_index >= MAX_BMIC_DRIVES) return;
  const drive_params_entry& sep = drive_params[box.active_sep_index];
  std::ranges::copy(sep.serial_number, data.box_serial_number);
  if (!sep.inquiry_valid) return;
  constexpr uint32_t standard = sizeof data.inquiry, rest = sizeof sep.inquiry - standard;
  const auto* const inquiry = reinterpret_cast<const uint8_t*>(&sep.inquiry);
  memcpy(&data.inquiry, inquiry, standard);
  data.inquiry_valid = 1;
  memcpy(data.unique_inquiry_bytes, inquiry + standard, rest);
  if (!sep.addnl_inq_ptr) return;
  const uint32_t room = sizeof data.unique_inquiry_bytes - rest;
  memcpy(data.unique_inquiry_bytes + rest, sep.addnl_inq_ptr,
         std::min<uint32_t>(sep.addnl_inq_len, room));
}

void describe_alarms(const SAS_ENCLOSURE_DATA& box, reply_record& data) {
  if (box.flags & box_unsupported_upstream_phy) return;
  const auto& alarms = box.alarm_data;
  data.sas_alarm_data = {.alarm_status = alarms.alarm_status,
                         .temp_status = alarms.temp_status,
                         .valid_alarm_bits = alarms.valid_alarm_bits,
                         .alarm_count = alarms.alarm_count};
  std::ranges::copy(alarms.specific_alarm_counts, data.sas_alarm_data.specific_alarm_counts);
  data.sas_fan_status = fan_status_of(alarms.alarm_status);
}

void describe_hot_plugs(const SAS_ENCLOSURE_DATA& box, reply_record& data) {
  if (!box.bay_hotplug_cnt) return;
  constexpr uint32_t most_sgpio_bays = 4;
  uint32_t bays = box.bay_count;
  if (box.protocol == box_SGPIO && bays > most_sgpio_bays) {
    log_error("sense_bus_parameters: Enclosure bay count is not valid %u\n", bays);
    bays = most_sgpio_bays;
  }
  std::copy_n(box.bay_hotplug_cnt, bays, data.big_hot_plug_count);
  std::copy_n(box.bay_hotplug_cnt, std::min(bays, box_reply_old_bays), data.hot_plug_count);
}

bool is_installed(uint32_t drive) {
  if (drive_counts_as_present(drive)) return true;
  constexpr uint8_t write_once = 0x04, optical_memory = 0x07;
  const uint8_t type = drive_params[drive].inquiry.peripheral;
  return (drive_params[drive].non_disk_device_present == 1 &&
          (type == peripheral_tape || type == peripheral_optical)) ||
         (drive_params[drive].non_disk_device_present &&
          (type == write_once || type == optical_memory));
}

void describe_drives(uint32_t number, reply_record& data) {
  const SAS_ENCLOSURE_DATA& box = sas_enclosure[number];
  const bool has_range = !(PALMGR.Flags & manager_zoning_reported) && box.num_drive_entries != 0;
  uint32_t installed = 0, bays = 0;
  for (uint32_t drive = 0; drive < MAX_BMIC_DRIVES; drive++) {
    const uint32_t bit = 1u << drive;
    const bool is_in_box = drive_params[drive].box_index == number;
    if (is_in_box && is_installed(drive)) installed |= bit;
    const bool has_bay = has_range ? drive - box.starting_drive_index < box.num_drive_entries
                                   : is_in_box && is_drive_type(pal_device(drive).DeviceType);
    if (has_bay) bays |= bit;
  }
  data.big_installed_drive_map[0] = data.extended_installed_drive_map = installed;
  data.big_bus_bit_map[0] = data.extended_bus_bit_map = bays;
  data.big_box_bit_map[0] = data.extended_box_bit_map = bays;
}

void describe_io_modules(const SAS_ENCLOSURE_DATA& box, reply_record& data) {
  data.io_module_present_map = box.io_module_present_map;
  data.active_io_module_number = box.active_io_module;
  data.io_module_failure_map = box.io_module_failed_map;
  data.io_module_err_map = box.io_module_err_map;
  box_expander_error* entry = data.exp_err_info;
  for (uint32_t module = 0; module < io_modules_per_box; module++) {
    if (!(box.io_module_present_map >> module & 1)) continue;
    for (const auto& error : box.io_module[module].exp_err_info) {
      *entry++ = {error.index, error.flags};
    }
  }
}

void describe_seps(const SAS_ENCLOSURE_DATA& box, reply_record& data) {
  if (box.protocol == box_unmanaged) return;
  uint32_t count = box.num_seps;
  for (uint32_t module = 0; module < io_modules_per_box; module++) {
    const uint16_t sep = box.io_module[module].sep_index;
    if (box.protocol != box_SES && module >= box.num_seps) break;
    data.sep_device_numbers[module] = sep;
    if (sep != 0) count = std::max(count, module + 1);
  }
  data.sep_count = static_cast<uint8_t>(count);
}

// One port of a box after the other, over both of its IO modules.
class port_list {
 public:
  port_list(const SAS_ENCLOSURE_DATA& box, reply_record& data) : box_(box), data_(data) {}

  void add_module(uint32_t module) {
    const uint32_t expander = box_.io_module[module].parent_dev_index;
    if (expander == 0 || expander > last_management_device || !is_expander(expander)) return;
    uint8_t ports[device_path_count], boxes[device_path_count];
    get_device_ports(expander, ports, boxes);
    for (uint32_t path = 0; path < device_path_count && next_ < box_reply_ports; path++) {
      if (ports[path] == no_port) continue;
      note_state(expander, path, module == box_.active_io_module);
      note_connector(expander, path, ports[path]);
      data_.alt_paths_phys_box_on_port[next_++] = boxes[path];
    }
  }

 private:
  void note_state(uint32_t expander, uint32_t path, bool module_is_active) {
    const PAL_DEVICE_INFO& device = pal_device(expander);
    const auto bit = static_cast<uint8_t>(1 << next_);
    data_.connector_map |= bit;
    if (has_path(device, path)) {
      data_.path_present_map |= bit;
    } else if (device.PathFailureMap >> path & 1) {
      data_.path_failure_map |= bit;
    } else if (module_is_active) {
      data_.active_connector_map |= bit;
    }
    if (module_is_active && path == device.ActivePath) {
      data_.active_path_number = next_;
      data_.active_connector_map |= bit;
    }
  }

  void note_connector(uint32_t expander, uint32_t path, uint8_t port) {
    const board_connector* const connector = is_switch_exp_upstream(expander)
                                                 ? get_device_connector(expander, path, true)
                                                 : board_get_connector_by_index(port);
    if (!connector || connector->name[0] == 0) return;
    std::ranges::copy(connector->name, data_.connector_name[next_]);
    board_get_connector_name(data_.alt_paths_connector_name_kr[next_], connector);
    board_get_connector_name(data_.connector_name_kr, connector);
  }

  const SAS_ENCLOSURE_DATA& box_;
  reply_record& data_;
  uint8_t next_ = 0;
};

void sense_bus_parameters_ports(const SAS_ENCLOSURE_DATA& box, reply_record& data) {
  port_list ports(box, data);
  for (uint32_t module = 0; module < io_modules_per_box; module++) ports.add_module(module);
}

void describe_connection(const SAS_ENCLOSURE_DATA& box, reply_record& data) {
  data.connection_info = data.connection_info |
                         (box.external ? connection_external : connection_internal) |
                         reported_flags(box.flags, connection_bits);
  data.more_connection_info = static_cast<uint8_t>(reported_flags(box.flags, more_connection_bits));
  if (box.protocol == box_SES) return sense_bus_parameters_ports(box, data);
  std::ranges::copy(box.connector_name, data.connector_name[0]);
  board_connector own = {};
  std::ranges::copy(box.connector_name, own.name);
  board_get_connector_name(data.connector_name_kr, &own);
}

void describe_hardware(const SAS_ENCLOSURE_DATA& box, reply_record& data) {
  data.bay_count = box.bay_count;
  data.expander_count = box.num_expanders;
  data.sep_device_protocol = static_cast<uint8_t>(box.protocol);
  if (box.num_expanders != 0) {
    std::ranges::copy(box.exp_dev_index, data.expander_device_numbers);
  }
  pci_config_info pci;
  hal_get_pci_info(&pci);
  data.scsi_device_revision = pci.revision;
  data.scsi_device_type = uint32_t{pci.device_id} << 16 | pci.vendor_id;
  if (box.protocol != box_I2C_TARVO) return;
  data.tarvo_pic_application_firmware_version = box.tarvo_pic_application_firmware_version;
  data.tarvo_pic_bootloader_firmware_version = box.tarvo_pic_bootloader_firmware_version;
  data.tarvo_pic_type = box.tarvo_pic_type;
  data.tarvo_pic_in_bootloader = box.tarvo_pic_in_bootloader;
  std::ranges::copy(box.tarvo_pic_product_string, data.tarvo_pic_product_string);
}

void describe(uint32_t number, reply_record& data) {
  stack_lock_guard lock;
  const SAS_ENCLOSURE_DATA& box = sas_enclosure[number];
  data.phys_box_on_port = box.box_on_port;
  if (box.protocol == box_SES && !has_sep(box)) data.connection_info = connection_without_sep;
  if (!box.present) return;
  describe_sep(box, data);
  describe_alarms(box, data);
  describe_hot_plugs(box, data);
  describe_drives(number, data);
  describe_io_modules(box, data);
  describe_connection(box, data);
  describe_hardware(box, data);
  describe_seps(box, data);
}

}  // namespace

handler_result sense_bus_parameters(lreq_struct& request) {
  const uint8_t box = management_cdb_of(request)[5];
  if (box >= box_count) return refuse(request, sense_invalid_field, command_invalid);
  const lpram_record<reply_record> data;
  describe(box, *data);
  cli_postmsg_test_check(BMIC_SENSE_BUS_PARAMS, &*data);
  return reply(request, *data);
}

void sense_bus_parameters_show(const lreq_struct& request, const void* buffer, uint32_t size) {
  debug_printf(0, "box:%u\n", management_cdb_of(request)[5]);
  cli_print_record(buffer, size, field_table<reply_record>::rows, 0, false);
}
