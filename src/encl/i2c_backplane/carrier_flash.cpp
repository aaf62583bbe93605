// New firmware for the microcontroller of a carrier. Declared in carrier.h.
#include <utility>

#include "project_ostrel/locks.h"
#include "src/cli/print/debug_print.h"
#include "src/cli/print/severity.h"
#include "src/drive/common/drive_leds.h"
#include "src/drive/common/drive_params.h"
#include "src/encl/i2c_backplane/carrier.h"
#include "src/encl/i2c_backplane/firmware_records.h"
#include "src/encl/i2c_backplane/microcontroller_protocol.h"
#include "src/encl/i2c_backplane/transfers.h"

namespace {

constexpr uint32_t first_record_at = 32;

// Guarded by the stack lock. Only the first failure since the start is logged.
bool flash_error_reported;
bool type_1_version_shown;

template <class... Arguments>
bool fail(const char* format, const Arguments&... arguments) {
  if (!std::exchange(flash_error_reported, true)) log_error(format, arguments...);
  return false;
}

struct target {
  uint8_t address;
  uint32_t box;
};

bool read_register(const target& carrier, uint8_t number, uint8_t& value) {
  return backplane_read_register(carrier.address, carrier.box, number, value);
}

bool yc_flash_wait_pic_status(const target& carrier, bool in_boot_loader) {
  constexpr uint32_t tries = 3, between_tries = 100;
  bool readable = false;
  for (uint32_t i = 0; i < tries; i++) {
    uint8_t status;
    readable = read_register(carrier, carrier_status, status);
    if (readable && ((status & carrier_in_boot_loader) != 0) == in_boot_loader) return true;
    sleep_ticks(between_tries);
  }
  if (!readable) {
    log_error("Yarrow Carrier Flash: error reading PIC status. addr=%u status=%d\n",
              carrier.address, 0);
  }
  return false;
}

bool enter_boot_loader(const target& carrier) {
  constexpr uint32_t time_to_start = 100;
  uint8_t response;
  if (!backplane_write_key(carrier.address, carrier.box, carrier_control_2, carrier_flash_key)) {
    return fail("Yarrow Carrier Flash: error sending flash key. addr=%u status=%d\n",
                carrier.address, 0);
  }
  if (!read_register(carrier, carrier_control_2, response)) {
    return fail(
        "Yarrow Carrier Flash: error reading YC_CONTROL_REG_2 after sending flash key (addr=%u "
        "status=%d)\n",
        carrier.address, 0);
  }
  if (response != carrier_flash_acknowledgement) {
    return fail("Yarrow Carrier Flash: error in response to sending flash key. response=0x%02X\n",
                response);
  }
  sleep_ticks(time_to_start);
  return yc_flash_wait_pic_status(carrier, true) ||
         fail("Yarrow Carrier Flash: PIC did not enter bootloader mode. handle=%u\n",
              carrier.address);
}

bool send_records(const target& carrier, firmware_records records) {
  firmware_record record;
  while (records.next(record)) {
    debug_printf(0, "Online flash unsupported! Handle=0x%x\n", carrier.address);
    const bool is_last = record.type() == firmware_last_of_carrier;
    uint8_t reply;
    const bool sent =
        send_firmware_record(carrier.address, carrier.box, record,
                             is_last ? record_reply::none : record_reply::awaited, reply);
    if (!sent && is_last) {
      return fail("Yarrow Carrier Flash: PIC Failure writing last data. addr=%u status=%d\n",
                  carrier.address, 0);
    }
    if (!sent) {
      fail("Yarrow Carrier Flash: PIC Failure writing program data. addr=%u status=%d\n",
           carrier.address, reply);
      debug_printf(0, "Online flash unsupported! Handle=0x%x\n", carrier.address);
      return false;
    }
    if (is_last) break;
  }
  return true;
}

bool flash(const target& carrier, std::string_view image, bool in_boot_loader) {
  constexpr uint32_t time_to_restart = 20;
  firmware_records first({});
  switch (check_firmware(image, first_record_at, firmware_last_of_carrier, first)) {
    case image_fault::no_first_record:
      return fail("Yarrow Carrier Flash: First data record not found.\n");
    case image_fault::bad_record:
      return fail("Yarrow Carrier Flash: The image has a bad record or is cut off.\n");
    case image_fault::none:
      break;
  }
  if (!in_boot_loader && !enter_boot_loader(carrier)) return false;
  log_info("Yarrow Carrier Flash: Start sending flash data.\n");
  if (!send_records(carrier, first)) return false;
  log_info("Yarrow Carrier Flash: End sending flash data. addr=%u\n", carrier.address);
  sleep_ticks(time_to_restart);
  const bool runs = yc_flash_wait_pic_status(carrier, false);
  drive_led_request_update(every_drive);
  return runs || fail("Yarrow Carrier Flash: PIC in bootloader mode after flashing. addr=%u\n",
                      carrier.address);
}

struct carrier_firmware {
  bool in_boot_loader;
  uint8_t type;
  uint8_t version;  // of the application; 0 in the boot loader
};

bool identify(const target& carrier, carrier_firmware& found) {
  uint8_t status;
  if (!read_register(carrier, carrier_status, status)) {
    return fail("Yarrow Carrier Flash: error reading Yarrow Carrier status. addr=%u status=%d\n",
                carrier.address, 0);
  }
  if (status & carrier_in_boot_loader) {
    log_info("Yarrow Carrier Flash: Yarrow Carrier in bootloader mode.  addr=%u\n",
             carrier.address);
    found = {.in_boot_loader = true, .type = 1, .version = 0};
    return !(status & carrier_enhanced_loader) ||
           read_register(carrier, carrier_type, found.type) ||
           fail(
               "Yarrow Carrier Flash: error reading Yarrow Carrier TYPE register. addr=%u "
               "status=%d\n",
               carrier.address, 0);
  }
  carrier_registers registers;
  if (i2c_backplane_read(carrier.address, carrier.box, 0, sizeof registers, &registers) !=
      sizeof registers) {
    if (!std::exchange(flash_error_reported, true)) {
      log_alert("Yarrow Carrier Flash: error reading Yarrow Carrier Registers. addr=%u status=%d\n",
                carrier.address, 0);
    }
    return false;
  }
  found = {.in_boot_loader = false,
           .type = registers[carrier_type],
           .version = registers[carrier_application_version]};
  return true;
}

bool flash_type_1(const target& carrier, const carrier_firmware& found, std::string_view image,
                  bool force) {
  constexpr uint8_t first_flashable = 5;
  if (!found.in_boot_loader && found.version < first_flashable) return true;
  const auto version = firmware_version_behind(image, carrier_type_1_image_tag);
  if (!version) return fail("Yarrow Carrier Flash: Did not find proper header.\n");
  if (!std::exchange(type_1_version_shown, true))
    log_info("Yarrow Carrier Type 1 Image in ROM is version=%u\n", *version);
  if (!force && !found.in_boot_loader && found.version >= *version) return true;
  return flash(carrier, image, found.in_boot_loader);
}

bool flash_type_3(const target& carrier, const carrier_firmware& found, std::string_view image,
                  bool force) {
  if (image.empty()) return true;
  const auto version = firmware_version_behind(image, carrier_type_3_image_tag);
  if (!version) return fail("Yarrow Carrier Flash: Invalid image header.\n");
  log_info("Yarrow Carrier Type 3 Image is version=%u\n", *version);
  if (!force && !found.in_boot_loader && found.version >= *version) return true;
  return flash(carrier, image, found.in_boot_loader);
}

}  // namespace

bool yarrow_carrier_pic_flash(uint8_t address, uint32_t box, const char* image,
                              uint32_t image_length, bool force) {
  stack_lock_guard lock;
  if (!i2c_is_valid_backplane_subsystem_addr(address) || box >= box_count) {
    log_error("Yarrow Carrier Flash: bad addr.. addr=%u\n", address);
    return false;
  }
  const target carrier = {address, box};
  const asked_by_user insistent;
  const backplane_sequence alone(box);
  carrier_firmware found;
  if (!identify(carrier, found)) return false;
  const std::string_view text(image ? image : "", image ? image_length : 0);
  if (found.type == 1) return flash_type_1(carrier, found, text, force);
  if (found.type == 3) return flash_type_3(carrier, found, text, force);
  if (!flash_error_reported) {
    log_alert("Yarrow Carrier Flash does not support Yarrow Carrier type %u addr=%u\n", found.type,
              address);
  }
  return !found.in_boot_loader;
}
