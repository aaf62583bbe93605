// New firmware for the microcontroller of a Tarvo backplane. Declared in tarvo.h.
#include "project_ostrel/locks.h"
#include "src/cli/print/debug_print.h"
#include "src/cli/print/field_printer.h"
#include "src/cli/print/severity.h"
#include "src/drive/common/drive_leds.h"
#include "src/encl/common/boxes.h"
#include "src/encl/i2c_backplane/backplane_records.h"
#include "src/encl/i2c_backplane/firmware_records.h"
#include "src/encl/i2c_backplane/microcontroller_protocol.h"
#include "src/encl/i2c_backplane/tarvo.h"
#include "src/encl/i2c_backplane/transfers.h"

namespace {

constexpr const char* name = "tarvo_backplane_pic_flash";
constexpr uint32_t first_record_at = 41;

// By the identification of the microcontroller; empty when there are no images for it.
std::string_view image_tag_for(const tarvo_registers& registers) {
  constexpr size_t room = 16;
  std::string_view text(reinterpret_cast<const char*>(&registers[tarvo_id_string]), room);
  const size_t length = text.find('\0');
  if (length == text.npos) {
    log_error("%s id string is greater than %d\n", name, room);
    return {};
  }
  text.remove_suffix(room - length);
  if (text == "Tarvo Backplane") return tarvo_backplane_image_tag;
  if (text == "Tarvo 5 Bay") return tarvo_5_bay_image_tag;
  log_error("%s PIC id string is not supported\n", "is_tarvo_pic_flash_supported");
  return {};
}

bool enter_boot_loader(uint32_t box) {
  constexpr uint32_t time_to_start = 100;
  if (!backplane_write_key(tarvo_address, box, tarvo_control_2, tarvo_flash_key)) {
    log_error("%s: error sending flash key. addr=%u status=%d\n", name, tarvo_address, 0);
    return false;
  }
  uint8_t response;
  if (!backplane_read_register(tarvo_address, box, tarvo_control_2, response)) {
    log_error("%s: error reading TV_PIC_CONTROL_REG_2 after sending flash key.\n", name);
    log_error("addr=%u status = 0x%02X\n", tarvo_address, 0);
    return false;
  }
  if (response != tarvo_flash_acknowledgement) {
    log_error("%s: error in response to sending flash key. response = 0x%02X\n", name, response);
    return false;
  }
  sleep_ticks(time_to_start);
  tarvo_registers registers;
  if (!get_tarvo_pic_registers(box, registers)) {
    log_error("%s: error reading PIC register a second time. addr=%u\n", name, tarvo_address);
    return false;
  }
  if (!(registers[tarvo_status] & tarvo_in_boot_loader)) {
    log_error("%s: PIC did not enter bootloader mode. addr=%u\n", name, tarvo_address);
    return false;
  }
  return true;
}

bool send_records(uint32_t box, firmware_records records) {
  firmware_record record;
  while (records.next(record)) {
    const bool is_last = record.type() == firmware_end_of_file;
    if (!is_last) debug_printf(0, "Online flash unsupported! Handle=0x%x\n", tarvo_address);
    uint8_t reply;
    const bool sent = send_firmware_record(
        tarvo_address, box, record, is_last ? record_reply::none : record_reply::awaited, reply);
    if (!sent && is_last) {
      log_error("%s: PIC Failure writing last data. addr=%u status=%d\n", name, tarvo_address, 0);
      return false;
    }
    if (!sent) {
      debug_printf(0, "%s: temp=0x%02x\n", name, reply);
      log_error("%s: PIC Failure writing program data. addr=%u status=%d\n", name, tarvo_address,
                0);
      cli_hex_dump(record.bytes, record.length, dump_offset);
      return false;
    }
    if (is_last) break;
  }
  return true;
}

bool runs_application(uint32_t box) {
  constexpr uint32_t time_to_restart = 400;
  sleep_ticks(time_to_restart);
  tarvo_registers registers;
  if (!get_tarvo_pic_registers(box, registers)) {
    log_error("%s: error reading PIC registers after flashing. addr=%u\n", name, tarvo_address);
    return false;
  }
  if (registers[tarvo_status] & tarvo_in_boot_loader) {
    log_error("%s: PIC in bootloader mode after flashing. addr=%u\n", name, tarvo_address);
    return false;
  }
  return true;
}

// Looks at the whole image. `first` is the record to begin with.
bool is_good_image(std::string_view image, std::string_view tag, firmware_records& first) {
  const auto version = firmware_version_behind(image, tag);
  if (!version) {
    log_error("%s: Did not find proper header.\n", name);
    return false;
  }
  log_info("%s New PIC image is version = %u\n", name, *version);
  switch (check_firmware(image, first_record_at, firmware_end_of_file, first)) {
    case image_fault::no_first_record:
      log_error("%s: First data record not found.\n", name);
      return false;
    case image_fault::bad_record:
      log_error("%s: The image has a bad record or is cut off.\n", name);
      return false;
    case image_fault::none:
      return true;
  }
  return false;
}

}  // namespace

bool tarvo_backplane_pic_flash(uint32_t box, const char* image, uint32_t image_length) {
  if (!image) {
    log_error("%s: image is NULL\n", name);
    return false;
  }
  if (box >= backplane_limit) {
    log_error("%s: bad box index.. index=%u\n", name, box);
    return false;
  }
  stack_lock_guard lock;
  const asked_by_user insistent;
  const backplane_sequence alone(box);
  tarvo_registers registers;
  if (!get_tarvo_pic_registers(box, registers)) {
    log_error("%s: error reading registers. addr=%u\n", name, tarvo_address);
    return false;
  }
  const std::string_view tag = image_tag_for(registers);
  firmware_records first({});
  if (tag.empty() || !is_good_image({image, image_length}, tag, first)) return false;

  uint8_t& in_boot_loader = sas_enclosure[box].tarvo_pic_in_bootloader;
  if (registers[tarvo_status] & tarvo_in_boot_loader) {
    log_info("%s: PIC in bootloader mode.  addr=%u\n", name, tarvo_address);
  } else if (!enter_boot_loader(box)) {
    return false;
  }
  in_boot_loader = 1;
  debug_printf(0, "%s: Start sending flash data.\n", name);
  if (!send_records(box, first)) return false;
  debug_printf(0, "%s: End sending flash data. addr=%u\n", name, tarvo_address);
  if (!runs_application(box)) return false;
  in_boot_loader = 0;
  drive_led_request_update(every_drive);
  return true;
}
