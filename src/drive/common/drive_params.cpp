#include "src/drive/common/drive_params.h"

#include <algorithm>
#include <bit>
#include <cstring>
#include <utility>

#include "project_ostrel/locks.h"
#include "src/base/crc32.h"
#include "src/bkgnd/media_errors.h"
#include "src/cli/print/debug_print.h"
#include "src/cli/print/field_printer.h"
#include "src/cli/print/format.h"
#include "src/cli/print/severity.h"
#include "src/core/device_port.h"
#include "src/core/queues/queue_depth.h"
#include "src/drive/common/connector_mode.h"
#include "src/drive/common/display/drive_commands.h"
#include "src/drive/common/drive_fields.h"
#include "src/drive/common/self_test.h"
#include "src/encl/common/boxes.h"
#include "src/hw/board/board.h"
#include "src/pal/device_table.h"
#include "src/resource/memory.h"
#include "src/ris/ris.h"
#include "src/tasks/runtime/lockup.h"

drive_params_entry* drive_params;

namespace {

void clear_presence(drive_params_entry& entry) {
  memset(entry.serial_number, 0, sizeof entry.serial_number);
  memset(entry.firmware_version, 0, sizeof entry.firmware_version);
  entry.inquiry = {};
  entry.inquiry.peripheral = peripheral_not_connected | peripheral_unknown;
  entry.inquiry_valid = 0;
  entry.krv_vendor_id = 0;
  entry.form_factor = 0;
  entry.lun_cnt = 0;

  entry.non_disk_device_present = 0;
  entry.init_failure_reason = 0;
  entry.disk_RIS_read_success = 0;
  entry.accel_io_path_enabled = 0;
  entry.hot_added = 0;
  entry.bay_first_seen_time = 0;
  entry.device_handle_swaps = 0;

  entry.write_cache_status &= write_cache_changeable;
  entry.support_flags = 0;
  entry.supported_log_page_flags = 0;
  entry.remembered_len_inf_excpt = 0;
  entry.ssd_gas_gauge_flags = 0;
  entry.smart_supported = 0;
  entry.predictive_failure_logged = 0;
  entry.predictive_failure_detected = 0;
  entry.predictive_failure_save_tray_data = 0;
  entry.tray_data_due = 0;
  entry.sep_failover_due = 0;
  entry.temp_status = 0;
  entry.previously_overheated = 0;

  entry.slow_at = 0;
  entry.last_refusal = {};
  entry.qdepth_limit = depth_that_adapters_take(UINT16_MAX);
  entry.qdepth_exceeded_printed = 0;
  entry.bandwidth = {};
  entry.max_link_rate = 0;

  entry.blocks = 0;
  entry.physical_block_size_shift_factor = 0;
  entry.logical_block_size_shift_factor = 0;
}

void clear_all(drive_params_entry& entry) {
  void* const acl_buffer = entry.acl_buffer;
  const uint8_t i2c_box_number = entry.i2c_box_number;
  memset(&entry, 0, sizeof entry);
  entry.acl_buffer = acl_buffer;
  entry.i2c_box_number = i2c_box_number;
}

bool arrays_have_no_claim(uint32_t drive) {
  return !drive_params[drive].disk_has_RIS_present && !ris_drive_is_configured(drive);
}

}  // namespace

void drive_init() {
  constexpr uint32_t size = MAX_BMIC_DRIVES * sizeof(drive_params_entry);
  debug_printf(0, "Initializing drive parameters (entries=%u size=%u)...\n", MAX_BMIC_DRIVES, size);
  void* const table = __mem_alloc(LPRAM, false, size);
  log_pass_fail(!table, "Drive parameter initialization\n\n");
  require(table, LOCKUP_MEM_ZLPALLOC_FAILED, {"drive_init", "drive.c", 78});
  drive_params = static_cast<drive_params_entry*>(memset(table, 0, size));
  drive_cli_register();
}

void drive_params_clear_entry(uint32_t drive, entry_part part, entry_buffers buffers) {
  // The next drive at this index must not inherit bad blocks.
  media_error_clear_drive(drive);
  drive_forget_self_test(drive);
  stack_lock_guard lock;
  drive_params_entry& entry = drive_params[drive];
  for (uint8_t** owned : {&entry.addnl_inq_ptr, &entry.max_link_rate_ptr}) {
    uint8_t* const block = std::exchange(*owned, nullptr);
    if (block && buffers == entry_buffers::release) __mem_free(SHRAM, block);
  }
  entry.addnl_inq_len = 0;
  entry.max_link_rate_bytes = 0;

  const bool bay_stays = encl_is_sideband_box(entry.box_index);
  const uint8_t box = bay_stays ? entry.box_index : box_not_yet_known;
  const uint8_t bay = bay_stays ? entry.phys_bay_in_box : no_bay;
  const uint8_t element = bay_stays ? entry.ses_array_elem_index_1based : no_ses_element;
  if (part == entry_part::all) {
    clear_all(entry);
  } else {
    clear_presence(entry);
  }
  entry.box_index = box;
  entry.phys_bay_in_box = bay;
  entry.ses_array_elem_index_1based = element;
}

bool drive_or_non_disk_present(uint32_t device) {
  return device < device_not_found &&
         (drive_params[device].drive_present || drive_params[device].non_disk_device_present);
}

uint32_t drive_fingerprint(uint32_t drive) {
  const drive_params_entry& entry = drive_params[drive];
  return crc32_ieee(entry.drive_key_name, sizeof entry.drive_key_name);
}

bool drive_is_held_4k(uint32_t drive) {
  if (drive >= MAX_BMIC_DRIVES) return false;
  const drive_params_entry& entry = drive_params[drive];
  return entry.non_disk_device_present && entry.logical_block_size_shift_factor == block_shift_4k &&
         entry.inquiry.peripheral == peripheral_disk;
}

bool drive_is_held_zoned(uint32_t drive) {
  return drive < MAX_BMIC_DRIVES && drive_params[drive].non_disk_device_present &&
         drive_params[drive].support_flags & support_zoned;
}

// The bits outlast the drive's failure or removal.
bool drive_is_held_secured(uint32_t drive) {
  return drive < PALMGR.MaxDrivesOnCtlr && drive_params[drive].non_disk_device_present &&
         drive_params[drive].support_flags & support_security_hold;
}

bool drive_is_held(uint32_t drive) {
  return drive_is_held_4k(drive) || drive_is_held_zoned(drive) || drive_is_held_secured(drive);
}

bool drive_counts_as_present(uint32_t drive) {
  return drive < MAX_BMIC_DRIVES && (drive_params[drive].drive_present || drive_is_held(drive));
}

bool drive_has_predicted_failure(uint32_t drive, mp_copy copy) {
  if (drive >= MAX_BMIC_DRIVES) return false;
  const drive_params_entry& entry = drive_params[drive];
  if (entry.mp_control_data[mp_predictive_failure_errors] & mp_control_not_maintained) return false;
  const uint32_t count =
      (copy == mp_copy::lifetime ? entry.factory_monitor_data : entry.power_monitor_data)
          .predictive_failure_errors;
  return count != 0 && count != UINT32_MAX;
}

bool drive_is_host_side(uint32_t drive) {
  if (drive >= MAX_BMIC_DRIVES) return false;
  if (IoPathVars.connectors_all_hba) return true;
  if (IoPathVars.connectors_all_raid) return false;
  const connector_mode mode = connector_mode_of(get_device_port(drive, the_active_path));
  return mode == connector_mode_hba ||
         (mode == connector_mode_mixed && arrays_have_no_claim(drive));
}

bool drive_is_hba_exposed(uint32_t drive) {
  return drive < PALMGR.MaxDrivesOnCtlr && drive_is_host_side(drive) &&
         (in_hd_cert_mode() || arrays_have_no_claim(drive));
}

bool drive_is_hba_exposed_non_sata(uint32_t drive) {
  return drive_is_hba_exposed(drive) && pal_device(drive).DeviceType != device_SATA;
}

bool drive_is_direct_attached(uint32_t drive) {
  if (drive < PALMGR.MaxDirectAttachDevices) return true;
  if (drive > PALMGR.MaxDrivesOnCtlr || drive >= MAX_BMIC_DRIVES) return false;
  const PAL_DEVICE_INFO& device = pal_device(drive);
  return device.DevPresStatus == 1 && device.External && device.Flags & device_on_controller_phy;
}

uint8_t drive_first_ctlr_phy(uint32_t drive) {
  if (!drive_is_direct_attached(drive)) return controller_phy_limit;
  // The entry of a device that was never there has no active path.
  const bool has_active_path = pal_device(drive).ActivePath < device_path_count;
  return static_cast<uint8_t>(
      std::countr_zero(has_active_path ? device_path(drive).CtlrPhyMap : 0));
}

uint8_t drive_get_bay_number(uint32_t drive) {
  if (drive >= MAX_BMIC_DRIVES) return no_bay;
  const drive_params_entry& entry = drive_params[drive];
  if (entry.phys_bay_in_box != no_bay) return entry.phys_bay_in_box;
  if (entry.box_index < box_count || drive_is_direct_attached(drive)) return no_bay;
  return static_cast<uint8_t>(std::min<uint32_t>(no_bay, hw_board.number_of_phys + drive + 1));
}

drive_and_bay_text drive_and_bay(uint32_t drive) {
  const uint8_t bay = drive_params[drive].phys_bay_in_box;
  drive_and_bay_text result;
  bounded_snprintf(result.text, sizeof result.text, bay == no_bay ? "D%03u" : "D%03u (bay %u)",
                   drive, bay);
  return result;
}

uint32_t drive_round_up_to_block(uint32_t drive, uint32_t length) {
  const uint32_t shift =
      drive < MAX_BMIC_DRIVES ? drive_params[drive].logical_block_size_shift_factor : 0;
  const uint32_t block = 1u << (shift ? shift : block_shift_4k);
  return length ? (length + block - 1) & ~(block - 1) : block;
}

serial_number_text drive_serial_number_trimmed(uint32_t drive) {
  serial_number_text result = {};
  if (drive >= MAX_BMIC_DRIVES) return result;
  const auto& serial = drive_params[drive].serial_number;
  const char* const first = std::ranges::find_if(serial, [](char c) { return c != ' '; });
  std::copy(first, std::end(serial), result.text);
  return result;
}

const char* drive_print_write_cache_status(const void* field, uint32_t, uint32_t depth) {
  static constexpr const char* bits[] = {"write_cache_was_enabled", "write_cache_is_enabled",
                                         "write_cache_changeable",  "disable_read_ahead_requested",
                                         "disable_read_ahead",      "is_status_valid",
                                         "is_status_initialized",   "error_on_get_status"};
  uint32_t status = *static_cast<const uint8_t*>(field);
  for (const char* name : bits) {
    cli_print_part(name, status & 1, depth);
    status >>= 1;
  }
  return nullptr;
}

const char* cli_fmt_form_factor(const void* field, uint32_t, uint32_t depth) {
  const uint8_t code = *static_cast<const uint8_t*>(field);
  cli_print_part("nominal_form_factor", code & 0xF, depth);
  cli_print_part("reserved", code >> 4, depth);
  return nullptr;
}

const char* drive_bandwidth_test_name(const void*, uint32_t, uint32_t) { return "Unknown"; }
