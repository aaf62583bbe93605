// The drive carriers with a microcontroller, for a host's diagnostics program.
#include <algorithm>
#include <array>
#include <cstring>

#include "hal_ostrel/i2c/i2c_request.h"
#include "hal_ostrel/misc/nvram/bootstrap_nvram.h"
#include "src/cli/diagnostics/requests.h"
#include "src/cli/print/debug_print.h"
#include "src/cli/print/severity.h"
#include "src/core/internal/internal_command.h"
#include "src/core/scatter_gather.h"
#include "src/drive/common/drive_leds.h"
#include "src/drive/common/drive_params.h"
#include "src/encl/common/boxes.h"
#include "src/encl/i2c_backplane/carrier.h"
#include "src/encl/i2c_backplane/transfers.h"
#include "src/pal/device_table.h"

namespace {

enum carrier_function : uint8_t {
  read_registers = 0,
  access_nvram = 1,
  generate_authentication = 2,
  reset_carriers = 3,
  control_leds = 4,
  verify_authentication = 5,
  clear_activity = 6,
  access_nvram_of_bay = 7,
  read_status = 0xEF,
  read_revision = 0xFF,
};
enum carrier_outcome : uint8_t {
  carrier_no_error = 0,
  carrier_not_there = 1,
  carrier_i2c_error = 2,
  carrier_bad_parameter = 4,
  carrier_authentication_failed = 5,
  carrier_sep_error = 6,
};
constexpr uint32_t nvram_size = 256;
constexpr uint32_t ticks_after_reset = 400;
constexpr uint16_t all_drives = 0xFFFF;

uint8_t diags_yc_status;  // carrier_outcome; only the PARSE task writes it

// The host learns the cause from the status.
handler_result fail(lreq_struct& request, carrier_outcome outcome) {
  diags_yc_status = outcome;
  request.status = SMGR_ERR_ABORTED;
  return handler_result::done;
}

carrier_outcome access_error_of(uint32_t drive) {
  return drive_is_direct_attached(drive) ? carrier_i2c_error : carrier_sep_error;
}

const char* management_of(uint32_t box) {
  const uint32_t protocol = sas_enclosure[std::min(box, box_count)].protocol;
  return encl_protocol_name(&protocol, sizeof protocol);
}

bool has_controllable_carrier(uint32_t drive) {
  const uint32_t box = drive_params[drive].box_index;
  return drive_counts_as_present(drive) && box < box_count &&
         sas_enclosure[box].protocol != box_I2C_TARVO;
}

// False, with the request answered, for a drive without a carrier of ours.
bool check_drive(lreq_struct& request, const char* name, uint32_t drive) {
  if (drive >= PALMGR.MaxDrivesOnCtlr || !drive_counts_as_present(drive)) {
    log_error("%s: The specified yarrow carrier is not present\n", name);
  } else if (drive_params[drive].box_index >= box_count) {
    log_error("%s: D%03u not in enclosure, box=%u\n", name, drive, drive_params[drive].box_index);
  } else if (!has_controllable_carrier(drive)) {
    log_error("%s: The specified device is not controllable via this command\n", name);
  } else {
    return true;
  }
  fail(request, carrier_not_there);
  return false;
}

handler_result diag_yc_read_registers(lreq_struct& request, const diags_cdb& cdb) {
  const uint32_t drive = cdb.param1;
  if (!cdb.reads()) return refuse_field(request);
  if (!check_drive(request, __func__, drive)) return handler_result::done;
  sleep_ticks(5);
  carrier_registers registers = {};
  if (get_yarrow_carrier_registers(carrier_of_drive(drive), registers)) {
    return reply(request, registers.data(), sizeof registers);
  }
  log_error("%s: Could not read yarrow carrier registers because of %s error\n", __func__,
            management_of(drive_params[drive].box_index));
  return fail(request, access_error_of(drive));
}

struct nvram_access {
  const char* name;  // for messages
  some_carrier carrier;
  const char* cause;
  carrier_outcome error;
  uint32_t offset;
  uint32_t length;
};

handler_result read_nvram(lreq_struct& request, const nvram_access& access) {
  uint8_t data[nvram_size] = {};
  if (get_yc_tray_data(access.carrier, data, access.offset, access.length)) {
    return reply(request, data, access.length);
  }
  log_error("%s: Could not read the yarrow carrier's NVRAM because of %s error\n", access.name,
            access.cause);
  return fail(request, access.error);
}

handler_result write_nvram(lreq_struct& request, const nvram_access& access) {
  uint8_t data[nvram_size];
  if (!fetch(request, data, access.length)) return handler_result::done;
  if (!yc_write_protect(access.carrier, carrier_is_writable)) {
    log_error("%s: Could not unwrite-protect yarrow carrier NVRAM because of %s error\n",
              access.name, access.cause);
    return fail(request, access.error);
  }
  if (put_yc_tray_data(access.carrier, data, access.offset, access.length)) return good(request);
  log_error("%s: Could not write to yarrow carrier NVRAM because of %s error\n", access.name,
            access.cause);
  return fail(request, access.error);
}

handler_result carry_out(lreq_struct& request, const diags_cdb& cdb, const nvram_access& access) {
  return cdb.reads() ? read_nvram(request, access) : write_nvram(request, access);
}

uint32_t length_of(const lreq_struct& request, const diags_cdb& cdb) {
  return static_cast<uint32_t>(std::min<uint64_t>(cdb.param3, sg_data_length(request)));
}

handler_result diag_yc_read_write_nvram(lreq_struct& request, const diags_cdb& cdb) {
  const uint32_t drive = cdb.param1;
  if (!check_drive(request, __func__, drive)) return handler_result::done;
  const uint32_t length = length_of(request, cdb);
  if (length == 0) return refuse_parameter(request);
  if (cdb.param2 + length > nvram_size) {
    log_error("%s: Can not read\\write the specified region\n", __func__);
    return fail(request, carrier_bad_parameter);
  }
  return carry_out(request, cdb,
                   {__func__, carrier_of_drive(drive), management_of(drive_params[drive].box_index),
                    access_error_of(drive), cdb.param2, length});
}

handler_result diag_yc_read_write_nvram_box_bay(lreq_struct& request, const diags_cdb& cdb) {
  const uint32_t length = length_of(request, cdb);
  const uint32_t box = std::min<uint32_t>(cdb.param1, 255);
  if (length == 0) return refuse_parameter(request);
  if (length > nvram_size) {
    log_error("%s: length is OUT_OF_BOUNDS. length = %u\n", __func__, length);
    return fail(request, carrier_bad_parameter);
  }
  if (box >= box_count) {
    log_error("%s: box is OUT_OF_BOUNDS. box = %u\n", __func__, box);
    return fail(request, carrier_bad_parameter);
  }
  const bool over_i2c = cdb.reads() || sas_enclosure[box].protocol == box_I2C;
  return carry_out(request, cdb,
                   {__func__, carrier_of_bay(box, cdb.param2), "a transfer",
                    over_i2c ? carrier_i2c_error : carrier_sep_error, 0, length});
}

bool light(uint32_t drive, uint32_t pattern) {
  constexpr uint32_t end_of_test = 0;
  const bool done = test_write_led_control_i2c(drive, pattern);
  if (pattern == end_of_test) drive_led_request_update(drive);
  if (done) return true;
  if (drive_params[drive].authentic_kr_yarrow_carrier == carrier_genuine) {
    log_error("%s: Could not control LED state because of %s error on D%03u\n",
              "diag_yc_led_control", management_of(drive_params[drive].box_index), drive);
  } else {
    log_error("%s: Could not control LED state because of D%03u is not authentic\n",
              "diag_yc_led_control", drive);
  }
  return false;
}

handler_result diag_yc_led_control(lreq_struct& request, const diags_cdb& cdb) {
  constexpr uint32_t last_pattern = 10;
  if (!cdb.writes()) return refuse_field(request);
  if (cdb.param2 > last_pattern) {
    log_error("%s: The specified LED parameter is not valid\n", __func__);
    return fail(request, carrier_bad_parameter);
  }
  if (cdb.param1 != all_drives) {
    const uint32_t drive = cdb.param1;
    if (!check_drive(request, __func__, drive)) return handler_result::done;
    return light(drive, cdb.param2) ? good(request) : fail(request, access_error_of(drive));
  }
  for (uint32_t drive = 0; drive < PALMGR.MaxDrivesOnCtlr; drive++) {
    if (!has_controllable_carrier(drive) || light(drive, cdb.param2)) continue;
    fail(request, access_error_of(drive));
    if (drive_params[drive].authentic_kr_yarrow_carrier != carrier_genuine) break;
  }
  return handler_result::done;
}

handler_result diag_yc_clear_activity_one_shot(lreq_struct& request, const diags_cdb& cdb) {
  constexpr uint8_t oldest_with_one_shot = 6, clear = 2;
  if (!cdb.writes()) return refuse_field(request);
  debug_printf(0, "diag_yc_clear_activity_one_shot: start\n");
  for (uint32_t drive = 0; drive < PALMGR.MaxDrivesOnCtlr; drive++) {
    const some_carrier carrier = carrier_of_drive(drive);
    carrier_registers registers;
    if (!drive_counts_as_present(drive) || !carrier ||
        !get_yarrow_carrier_registers(carrier, registers) ||
        registers[carrier_application_version] < oldest_with_one_shot) {
      continue;
    }
    if (drive_is_direct_attached(drive)) {
      if (backplane_write_register(carrier->address, carrier->box, carrier_control_3, clear)) {
        continue;
      }
      log_alert("%s: error clearing one shot on D%03u because of an I2C error.\n", __func__, drive);
      fail(request, carrier_i2c_error);
    } else if (command_failed(send_to_carrier_sep(encl_sep_offering(carrier->box, sep_has_carriers),
                                                  {.command = sep_write_register,
                                                   .bay = carrier->bay,
                                                   .offset = carrier_control_3,
                                                   .value = clear}))) {
      log_alert("%s: error clearing one shot on D%03u because of a SEP error.\n", __func__, drive);
      fail(request, carrier_sep_error);
    }
  }
  return handler_result::done;
}

// True when there was one to ask.
bool yc_reset_all_exp_devices(uint32_t box) {
  constexpr uint8_t reset_command = 0x24;
  const uint32_t sep = encl_sep_offering(box, sep_has_carriers);
  if (!sas_enclosure[box].present || sep == device_not_found) return false;
  const uint8_t cdb[10] = {SCSI_BMIC_DATA_OUT, 0, 0, 0, 0, 0, reset_command, 0, 0, 0};
  const uint32_t status = internal_raw_cdb_command(sep, cdb, nullptr, 0);
  if (command_failed(status)) {
    log_alert("%s: status=0x%02X, SEP D%03u\n", __func__, status, sep);
  }
  return true;
}

handler_result diag_yc_reset_carriers(lreq_struct& request, const diags_cdb& cdb) {
  constexpr uint32_t milliseconds = 500;
  if (!cdb.reads()) return refuse_parameter(request);
  debug_printf(
      0, "diag_yc_reset_carriers: Resetting all yarrow carriers attached to the controller\n");
  debug_printf(0, "   Resetting all I2C busses\n");
  HAL_API_I2C_ResetBus(i2c_all_buses, milliseconds);
  sleep_ticks(ticks_after_reset);
  bool asked = false;
  for (uint32_t box = 0; box < box_count; box++) asked |= yc_reset_all_exp_devices(box);
  if (asked) sleep_ticks(ticks_after_reset);
  drive_led_request_update(every_drive);
  return good(request);
}

// A failure leaves the stored values alone: without them no carrier would be genuine.
handler_result diag_yc_generate_auth_data(lreq_struct& request, const diags_cdb& cdb) {
  struct {
    uint8_t challenge[16];
    uint8_t key;
  } given;
  if (!cdb.writes()) return refuse_field(request);
  if (!fetch(request, given)) return handler_result::done;
  authentication_block block = {.key = given.key};
  std::ranges::copy(given.challenge, block.challenge);
  std::ranges::copy(given.challenge, block.response);
  generate_authentication_response(block);
  if (std::ranges::equal(block.response, block.challenge)) {
    log_error("%s: Could not generate authentication response data\n", __func__);
    return fail(request, carrier_authentication_failed);
  }
  switch (bootstrap_write_entry_data(&block, sizeof block, bootstrap_carrier_table)) {
    case bootstrap_ok:
      return good(request);
    case bootstrap_absent:
    case bootstrap_too_small:
      log_error("%s: yarrow carrier table is not found in embedded platform image\n", __func__);
      break;
    default:
      log_error("%s: error writing to Bootstrap NVRAM\n", __func__);
  }
  return fail(request, carrier_i2c_error);
}

// What is wrong with the stored values, or null.
const char* fault_of_stored_values() {
  authentication_block block;
  const int32_t status = bootstrap_read_entry_data(&block, sizeof block, bootstrap_carrier_table);
  if (status == bootstrap_bad_checksum) {
    return "%s: The checksum of the yarrow carrier table is not valid\n";
  }
  if (status != bootstrap_ok) return "%s: The yarrow carrier table does not exist\n";
  return std::ranges::equal(block.challenge, block.response)
             ? "%s: The challenge key and response key are equal\n"
             : nullptr;
}

struct failed_checks {
  be32 count;
  be32 entry[255];
};
static_assert(sizeof(failed_checks) == 1024);

handler_result diag_yc_verify_auth_data(lreq_struct& request, const diags_cdb& cdb) {
  constexpr uint32_t bad_table = 0xFFFF0000;
  if (!cdb.reads()) return refuse_parameter(request);
  failed_checks failed = {};
  const auto add = [&failed](uint32_t entry) {
    failed.entry[failed.count] = entry;
    failed.count = failed.count + 1;
  };
  if (const char* const fault = fault_of_stored_values()) {
    log_error(fault, __func__);
    add(bad_table);
  } else {
    for (uint32_t box = 0; box < box_count; box++) {
      const uint32_t sep = encl_sep_offering(box, sep_has_carriers);
      if (!sas_enclosure[box].present || sep == device_not_found) continue;
      authentication_block answer;
      if (command_failed(send_to_carrier_sep(
              sep,
              {.command = sep_read_authentication, .data = &answer, .length = sizeof answer}))) {
        add(sep);
      }
    }
  }
  const handler_result result = reply(request, failed);
  if (failed.count && request.status == SMGR_OK) {
    return fail(request, carrier_authentication_failed);
  }
  return result;
}

}  // namespace

handler_result diags_yc_api(lreq_struct& request) {
  constexpr uint8_t revision = 5;
  const diags_cdb cdb = diags_cdb_of(request);
  const uint8_t last_outcome = std::exchange(diags_yc_status, uint8_t{carrier_no_error});
  switch (cdb.function) {
    case read_registers:
      return diag_yc_read_registers(request, cdb);
    case access_nvram:
      return diag_yc_read_write_nvram(request, cdb);
    case generate_authentication:
      return diag_yc_generate_auth_data(request, cdb);
    case reset_carriers:
      return diag_yc_reset_carriers(request, cdb);
    case control_leds:
      return diag_yc_led_control(request, cdb);
    case verify_authentication:
      return diag_yc_verify_auth_data(request, cdb);
    case clear_activity:
      return diag_yc_clear_activity_one_shot(request, cdb);
    case access_nvram_of_bay:
      return diag_yc_read_write_nvram_box_bay(request, cdb);
    case read_status:
      return reply(request, last_outcome);
    case read_revision:
      return reply(request, revision);
    default:
      debug_printf(0, "Invalid Yarrow Carrier API function: 0x%02X\n", cdb.function);
      return refuse_field(request);
  }
}
