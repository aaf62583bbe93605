// What the boxes are asked and told once a minute, and the logs of their processors.
#include <algorithm>
#include <cstring>
#include <span>

#include "hal_ostrel/misc/nvram/local_nvram.h"
#include "project_ostrel/locks.h"
#include "src/base/block.h"
#include "src/base/set_bits.h"
#include "src/bkgnd/periodic/polling.h"
#include "src/cli/print/debug_print.h"
#include "src/cli/print/text_ring.h"
#include "src/core/internal/internal_command.h"
#include "src/core/sense_data.h"
#include "src/drive/common/connector_mode.h"
#include "src/drive/common/drive_leds.h"
#include "src/drive/common/temperature.h"
#include "src/encl/common/boxes.h"
#include "src/encl/i2c_backplane/backplanes.h"
#include "src/encl/ses/ses_boxes.h"
#include "src/event/event_log.h"
#include "src/hw/board/board.h"
#include "src/pal/device_table.h"
#include "src/resource/xrram.h"
#include "src/ris/state/drive_failure.h"
#include "src/tasks/io_path.h"

namespace {

uint32_t enclosure_poll_time;  // only the BKGND task touches it

// `visit` runs under the stack lock, which it leaves for every command.
template <class Visit>
void for_each_present_box(Visit visit) {
  stack_lock_guard lock;
  for (uint32_t index = 0; index < box_count; index++) {
    if (sas_enclosure[index].present) visit(index, sas_enclosure[index]);
  }
}

bool is_present_sep(uint32_t device) {
  return device < device_not_found && pal_device(device).DeviceType == device_SES &&
         drive_params[device].non_disk_device_present;
}

// Null unless a processor manages the box through one of its modules.
io_module_record* active_ses_module(SAS_ENCLOSURE_DATA& box) {
  const bool managed = box.protocol == box_SES && box.active_io_module < io_modules_per_box;
  return managed ? &box.io_module[box.active_io_module] : nullptr;
}

// The processors' logs.

void keep_sep_log(uint32_t sep, uint8_t buffer_id, std::span<char> buffer) {
  buffer.back() = 0;
  const std::span text = buffer.first(strlen(buffer.data()));
  if (text.empty()) return;
  const auto length = static_cast<uint32_t>(std::ranges::remove(text, '\r').begin() - text.begin());
  debug_printf(1, "Start SEP SOB (device=D%03u buffer_id=%u)\n", sep, buffer_id);
  text_ring_write(sob_ring, length, text.data());
  text_ring_write(health_log_ring, length, text.data());
  debug_printf(1, "End SEP SOB\n");
}

uint32_t read_sep_buffer(uint32_t sep, uint8_t buffer_id, std::span<char> buffer) {
  constexpr uint8_t data_mode = 2;
  lreq_struct& request = *get_thread_logical();
  std::ranges::fill(buffer, 0);
  const uint32_t result =
      run_internal_command({.opcode = SCSI_RD_BUFFER,
                            .drive = sep,
                            .options = data_mode,
                            .buffer = buffer.data(),
                            .lba = uint32_t{buffer_id} << 24,  // above the offset
                            .length = static_cast<uint32_t>(buffer.size()),
                            .logical = &request});
  const bool underrun = request.physical->iop_error == SMGR_ERR_UNDERFLOW;
  if (underrun || !command_failed(result)) {
    keep_sep_log(sep, buffer_id, buffer);
    return underrun ? 0 : result;
  }
  if (buffer_id == 0 || preq_decode_sense(*request.physical).key != sense_illegal_request) {
    return result;
  }
  pal_device(sep).Flags |= device_sep_lacks_buffer_1;
  return 0;
}

// Returns the status of the last command.
uint32_t bkgnd_sep_log_read(uint32_t sep) {
  constexpr uint32_t longest_log = 8192;
  const uint32_t reported = drive_params[sep].sep_log_size;
  const uint32_t length = reported >= 1 && reported <= longest_log ? reported : longest_log;
  xrram_node* node;
  void* const memory = XRRAM_Alloc_No_Wait((length + block_size - 1) / block_size, &node);
  if (!memory) return NON_FATAL_ERROR;
  const std::span buffer(static_cast<char*>(memory), length);
  uint32_t result = read_sep_buffer(sep, 0, buffer);
  if (!command_failed(result) && !(pal_device(sep).Flags & device_sep_lacks_buffer_1)) {
    result = read_sep_buffer(sep, 1, buffer);
  }
  XRRAM_Free(node);
  return result;
}

// The status.

void read_status_page(uint32_t index, SAS_ENCLOSURE_DATA& box) {
  constexpr uint8_t most_errors_in_a_row = 2;
  io_module_record* const module = active_ses_module(box);
  const uint32_t sep = box.active_sep_index;
  if (!module || !is_present_sep(sep) || !module->ses_pages.ses_current_status_page) return;
  if (!command_failed(encl_ses_read_status(index))) {
    module->fatal_cmd_errors = 0;
    return encl_ses_process_status_changes(index, status_pass::later);
  }
  if (module->sep_index != sep || !is_present_sep(sep)) return;  // it was pulled meanwhile
  if (++module->fatal_cmd_errors > most_errors_in_a_row) {
    fail_device(sep, nullptr, failure_hardware_error);
    _log_event(event_sep_failed, {sep});
  }
}

bool has_hot_drive(uint32_t box) {
  return std::ranges::any_of(std::span(drive_params, PALMGR.MaxDrivesOnCtlr),
                             [box](const drive_params_entry& drive) {
                               return drive.box_index == box && drive.drive_present &&
                                      (drive.temp_status == temperature_over ||
                                       drive.temp_status == temperature_over_reported);
                             });
}

void update_temperature_alarm(uint32_t index, SAS_ENCLOSURE_DATA& box) {
  constexpr uint32_t alarm_number = std::countr_zero(uint8_t{alarm_temperature});
  auto& alarm = box.alarm_data;
  if (has_hot_drive(index)) {
    box.flags |= box_has_hot_drive;
    if ((alarm.alarm_status | alarm.temp_status) & alarm_temperature) return;
    alarm.alarm_status |= alarm_temperature;
    alarm.temp_status |= alarm_temperature;
    alarm.alarm_count++;
    alarm.specific_alarm_counts[alarm_number]++;
    _log_event(event_box_overheating, {0, 0, index});
  } else if (box.flags & box_has_hot_drive) {
    box.flags &= ~box_has_hot_drive;
    if (box.flags & box_is_hot) return;
    alarm.alarm_status &= ~alarm_temperature;
    alarm.temp_status &= ~alarm_temperature;
    _log_event(event_box_temperature_normal, {0, 0, index});
  }
}

void watch_drive_temperatures(uint32_t index, const SAS_ENCLOSURE_DATA& box) {
  constexpr uint8_t every_drive_always = 3;
  const bool always = hw_board.temperature_polling == every_drive_always;
  if (!always && !(box.flags & box_has_hot_drive)) return;
  for (uint32_t drive = 0; drive < PALMGR.MaxDrivesOnCtlr; drive++) {
    if (drive_params[drive].box_index != index) continue;
    if (always || temperature_is_older_than(drive, usual_poll_interval)) {
      bkgnd_poll_temperature(drive);
    }
  }
}

void bkgnd_poll_enclosure_status() {
  for_each_present_box(read_status_page);
  for_each_present_box([](uint32_t index, SAS_ENCLOSURE_DATA& box) {
    if (box.flags & box_unsupported_upstream_phy) return;
    update_temperature_alarm(index, box);
    watch_drive_temperatures(index, box);
  });
}

void look_at_bays(uint32_t index, SAS_ENCLOSURE_DATA& box) {
  if (box.protocol == box_SES) encl_ses_scan_array_slots(index);
  if (box.protocol == box_I2C || box.protocol == box_I2C_TARVO)
    i2c_check_drive_install_state(index);
}

void refresh_leds_if_wanted(uint32_t, SAS_ENCLOSURE_DATA& box) {
  if (box.control_page_update_needed) drive_led_request_update(every_drive);
}

// Only the temperatures are selected, so that the page changes nothing else.
void send_drive_temperatures(uint32_t index, SAS_ENCLOSURE_DATA& box) {
  const io_module_record* const module = active_ses_module(box);
  if (!module || (in_hd_cert_mode() && IoPathVars.connectors_all_hba)) return;
  const ses_page_set& pages = module->ses_pages;
  const uint32_t size = pages.ses_control_page_size;
  if (!pages.drive_temperature_offset) return;
  for (uint32_t i = 0; uint8_t* const element = ses_element(pages.ses_control_page, size, i); i++)
    slot_selected.set(element, false);
  encl_ses_fill_drive_temperatures(index);
  encl_ses_send_diagnostic(box.active_sep_index, pages.ses_control_page, size);
}

}  // namespace

void bkgnd_read_sep_logs() {
  for_each_present_box([](uint32_t, SAS_ENCLOSURE_DATA& box) {
    for (uint32_t number = 0; number < io_modules_per_box; number++) {
      io_module_record& module = box.io_module[number];
      if (!has_bit(box.io_module_present_map, number) || module.fatal_cmd_errors != 0) continue;
      const uint32_t sep = module.sep_index;
      if (!is_present_sep(sep) || !(pal_device(sep).Flags & device_sep_gives_logs)) continue;
      if (command_failed(bkgnd_sep_log_read(sep))) module.fatal_cmd_errors++;
    }
  });
}

void bkgnd_poll_enclosure(uint32_t now) {
  if (now - enclosure_poll_time < bkgnd_sep_poll_interval()) return;
  if (IoPathVars.driver_disabled) return;
  bkgnd_poll_enclosure_status();
  for_each_present_box(look_at_bays);
  for_each_present_box(refresh_leds_if_wanted);
  for_each_present_box(send_drive_temperatures);
  enclosure_poll_time = now;
}
