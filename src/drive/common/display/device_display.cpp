#include "src/drive/common/display/device_display.h"

#include <bit>
#include <cstring>

#include "project_ostrel/identity.h"
#include "project_ostrel/locks.h"
#include "src/base/byte_order.h"
#include "src/cli/command_line.h"
#include "src/cli/print/debug_print.h"
#include "src/core/device_port.h"
#include "src/drive/common/connector_mode.h"
#include "src/drive/common/display/subcomponents.h"
#include "src/drive/common/drive_params.h"
#include "src/encl/common/locations.h"
#include "src/encl/i2c_backplane/backplanes.h"
#include "src/hw/board/board.h"
#include "src/pal/device_table.h"
#include "src/ris/state/drive_failure.h"
#include "src/scsi_targets/controller/physical_luns.h"

namespace {

// Inside a SAS switch nothing is known of a device but its type.
bool is_unidentified(uint8_t type) {
  return in_switch_mode() && type != device_EXP && type != device_CNTRL;
}

const char* disk_kind(const drive_params_entry& entry) {
  if (entry.rpm == rpm_solid_state) return "SSD";
  if (entry.support_flags & support_zoned_host_aware) return "ZBHA";
  return entry.support_flags & support_zoned_device_managed ? "ZBDM" : "HDD";
}

const char* peripheral_name(const drive_params_entry& entry) {
  static constexpr const char* names[] = {"",     "Tape", "Prnt", "Proc", "WORM", "CDVD", "Scan",
                                          "OptM", "MChg", "Comm", "ObsA", "ObsB", "RAID", "SEP",
                                          "RBC",  "OCRW", "BCC",  "OSD",  "ADI",  "SEC",  "ZBHM"};
  constexpr uint8_t well_known_unit = 0x1E, not_capable = 0x60;
  const uint8_t peripheral = entry.inquiry.peripheral;
  if (peripheral == peripheral_disk) return disk_kind(entry);
  if (peripheral < std::size(names)) return names[peripheral];
  if (peripheral == well_known_unit) return "WLUN";
  if (peripheral == peripheral_unknown) return "Unkn";
  const uint32_t qualifier = peripheral & ~uint32_t{peripheral_type_mask};
  if (qualifier == peripheral_not_connected) return "NCon";
  return qualifier == not_capable ? "NCap" : "????";
}

void show_device_type(uint32_t device) {
  const uint8_t type = pal_device(device).DeviceType;
  if (is_unidentified(type)) debug_printf(0, "%-8s\n", device_type_name(device));
  if (type == device_EXP || type == device_SES || type == device_SGPIO) {
    debug_printf(0, "%-8s", device_type_name(device));
  } else {
    debug_printf(0, "%-4s %-3s", device_type_name(device), peripheral_name(drive_params[device]));
  }
}

void show_product(uint32_t device, uint32_t columns) {
  const uint8_t type = pal_device(device).DeviceType;
  if (is_unidentified(type) || type == device_SGPIO) return;
  const drive_params_entry& entry = drive_params[device];
  if (columns & column_product)
    debug_printf(0, ",%.8s,%.16s,", entry.inquiry.vendor_id, entry.inquiry.product_id);
  if (columns & column_revision && type == device_SATA) {
    debug_printf(0, "%-8s", entry.firmware_version);
  } else if (columns & column_revision) {
    debug_printf(0, "%-8s", entry.inquiry.product_revision);
  }
  if (columns & column_old_firmware && entry.bad_drive_fw_flags & firmware_is_old)
    debug_printf(0, "**");
}

void show_addresses(uint32_t device, uint32_t number, uint32_t columns, const char* handle_format) {
  if (number >= device_path_count) {
    if (columns & column_wwn) debug_printf(0, ",buffer is NULL\n");
    return;
  }
  const PAL_DEVICE_PATH& path = device_path(device, number);
  const uint64_t address = std::bit_cast<be64>(path.WWN);
  if (columns & column_wwn) debug_printf(0, ",%016llX", address);
  if (columns & column_hashed_address) debug_printf(0, ",0x%06X", sas_hashed_address(address));
  if (columns & column_handle) debug_printf(0, handle_format, path.Handle);
  if (columns & column_lun_address) {
    debug_printf(0, ",");
    print_physical_lun_address(device, number);
  }
}

void show_owner(uint32_t device) {
  const drive_params_entry& entry = drive_params[device];
  if (device < PALMGR.MaxDrivesOnCtlr) {
    const char* const hba = entry.disk_has_RIS_present ? "HBA*" : "HBA ";
    debug_printf(0, ",%s%s", drive_is_host_side(device) ? hba : "RAID",
                 entry.disk_RIS_read_success || entry.non_disk_device_present ? " " : "F");
    return;
  }
  const connector_mode mode = controller_mode() != connector_mode_mixed
                                  ? controller_mode()
                                  : connector_mode_of(get_device_port(device, the_active_path));
  debug_printf(0, ",%-5s", mode == connector_mode_none ? "" : connector_mode_name(mode));
}

void show_sep_features(uint32_t device) {
  static constexpr bit_name features[] = {{",MIO_SUPPORT", sep_has_io_modules},
                                          {",YC_SUPPORT", sep_has_carriers},
                                          {",TARVO_SUPPORT", sep_has_tarvo}};
  const drive_params_entry& entry = drive_params[device];
  for (const bit_name& feature : features) {
    if (entry.krv_vendor_id && entry.inquiry.sep_features() & feature.value) {
      debug_printf(0, "%s", feature.name);
    }
  }
  show_sub_component_info(device);
}

enum class caller : uint8_t { holds_lock, outside_lock };

void show_device_mode(uint32_t device, caller context) {
  const drive_params_entry& entry = drive_params[device];
  const PAL_DEVICE_INFO& info = pal_device(device);
  show_owner(device);
  if (entry.init_failure_reason) debug_printf(0, ",FAILED=0x%x", entry.init_failure_reason);
  if (is_drive_type(info.DeviceType)) {
    if (entry.authentic_kr_yarrow_carrier == carrier_genuine) {
      debug_printf(0, ",YCFW=%02u,YCTYPE=%u", entry.yc_fw_version, entry.yc_type);
    }
    if (entry.drive_present && entry.rpm == rpm_solid_state && context == caller::outside_lock) {
      debug_printf(0, ",AIO");
    }
  } else if (info.DeviceType == device_SES) {
    show_sep_features(device);
  } else if (info.DeviceType == device_EXP && info.Flags & device_fan_out_expander) {
    debug_printf(0, ",SWITCH_EXPANDER");
  }
}

const char* form_factor_name(uint8_t code) {
  switch (code) {
    case 2:
      return "LFF";
    case 3:
      return "SFF";
    case 4:
      return "1.8in";
    case 5:
      return "<1.8in";
    case form_factor_m2:
      return "M2";
    default:
      return "Unknown FF";
  }
}

void show_medium(uint32_t drive) {
  const drive_params_entry& entry = drive_params[drive];
  const PAL_DEVICE_INFO& info = pal_device(drive);
  debug_printf(0, ",%s", form_factor_name(entry.form_factor));
  if (info.DeviceType == device_SATA && info.Flags & device_sata_ncq) debug_printf(0, ",NCQ");
  if (entry.rpm > rpm_solid_state) debug_printf(0, ",%02uK", entry.rpm / rpm_per_thousand);
  const uint32_t shift = entry.logical_block_size_shift_factor;
  const uint64_t block_size = shift ? uint64_t{1} << shift : 0;
  if (shift != block_shift_512) debug_printf(0, ",LBS=%u", block_size);
  if (entry.physical_block_size_shift_factor) {
    debug_printf(0, ",PBS=%uKiB", (block_size << entry.physical_block_size_shift_factor) / 1024);
  }
}

void show_device_drive_details(uint32_t device) {
  const drive_params_entry& entry = drive_params[device];
  const bool is_disk = is_drive_type(pal_device(device).DeviceType);
  if (is_disk) show_medium(device);
  if (device < PALMGR.MaxDrivesOnCtlr) {
    const auto& pci = entry.pci_info;
    if (pci.bus < pci_not_reported)
      debug_printf(0, ",BDF=%02X/%02X/%02X", pci.bus, pci.device, pci.function);
    if (pci.slot < pci_slot_not_reported) debug_printf(0, ",slot=%02X", pci.slot);
  }
  if (is_disk)
    debug_printf(0, ",WC=%s", entry.write_cache_status & write_cache_is_enabled ? "on" : "off");
}

void show_other_paths(uint32_t device, uint32_t columns) {
  const PAL_DEVICE_INFO& info = pal_device(device);
  for (uint32_t path = 0; path < device_path_count; path++) {
    if (path == info.ActivePath || !has_path(info, path)) continue;
    debug_printf(0, "\n");
    debug_printf(0,
                 columns & column_location ? "      p%u                   "
                                           : "      p%u                         ",
                 path);
    show_addresses(device, path, columns, ",0x%08X");
  }
}

void show_table(uint32_t columns, const char* heading) {
  debug_printf(0, "\n***** Discovered Devices flags=0x%04x *****\n", columns);
  debug_printf(0, "%s\n", heading);
  for (uint32_t device = 0; device < device_not_found; device++) {
    if (device_is_listed(device)) show_device_row(device, columns);
  }
}

void show_controller() {
  stack_lock_guard lock;
  if (pal_device(controller_device).DeviceType == device_PROTOCOL_ADAPTER) {
    debug_printf(0, "D%03u  (Controller), WWID=", controller_device);
  }
  for (const uint8_t byte : ctlr_identity.controller_wwid) {
    if (!cli_abort_output) debug_printf(0, "%02X", byte);
  }
  debug_printf(0, ",Mode=%-5s\n", connector_mode_name(controller_mode()));
  debug_printf(0, "\n");
}

struct drive_census {
  uint32_t all = 0, rotating = 0, solid_state = 0;

  void count(const drive_params_entry& entry) {
    all++;
    if (!entry.non_disk_device_present) (entry.rpm == rpm_solid_state ? solid_state : rotating)++;
  }
};

void show_summary() {
  stack_lock_guard lock;
  drive_census sas, sata;
  uint32_t nvme = 0, expanders = 0, seps = 0, others = 0, outdated = 0;
  for (uint32_t device = 0; device < device_not_found; device++) {
    if (!device_is_listed(device)) continue;
    const drive_params_entry& entry = drive_params[device];
    switch (pal_device(device).DeviceType) {
      case device_SAS:
        sas.count(entry);
        break;
      case device_SATA:
        sata.count(entry);
        break;
      case device_NVMe:
        nvme++;
        break;
      case device_EXP:
        expanders++;
        break;
      case device_SES:
        seps++;
        break;
      default:
        others++;
    }
    outdated += entry.bad_drive_fw_flags & firmware_is_old;
  }
  debug_printf(0, "***** Discovered Devices Summary *****\n");
  debug_printf(0, "Total Discovered   SAS Devices = %4u. HDDs=%3u. SSDs=%3u\n", sas.all,
               sas.rotating, sas.solid_state);
  debug_printf(0, "Total Discovered  SATA Devices = %4u. HDDs=%3u. SSDs=%3u\n", sata.all,
               sata.rotating, sata.solid_state);
  debug_printf(0, "Total Discovered  NVMe Devices = %4u\n", nvme);
  debug_printf(0, "Total Discovered SAS Expanders = %4u\n", expanders);
  debug_printf(0, "Total Discovered   SEP Devices = %4u\n", seps);
  debug_printf(0, "Total Discovered Other Devices = %4u\n", others);
  debug_printf(0, "** %u DEVICE(S) NEED THEIR FIRMWARE TO BE UPDATED!\n", outdated);
  debug_printf(0, "\n");
}

}  // namespace

bool device_is_listed(uint32_t device) {
  stack_lock_guard lock;
  if (device >= device_not_found) return false;
  const uint8_t reason = drive_params[device].init_failure_reason;
  return drive_or_non_disk_present(device) || (reason != failure_none && reason != failure_removed);
}

const char* device_type_name(uint32_t device) {
  const uint8_t& type = pal_device(device).DeviceType;
  return pal_device_type_name(&type, sizeof type);
}

void show_device_prefix(uint32_t device, uint32_t columns) {
  const drive_params_entry& entry = drive_params[device];
  const PAL_DEVICE_INFO& info = pal_device(device);
  debug_printf(0, "D%03u%c p%1u|0x%X", device, entry.init_failure_reason ? '*' : ' ',
               info.ActivePath, info.PathPresentMap);
  if (!(columns & column_location)) return;
  const bool in_box = entry.box_index < box_count;
  debug_printf(0, in_box ? " [%02u]" : " [??]", entry.box_index);
  if (const board_connector* const connector =
          get_device_connector(device, the_active_path, true)) {
    debug_printf(0, "%3.*s", sizeof connector->name, connector->name);
  } else {
    debug_printf(0, "   ");
  }
  debug_printf(0, ":%02u:%03u,", in_box ? get_box_on_port(device, the_active_path) : 0,
               entry.phys_bay_in_box);
}

void show_device_row(uint32_t device, uint32_t columns) {
  if (device >= device_count) return;
  const caller context = OS_stack_lock_not_held() ? caller::outside_lock : caller::holds_lock;
  stack_lock_guard lock;
  show_device_prefix(device, columns);
  if (columns & column_type) show_device_type(device);
  show_product(device, columns);
  if (columns & column_serial_number)
    debug_printf(0, ",%-20.20s", drive_serial_number_trimmed(device).text);
  show_addresses(device, pal_device(device).ActivePath, columns, ",%08X");
  if (columns & column_mode) show_device_mode(device, context);
  if (columns & column_drive_details) show_device_drive_details(device);
  if (columns & column_other_paths) show_other_paths(device, columns);
  debug_printf(0, "\n");
}

void show_devices() {
  const without_time_prefix listing;
  show_table(columns_identity,
             "Device[Dead] [BoxIndex]Port:BoxOnPort:Bay\n"
             "    Path|Paths             ,Type    ,Vendor  ,Product         ,Rev     ");
  show_table(column_handle | column_lun_address | column_mode,
             "Dev Path|s  ,Handle  ,LUN Address      [,misc RAID]");
  show_table(column_serial_number | column_wwn | column_drive_details,
             "Dev Path|s  ,SerialNumber        ,WWN             [,misc Drive]");
  show_controller();
  show_phy_link_rates();
  i2c_print_backplanes();
  show_summary();
}

uint32_t sas_hashed_address(uint64_t address) {
  constexpr uint32_t polynomial = 0x1DB2777, width = 24;
  uint32_t hash = 0;
  for (uint32_t bit = 64; bit-- > 0;) {
    hash = hash << 1 ^ static_cast<uint32_t>(address >> bit & 1) << width;
    if (hash >> width) hash ^= polynomial;
  }
  return hash;
}
