// The microcontrollers of Tarvo backplanes, for a host's diagnostics program. One is reached on the
// I2C bus of its box, or through the enclosure processor (SEP) of a SAS enclosure.
#include <cstring>

#include "hal_ostrel/i2c/i2c_request.h"
#include "src/cli/diagnostics/requests.h"
#include "src/cli/print/debug_print.h"
#include "src/cli/print/severity.h"
#include "src/core/internal/internal_command.h"
#include "src/drive/common/drive_leds.h"
#include "src/drive/common/drive_params.h"
#include "src/encl/common/boxes.h"
#include "src/encl/i2c_backplane/backplane_records.h"
#include "src/encl/i2c_backplane/carrier.h"
#include "src/encl/i2c_backplane/tarvo.h"
#include "src/encl/i2c_backplane/transfers.h"
#include "src/pal/device_table.h"
#include "src/resource/transfer_buffer.h"

namespace {

enum tarvo_function : uint8_t {
  read_registers = 0,
  reset_pics = 1,
  control_leds = 2,
  clear_activity = 3,
  count_pics = 4,
  read_activity = 5,
  read_status = 0xEF,
  read_revision = 0xFF,
};
enum tarvo_outcome : uint8_t {
  tarvo_no_error = 0,
  tarvo_no_such_backplane = 1,
  tarvo_no_answer = 2,
  tarvo_bad_parameter = 3,
};
constexpr uint32_t ticks_after_reset = 400;
constexpr uint32_t reset_milliseconds = 500;

uint8_t diags_tarvo_status;  // tarvo_outcome; only the PARSE task writes it

// The host learns the cause from the status.
handler_result fail(lreq_struct& request, tarvo_outcome outcome) {
  diags_tarvo_status = outcome;
  request.status = SMGR_ERR_ABORTED;
  return handler_result::done;
}

bool is_on_i2c(uint32_t box) { return sas_enclosure[box].protocol == box_I2C_TARVO; }
uint32_t sep_of_box(uint32_t box) {
  return sas_enclosure[box].protocol == box_SES ? encl_sep_offering(box, sep_has_tarvo)
                                                : device_not_found;
}

// Commands to the microcontrollers behind a SEP.
enum pic_command : uint8_t {
  pic_count = 0x41,
  pic_write_register = 0x42,
  pic_read_registers = 0x43,
  pic_reset = 0x44,
};
struct pic_request {
  pic_command command;
  uint32_t pic;
  uint8_t length = 0;  // of an answer
  uint8_t number = 0;  // of a register, with its value
  uint8_t value = 0;
};

bool ask_sep(uint32_t sep, const pic_request& asked, void* answer = nullptr) {
  if (sep == device_not_found) return false;
  // Byte 3 is the upper byte of the microcontroller's number, or the number of a register.
  const uint8_t cdb[10] = {asked.length ? SCSI_BMIC_DATA_IN : SCSI_BMIC_DATA_OUT,
                           0,
                           static_cast<uint8_t>(asked.pic),
                           asked.number ? asked.number : static_cast<uint8_t>(asked.pic >> 8),
                           asked.value,
                           0,
                           asked.command,
                           0,
                           asked.length,
                           0};
  const transfer_buffer buffer(512);
  const uint32_t status = internal_raw_cdb_command(
      sep, cdb, asked.length ? buffer.bytes().data() : nullptr, asked.length);
  if (command_failed(status)) return false;
  if (asked.length) memcpy(answer, buffer.bytes().data(), asked.length);
  return true;
}

// False, with the request answered, for a box that isn't there.
bool box_is_present(lreq_struct& request, const char* name, uint32_t box) {
  if (box >= box_count) {
    log_error("%s: The specified box index is out of bounds. box_index = %u\n", name, box);
  } else if (!sas_enclosure[box].present) {
    log_error("%s: The specified box index is not present. box_index = %u\n", name, box);
  } else {
    return true;
  }
  fail(request, tarvo_bad_parameter);
  return false;
}

handler_result diag_tarvo_get_num_pics(lreq_struct& request, const diags_cdb& cdb) {
  const uint32_t box = cdb.param1;
  if (!box_is_present(request, __func__, box)) return handler_result::done;
  uint8_t count[4] = {};
  if (is_on_i2c(box)) {
    count[0] = 1;
  } else if (!ask_sep(sep_of_box(box), {.command = pic_count, .pic = 0, .length = sizeof count},
                      count)) {
    count[0] = 0;
  }
  memset(count + 1, 0, sizeof count - 1);
  return reply(request, count, sizeof count);
}

handler_result diag_tarvo_read_registers(lreq_struct& request, const diags_cdb& cdb) {
  const uint32_t box = cdb.param1;
  if (box >= box_count) {
    log_error("%s: The specified box index is out of bounds. box_index = %u\n", __func__, box);
    return fail(request, tarvo_bad_parameter);
  }
  tarvo_registers registers = {};
  if (is_on_i2c(box) && box < backplane_bus_count) {
    if (!get_tarvo_pic_registers(box, registers)) {
      log_error("%s: Could not read Tarvo Backplane PIC registers.\n", __func__);
      return fail(request, tarvo_no_answer);
    }
  } else if (const uint32_t sep = sep_of_box(box); sep != device_not_found) {
    if (!ask_sep(sep, {pic_read_registers, cdb.param2, sizeof registers}, registers.data())) {
      log_error("%s: Error reading PIC registers from expander.\n", __func__);
      return fail(request, tarvo_no_answer);
    }
  } else {
    log_error("%s: The specified enclosure is not a Tarvo backplane. box_index = %u\n", __func__,
              box);
    return fail(request, tarvo_no_such_backplane);
  }
  return reply(request, registers.data(), sizeof registers);
}

handler_result diag_tarvo_reset_pics(lreq_struct& request, const diags_cdb& cdb) {
  const uint32_t box = cdb.param1;
  if (!box_is_present(request, __func__, box)) return handler_result::done;
  if (is_on_i2c(box) && box < backplane_bus_count) {
    HAL_API_I2C_ResetBus(bp_i2c_bus_numbers[box], reset_milliseconds);
    sleep_ticks(ticks_after_reset);
    drive_led_request_update(every_drive);
    return good(request);
  }
  if (sas_enclosure[box].protocol != box_SES) {
    log_error("%s: The specified box index does not support Tarvo Backplane PIC. box_index = %u\n",
              __func__, box);
    return fail(request, tarvo_bad_parameter);
  }
  if (ask_sep(sep_of_box(box), {pic_reset, cdb.param2})) return good(request);
  log_error("%s: Error resetting PIC %u behind expander in box %u\n", __func__,
            uint32_t{cdb.param2}, box);
  return fail(request, tarvo_no_answer);
}

handler_result diag_tarvo_led_control(lreq_struct& request, const diags_cdb& cdb) {
  constexpr uint16_t all_drives = 0xFFFF;
  constexpr uint8_t states[] = {0,
                                backplane_led_fault,
                                backplane_led_predictive,
                                backplane_led_online,
                                backplane_led_rebuild,
                                backplane_led_locate};
  if (cdb.param2 >= std::size(states)) {
    log_error("%s: The specified LED parameter is not valid. led_state = 0x%04x\n", __func__,
              uint32_t{cdb.param2});
    return fail(request, tarvo_bad_parameter);
  }
  const uint8_t state = states[cdb.param2];
  if (cdb.param1 == all_drives) {
    for (uint32_t drive = 0; drive < MAX_BMIC_DRIVES; drive++) {
      if (drive_counts_as_present(drive)) tarvo_set_drive_led_state(drive, state);
    }
  } else if (cdb.param1 >= PALMGR.MaxDrivesOnCtlr) {
    log_error("%s: The specified drive is not valid. D%03u\n", __func__, uint32_t{cdb.param1});
    return fail(request, tarvo_bad_parameter);
  } else {
    tarvo_set_drive_led_state(cdb.param1, state);
  }
  if (state == 0) drive_led_request_update(every_drive);  // the test is over
  return good(request);
}

handler_result diag_tarvo_clear_activity_one_shot(lreq_struct& request, const diags_cdb& cdb) {
  constexpr uint8_t clear = 2;
  const uint32_t box = cdb.param1;
  if (!box_is_present(request, __func__, box)) return handler_result::done;
  if (is_on_i2c(box) && box < backplane_bus_count) {
    backplane_write_register(tarvo_address, box, tarvo_control_1, clear);
    return good(request);
  }
  if (sas_enclosure[box].protocol != box_SES) {
    log_error("%s: The specified box index is not present. box_index = %u\n", __func__, box);
    return fail(request, tarvo_bad_parameter);
  }
  if (ask_sep(sep_of_box(box), {.command = pic_write_register,
                                .pic = cdb.param2,
                                .number = tarvo_control_1,
                                .value = clear})) {
    return good(request);
  }
  log_error("%s: Error writing register for PIC %u of box %u\n", __func__, uint32_t{cdb.param2},
            box);
  return fail(request, tarvo_no_answer);
}

handler_result diag_tarvo_get_activity_oneshot(lreq_struct& request, const diags_cdb& cdb) {
  if (cdb.param1 >= MAX_BMIC_DRIVES) {
    log_error("%s: The specified drive is not valid. drive = %u\n", "diags_tarvo_api",
              uint32_t{cdb.param1});
    return fail(request, tarvo_bad_parameter);
  }
  const le32 seen = tarvo_read_activity_oneshot(cdb.param1);
  return reply(request, seen);
}

struct function_row {
  uint8_t function;
  bool reads;
  handler_result (*run)(lreq_struct& request, const diags_cdb& cdb);
};
constexpr function_row functions[] = {
    {read_registers, true, diag_tarvo_read_registers},
    {reset_pics, false, diag_tarvo_reset_pics},
    {control_leds, false, diag_tarvo_led_control},
    {clear_activity, false, diag_tarvo_clear_activity_one_shot},
    {count_pics, true, diag_tarvo_get_num_pics},
    {read_activity, true, diag_tarvo_get_activity_oneshot},
};

}  // namespace

handler_result diags_tarvo_api(lreq_struct& request) {
  constexpr uint8_t revision = 1;
  const diags_cdb cdb = diags_cdb_of(request);
  const uint8_t last_outcome = std::exchange(diags_tarvo_status, uint8_t{tarvo_no_error});
  if (cdb.function == read_status) return reply(request, last_outcome);
  if (cdb.function == read_revision) return reply(request, revision);
  for (const function_row& row : functions) {
    if (row.function != cdb.function) continue;
    const bool fits = row.reads ? cdb.reads() : cdb.writes();
    return fits ? row.run(request, cdb) : refuse_field(request);
  }
  debug_printf(0, "Invalid Tarvo Backplane API function: 0x%02X\n", cdb.function);
  return refuse_field(request);
}
