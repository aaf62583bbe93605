#include "src/drive/common/setup/parameters.h"

#include <algorithm>
#include <cstring>

#include "project_ostrel/locks.h"
#include "src/bkgnd/ssd_wear.h"
#include "src/cli/print/debug_print.h"
#include "src/cli/print/field_printer.h"
#include "src/cli/print/severity.h"
#include "src/core/queues/queue_depth.h"
#include "src/drive/common/connector_mode.h"
#include "src/drive/common/drive_params.h"
#include "src/drive/common/setup/drive_pages.h"
#include "src/drive/common/setup/key_names.h"
#include "src/drive/common/temperature.h"
#include "src/drive/common/workload_page.h"
#include "src/pal/device_table.h"
#include "src/resource/lreq.h"
#include "src/ris/image/reserved_area.h"
#include "src/tasks/runtime/task_table.h"

uint8_t ata_log_debug;

namespace {

// What the server maker's drives tell beyond the standards: a page of vital product data, or an ATA
// log of the same number.
struct vendor_page {
  static constexpr uint8_t code = 0xD0;
  uint8_t header[3];
  uint8_t length;
  uint8_t other_fields[16];
  be16 depth_without_cache;
  be16 depth_with_cache;
  uint8_t more_fields[29];
  uint8_t capabilities;
  uint8_t rest[6];
};
static_assert(offsetof(vendor_page, capabilities) == 53 && sizeof(vendor_page) == 60);

struct device_identification_page {
  static constexpr uint8_t code = 0x83;
  vpd_header header;
  uint8_t designator_kind[3];
  uint8_t designator_length;
  uint8_t designator[24];
};
static_assert(sizeof(device_identification_page) == 32);

struct supported_log_pages {
  uint8_t code;
  uint8_t subpage;
  be16 count;
  uint8_t pages[256];
};

struct ata_statistics_list {
  uint8_t header[8];
  uint8_t count;
  uint8_t pages[255];
};

void read_bus_location(uint32_t drive) {
  const PAL_DEVICE_PATH& path = device_path(drive);
  PAL_ROOT* const root = path.PALRootPtr;
  auto& pci = drive_params[drive].pci_info;
  host_bus_location location = {};
  if (root && root->GetDeviceInfo &&
      root->GetDeviceInfo(root, path.Handle, &location, nullptr) == 0) {
    pci = {location.bus, location.device, location.function, location.slot};
  } else if (drive < PALMGR.MaxDrivesOnCtlr && pal_device(drive).DeviceType == device_NVMe) {
    pci = {0xFF, 0xFF, 0xFF, 0xFFFFFFFF};
  } else {
    pci = {pci_not_reported, pci_not_reported, pci_not_reported, pci_slot_not_reported};
  }
}

void read_vendor_queue_depths(uint32_t drive, lreq_struct& request, std::span<uint8_t> buffer) {
  constexpr uint16_t deepest_for_arrays = 64;
  constexpr uint8_t length_with_depths = 28;
  drive_params_entry& entry = drive_params[drive];
  entry.wcd_que_depth = deepest_for_arrays;
  entry.wce_que_depth = deepest_for_arrays / 2;
  const auto& page = page_in<vendor_page>(buffer);
  if (command_failed(read_vpd_page<vendor_page>(drive, &request, buffer)) ||
      page.length < length_with_depths || page.depth_without_cache == 0) {
    return;
  }
  entry.wcd_que_depth = page.depth_without_cache;
  const uint16_t with_cache = page.depth_with_cache;
  const bool usable = drive_is_host_side(drive) || (with_cache && with_cache <= deepest_for_arrays);
  entry.wce_que_depth = usable ? with_cache : entry.wcd_que_depth / 2;
}

bool read_vendor_page(uint32_t drive, lreq_struct& request, std::span<uint8_t> buffer) {
  switch (pal_device(drive).DeviceType) {
    case device_SATA:
      return drive_has_ata_log(drive, request, vendor_page::code, buffer) &&
             read_ata_log(drive, request, vendor_page::code, buffer);
    case device_SAS:
    case device_NVMe:
      return !command_failed(drive_read_page(drive, &request, SCSI_INQUIRY, vendor_page::code,
                                             buffer.first(ata_log_size)));
    default:
      return false;
  }
}

// The `support_flags` that the vendor page stands for.
uint32_t drive_read_vendor_capabilities(lreq_struct& request, uint32_t drive,
                                        std::span<uint8_t> buffer) {
  static constexpr struct {
    uint8_t reported;
    uint32_t flags;
  } capabilities[] = {{0x80, 0x020}, {0x40, 0x040}, {0x04, 0x0A0},
                      {0x02, 0x120}, {0x08, 0x200}, {0x10, 0x400}};
  if (!drive_params[drive].krv_vendor_id || !read_vendor_page(drive, request, buffer)) return 0;
  uint32_t flags = 0;
  for (const auto& row : capabilities) {
    if (page_in<vendor_page>(buffer).capabilities & row.reported) flags |= row.flags;
  }
  return flags;
}

uint16_t flag_of_log_page(uint32_t drive, uint8_t code) {
  switch (code) {
    case 0x0D:
      return log_page_temperature;
    case 0x0E:
      return log_page_start_stop_cycles;
    case 0x0F:
      return log_page_application_client;
    case 0x10:
      return log_page_self_test_results;
    case 0x11:
      return log_page_solid_state_media;
    case 0x15:
      return log_page_background_scan;
    case 0x18:
      return drive_version_descriptor_listed(drive) ? 0 : uint16_t{log_page_protocol_port};
    case 0x2F:
      return log_page_informational_exceptions;
    case 0x36:
      return log_page_workload;
    default:
      return 0;
  }
}

void read_supported_log_pages(uint32_t drive, lreq_struct& request, std::span<uint8_t> buffer) {
  const auto& list = page_in<supported_log_pages>(buffer);
  if (!read_log_page(drive, request, 0, buffer.first(sizeof list)) || list.code != 0) return;
  drive_params_entry& entry = drive_params[drive];
  for (const uint8_t code :
       std::span(list.pages, std::min<size_t>(list.count, sizeof list.pages))) {
    entry.supported_log_page_flags |= flag_of_log_page(drive, code);
  }
  entry.ssd_gas_gauge_flags = 0;
  if (entry.rpm != rpm_solid_state) return;
  if (entry.supported_log_page_flags & (log_page_start_stop_cycles | log_page_solid_state_media)) {
    entry.ssd_gas_gauge_flags |= gas_gauge_endurance;
  }
  if (entry.supported_log_page_flags & log_page_workload &&
      pal_device(drive).DeviceType == device_SAS) {
    entry.ssd_gas_gauge_flags |= gas_gauge_workload_page;
  }
}

void read_supported_ata_logs(uint32_t drive, lreq_struct& request, std::span<uint8_t> buffer) {
  constexpr uint8_t transport_statistics = 0x06;
  drive_params_entry& entry = drive_params[drive];
  entry.support_flags &= ~uint32_t{support_solid_state_statistics};
  if (read_ata_log(drive, request, ata_statistics_log, buffer)) {
    if (ata_log_debug) {
      debug_printf(0, "ATA Read Log EXT. log address = %d, page = %d, drive = %d\n",
                   ata_statistics_log, 0, drive);
      cli_hex_dump(buffer.data(), 128, dump_offset);
    }
    const auto& list = page_in<ata_statistics_list>(buffer);
    if (std::ranges::count(std::span(list.pages, list.count), transport_statistics)) {
      entry.support_flags |= support_solid_state_statistics;
    }
  }
  if (entry.rpm == rpm_solid_state && read_ata_log(drive, request, ata_workload_log, buffer)) {
    entry.ssd_gas_gauge_flags = gas_gauge_workload_page;
  }
}

void read_wear(uint32_t drive, lreq_struct& request, std::span<uint8_t> buffer) {
  const drive_params_entry& entry = drive_params[drive];
  if (entry.ssd_gas_gauge_flags & gas_gauge_workload_page) {
    ssd_wear_read_workload_page(drive, request, buffer);
  } else if (entry.rpm == rpm_solid_state) {
    ssd_wear_read_percent_used(drive, request, buffer);
  }
  ssd_wear_read_power_on_hours(drive, request, buffer);
}

void drive_read_device_identifier(uint32_t drive, lreq_struct& request, std::span<uint8_t> buffer) {
  constexpr uint32_t marked_company = 0x0A5F31;  // its drives are told apart in `device_vendor`
  drive_params_entry& entry = drive_params[drive];
  entry.device_vendor = 0;
  if (command_failed(read_vpd_page<device_identification_page>(drive, &request, buffer))) {
    if (entry.drive_key_name[0]) drive_key_name_digest(drive, entry.page83_identifier);
    return;
  }
  const auto& page = page_in<device_identification_page>(buffer);
  const uint32_t company = from_bytes<be32>(page.designator) >> 4 & 0xFFFFFF;
  entry.device_vendor = page.designator_length >= sizeof(be32) && company == marked_company;
  if (pal_device(drive).DeviceType != device_SAS) {
    memcpy(&device_path(drive).WWN, page.designator, sizeof(uint64_t));
  }
  memcpy(entry.page83_identifier, page.designator, sizeof entry.page83_identifier);
}

// False when the drive is of no use with any parameters.
bool read_geometry(uint32_t drive, lreq_struct& request, std::span<uint8_t> buffer) {
  const drive_params_entry& entry = drive_params[drive];
  if (entry.support_flags & support_zoned) drive_hold_as_non_disk(drive);
  read_bus_location(drive);
  if (command_failed(set_drive_param_read_capacity(drive, &request, buffer))) return false;
  if (entry.logical_block_size_shift_factor == block_shift_512) return true;
  drive_hold_as_non_disk(drive);
  return entry.logical_block_size_shift_factor == block_shift_4k;
}

}  // namespace

void drive_get_parameters(uint32_t drive, lreq_struct& request, drive_setup_buffer buffer) {
  if (in_switch_mode()) return;
  stack_lock_guard lock;
  if (in_hd_cert_mode() && current_task() == task_BKGND) return update_drive_queue_depth(drive);
  if (!read_geometry(drive, request, buffer)) return;
  if (command_failed(drive_setup_mode_pages(drive, request, buffer))) return;

  drive_params_entry& entry = drive_params[drive];
  const uint8_t type = pal_device(drive).DeviceType;
  if (type == device_SAS && entry.krv_vendor_id) read_vendor_queue_depths(drive, request, buffer);
  const uint32_t capabilities = drive_read_vendor_capabilities(request, drive, buffer);
  entry.support_flags |= capabilities;
  read_supported_log_pages(drive, request, buffer);
  if (type == device_SATA) read_supported_ata_logs(drive, request, buffer);
  read_wear(drive, request, buffer);
  if (!drive_is_held_zoned(drive)) drive_build_key_names(drive);
  drive_read_device_identifier(drive, request, buffer);
  entry.disk_has_RIS_present =
      drive_has_tessaro_metadata(drive, request, buffer.data(), drive_setup_buffer_size);

  if (!drive_or_non_disk_present(drive) || drive_is_held_zoned(drive) ||
      drive_is_held_secured(drive)) {
    return;
  }
  update_drive_queue_depth(drive);
  drive_check_temperature(drive, &request, buffer);
}

bool drive_version_descriptor_listed(uint32_t drive) {
  static constexpr uint16_t listed[] = {0x0BFD, 0x0BFC, 0x0BE1, 0x0BF5, 0x0BFA, 0x0BFB,
                                        0x0C00, 0x0C12, 0x0C11, 0x0C07, 0x0C0F};
  const uint16_t as_received = drive_params[drive].inquiry.version_desc_1;
  return std::ranges::count(listed, uint16_t{std::bit_cast<be16>(as_received)}) != 0;
}
