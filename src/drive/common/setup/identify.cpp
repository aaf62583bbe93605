#include "src/drive/common/setup/identify.h"

#include <algorithm>
#include <cstring>
#include <string_view>

#include "project_ostrel/locks.h"
#include "src/cli/print/debug_print.h"
#include "src/cli/print/severity.h"
#include "src/core/queues/queue_depth.h"
#include "src/drive/common/connector_mode.h"
#include "src/drive/common/drive_params.h"
#include "src/drive/common/setup/drive_pages.h"
#include "src/drive/common/setup/parameters.h"
#include "src/drive/common/write_cache.h"
#include "src/encl/common/locations.h"
#include "src/encl/ses/ses_boxes.h"
#include "src/hw/board/board.h"
#include "src/pal/device_table.h"
#include "src/pal/devices/expanders.h"
#include "src/pal/event_task.h"
#include "src/resource/lreq.h"
#include "src/resource/memory.h"
#include "src/resource/preq.h"
#include "src/resource/shram.h"
#include "src/ris/state/drive_failure.h"
#include "src/scsi_targets/controller/sequential_devices.h"

namespace {

// Standard INQUIRY data; only an enclosure processor is asked for the second part.
struct inquiry_data {
  drive_inquiry first;
  uint8_t further[40];
};
static_assert(sizeof(inquiry_data) == 100);

struct supported_vpd_pages {
  static constexpr uint8_t code = option_supported_pages;
  vpd_header header;
  uint8_t pages[8];
};

struct serial_number_page {
  static constexpr uint8_t code = 0x80;
  uint8_t header[3];
  uint8_t length;
  char serial_number[sizeof(drive_params_entry::serial_number)];
};
static_assert(sizeof(serial_number_page) == 44);

struct extended_inquiry_page {
  static constexpr uint8_t code = 0x86;
  vpd_header header;
  uint8_t protection_and_queueing[2];
  uint8_t support;
  uint8_t rest[37];
};
static_assert(sizeof(extended_inquiry_page) == 44);

struct block_characteristics_page {
  static constexpr uint8_t code = 0xB1;
  vpd_header header;
  be16 rotation_rate;
  uint8_t product_type;
  uint8_t form_factor;
  uint8_t capabilities;  // bits 5 and 4: the zoned model
  uint8_t rest[55];
};
static_assert(sizeof(block_characteristics_page) == 64);

// Enclosure processors that don't set the enclosure-services bit.
constexpr std::string_view unmarked_enclosures[] = {"VJ2400", "VBP3+EXP", "VBP4+EXP"};

enum class outcome : uint8_t { go_on, stop };

bool has_enclosure_services(const drive_inquiry& inquiry) { return inquiry.support_bits[1] & 0x40; }

bool is_of_server_maker(const drive_inquiry& inquiry, uint8_t type) {
  return names_server_maker(inquiry) ||
         (type == device_SATA && text_starts_with(inquiry.product_revision, "KR"));
}

// An enclosure processor behind the expander of an external box has more to tell.
bool drive_inquiry_length_for_sep(uint32_t device) {
  const PAL_DEVICE_PATH& path = device_path(device);
  if (pal_device(device).DeviceType != device_SES || path.NumHops < 2 ||
      path.ParentDevIndex > last_management_device) {
    return false;
  }
  const PAL_DEVICE_INFO& parent = pal_device(path.ParentDevIndex);
  return parent.DeviceType == device_EXP && parent.External &&
         !(parent.Flags & (device_fan_out_expander | device_on_board_expander)) &&
         expander_info(path.ParentDevIndex).DefaultBoxIndex < box_count;
}

bool read_inquiry(uint32_t device, lreq_struct& request, std::span<uint8_t> buffer) {
  constexpr uint32_t tries = 8;
  constexpr uint32_t pause = 5 * ticks_per_second;
  const uint32_t length =
      drive_inquiry_length_for_sep(device) ? sizeof(inquiry_data) : sizeof(drive_inquiry);
  for (uint32_t attempt = 1; attempt <= tries; attempt++) {
    memset(buffer.data(), 0, sizeof(inquiry_data));
    const uint32_t status = run_internal_command({.opcode = SCSI_INQUIRY,
                                                  .drive = device,
                                                  .buffer = buffer.data(),
                                                  .length = length,
                                                  .logical = &request});
    if (!command_failed(status)) return true;
    if (request.physical->iop_error != SMGR_ERR_SEL_TMO) continue;
    debug_printf(0, "INQUIRY SEL_TMO on attempt %d.  Will try again in %d ticks...\n", attempt,
                 pause);
    sleep_ticks(pause);
  }
  return false;
}

outcome refuse_unusable_sep(uint32_t device, const lreq_struct& request,
                            const drive_inquiry& inquiry) {
  if (pal_device(device).DeviceType != device_SES) return outcome::go_on;
  const uint8_t type = inquiry.peripheral & peripheral_type_mask;
  const bool not_connected = inquiry.peripheral - type == peripheral_not_connected;
  const char* why;
  if (!has_enclosure_services(inquiry) && (not_connected || type == peripheral_processor)) {
    why = "PQ NOT CONNECT";
  } else if (type == peripheral_unknown) {
    drive_params[device].phys_bay_in_box = no_bay;
    why = "PDT UNKNOWN";
  } else {
    return outcome::go_on;
  }
  encl_ses_refresh_box_of_sep(device);
  drive_fail_setup(device, request, failure_inquiry_identification, why);
  return outcome::stop;
}

void fill_sep_additional_inq_data(uint32_t device, const inquiry_data& inquiry) {
  constexpr uint32_t uncounted_bytes = 5;
  const uint32_t total = inquiry.first.additional_length + uncounted_bytes;
  if (total <= sizeof inquiry.first) return;
  const size_t length = std::min(total - sizeof inquiry.first, sizeof inquiry.further);
  void* const copy = SHRAM_Alloc_No_Wait(length);
  if (!copy) {
    log_error("%s: D%03u Could not allocate memory for additional inquiry info\n",
              "fill_sep_additional_inq_data", device);
    return;
  }
  drive_params[device].addnl_inq_ptr = static_cast<uint8_t*>(memcpy(copy, inquiry.further, length));
  drive_params[device].addnl_inq_len = static_cast<uint8_t>(length);
}

void keep_inquiry(uint32_t device, const inquiry_data& inquiry) {
  constexpr uint8_t shortest_with_flags = 3;
  drive_params_entry& entry = drive_params[device];
  entry.inquiry.peripheral = inquiry.first.peripheral;
  if (inquiry.first.additional_length < shortest_with_flags) return;
  entry.inquiry = inquiry.first;
  entry.krv_vendor_id = is_of_server_maker(inquiry.first, pal_device(device).DeviceType);
  if (drive_inquiry_length_for_sep(device)) fill_sep_additional_inq_data(device, inquiry);
  entry.inquiry_valid = 1;
}

void tell_root(uint32_t device, drive_inquiry inquiry) {
  const PAL_ROOT* const root = PALMGR.PALRootPtr[0];
  if (pal_device(device).DevPresStatus != 1 || !root || !root->GetDeviceData) return;
  const uint64_t handle = device_path(device).Handle;
  stack_lock_pause outside;
  root->GetDeviceData(handle, &inquiry);
}

void read_block_characteristics(uint32_t drive, lreq_struct& request, std::span<uint8_t> buffer) {
  drive_params_entry& entry = drive_params[drive];
  const uint32_t zoned_by_type =
      entry.inquiry.peripheral == peripheral_zoned_disk ? support_zoned_host_managed : 0u;
  if (command_failed(read_vpd_page<block_characteristics_page>(drive, &request, buffer))) {
    entry.support_flags |= zoned_by_type;
    auto& geometry = page_in<mode_page>(buffer);
    if (pal_device(drive).DeviceType == device_SAS &&
        !command_failed(
            read_mode_page(drive, &request, mode_disk_geometry, mode_current, geometry))) {
      entry.rpm = geometry.rotation_rate;
    }
    return;
  }
  const auto& page = page_in<block_characteristics_page>(buffer);
  entry.rpm = page.rotation_rate;
  entry.form_factor = page.form_factor;
  const uint32_t zoned_models[] = {zoned_by_type, support_zoned_host_aware,
                                   support_zoned_device_managed, 0};
  entry.support_flags |= zoned_models[page.capabilities >> 4 & 3];
}

outcome read_extended_inquiry(uint32_t drive, lreq_struct& request, std::span<uint8_t> buffer) {
  constexpr uint8_t write_uncorrectable_support = 0x0C;
  const bool failed = command_failed(read_vpd_page<extended_inquiry_page>(drive, &request, buffer));
  drive_params[drive].ext_inq_support_flags =
      failed ? 0 : page_in<extended_inquiry_page>(buffer).support & write_uncorrectable_support;
  return failed ? outcome::stop : outcome::go_on;
}

outcome fail_identification(uint32_t device, const lreq_struct& request) {
  fail_device(device, request.physical, failure_identification);
  return outcome::stop;
}

outcome drive_identify_disk(uint32_t drive, lreq_struct& request, std::span<uint8_t> buffer) {
  drive_params_entry& entry = drive_params[drive];
  entry.non_disk_device_present = 0;
  if (command_failed(drive_read_unit_serial_number(drive, &request, buffer))) {
    return fail_identification(drive, request);
  }
  const auto& counted_for = entry.factory_monitor_data.drive_serial_number;
  if (memcmp(entry.serial_number, counted_for, sizeof counted_for) != 0) {
    mp_reset_drive(drive, mp_reset::full);
  }
  if (drive < PALMGR.MaxDrivesOnCtlr) read_block_characteristics(drive, request, buffer);

  switch (pal_device(drive).DeviceType) {
    case device_SATA:
      return command_failed(drive_read_ata_information(drive, &request, buffer)) ? outcome::stop
                                                                                 : outcome::go_on;
    case device_SAS:
    case device_NVMe:
      return read_extended_inquiry(drive, request, buffer);
    default:
      return outcome::go_on;
  }
}

// The server maker's enclosure processors keep a log that the background collects.
void note_sep_log(uint32_t device) {
  enum : uint8_t { has_log = 0x01, log_is_private = 0x02 };
  constexpr uint32_t size_at = 14, flags_at = 16;  // in `vendor_specific`
  drive_params_entry& entry = drive_params[device];
  uint8_t& flags = entry.inquiry.vendor_specific[flags_at];
  flags &= has_log | log_is_private;
  if (flags != has_log || is_switch_exp_upstream(device)) return;
  entry.sep_log_size = from_bytes<be16>(&entry.inquiry.vendor_specific[size_at]);
  uint32_t& device_flags = pal_device(device).Flags;
  device_flags = (device_flags | device_sep_gives_logs) & ~uint32_t{device_sep_lacks_buffer_1};
}

outcome drive_identify_sep(uint32_t device, lreq_struct& request, drive_setup_buffer buffer) {
  drive_params_entry& entry = drive_params[device];
  entry.phys_bay_in_box = no_bay;
  encl_set_drive_box_from_expander(device);
  entry.drive_present = 0;
  entry.non_disk_device_present = 1;
  entry.lun_cnt = 1;
  entry.qdepth_limit = entry.wce_que_depth = entry.wcd_que_depth = 1;
  if (entry.krv_vendor_id) note_sep_log(device);

  const bool behind_on_board_expander = hw_board.number_of_onboard_expander &&
                                        device_path(device).ParentDevIndex == PALMGR.OECfg.DevIndex;
  if (behind_on_board_expander || device == controller_sep) entry.box_index = no_box;

  if (command_failed(read_vpd_page<supported_vpd_pages>(device, &request, buffer))) {
    return fail_identification(device, request);
  }
  const auto& list = page_in<supported_vpd_pages>(buffer);
  const std::span listed(list.pages, std::min<size_t>(list.header.length, sizeof list.pages));
  if (std::ranges::count(listed, serial_number_page::code) &&
      command_failed(drive_read_unit_serial_number(device, &request, buffer))) {
    return fail_identification(device, request);
  }
  if (device != controller_sep) drive_read_phy_mode_page(device, &request, buffer);
  return outcome::go_on;
}

bool is_enclosure(const drive_inquiry& inquiry) {
  return has_enclosure_services(inquiry) ||
         std::ranges::any_of(unmarked_enclosures, [&](std::string_view model) {
           return text_starts_with(inquiry.product_id, model);
         });
}

outcome identify_by_type(uint32_t device, lreq_struct& request, drive_setup_buffer buffer) {
  drive_params_entry& entry = drive_params[device];
  switch (entry.inquiry.peripheral) {
    case peripheral_disk:
    case peripheral_zoned_disk:
      return drive_identify_disk(device, request, buffer);
    case peripheral_processor:
    case peripheral_enclosure:
      return is_enclosure(entry.inquiry) ? drive_identify_sep(device, request, buffer)
                                         : outcome::go_on;
    case peripheral_tape:
    case peripheral_optical:
      return passthru_init_sequential_device(device, &request, buffer.data()) ? outcome::stop
                                                                              : outcome::go_on;
    default:
      log_error("D%03u was unidentified, peripheral:%u\n", device, entry.inquiry.peripheral);
      entry.drive_present = 0;
      entry.non_disk_device_present = 1;
      entry.lun_cnt = 1;
      return outcome::go_on;
  }
}

}  // namespace

bool names_server_maker(const drive_inquiry& inquiry) {
  return text_starts_with(inquiry.vendor_id, "VANTOR") || text_starts_with(inquiry.vendor_id, "KR");
}

bool switch_mode_skips_device(uint32_t device) {
  const uint8_t type = pal_device(device).DeviceType;
  return in_switch_mode() && type != device_SES && type != device_CNTRL;
}

void identify_device(uint32_t device, lreq_struct& request, drive_setup_buffer buffer) {
  stack_lock_guard lock;
  drive_params_entry& entry = drive_params[device];
  if (switch_mode_skips_device(device)) {
    if (&request == pal_event_lreq) entry.drive_present = 1;
    entry.disk_RIS_read_success = 1;
    return;
  }
  drive_params_clear_entry(device, entry_part::presence);
  encl_set_drive_box_from_expander(device);

  if (!read_inquiry(device, request, buffer)) {
    return drive_fail_setup(device, request, failure_inquiry, "INQUIRY FAILED");
  }
  const auto& inquiry = page_in<inquiry_data>(buffer);
  if (refuse_unusable_sep(device, request, inquiry.first) == outcome::stop) return;
  keep_inquiry(device, inquiry);
  tell_root(device, inquiry.first);
  if (identify_by_type(device, request, buffer) == outcome::stop) return;

  entry.rebuild_queue_depth = 0;
  drive_check_model_quirks(device);
  if (!drive_set_write_cache(device, buffer, &request)) update_drive_queue_depth(device);
}

uint32_t drive_read_unit_serial_number(uint32_t drive, lreq_struct* request,
                                       std::span<uint8_t> buffer) {
  if (drive >= MAX_BMIC_DRIVES) return status_no_such_drive;
  const uint32_t status = read_vpd_page<serial_number_page>(drive, request, buffer);
  if (command_failed(status)) return status;
  const auto& page = page_in<serial_number_page>(buffer);
  stack_lock_guard lock;
  memcpy(drive_params[drive].serial_number, page.serial_number,
         std::min<size_t>(page.length, sizeof page.serial_number));
  return status;
}

void drive_note_setup_failure(uint32_t drive, std::string_view why) {
  auto& serial = drive_params[drive].serial_number;
  memset(serial, 0, sizeof serial);
  std::ranges::copy(why, serial);
}

void drive_fail_setup(uint32_t drive, const lreq_struct& request, uint8_t reason,
                      std::string_view why) {
  fail_device(drive, request.physical, reason);
  drive_note_setup_failure(drive, why);
}

void drive_hold_as_non_disk(uint32_t drive) {
  stack_lock_guard lock;
  drive_params_entry& entry = drive_params[drive];
  entry.non_disk_device_present = 1;
  if (!entry.drive_present) return;
  entry.drive_present = 0;
  entry.write_cache_status &= static_cast<uint8_t>(~(is_status_valid | is_status_initialized));
  update_drive_queue_depth(drive);
}

void drive_make_usable(uint32_t drive) {
  stack_lock_guard lock;
  drive_params_entry& entry = drive_params[drive];
  if (!entry.non_disk_device_present) return;
  entry.non_disk_device_present = 0;
  entry.drive_present = 1;
  if (!drive_set_write_cache(drive)) update_drive_queue_depth(drive);
}
