// The two ways to a drive carrier. Declared in carrier.h.
#include <algorithm>
#include <cstring>

#include "project_ostrel/locks.h"
#include "src/base/byte_order.h"
#include "src/cli/print/severity.h"
#include "src/core/internal/internal_command.h"
#include "src/encl/common/boxes.h"
#include "src/encl/i2c_backplane/backplane_records.h"
#include "src/encl/i2c_backplane/carrier.h"
#include "src/encl/i2c_backplane/transfers.h"
#include "src/pal/event_buffers.h"
#include "src/resource/shram.h"
#include "src/tasks/runtime/task_table.h"

namespace {

bool is_on_i2c(const carrier_place& carrier) { return carrier.address != no_i2c_address; }

bool check_address(const char* name, const carrier_place& carrier) {
  if (i2c_is_valid_backplane_subsystem_addr(carrier.address) && carrier.box < box_count)
    return true;
  log_error("%s: bad addr.. addr=%u, box=%u\n", name, carrier.address, carrier.box);
  return false;
}

// The window shows one half of the EEPROM, and a transfer in it runs on into the other.
template <class Transfer>
bool move_eeprom(const char* name, const carrier_place& carrier, uint32_t offset, uint32_t count,
                 Transfer transfer) {
  constexpr uint32_t half = 128;
  if (!check_address(name, carrier)) return false;
  const backplane_sequence alone(carrier.box);
  return backplane_write_register(carrier.address, carrier.box, carrier_eeprom_page,
                                  offset >= half) &&
         transfer(carrier_eeprom_window + offset % half) == count;
}

// Memory that a SEP can transfer into. The PAL_EVENT task has its own: an empty pool can't fail it.
class sep_buffer {
 public:
  explicit sep_buffer(uint32_t size)
      : reserved_(current_task() == task_PAL_EVENT),
        bytes_(!size       ? nullptr
               : reserved_ ? pal_event_buffer.tray_data
                           : static_cast<uint8_t*>(SHRAM_Alloc_No_Wait(size))) {}
  ~sep_buffer() {
    if (bytes_ && !reserved_) SHRAM_Free(bytes_);
  }
  sep_buffer(const sep_buffer&) = delete;
  uint8_t* bytes() const { return bytes_; }

 private:
  const bool reserved_;
  uint8_t* const bytes_;
};

uint32_t ask_sep(const carrier_place& carrier, sep_carrier_request request) {
  request.bay = carrier.bay;
  return send_to_carrier_sep(encl_sep_offering(carrier.box, sep_has_carriers), request);
}

}  // namespace

some_carrier carrier_of_drive(uint32_t drive) {
  if (drive >= MAX_BMIC_DRIVES) return {};
  const drive_params_entry& entry = drive_params[drive];
  if (entry.authentic_kr_yarrow_carrier != carrier_genuine) return {};
  const uint8_t address = drive_is_direct_attached(drive) ? entry.i2c_device_id : no_i2c_address;
  if (drive_is_direct_attached(drive) && address == no_i2c_address) return {};
  return carrier_place{address, entry.box_index, entry.phys_bay_in_box};
}

some_carrier carrier_of_bay(uint32_t box, uint32_t bay) {
  if (box >= box_count) return {};
  const bool on_i2c = sas_enclosure[box].protocol == box_I2C;
  const uint8_t address = on_i2c ? i2c_get_yc_addr_from_bay(box, bay) : no_i2c_address;
  if (on_i2c && address == no_i2c_address) return {};
  return carrier_place{address, static_cast<uint8_t>(box), static_cast<uint8_t>(bay)};
}

bool get_yarrow_carrier_registers(const some_carrier& carrier, carrier_registers& registers) {
  if (!carrier) return false;
  if (is_on_i2c(*carrier)) {
    return check_address("get_yarrow_carrier_registers_i2c", *carrier) &&
           i2c_backplane_read(carrier->address, carrier->box, 0, sizeof registers, &registers) ==
               sizeof registers;
  }
  return !command_failed(ask_sep(
      *carrier, {.command = sep_read_registers, .data = &registers, .length = sizeof registers}));
}

bool get_yc_tray_data(const some_carrier& carrier, void* data, uint32_t offset, uint32_t count) {
  if (!carrier) return false;
  if (is_on_i2c(*carrier)) {
    return move_eeprom("get_tray_data_i2c", *carrier, offset, count, [&](uint32_t at) {
      return i2c_backplane_read(carrier->address, carrier->box, at, count, data);
    });
  }
  return !command_failed(ask_sep(*carrier, {.command = sep_read_eeprom,
                                            .offset = static_cast<uint8_t>(offset),
                                            .data = data,
                                            .length = count}));
}

bool put_yc_tray_data(const some_carrier& carrier, const void* data, uint32_t offset,
                      uint32_t count) {
  if (!carrier) return false;
  if (is_on_i2c(*carrier)) {
    return move_eeprom("put_tray_data_i2c", *carrier, offset, count, [&](uint32_t at) {
      return i2c_backplane_write(carrier->address, carrier->box, at, count, data);
    });
  }
  return !command_failed(ask_sep(*carrier, {.command = sep_write_eeprom,
                                            .offset = static_cast<uint8_t>(offset),
                                            .data = const_cast<void*>(data),
                                            .length = count}));
}

bool yc_write_protect(const some_carrier& carrier, uint8_t value) {
  if (!carrier) return false;
  if (is_on_i2c(*carrier)) {
    return check_address("yarrow_carrier_write_protect_i2c", *carrier) &&
           backplane_write_register(carrier->address, carrier->box, carrier_write_protect, value);
  }
  return !command_failed(ask_sep(
      *carrier, {.command = sep_write_register, .offset = carrier_write_protect, .value = value}));
}

bool test_write_led_control_i2c(uint32_t drive, uint32_t pattern) {
  constexpr uint32_t pause = 2;
  struct test_pattern {
    uint8_t leds, activity;
  };
  constexpr test_pattern patterns[] = {{0, 0},
                                       {backplane_led_fault, 0},
                                       {backplane_led_predictive, 0},
                                       {backplane_led_online, 0},
                                       {backplane_led_rebuild, 0},
                                       {0, 1},
                                       {0, 2},
                                       {0, 3},
                                       {0, 4},
                                       {backplane_led_locate, 0},
                                       {backplane_led_do_not_remove, 0}};
  const some_carrier carrier = carrier_of_drive(drive);
  if (!carrier) return false;
  const test_pattern chosen = patterns[pattern < std::size(patterns) ? pattern : 0];
  if (!is_on_i2c(*carrier)) {
    const auto write = [&](uint8_t number, uint8_t value) {
      return !command_failed(
          ask_sep(*carrier, {.command = sep_write_register, .offset = number, .value = value}));
    };
    return write(carrier_control_1, chosen.leds) && write(carrier_activity_test, chosen.activity);
  }
  if (!check_address("test_write_led_control_i2c", *carrier)) return false;
  sleep_ticks(pause);
  if (!backplane_write_register(carrier->address, carrier->box, carrier_control_1, chosen.leds))
    return false;
  sleep_ticks(pause);
  return backplane_write_register(carrier->address, carrier->box, carrier_activity_test,
                                  chosen.activity);
}

uint32_t send_to_carrier_sep(uint32_t sep, const sep_carrier_request& request) {
  constexpr uint8_t to_carrier = SCSI_BMIC_DATA_OUT, from_carrier = SCSI_BMIC_DATA_IN;
  const bool writes =
      request.command == sep_write_eeprom || request.command == sep_write_register ||
      request.command == sep_write_authentication || request.command == sep_write_bay_leds;
  if (sep == device_not_found || request.bay == no_bay) return FATAL_ERROR;
  uint8_t cdb[10] = {writes ? to_carrier : from_carrier,
                     0,
                     request.bay,
                     request.offset,
                     request.value,
                     0,
                     request.command,
                     0,
                     0,
                     0};
  to_bytes<be16>(&cdb[7], static_cast<uint16_t>(request.length));

  const sep_buffer buffer(request.length);
  if (request.length && !buffer.bytes()) return FATAL_ERROR;
  if (request.length && writes) memcpy(buffer.bytes(), request.data, request.length);
  const uint32_t status = internal_raw_cdb_command(sep, cdb, buffer.bytes(), request.length);
  if (request.length && !writes && !command_failed(status))
    memcpy(request.data, buffer.bytes(), request.length);
  return status;
}

bool yc_read_encl_info_through_sep(uint32_t box, uint32_t bay, void* info) {
  return !command_failed(send_to_carrier_sep(encl_sep_offering(box, sep_has_carriers),
                                             {.command = sep_read_enclosure_info,
                                              .bay = static_cast<uint8_t>(bay),
                                              .data = info,
                                              .length = encl_info_size}));
}
